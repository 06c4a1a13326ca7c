import type { ScheduleJob } from '../planning/schedule-job.ts'
import type { InstagramMediaType } from './preview-targets.ts'
import type { AccountTarget, ChannelRecord, PublicationRecord } from './publication-types.ts'

/** A channel's state with what only the result screens show of it. */
export interface ListedChannel extends ChannelRecord {
  mediaType?: string | null
  profileId?: string | null
  accountTarget?: ListedAccount | null
  account?: ListedAccount | null
  handle?: string | null
  caption?: string | null
  metadataWarning?: unknown
  /** The sound it went out with, or that the platform offered none. */
  music?: unknown
  receiptId?: string | null
  providerReceiptId?: string | null
  providerPostId?: string | null
  postId?: string | null
  /** YouTube only: what its newest Short was approved as. */
  fingerprint?: string | null
  /** YouTube only: its video was there before, and wasn't uploaded again. */
  uploadedBefore?: boolean
}

export interface ListedAccount extends Partial<AccountTarget> {
  handle?: string | null
}

export interface ListedPreview {
  width?: number
  height?: number
  images?: readonly string[]
}

/** The time at which a post is sent by itself. */
export interface PlannedTime extends Pick<ScheduleJob, 'id' | 'state' | 'slotAt' | 'lastError'> {
  /** At its time nobody was signed in to its account there. It goes out as soon as somebody is. */
  lacksAccount?: string
}

interface NamedMusic {
  label?: string
  title?: string
}

/** A publication as the service lists it, its Short included. Attempts of earlier versions lack fields. */
export interface ListedPublication extends PublicationRecord {
  id: string
  channels?: Readonly<Record<string, ListedChannel | null | undefined>> | null
  youtube?: ListedChannel | null
  /** Only while the publication can be sent. */
  reviewToken?: string | null
  tiktokTitle?: string
  caption?: string
  captions?: Readonly<Partial<Record<string, string>>>
  accountTargets?: Readonly<Partial<Record<string, ListedAccount>>> | null
  instagramMediaType?: InstagramMediaType
  youtubeChannelId?: string
  /** The slideshow's own film, which it took along. */
  videoProject?: object
  platformPreviews?: Readonly<Partial<Record<string, ListedPreview>>>
  error?: string | null
  startedAt?: string | null
  scheduledAt?: string | null
  scheduleMode?: string
  /** The time for which it was prepared, until it has got one. */
  wantedAt?: string | null
  trashedAt?: string | null
  /** Names what the slides show, whoever drew them. */
  drawnHash?: string
  replacedBy?: string | null
  /**
   * What became of its slideshow since the review: only what stands in the way of sending it. `posted`: one of its
   * channels has the same slides from another post. `renamed`: one of its accounts has
   * another name now, or another one was connected in its place.
   */
  slideshow?: 'edited' | 'away' | 'posted' | 'renamed'
  /** Where it had stopped, and another post has brought the same slides, or a corrected version, since. */
  takenChannels?: readonly string[]
  /** Its slides have been edited since its review. It goes on, or out once more, as it was reviewed. */
  isEarlierVersion?: boolean
  /** The same of its video, which shows the film as it was reviewed. */
  isEarlierFilm?: boolean
  /** It goes on, or out, with the texts of its review: its owner has written others since. */
  hasEarlierTexts?: boolean
  /** Its place in the plan, while that is open. */
  planned?: PlannedTime
  /** Its time is still to come, and at these channels nobody is signed in to its account. */
  signedOut?: readonly string[]
  /** YouTube is among them, as another channel was connected in the place of its own. */
  shortExchanged?: boolean
  retryablePreUpload?: boolean
  resumeChannels?: readonly string[] | null
  recreateOf?: string | null
  recreateChannel?: string | null
  youtubeOnlyRepublish?: boolean
  republishOf?: string | null
  republishRequestId?: string | null
  republishSourceFingerprint?: string | null
  republishChannels?: readonly string[] | null
  republishAvailableChannels?: readonly string[] | null
  youtubeMusicLabel?: string
  youtubeMusic?: NamedMusic | null
  music?: NamedMusic | null
  /** The phone's request was taken over by the computer. */
  mobileAccepted?: boolean
}
