import { clamp } from '../models/core/numbers.ts'
import type { ImageLayer } from '../models/slide/slide-types.ts'
import { normalizeStickerStyle } from '../models/slide/stickers.ts'
import { pixelDensity, releaseCanvas, type SlideContext, sizedContext } from './canvas.ts'

type StickerStyle = ReturnType<typeof normalizeStickerStyle>

interface ArtBox {
  x: number
  y: number
  width: number
  height: number
  outline: number
  shadow: number
}

const LARGEST_MARGIN_SHARE = 0.4

/** Where the picture lies in its frame: whole, centred, with room for outline and shadow around it. */
function artBox(
  style: StickerStyle,
  frame: { width: number; height: number },
  picture: { width: number; height: number },
  scale: number,
): ArtBox {
  const smallerSide = Math.min(frame.width, frame.height)
  const outline = (style.outlineWidth ?? 0) * scale
  const shadow = style.shadow ? Math.min(16 * scale, Math.max(4 * scale, smallerSide * 0.05)) : 0
  const margin = Math.min(outline + 1.25 * shadow, smallerSide * LARGEST_MARGIN_SHARE)
  const fit = Math.min(
    (frame.width - 2 * margin) / picture.width,
    (frame.height - 2 * margin) / picture.height,
  )
  const width = picture.width * fit
  const height = picture.height * fit
  return {
    x: (frame.width - width) / 2,
    y: (frame.height - height) / 2,
    width,
    height,
    outline,
    shadow,
  }
}

/**
 * Grows a silhouette by a radius. Each round moves copies no further than the shape has grown by
 * already, so that even hairlines get a solid and round outline. Answers the context that holds it.
 */
function growSilhouette(silhouette: SlideContext, spare: SlideContext, radius: number): SlideContext {
  const directions = 8
  let from = silhouette
  let to = spare
  let grown = 0
  for (let round = 0; grown < radius; round++) {
    const step = Math.min(radius - grown, Math.max(1, grown))
    to.clearRect(0, 0, to.canvas.width, to.canvas.height)
    for (let copy = 0; copy < directions; copy++) {
      const angle = ((copy + (round % 2) / 2) / directions) * 2 * Math.PI
      to.drawImage(from.canvas, step * Math.cos(angle), step * Math.sin(angle))
    }
    grown += step
    ;[from, to] = [to, from]
  }
  return from
}

interface Composing {
  style: StickerStyle
  art: ArtBox
  width: number
  height: number
  /** Pixels per unit. */
  factor: number
}

function paintArt(
  ctx: SlideContext,
  image: HTMLImageElement,
  { style, art, width, height }: Composing,
): void {
  ctx.save()
  ctx.translate(style.flipX ? width : 0, style.flipY ? height : 0)
  ctx.scale(style.flipX ? -1 : 1, style.flipY ? -1 : 1)
  ctx.drawImage(image, art.x, art.y, art.width, art.height)
  ctx.restore()
}

function composeSticker(image: HTMLImageElement, sticker: Composing): SlideContext['canvas'] {
  const { style, art, factor } = sticker
  const canvasWidth = Math.max(1, Math.ceil(sticker.width * factor))
  const canvasHeight = Math.max(1, Math.ceil(sticker.height * factor))
  const workingContext = () => sizedContext(new OffscreenCanvas(1, 1), canvasWidth, canvasHeight)
  const paintScaledArt = (target: SlideContext) => {
    target.save()
    target.scale(factor, factor)
    paintArt(target, image, sticker)
    target.restore()
  }

  let composite = workingContext()
  let spare = workingContext()
  if (art.outline) {
    paintScaledArt(composite)
    composite.globalCompositeOperation = 'source-in'
    composite.fillStyle = style.outlineColor ?? '#ffffff'
    composite.fillRect(0, 0, canvasWidth, canvasHeight)
    composite.globalCompositeOperation = 'source-over'
    const outline = growSilhouette(composite, spare, art.outline * factor)
    if (outline === spare) [composite, spare] = [spare, composite]
  }
  paintScaledArt(composite)
  if (art.shadow) {
    spare.clearRect(0, 0, canvasWidth, canvasHeight)
    spare.shadowColor = 'rgba(10,16,22,.38)'
    spare.shadowBlur = 0.9 * art.shadow * factor
    spare.shadowOffsetY = 0.35 * art.shadow * factor
    spare.drawImage(composite.canvas, 0, 0)
    ;[composite, spare] = [spare, composite]
  }
  releaseCanvas(spare.canvas)
  return composite.canvas
}

/*
 * Outlines and shadows take far longer than the rest of a slide, and hardly ever change: the stickers
 * composed last are kept.
 */

const MOST_COMPOSED_PIXELS = 12_000_000
const composed = new Map<string, SlideContext['canvas']>()
const imageNumbers = new WeakMap<HTMLImageElement, number>()
let countedImages = 0

function composedSticker(image: HTMLImageElement, sticker: Composing): SlideContext['canvas'] {
  if (!imageNumbers.has(image)) imageNumbers.set(image, ++countedImages)
  const key = JSON.stringify([imageNumbers.get(image), sticker])
  const newest = composed.get(key) ?? composeSticker(image, sticker)
  composed.delete(key)
  composed.set(key, newest)
  let pixels = 0
  for (const [key, canvas] of [...composed].reverse()) {
    pixels += canvas.width * canvas.height
    if (pixels > MOST_COMPOSED_PIXELS) composed.delete(key)
  }
  return newest
}

/**
 * Paints a sticker into (0, 0) to (width, height). Outline and shadow are composed upright in the
 * frame, at the density of the canvas: a rotated sticker looks the same wherever it is shown.
 */
export function drawStickerImage(
  ctx: SlideContext,
  image: HTMLImageElement,
  layer: Partial<ImageLayer>,
  width: number,
  height: number,
  { scale = 1 }: { scale?: number } = {},
): void {
  const picture = { width: image.naturalWidth || image.width, height: image.naturalHeight || image.height }
  if (!(picture.width > 0 && picture.height > 0 && width > 0 && height > 0)) return
  const style = normalizeStickerStyle(layer)
  const art = artBox(style, { width, height }, picture, scale)
  const sticker = { style, art, width, height, factor: clamp(pixelDensity(ctx), 0.05, 8) }
  if (!art.outline && !art.shadow) {
    paintArt(ctx, image, sticker)
    return
  }
  const canvas = composedSticker(image, sticker)
  ctx.drawImage(canvas, 0, 0, canvas.width / sticker.factor, canvas.height / sticker.factor)
}
