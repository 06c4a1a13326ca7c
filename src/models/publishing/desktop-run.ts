import type { MediaDisclosure, MusicPreference } from '../drafts/source-snapshot.ts'
import type { SlideshowChannelId } from './channel-capabilities.ts'
import type { AccountTargets, NativeOptions } from './publication-record.ts'
import type { AccountTarget, PostVerification } from './publication-types.ts'

// What the service and the desktop program tell each other while a publication is sent. The desktop program posts
// to `/api/publications/{id}/desktop-start`, then per channel to `desktop-manifest` and `desktop-progress`.

/** So the desktop program refuses whoever sends a second post meanwhile. German. */
export const IS_PUBLISHING = 'Eine native Veröffentlichung läuft bereits.'

/** Code of the refusal while what the desktop program wrote down of its last posts can't be read. */
export const NOTES_DAMAGED = 'notes-damaged'

/**
 * Answer of `desktop-start`. A claimed channel whose final click may have happened in an earlier run is reported as
 * `uncertain` with this token and not sent: left alone, it could neither be sent nor checked.
 */
export interface DesktopClaim {
  publicationId: string
  workspaceId: string
  /** 64 hexadecimal digits; goes with every later request of this run. */
  desktopToken: string
  /** In the order of sending. */
  channels: SlideshowChannelId[]
  accountTargets: AccountTargets | null
}

interface ManifestBase {
  publicationId: string
  platform: SlideshowChannelId
  /** The handle that must be signed in. */
  target: string
  accountTarget?: AccountTarget
  caption: string
  tiktokTitle: string
  mediaDisclosure: MediaDisclosure | { generated: true; status: 'review-required' }
}

export interface ManifestImage {
  path: string
  sha256: string
  width: number
  height: number
  format?: string
  sourceSha256?: string
  optimizationVersion?: string
}

export interface PhotoManifest extends ManifestBase {
  mediaType?: undefined
  status?: undefined
  /** In the order of the slides. */
  images: ManifestImage[]
  sourceUrl: string | null
  nativeOptions: NativeOptions | null
  musicPreference: Partial<MusicPreference>
  /** TikTok only, as the two below: what its sound is chosen by. */
  postTitle?: string
  musicMood?: string | null
  slideTexts?: { title: string; body: string }[]
}

export interface ReelManifest extends ManifestBase {
  mediaType: 'reel'
  status?: undefined
  video: {
    path: string
    sha256: string
    bytes: number
    width: 1080
    height: 1920
    fps: 30
    /** Seconds. */
    duration: number
    hasAudio: true
  }
  nativeOptions: Partial<NativeOptions> & { autoAddMusic: false }
}

/** The video is still being rendered: ask again in about a second. */
export interface PreparingManifest {
  publicationId: string
  platform: SlideshowChannelId
  status: 'video-preparing'
  phase: string
}

/** Answer of `desktop-manifest`: the exact files and texts of one channel. */
export type DesktopManifest = PhotoManifest | ReelManifest | PreparingManifest

/** Proof of one post, as the platform's own pages showed it. */
export interface PlatformReceipt {
  confirmed: boolean
  /** The handle that the platform showed. */
  account: string
  profileId?: string
  signal: 'explicit-success' | 'verified-post' | 'verified-pending-post'
  url?: string | null
  contentMatched?: boolean
  music?: unknown
  /** A later step that failed while the post itself is live. */
  followUp?: { status: string; step?: string; error?: unknown } | null
  observedPhase?: string
  privacy?: string
  public?: boolean
  underReview?: boolean
  verification?:
    | (PostVerification & { observedPhase?: string; accountMatched?: boolean; postedAt?: number | null })
    | null
  metadataWarning?: unknown
}

export type ProgressStatus =
  'preparing' | 'submitting' | 'published' | 'pending-review' | 'blocked' | 'uncertain'

/** Body of `desktop-progress`. `submitting` is accepted before the one final click, never after it. */
export interface ProgressEvent {
  /** The same for every repetition of one event. */
  eventId: string
  workspaceId: string
  desktopToken: string
  platform: SlideshowChannelId
  status: ProgressStatus
  phase?: string
  error?: string
  receipt?: PlatformReceipt
  /** This step waits for the person to choose a sound. */
  attention?: 'music'
  /** Once the post may be out, or its filled composer is left to its person: what stood on its account before. */
  earlierPosts?: readonly string[]
  /** With `uncertain`: the desktop program looks for the post itself. */
  autoConfirm?: boolean
  acceptance?: string
  diagnostics?: Record<string, unknown>
  /** With `blocked`: the person stopped the run. */
  cancelled?: boolean
  /** Reported after the run has ended: no further channel will be sent in it. */
  runEnded?: boolean
}

/**
 * Why a result was refused. `result-known`: the channel has its result or the publication is gone, so drop it.
 * `result-later`: another publication runs, so ask again. Without a code the result itself wasn't believed: asking
 * again with the same gives the same answer, but `uncertain` with the reason is taken.
 */
export type ResultRefusal = 'result-known' | 'result-later'
