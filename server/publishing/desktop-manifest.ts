import { createHash } from 'node:crypto'
import { createReadStream, existsSync } from 'node:fs'
import { readFile, realpath, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import { CHANNEL_CAPABILITIES } from '../../src/models/publishing/channel-capabilities.ts'
import type {
  DesktopManifest,
  ManifestImage,
  PhotoManifest,
  ReelManifest,
} from '../../src/models/publishing/desktop-run.ts'
import type { OptimizedImage, StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { plainText } from '../../src/models/slide/text-spans.ts'
import { secretMatches } from '../core/callers.ts'
import { copyLargeFile } from '../core/large-copy.ts'
import { makeFolder } from '../core/library-place.ts'
import { boundHandle } from './account-binding.ts'
import { isSlideshowChannel } from './channels/registry.ts'
import { assertFewHashtags } from './copy/social-copy.ts'
import { claimedChannels, isSettled } from './desktop-claim.ts'
import { instagramImage } from './instagram-image.ts'
import { MEDIA_OPTIMIZATION_VERSION, restoreOptimizedImage, sha256 } from './media-optimization.ts'
import { optimizedImages } from './public-view.ts'
import { publicationFolder } from './publication-preparation.ts'
import type { PublisherParts } from './publisher.ts'
import { reelCaption } from './reel-caption.ts'
import type { RenderedVideo } from './video-services.ts'

const maxReelBytes = 512 * 1024 * 1024

/** Names the exact files and texts of one channel. Everything is checked again, since it is about to be posted. */
export function createDesktopManifest({ data, store, publications, video }: PublisherParts) {
  function approved(id: string, input: JsonRecord): [StoredPublication, SlideshowChannelId] {
    const publication = publications.findOwn(id, input.workspaceId)
    const channel = input.platform
    const isClaimed = publication?.status === 'publishing' && publication.transport === 'desktop'
    const state = isSlideshowChannel(channel) ? publication?.channels[channel] : undefined
    const isOffered = isClaimed || publication?.status === 'ready'
    if (!publication || !isOffered || !state || !isSlideshowChannel(channel)) {
      throw new AppError('Diese Vorschau ist nicht für den gewählten Kanal freigegeben.')
    }
    if (isClaimed && isSettled(state)) {
      throw new AppError('Dieser Kanal hat bereits einen dauerhaften Plattformstatus. Kein erneuter Versand.')
    }
    // Only the claimed channels were checked for an earlier post.
    if (isClaimed && !claimedChannels(publication).includes(channel)) {
      throw new AppError('Diese Vorschau ist nicht für den gewählten Kanal freigegeben.')
    }
    const target = publication.accountTargets?.[channel]
    if (target && input.accountProfileId !== target.profileId) {
      throw new AppError('Das Kontoprofil stimmt nicht mit der Freigabe überein.')
    }
    const isConfirmed = isClaimed
      ? secretMatches(input.desktopToken, publication.desktopToken ?? '')
      : secretMatches(input.reviewToken, publication.reviewToken ?? '')
    if (!isConfirmed) throw new AppError('Die konkrete Vorschau muss erneut bestätigt werden.')
    if (!publications.isStillReviewed(publication, [channel])) {
      throw new AppError('Der Entwurf wurde geändert. Bitte eine neue Vorschau vorbereiten.')
    }
    return [publication, channel]
  }

  async function desktopManifest(id: string, input: JsonRecord): Promise<DesktopManifest> {
    const [publication, channel] = approved(id, input)
    // It may have been prepared when more were allowed.
    assertFewHashtags(publication.captions?.[channel] ?? '', channel)
    if (channel === 'instagram' && publication.instagramMediaType === 'reel') {
      const rendered = await video.renderedVideo(id, publication.workspaceId)
      if (rendered) return reelManifest(publication, rendered, data)
      return {
        publicationId: id,
        platform: channel,
        status: 'video-preparing',
        phase: 'Gemeinsames Video für Instagram und YouTube wird gerendert',
      }
    }
    const optimized = optimizedImages(publication, channel)
    const images = optimized
      ? await Promise.all(
          optimized.map((image, index) => optimizedFile({ data, publication, channel, image, index })),
        )
      : await masterImages(publication, channel)
    return photoManifest(publication, channel, images)
  }

  /** For publications that were prepared before there were upload images. */
  async function masterImages(
    publication: StoredPublication,
    channel: SlideshowChannelId,
  ): Promise<ManifestImage[]> {
    const { id, imagePaths, imageHashes, instagramHashes } = publication
    const folder = publicationFolder(data, id)
    const images: ManifestImage[] = []
    for (const [index, path] of imagePaths.entries()) {
      const name = `slide-${index + 1}.png`
      const bytes = path === join(folder, name) ? await readFile(path).catch(() => null) : null
      const hash = imageHashes[index]
      if (!bytes || !hash || sha256(bytes) !== hash) {
        throw new AppError('Die gespeicherten Bilder stimmen nicht mehr mit der Freigabe überein.')
      }
      images.push(
        channel === 'tiktok'
          ? { path, sha256: hash, width: 1080, height: 1920 }
          : await instagramFile(join(folder, 'instagram'), name, bytes, instagramHashes?.[index]),
      )
    }
    if (channel === 'instagram' && !instagramHashes) {
      // Read again: a step of the run may have been stored while the pictures were made.
      const current = publications.find(id)
      if (current) publications.save({ ...current, instagramHashes: images.map((image) => image.sha256) })
    }
    return images
  }

  function photoManifest(
    publication: StoredPublication,
    platform: SlideshowChannelId,
    images: ManifestImage[],
  ): PhotoManifest {
    const { manifest, nativeOptions, draftId } = publication
    const copy = store.get('social-copy', draftId)
    const preference = manifest?.musicPreference ?? copy?.musicPreference
    return {
      ...commonFields(publication, platform),
      images,
      caption: publication.captions?.[platform] ?? '',
      sourceUrl: textForm(manifest?.source?.url) || null,
      nativeOptions: nativeOptions ?? null,
      musicPreference: (preference as PhotoManifest['musicPreference'] | undefined) ?? {
        mode: 'same-if-available-else-similar',
        status: 'selection-required',
      },
      mediaDisclosure:
        manifest?.mediaDisclosure ??
        (copy?.mediaDisclosure as PhotoManifest['mediaDisclosure'] | undefined) ??
        unknownDisclosure,
      ...(platform === 'tiktok' ? soundContext(publication) : {}),
    }
  }

  /** What TikTok's sound is searched by. A draft that can't be read leaves what the publication itself knows. */
  function soundContext({
    title,
    draftId,
    manifest,
  }: StoredPublication): Pick<PhotoManifest, 'postTitle' | 'musicMood' | 'slideTexts'> {
    let draft: JsonRecord = {}
    try {
      draft = { ...publications.draft(draftId) }
    } catch {
      // Damaged: see above.
    }
    const slides = manifest?.slides?.length ? manifest.slides : draft.slides
    return {
      postTitle: textForm(title || draft.title).slice(0, 150),
      musicMood:
        textForm(manifest?.musicMood ?? draft.musicMood)
          .trim()
          .slice(0, 120) || null,
      slideTexts: recordsOf(slides)
        .slice(0, 30)
        .map((slide) => ({
          title: plainText(slide.title).slice(0, 150),
          body: plainText(slide.body).slice(0, 300),
        })),
    }
  }

  return { desktopManifest }
}

const unknownDisclosure = { generated: true, status: 'review-required' } as const

function commonFields(publication: StoredPublication, platform: SlideshowChannelId) {
  const accountTarget = publication.accountTargets?.[platform]
  return {
    publicationId: publication.id,
    platform,
    target: boundHandle(publication, platform),
    ...(accountTarget ? { accountTarget } : {}),
    tiktokTitle: publication.tiktokTitle,
  }
}

interface OptimizedFile {
  data: string
  publication: StoredPublication
  channel: SlideshowChannelId
  image: OptimizedImage
  index: number
}

async function optimizedFile({
  data,
  publication,
  channel,
  image,
  index,
}: OptimizedFile): Promise<ManifestImage> {
  const { path, format, sourceSha256, optimizationVersion } = image
  const isInstagram = channel === 'instagram'
  const sources = isInstagram ? publication.instagramHashes : publication.imageHashes
  if (sourceSha256 !== sources?.[index] || optimizationVersion !== MEDIA_OPTIMIZATION_VERSION) {
    throw new AppError('Die optimierte Quelle stimmt nicht mit der unveränderlichen Freigabe überein.')
  }
  const { width, height } = CHANNEL_CAPABILITIES[channel].images
  if (image.width !== width || image.height !== height || !['jpeg', 'png'].includes(format)) {
    throw new AppError('Das optimierte Plattformformat stimmt nicht mit der Freigabe überein.')
  }
  const folder = publicationFolder(data, publication.id)
  const source = join(folder, ...(isInstagram ? ['instagram'] : []), `slide-${index + 1}.png`)
  const upload = join(folder, 'uploads', channel, `slide-${index + 1}.jpg`)
  if (path !== (image.optimized ? upload : source)) {
    throw new AppError('Der Pfad des optimierten Bildes stimmt nicht mit der Veröffentlichung überein.')
  }
  await restoreOptimizedImage(image, source, index + 1)
  return { path, sha256: image.sha256, width, height, format, sourceSha256, optimizationVersion }
}

async function instagramFile(
  folder: string,
  name: string,
  master: Buffer,
  approvedHash: string | undefined,
): Promise<ManifestImage> {
  const path = join(folder, name)
  let hash = approvedHash
  if (!hash) {
    await makeFolder(folder)
    const bytes = await instagramImage(master)
    hash = sha256(bytes)
    await writeFile(path, bytes, { flag: 'wx', mode: 0o600 }).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error
    })
  }
  const stored = await readFile(path).catch(() => null)
  if (!stored || sha256(stored) !== hash) {
    throw new AppError('Die Instagram-Bilder stimmen nicht mehr mit der Freigabe überein.')
  }
  return { path, sha256: hash, width: 1080, height: 1350 }
}

async function fileMatches(path: string, expected: { bytes: number; sha256: string }): Promise<boolean> {
  const info = await stat(path).catch(() => null)
  if (!info?.isFile() || info.size !== expected.bytes) return false
  const hash = createHash('sha256')
  for await (const chunk of createReadStream(path)) hash.update(chunk as Buffer)
  return hash.digest('hex') === expected.sha256
}

/** Gives the reel a copy of the shared video, which nobody changes any more. */
async function reelManifest(
  publication: StoredPublication,
  video: RenderedVideo,
  data: string,
): Promise<ReelManifest> {
  const { id, workspaceId, fingerprint, nativeOptions, manifest } = publication
  const { sha256: hash, bytes, width, height, fps, duration, hasAudio } = video
  const isOwn =
    video.publicationId === id && video.workspaceId === workspaceId && video.fingerprint === fingerprint
  const isReel = /^[0-9a-f]{64}$/.test(hash) && width === 1080 && height === 1920 && fps === 30 && hasAudio
  if (!isOwn || !isReel) throw new AppError('Das Reel gehört nicht zur aktuellen Video-Freigabe.')
  const folder = join(publicationFolder(await realpath(data), id), 'reel')
  await makeFolder(folder)
  if ((await realpath(folder)) !== folder) throw new AppError('Der Reel-Ordner darf kein Symlink sein.')
  const isSized = Number.isInteger(bytes) && bytes > 0 && bytes <= maxReelBytes
  if (!isSized || !(await fileMatches(video.path, { bytes, sha256: hash }))) {
    throw new AppError('Das Reel stimmt nicht mit dem freigegebenen Video überein.')
  }
  const path = join(folder, 'video.mp4')
  if (!existsSync(path)) await copyLargeFile(video.path, path)
  if ((await realpath(path)) !== path || !(await fileMatches(path, { bytes, sha256: hash }))) {
    throw new AppError('Die gespeicherte Reel-Datei wurde verändert.')
  }
  return {
    ...commonFields(publication, 'instagram'),
    mediaType: 'reel',
    video: { path, sha256: hash, bytes, width: 1080, height: 1920, fps: 30, duration, hasAudio: true },
    caption: reelCaption(publication.captions, video.music ?? publication.youtubeMusic),
    nativeOptions: { ...nativeOptions, autoAddMusic: false },
    mediaDisclosure: manifest?.mediaDisclosure ?? unknownDisclosure,
  }
}
