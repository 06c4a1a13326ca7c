import { AppError } from '../models/core/app-error.ts'
import { isRecord, listOf } from '../models/core/json.ts'
import { hyphenationLoading } from '../models/slide/hyphenation.ts'
import { iconData } from '../models/slide/icon-drawings.ts'
import { type IconData, normalizeIconLayer } from '../models/slide/icons.ts'
import { layerTextSizing } from '../models/slide/layer-sizing.ts'
import { MAX_LAYERS, normalizeClientLayer } from '../models/slide/layers.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from '../models/slide/render-formats.ts'
import { textLayerStyle } from '../models/slide/slide-schema.ts'
import type { IconLayer, LineLayer, Slide, SlideLayer, TextLayer } from '../models/slide/slide-types.ts'
import { normalizeTextLook } from '../models/slide/text-looks.ts'
import { fontDescription, setCanvasLetterSpacing } from '../models/slide/text-measure.ts'
import { lineRuns } from '../models/slide/text-spans.ts'
import { typography } from '../models/slide/typography.ts'
import { paintAsOne, type SlideContext } from './canvas.ts'
import { loadTypographyFonts } from './page-fonts.ts'
import { isLost, loadRenderImage } from './render-images.ts'
import { drawStickerImage } from './sticker-image.ts'
import {
  clearShadow,
  clipOverflow,
  drawLookLines,
  lineBaselines,
  paintLine,
  readingDirection,
  setOutline,
  setTextShadow,
} from './text-lines.ts'

function anchorX(align: TextLayer['align'], width: number, inset = 0): number {
  return align === 'center' ? width / 2 : align === 'right' ? width - inset : inset
}

/*
 * Text
 */

/** Paints a text layer without a look into (0, 0) to (width, height); its fonts must have loaded. */
export function paintTextLayer(ctx: SlideContext, layer: TextLayer, width: number, height: number): void {
  const { lines, size, family, overflows } = layerTextSizing(ctx, layer, { width, height })
  const style = textLayerStyle(layer)
  const runs = lineRuns(layer.text, lines)
  ctx.save()
  clipOverflow(ctx, overflows, { x: 0, y: 0, width, height })
  ctx.font = fontDescription(layer.weight, size, family)
  setCanvasLetterSpacing(ctx, style.letterSpacing * size)
  ctx.fillStyle = layer.color
  ctx.direction = readingDirection(lines)
  ctx.textAlign = layer.align
  const x = anchorX(layer.align, width)
  // Layers from before line heights could be set keep the baselines they were designed with.
  const baselines = style.explicitLineHeight
    ? lineBaselines(ctx, lines.length, size, style.lineHeight, 0)
    : lines.map((_, index) => size * (index + 1) * style.lineHeight)
  const paintAll = (mode: 'fill' | 'stroke') => {
    for (const [index, line] of lines.entries())
      paintLine(ctx, line, x, baselines[index]!, mode, runs?.[index])
  }
  if (layer.shadow) setTextShadow(ctx, size)
  if (style.strokeWidth > 0) {
    // The fill covers the inner half of the stroke.
    setOutline(ctx, Math.max(1, style.strokeWidth * size * 2), style.strokeColor)
    paintAll('stroke')
    clearShadow(ctx)
  }
  paintAll('fill')
  ctx.restore()
}

/** Paints a text layer that has a look into (0, 0) to (width, height); its fonts must have loaded. */
export function drawLayerLookText(ctx: SlideContext, layer: TextLayer, width: number, height: number): void {
  const sizing = layerTextSizing(ctx, layer, { width, height })
  const { look, lines, size, lineHeight, inset, lookAmount: amount } = sizing
  const { align, color, boxColor } = layer
  ctx.save()
  clipOverflow(ctx, sizing.overflows, { x: 0, y: 0, width, height })
  ctx.font = fontDescription(layer.weight, size, sizing.family)
  drawLookLines(ctx, {
    lines,
    runs: lineRuns(layer.text, lines),
    size,
    x: anchorX(align, width, inset),
    top: 0,
    lineHeight,
    color,
    look,
    boxColor,
    align,
    amount,
    frame: { x: 0, width },
  })
  ctx.restore()
}

/*
 * Icons and lines
 */

function iconPath([element, attributes]: IconData['node'][number]): Path2D {
  const number = (name: string) => Number(attributes[name] ?? 0)
  const path = new Path2D(element === 'path' ? attributes.d : undefined)
  switch (element) {
    case 'circle':
      path.arc(number('cx'), number('cy'), number('r'), 0, 2 * Math.PI)
      break
    case 'ellipse':
      path.ellipse(number('cx'), number('cy'), number('rx'), number('ry'), 0, 0, 2 * Math.PI)
      break
    case 'rect':
      path.roundRect(number('x'), number('y'), number('width'), number('height'), number('rx'))
      break
    case 'line':
      path.moveTo(number('x1'), number('y1'))
      path.lineTo(number('x2'), number('y2'))
      break
    case 'polyline':
    case 'polygon': {
      const values = (attributes.points ?? '').split(/[\s,]+/).map(Number)
      for (let i = 0; i + 1 < values.length; i += 2) path.lineTo(values[i]!, values[i + 1]!)
      if (element === 'polygon') path.closePath()
      break
    }
  }
  return path
}

/** Elements that enclose an area; the others are strokes only. */
const FILLED_ELEMENTS = new Set(['path', 'circle', 'ellipse', 'rect', 'polygon'])

/** Draws an icon as large as fits, centred in (0, 0) to (width, height). */
export function drawIconLayer(
  ctx: SlideContext,
  layer: Partial<IconLayer>,
  width: number,
  height: number,
): void {
  const { name, strokeWidth, color, fill } = normalizeIconLayer(layer)
  const { size, node } = iconData(name)
  const scale = Math.min(width, height) / size
  ctx.save()
  ctx.translate((width - size * scale) / 2, (height - size * scale) / 2)
  ctx.scale(scale, scale)
  ctx.lineWidth = strokeWidth
  ctx.lineCap = 'round'
  ctx.lineJoin = 'round'
  ctx.strokeStyle = color
  const shapes = node.map((element) => ({
    path: iconPath(element),
    encloses: FILLED_ELEMENTS.has(element[0]),
  }))
  // All fills lie under all strokes: a filled face keeps its eyes.
  if (fill !== 'none') {
    ctx.fillStyle = fill
    for (const { path, encloses } of shapes) if (encloses) ctx.fill(path)
  }
  for (const { path } of shapes) ctx.stroke(path)
  ctx.restore()
}

export function drawLineLayer(ctx: SlideContext, layer: LineLayer, width: number, height: number): void {
  ctx.strokeStyle = layer.color
  ctx.lineWidth = layer.strokeWidth
  ctx.lineCap = layer.cap
  ctx.beginPath()
  ctx.moveTo(0, height / 2)
  ctx.lineTo(width, height / 2)
  ctx.stroke()
}

/*
 * All of a slide
 */

export interface LayerPass {
  /** "behind" draws the stickers placed under the slide's own text, "front" all others. */
  pass?: 'all' | 'behind' | 'front'
  width?: number
  height?: number
}

const LAYER_TYPES = ['text', 'image', 'icon', 'line']

/** Reads layers as the editor does; kinds this build doesn't know draw nothing. */
function drawnLayers(layers: unknown, pass: LayerPass['pass']): SlideLayer[] {
  return listOf(layers)
    .slice(0, MAX_LAYERS)
    .map((layer, index) =>
      isRecord(layer) && LAYER_TYPES.includes(layer.type as string)
        ? normalizeClientLayer(layer, index)
        : null,
    )
    .filter((layer) => layer !== null)
    .filter((layer) => {
      const isBehind = layer.type === 'image' && layer.behindText === true
      return layer.visible && (pass === 'all' || isBehind === (pass === 'behind'))
    })
}

/**
 * For posts and exported files. A sticker that is gone leaves a gap wherever slides are only looked at, and nobody would
 * miss it in a post before it is out.
 */
export async function requireStickers(slides: readonly Slide[]): Promise<void> {
  for (const [index, slide] of slides.entries()) {
    for (const layer of drawnLayers(slide.layers, 'all')) {
      if (layer.type !== 'image' || !layer.src) continue
      await loadRenderImage(layer.src).catch((cause: unknown) => {
        if (!isLost(cause)) throw cause
        throw new AppError(`Auf Slide ${index + 1} fehlt ein Sticker. Ersetze oder entferne ihn.`, { cause })
      })
    }
  }
}

/** A picture that is gone leaves a gap. One that couldn't be had just now must not be left out of a post. */
function gapOf(error: unknown): null {
  if (!isLost(error)) throw error
  return null
}

async function drawLayer(ctx: SlideContext, layer: SlideLayer, width: number, height: number, scale: number) {
  switch (layer.type) {
    case 'image': {
      const image = layer.src ? await loadRenderImage(layer.src).catch(gapOf) : null
      ctx.globalAlpha = layer.opacity
      if (image) drawStickerImage(ctx, image, layer, width, height, { scale })
      break
    }
    case 'icon':
      paintAsOne(ctx, layer.opacity, (target) => drawIconLayer(target, layer, width, height))
      break
    case 'line':
      ctx.globalAlpha = layer.opacity
      drawLineLayer(ctx, layer, width, height)
      break
    case 'text': {
      const { family, weight } = typography(layer.font, 'body', { bodyFontWeight: layer.weight })
      await loadTypographyFonts({ family, weight }, { family, weight: layer.weight })
      layerTextSizing(ctx, layer, { width, height })
      await hyphenationLoading()
      const paint = normalizeTextLook(layer.look) ? drawLayerLookText : paintTextLayer
      paintAsOne(ctx, layer.opacity, (target) => paint(target, layer, width, height))
    }
  }
}

/** Draws extra layers in list order, later ones on top. */
export async function drawExtraLayers(
  ctx: SlideContext,
  layers: unknown,
  { pass = 'all', width = SLIDE_WIDTH, height = SLIDE_HEIGHT }: LayerPass = {},
): Promise<void> {
  for (const layer of drawnLayers(layers, pass)) {
    const layerWidth = layer.width * width
    const layerHeight = layer.height * height
    ctx.save()
    ctx.translate(layer.x * width + layerWidth / 2, layer.y * height + layerHeight / 2)
    ctx.rotate((layer.rotation * Math.PI) / 180)
    ctx.translate(-layerWidth / 2, -layerHeight / 2)
    await drawLayer(ctx, layer, layerWidth, layerHeight, width / SLIDE_WIDTH)
    ctx.restore()
  }
}
