import type { BrandForm } from '../../clients/brand-profile.ts'
import type { Autosaver } from '../../clients/draft-autosave.ts'
import type { PlanWish } from '../../clients/lasting-plans.ts'
import type { JobFollower } from '../../clients/local-jobs.ts'
import type { BrandPart, BrandState } from '../../clients/state-reader.ts'
import type { ActiveWorkspace, LeftStoryboard } from '../../clients/workspace-scope.ts'
import type { TranslationState } from '../../features/drafts/TranslationNotice.tsx'
import type {
  DraftOpening,
  MakeMoreOrigin,
  ReferencePost,
  RemixChoice,
  ResearchFilters,
  StartAdaptation,
  StudioEditorProps,
} from '../../features/frame/screen-props.ts'
import type { ToastInput } from '../../kit/toast-stack.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import type { CreatorOptions } from '../../models/creator/creator-looks.ts'
import type { DraftCard } from '../../models/drafts/draft-card.ts'
import type { Draft, DraftTheme, PendingTranslation } from '../../models/drafts/draft-types.ts'
import type { TemplateReference } from '../../models/drafts/template-reference.ts'
import type { EditorContext } from '../../models/editor/slide-operations.ts'
import type { PageId } from '../../models/navigation/app-pages.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import type { StoryboardKind } from '../../models/storyboard/storyboard-brief.ts'
import type { PublicStoryboard } from '../../models/storyboard/storyboard-cards.ts'

// One `AppController` lives as long as a brand is open. Its commands are grouped by topic, one file each:
// a command reads the newest state with `app.get()`, changes it with `app.update()` and calls the commands
// of other topics through `app.commands`. Components read single facts with `useAppState`.

export interface AppController {
  readonly workspace: ActiveWorkspace
  get(): AppState
  update(change: Partial<AppState> | ((state: AppState) => Partial<AppState>)): void
  subscribe(listener: () => void): () => void
  /** The creation that this window follows. */
  readonly creationJob: JobFollower
  /** Saves the open draft shortly after the user pauses. */
  readonly autosaver: Autosaver
  /** The same functions for the whole life of the controller, so that pages need not draw again. */
  readonly commands: AppCommands
}

export interface AppState extends BrandFactsState, NavigationState, MessageState, ResearchState {
  dialog: AppDialog
  /** The open draft, or the create brief while it has no slides. */
  draft: OpenDraft
  autosave: { saving: boolean; failed: boolean; refused?: boolean }
  /** The draft that is on its way into or out of the trash; "all" while several are deleted. */
  pendingTrash: string | null
  creation: CreationState
}

export interface BrandFactsState {
  /** The last answer of the service; null until the first one. */
  brandState: BrandState | null
  /** What the brand's forms show; keeps its identity while nothing in it is saved differently. */
  brandForm: BrandForm | null
  /** The first read has ended, well or not. */
  ready: boolean
}

export interface NavigationState {
  page: PageId
  /** A publication whose result fills the page. */
  publicationId: string | null
  /** Where "back" leads from the editor and from a running creation. */
  returnPage: string
  videoOpen: boolean
  brandSheetOpen: boolean
  /** Where what just opened is to be scrolled to; null when the window stands there already. */
  scrollTo: { top: number } | null
}

export interface MessageState {
  /** The last failure, shown above the page; German or as the service sent it. */
  error: string
  /** What came with it, such as what helps. */
  errorDetails?: unknown
  /** A command started with `run` is under way. */
  busy: boolean
}

export interface ResearchState {
  keyword: string
  filters: ResearchFilters
  creatorSearch: string
}

export type AppDialog =
  | { kind: 'none' }
  | { kind: 'connect'; pairing: { token: string; extensionPath: string; base: string } }
  | { kind: 'import'; text: string }
  | { kind: 'account'; account: JsonRecord; tab: 'posts' | 'details' }
  | { kind: 'remix-brief'; source: ReferencePost }
  | { kind: 'post'; post: ReferencePost; loading: boolean }
  | { kind: 'drafts' }

export interface OpenDraft {
  /** A saved slideshow is on its way into this editor. */
  loading: boolean
  /**
   * New with every draft that is opened. A save, an upload or a text generation belongs to one editor and leaves
   * every other alone.
   */
  editor: EditorContext
  /** Null until the draft is saved for the first time. */
  draftId: string | null
  /** What is stored; null for a draft that never was. */
  savedSignature: string | null
  /** The stored draft that the editor last took or gave; null while there is none. */
  stored: Draft | null
  /** What the stored cover said before it was emptied. */
  coverBefore: string
  /** Versions sent since then whose answer never came: any of them may be stored now. */
  unanswered: string[]
  /** Saves on their way. */
  saving: number
  /** Image uploads on their way. */
  uploading: number
  draftTitle: string
  /** The idea. */
  topic: string
  /** What the topic reads for as long as nobody has written an idea: never saved as one. */
  standInTopic: string
  format: string
  creatorOptions: CreatorOptions
  template: TemplateReference | null
  ideaSlideCount: number
  hookStyle: string | null
  theme: DraftTheme
  /** The brand name that the draft was written for; empty for a new one. */
  brand: string
  slides: Slide[]
  slideIndex: number
  caption: string
  /** The background image of the whole draft. */
  studioImage: string
  musicMood: string
  carouselLexicon: Draft['carouselLexicon'] | null
  /** The captured post that a remix is made from. */
  source: ReferencePost | null
  sourceImageRights: boolean
  videoMusicSelection: JsonRecord | null
  ai: boolean
  generateImages: boolean
  step: 'brief' | 'design'
  /** The create brief was edited before there were slides. */
  briefTouched: boolean
  draftLanguage: string | null
  /** Chosen for this creation only. */
  runLanguage: string | null
  pendingTranslation: PendingTranslation | null
  translation: TranslationState
  /** Texts are being written. */
  studioBusy: boolean
  exporting: boolean
}

export interface StoryboardScreen {
  kind: StoryboardKind
  record: PublicStoryboard | null
  brief: JsonRecord
  options: JsonRecord
  source: ReferencePost | null
}

export interface CreationState {
  /** What the page "studio" shows: a draft, a running creation or a storyboard. */
  studioView: 'editor' | 'progress' | 'storyboard'
  /** A start is under way or its job runs. */
  creating: boolean
  remix: boolean
  source: ReferencePost | null
  storyboard: StoryboardScreen | null
  /** The finished slideshow opens only while this editor, empty since the start, is still the open one. */
  editor: EditorContext
}

export type AppCommands = MessageCommands &
  BrandCommands &
  NavigationCommands &
  SavingCommands &
  DraftCommands &
  TrashCommands &
  CreationCommands &
  StoryboardCommands &
  TextCommands &
  ResearchCommands &
  ExportCommands

export interface MessageCommands {
  /** A toast; nothing for an empty message. What tells about one thing takes each other's place. */
  notify(message: string, values?: Record<string, string | number>, about?: string): void
  /** For whoever has turned to something else since a slideshow was begun. */
  notifySaved(draft: Draft): void
  /** The same for what went another way than wished. */
  warn(message: string, values?: Record<string, string | number>, action?: ToastInput['action']): void
  /** Shows a failure above the page. */
  fail(error: unknown): void
  clearError(): void
  /** Runs a task as the page's busy work; a failure of it goes to `fail`. */
  run(task: () => Promise<unknown>): Promise<void>
  openDialog(dialog: AppDialog): void
  closeDialog(): void
}

export interface BrandCommands {
  refresh(signal?: AbortSignal): Promise<BrandState>
  /** Something that this window still shows is gone: it reads what there is, soon and without a word. */
  catchUp(): void
  /** From now on the state holds this part, too. Components call `useBrandPart`. */
  needPart(part: BrandPart): void
  /** A whole slideshow; while the service is away, as this window saw it last. */
  readDraft(id: string): Promise<Draft>
  /** Puts drafts that the service answered with first in the list, in place of their older copies. */
  placeDrafts(drafts: Draft[]): void
  /** Saves facts of the brand and tells everyone who shows them. */
  saveBrand(changes: JsonRecord): Promise<void>
}

export interface PageMove {
  /** Keeps an empty editor empty, where it would otherwise open the last draft. */
  keepEditor?: boolean
  history?: 'push' | 'replace' | 'none'
  /** The creation that the studio compares, when a slideshow opens out of that. */
  comparison?: string | null
}

export interface NavigationCommands {
  changePage(page: string, move?: PageMove): void
  /** Follows a route that the address changed to. */
  followRoute(route: string): void
  returnToList(): void
  openSettings(section?: string): void
  showPublicationResult(publicationId: string): Promise<void>
  openVideo(): void
  closeVideo(): void
}

export interface SavingCommands {
  hasUnsavedEdits(): boolean
  /** Refuses while its slides are being translated, unless whoever saves it would rather lose that. */
  saveDraft(options?: { costsTranslation?: boolean }): Promise<Draft>
  /**
   * Whatever leaves the open draft waits for this. True when its edits are saved or kept on this device; false when
   * they would be lost.
   */
  flushOpenDraft(): Promise<boolean>
}

export interface DraftCommands {
  loadDraft(draft: Draft): void
  /**
   * Brings what another window or a phone saved into the open editor, around what was edited here. False when both
   * changed the same.
   */
  joinStoredDraft(stored: Draft): boolean
  openDraft(draft: DraftCard | Draft, opening?: DraftOpening): Promise<void>
  openDraftById(id: string, opening?: DraftOpening): Promise<void>
  /** As `openDraft`; texts in the template's language are translated at once. */
  openTemplateDraft(draft: Draft): Promise<void>
  resetEditor(): void
  translateDraft(): Promise<void>
  /** The service gives it up when the slideshow is saved meanwhile. */
  isTranslating(draftId: string | null | undefined): boolean
  /** What was being translated when the page was loaded anew. */
  takeUpTranslations(): void
}

export interface TrashCommands {
  /** Settles with whether it was moved. */
  trashDraft(draft: Pick<Draft, 'id'>, trashed?: boolean): Promise<boolean>
  /** Deletes drafts for good; the screen has asked before. */
  purgeDrafts(ids: string[]): Promise<boolean>
}

export interface CreationCommands {
  /** Opens the brief of a new slideshow, with an idea when there is one. */
  createPost(idea?: string): Promise<void>
  /** Opens a brief like that of a post that went well. */
  makeMore(origin: MakeMoreOrigin): Promise<void>
  startAdaptation: StartAdaptation
  startCreation(input?: JsonRecord): Promise<void>
  /** Goes on with a creation that has stopped: with the one that is followed, unless another is named. */
  retryCreation(jobId?: string): Promise<void>
  /** What was being begun when the page was loaded anew. The service begins it once. */
  takeUpCreations(wishes: readonly JsonRecord[]): Promise<void>
  openCreation(jobId: string): Promise<void>
}

export interface StoryboardCommands {
  /** Pictures of the open brief are made only after their plan was approved. */
  planStoryboard(): Promise<void>
  /** Shows a storyboard that is still written, also since before the page was loaded anew. */
  takeUpPlan(wish: PlanWish, replaces?: string): Promise<void>
  startRemixBrief(source: ReferencePost, choice: RemixChoice): Promise<void>
  resumeStoryboard(storyboard: PublicStoryboard): Promise<void>
  /** Shows the one that was open when the page was loaded anew, or its brand left. False when it is over. */
  returnToStoryboard(left: LeftStoryboard): Promise<boolean>
  leaveStoryboard(): Promise<void>
  buildStoryboard(storyboard: PublicStoryboard): Promise<void>
  /** The slideshow of one that was built elsewhere. */
  openBuiltStoryboard(storyboard: PublicStoryboard): Promise<void>
}

export interface TextCommands {
  /** True when new texts came into the open draft. */
  generate(options?: { ai?: boolean; variants?: number; slideCount?: number }): Promise<boolean>
  applyTemplate(): Promise<boolean>
  /** Waits for the creation, the storyboard, or the texts of the open slideshow, that were begun before a reload. */
  takeUpWriting(): Promise<void>
  /** Why others, asked for now, would be paid for in vain: only the first to arrive show. */
  textsUnderWay(draftId?: string | null): string | null
  /** What the assistant writes on the open slideshow, unless others are on their way. */
  writeAside<Written>(write: () => Promise<Written>): Promise<Written>
  /** Ends what AI writes for the open slideshow. Variants that are finished stay. */
  stopWriting(): void
  /** With the number of slides that an own template brings along. */
  useTemplate(template: TemplateReference, mode?: 'create' | 'automation', slideCount?: number): Promise<void>
}

export interface ResearchCommands {
  /** Queues a search on the platform, which Discover then follows. */
  startDiscovery(keyword: string): Promise<void>
  captureOriginals(post: ReferencePost): Promise<void>
  inspectPost(post: ReferencePost): Promise<void>
  /** Reads the post in the dialog anew: its pictures may have come meanwhile. */
  followPost(): Promise<void>
  setPostFormat(post: ReferencePost, format: string): Promise<void>
  connectResearchBrowser(): Promise<void>
  discoverLikeWinner(result: JsonRecord): Promise<string>
}

export interface ExportCommands {
  exportSlides(): Promise<void>
  downloadOriginals(post: ReferencePost): Promise<void>
  uploadImage: StudioEditorProps['uploadImage']
  exportResearchData(): Promise<void>
  importResearch(): Promise<void>
}
