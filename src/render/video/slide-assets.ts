import type { Slide } from '../../models/slide/slide-types.ts'
import type { ExportPreset, VideoProject } from '../../models/video/video-project.ts'
import { releaseCanvas, sizedContext } from '../canvas.ts'
import { drawInstagramSlide, drawPublishSlide } from '../slide-renderer.ts'
import { extractSprite, type TextSprite } from './text-sprites.ts'

/** What a video draws of one slide: the slide without its moving texts, and these. */
export interface SlideAsset {
  /** Null once it has been handed over. */
  base: OffscreenCanvas | null
  sprites: Map<string, TextSprite>
  /** Of the slide at full size. */
  width: number
  height: number
}

/** By slide index. */
export type SlideAssets = Map<number, SlideAsset>

/** What the slides of a draft are drawn with. */
export interface SlideLook {
  slides: readonly Slide[]
  theme: string
  brand: string
  /** Of slides without a picture of their own. */
  image: string
  language: string
}

export interface AssetOptions extends SlideLook {
  project: Pick<VideoProject, 'shots'>
  preset?: ExportPreset
  /** The texts that move, by slide. */
  animated?: ReadonlyMap<number, readonly string[]>
  /** Scales the slides down to this width. */
  previewWidth?: number
  /** Takes each slide at full size; only without a preview width is it gone afterwards. */
  onSlide?: (index: number, base: OffscreenCanvas) => Promise<void>
  onProgress?: (done: number, total: number) => void
  isCancelled?: () => boolean
}

/** Draws every slide that the video shows, one after the other. Null when that was cancelled. */
export async function prepareSlideAssets({
  project,
  preset = 'tiktok',
  animated = new Map(),
  previewWidth = 0,
  onSlide,
  onProgress,
  isCancelled = () => false,
  ...look
}: AssetOptions): Promise<SlideAssets | null> {
  const assets: SlideAssets = new Map()
  const indices = [...new Set(project.shots.map(({ slideIndex }) => slideIndex))].sort((a, b) => a - b)
  for (const index of indices) {
    if (isCancelled()) return null
    const drawn = await drawParts(index, preset, animated.get(index) ?? [], look)
    const { base, ...asset } = drawn
    if (onSlide) await onSlide(index, base)
    let kept: OffscreenCanvas | null = base
    if (previewWidth > 0) kept = scaledTo(base, previewWidth)
    else if (onSlide) kept = null
    if (kept !== base) releaseCanvas(base)
    assets.set(index, { ...asset, base: kept })
    onProgress?.(assets.size, indices.length)
  }
  return assets
}

async function drawParts(
  index: number,
  preset: ExportPreset,
  keys: readonly string[],
  { slides, theme, brand, image, language }: SlideLook,
): Promise<SlideAsset & { base: OffscreenCanvas }> {
  const drawer = preset === 'instagram' ? drawInstagramSlide : drawPublishSlide
  const slide = slides[index]!
  const draw = async (shown: Slide) => {
    const canvas = new OffscreenCanvas(1, 1)
    // Moving texts are found by their pixels.
    if (keys.length > 0) canvas.getContext('2d', { willReadFrequently: true })
    await drawer(canvas, shown, index, slides.length, theme, brand, slide.image || image, language)
    return canvas
  }
  const full = await draw(slide)
  const { width, height } = full
  const sprites = new Map<string, TextSprite>()
  for (const key of keys) {
    const without = await draw(hideLayers(slide, [key]))
    const sprite = extractSprite(full, without)
    if (sprite) sprites.set(key, sprite)
    releaseCanvas(without)
  }
  if (sprites.size === 0) return { base: full, sprites, width, height }
  const base = await draw(hideLayers(slide, [...sprites.keys()]))
  releaseCanvas(full)
  return { base, sprites, width, height }
}

function scaledTo(canvas: OffscreenCanvas, width: number): OffscreenCanvas {
  const height = Math.round((width * canvas.height) / canvas.width)
  const ctx = sizedContext(new OffscreenCanvas(1, 1), width, height)
  ctx.drawImage(canvas, 0, 0, width, height)
  return ctx.canvas as OffscreenCanvas
}

const INVISIBLE = 'rgba(0,0,0,0)'

/** A copy of the slide without some of its texts; whatever else is on it stays in its place. */
export function hideLayers(slide: Slide, keys: readonly string[]): Slide {
  const hidden: Slide = {
    ...slide,
    layers: (slide.layers ?? []).map((layer) =>
      keys.includes(layer.id) ? { ...layer, visible: false } : layer,
    ),
  }
  const [title, body] = [keys.includes('title'), keys.includes('body')]
  if (slide.design) {
    hidden.design = {
      ...slide.design,
      ...(title && { titleVisible: false }),
      ...(body && { bodyVisible: false }),
    }
  } else if (title || body) {
    hidden.nativeTypography = {
      ...slide.nativeTypography,
      ...(title && { titleColor: INVISIBLE, titleShadow: false }),
      ...(body && { bodyColor: INVISIBLE, bodyShadow: false }),
    }
  }
  return hidden
}
