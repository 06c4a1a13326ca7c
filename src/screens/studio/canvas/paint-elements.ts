import { clamp } from '../../../models/core/numbers.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from '../../../models/slide/render-formats.ts'
import type { SlideLayer, TextRole } from '../../../models/slide/slide-types.ts'
import { normalizeTextLook } from '../../../models/slide/text-looks.ts'
import { type SlideContext, sizedContext } from '../../../render/canvas.ts'
import {
  type DesignedSlide,
  drawSlideMark,
  drawSlideText,
  type SlideMarks,
} from '../../../render/designed-slide.ts'
import {
  drawIconLayer,
  drawLayerLookText,
  drawLineLayer,
  paintTextLayer,
} from '../../../render/extra-layers.ts'
import { drawStickerImage } from '../../../render/sticker-image.ts'

/** Pixels of the canvas per pixel of the page. */
export function pixelRatio(): number {
  return clamp(devicePixelRatio, 1, 3)
}

/** How far a layer's drawing reaches over its frame, in pixels of the slide. */
export function layerMargin(layer: SlideLayer): number {
  if (layer.type === 'text') return Math.ceil(0.6 * layer.size) + 8
  return layer.type === 'line' ? Math.ceil(layer.strokeWidth) : 0
}

function paintLayer(
  ctx: SlideContext,
  layer: SlideLayer,
  picture: HTMLImageElement | null,
  width: number,
  height: number,
): void {
  switch (layer.type) {
    case 'text':
      if (normalizeTextLook(layer.look)) drawLayerLookText(ctx, layer, width, height)
      else paintTextLayer(ctx, layer, width, height)
      break
    case 'icon':
      drawIconLayer(ctx, layer, width, height)
      break
    case 'line':
      drawLineLayer(ctx, layer, width, height)
      break
    case 'image':
      if (picture) drawStickerImage(ctx, picture, layer, width, height)
  }
}

/** Draws a layer upright, with its margin. `scale` is pixels of the page per pixel of the slide. */
export function paintLayerCanvas(
  canvas: HTMLCanvasElement,
  layer: SlideLayer,
  picture: HTMLImageElement | null,
  scale: number,
): void {
  const margin = layerMargin(layer)
  const [width, height] = [layer.width * SLIDE_WIDTH, layer.height * SLIDE_HEIGHT]
  const ctx = sizedContext(canvas, width + 2 * margin, height + 2 * margin, scale * pixelRatio())
  ctx.translate(margin, margin)
  paintLayer(ctx, layer, picture, width, height)
}

/** Draws a title or body where it stands on the slide. */
export function paintRoleCanvas(
  canvas: HTMLCanvasElement,
  slide: DesignedSlide,
  role: TextRole,
  scale: number,
): void {
  drawSlideText(sizedContext(canvas, SLIDE_WIDTH, SLIDE_HEIGHT, scale * pixelRatio()), slide, role)
}

export function paintMarkCanvas(
  canvas: HTMLCanvasElement,
  slide: DesignedSlide,
  mark: 'brand' | 'progress',
  marks: SlideMarks,
  scale: number,
): void {
  drawSlideMark(sizedContext(canvas, SLIDE_WIDTH, SLIDE_HEIGHT, scale * pixelRatio()), slide, mark, marks)
}
