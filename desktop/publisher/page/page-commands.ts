// What the program inside a platform's page can be asked, and what it answers: plain data only.

export type ClickAnswer =
  { clicked: true } | { clicked: false; count: number } | { clicked?: undefined; count: number }

export interface PageState {
  url: string
  text: string
  /** A captcha or a sign-in stands in the way. */
  challenge: boolean
  /** A captcha is there to be seen: pages keep hidden ones, too. */
  showsCaptcha: boolean
  /** Addresses of all visible links. */
  links: string[]
}

interface Labelled {
  labels: readonly string[]
  dialog?: boolean
}

export interface PagePoint {
  x: number
  y: number
  /** Nothing covers the element there. */
  hit: boolean
}

export interface FieldAnswer {
  value: string
  /** Null or negative without a limit. */
  maxLength: number | null
}

export interface SwitchAnswer {
  found: boolean
  changed?: true
  checked?: boolean | null
}

export interface PhotoCount {
  count: number | null
  explicitCounts: number[]
  uploadedCount: number | null
  previewCount: number | null
  files: number
  names: string[]
  populatedInputs: number
  ambiguous: boolean
}

export interface UploadCapture {
  eventCount: number
  selectedCount: number
  inputFileCount: number
  files: { name: string; size: number; sha256: string }[]
}

export interface ComposerStage {
  fieldReady: boolean
  nextReady: boolean
  dialog: boolean
  /** Changes with every step of the dialog. */
  stageKey?: string
}

export interface SubmitObserver {
  baselineTexts: string[]
  baselineDialogs: string[]
  caption: string
  explicitSuccess: boolean
  texts: string[]
  newLinks: string[]
  latched: boolean
}

/** A row of the account's list of contents. */
export interface ContentRow {
  id: string
  url: string
  captionMatched: boolean
  captionPrefixMatched: boolean
  privacy: string | null
  /** Null when the page does not say. */
  public: boolean | null
  underReview: boolean
}

export interface ReceiptReading {
  explicitSuccess: boolean
  texts: string[]
  newLinks: string[]
  diagnostics: { url: string; texts: string[]; failures: string[]; inProgress: boolean }
  studioVerified?: boolean
  pending?: ContentRow | null
  acceptedUnderReview?: boolean
}

export interface ReceiptRequest {
  beforeLinks: readonly string[]
  expectedCaption: string
  createdAfter?: number
  expectedAccount?: string
}

export interface PicturedFrame {
  width: number | null
  height: number | null
  sourceRatio?: number
  ratio: number
  visibleFraction: number
  objectFit: string
  backgroundSize: string
  source: string
  kind: string
}
export type ReducedFrame = Pick<PicturedFrame, 'width' | 'height' | 'ratio' | 'visibleFraction' | 'kind'>

export interface FrameRequest {
  stage?: 'geometry' | 'hash' | 'pixels'
  source?: string
  referenceBase64?: string | undefined
  limitMs?: number
  reel?: boolean
  skipHash?: boolean
}

export interface FrameAnswer extends Partial<PicturedFrame> {
  stage?: string
  ms?: number
  shownCount?: number
  shown?: PicturedFrame | null
  candidates?: ReducedFrame[]
  sha256?: string | null
  reason?: string
  missing?: true
  timedOut?: true
  step?: string
  error?: string
  pixels?: string | null
  referencePixels?: string | null
  referenceTimedOut?: true
}

export interface SoundCandidate {
  label: string
  index: number
  title: string | null
  artist: string | null
  durationText: string | null
  durationSeconds: number | null
  hasSourceLink: boolean
  selectable: boolean
  hidden: boolean
  /** The row has no control until the pointer is over it. */
  needsHover: boolean
}

export interface SoundReference {
  label: string
  index?: number
  title?: string
  artist?: string
}

export interface SoundState {
  pickerOpen: boolean
  addSoundVisible: boolean
  replaceVisible: boolean
  /** What the composer says about the sound that it has. */
  chip: string | null
}

export interface SuggestionAnswer {
  found: boolean
  suggestions: number
  uses: number
  inputValue: string | null
  clicked?: true
  x?: number
  y?: number
  hit?: boolean
}

export interface PageCommands {
  state(): PageState
  click(
    request: Labelled & { probe?: boolean; instagramChoice?: boolean; allowDuplicateLabels?: boolean },
  ): ClickAnswer
  /** From now on, notes whether its person presses such a control themselves. */
  'watch-hands'(request: Labelled): true
  'pressed-by-hand'(): boolean
  /** Whether such a control is there, and can't be pressed yet. */
  'held-back'(request: Labelled): boolean
  'next-slide'(request: { names?: readonly string[]; probe?: boolean }): ClickAnswer
  /** Where the answer to an open question is, pressed by a script or left to a mouse. */
  'click-target'(request: { label: string; press: boolean }): PagePoint | null
  /** Where Instagram's button for a new post is, pressed by a script or left to a mouse. */
  create(request: { press: boolean }): PagePoint | null
  'instagram-entry'(request: { reel: boolean }): { submenu: boolean; direct: boolean }
  /** The same for its list of shapes. */
  'instagram-crop-menu'(request: { press: boolean }): PagePoint | null
  'instagram-choice'(request: { names: readonly string[] }): boolean
  /** Answers what Instagram asks in between, without agreeing to anything. */
  'close-question'(): boolean
  /** What a dialog beside the composer says; empty without one. */
  question(): { text: string }
  'identity-menu'(): boolean
  'identity-menu-close'(): true
  field(request: { selector: string; focus?: boolean }): FieldAnswer | null
  'field-focus'(request: {
    selector: string
  }): { focused: boolean; selectionOwned: boolean; value: string } | null
  'field-leave'(): true
  'hashtag-choice'(request: { selector: string; tag: string }): boolean
  'instagram-sharing'(request: {
    disable?: boolean
    isOpen?: boolean
    /** Whatever belongs to the post has had its time to show. */
    isComplete?: boolean
  }): {
    safe: boolean
    reason?: string
    /** How many there are, whatever they are for. */
    switches: number
  }
  'expand-options'(): boolean
  'ai-control'(request: { desired?: boolean }): SwitchAnswer
  'confirm-ai-label'(): boolean
  'photo-count'(): PhotoCount
  'music-availability'(): { stable: boolean; reason: string }
  'instagram-readiness'(): ComposerStage
  'install-upload-capture'(request: { selector: string }): {
    installed: boolean
    count: number
    multiple?: boolean
  }
  'upload-capture'(): Promise<UploadCapture> | null
  'cleanup-upload-capture'(): true

  'install-submit-observer'(request: Pick<ReceiptRequest, 'beforeLinks' | 'expectedCaption'>): {
    installed: true
  }
  'submit-observer'(): SubmitObserver | null
  'cleanup-submit-observer'(): true
  'submit-receipt'(request: ReceiptRequest): ReceiptReading
  'post-confirm'(): { count: number; label: string | null }

  'tiktok-content'(request: { account: string; expectedCaption: string }): {
    ready: boolean
    rows: ContentRow[]
  }
  'tiktok-profile-posts'(request: { account: string }): {
    ready: boolean
    posts: { id: string; url: string }[]
    /** By the account's own number of posts, which may lag behind. */
    isNew: boolean
  }
  'tiktok-post-detail'(request: PostQuestion): { accountMatched: boolean; captionMatched: boolean }
  'instagram-profile-posts'(request: { account: string }): {
    ready: boolean
    posts: string[]
    isNew: boolean
  }
  'instagram-post-detail'(request: PostQuestion): {
    url: string | null
    captionMatched: boolean
    accountMatched: boolean
    postedAt: number | null
  }

  'instagram-frame'(request: FrameRequest): Promise<FrameAnswer> | FrameAnswer | null

  'sound-candidates'(request: { trackId?: string | null }): SoundCandidate[]
  'sound-suggestion'(request: { query: string; click?: boolean }): SuggestionAnswer
  'select-sound'(request: SoundReference): boolean
  'sound-row-point'(request: SoundReference): { x: number; y: number } | null
  'sound-use-point'(request: SoundReference): PagePoint | null
  'sound-probe'(): Record<string, unknown>
  'sound-state'(): SoundState
  'sound-applied'(request: {
    title: string
    exclude?: readonly string[]
  }): SoundState & { applied: boolean; chipText: string | null }
  'install-sound-watch'(): { installed: true }
  'sound-watch'(): { installedAt: number; choices: { label: string; at: number }[] } | null
  'cleanup-sound-watch'(): true
}

export interface PostQuestion {
  account: string
  caption: string
  /** A beginning that is the same doesn't tell it from the account's other posts. */
  isWhole?: boolean | undefined
}
