import type { JsonRecord } from '../core/json.ts'

export type ChannelId = 'instagram' | 'tiktok' | 'youtube' | 'bluesky' | 'pinterest' | 'linkedin'

export type PublicationStatus =
  'ready' | 'youtube-only' | 'scheduled' | 'publishing' | 'published' | 'uncertain' | 'blocked'

export type ChannelStatus =
  'ready' | 'preparing' | 'submitting' | 'published' | 'pending-review' | 'blocked' | 'uncertain' | 'reported'

export interface ChannelState {
  status: ChannelStatus
  phase?: string
  error?: string | null
  updatedAt?: string
  attention?: 'music' | null
  diagnostics?: unknown
  /** Canonical post address. */
  url?: string
  confirmation?: 'explicit-success' | 'verified-post' | 'verified-pending-post'
  completedAt?: string
  music?: unknown
  contentMatched?: boolean
  verification?: unknown
  /** A later step that failed while the post itself is live. */
  followUp?: { status: 'failed'; step: string; error: string; at: string }
  autoConfirm?: JsonRecord | null
  metadataWarning?: string
  linked?: { source: 'pasted' | 'recent'; at: string }
  reportedAt?: string
  recoveryPreviousStatus?: string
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
  retryablePreUpload?: boolean
  scheduledAt?: string | null
  scheduleMode?: 'auto-at-slot' | 'review-at-due-time'
  due?: boolean
  deletionReport?: { reportedAt: string; source: 'user'; channels: ChannelId[] }
  trashedAt?: string | null
  recreateOf?: string
  recreateChannel?: ChannelId
  republishOf?: string
}
