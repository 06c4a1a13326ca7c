import { workspaceKey } from '../clients/workspace-scope.ts'
import type { TextValues } from '../locales/translate.ts'
import type { Recovery } from '../models/ai/recovery.ts'
import type {
  AssistantAction,
  AssistantField,
  AssistantForm,
  AssistantMessage,
} from '../models/assistant/assistant-actions.ts'
import { isRecord } from '../models/core/json.ts'
import { askedQuestion } from './asked-questions.ts'

/** What an action asks before it goes on. */
export type ConsentDetails =
  | {
      kind: 'times'
      name: string
      current: string[]
      times: string[]
      zone: string
      /** Automations that post at the brand's times as well, which change for all of them. */
      others?: string[]
    }
  | { kind: 'storyboard'; why: string; changes: StoryboardChange[] }
  | {
      kind: 'autopilot' | 'resume'
      name: string
      channels: string[]
      times: string[]
      brand: string
      /** What a new automation will post about, as the model wrote it. */
      changes?: ShownValue[]
    }
  | { kind: 'remove-slide'; slide: number; text?: string }
  | ChangeQuestion

export interface ShownValue {
  label: string
  text: string
}

/** Everything that an action would change, for a yes or no. */
export interface ChangeQuestion {
  kind: 'change'
  /** German, translated when it is shown; names the brand or automation as `{name}`. */
  title: string
  name: string
  changes: ShownValue[]
  /** Whether something shall no longer post: "stop" then means yes. */
  ends?: boolean
}

export interface CardTexts {
  title?: string
  body?: string
  imageIdea?: string
}

/** New content for one card of the storyboard, with what stands there now. */
export interface StoryboardChange extends CardTexts {
  /** One-based. */
  slide: number
  before: CardTexts
}

/** An action as it was tried, with the brand and the slideshow that it was meant for. */
export interface TriedAction {
  action: AssistantAction
  brand: string
  slideshow: string | null
  slideKeys: readonly number[]
  /** It may have been done: whoever tries again is not asked whether it should be. */
  isAgreed?: boolean
}

export interface RunStep {
  label: string
  /** Declined: its person said no, and nothing was changed. */
  state: 'pending' | 'running' | 'done' | 'declined' | 'failed'
  detail: string
  /** What helps where it failed. */
  recovery?: Recovery | null
  /** To try it once more, as long as this page knows its slides. */
  again?: TriedAction
  /** The automation that the action made or changed. */
  id?: string
  /** What it replaced, for the assistant alone. */
  before?: string
}

export type ChatMessage = { id: string } & (
  | {
      role: 'user' | 'assistant'
      text: string
      /** What the service reads instead. */
      sent?: string
    }
  | { role: 'error'; text: string; recovery?: Recovery | null }
  | { role: 'run'; steps: RunStep[] }
  /** With values, the form was sent. */
  | { role: 'ask'; ask: AssistantForm; values?: Record<string, string> }
  | {
      role: 'consent'
      details: ConsentDetails
      answer: boolean | null
      /** What was agreed to didn't work. */
      failed?: boolean
      /** Nobody answered: the chat was stopped or loaded anew. */
      stale?: boolean
    }
)

export type MessageOf<Role extends ChatMessage['role']> = Extract<ChatMessage, { role: Role }>

/** Whether the user still waits for an answer, though nobody writes one any more. */
export function isUnanswered(messages: readonly ChatMessage[]): boolean {
  return messages.findLast(({ role }) => role !== 'error')?.role === 'user'
}

const STORE_KEY = 'radarez:agent-chat'
const TYPED_KEY = 'radarez:agent-typed'
const ENTERED_KEY = 'radarez:agent-entered'
const KEPT_MESSAGES = 40

/** Words that were not sent yet stay in the field, also when the window is closed. */
export function storeTyped(typed: string): void {
  try {
    localStorage.setItem(TYPED_KEY, typed)
  } catch {
    // They then last as long as the page.
  }
}

export function restoreTyped(): string {
  try {
    return localStorage.getItem(TYPED_KEY) ?? ''
  } catch {
    return ''
  }
}

/** What was entered into forms that wait, by their message. */
export type EnteredForms = Map<string, Record<string, string>>

/** It lasts as long as the chat that asks: phones load a page anew by themselves. */
export function storeEntered(entered: EnteredForms): void {
  try {
    sessionStorage.setItem(ENTERED_KEY, JSON.stringify([...entered]))
  } catch {
    // It then lasts as long as the page.
  }
}

export function restoreEntered(): EnteredForms {
  try {
    return new Map(JSON.parse(sessionStorage.getItem(ENTERED_KEY) ?? '[]'))
  } catch {
    return new Map()
  }
}

export function storeChat(messages: readonly ChatMessage[], brand: string): void {
  try {
    sessionStorage.setItem(workspaceKey(STORE_KEY, brand), JSON.stringify(messages.slice(-KEPT_MESSAGES)))
  } catch {
    // The chat then ends with the page.
  }
}

/** The brand's chat of this browser session. What was under way when the page went counts as not done. */
export function restoreChat(brand: string, t: (german: string) => string): ChatMessage[] {
  try {
    const stored: unknown = JSON.parse(sessionStorage.getItem(workspaceKey(STORE_KEY, brand)) ?? '[]')
    return Array.isArray(stored)
      ? stored.filter(isRecord).map((message) => settled(message as ChatMessage, t))
      : []
  } catch {
    return []
  }
}

const CUT_OFF = 'Die Seite wurde neu geladen, bevor das fertig war. Sieh nach, was schon da ist.'

/** As it stands once nobody goes on with it. */
export function settled(message: ChatMessage, t: (german: string) => string, why = CUT_OFF): ChatMessage {
  if (message.role === 'consent' && message.answer === null) return { ...message, answer: false, stale: true }
  if (message.role !== 'run') return message
  const steps = message.steps.map((step): RunStep => {
    const { again: _ofThatPage, ...kept } = step
    const isOver = step.state !== 'pending' && step.state !== 'running'
    return isOver ? kept : { ...kept, state: 'failed', detail: step.state === 'running' ? t(why) : '' }
  })
  return { ...message, steps }
}

/** German, translated before they are sent: what the user answered, in words. */
const ANSWERS: Record<ConsentDetails['kind'], { yes: string; no: string }> = {
  times: { yes: 'Neue Zeiten: ja', no: 'Neue Zeiten: nein, so lassen' },
  storyboard: { yes: 'Storyboard-Vorschlag: ja', no: 'Storyboard-Vorschlag: nein' },
  autopilot: { yes: 'Autopilot: ja', no: 'Autopilot: nein, mit Freigabe' },
  resume: { yes: 'Autopilot: ja', no: 'Autopilot: nein, pausiert lassen' },
  'remove-slide': { yes: 'Slide entfernen: ja', no: 'Slide entfernen: nein' },
  change: { yes: 'Änderung: ja', no: 'Änderung: nein' },
}

/** The chat as the service reads it. */
export function turnMessages(
  messages: readonly ChatMessage[],
  t: (german: string, values?: TextValues) => string,
): AssistantMessage[] {
  return messages.flatMap((message): AssistantMessage[] => {
    switch (message.role) {
      case 'user':
      case 'assistant':
        return [{ role: message.role, text: message.sent ?? message.text }]
      case 'run': {
        const text = `${t('Ausgeführt')}: ${message.steps.map(stepInWords).join('; ')}`
        // Each message is read only so far, and what a long storyboard said before stands nowhere else.
        return (text.match(/.{1,1500}/gsu) ?? []).map((part) => ({ role: 'assistant', text: part }))
      }
      case 'consent': {
        if (message.answer === null) return []
        // Whoever loaded the page anew has said neither.
        if (message.stale) {
          const { title, values } = askedQuestion(message.details)
          return [{ role: 'assistant', text: `${t(title, values)} ${t('Nicht beantwortet')}` }]
        }
        const { yes, no } = ANSWERS[message.details.kind]
        return [{ role: 'user', text: t(message.answer ? yes : no) }]
      }
      case 'ask':
        // Its person may answer in words: "the second one".
        return [{ role: 'assistant', text: formInWords(message.ask) }]
      default:
        return []
    }
  })
}

function stepInWords({ label, state, detail, id, before }: RunStep): string {
  const facts = `${id ? ` (id ${id})` : ''}${before ? ` (before: ${before})` : ''}`
  return `${label} ${state === 'done' ? '✓' : '✗'} ${detail}${facts}`
}

function formInWords({ title, fields }: AssistantForm): string {
  const asked = fields.map(({ label, options }) => {
    const choices = options.map((option) => option.label).join(', ')
    return choices ? `${label} (${choices})` : label
  })
  return `${title} ${asked.join(' · ')}`.trim()
}

/** The answers of a form as one line of the user's, and with the values that the assistant gave its options. */
export function answersInWords(
  { fields }: AssistantForm,
  values: Readonly<Record<string, string>>,
  t: (german: string) => string,
): { text: string; sent: string } {
  const shown = ({ type, options }: AssistantField, value: string): string => {
    if (type === 'confirm') return t(value === 'true' ? 'Ja' : 'Nein')
    if (type === 'image' && value) return t('Bild')
    const labelOf = (one: string) => options.find((option) => option.value === one)?.label || one
    return (type === 'multi' ? value.split('|') : [value]).map(labelOf).join(', ') || '–'
  }
  const lineOf = (answer: (field: AssistantField, value: string) => string) =>
    fields
      .map(
        (field) =>
          `${field.label}${/[?:]$/.test(field.label) ? '' : ':'} ${answer(field, values[field.id] ?? '')}`,
      )
      .join(' · ')
  const withValue = (field: AssistantField, value: string) => {
    if (field.type === 'confirm') return shown(field, value)
    return (field.type === 'multi' ? value.replaceAll('|', ', ') : value) || '–'
  }
  return { text: lineOf(shown), sent: lineOf(withValue) }
}
