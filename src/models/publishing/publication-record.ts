import type { MediaDisclosure, MusicPreference } from '../drafts/source-snapshot.ts'
import type { SlideshowChannelId } from './channel-capabilities.ts'
import type { AccountTarget, ChannelId, ChannelState, Publication } from './publication-types.ts'

// The stored form of a publication. Clients see `Publication`: without tokens of a running send, without the
// snapshot of the draft and without paths.

/** One file that is uploaded for a slide, bound to the image that a person has reviewed. */
export interface OptimizedImage {
  /** The smaller JPEG, or the reviewed image itself where that was smaller. */
  path: string
  sha256: string
  sourceSha256: string
  width: number
  height: number
  format: string
  optimized: boolean
  optimizationVersion: string
}

export interface NativeOptions {
  /** The AI label is always set with the platform's own switch. */
  disclosureMode: 'label'
  musicQuery: string
  /** An Instagram carousel may go out without music. */
  instagramMusicOptional: boolean
}

/** The draft as it was when the publication was prepared: later steps read this, not the draft. */
export interface DraftSnapshot {
  workspaceId: string
  brand: string
  language: string | null
  format: string
  slides: unknown[]
  source: Record<string, unknown> | null
  aiDisclosure: true
  timeline?: unknown[]
  accountTargets?: AccountTargets
  mediaDisclosure?: MediaDisclosure
  musicPreference?: MusicPreference
  musicMood?: string | null
  channelFormat?: { width: number; height: number }
}

export type AccountTargets = Partial<Record<SlideshowChannelId, AccountTarget>>

/** A frozen video project; the video domain reads what is in it. */
export interface FrozenVideo {
  version: 1
  plan: unknown
  planHash: string
  files: unknown
  voiceOver: unknown
}

/** A licensed track, as the music catalog resolved it. */
export interface LicensedMusic {
  id: string
  title: string
  artist: string
  sourceUrl: string
  license: string
  licenseUrl: string
  attribution: string
  sha256: string
  assetPath: string
  excerptStart: number
  duration?: number
}

export interface StoredPublication extends Omit<Publication, 'accountTargets' | 'channels'> {
  accountTargets?: AccountTargets
  /** By channel, the waiting posts whose account another one had replaced when this one was reviewed for it. */
  inPlaceOf?: Partial<Record<ChannelId, string[]>>
  /** The time for which it was prepared, until it has got one. */
  wantedAt?: string | null
  /** In the order of selection; empty where only YouTube is posted to. */
  channels: Partial<Record<SlideshowChannelId, ChannelState>>
  postKey?: string
  /** Prepared by an automation for this draft of its own. */
  automationRunId?: string
  contentReviewed: true
  nativeOptions?: NativeOptions | null
  /** Reviewed slides of 1080 x 1920 as absolute paths; `imageHashes` are their SHA-256. */
  imagePaths: string[]
  /** Hashes of the same slides in 4:5. */
  instagramHashes?: string[]
  /** Names what the slides show, whoever drew them. */
  drawnHash?: string
  optimizedTiktokImages?: OptimizedImage[]
  optimizedInstagramImages?: OptimizedImage[]
  optimizationVersion?: string
  /** The slideshow video is rendered from these. */
  videoImagePaths?: string[]
  videoImageHashes?: string[]
  videoProject?: FrozenVideo
  /** Names the film that its slideshow had. */
  filmName?: string
  manifest: DraftSnapshot
  youtubeStartPolicy?: 'after-social-attempts' | null
  youtubeMusic?: LicensedMusic
  /** `youtube`: the video is gone there, and nobody had to tell. */
  youtubeDeletionReport?: { reportedAt: string; source: 'user' | 'youtube'; providerVideoId: string }

  /** Exists only while a run of the desktop program holds this publication. */
  desktopToken?: string | null
  /** Answers the repetition of an event whose reply was lost. */
  lastDesktopEvent?: { id: string; tokenHash: string } | null
  /** Before a claim: the channels to go on with. During a claim: the claimed ones. */
  resumeChannels?: SlideshowChannelId[] | null
  /** Goes on with the reviewed files and texts, whatever became of the draft. */
  resumeImmutable?: boolean | null
  /** It had yet to go out when the library was found to be a copy, so it may be out since. */
  isOfCopy?: true
  /** The slideshow as it looked when the post got its time. A change since then also holds up what is sent as reviewed. */
  resumedHash?: string | null
  /** The same of its film, where a video of it had yet to go out. */
  resumedFilm?: string | null
  /** Recognises late results of a run that was cut off. */
  recoveryDesktopTokenHash?: string | null
  recoveryPreviousStatus?: string
  recoveredAt?: string
  recoveryReason?: 'service-restart'

  recreateSourceReceiptId?: string
  recreateSourceFingerprint?: string
  recreateSourceHashes?: string[]
  sourcePublicationId?: string
  republishRequestId?: string
  republishSourceFingerprint?: string
  republishChannels?: ChannelId[]
  republishAvailableChannels?: ChannelId[]
  /** The posts that it repeats: id, channel and state of each when the person asked for it. */
  republishRepeats?: string[]
  /** Social channels that go to another account than in the source. */
  republishReboundChannels?: SlideshowChannelId[]
}
