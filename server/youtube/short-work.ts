import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { refuseAfterSleep } from '../../src/models/publishing/asked-hours-ago.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { RenderProgress } from '../../src/models/video/publishing-video.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import { KeychainError } from '../core/secure-credentials.ts'
import { untilStored } from '../core/until-stored.ts'
import { addressOf } from './read-backs.ts'
import { needsInstagramVideo, videoImagesFor, youtubeUploadGateOpen } from './release-gates.ts'
import { shortMetadata } from './short-metadata.ts'
import type { PublishResult } from './short-publisher.ts'
import { renderedReason, ruleOf, stoppedReason } from './work-rules.ts'
import { isStopped, type WorkRecord, type WorkStatus } from './workflow-records.ts'
import type { WorkflowParts } from './youtube-workflow.ts'

/** What is known of the film of a publication. One that was made before is found again. */
async function makeFilm(
  { data, outputRoot, uploadImages, renderProject, renderSlideshow }: WorkflowParts,
  publication: StoredPublication,
  lastPhase: string | null = null,
): Promise<Partial<WorkRecord>> {
  let phase = lastPhase
  const request = {
    outputRoot,
    music: publication.youtubeMusic ?? null,
    onProgress: (progress: RenderProgress) => {
      phase = progress.phase
    },
  }
  const video = publication.videoProject
    ? await renderProject({ ...request, data, video: publication.videoProject })
    : await renderSlideshow({
        ...request,
        ...(await videoImagesFor(publication, uploadImages)),
        slides: publication.manifest.slides,
      })
  return {
    videoPath: video.videoPath,
    videoSHA256: video.videoSHA256,
    videoSignature: video.signature,
    videoQA: video.qa,
    videoBytes: video.bytes,
    fingerprint: publication.fingerprint,
    youtubeMusic: video.music ?? publication.youtubeMusic ?? null,
    phase,
  }
}

/** When its owner last sent it off, with the others or by itself. */
function askedAt({ youtubeStartApproval }: WorkRecord, { startedAt }: StoredPublication): number {
  const [, last = ''] = [startedAt ?? '', youtubeStartApproval?.approvedAt ?? ''].sort()
  return Date.parse(last)
}

const missingVideo = 'Das vorbereitete YouTube-Video fehlt oder ist ungültig. Kein Upload.'

/** What is wrong with a rendered video that waited; null when it is still the one that was checked. */
export async function videoProblem(
  { videoPath, videoSHA256 }: Readonly<WorkRecord>,
  fileDigest: WorkflowParts['fileDigest'],
): Promise<string | null> {
  if (!videoPath || !videoSHA256) return missingVideo
  try {
    const isSame = (await fileDigest(videoPath)) === videoSHA256
    return isSame ? null : 'Das vorbereitete YouTube-Video wurde verändert. Kein Upload.'
  } catch (error) {
    const isGone = (error as NodeJS.ErrnoException).code === 'ENOENT'
    return isGone ? missingVideo : `${messageOf(error)} Kein Upload.`
  }
}

const filmsToCome: readonly WorkStatus[] = ['waiting-social', 'queued', 'rendering']

/**
 * Makes the film of a reel again that was cleared away, or could not be made the last time. Each run of its post tries
 * once, so that whoever continues it gets further as soon as nothing is in the way any more. Nor does a reel wait for
 * its film while the Short of another post is uploaded (`isHeldUp`).
 */
export function createFilmRepairs(parts: WorkflowParts, isHeldUp: () => boolean) {
  const { records, fileDigest } = parts
  const repairs = new Map<string, { error?: unknown }>()

  async function repair(publication: StoredPublication): Promise<void> {
    const { id } = publication
    const film = await makeFilm(parts, publication)
    const isReelAlone = records.find(id)?.renderOnly === true
    records.update(id, { ...film, ...(isReelAlone ? { status: 'rendered', error: null } : {}) })
  }

  /** Whether the film is on its way. */
  return async (record: Readonly<WorkRecord>, publication: StoredPublication): Promise<boolean> => {
    const isToCome = filmsToCome.includes(record.status) && !isHeldUp()
    if (isToCome || !(await videoProblem(record, fileDigest))) return false
    const run = `${publication.id} ${publication.desktopToken}`
    const known = repairs.get(run)
    if (known && 'error' in known) throw known.error
    if (!known) {
      const begun: { error?: unknown } = {}
      repairs.set(run, begun)
      repair(publication).then(
        () => repairs.delete(run),
        (error) => {
          begun.error = error
        },
      )
    }
    return true
  }
}

/** So long a Short waits by itself until the keychain is unlocked. */
const longestLockMs = 60 * 60_000

interface ShortWorkParts extends WorkflowParts {
  readBackSoon: () => void
  lookAgainSoon: () => void
}

/** Takes one record as far as it may go: rendered, then uploaded. */
export function createShortWork(parts: ShortWorkParts) {
  const { records, fileDigest, publicationOf, publisher, readBackSoon, lookAgainSoon, now } = parts
  /** Since when the keychain has held up a publication. */
  const lockedSince = new Map<string, number>()

  /** How it ended. Nobody works on it after that, so a full disk would leave it under way for ever. */
  const keep = (publicationId: string, fields: Partial<WorkRecord>, expected?: WorkStatus) =>
    untilStored(() => void records.update(publicationId, fields, expected))

  async function checkAccount({ youtubeChannelId, workspaceId }: WorkRecord): Promise<void> {
    await publisher.verifyAccount({ youtubeChannelId, workspaceId })
  }

  async function render(record: WorkRecord, publication: StoredPublication): Promise<unknown> {
    const { publicationId } = record
    records.update(publicationId, { status: 'rendering', error: null })
    const film = await makeFilm(parts, publication, record.phase)
    // Whether it goes on or waits is said once that is known: a Short on its way isn't ready to be sent.
    records.update(publicationId, film)
    return film.youtubeMusic
  }

  async function prepared(record: WorkRecord, publication: StoredPublication): Promise<unknown> {
    if (record.status !== 'rendered-waiting-social') return render(record, publication)
    const problem = await videoProblem(record, fileDigest)
    if (problem) throw new AppError(problem)
    return record.youtubeMusic ?? publication.youtubeMusic
  }

  /** An Instagram reel needs the video whatever becomes of YouTube; for a Short alone, a lost sign-in ends it here. */
  async function makeVideo(record: WorkRecord, publication: StoredPublication): Promise<unknown> {
    if (publication.youtubeEnabled === true && !needsInstagramVideo(publication)) await checkAccount(record)
    return prepared(record, publication)
  }

  function mustWait(record: WorkRecord, publication: StoredPublication): boolean {
    if (record.youtubeRecreate) return false
    const mustBeOpen = ruleOf(record, publication) === 'after-attempts'
    return isStopped(record, publication) || (mustBeOpen && !youtubeUploadGateOpen(record, publication))
  }

  /** Rendering takes its time, so the publication is read again. */
  function waitsAgain(record: WorkRecord): boolean {
    const { publicationId } = record
    const current = publicationOf(publicationId)
    if (current && !mustWait(records.find(publicationId) ?? record, current)) return false
    const hasStopped = current !== null && isStopped(record, current)
    // Its post may have been prepared anew meanwhile, and not been sent yet.
    const status = hasStopped || current?.startedAt ? 'rendered-waiting-social' : 'waiting-social'
    records.update(publicationId, { status, waitingReason: hasStopped ? stoppedReason : renderedReason })
    return true
  }

  /** From the first line on, nobody can say any more that nothing was sent. */
  async function upload(record: WorkRecord, payload: object): Promise<void> {
    const { publicationId } = record
    records.update(publicationId, { status: 'uploading', waitingReason: null })
    const answer = await parts.send({ transport: publisher, payload }).catch((error) => {
      if (error instanceof KeychainError) records.update(publicationId, { status: record.status })
      throw error
    })
    const result = answer?.raw as PublishResult
    const { status, providerVideoId = null, provider = null } = result
    const youtubeChannelId = result.youtubeChannelId ?? record.youtubeChannelId ?? null
    const isPending = (status === 'uploaded' || status === 'processing') && Boolean(providerVideoId)
    await keep(publicationId, {
      status: status as WorkRecord['status'],
      youtubeChannelId,
      youtubeAccountId: result.youtubeAccountId ?? record.youtubeAccountId ?? null,
      providerVideoId,
      provider,
      videoUrl: addressOf({ ...result, youtubeChannelId }),
      ...(isPending ? { uploadedAt: now() } : {}),
      ...(result.publicationId === publicationId
        ? {}
        : { uploadedBefore: true, uploadedFor: result.publicationId }),
      error: result.error ?? null,
      retry: result.retry === true,
      reconcileRequired: result.reconcileRequired,
      ...(result.failurePhase === undefined ? {} : { failurePhase: result.failurePhase }),
      ...(result.authFailure === undefined ? {} : { authFailure: result.authFailure }),
    })
    // Found on its channel only now. The next look settles the rest.
    if (providerVideoId && result.publicationId !== publicationId) {
      const arrived = { status: 'uploaded', providerVideoId, uploadedAt: now() } as const
      const isSame = (other: WorkRecord) =>
        [other.publicationId, other.uploadedFor].includes(result.publicationId)
      for (const other of records.all().filter(isSame)) {
        await keep(other.publicationId, arrived, 'upload-ambiguous')
      }
    }
    if (isPending) readBackSoon()
  }

  /** After a restart, the keychain waits for its owner's password. Nothing has left by then. */
  function waitsForKeychain(publicationId: string, error: unknown): boolean {
    if (!(error instanceof KeychainError) || records.find(publicationId)?.status === 'uploading') return false
    const at = Date.parse(now())
    const since = lockedSince.get(publicationId) ?? at
    lockedSince.set(publicationId, since)
    return at - since < longestLockMs
  }

  async function recordFailure(publicationId: string, cause: unknown): Promise<void> {
    const refusal = storageProblem(cause)
    const error = refusal ?? cause
    // What a disk refuses is thrown only before YouTube hears of the video.
    const wasSending = !refusal && records.find(publicationId)?.status === 'uploading'
    const message = messageOf(error)
    const code = (error as { code?: unknown } | null)?.code
    const isRefused =
      code === 'YOUTUBE_AUTH' || code === 'YOUTUBE_RECONNECT_REQUIRED' || /\bYouTube API 401\b/.test(message)
    await keep(publicationId, {
      status: 'failed',
      error: message,
      retry: isRefused && !wasSending,
      failurePhase: wasSending ? 'during-upload' : 'before-upload',
      ...(isRefused ? { authFailure: true, waitingReason: null } : {}),
    })
  }

  async function proceed(record: WorkRecord, publication: StoredPublication): Promise<void> {
    const { publicationId } = record
    const music = await makeVideo(record, publication)
    // Another post may have taken its Short since, and left it the reel.
    const { youtubeEnabled } = publicationOf(publicationId) ?? publication
    if (record.renderOnly || youtubeEnabled !== true) {
      records.update(publicationId, { status: 'rendered', waitingReason: null })
      return
    }
    if (waitsAgain(record)) return
    await checkAccount(record)
    // Its owner may have stopped it during that look.
    if (waitsAgain(record)) return
    if (process.env.RADAREZ_PUBLISH_DRY_RUN === '1') {
      const waitingReason = 'Testlauf: Video gerendert und geprüft, nicht hochgeladen.'
      records.update(publicationId, { status: 'rendered', waitingReason })
      return
    }
    const current = publicationOf(publicationId) ?? publication
    refuseAfterSleep(askedAt(records.find(publicationId) ?? record, current), Date.parse(now()))
    const { draftId, drawnHash, videoProject } = current
    await upload(record, {
      ...shortMetadata(current, music),
      publicationId,
      videoPath: records.find(publicationId)?.videoPath,
      slidesKey: drawnHash && !videoProject ? `${draftId} ${drawnHash}` : undefined,
      youtubeChannelId: record.youtubeChannelId,
      workspaceId: record.workspaceId ?? current.workspaceId ?? LEGACY_WORKSPACE_ID,
    })
  }

  return async (record: WorkRecord): Promise<void> => {
    const { publicationId } = record
    const publication = publicationOf(publicationId)
    const hasShort = publication?.youtubeEnabled === true
    if (!publication || !(hasShort || needsInstagramVideo(publication))) {
      records.update(publicationId, { status: 'skipped', retry: false })
      return
    }
    const { imagePaths, imageHashes, manifest } = publication
    try {
      if (!imagePaths?.length || !imageHashes?.length || !manifest?.slides?.length) {
        throw new AppError('Die freigegebenen Slides fehlen.')
      }
      await proceed(record, publication)
      lockedSince.delete(publicationId)
    } catch (error) {
      if (waitsForKeychain(publicationId, error)) return lookAgainSoon()
      lockedSince.delete(publicationId)
      await recordFailure(publicationId, error)
    }
  }
}
