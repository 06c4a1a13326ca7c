import { activeWorkspaceId } from '../clients/workspace-scope.ts'
import { recoveryOf } from '../models/ai/recovery.ts'
import type { AssistantTurn } from '../models/assistant/assistant-actions.ts'
import { randomUuid } from '../models/core/random-uuid.ts'
import { isUnreachable } from '../models/core/unreachable.ts'
import type { ActionResult, RunActions } from './action-executor.ts'
import type { ActionUi } from './action-ui.ts'
import { wordsOfQuestion } from './asked-questions.ts'
import {
  answersInWords,
  type ChatMessage,
  isUnanswered,
  type MessageOf,
  type RunStep,
  restoreChat,
  restoreTyped,
  settled,
  storeChat,
  storeTyped,
  type TriedAction,
} from './chat-messages.ts'
import { objects, saidAnswer } from './said-answer.ts'

export type Mood = 'idle' | 'thinking' | 'working' | 'happy' | 'sad'

export interface ChatState {
  messages: ChatMessage[]
  /** `thinking` while the answer is on its way, `working` while actions run. */
  busy: 'thinking' | 'working' | null
  status: string
  mood: Mood
  /** Words that were not sent yet. They go along to another brand. */
  typed: string
}

interface ChatParts {
  /** Asks the service for its answer to the chat. */
  ask: (messages: readonly ChatMessage[], signal: AbortSignal) => Promise<AssistantTurn>
  runActions: RunActions
  t: (german: string) => string
}

/** A new message still without its id. Spread over the union, so that each role keeps its fields. */
type NewMessage = ChatMessage extends infer Message
  ? Message extends ChatMessage
    ? Omit<Message, 'id'>
    : never
  : never

const withId = (message: NewMessage) => ({ ...message, id: randomUuid().slice(0, 8) }) as ChatMessage

const MOOD_MS = 2600
const PAGE_GOES_MS = 300

/** Ends at once when the user stops, whatever the work still waits for. */
function untilStopped<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  return new Promise((resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true })
    work.then(resolve, reject)
  })
}

/** The assistant's chat: one turn at a time, each with its actions, questions and failures. */
export function createChatSession({ ask, runActions, t }: ChatParts) {
  let brand = activeWorkspaceId()
  let state: ChatState = {
    messages: restoreChat(brand, t),
    busy: null,
    status: '',
    mood: 'idle',
    typed: restoreTyped(),
  }
  const listeners = new Set<() => void>()
  /** Actions that wait for a yes or no, by the message that asks. */
  const questions = new Map<string, (answer: boolean) => void>()
  let turn: AbortController | null = null
  /** It is asked once the turn has ended that it stopped. */
  let next = ''
  /** What stood in the field when the last question came. */
  let begun = ''
  let moodEnds: ReturnType<typeof setTimeout> | undefined

  function update(change: Partial<ChatState>): void {
    if (change.mood) {
      clearTimeout(moodEnds)
      const passes = change.mood === 'happy' || change.mood === 'sad'
      if (passes) moodEnds = setTimeout(() => update({ mood: 'idle' }), MOOD_MS)
    }
    state = { ...state, ...change }
    if (change.messages) storeChat(change.messages, brand)
    if (change.typed !== undefined) storeTyped(change.typed)
    for (const listener of [...listeners]) listener()
  }

  function add(...messages: NewMessage[]): string[] {
    const added = messages.map(withId)
    update({ messages: [...state.messages, ...added] })
    return added.map(({ id }) => id)
  }

  function change(id: string, fields: object): void {
    update({
      messages: state.messages.map((message) => (message.id === id ? { ...message, ...fields } : message)),
    })
  }

  /** What the running actions tell and ask. */
  function uiFor(runId: string, { signal }: AbortController): ActionUi {
    const stepsOf = () =>
      state.messages.find((message): message is MessageOf<'run'> => message.id === runId)?.steps ?? []
    /** What the running step has asked. */
    let asked: string[] = []
    return {
      t,
      step(index, patch) {
        if (patch.state === 'failed') for (const id of asked) change(id, { failed: true })
        if (patch.state && patch.state !== 'running') asked = []
        change(runId, { steps: stepsOf().map((step, at) => (at === index ? { ...step, ...patch } : step)) })
        if (patch.state === 'running' && patch.detail && !signal.aborted) update({ status: patch.detail })
      },
      isStopped: () => signal.aborted,
      consent(details) {
        if (signal.aborted) return Promise.resolve(false)
        const [id = ''] = add({ role: 'consent', details, answer: null })
        asked.push(id)
        begun = state.typed.trim()
        update({ status: t('Wartet auf deine Antwort …') })
        return new Promise((resolve) => questions.set(id, resolve))
      },
    }
  }

  function endTurn(own: AbortController): void {
    if (turn === own) turn = null
    update({ busy: null, status: '' })
    const text = next
    next = ''
    // It stands in the field until then: whoever empties that, or goes on to write there, has thought again.
    if (!text || state.typed.trim() !== text) return
    update({ typed: '' })
    add({ role: 'user', text })
    void takeTurn()
  }

  async function takeTurn(): Promise<void> {
    const own = new AbortController()
    turn = own
    update({ busy: 'thinking', status: t('Denke nach …'), mood: 'thinking' })
    try {
      const {
        reply,
        status,
        ask: form,
        actions,
        undone = [],
      } = await untilStopped(ask(state.messages, own.signal), own.signal)
      const steps = actions.map(
        ({ label, type }): RunStep => ({ label: label || type, state: 'pending', detail: '' }),
      )
      const detail = t('Das wurde nicht gemacht.')
      steps.push(...undone.map((label): RunStep => ({ label, state: 'failed', detail })))
      const added = add(
        ...(reply ? [{ role: 'assistant' as const, text: reply }] : []),
        ...(steps.length > 0 ? [{ role: 'run' as const, steps }] : []),
      )
      if (steps.length > 0) {
        update({ busy: 'working', status: status || t('Arbeite …'), mood: 'working' })
        const ui = uiFor(added.at(-1) ?? '', own)
        const results: ActionResult[] = await runActions(actions, ui)
        results.forEach((result, index) => {
          if (result.ok && result.id) ui.step(index, { id: result.id })
        })
        update({ mood: undone.length === 0 && results.every(({ ok }) => ok) ? 'happy' : 'sad' })
      } else {
        update({ mood: 'idle' })
      }
      if (form?.fields.length) add({ role: 'ask', ask: form })
    } catch (error) {
      // A page that goes ends its requests first. On the way back their failure isn't true.
      if (isUnreachable(error)) await new Promise((go) => setTimeout(go, PAGE_GOES_MS))
      // A change of brand ends the request as well.
      const isStopped = error instanceof DOMException && error.name === 'AbortError'
      if (isStopped) {
        update({ mood: 'idle' })
      } else {
        const text = error instanceof Error && error.message ? error.message : 'Das hat nicht geklappt.'
        add({ role: 'error', text: t(text), recovery: recoveryOf(error) })
        update({ mood: 'sad' })
      }
    } finally {
      endTurn(own)
    }
  }

  /** Does one step anew that had failed. */
  async function repeat(runId: string, index: number, { action, ...meant }: TriedAction): Promise<void> {
    const own = new AbortController()
    turn = own
    update({ busy: 'working', status: t('Arbeite …'), mood: 'working' })
    try {
      const ui = uiFor(runId, own)
      const step: ActionUi['step'] = (_only, patch) => ui.step(index, patch)
      step(0, { state: 'pending', detail: '', recovery: null, again: undefined })
      const [result] = await runActions([action], { ...ui, step }, meant)
      update({ mood: result?.ok ? 'happy' : 'sad' })
    } finally {
      endTurn(own)
    }
  }

  function settle(id: string, answer: boolean, isStale = false): void {
    change(id, { answer, ...(isStale ? { stale: true } : {}) })
    questions.get(id)?.(answer)
    questions.delete(id)
  }

  /** Nobody answers any more: whatever waits gets a no. */
  function leaveQuestions(): void {
    if (questions.size === 0) return
    for (const id of [...questions.keys()]) settle(id, false, true)
    update({ status: t('Arbeite …') })
  }

  /** Actions that already run go to their end; whatever waits for an answer gets a no. */
  function stop(): void {
    turn?.abort()
    leaveQuestions()
    if (state.busy !== 'working') return
    const run = state.messages.findLast((message) => message.role === 'run')
    const goesOn = run?.steps.some((step) => step.state === 'pending')
    const text = goesOn
      ? 'Gestoppt. Schritte ohne KI laufen noch.'
      : 'Gestoppt. Was schon läuft, wird noch fertig.'
    update({ status: t(text) })
  }

  /**
   * Words while a turn runs. A plain yes or no is for the question that waits; whoever says something else instead, or
   * "wait, not that one", no longer wants the rest.
   */
  function interrupt(said: string): boolean {
    const question = state.messages.find(
      (message): message is MessageOf<'consent'> => message.role === 'consent' && questions.has(message.id),
    )
    const answer = saidAnswer(said, question && wordsOfQuestion(question.details, t))
    const isEarlier = answer === 'yes' && begun && said.startsWith(begun)
    if (question && (answer === 'thanks' || isEarlier)) {
      // They are for what was said before. The question still waits.
      const message = withId({ role: 'user', text: said })
      update({ messages: state.messages.toSpliced(state.messages.indexOf(question), 0, message) })
      return true
    }
    if (question && (answer === 'yes' || answer === 'no')) {
      settle(question.id, answer === 'yes')
      update({ status: t('Arbeite …') })
      return true
    }
    if (!question && !objects(said)) return false
    next = answer ? '' : said
    stop()
    return answer !== null
  }

  return {
    getState: () => state,
    subscribe(listener: () => void): () => void {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    /** False while the words stay in the field. */
    say(text: string): boolean {
      const said = text.trim()
      if (state.busy && said) return interrupt(said)
      if (!said) return false
      add({ role: 'user', text: said })
      void takeTurn()
      return true
    },
    type(typed: string): void {
      if (!typed.trim().startsWith(begun)) begun = ''
      update({ typed })
    },
    /** Asks once more what got no answer. */
    again(): void {
      if (state.busy || !isUnanswered(state.messages)) return
      const asked = state.messages.findLastIndex(({ role }) => role === 'user')
      const messages = state.messages.slice(0, asked + 1)
      const question = messages.at(-1)
      // It may have been put back there.
      const isTyped = question && 'text' in question && question.text === state.typed
      update({ messages, ...(isTyped && { typed: '' }) })
      void takeTurn()
    },
    repeatStep({ id, steps }: MessageOf<'run'>, index: number): void {
      const again = steps[index]?.again
      if (!again || state.busy) return
      // Whatever was said since may have brought the same.
      const isLatest = state.messages.findLast(({ role }) => role === 'run' || role === 'user')?.id === id
      void repeat(id, index, { ...again, isAgreed: again.isAgreed && isLatest })
    },
    submitForm({ id, ask: form }: MessageOf<'ask'>, values: Record<string, string>): void {
      if (state.busy) return
      change(id, { values })
      add({ role: 'user', ...answersInWords(form, values, t) })
      void takeTurn()
    },
    answer({ id }: MessageOf<'consent'>, answer: boolean): void {
      settle(id, answer)
      update({ status: t('Arbeite …') })
    },
    stop,
    /**
     * Another brand is open, which has a chat of its own. Actions that run go along, since one of them may have
     * opened that brand; whatever else was said stays.
     */
    changeBrand(): void {
      next = ''
      const isAsking = state.busy === 'thinking'
      const question = isAsking ? state.messages.findLast((message) => message.role === 'user') : undefined
      // No action opens a brand while one waits for its answer: its person has left.
      const isLeft = questions.size > 0
      if (isAsking || isLeft) {
        turn?.abort()
        add({ role: 'error', text: t('Abgebrochen, weil du die Marke gewechselt hast.') })
      }
      leaveQuestions()
      const { messages, busy } = state
      const isAsked = ({ role }: ChatMessage) => role === 'user'
      const running = busy === 'working' && !isLeft ? messages.slice(messages.findLastIndex(isAsked)) : []
      const left = messages.slice(0, messages.length - running.length)
      storeChat(isLeft ? left.map((message) => settled(message, t, '')) : left, brand)
      brand = activeWorkspaceId()
      update({ messages: [...restoreChat(brand, t), ...running] })
      // Perhaps it was meant for this one.
      if (!question || !('text' in question) || state.typed.trim()) return
      update({ typed: question.text })
      const text = 'Mit dem Wechsel der Marke endete deine letzte Frage. Sie steht noch im Feld.'
      add({ role: 'error', text: t(text) })
    },
    clear(): void {
      if (!state.busy) update({ messages: [] })
    },
  }
}

export type ChatSession = ReturnType<typeof createChatSession>
