import { AppError } from '../models/core/app-error.ts'
import { HASHTAG_LETTER, hashtagKey, hashtagsIn } from '../models/core/hashtags.ts'
import { type JsonRecord, listOf, recordOf } from '../models/core/json.ts'
import type { Draft } from '../models/drafts/draft-types.ts'
import { drawnContentHash } from '../models/drafts/drawn-content.ts'
import { AutopilotPause } from '../models/planning/autopilot-state.ts'
import { CHANNEL_CAPABILITIES } from '../models/publishing/channel-capabilities.ts'
import { isPostTitle } from '../models/publishing/post-text-rules.ts'
import {
  CAPTION_LIMITS,
  CAPTION_MIN_LENGTH,
  composeCaption,
  PUBLICATION_ORDER,
  reviewedCopyHash,
} from '../models/publishing/publication-copy.ts'
import { PUBLICATION_MAX_PNG_BYTES, PUBLICATION_MIN_SLIDES } from '../models/publishing/publication-limits.ts'
import { plainText } from '../models/slide/text-spans.ts'
import { releaseCanvas } from '../render/canvas.ts'
import { encodePicture } from '../render/encode-picture.ts'
import { requireStickers } from '../render/extra-layers.ts'
import { drawInstagramSlide, drawPublishSlide } from '../render/slide-renderer.ts'
import {
  type AccountsByChannel,
  type ConsentAccounts,
  resolveAutopilotAccounts,
} from './autopilot-accounts.ts'
import type { AutopilotApi, AutopilotItem } from './autopilot-client.ts'
import { resolveAutopilotYoutube } from './autopilot-youtube.ts'
import type { PageBridge } from './desktop-bridge.ts'
import type { preparePublicationVideo } from './video-exporter.ts'

// Everything that a person checks before a post goes out, checked without one. Whatever is in doubt ends in a pause
// with its reason; nothing is changed here and nothing is sent.

/** Runs of white space and colour marks are no part of a title. */
export const plainTitle = (text: unknown): string => plainText(text).replace(/\s+/g, ' ').trim()

type ReviewedDraft = Pick<Draft, 'id' | 'slides'> & NonNullable<AutopilotItem['draft']>

interface PublishCopyOptions {
  channels: readonly string[]
  youtube: boolean
  currentHash: string
}

const PUBLISHED_HASHTAG = new RegExp(`^#${HASHTAG_LETTER}{1,60}$`, 'u')

export function autopilotPublishCopy(
  draft: Pick<ReviewedDraft, 'title' | 'publishCopy'>,
  { channels, youtube, currentHash }: PublishCopyOptions,
): { captions: { instagram: string; tiktok: string }; title: string } {
  const copy = recordOf(draft.publishCopy)
  if (copy.fingerprint && copy.fingerprint !== currentHash) throw new AutopilotPause('copy-stale')
  const written = listOf(copy.hashtags).filter(
    (tag): tag is string => typeof tag === 'string' && PUBLISHED_HASHTAG.test(tag),
  )
  const captionFor = (channel: 'instagram' | 'tiktok'): string => {
    // The draft's own caption is its hook, and no text for a post.
    const text = composeCaption(copy[channel])
    const typed = hashtagsIn(text)
    const others = written.filter((tag) => !typed.map(hashtagKey).includes(hashtagKey(tag)))
    const left = CHANNEL_CAPABILITIES[channel].hashtags.max - typed.length
    const caption = text && composeCaption(text, others.slice(0, Math.max(left, 0)))
    const isNeeded = channels.includes(channel) || (channel === 'tiktok' && youtube)
    const fits = caption.length >= CAPTION_MIN_LENGTH && caption.length <= CAPTION_LIMITS[channel]
    if (isNeeded && !fits) throw new AutopilotPause('copy-missing', { channel })
    return caption
  }
  const captions = { instagram: captionFor('instagram'), tiktok: captionFor('tiktok') }
  const title = plainTitle(copy.title || draft.title)
  // Instagram shows none.
  const needsTitle = youtube || channels.includes('tiktok')
  if (needsTitle && !isPostTitle(title)) throw new AutopilotPause('copy-missing')
  return { captions, title }
}

export interface AutopilotRenderer {
  draw: typeof drawPublishSlide
  drawInstagram: typeof drawInstagramSlide
  canvas(): HTMLCanvasElement
  /** The canvas as a PNG; `slide` counts from 1. */
  encode(canvas: HTMLCanvasElement, slide: number): Promise<Blob>
}

async function encodePng(canvas: HTMLCanvasElement, slide: number): Promise<Blob> {
  const png = await encodePicture(canvas)
  if (!png) throw new AutopilotPause('render', { detail: `Slide ${slide}` })
  if (png.size > PUBLICATION_MAX_PNG_BYTES) {
    throw new AutopilotPause('render', { final: true, detail: `Slide ${slide}` })
  }
  return png
}

export const AUTOPILOT_RENDERER: AutopilotRenderer = {
  draw: drawPublishSlide,
  drawInstagram: drawInstagramSlide,
  canvas: () => document.createElement('canvas'),
  encode: encodePng,
}

interface RenderOptions {
  draft: ReviewedDraft
  instagram: boolean
  renderer: AutopilotRenderer
  isCancelled: () => boolean
}

/** A failing disk may have left half a photo, which nobody would see before it is out. */
async function requireWholePhotos({ slides, image }: ReviewedDraft): Promise<void> {
  for (const [index, slide] of slides.entries()) {
    const photo = slide.image || image
    if (!photo?.startsWith('/media/')) continue
    const { status } = await fetch(`${photo}?whole`, { method: 'HEAD', cache: 'no-store' })
    if (status !== 404) continue
    const detail = `Das Bild von Slide ${index + 1} fehlt. Wähle ein anderes oder entferne es.`
    throw new AutopilotPause('rejected', { detail })
  }
}

export async function renderAutopilotSlides({ draft, instagram, renderer, isCancelled }: RenderOptions) {
  const { slides, theme, brand, image, language } = draft
  await requireStickers(slides)
  await requireWholePhotos(draft)
  // Getting memory for another one takes longer than drawing on it.
  const canvas = renderer.canvas()
  async function drawAll(draw: AutopilotRenderer['draw']): Promise<Blob[]> {
    const images: Blob[] = []
    for (const [index, slide] of slides.entries()) {
      if (isCancelled()) throw new AutopilotPause('cancelled')
      const picture = slide.image || image || undefined
      await draw(canvas, slide, index, slides.length, theme, brand, picture, language)
      images.push(await renderer.encode(canvas, index + 1))
    }
    return images
  }
  try {
    const images = await drawAll(renderer.draw)
    return instagram ? { images, instagramImages: await drawAll(renderer.drawInstagram) } : { images }
  } finally {
    releaseCanvas(canvas)
  }
}

export interface AutopilotPreparation {
  draft: AutopilotItem['draft']
  workspaceId: string
  channels: readonly string[]
  brand?: string
  brandAccounts?: AccountsByChannel | null
  consentAccounts?: ConsentAccounts | null
  desktop: PageBridge | undefined
  api: Pick<AutopilotApi, 'youtubeAccounts' | 'recommendMusic'>
  renderer?: AutopilotRenderer
  prepareVideo?: typeof preparePublicationVideo
  isCancelled: () => boolean
}

/** The video studio is big, and most posts go without a video. */
const loadAndPrepareVideo: typeof preparePublicationVideo = async (request) =>
  (await import('./video-exporter.ts')).preparePublicationVideo(request)

const isReviewed = (draft: AutopilotItem['draft']): draft is ReviewedDraft =>
  Boolean(draft?.id) && Array.isArray(draft?.slides)

/** The request that makes a reviewed publication of an automation's draft. */
export async function prepareAutopilotPublication({
  draft,
  workspaceId,
  channels,
  brand: itemBrand = '',
  brandAccounts,
  consentAccounts,
  desktop,
  api,
  renderer = AUTOPILOT_RENDERER,
  prepareVideo = loadAndPrepareVideo,
  isCancelled,
}: AutopilotPreparation): Promise<JsonRecord> {
  if (!isReviewed(draft)) throw new AutopilotPause('draft-missing')
  const social = PUBLICATION_ORDER.filter((channel) => channels.includes(channel))
  if (social.length === 0) throw new AutopilotPause('youtube-only')
  const brand = (draft.brand || itemBrand).trim()
  if (!brand) throw new AutopilotPause('brand-missing')
  const most = Math.min(...social.map((channel) => CHANNEL_CAPABILITIES[channel].images.max))
  if (draft.slides.length < PUBLICATION_MIN_SLIDES || draft.slides.length > most) {
    throw new AutopilotPause('slides')
  }
  const youtube = channels.includes('youtube')
  const currentHash = await reviewedCopyHash(draft)
  const { captions, title } = autopilotPublishCopy(draft, { channels, youtube, currentHash })
  const accountTargets = await resolveAutopilotAccounts({
    channels,
    workspaceId,
    desktop,
    brandAccounts,
    consentAccounts,
  })
  const short = youtube
    ? await resolveAutopilotYoutube({ draft, workspaceId, api, brandAccounts, consentAccounts })
    : null
  if (isCancelled()) throw new AutopilotPause('cancelled')
  const instagram = social.includes('instagram')
  const named = { ...draft, brand }
  const [slides, video] = await orRenderPause(async () => [
    await renderAutopilotSlides({ draft: named, instagram, renderer, isCancelled }),
    short && (await prepareVideo({ draft: videoLook(named), isCancelled })),
  ])
  // The draft's own video brings its own music.
  const music = video ? video.music : short?.music
  return {
    retryBlocked: false,
    draftId: draft.id,
    reviewedCopySourceHash: currentHash,
    drawnHash: drawnContentHash(draft),
    ...slides,
    captions,
    tiktokTitle: title,
    channels: social,
    rightsConfirmed: true,
    contentReviewed: true,
    accountsConfirmed: true,
    transport: 'desktop',
    accountTargets,
    disclosureMode: 'label',
    musicQuery: '',
    instagramMediaType: 'carousel',
    instagramMusicOptional: instagram,
    youtubeEnabled: youtube,
    youtubeStartPolicy: 'after-social-attempts',
    ...(short && { youtubeChannelId: short.channelId }),
    ...(music && { youtubeMusicTrackId: music.trackId, youtubeMusicExcerptStart: music.excerptStart }),
    ...(video && { videoExportId: video.exportId, filmName: video.filmName }),
  }
}

const videoLook = ({ id, slides, theme, brand, image, language }: ReviewedDraft) => ({
  id,
  slides,
  theme: theme ?? '',
  brand: brand ?? '',
  image: image ?? '',
  language: language ?? 'de',
})

async function orRenderPause<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    return await work()
  } catch (error) {
    if (error instanceof AutopilotPause) throw error
    // Only those have words for its owner.
    throw new AutopilotPause('render', { detail: error instanceof AppError ? error.message : '' })
  }
}
