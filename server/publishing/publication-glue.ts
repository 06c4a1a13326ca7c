import { messageOf } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { channelIssue } from './channels/registry.ts'
import type { PublicPublication } from './public-view.ts'
import type { VideoServices, VideoWorkRecord } from './video-services.ts'

// Publications and their videos are kept apart. This joins them for whoever reads or starts both.

type ListedPublication = PublicPublication & { youtube?: JsonRecord; youtubeHistory?: VideoWorkRecord[] }

/** Fetches the chosen track before a preparation takes its turn: a slow source must not hold up the others. */
export async function warmPublicationMusic(video: VideoServices, input: JsonRecord): Promise<void> {
  const { channels, instagramMediaType, youtubeEnabled } = input
  const isReel = instagramMediaType === 'reel' && Array.isArray(channels) && channels.includes('instagram')
  const trackId = textForm(input.youtubeMusicTrackId).trim()
  if ((youtubeEnabled === true || isReel) && /^[a-z0-9-]{1,120}$/.test(trackId)) {
    await video.prefetchMusic(trackId)
  }
}

export function hasVideo({
  youtubeEnabled,
  instagramMediaType,
  channels,
}: Pick<StoredPublication, 'youtubeEnabled' | 'instagramMediaType' | 'channels'>): boolean {
  // Its format is also noted where nothing goes to Instagram.
  return youtubeEnabled === true || (instagramMediaType === 'reel' && Boolean(channels?.instagram))
}

/** Hands the video work over. What goes wrong there is stored and shown, and never fails the caller. */
export async function enqueueVideoSafely(
  store: DocumentStore,
  video: VideoServices,
  publicationId: string,
): Promise<void> {
  try {
    await video.enqueue(publicationId)
  } catch (error) {
    const publication = store.get<StoredPublication>('publication', publicationId)
    if (!publication || !hasVideo(publication)) return
    const youtubeError = `YouTube-Vorbereitung fehlgeschlagen: ${messageOf(error).slice(0, 300)}`
    store.put('publication', { ...publication, youtubeError })
  }
}

/** The publications as lists show them: each with the newest state of its Short. */
export function withShorts(
  publications: readonly PublicPublication[],
  history: readonly VideoWorkRecord[],
): ListedPublication[] {
  const works = new Map(history.map((work) => [work.publicationId, work]))
  const oldestFirst = history
    .filter((work) => work.recreateOf)
    .sort((a, b) => (String(a.createdAt) < String(b.createdAt) ? -1 : 1))
  // The newest one wins.
  const replacements = new Map(oldestFirst.map((work) => [String(work.recreateOf), work]))
  const byId = new Map(publications.map((publication) => [publication.id, publication]))

  return publications
    .filter(({ youtubeRecreate }) => youtubeRecreate !== true)
    .map((publication) => {
      if (publication.youtubeEnabled !== true) return publication
      const visited = new Set([publication.id])
      const superseded: VideoWorkRecord[] = []
      let current = works.get(publication.id)
      let next = replacements.get(publication.id)
      while (next && !visited.has(next.publicationId)) {
        if (current) superseded.push(current)
        visited.add(next.publicationId)
        current = next
        next = replacements.get(next.publicationId)
      }
      if (!current) return { ...publication, youtube: stateWithoutWork(publication) }
      const owner = byId.get(current.publicationId)
      return {
        ...publication,
        ...(current.youtubeMusic
          ? { youtubeMusic: current.youtubeMusic as StoredPublication['youtubeMusic'] }
          : {}),
        youtubeHistory: superseded,
        youtube: shortState(current, owner, publication.id),
      }
    })
}

function stateWithoutWork({ youtubeError }: PublicPublication): JsonRecord {
  return youtubeError
    ? { status: 'failed', error: youtubeError, reconcileRequired: false }
    : { status: 'queued', reconcileRequired: false }
}

function shortState(
  work: VideoWorkRecord,
  owner: PublicPublication | undefined,
  listedId: string,
): JsonRecord {
  const { status, createdAt, updatedAt, publicationId, providerVideoId, videoUrl, error } = work
  const hasFailed = status === 'failed' || status === 'upload-ambiguous'
  const issue = hasFailed ? channelIssue('youtube', work) : null
  return {
    status,
    createdAt,
    updatedAt,
    deletionReport: owner?.youtubeDeletionReport,
    fingerprint: owner?.fingerprint,
    publicationId,
    recreateOf: work.recreateOf ?? null,
    providerVideoId,
    url: videoUrl,
    videoUrl,
    error,
    failurePhase: work.failurePhase ?? null,
    authFailure: work.authFailure === true,
    ...(work.cancelled === true ? { cancelled: true } : {}),
    ...(work.stopping === true ? { stopping: true } : {}),
    ...(work.uploadedBefore === true ? { uploadedBefore: true } : {}),
    waitingReason: work.waitingReason,
    reconcileRequired: work.reconcileRequired,
    originalPublicationId: publicationId === listedId ? null : listedId,
    ...(issue ? { issue } : {}),
  }
}
