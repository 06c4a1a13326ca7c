import type { BrandForm } from '../../clients/brand-profile.ts'
import type { AutosaveControl } from '../../clients/draft-autosave.ts'
import type { SetupStep } from '../../clients/setup-marks.ts'
import type { LocalJobTask } from '../../clients/use-local-job.ts'
import type { ActiveWorkspace } from '../../clients/workspace-scope.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import type { CreatorOptions } from '../../models/creator/creator-looks.ts'
import type { DraftCard } from '../../models/drafts/draft-card.ts'
import type { Draft, DraftTheme, PendingTranslation } from '../../models/drafts/draft-types.ts'
import type { TemplateReference } from '../../models/drafts/template-reference.ts'
import type { TextsBeside } from '../../models/editor/editor-history.ts'
import type { EditorContext } from '../../models/editor/slide-operations.ts'
import type { MakeMoreInput } from '../../models/results/insights.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import type { StoryboardKind } from '../../models/storyboard/storyboard-brief.ts'
import type { PublicStoryboard } from '../../models/storyboard/storyboard-cards.ts'
import type { WorkspaceChannels } from '../../models/workspace/workspaces.ts'

// What the frame hands to each screen. The frame mounts a screen through its page map; a screen exports
// one component as default that takes these props, and imports its controls from the kit itself.

/** Sets a value, or makes the next one from the current one. */
export type Setter<Value> = (next: Value | ((current: Value) => Value)) => void

/**
 * Changes the slides of a slideshow that may have been left meanwhile: they show it, or it is stored with them. Null
 * when there was nothing left to change, or somebody else changed the same.
 */
export type AnswerSlides = (
  change: (slides: Slide[]) => Slide[],
  /** What nobody sees on the slides is no step to undo. */
  options?: { isStep?: boolean },
) => Promise<'shown' | 'stored' | null>
/** As `AnswerSlides`, for the slide that asked, wherever it is by then. */
export type AnswerSlide = (
  asked: Slide,
  change: (slide: Slide, index: number) => Slide,
) => ReturnType<AnswerSlides>

/** A page id, or a name that the frame turns into one. */
export type Navigate = (page: string) => void
export type OpenPublication = (publicationId: string) => void

/** The brand as its forms show it, with the language that new texts are written in. */
export interface BrandFacts extends BrandForm {
  language: string
  brandLanguage: string
  contentLanguage: string
}

export interface DraftOpening {
  /** Opens the publishing panel with the draft. */
  publish?: boolean
  /** The time slot that the draft is to be published at. */
  planAt?: string | null
  /** The earlier post whose new version is to be published. */
  renews?: string | undefined
  /** Where it is meant for; otherwise as chosen last. */
  channels?: readonly string[]
  /** Shows the brand's stickers beside it. */
  stickers?: boolean
}
/** Takes a card as well as a whole draft. */
export type DraftOpener = (draft: DraftCard | Draft, opening?: DraftOpening) => void | Promise<void>

/** A captured post, as a card or whole. */
export type ReferencePost = JsonRecord & { id: string }

export interface RemixChoice {
  remix?: JsonRecord
  imageDirection?: string
}
/** Without a post it starts a new slideshow, with one a remix of it. */
export type StartAdaptation = (
  source?: ReferencePost | null,
  idea?: string,
  options?: RemixChoice,
) => Promise<void>

/** The start page. */
export interface HomeViewProps {
  brand: BrandFacts
  channels: WorkspaceChannels | null
  /** Those edited last, without those in the trash. */
  drafts: DraftCard[]
  onDraft: DraftOpener
  /** Opens a draft made from a template, which may still have to be translated. */
  onTemplateDraft: (draft: Draft) => void
  onNavigate: Navigate
  onCreate: (idea?: string) => void
  onIdea: (idea: string) => void
  onResult: OpenPublication
  onAdapt: StartAdaptation
  onInspect: (post: ReferencePost) => void
}

export interface ResearchFilters extends JsonRecord {
  minShare: number
  minViews: number
  windowDays: number
  target: number
}

export interface DiscoverViewProps {
  /** The creators that the brand's searches have found; `query` is what is searched for among them. */
  accountList: React.ReactNode
  query: string
  setQuery: (query: string) => void
  onImport: () => void
  onExport: () => void
  /** What the brand searches for. */
  keyword: string
  setKeyword: (keyword: string) => void
  onAdapt: StartAdaptation
  onInspect: (post: ReferencePost) => void
}

/** The posts hub: drafts on one tab, what was sent on the other. */
export interface ContentHubProps {
  /** With those in the trash. */
  drafts: DraftCard[]
  activeTab: 'drafts' | 'published'
  onTab: (tab: 'drafts' | 'published') => void
  onDraft: DraftOpener
  onCreate: (idea?: string) => void
  onTrash: (draft: DraftCard, trashed?: boolean) => Promise<unknown>
  onPurge: (ids: string[]) => Promise<boolean>
  /** The draft on its way into or out of the trash; "all" while several are deleted. */
  pendingTrash: string | null
  onResult: OpenPublication
  /** Missing where there are no results to see. */
  onResults: (() => void) | undefined
  onDiscover: () => void
}

export interface PlanViewProps {
  drafts: DraftCard[]
  onResult: OpenPublication
  onNavigate: Navigate
  onOpenDraft: (id: string) => boolean
  onReviewApproval: (approval: {
    draftId: string
    slotAt: string | null
    channels?: readonly string[]
    renews?: string
  }) => void
  /** Settles with whether it went there. */
  onTrashDraft: (id: string) => Promise<boolean>
}

export interface ResourceLibraryProps {
  brand: BrandFacts
  drafts: DraftCard[]
  onUseTemplate: (
    template: TemplateReference,
    mode?: 'create' | 'automation',
    /** That an own template brings along. */
    slideCount?: number,
  ) => void
  onDraft: (draft: Draft) => void
}

/** What a slideshow "like this one" takes over from a published post. */
export type MakeMoreOrigin = Partial<MakeMoreInput>

export interface ResultsViewProps {
  onResult: OpenPublication
  onNavigate: Navigate
  onMakeMore: (origin: MakeMoreOrigin) => void
}

export interface SettingsPageProps {
  brand: BrandFacts
  /** Some settings wait until a running creation has ended. */
  creationActive: boolean
  onSave: (changes: JsonRecord) => Promise<void>
}

/** One publication as a full page. */
export interface PublicationResultProps {
  fullPage: true
  publicationId: string
  drafts: DraftCard[]
  onDraft: DraftOpener
  onClose: () => void
}

export interface StoryboardViewProps {
  kind: StoryboardKind
  initialBrief: JsonRecord
  initialRecord: PublicStoryboard | null
  options: JsonRecord
  source: ReferencePost | null
  /** With the storyboard as it is by now. */
  onLeave: (storyboard: PublicStoryboard) => void
  /** Starts the creation of an approved storyboard and leaves the screen; fails when it can't. */
  onBuild: (storyboard: PublicStoryboard) => Promise<void>
  /** Shows the slideshow that another window makes of it. */
  onOpenBuilt: (storyboard: PublicStoryboard) => void
  /** Has the pictures of a captured post read anew. */
  onCapture: (source: ReferencePost) => void
  onBack: () => void
}

/** A remix beside the post it was made from. */
export interface RemixCompareProps {
  task: LocalJobTask
  source: ReferencePost | null
  notify: (message: string) => void
  onRetry: () => void
  onBack: () => void
  onOpenDraft: (draft: Draft) => void
}

export interface AdaptationProgressProps {
  task: LocalJobTask
  source: ReferencePost | null
  onRetry: () => void
  onBack: () => void
  onNewSlideshow: () => void
  /** Takes the id alone as well. */
  onOpenDraft: (draft: Pick<Draft, 'id'>) => void
}

export interface RemixDialogProps {
  source: ReferencePost
  onClose: () => void
  onStart: (choice: RemixChoice) => void
}

/** The fields of a new slideshow before it has slides. */
export interface CreateBriefProps {
  topic: string
  setTopic: Setter<string>
  /** Shows an idea that was kept, with what was chosen for it. */
  onKeptIdea: (idea: string) => void
  draftTitle: string
  /** The name under which lists show it once it is saved. */
  savedTitle: string
  format: string
  setFormat: Setter<string>
  creatorOptions: CreatorOptions
  setCreatorOptions: Setter<CreatorOptions>
  ideaSlideCount: number
  setIdeaSlideCount: Setter<number>
  hookStyle: string | null
  setHookStyle: Setter<string | null>
  template: TemplateReference | null
  setTemplate: Setter<TemplateReference | null>
  onApplyTemplate: () => Promise<boolean>
  /** While `studioBusy`. */
  onStopWriting: () => void
  runLanguage: string | null
  setRunLanguage: Setter<string | null>
  ai: boolean
  setAi: Setter<boolean>
  generateImages: boolean
  setGenerateImages: Setter<boolean>
  brand: BrandFacts
  setBrand: Setter<BrandForm>
  step: 'brief' | 'design'
  setStep: Setter<'brief' | 'design'>
  createNotice: React.ReactNode
}

/** The slide editor, with the create brief as its first step. */
export interface StudioEditorProps extends CreateBriefProps {
  editor: EditorContext
  videoOpen: boolean
  onOpenVideo: () => void
  onCloseVideo: () => void

  onResources: () => void
  onDrafts: () => void
  onLibrary: () => void
  onDiscover: () => void
  onTemplateDraft: (draft: Draft) => void

  slides: Slide[]
  setSlides: Setter<Slide[]>
  answerSlides: AnswerSlides
  answerSlide: AnswerSlide
  slideIndex: number
  setSlideIndex: Setter<number>
  theme: DraftTheme
  setTheme: Setter<DraftTheme>
  studioImage: string
  setStudioImage: Setter<string>
  caption: string
  setCaption: Setter<string>
  pendingTranslation: PendingTranslation | null
  /** Shows again what they were before a step, or after it. */
  setTexts: (texts: TextsBeside) => void
  musicMood: string
  videoMusicSelection: JsonRecord | null
  setVideoMusicSelection: Setter<JsonRecord | null>
  source: ReferencePost | null
  setSource: Setter<ReferencePost | null>
  sourceImageRights: boolean
  setSourceImageRights: Setter<boolean>
  draftId: string | null
  /** The service only shows a copy of the library: slides can be downloaded, but not saved. */
  cloud: boolean
  dirty: boolean
  /** The brand's own pictures. */
  vault: JsonRecord[]
  notices: React.ReactNode

  generate: (options?: { ai?: boolean; variants?: number; slideCount?: number }) => Promise<boolean>
  /** Why AI may write no others on the slides right now. */
  textsUnderWay: () => string | null
  /** What the assistant writes on them, unless others are on their way. */
  writeAside: <Written>(write: () => Promise<Written>) => Promise<Written>
  onCreateImages: (input?: JsonRecord) => Promise<void>
  imageGenerationBusy: boolean
  studioBusy: boolean
  saveDraft: () => Promise<Draft>
  busy: boolean
  exporting: boolean
  exportSlides: () => Promise<void>
  /** How many pictures are on their way. */
  uploading: number
  /** `show` makes the picture visible on its slide. */
  uploadImage: (event: React.ChangeEvent<HTMLInputElement>, show: (slide: Slide) => Slide) => Promise<void>
  autosave: AutosaveControl
  notify: (message: string, values?: Record<string, string | number>) => void
  fail: (error: unknown) => void
  run: (task: () => Promise<unknown>) => Promise<void>
}

/** The first-run setup. */
export interface SetupWizardProps {
  brand: BrandFacts
  firstStep: SetupStep
  onSaveBrand: (changes: JsonRecord) => Promise<void>
  /** Starts the first slideshow. */
  onCreate: () => void
  onClose: () => void
}

/** The setup of a new brand, or of the one given. */
export interface WorkspaceSetupProps {
  workspace: ActiveWorkspace | null
  /** Makes the brand; its setup goes on with the channels. */
  onSave: (fields: JsonRecord) => Promise<void>
  onUpdate: (changes: JsonRecord) => Promise<void>
  onClose: () => void
}
