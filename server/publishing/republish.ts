import { copyFile, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, listOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import { lastNews } from '../../src/models/publishing/publication-evidence.ts'
import { PICTURES_GONE } from '../../src/models/publishing/publication-issues.ts'
import type {
  AccountTargets,
  OptimizedImage,
  StoredPublication,
} from '../../src/models/publishing/publication-record.ts'
import type { ChannelId } from '../../src/models/publishing/publication-types.ts'
import { belongsToWorkspace, normalizeWorkspaceId } from '../../src/models/workspace/workspaces.ts'
import { makeFolder } from '../core/library-place.ts'
import { accountIdentity, normalizeAccountTargets, sameChannelAccount } from './account-binding.ts'
import { isPublicationChannel, isSlideshowChannel } from './channels/registry.ts'
import { renderInstagramImage } from './instagram-image.ts'
import { encode, sha256, verifyOptimizedImage } from './media-optimization.ts'
import type { CommitPrepared } from './preparation-queue.ts'
import { findDelivery, isOvertaken, repeatedDeliveries, wentThere } from './prior-delivery.ts'
import { type PublicPublication, publicView } from './public-view.ts'
import {
  hashOf,
  mediaTypeOf,
  optimizeInstagramSlides,
  optimizeTiktokSlides,
  publicationFolder,
  readyChannels,
  withNewId,
  writeNewFile,
} from './publication-preparation.ts'
import { newReviewToken } from './publication-store.ts'
import type { PublisherParts } from './publisher.ts'
import { reelCaption } from './reel-caption.ts'
import { availableChannels } from './republish-lineage.ts'
import { isSameShort, mayHaveLeft } from './short-since.ts'
import { assertShortEnough } from './video-request.ts'
import { hasActiveVideoWork } from './video-services.ts'

const uuid = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i

/** A new attempt from the files with which an earlier one was approved. The person asks for it by name. */
interface Republish {
  source: StoredPublication
  workspaceId: string
  requestId: string
  channels: ChannelId[]
  social: SlideshowChannelId[]
  instagramMediaType: 'carousel' | 'reel'
  /** The last news that its person knew of, in milliseconds. */
  knownUntil: number
  /** Missing where the Short goes to its own channel again. */
  youtubeChannelId?: string
}

/** Copies an approved file into a new publication, if it still is what was approved. */
export async function copyApproved(
  from: string,
  to: string,
  { hash, changed }: { hash: string | undefined; changed: string },
): Promise<void> {
  const bytes = await readFile(from).catch(() => null)
  if (!bytes) throw new AppError(PICTURES_GONE)
  if (sha256(bytes) !== hash) throw new AppError(changed)
  await writeNewFile(to, bytes)
}

export function createRepublish({ data, publications, video, preparations }: PublisherParts) {
  function read(sourceId: string, input: JsonRecord): Republish {
    const source = publications.find(sourceId)
    const workspaceId = normalizeWorkspaceId(input.workspaceId ?? source?.workspaceId)
    if (!source || !belongsToWorkspace(source, workspaceId)) {
      throw new AppError('Veröffentlichung nicht gefunden.')
    }
    if (input.confirm !== CONFIRMATIONS.republish || input.contentReviewed !== true) {
      throw new AppError('Bestätige Inhalte und ausgewählte Kanäle vor dem erneuten Veröffentlichen.')
    }
    if (input.fingerprint !== source.fingerprint) {
      throw new AppError('Die Freigabe gehört nicht zur ursprünglichen Veröffentlichung.')
    }
    const requestId = textForm(input.requestId).trim()
    if (!uuid.test(requestId)) throw new AppError('requestId muss eine gültige UUID sein.')
    const channels = listOf(input.channels)
    const isSelection =
      channels.length > 0 &&
      new Set(channels).size === channels.length &&
      channels.every(isPublicationChannel)
    if (!isSelection) throw new AppError('Wähle mindestens einen gültigen Kanal.')
    const social = channels.filter(isSlideshowChannel)
    const stored = source.instagramMediaType ?? 'carousel'
    const instagramMediaType = mediaTypeOf(
      social.includes('instagram') ? (input.instagramMediaType ?? stored) : stored,
    )
    const needsTiming = social.includes('instagram') && instagramMediaType === 'reel' && !source.videoProject
    if (needsTiming) assertReelLength(source)
    if (social.includes('instagram') && instagramMediaType === 'reel') {
      reelCaption(source.captions, source.youtubeMusic)
    }
    const youtubeChannelId = channels.includes('youtube') && textForm(input.youtubeChannelId).trim()
    return {
      source,
      workspaceId,
      requestId,
      channels,
      social,
      instagramMediaType,
      knownUntil: Number(input.knownUntil),
      ...(youtubeChannelId && { youtubeChannelId }),
    }
  }

  /** A lost answer is asked for again with the same id, and must not make a second attempt. */
  function sameRequest(request: Republish): StoredPublication | undefined {
    const { source, workspaceId, requestId, channels, social, instagramMediaType } = request
    const known = publications.all().filter((publication) => publication.republishRequestId === requestId)
    const same = known.find(
      (publication) => publication.republishOf === source.id && belongsToWorkspace(publication, workspaceId),
    )
    if (known.length && !same) {
      throw new AppError(
        'Diese requestId wurde bereits für eine andere Quelle, Auswahl oder Marke verwendet.',
      )
    }
    if (!same) return undefined
    const sorted = (list: readonly string[] = []) => [...list].sort().join()
    if (sorted(same.republishChannels) !== sorted(channels)) {
      throw new AppError('Diese requestId wurde bereits mit einer anderen Kanalauswahl verwendet.')
    }
    if (social.includes('instagram') && same.instagramMediaType !== instagramMediaType) {
      throw new AppError('Diese requestId wurde bereits mit einem anderen Instagram-Format verwendet.')
    }
    return same
  }

  function assertNoneRunning(request: Republish): void {
    const { source, workspaceId, channels, social } = request
    const history = video.history()
    const hasVideoWork = (publication: StoredPublication) => {
      const isAsked =
        (channels.includes('youtube') && publication.youtubeEnabled === true) ||
        (social.includes('instagram') && publication.instagramMediaType === 'reel')
      return isAsked && hasActiveVideoWork(history, publication.id, { uploaded: true })
    }
    const overlaps = (publication: StoredPublication) =>
      social.some((channel) => publication.channels?.[channel]) ||
      (channels.includes('youtube') && publication.youtubeEnabled === true)
    const deliveries = publications.deliveries()
    /** A Short alone that was prepared a moment ago: its start follows, or its owner's word. */
    const isShortUnsent = ({ id, status, trashedAt, cancelledAt, youtubeError }: StoredPublication) => {
      const work = history.find(({ publicationId }) => publicationId === id)
      const isWaiting = work ? work.status === 'waiting-social' : !youtubeError
      return status === 'youtube-only' && !trashedAt && !cancelledAt && isWaiting
    }
    // One that can't be claimed any more must not stand in the way of the next.
    const isOpen = (other: StoredPublication) =>
      other.status === 'ready'
        ? !other.trashedAt && !isOvertaken(deliveries, other, social)
        : ['scheduled', 'preparing', 'publishing'].includes(other.status) || isShortUnsent(other)
    /** Somebody else goes on with another attempt that had failed, or sends it anew: both would bring the same Short. */
    const bringsTheSame = (other: StoredPublication) =>
      channels.includes('youtube') &&
      Boolean(other.draftId) &&
      (other.id !== source.id || Boolean(other.republishOf)) &&
      other.youtubeEnabled === true &&
      other.draftId === source.draftId &&
      isSameShort(other, source) &&
      other.youtubeChannelId === (request.youtubeChannelId || source.youtubeChannelId)
    const running = publications
      .all()
      .find(
        (other) =>
          (other.republishOf === source.id || bringsTheSame(other)) &&
          belongsToWorkspace(other, workspaceId) &&
          overlaps(other) &&
          ((Boolean(other.republishOf) && isOpen(other)) || hasVideoWork(other)),
      )
    if (running) {
      throw new AppError(
        'Für diese Veröffentlichung läuft bereits ein neuer Versuch. Öffne den gespeicherten Versuch.',
        {
          details: {
            publicationId: running.id,
            isUnsent: running.status === 'ready' || isShortUnsent(running),
          },
        },
      )
    }
    const isSending =
      source.status === 'publishing' ||
      Object.values(source.channels ?? {}).some(({ status }) => status === 'submitting')
    if (isSending) {
      throw new AppError('Die ursprüngliche Veröffentlichung läuft noch. Warte auf ihren Abschluss.')
    }
    const usesVideo =
      channels.includes('youtube') || (social.includes('instagram') && source.instagramMediaType === 'reel')
    if (usesVideo && hasActiveVideoWork(history, source.id, { uploaded: true })) {
      throw new AppError(
        'Für die ursprüngliche Veröffentlichung läuft noch ein YouTube-Auftrag. Warte auf seinen Abschluss.',
      )
    }
  }

  /** What has been sent since, from another window or a phone, or was found to be live. */
  function sentSince(candidate: StoredPublication, { source, workspaceId, channels, knownUntil }: Republish) {
    const history = video.history()
    const isShortOut = ({ id, republishOf, draftId }: StoredPublication) =>
      (id === source.id || republishOf === source.id || (Boolean(draftId) && draftId === source.draftId)) &&
      history.some((work) => work.publicationId === id && mayHaveLeft(work))
    const isNews = (post: StoredPublication, channel: ChannelId) =>
      lastNews(post, channel) > knownUntil &&
      belongsToWorkspace(post, workspaceId) &&
      (isSlideshowChannel(channel) ? wentThere(post, candidate, channel) : isShortOut(post))
    return publications.all().find((post) => channels.some((channel) => isNews(post, channel)))
  }

  /** Its owner has looked in the account that it went to. Another one may have these slides from another post. */
  function assertNotThere(candidate: StoredPublication, request: Republish): void {
    const { source, social } = request
    const before = { ...source, accountTargets: accountsOf(source) }
    const elsewhere = social.filter((channel) => !sameChannelAccount(candidate, before, channel))
    const there =
      findDelivery(publications.deliveries(), candidate, elsewhere) ?? sentSince(candidate, request)
    if (!there) return
    throw new AppError('Diese Slides wurden bereits gesendet oder gemeldet. Kein doppelter Versand.', {
      details: { publicationId: publications.find(there.id)?.id },
    })
  }

  /**
   * Where its slides went, on all channels that it may go to again. One that was sent again on some of them has to know
   * the accounts of the others, too.
   */
  function accountsOf({ republishOf, accountTargets }: StoredPublication): AccountTargets | undefined {
    const earlier = publications.find(republishOf)
    return earlier ? { ...accountsOf(earlier), ...accountTargets } : accountTargets
  }

  async function republishOnce(
    id: string,
    sourceId: string,
    input: JsonRecord,
    commit: CommitPrepared,
  ): Promise<StoredPublication> {
    const request = read(sourceId, input)
    const { source, social, channels } = request
    const same = sameRequest(request)
    if (same) return same
    assertNoneRunning(request)
    // Refused where the brand doesn't have it.
    if (request.youtubeChannelId) await video.resolveChannel(request.youtubeChannelId, request)
    const accountTargets =
      input.accountTargets && social.length
        ? {
            ...accountsOf(source),
            ...normalizeAccountTargets(input.accountTargets, social, { allowMissing: false }),
          }
        : accountsOf(source)
    assertNotThere({ ...source, accountTargets }, request)
    // What goes out or turns up from here on, its person doesn't know of.
    const known = publications.deliveries()
    const record = republished(id, request, accountTargets, publications.now())
    const offered = availableChannels(source)
    if (!channels.every((channel) => offered.includes(channel))) {
      throw new AppError('Der gespeicherte Beitrag enthält nicht alle ausgewählten Kanäle.')
    }
    const { imagePaths = [], imageHashes = [] } = source
    if (!imagePaths.length || imagePaths.length !== imageHashes.length) {
      throw new AppError('Die freigegebenen Originalbilder fehlen.')
    }
    const folder = publicationFolder(data, id)
    await makeFolder(folder)
    const masters = imagePaths.map((_path, index) => join(folder, `slide-${index + 1}.png`))
    for (const [index, path] of imagePaths.entries()) {
      await copyApproved(path, String(masters[index]), {
        hash: imageHashes[index],
        changed: 'Die freigegebenen Originalbilder stimmen nicht mit dem Nachweis überein.',
      })
    }
    const images = await copyImages({ source, folder, masters, request, data })
    const prepared = { ...record, imagePaths: masters, ...images }
    const republishRepeats = repeatedDeliveries(known, prepared, social)
    return commit({ ...prepared, republishRepeats })
  }

  return {
    republish: (sourceId: string, input: JsonRecord): Promise<PublicPublication> =>
      preparations((commit) =>
        withNewId({ data, publications }, async (id) =>
          publicView(await republishOnce(id, sourceId, input, commit)),
        ),
      ),
  }
}

function assertReelLength(source: StoredPublication): void {
  try {
    assertShortEnough(source.manifest.slides)
  } catch (cause) {
    throw (cause as Error).message.startsWith('Der YouTube Short würde')
      ? new AppError('Das Reel ist länger als 180 Sekunden. Bitte zuerst das Video-Timing kürzen.', { cause })
      : cause
  }
}

function republished(
  id: string,
  { source, workspaceId, requestId, channels, social, instagramMediaType, youtubeChannelId }: Republish,
  accountTargets: AccountTargets | undefined,
  now: string,
): StoredPublication {
  // What belongs to the earlier attempt alone.
  const {
    desktopToken,
    deletionReport,
    youtubeDeletionReport,
    resumeImmutable,
    isOfCopy,
    resumeChannels,
    resumedHash,
    resumedFilm,
    trashedAt,
    recoveryDesktopTokenHash,
    lastDesktopEvent,
    recreateOf,
    recreateChannel,
    republishReboundChannels,
    youtubeError,
    replacedBy,
    cancelledAt,
    newsAt,
    automationRunId,
    wantedAt,
    scheduleMode,
    inPlaceOf = {},
    nativeOptions,
    ...copied
  } = source
  const postsCarousel = social.includes('instagram') && instagramMediaType === 'carousel'
  const rebound = social.filter(
    (channel) => accountIdentity({ ...source, accountTargets }, channel) !== accountIdentity(source, channel),
  )
  return {
    ...copied,
    id,
    workspaceId,
    createdAt: now,
    updatedAt: now,
    fingerprint: hashOf({
      kind: 'republish-v1',
      sourceId: source.id,
      sourceFingerprint: source.fingerprint,
      requestId,
      channels: [...channels].sort(),
      workspaceId,
      instagramMediaType,
    }),
    status: social.length ? 'ready' : 'youtube-only',
    transport: 'desktop',
    // A reel was never asked about music. Many accounts get none for their carousels.
    nativeOptions: {
      disclosureMode: 'label',
      musicQuery: nativeOptions?.musicQuery ?? '',
      instagramMusicOptional: nativeOptions?.instagramMusicOptional === true || postsCarousel,
    },
    instagramMediaType,
    images: source.imagePaths.map((_path, index) => `/publication-media/${id}/${index + 1}.png`),
    channels: readyChannels(social),
    reviewToken: newReviewToken(),
    startedAt: null,
    completedAt: null,
    error: null,
    retryablePreUpload: false,
    scheduledAt: null,
    due: undefined,
    republishOf: source.id,
    republishRequestId: requestId,
    republishSourceFingerprint: source.fingerprint,
    republishChannels: channels,
    republishAvailableChannels: availableChannels(source),
    inPlaceOf: Object.fromEntries(channels.map((channel) => [channel, inPlaceOf[channel] ?? []])),
    ...(rebound.length ? { republishReboundChannels: rebound } : {}),
    ...(youtubeChannelId ? { youtubeChannelId } : {}),
    accountTargets,
    contentReviewed: true,
    youtubeEnabled: channels.includes('youtube'),
    youtubeStartPolicy: social.length ? 'after-social-attempts' : null,
    youtubeOnlyRepublish: social.length === 0,
    manifest: { ...source.manifest, workspaceId },
  }
}

interface CopyRequest {
  source: StoredPublication
  folder: string
  masters: string[]
  request: Republish
  data: string
}

type CopiedImages = Pick<
  StoredPublication,
  | 'instagramHashes'
  | 'optimizedTiktokImages'
  | 'optimizedInstagramImages'
  | 'videoImagePaths'
  | 'videoImageHashes'
>

async function copyImages(copy: CopyRequest): Promise<CopiedImages> {
  const { source, folder, masters } = copy
  const instagramHashes = await copyInstagramSlides(copy)
  const cuts = masters.map((_path, index) => join(folder, 'instagram', `slide-${index + 1}.png`))
  const tiktok =
    (await copyOptimized(source.optimizedTiktokImages, masters, join(folder, 'uploads', 'tiktok'))) ??
    (await optimizeTiktokSlides(folder, source.imageHashes))
  const instagram = instagramHashes
    ? ((await copyOptimized(source.optimizedInstagramImages, cuts, join(folder, 'uploads', 'instagram'))) ??
      (await optimizeInstagramSlides(folder, instagramHashes)))
    : undefined
  return {
    instagramHashes,
    optimizedTiktokImages: tiktok,
    optimizedInstagramImages: instagram,
    videoImagePaths: tiktok.map(({ path }) => path),
    videoImageHashes: tiktok.map((image) => image.sha256),
  }
}

async function copyInstagramSlides({
  source,
  folder,
  masters,
  request,
  data,
}: CopyRequest): Promise<string[] | undefined> {
  const { instagramHashes } = source
  const isCarousel = request.social.includes('instagram') && request.instagramMediaType === 'carousel'
  if (!instagramHashes && !isCarousel) return undefined
  await makeFolder(join(folder, 'instagram'))
  if (instagramHashes) {
    for (const [index, hash] of instagramHashes.entries()) {
      const name = join('instagram', `slide-${index + 1}.png`)
      await copyApproved(join(publicationFolder(data, source.id), name), join(folder, name), {
        hash,
        changed: 'Die freigegebenen Instagram-Bilder stimmen nicht mit dem Nachweis überein.',
      })
    }
    return instagramHashes
  }
  return Promise.all(
    masters.map((master, index) =>
      encode(async () => {
        const bytes = await renderInstagramImage(await readFile(master))
        await writeNewFile(join(folder, 'instagram', `slide-${index + 1}.png`), bytes)
        return sha256(bytes)
      }),
    ),
  )
}

/** Upload images keep their bytes. Where a failing disk has ruined one, all are made anew of the approved slides. */
async function copyOptimized(
  images: OptimizedImage[] | undefined,
  sources: readonly string[],
  outputDir: string,
): Promise<OptimizedImage[] | undefined> {
  if (images?.length !== sources.length) return undefined
  const uploads = images.filter(({ optimized }) => optimized)
  const checks = await Promise.allSettled(uploads.map(verifyOptimizedImage))
  if (checks.some(({ status }) => status === 'rejected')) return undefined
  return Promise.all(
    images.map(async (image, index) => {
      if (!image.optimized) return { ...image, path: String(sources[index]) }
      const path = join(outputDir, `slide-${index + 1}.jpg`)
      await makeFolder(dirname(path))
      await copyFile(image.path, path)
      return { ...image, path }
    }),
  )
}
