import type { ConsentDetails, RunStep } from './chat-messages.ts'

export type Translate = (german: string, values?: Record<string, string | number>) => string

/** How an action talks to the user while it runs. */
export interface ActionUi {
  t: Translate
  step(index: number, patch: Partial<RunStep>): void
  /** Asks the user in the chat. */
  consent(details: ConsentDetails): Promise<boolean>
  /** The user has pressed stop: nothing that needs a yes or an AI begins any more. */
  isStopped(): boolean
}

/** What an action did, as its step shows it. */
export interface ActionDone {
  text: string
  id?: string
  /** For the assistant, which may be asked to take it back: what stood there, where no undo brings that back. */
  before?: string
  /** What the next actions are meant for, where that isn't what has opened. */
  slideshow?: string
  /** Its person said no, and all is as it was. */
  isDeclined?: boolean
}
