import { recordOf } from '../../src/models/core/json.ts'
import { clamp, roundTo } from '../../src/models/core/numbers.ts'
import type { StickerPlacement, StickerPlan, StickerResult } from '../../src/models/remix/sticker-plan.ts'
import { MAX_LAYERS } from '../../src/models/slide/layers.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from '../../src/models/slide/render-formats.ts'
import { sharedArea } from '../../src/models/slide/shared-area.ts'
import type { Frame, ImageLayer, SlideLayer } from '../../src/models/slide/slide-types.ts'
import { isShownText } from '../../src/models/slide/slide-words.ts'
import { insertBelowText, placeSticker } from '../../src/models/slide/stickers.ts'
import { isTextRoleVisible, normalizedTextFrames } from '../../src/models/slide/text-frames.ts'
import { normalizeStickerPlan } from './remix-stickers.ts'

/** How much of a sticker may lie on text. */
const tolerated = 0.02
const step = 0.015
const margin = 0.02

interface DecoratedSlide {
  title?: unknown
  body?: unknown
  design?: object | null
  layers?: readonly SlideLayer[]
}

interface FinishedStickers {
  plan: unknown
  /** By the key of the sticker. */
  results: { items?: Readonly<Record<string, StickerResult>> } | null | undefined
}

const isSticker = (layer: SlideLayer): layer is ImageLayer => /^remix-sticker-/.test(layer.id)

/**
 * Lays the finished stickers on their slides, clear of the new texts and beside those that are there already. A slide
 * without any stays as it is.
 */
export function applyRemixStickers<Slide extends DecoratedSlide>(
  slides: readonly Slide[],
  { plan: stored, results }: FinishedStickers,
): Slide[] {
  const plan = normalizeStickerPlan(stored)
  if (!plan) return [...slides]
  return slides.map((slide, index) => {
    const stickers = stickerLayers(slide, index, plan, results?.items ?? {})
    if (stickers.length === 0) return slide
    // The template's own decorations take the place of an accent that was added for want of them.
    let layers = (slide.layers ?? []).filter(({ id }) => !id.startsWith('generated-icon-'))
    for (const sticker of stickers) {
      if (layers.length < MAX_LAYERS) layers = insertBelowText(layers, sticker)
    }
    return { ...slide, layers }
  })
}

function stickerLayers(
  slide: DecoratedSlide,
  index: number,
  plan: StickerPlan,
  results: Readonly<Record<string, StickerResult>>,
): ImageLayer[] {
  const texts = textBoxes(slide)
  const earlier = (slide.layers ?? []).filter(isSticker)
  const stickers: ImageLayer[] = []
  // Slides may have been moved since, and some of their stickers taken off.
  const last = Math.max(0, ...earlier.map(({ id }) => Number(id.split('-').at(-1)) || 0))
  for (const placement of plan.placements) {
    const result = placement.slide === index ? results[placement.key] : undefined
    if (result?.status !== 'done' || !/^\/media\/[\w.-]+$/.test(result.assetURL)) continue
    const aspect = result.width > 0 && result.height > 0 ? clamp(result.width / result.height, 0.1, 10) : 1
    const box = boxOfAspect(placement, aspect)
    const wasBehind = placement.placement === 'behind'
    const place = wasBehind ? box : besideText(box, aspect, texts, [...earlier, ...stickers])
    // Long texts may leave no room beside them; they are read before any decoration.
    const isBehind = wasBehind || coverage(place, texts) > tolerated
    stickers.push({
      id: `remix-sticker-${index + 1}-${last + stickers.length + 1}`,
      type: 'image',
      src: result.assetURL,
      ...place,
      visible: true,
      opacity: 1,
      rotation: clamp(placement.rotation || 0, -180, 180),
      ...(isBehind && { behindText: true }),
    })
  }
  return stickers
}

/** Where texts may stand: whole frames, because the words in them can still change. */
function textBoxes(slide: DecoratedSlide): Frame[] {
  const frames = normalizedTextFrames(recordOf(slide.design))
  const roles = (['title', 'body'] as const).filter((role) => isTextRoleVisible(slide, role))
  const layers = (slide.layers ?? []).filter(isShownText)
  return [...roles.map((role) => frames[role]), ...layers]
}

/** The largest box of this aspect around the same centre that is no wider and no taller. */
function boxOfAspect({ x, y, w, h }: StickerPlacement, aspect: number): Frame {
  const heightOf = (width: number) => (width * SLIDE_WIDTH) / (aspect * SLIDE_HEIGHT)
  const widthOf = (height: number) => (height * aspect * SLIDE_HEIGHT) / SLIDE_WIDTH
  let width = Math.max(0.05, heightOf(w) > h ? widthOf(h) : w)
  let height = heightOf(width)
  if (height > 0.9) [width, height] = [widthOf(0.9), 0.9]
  if (width > 0.9) [width, height] = [0.9, heightOf(0.9)]
  return onSlide({ x: x + w / 2 - width / 2, y: y + h / 2 - height / 2, width, height })
}

function onSlide(box: Frame): Frame {
  // Rounded first: a layer that ends a hair outside of its slide can't be saved.
  const width = roundTo(clamp(box.width, 0.02, 1), 4)
  const height = roundTo(clamp(box.height, 0.02, 1), 4)
  return {
    x: roundTo(clamp(box.x, 0, Math.min(1 - width, 0.97)), 4),
    y: roundTo(clamp(box.y, 0, Math.min(1 - height, 0.97)), 4),
    width,
    height,
  }
}

/** The part of a box that others cover. */
function coverage(box: Frame, others: readonly Frame[]): number {
  const covered = others.reduce((sum, other) => {
    const { width, height } = sharedArea(box, other)
    return sum + width * height
  }, 0)
  return covered / (box.width * box.height)
}

/** The nearest place that is clear of the texts; for that, a sticker may also get smaller. */
function besideText(box: Frame, aspect: number, texts: readonly Frame[], stickers: readonly Frame[]): Frame {
  if (coverage(box, texts) <= tolerated) return box
  for (const scale of [1, 0.85, 0.7]) {
    const size = { width: box.width * scale, height: box.height * scale }
    if (size.width < 0.04) break
    const place = nearestPlace(box, size, texts, stickers)
    if (place) return onSlide(place)
  }
  return onSlide(placeSticker({ aspect, width: box.width, text: texts, layers: stickers }))
}

function nearestPlace(
  box: Frame,
  size: Pick<Frame, 'width' | 'height'>,
  texts: readonly Frame[],
  stickers: readonly Frame[],
): Frame | null {
  const wanted = { x: box.x + box.width / 2, y: box.y + box.height / 2 }
  let best: Frame | null = null
  let lowestCost = Number.POSITIVE_INFINITY
  for (let y = margin; y + size.height <= 1 - margin; y += step) {
    for (let x = margin; x + size.width <= 1 - margin; x += step) {
      const place = { x, y, ...size }
      if (coverage(place, texts) > tolerated) continue
      const down = ((y + size.height / 2 - wanted.y) * SLIDE_HEIGHT) / SLIDE_WIDTH
      const distance = Math.hypot(x + size.width / 2 - wanted.x, down)
      const cost = distance + 2 * coverage(place, stickers)
      if (cost < lowestCost) [best, lowestCost] = [place, cost]
    }
  }
  return best
}
