import type { AccountTargets } from '../../clients/publication-recovery.ts'
import { readAsDataUrl } from '../../clients/read-as-data-url.ts'
import { AppError } from '../../models/core/app-error.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { drawnContentHash } from '../../models/drafts/drawn-content.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { isTimed } from '../../models/publishing/post-steps.ts'
import type { InstagramMediaType } from '../../models/publishing/preview-targets.ts'
import {
  PUBLICATION_ORDER,
  reviewedCopyHash,
  uniqueCaptionHashtags,
} from '../../models/publishing/publication-copy.ts'
import { PUBLICATION_MAX_PNG_BYTES } from '../../models/publishing/publication-limits.ts'
import { releaseCanvas } from '../../render/canvas.ts'
import { encodePicture } from '../../render/encode-picture.ts'
import { requireStickers } from '../../render/extra-layers.ts'
import { drawInstagramSlide, drawPublishSlide } from '../../render/slide-renderer.ts'
import type { Operation } from './use-operations.ts'

// From the saved draft to the request that makes a publication of it.

const megabytes = (bytes: number, digits: number) => (bytes / 1_000_000).toFixed(digits)

type DrawSlide = typeof drawPublishSlide

/** Draws one slide as a picture file. */
async function drawFile(
  canvas: HTMLCanvasElement,
  draft: Draft,
  index: number,
  draw: DrawSlide,
  { type, quality }: { type: string; quality?: number },
): Promise<Blob | null> {
  const { slides, theme, brand, image, language } = draft
  const slide = slides[index]
  if (!slide) return null
  await draw(
    canvas,
    slide,
    index,
    slides.length,
    theme,
    brand,
    slide.image || image || undefined,
    language ?? undefined,
  )
  return encodePicture(canvas, type, quality)
}

/** For all pictures of a post: getting memory for another canvas takes longer than drawing on one. */
async function onOneCanvas<Result>(draw: (canvas: HTMLCanvasElement) => Promise<Result>): Promise<Result> {
  const canvas = document.createElement('canvas')
  try {
    return await draw(canvas)
  } finally {
    releaseCanvas(canvas)
  }
}

async function drawPng(
  canvas: HTMLCanvasElement,
  draft: Draft,
  index: number,
  draw: DrawSlide,
): Promise<Blob> {
  const v0 = index + 1
  const png = await drawFile(canvas, draft, index, draw, { type: 'image/png' })
  if (!png) throw new AppError(`Slide ${v0} konnte nicht als PNG gerendert werden.`)
  if (png.size > PUBLICATION_MAX_PNG_BYTES) {
    const limit = megabytes(PUBLICATION_MAX_PNG_BYTES, 0)
    throw new AppError(
      `Slide ${v0} ist mit ${megabytes(png.size, 1)} MB zu groß. Maximal ${limit} MB pro Slide sind möglich.`,
    )
  }
  return png
}

export interface RenderedSlides {
  images: Blob[]
  instagramImages?: Blob[]
}

/** The slides exactly as they will be posted, one after the other. */
export async function renderPublishSlides(
  draft: Draft,
  { instagram, operation }: { instagram: boolean; operation: Operation },
): Promise<RenderedSlides> {
  const count = draft.slides.length
  await operation.step(requireStickers(draft.slides))
  return onOneCanvas(async (canvas) => {
    const drawAll = async (draw: DrawSlide) => {
      const images: Blob[] = []
      for (let index = 0; index < count; index++) {
        operation.say('Slide {v0} von {v1} wird vorbereitet …', { v0: index + 1, v1: count })
        images.push(await operation.step(drawPng(canvas, draft, index, draw)))
      }
      return images
    }
    const images = await drawAll(drawPublishSlide)
    return instagram ? { images, instagramImages: await drawAll(drawInstagramSlide) } : { images }
  })
}

/** For channels that take smaller files. */
export async function renderChannelImages(draft: Draft): Promise<string[]> {
  await requireStickers(draft.slides)
  return onOneCanvas(async (canvas) => {
    const images: string[] = []
    for (const index of draft.slides.keys()) {
      const jpeg = await drawFile(canvas, draft, index, drawPublishSlide, {
        type: 'image/jpeg',
        quality: 0.92,
      })
      if (!jpeg) throw new AppError(`Slide ${index + 1} konnte nicht als PNG gerendert werden.`)
      images.push(await readAsDataUrl(jpeg))
    }
    return images
  })
}

export interface PrepareChoice {
  channels: readonly string[]
  captions: { readonly instagram: string; readonly tiktok: string }
  title: string
  rightsConfirmed: boolean
  contentReviewed: boolean
  accountsConfirmed: boolean
  /** It is to be planned for this time. */
  slotAt?: string
  /** The last news of earlier posts that its person knew of when they asked for it. */
  knownUntil: number
  /** Missing without the desktop program. */
  desktop?: {
    instagramMediaType: InstagramMediaType
    accountTargets?: AccountTargets | null
    /** All handles that the brand has, by channel. What was planned for others gives way. */
    connectedAccounts: Readonly<Record<string, string[]>>
    video: VideoChoice
  }
}

/** A Short or a reel that goes with the post. */
export interface VideoChoice {
  youtubeChannelId: string | null
  music: { trackId: string; excerptStart: number } | null
  /** The pictures of the draft's own video project, which wait with the service. */
  exportId?: string
  filmName?: string
}

/** What the service turns into a publication. It refuses texts that were reviewed for another state of the draft. */
export async function prepareRequest(
  draft: Draft,
  { images, instagramImages }: RenderedSlides,
  choice: PrepareChoice,
): Promise<JsonRecord> {
  const { channels, captions, desktop } = choice
  return {
    // An attempt that had stopped before anything was sent is taken up again.
    retryBlocked: true,
    draftId: draft.id,
    reviewedCopySourceHash: await reviewedCopyHash(draft),
    drawnHash: drawnContentHash(draft),
    images,
    captions: {
      instagram: uniqueCaptionHashtags(captions.instagram),
      tiktok: uniqueCaptionHashtags(captions.tiktok),
    },
    tiktokTitle: choice.title,
    channels: PUBLICATION_ORDER.filter((channel) => channels.includes(channel)),
    rightsConfirmed: choice.rightsConfirmed,
    contentReviewed: choice.contentReviewed,
    accountsConfirmed: choice.accountsConfirmed,
    wantedAt: choice.slotAt,
    knownUntil: choice.knownUntil,
    ...(desktop && {
      transport: 'desktop',
      ...(desktop.accountTargets && { accountTargets: desktop.accountTargets }),
      connectedAccounts: desktop.connectedAccounts,
      disclosureMode: 'label',
      musicQuery: '',
      instagramMediaType: desktop.instagramMediaType,
      instagramMusicOptional: channels.includes('instagram') && desktop.instagramMediaType === 'carousel',
      youtubeEnabled: desktop.video.youtubeChannelId !== null,
      youtubeStartPolicy: 'after-social-attempts',
      ...videoFields(desktop.video),
      ...(instagramImages && { instagramImages }),
    }),
  }
}

function videoFields({ youtubeChannelId, music, exportId, filmName }: VideoChoice): JsonRecord {
  return {
    ...(youtubeChannelId && { youtubeChannelId }),
    ...(music && { youtubeMusicTrackId: music.trackId, youtubeMusicExcerptStart: music.excerptStart }),
    ...(exportId && { videoExportId: exportId, filmName }),
  }
}

const preparedMessages = new Map<string, string>([
  ['scheduled', 'Geplant · vor dem Posten bestätigen'],
  ['ready', 'Bereit zur Freigabe'],
  ['preparing', 'Wird vorbereitet'],
  ['submitting', 'Wird gesendet'],
  ['publishing', 'Veröffentlichung läuft'],
  ['published', 'Die ausgewählten Kanäle sind bereits bestätigt.'],
  ['reported', 'Manuell gepostet · Nachweis ausstehend'],
  ['blocked', 'Vor dem Senden blockiert'],
  ['uncertain', 'Ungeklärt · auf Plattform prüfen'],
])

/** Said when the service knows the very same post already and nothing is sent. */
export const preparedMessage = (post: ListedPublication): string =>
  post.status === 'scheduled' && isTimed(post)
    ? 'Dieser Post ist schon geplant.'
    : (preparedMessages.get(post.status ?? '') ?? post.status ?? '')
