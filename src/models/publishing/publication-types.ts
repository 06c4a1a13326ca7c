export type ChannelId = 'instagram' | 'tiktok' | 'youtube' | 'bluesky' | 'pinterest' | 'linkedin'

export type PublicationStatus =
  'ready' | 'youtube-only' | 'scheduled' | 'publishing' | 'published' | 'uncertain' | 'blocked'

export type ChannelStatus =
  'ready' | 'preparing' | 'submitting' | 'published' | 'pending-review' | 'blocked' | 'uncertain' | 'reported'

/** How a post was read back on its platform. */
export interface PostVerification {
  source?: string
  captionMatched?: boolean
  public?: boolean
  underReview?: boolean
  privacy?: string
  url?: string
}

/** How far the search for a post is whose outcome was unclear. */
export interface AutoConfirmation {
  status: 'checking' | 'not-found' | 'stopped'
  /** How the platform seemed to take the post. */
  acceptance: string
  since: string
  attempts: number
  nextAt: string | null
  lastCheckedAt: string | null
  stoppedAt?: string
}

export interface ChannelState {
  status: ChannelStatus
  phase?: string
  error?: string | null
  updatedAt?: string
  /** Of its person: whoever was asked and has `stopped` it since may have posted by hand before. */
  attention?: 'music' | 'stopped' | null
  diagnostics?: unknown
  /** Canonical post address; null where the platform confirmed the post without naming it. */
  url?: string | null
  confirmation?: 'explicit-success' | 'verified-post' | 'verified-pending-post'
  completedAt?: string
  music?: unknown
  contentMatched?: boolean
  verification?: PostVerification | null
  /** A later step that failed while the post itself is live. */
  followUp?: { status: 'failed'; step: string; error: string | null; at: string }
  autoConfirm?: AutoConfirmation | null
  metadataWarning?: unknown
  linked?: { source: 'pasted' | 'recent'; at: string }
  /** When its person said that the post is gone from this channel alone. */
  deletedAt?: string
  /** When they took that back. */
  foundAt?: string
  /** Addresses that stood on the account before the post was sent: none of them is it. */
  earlierPosts?: readonly string[]
  /** The person stopped it before anything was sent. */
  cancelled?: boolean
  reportedAt?: string
  recoveryPreviousStatus?: string
  /** How it had stopped before its person let it go on. */
  stoppedAs?: Pick<ChannelState, 'status' | 'phase' | 'error' | 'cancelled'>
}

export interface AccountTarget {
  profileId: string
  expectedHandle: string
}

/** One reviewed send of a draft, as clients see it. Its images and texts never change once prepared. */
export interface Publication {
  id: string
  workspaceId: string
  draftId: string
  draftHash: string
  fingerprint: string
  reviewToken: string | null
  createdAt: string
  title: string
  captions: Partial<Record<ChannelId, string>>
  tiktokTitle: string
  targets: Partial<Record<ChannelId, string>>
  accountTargets?: Partial<Record<ChannelId, AccountTarget>>
  transport?: 'desktop'
  images: string[]
  imageHashes: string[]
  instagramMediaType?: 'carousel' | 'reel'
  youtubeEnabled?: boolean
  youtubeChannelId?: string
  youtubeOnlyPreparation?: boolean
  youtubeOnlyRepublish?: boolean
  youtubeRecreate?: boolean
  youtubeError?: string
  status: PublicationStatus
  channels: Partial<Record<ChannelId, ChannelState>>
  error?: string | null
  startedAt?: string | null
  completedAt?: string | null
  updatedAt?: string | null
  /** Where the clock was behind the last news, what counts in its place, in milliseconds. It is no time of day. */
  newsAt?: number
  retryablePreUpload?: boolean
  scheduledAt?: string | null
  scheduleMode?: 'auto-at-slot' | 'review-at-due-time'
  due?: boolean
  deletionReport?: { reportedAt: string; source: 'user'; channels: ChannelId[] }
  trashedAt?: string | null
  /** A newer post of the same slideshow has taken its place. */
  replacedBy?: string
  /** When the person last stopped its sending. Its Short then goes out only by itself. */
  cancelledAt?: string | null
  recreateOf?: string
  recreateChannel?: ChannelId
  republishOf?: string
}

/** What the service's channel tables make of a stored error. */
export interface ChannelIssue {
  code?: string
  kind?: 'reconnect' | 'fix-content' | 'retry-safe' | 'unknown'
  message?: string
}

/**
 * A channel state as the display rules meet it: of any age, of any channel, with the service's additions for the
 * publication list. Every field may be missing.
 */
export interface ChannelRecord {
  status?: string
  deletionState?: string
  phase?: string | null
  error?: string | null
  message?: string | null
  url?: string | null
  createdAt?: string | null
  updatedAt?: string | null
  completedAt?: string | null
  confirmation?: string | null
  signal?: string | null
  confirmed?: boolean
  receipt?: { signal?: string; confirmed?: boolean } | null
  contentMatched?: boolean
  verification?: PostVerification | null
  autoConfirm?: { status?: unknown; acceptance?: unknown } | null
  followUp?: { status?: string } | null
  attention?: string | null
  cancelled?: boolean
  deletedAt?: string
  foundAt?: string
  /** Its owner has stopped it, and the platform is asked what it has. */
  stopping?: boolean
  issue?: ChannelIssue | null

  /** How far the step at hand is. */
  render?: { completed?: number; total?: number } | null
  completed?: number
  total?: number
  current?: number
  preparedSlides?: number
  slideTotal?: number
  uploadedBytes?: number
  totalBytes?: number

  /** YouTube only, as everything below. */
  providerVideoId?: string | null
  videoUrl?: string | null
  failurePhase?: string | null
  authFailure?: boolean
  /** The publication that the Short belongs to: this one or a re-creation of its deleted Short. */
  publicationId?: string | null
  /** The listed publication, when the Short belongs to a re-creation. */
  originalPublicationId?: string | null
  recreateOf?: string | null
  deletionReport?: { providerVideoId?: string | null } | null
}

/** A publication as the display rules meet it. Every field may be missing. */
export interface PublicationRecord {
  id?: string
  workspaceId?: string
  workspace?: { id?: string } | null
  draftId?: string | null
  status?: string
  title?: string
  createdAt?: string | null
  startedAt?: string | null
  updatedAt?: string | null
  newsAt?: number
  transport?: string
  fingerprint?: string | null
  images?: readonly string[]
  imageHashes?: readonly string[]
  /** Channel states in the order of the preparation. */
  channels?: Readonly<Record<string, ChannelRecord | null | undefined>> | null
  /** The state of the newest Short, attached by the publication list. */
  youtube?: ChannelRecord | null
  youtubeEnabled?: boolean
  youtubeStartPolicy?: string | null
  youtubeOnlyPreparation?: boolean
  replacedBy?: string | null
  deletionReport?: { reportedAt?: string; channels?: readonly string[] } | null
  youtubeDeletionReport?: { providerVideoId?: string | null } | null
  scheduledAt?: string | null
  scheduleMode?: string
  cancelledAt?: string | null
}
