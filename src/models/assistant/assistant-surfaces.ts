import type { JsonRecord } from '../core/json.ts'

/** What an open screen offers to the assistant. `snapshot` describes plainly what the screen shows. */
export interface AssistantSurface {
  snapshot(): JsonRecord
}

/** What the assistant can do on any page. Everything it passes comes from a model's answer. */
export interface AppSurface extends AssistantSurface {
  navigate(page: unknown): Promise<{ page: string }>
  /**
   * Opens the create brief, or makes a draft from a template at once. That one is only saved when its person has turned
   * to something else meanwhile.
   */
  createSlideshow(input: {
    idea?: unknown
    templateId?: unknown
    slideCount?: unknown
  }): Promise<{ opened: 'creator'; before: string } | { draftId: string } | { savedId: string }>
  /** True for a saved slideshow, by its id or as its person calls it, while another one is open. */
  isAnother(named: unknown): boolean
  /** Opens the publishing panel of the open slideshow. */
  openPublish(): Promise<{ draftId: string }>
  discover(query: unknown): Promise<{ keyword: string }>
  reload(): Promise<JsonRecord>
  /** Saves the open slideshow now. */
  save(): Promise<unknown>
  /** The brand's logo address, or empty. */
  logo(): string
  /** A new slideshow like the one that the origin names. Tells which idea had to make room for it. */
  makeMore(origin: JsonRecord): Promise<string>
  /** What is searched for; empty when the post offers no topic. */
  discoverWinner(result: JsonRecord): Promise<string>
}

export interface EditorSurface extends AssistantSurface {
  /** Names the slideshow, from its first moment on. */
  slideshow(): string | null
  /** Its slides in their order, each by a key that it keeps wherever it goes. */
  slideKeys(): readonly number[]
  /** Writes texts anew, unless others are on their way. Until they are there, no others are paid for. */
  writeAside<Written>(write: () => Promise<Written>): Promise<Written>
  apply(command: string, args: JsonRecord, report?: (text: string) => void): unknown
}

export interface StoryboardSurface extends AssistantSurface {
  /** Its cards in their order, each by the id that it keeps wherever it goes. */
  cardIds(): readonly string[]
  /** Fails while its words can't be changed. */
  requireOpen(): void
  apply(changes: JsonRecord[]): { changed: number } | Promise<{ changed: number }>
}

export interface AssistantSurfaces {
  app: AppSurface
  editor: EditorSurface
  storyboard: StoryboardSurface
}
