import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { isShortUnderWay } from '../../src/models/publishing/publication-evidence.ts'
import type { FrozenVideo, LicensedMusic } from '../../src/models/publishing/publication-record.ts'

/** One Short, or the video of one reel, as its workflow stores it. */
export type VideoWorkRecord = JsonRecord & {
  publicationId: string
  workspaceId?: string
  status: string
  createdAt?: string
  recreateOf?: string | null
}

/** The rendered video that a Short and a reel share. */
export interface RenderedVideo {
  publicationId: string
  workspaceId: string
  /** Of the publication. */
  fingerprint: string
  path: string
  sha256: string
  bytes: number
  width: number
  height: number
  fps: number
  hasAudio: boolean
  /** Seconds. */
  duration: number
  music: { attribution?: string; licenseUrl?: string } | null
}

export interface PurgeSteps {
  /** Throws when the publications may not be removed after all. */
  validate: () => void
  remove: () => void
}

/** What Shorts, reels and their music need of the video and YouTube domains. */
export interface VideoServices {
  /** Creates or advances the video work of a publication; nothing for one without a video. */
  enqueue(publicationId: string): Promise<unknown>
  history(): readonly VideoWorkRecord[]
  /** Changes with every write; null when it can't be read. */
  revision(): string | null
  startWaiting(publicationId: string, input: JsonRecord): Promise<unknown>
  recreateDeleted(publicationId: string, input: JsonRecord): Promise<unknown>
  /** Removes its own records of these publications and has the publications removed in the same step. */
  purge(ids: readonly string[], workspaceId: string, steps: PurgeSteps): Promise<readonly string[]>
  /** Whether a Short has ended with nothing of it on YouTube, so that the same may be posted anew. */
  isGone(publicationId: string): Promise<boolean>
  /** Whether YouTube has heard of a Short that older notes, as of a backup, don't know. */
  isForgotten(publicationId: string): boolean
  /** Whether Google takes a channel's sign-in no longer. */
  isSignedOut(channelId: string, workspaceId: string): boolean
  /** Whether it was removed from the brand, and another one connected in its place. */
  isExchanged(channelId: string, workspaceId: string): boolean
  /** Null while it isn't rendered yet. */
  renderedVideo(publicationId: string, workspaceId: string): Promise<RenderedVideo | null>
  resolveChannel(channelId: string, brand: { workspaceId: string }): Promise<JsonRecord> | JsonRecord
  /** Fetches and checks a track once. */
  prefetchMusic(trackId: string): Promise<unknown>
  resolveMusic(selection: { trackId: string; excerptStart?: number }): Promise<LicensedMusic | null>
  /** Names what a post of this draft shows and plays as its film; nothing where films aren't known. */
  postedFilm(draft: Draft): string | undefined
  /** Takes over a fully uploaded export of the video studio and keeps its files for good. */
  freezeUpload(exportId: string, slideCount: number): Promise<FrozenVideo>
  /** Removes the files of frozen films, except for those that others need. */
  removeFiles(films: readonly FrozenVideo[], needed: readonly FrozenVideo[]): Promise<void>
}

const notSetUp = async (): Promise<never> => {
  throw new AppError('Der gemeinsame Videoexport ist nicht verfügbar.')
}

/** Answers as for a feature that isn't set up. */
export const withoutVideo: VideoServices = {
  enqueue: async () => null,
  history: () => [],
  revision: () => '',
  startWaiting: notSetUp,
  recreateDeleted: notSetUp,
  async purge(ids, _workspaceId, { validate, remove }) {
    validate()
    remove()
    return ids
  },
  isGone: async () => false,
  isForgotten: () => false,
  isSignedOut: () => false,
  isExchanged: () => false,
  renderedVideo: notSetUp,
  resolveChannel: () => ({ connectionState: 'missing', credentialConfigured: false }),
  prefetchMusic: notSetUp,
  resolveMusic: notSetUp,
  postedFilm: () => undefined,
  freezeUpload: notSetUp,
  removeFiles: async () => {},
}

/** Whether the video of a publication is being made or uploaded. */
export function hasActiveVideoWork(
  history: readonly VideoWorkRecord[],
  publicationId: string,
  { uploaded = false }: { uploaded?: boolean } = {},
): boolean {
  return history.some(
    (record) =>
      record.publicationId === publicationId &&
      (isShortUnderWay(record) || (uploaded && record.status === 'uploaded')),
  )
}
