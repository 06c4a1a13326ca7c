import { isRecord, recordOf } from '../models/core/json.ts'
import { textForm } from '../models/core/text.ts'
import { renderGeometry, SLIDE_HEIGHT, SLIDE_WIDTH } from '../models/slide/render-formats.ts'
import type { Slide } from '../models/slide/slide-types.ts'
import { ownBrandName } from '../models/workspace/workspaces.ts'
import {
  borrowCanvas,
  returnCanvas,
  type SlideCanvasElement,
  type SlideContext,
  sizedContext,
} from './canvas.ts'
import { type DesignedSlide, type DrawOptions, drawReference } from './designed-slide.ts'
import { drawExtraLayers } from './extra-layers.ts'
import { type DraftContext, drawPhoto, drawThemeSlide } from './legacy-slides.ts'
import { withSlideNamed } from './missing-picture.ts'

const DEFAULT_BRAND = 'Ruruzavo'

/** Drafts of every age are drawn: what is missing counts as empty. */
function readSlide(stored: unknown): Slide {
  const slide = recordOf(stored)
  return {
    ...slide,
    title: textForm(slide.title),
    body: textForm(slide.body),
    image: textForm(slide.image),
    imagePrompt: '',
    design: isRecord(slide.design) ? slide.design : null,
    layers: Array.isArray(slide.layers) ? slide.layers : [],
  }
}

interface DraftParts {
  theme?: string
  brand?: string
  image?: string
  language?: string
}

function readDraft(index: number, total: number, draft: DraftParts): DraftContext {
  return {
    index,
    total,
    theme: textForm(draft.theme) || 'paper',
    brand: draft.brand === undefined ? DEFAULT_BRAND : ownBrandName(draft.brand),
    image: textForm(draft.image),
    language: textForm(draft.language) || 'de',
    spoken: textForm(draft.language),
  }
}

function hasDesign(slide: Slide): slide is DesignedSlide {
  return slide.design !== null
}

function isPhotoSlide(draft: DraftContext): boolean {
  return draft.theme === 'photo' && draft.image !== ''
}

async function drawPhotoLayers(ctx: SlideContext, slide: Slide): Promise<void> {
  if (slide.layers.length === 0) return
  ctx.save()
  ctx.translate(0, renderGeometry('tiktok').safe.y)
  await drawExtraLayers(ctx, slide.layers)
  ctx.restore()
}

async function drawTallPhotoSlide(
  canvas: SlideCanvasElement,
  slide: Slide,
  draft: DraftContext,
  { hideLayers, scale }: DrawOptions = {},
): Promise<void> {
  await drawPhoto(canvas, slide, draft, scale)
  if (!hideLayers) await drawPhotoLayers(canvas.getContext('2d') as SlideContext, slide)
}

/** The 4:5 picture of a photo slide is cut from the tall one, so that both show the same pixels. */
async function drawCutPhotoSlide(
  canvas: SlideCanvasElement,
  slide: Slide,
  draft: DraftContext,
  options: DrawOptions,
): Promise<void> {
  const tall = borrowCanvas()
  try {
    await drawTallPhotoSlide(tall, slide, draft, options)
    const ctx = sizedContext(canvas, SLIDE_WIDTH, SLIDE_HEIGHT, options.scale)
    const { width, height, safe } = renderGeometry('tiktok')
    ctx.drawImage(tall, 0, -safe.y, width, height)
  } finally {
    returnCanvas(tall)
  }
}

/**
 * Draws a slide as the editor, thumbnails and video stills show it. Sizes the canvas itself; two
 * calls must not draw on one canvas at once. `image` is for slides without a design: their own
 * image, else that of the draft.
 */
export async function drawSlide(
  canvas: SlideCanvasElement,
  slide: Slide,
  index: number,
  total: number,
  theme?: string,
  brand?: string,
  image?: string,
  language?: string,
  options: DrawOptions = {},
): Promise<void> {
  const read = readSlide(slide)
  const draft = readDraft(index, total, { theme, brand, image, language })
  if (hasDesign(read)) await drawReference(canvas, read, draft, options)
  else if (isPhotoSlide(draft)) await drawCutPhotoSlide(canvas, read, draft, options)
  else await drawThemeSlide(canvas, read, draft, options)
}

/** Draws the 1080 x 1920 picture for TikTok and YouTube Shorts. */
export async function drawPublishSlide(
  canvas: SlideCanvasElement,
  slide: Slide,
  index: number,
  total: number,
  theme?: string,
  brand?: string,
  image?: string,
  language?: string,
): Promise<void> {
  const read = readSlide(slide)
  const draft = readDraft(index, total, { theme, brand, image, language })
  const drawing =
    !hasDesign(read) && isPhotoSlide(draft)
      ? drawTallPhotoSlide(canvas, read, draft)
      : drawSlide(canvas, slide, index, total, theme, brand, image, language, { publish: true })
  await withSlideNamed(index, drawing)
}

/** Draws the 1080 x 1350 picture for an Instagram carousel. */
export async function drawInstagramSlide(
  canvas: SlideCanvasElement,
  slide: Slide,
  index: number,
  total: number,
  theme?: string,
  brand?: string,
  image?: string,
  language?: string,
): Promise<void> {
  await withSlideNamed(index, drawSlide(canvas, slide, index, total, theme, brand, image, language))
}
