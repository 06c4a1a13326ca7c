import type { JsonRecord } from '../core/json.ts'

/** What an open screen offers to the assistant. `snapshot` describes plainly what the screen shows. */
export interface AssistantSurface {
  snapshot(): JsonRecord
}

export interface AppSurface extends AssistantSurface {
  navigate(page: string): unknown
  createSlideshow(input: JsonRecord): unknown
  openPublish(): unknown
  discover(input: JsonRecord): unknown
  reload(): unknown
  /** The brand's logo address, or empty. */
  logo(): string
  makeMore(input: JsonRecord): unknown
  discoverWinner(input: JsonRecord): unknown
}

export interface EditorSurface extends AssistantSurface {
  apply(command: string, args: JsonRecord, report?: (text: string) => void): unknown
}

export interface StoryboardSurface extends AssistantSurface {
  apply(changes: JsonRecord[]): { changed: number } | Promise<{ changed: number }>
}

export interface AssistantSurfaces {
  app: AppSurface
  editor: EditorSurface
  storyboard: StoryboardSurface
}
