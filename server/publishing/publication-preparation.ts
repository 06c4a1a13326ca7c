import { createHash, randomUUID } from 'node:crypto'
import { access, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { changeTime } from '../../src/models/drafts/change-time.ts'
import { draftDigest } from '../../src/models/drafts/draft-digest.ts'
import { draftTopic } from '../../src/models/drafts/draft-presentation.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { drawnContentHash } from '../../src/models/drafts/drawn-content.ts'
import { pendingImageSlides } from '../../src/models/drafts/pending-images.ts'
import {
  generatedMediaDisclosure,
  sourceSocialCopyGuidance,
} from '../../src/models/drafts/source-snapshot.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import { isReportedDeleted } from '../../src/models/publishing/deletion-state.ts'
import { isOvertaken, isReplaced } from '../../src/models/publishing/post-steps.ts'
import { copySourceHash } from '../../src/models/publishing/publication-copy.ts'
import { lastNews } from '../../src/models/publishing/publication-evidence.ts'
import {
  PUBLICATION_MAX_SLIDES,
  PUBLICATION_MIN_SLIDES,
} from '../../src/models/publishing/publication-limits.ts'
import type {
  AccountTargets,
  DraftSnapshot,
  NativeOptions,
  StoredPublication,
} from '../../src/models/publishing/publication-record.ts'
import { plainText } from '../../src/models/slide/text-spans.ts'
import { normalizeVideoMusicSelection } from '../../src/models/video/music-selection.ts'
import { isSamePostedFilm } from '../../src/models/video/posted-film.ts'
import { belongsToWorkspace, normalizeWorkspaceId } from '../../src/models/workspace/workspaces.ts'
import { makeFolder } from '../core/library-place.ts'
import { normalizeAccountTargets } from './account-binding.ts'
import { publicationTargets } from './channels/registry.ts'
import { normalizePublishCopy, PUBLISH_COPY_FIELDS } from './copy/publish-copy-rules.ts'
import { isRetryable, unsentChannels } from './desktop-claim.ts'
import { renderInstagramImage } from './instagram-image.ts'
import { encode, MEDIA_OPTIMIZATION_VERSION, optimizeImageSet, sha256 } from './media-optimization.ts'
import { resolveNativeMediaProvenance } from './native-provenance.ts'
import type { CommitPrepared } from './preparation-queue.ts'
import { findDelivery, isCorrectedSince, sameSlides, wentThere } from './prior-delivery.ts'
import { type PublicPublication, publicView } from './public-view.ts'
import { newReviewToken } from './publication-store.ts'
import type { PublisherParts } from './publisher.ts'
import { reelCaption } from './reel-caption.ts'
import { plansInTheWay } from './replaced-accounts.ts'
import { type ReviewedRequest, readReviewedRequest } from './reviewed-request.ts'
import { hasShortSince } from './short-since.ts'
import { readVideoRequest, type VideoRequest } from './video-request.ts'

type MediaType = 'carousel' | 'reel'

export function mediaTypeOf(value: unknown): MediaType {
  if (value === 'carousel' || value === 'reel') return value
  throw new AppError('Wähle für Instagram Karussell oder Reel.')
}

/** The folder of a publication, named by nothing but its id. */
export function publicationFolder(data: string, id: string): string {
  return join(data, 'publications', id)
}

/** Gives a new publication its id. If it is refused, what was written for it goes again. */
export async function withNewId<Result>(
  { data, publications }: Pick<PublisherParts, 'data' | 'publications'>,
  make: (id: string) => Promise<Result>,
): Promise<Result> {
  const id = randomUUID()
  try {
    return await make(id)
  } catch (refusal) {
    const isStored = publications.find(id) !== null
    if (!isStored) await rm(publicationFolder(data, id), { recursive: true, force: true }).catch(() => {})
    throw refusal
  }
}

/** Waits for the disk, as the post's record does: a planned post without its pictures can't be sent. */
export async function writeNewFile(path: string, bytes: Uint8Array): Promise<void> {
  await writeFile(path, bytes, { flag: 'wx', mode: 0o600, flush: true })
}

export function hashOf(value: unknown): string {
  return createHash('sha256').update(JSON.stringify(value)).digest('hex')
}

type ReviewedState = Pick<
  StoredPublication,
  'draftHash' | 'drawnHash' | 'filmName' | 'inPlaceOf' | 'wantedAt'
>

/** Everything that a preparation has checked before it writes the first file. */
interface Prepared {
  draft: Draft
  /** With the film that it had when it was asked for. */
  state: ReviewedState
  workspaceId: string
  fingerprint: string
  reviewed: ReviewedRequest
  isDesktop: boolean
  youtubeOnly: boolean
  youtubeEnabled: boolean
  needsVideo: boolean
  instagramMediaType: MediaType
  accountTargets: AccountTargets | undefined
  nativeOptions: NativeOptions | null
  video: VideoRequest
}

export function createPreparation(parts: PublisherParts) {
  const { data, store, publications, queue, video } = parts

  function readDraft(input: JsonRecord): { draft: Draft; workspaceId: string } {
    const draft = publications.draft(textForm(input.draftId))
    const workspaceId = normalizeWorkspaceId(input.workspaceId ?? draft?.workspaceId)
    if (!draft || !belongsToWorkspace(draft, workspaceId)) {
      throw new AppError('Der Entwurf gehört zu einer anderen Marke.')
    }
    const count = draft.slides?.length ?? 0
    if (!textForm(draft.brand).trim() || count < PUBLICATION_MIN_SLIDES || count > PUBLICATION_MAX_SLIDES) {
      throw new AppError(
        `Speichere zuerst einen Produkt-Entwurf mit ${PUBLICATION_MIN_SLIDES}–${PUBLICATION_MAX_SLIDES} Slides.`,
      )
    }
    if (pendingImageSlides({ ...draft }, (id) => store.get('adaptation-job', id)).length) {
      throw new AppError(
        'Bilder werden noch erstellt … Veröffentlichen geht, sobald alle Bilder fertig sind.',
        { code: 'images-pending' },
      )
    }
    assertReviewedCopy(input, copySourceHash(draft))
    // Its pictures show how it looked when they were drawn.
    if (input.drawnHash && input.drawnHash !== drawnContentHash(draft)) throw editedSince()
    // An automation takes the texts that it found minutes ago.
    const taken = normalizePublishCopy(input.publishCopy)
    const copy = publications.copyOf(draft.id)
    if (taken && !PUBLISH_COPY_FIELDS.every((field) => isDeepStrictEqual(taken[field], copy?.[field]))) {
      throw editedSince()
    }
    return { draft, workspaceId }
  }

  /** An automation chooses the music for its owner, whose video studio goes on with it. */
  function withChosenMusic(draft: Draft, input: JsonRecord): Draft {
    const { automationRunId, videoExportId, youtubeMusicTrackId: trackId } = input
    if (!automationRunId || videoExportId || !trackId || draft.videoMusicSelection) return draft
    const selection = { trackId, excerptStart: input.youtubeMusicExcerptStart }
    return store.put<Draft>('draft', {
      ...draft,
      videoMusicSelection: normalizeVideoMusicSelection(selection),
      updatedAt: changeTime(publications.now(), draft.updatedAt),
    })
  }

  async function check(input: JsonRecord): Promise<Prepared> {
    const { draft: stored, workspaceId } = readDraft(input)
    const draft = withChosenMusic(stored, input)
    const drawn = reviewedState(draft)
    const filmName = textForm(input.filmName)
    if (filmName && !isSamePostedFilm(filmName, drawn.filmName ?? filmName)) throw editedSince()
    const instagramMediaType = mediaTypeOf(input.instagramMediaType ?? 'carousel')
    const isDesktop = input.transport === 'desktop'
    if (instagramMediaType === 'reel' && !isDesktop) {
      throw new AppError('Instagram Reels sind in der Mac-App verfügbar.')
    }
    const youtubeEnabled = isDesktop && input.youtubeEnabled === true
    const named = Array.isArray(input.channels) ? input.channels : []
    const youtubeOnly = youtubeEnabled && Array.isArray(input.channels) && named.length === 0
    const needsVideo = youtubeEnabled || (instagramMediaType === 'reel' && named.includes('instagram'))
    const reviewed = readReviewedRequest(input, { slideCount: draft.slides.length, youtubeOnly })
    const { channels } = reviewed
    const ofSlideshow = publications
      .all()
      .filter((post) => post.draftId === draft.id && belongsToWorkspace(post, workspaceId))
    const accountTargets = normalizeAccountTargets(input.accountTargets, channels, {
      allowMissing: youtubeOnly,
    })
    const inPlaceOf = plansInTheWay(ofSlideshow, {
      channels,
      connected: input.connectedAccounts,
      accountTargets,
      isShortExchanged: (post) =>
        youtubeEnabled &&
        post.youtubeEnabled === true &&
        video.isExchanged(post.youtubeChannelId ?? '', workspaceId),
    })
    const wantedAt = Number.isNaN(Date.parse(textForm(input.wantedAt))) ? null : textForm(input.wantedAt)
    const state = { ...drawn, inPlaceOf, wantedAt }
    const videoRequest = await readVideoRequest({
      input,
      slides: draft.slides,
      needsVideo,
      youtubeEnabled,
      video,
    })
    // Else it would stop at Instagram, each time anew.
    if (channels.includes('instagram') && instagramMediaType === 'reel') {
      reelCaption(reviewed.captions, videoRequest.youtubeMusic)
    }
    const postsCarousel = channels.includes('instagram') && instagramMediaType === 'carousel'
    const nativeOptions: NativeOptions | null = isDesktop
      ? {
          disclosureMode: 'label',
          musicQuery: textForm(input.musicQuery).trim().slice(0, 120),
          instagramMusicOptional: input.instagramMusicOptional === true || postsCarousel,
        }
      : null
    const prepared = {
      draft,
      state,
      workspaceId,
      reviewed,
      isDesktop,
      youtubeOnly,
      youtubeEnabled,
      needsVideo,
      instagramMediaType,
      accountTargets,
      nativeOptions,
      video: videoRequest,
    }
    return { ...prepared, fingerprint: fingerprintOf(prepared) }
  }

  /** Another version of its Short went out since: this one would be refused each time. */
  function isShortCorrectedSince(publication: StoredPublication): boolean {
    const versions = publications.all().filter((other) => !sameSlides(other, publication))
    return hasShortSince(publication, versions, video.history)
  }

  /** The record that this very review made before, if the person didn't report its posts deleted. */
  async function sameReview({
    fingerprint,
    workspaceId,
    reviewed,
  }: Prepared): Promise<StoredPublication | undefined> {
    const known = publications.all().filter(
      (publication) =>
        publication.fingerprint === fingerprint &&
        // One of them may have been planned anew by itself since.
        reviewed.channels.every(
          (channel) => publication.channels?.[channel] && !isReportedDeleted(publication, channel),
        ) &&
        belongsToWorkspace(publication, workspaceId),
    )
    for (const publication of known) {
      // Whoever went back to an earlier version wants that one posted, not the preview that was set aside.
      if (isReplaced(publication) || (isIdle(publication) && isOvertaken(publication, publications.all())))
        continue
      const { status, channels } = publication
      const isTaken = (channel: SlideshowChannelId) => isCorrectedSince(publications, publication, channel)
      if (isRetryable(status, channels) && unsentChannels(publication).some(isTaken)) continue
      if (isUnsent(publication) && !(await hasItsPictures(publication))) continue
      const isShortAlone = Object.keys(publication.channels ?? {}).length === 0
      if (!isShortAlone && !isUnsent(publication)) return publication
      // Of a Short that never arrived, or was deleted, a new one is wanted.
      if (!isShortCorrectedSince(publication) && !(await video.isGone(publication.id))) return publication
    }
    return undefined
  }

  /** Tells later whether the slideshow is still the one that was reviewed. */
  function reviewedState(draft: Draft): ReviewedState {
    const filmName = video.postedFilm(draft)
    return {
      draftHash: draftDigest(draft),
      drawnHash: drawnContentHash(draft),
      ...(filmName && { filmName }),
    }
  }

  /** What had stopped before anything was sent begins anew, on all its channels. */
  function begunAnew(same: StoredPublication, state: ReviewedState): StoredPublication {
    return {
      ...same,
      status: 'ready',
      reviewToken: newReviewToken(),
      ...state,
      // What was prepared or planned since is the earlier version now.
      createdAt: publications.now(),
      automationRunId: undefined,
      channels: readyChannels(Object.keys(same.channels) as SlideshowChannelId[]),
      error: null,
      retryablePreUpload: false,
      resumeImmutable: false,
      resumeChannels: null,
      startedAt: null,
      completedAt: null,
      cancelledAt: null,
      trashedAt: null,
    }
  }

  /** What the pictures and texts don't show may have changed in the draft. Else it could never be claimed any more. */
  function reviewedAgain(
    same: StoredPublication,
    present: ReviewedState,
    { commit, automationRunId }: { commit: CommitPrepared; automationRunId: string },
  ): StoredPublication {
    // A planned one keeps its time and place.
    const isPlanned = same.status === 'scheduled'
    const { inPlaceOf, wantedAt } = isPlanned ? same : present
    const isSame =
      same.draftHash === present.draftHash &&
      same.drawnHash === present.drawnHash &&
      same.filmName === present.filmName &&
      (same.wantedAt ?? null) === (wantedAt ?? null) &&
      isDeepStrictEqual(same.inPlaceOf, inPlaceOf)
    const isOutdated = (isPlanned || same.status === 'ready') && !isSame
    // What an automation has prepared is its owner's once they reviewed it: it is not taken back any more.
    const isTheirs = same.status === 'ready' && Boolean(same.automationRunId) && !automationRunId
    // Whoever reviews it once more wants it back from the trash, also where it had stopped.
    if (!isOutdated && !isTheirs && !same.trashedAt) return same
    return commit({
      ...same,
      ...(isOutdated && { ...present, inPlaceOf, wantedAt }),
      ...(isTheirs && { automationRunId: undefined }),
      trashedAt: null,
    })
  }

  async function prepareOnce(
    id: string,
    input: JsonRecord,
    commit: CommitPrepared,
  ): Promise<PublicPublication> {
    const prepared = await check(input)
    const { state, reviewed } = prepared
    // Another window may have sent it while YouTube was asked for its Short.
    const same = publications.find((await sameReview(prepared))?.id)
    const attempt = attemptOf(prepared)
    const candidate = { ...attempt, drawnHash: state.drawnHash }
    /** Whoever corrects an unclear post, and doesn't know yet that it was found, would have both. */
    const isNews = (post: StoredPublication) =>
      post.id !== same?.id &&
      reviewed.channels.some(
        (channel) =>
          lastNews(post, channel) > Number(input.knownUntil) && wentThere(post, candidate, channel),
      )
    const assertUnsent = () => {
      const others = publications.deliveries().filter(({ id }) => id !== same?.id)
      const earlier = findDelivery(others, candidate, reviewed.channels) ?? publications.all().find(isNews)
      if (!earlier) return
      throw new AppError(
        publications.all().some(({ id, draftId }) => id === earlier.id && draftId === attempt.draftId)
          ? 'Diese Slides wurden auf einem ausgewählten Kanal bereits gesendet oder gemeldet. Öffne den gespeicherten Versuch; kein doppelter Versand.'
          : 'Diese Slides wurden auf einem ausgewählten Kanal bereits gesendet oder gemeldet. Ändere eine Slide, um sie noch einmal zu posten.',
      )
    }
    assertUnsent()
    const automationRunId = textForm(input.automationRunId).slice(0, 200)
    const mayBegin = input.retryBlocked === true && same && isRetryable(same.status, same.channels)
    if (same && !mayBegin) {
      const again = reviewedAgain(same, state, { commit, automationRunId })
      // Whoever has just reviewed a planned post may want it sent now.
      return { ...publicView(again), ...(again.status === 'scheduled' && { reviewToken: again.reviewToken }) }
    }
    queue.assertAvailable(attempt)
    if (same) return publicView(commit(begunAnew(same, state)))
    const written = await writePublication(id, prepared)
    // Another window may have sent them meanwhile.
    assertUnsent()
    return publicView(commit(automationRunId ? { ...written, automationRunId } : written))
  }

  async function writePublication(id: string, prepared: Prepared): Promise<StoredPublication> {
    const { draft, reviewed, isDesktop, instagramMediaType } = prepared
    const folder = publicationFolder(data, id)
    await makeFolder(folder)
    const imagePaths = reviewed.slides.map((_slide, index) => join(folder, `slide-${index + 1}.png`))
    await Promise.all(reviewed.slides.map(({ bytes }, index) => writeNewFile(imagePaths[index]!, bytes)))
    const imageHashes = reviewed.slides.map(({ hash }) => hash)
    const postsCarousel = reviewed.channels.includes('instagram') && instagramMediaType !== 'reel'
    const [instagram, tiktokImages, provenance] = await Promise.all([
      postsCarousel ? writeInstagramSlides(folder, reviewed, isDesktop) : {},
      isDesktop ? optimizeTiktokSlides(folder, imageHashes) : undefined,
      isDesktop ? resolveNativeMediaProvenance({ draft, data, store }) : [],
    ])
    const record = newPublication(id, prepared, publications.now())
    return {
      ...record,
      imagePaths,
      ...instagram,
      ...(tiktokImages
        ? {
            optimizedTiktokImages: tiktokImages,
            optimizationVersion: MEDIA_OPTIMIZATION_VERSION,
            videoImagePaths: tiktokImages.map(({ path }) => path),
            videoImageHashes: tiktokImages.map((image) => image.sha256),
          }
        : {}),
      ...(isDesktop
        ? {
            transport: 'desktop',
            manifest: {
              ...record.manifest,
              mediaDisclosure: generatedMediaDisclosure(provenance),
              musicPreference: sourceSocialCopyGuidance(draft.source, draft).musicPreference,
              musicMood: textForm(draft.musicMood).trim().slice(0, 120) || null,
            },
          }
        : {}),
    }
  }

  return {
    prepare: (input: JsonRecord): Promise<PublicPublication> =>
      parts.preparations((commit) => withNewId(parts, (id) => prepareOnce(id, input, commit))),
  }
}

const isIdle = ({ status, scheduledAt }: StoredPublication) => status === 'ready' && !scheduledAt

const isUnsent = ({ status, channels }: StoredPublication) =>
  (status === 'ready' || status === 'blocked') &&
  Object.values(channels).every((state) => state.status === 'ready' || state.status === 'blocked')

/** Without them it could never be sent, however often it is reviewed. */
async function hasItsPictures(publication: StoredPublication): Promise<boolean> {
  const { imagePaths, optimizedTiktokImages = [], optimizedInstagramImages = [] } = publication
  const uploads = [...optimizedTiktokImages, ...optimizedInstagramImages].map(({ path }) => path)
  const looks = [...imagePaths, ...uploads].map((path) => access(path))
  return Promise.all(looks).then(
    () => true,
    () => false,
  )
}

const editedSince = () =>
  new AppError('Der Entwurf wurde nach der Textfreigabe geändert. Bitte erneut prüfen.', {
    code: 'draft-changed',
  })

function assertReviewedCopy(input: JsonRecord, current: string): void {
  const { reviewedCopySourceHash, copySourceHash: writtenFor, contentReviewed } = input
  if (reviewedCopySourceHash) {
    if (contentReviewed !== true || reviewedCopySourceHash !== current) throw editedSince()
  } else if (writtenFor && writtenFor !== current) {
    throw new AppError('Die Plattform-Texte gehören zu einem älteren Entwurf. Bitte neu prüfen.')
  }
}

function attemptOf({ draft, reviewed, accountTargets }: Prepared) {
  return {
    draftId: draft.id,
    imageHashes: reviewed.slides.map(({ hash }) => hash),
    instagramHashes: reviewed.instagramSlides?.map(({ hash }) => hash),
    channels: reviewed.channels,
    targets: publicationTargets,
    accountTargets,
  }
}

/** The same review gives the same digits; order and names of the fields belong to it. */
function fingerprintOf(prepared: Omit<Prepared, 'fingerprint'>): string {
  const { draft, workspaceId, reviewed, nativeOptions, needsVideo, video, accountTargets } = prepared
  const { videoProject, youtubeMusic, youtubeStartPolicy, youtubeChannelId } = video
  return hashOf({
    workspaceId,
    draftId: draft.id,
    hashes: reviewed.slides.map(({ hash }) => hash),
    instagramHashes: reviewed.instagramSlides?.map(({ hash }) => hash),
    captions: reviewed.captions,
    title: reviewed.tiktokTitle,
    channels: [...reviewed.channels].sort(),
    nativeOptions,
    instagramMediaType: prepared.instagramMediaType,
    youtubeEnabled: prepared.youtubeEnabled,
    youtubeChannelId: youtubeChannelId ?? null,
    youtubeTimeline: needsVideo ? video.timeline : undefined,
    videoProject: videoProject && {
      planHash: videoProject.planHash,
      files: videoProject.files,
      voiceOver: videoProject.voiceOver,
    },
    youtubeStartPolicy,
    youtubeMusic: youtubeMusic && {
      id: youtubeMusic.id,
      sha256: youtubeMusic.sha256,
      excerptStart: youtubeMusic.excerptStart,
    },
    accountTargets,
  })
}

export function readyChannels(channels: readonly SlideshowChannelId[]): StoredPublication['channels'] {
  return Object.fromEntries(channels.map((channel) => [channel, { status: 'ready' }]))
}

export function postKeyOf(id: string): string {
  return `vazuved-research:${id}:ugc-slideshow-photo-v1`
}

function newPublication(id: string, prepared: Prepared, now: string): StoredPublication {
  const { draft, workspaceId, reviewed, needsVideo, video, accountTargets, youtubeOnly } = prepared
  const { timeline, ...videoFields } = video
  const manifest: DraftSnapshot = {
    workspaceId,
    brand: draft.brand,
    language: draft.language || null,
    format: draft.format,
    slides: draft.slides,
    source: draft.source ?? null,
    aiDisclosure: true,
    ...(needsVideo ? { timeline } : {}),
    ...(accountTargets ? { accountTargets } : {}),
  }
  return {
    id,
    workspaceId,
    draftId: draft.id,
    ...prepared.state,
    fingerprint: prepared.fingerprint,
    reviewToken: newReviewToken(),
    postKey: postKeyOf(id),
    status: youtubeOnly ? 'youtube-only' : 'ready',
    createdAt: now,
    // Plan, history and results name it so. A slideshow may never have got a name of its own.
    title: plainText(draftTopic({ ...draft })) || draft.title,
    captions: reviewed.captions,
    tiktokTitle: reviewed.tiktokTitle,
    targets: publicationTargets,
    ...(accountTargets ? { accountTargets } : {}),
    images: reviewed.slides.map((_slide, index) => `/publication-media/${id}/${index + 1}.png`),
    imagePaths: [],
    imageHashes: reviewed.slides.map(({ hash }) => hash),
    channels: readyChannels(reviewed.channels),
    youtubeEnabled: prepared.youtubeEnabled,
    instagramMediaType: prepared.instagramMediaType,
    contentReviewed: true,
    ...(youtubeOnly ? { youtubeOnlyPreparation: true } : {}),
    ...videoFields,
    nativeOptions: prepared.nativeOptions,
    manifest,
    error: null,
  }
}

async function writeInstagramSlides(
  folder: string,
  { slides, instagramSlides }: ReviewedRequest,
  isDesktop: boolean,
): Promise<Pick<StoredPublication, 'instagramHashes' | 'optimizedInstagramImages'>> {
  await makeFolder(join(folder, 'instagram'))
  const instagramHashes = await Promise.all(
    slides.map(async (slide, index) => {
      const bytes = instagramSlides?.[index]?.bytes ?? (await encode(() => renderInstagramImage(slide.bytes)))
      await writeNewFile(join(folder, 'instagram', `slide-${index + 1}.png`), bytes)
      return sha256(bytes)
    }),
  )
  if (!isDesktop) return { instagramHashes }
  return {
    instagramHashes,
    optimizedInstagramImages: await optimizeInstagramSlides(folder, instagramHashes),
  }
}

export function optimizeTiktokSlides(folder: string, sourceHashes: readonly string[]) {
  return optimizeImageSet({
    sourcePaths: sourceHashes.map((_hash, index) => join(folder, `slide-${index + 1}.png`)),
    sourceHashes,
    outputDir: join(folder, 'uploads', 'tiktok'),
    width: 1080,
    height: 1920,
  })
}

export function optimizeInstagramSlides(folder: string, sourceHashes: readonly string[]) {
  return optimizeImageSet({
    sourcePaths: sourceHashes.map((_hash, index) => join(folder, 'instagram', `slide-${index + 1}.png`)),
    sourceHashes,
    outputDir: join(folder, 'uploads', 'instagram'),
    width: 1080,
    height: 1350,
  })
}
