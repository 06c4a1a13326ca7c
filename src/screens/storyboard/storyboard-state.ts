import {
  approveStoryboard,
  discardStoryboard,
  planStoryboard,
  regenerateStoryboardCard,
  saveStoryboard,
} from '../../clients/storyboard-client.ts'
import { messageOf } from '../../models/core/app-error.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import type { StoryboardBrief, StoryboardKind } from '../../models/storyboard/storyboard-brief.ts'
import type { PublicCard, PublicStoryboard } from '../../models/storyboard/storyboard-cards.ts'

export interface StoryboardState {
  /** As the screen has it; the record's own is what was planned from. */
  brief: StoryboardBrief
  /** Null before the first plan. */
  record: PublicStoryboard | null
  cards: PublicCard[]
  busy: '' | 'plan' | 'build' | 'card'
  /** The id of the card that is written anew. */
  busyCard: string
  saving: 'saved' | 'pending' | 'saving' | 'failed'
  /** German. */
  error: string
}

export interface StoryboardSession {
  getState(): StoryboardState
  subscribe(listener: () => void): () => void
  setBrief(change: Partial<StoryboardBrief>): void
  resetBrief(): void
  plan(): Promise<void>
  /** The cards after an edit; saved shortly after. */
  edit(change: (cards: PublicCard[]) => PublicCard[]): void
  rewriteCard(id: string): Promise<void>
  build(): Promise<void>
  /** Saves what waits and ends a running plan. Edits still go out while the page closes. */
  leave(): void
}

interface SessionOptions {
  kind: StoryboardKind
  brief: StoryboardBrief
  record: PublicStoryboard | null
  options: JsonRecord
  onBuild: (storyboard: PublicStoryboard) => Promise<void>
}

const SAVE_PAUSE_MS = 700
const BRIEF_FIELDS = ['topic', 'audience', 'hook', 'slideCount', 'tone', 'brand', 'language'] as const

/** Whether the plan no longer stands for the brief. */
export function isBriefChanged({ record, brief }: StoryboardState): boolean {
  return record !== null && BRIEF_FIELDS.some((field) => String(record.brief[field]) !== String(brief[field]))
}

/** A storyboard while it is worked on: its edits are saved one after the other, and none is lost to a rewrite. */
export function createStoryboardSession({
  kind,
  brief,
  record,
  options,
  onBuild,
}: SessionOptions): StoryboardSession {
  const listeners = new Set<() => void>()
  let state: StoryboardState = {
    brief,
    record,
    cards: record?.slides ?? [],
    busy: '',
    busyCard: '',
    saving: 'saved',
    error: '',
  }
  let timer: ReturnType<typeof setTimeout> | undefined
  let running: Promise<boolean> | null = null
  let planning: AbortController | null = null

  function update(change: Partial<StoryboardState>): void {
    state = { ...state, ...change }
    for (const listener of [...listeners]) listener()
  }

  function scheduleSave(): void {
    clearTimeout(timer)
    update({ saving: 'pending' })
    // The service answers a rewrite with the cards as it knew them: edits wait until then.
    if (state.busy !== 'card') timer = setTimeout(() => void flush(), SAVE_PAUSE_MS)
  }

  async function send(keepalive = false): Promise<boolean> {
    const { record: saved, cards, brief: current } = state
    if (!saved) return true
    update({ saving: 'saving' })
    try {
      const answer = await saveStoryboard(saved.id, { slides: cards, brief: current }, { keepalive })
      if (state.record?.id !== saved.id) return true
      // What was typed meanwhile stays, and goes with the next save.
      const isLatest = state.cards === cards
      const record = answer ?? saved
      // The service counts the cards: a removed one is no change of the brief.
      const brief = { ...state.brief, slideCount: record.brief.slideCount }
      update({ record, brief, saving: isLatest ? 'saved' : 'pending' })
      return isLatest || send()
    } catch (error) {
      update({ saving: 'failed', error: messageOf(error) })
      return false
    }
  }

  /** True when nothing is left to save. */
  async function flush(): Promise<boolean> {
    clearTimeout(timer)
    if (running) await running
    if (state.saving === 'saved') return true
    running = send()
    const isSaved = await running
    running = null
    return isSaved
  }

  async function whileBusy(
    busy: Exclude<StoryboardState['busy'], ''>,
    work: () => Promise<void>,
  ): Promise<void> {
    update({ busy, error: '' })
    try {
      await work()
    } catch (error) {
      update({ error: messageOf(error) || 'Das hat nicht geklappt.' })
    } finally {
      update({ busy: '', busyCard: '' })
      if (state.saving === 'pending') scheduleSave()
    }
  }

  async function plan(): Promise<void> {
    planning?.abort()
    const ended = new AbortController()
    planning = ended
    clearTimeout(timer)
    const earlier = state.record
    const isOwnTopic = kind === 'remix' && options.mode !== 'faithful'
    const wishes = isOwnTopic ? { ...options, highlight: state.brief.topic.slice(0, 300) } : options
    update({ busy: 'plan', error: '' })
    try {
      const planned = await planStoryboard(kind, state.brief, { ...wishes, signal: ended.signal })
      if (ended.signal.aborted || !planned) return
      update({ record: planned, cards: planned.slides, brief: planned.brief, saving: 'saved', busy: '' })
      if (earlier) discardStoryboard(earlier.id).catch(() => {})
    } catch (error) {
      if (!ended.signal.aborted) {
        update({ error: messageOf(error) || 'Das hat nicht geklappt.', busy: '' })
        if (state.saving === 'pending') scheduleSave()
      }
    }
  }

  return {
    getState: () => state,
    subscribe(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    setBrief: (change) => update({ brief: { ...state.brief, ...change } }),
    resetBrief: () => state.record && update({ brief: state.record.brief }),
    plan,

    edit(change) {
      const cards = change(state.cards)
      if (cards === state.cards) return
      update({ cards })
      if (state.record) scheduleSave()
    },

    rewriteCard: (id) =>
      whileBusy('card', async () => {
        update({ busyCard: id })
        const saved = await flush()
        const { record: current, cards } = state
        if (!saved || !current) return
        const index = cards.findIndex((card) => card.id === id)
        const answer = await regenerateStoryboardCard(current.id, index)
        const written = answer?.slides.find((card) => card.id === id)
        if (!answer || !written) return
        update({
          record: answer,
          cards: state.cards.map((card) => (card.id === id ? written : card)),
        })
      }),

    build: () =>
      whileBusy('build', async () => {
        // Never builds anything else than what is on the screen.
        if (!(await flush()) || !state.record) return
        const approved = await approveStoryboard(state.record.id)
        if (!approved) return
        update({ record: approved })
        await onBuild(approved)
      }),

    leave() {
      planning?.abort()
      clearTimeout(timer)
      if (state.saving === 'pending' || state.saving === 'failed') void send(true)
    },
  }
}
