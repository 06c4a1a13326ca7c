import type { JsonRecord } from '../core/json.ts'

/** Everything the assistant can ask the interface to do, in the order in which it learns of them. */
export const AGENT_ACTIONS = Object.freeze([
  'navigate',
  'brand.switch',
  'brand.update',
  'automation.create',
  'automation.update',
  'automation.pause',
  'automation.resume',
  'automation.run',
  'slideshow.create',
  'discover.search',
  'results.sync',
  'publish.open',
  'results.explain',
  'results.open',
  'results.makeMore',
  'automation.applyBestTime',
  'discover.fromWinner',
  'editor.rewrite',
  'editor.setTexts',
  'editor.replaceImage',
  'editor.addSlide',
  'editor.removeSlide',
  'editor.goToSlide',
  'editor.setCaption',
  'storyboard.propose',
] as const)

export type AssistantActionType = (typeof AGENT_ACTIONS)[number]

export interface AssistantAction {
  type: AssistantActionType
  /** In the interface language. */
  label: string
  /** From a model's answer: whoever runs the action checks every value. */
  args: JsonRecord
}

export const AGENT_FIELD_TYPES = Object.freeze([
  'choice',
  'multi',
  'text',
  'textarea',
  'time',
  /** Several times, separated by commas. */
  'times',
  'number',
  'confirm',
  /** A picture that the user uploads; the answer is its address. */
  'image',
] as const)

export type AssistantFieldType = (typeof AGENT_FIELD_TYPES)[number]

export interface AssistantOption {
  value: string
  label: string
  hint: string
}

export interface AssistantField {
  id: string
  label: string
  type: AssistantFieldType
  options: AssistantOption[]
  /** What the assistant would answer itself. */
  value: string
  placeholder: string
  required: boolean
}

export interface AssistantForm {
  id: string
  title: string
  /** Label of the button that sends the answers. */
  submit: string
  fields: AssistantField[]
}

/** One answer of the assistant. */
export interface AssistantTurn {
  reply: string
  /** Shown while the actions run. */
  status: string
  ask: AssistantForm | null
  actions: AssistantAction[]
  /** Labels of what it announced as well, but nobody can do: it was unreadable, or too much for one answer. */
  undone?: string[]
}

/** How much of a chat one answer is given for: its last messages, and the beginning of each. */
export const TURN_MESSAGES = 16
export const TURN_MESSAGE_LENGTH = 3000

export interface AssistantMessage {
  role: 'user' | 'assistant'
  text: string
}
