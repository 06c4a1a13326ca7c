import { isRecord } from '../core/json.ts'
import { clamp, isFiniteNumber } from '../core/numbers.ts'
import { layerTextSizing } from '../slide/layer-sizing.ts'
import { normalizeClientLayers } from '../slide/layers.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from '../slide/render-formats.ts'
import { textLayerStyle } from '../slide/slide-schema.ts'
import type {
  Frame,
  Slide,
  SlideDesign,
  TextAlign,
  TextHighlight,
  TextLayer,
  TextLook,
  TextRole,
} from '../slide/slide-types.ts'
import { isShownText } from '../slide/slide-words.ts'
import { isTextRoleVisible } from '../slide/text-frames.ts'
import { normalizeTextLook } from '../slide/text-looks.ts'
import { fontDescription, type MeasureContext, setCanvasLetterSpacing } from '../slide/text-measure.ts'
import { drawnTextSizing, referenceTextBoxes, textAlign, textColor } from '../slide/text-sizing.ts'
import { plainText } from '../slide/text-spans.ts'

/** The slide as the check reads it: a stored one may hold anything, which the readers below allow for. */
export type CheckedSlide = Partial<Slide>

interface TextTreatment {
  color: string
  look: TextLook | null
  /** As stored. */
  boxColor?: string
  highlight: TextHighlight
  shadow: boolean
  outline: boolean
}

/** The slide's own title or body. */
export interface BaseTextItem extends Partial<TextTreatment> {
  id: TextRole
  kind: TextRole
  base: true
  /** Of a slide without a design, whose theme decides frame and colours. */
  legacy?: true
  text: string
  box: Frame | null
  /** Above 0 to 1. */
  opacity: number
}

export interface LayerTextItem extends TextTreatment {
  id: string
  kind: 'layer'
  base: false
  layerIndex: number
  text: string
  box: Frame
  opacity: number
  layer: TextLayer
}

/** One text that shows on a slide. */
export type TextItem = BaseTextItem | LayerTextItem

/** A German text with the values of its placeholders. */
export interface CheckText {
  key: string
  values: Record<string, string | number>
}

const ROLES: readonly TextRole[] = ['title', 'body']
/** A text layer with at least this outline, as a share of its size, is readable on any ground. */
const OUTLINED = 0.05

function hasText(text: unknown): boolean {
  return plainText(text).trim() !== ''
}

function opacityOf(value: unknown): number {
  return isFiniteNumber(value) ? clamp(value, 0, 1) : 1
}

function baseItem(slide: CheckedSlide, design: SlideDesign, role: TextRole): BaseTextItem {
  const highlight = design[`${role}Highlight`]
  return {
    id: role,
    kind: role,
    base: true,
    text: String(slide[role]),
    box: referenceTextBoxes(design)[role],
    opacity: opacityOf(design[`${role}Opacity`]),
    color: textColor(design, role),
    look: normalizeTextLook(design[`${role}TextLook`]),
    boxColor: design[`${role}BoxColor`],
    highlight: highlight === 'dark' || highlight === 'light' ? highlight : 'none',
    shadow: design[`${role}Shadow`] === true,
    outline: design[`${role}FontStyle`] === 'social-outline',
  }
}

function layerItem(layer: TextLayer, layerIndex: number): LayerTextItem {
  const { id, text, x, y, width, height, color, boxColor, shadow } = layer
  return {
    id,
    kind: 'layer',
    base: false,
    layerIndex,
    text,
    box: { x, y, width, height },
    opacity: opacityOf(layer.opacity),
    color,
    look: normalizeTextLook(layer.look),
    boxColor,
    highlight: 'none',
    shadow,
    outline: textLayerStyle(layer).strokeWidth >= OUTLINED,
    layer,
  }
}

/** Every text that shows on a slide: title, body, then its text layers. */
export function slideTextItems(value: unknown): TextItem[] {
  if (!isRecord(value)) return []
  const slide = value as CheckedSlide
  const { design } = slide
  const baseItems = isRecord(design)
    ? ROLES.filter((role) => isTextRoleVisible(slide, role)).map((role) => baseItem(slide, design, role))
    : ROLES.filter((role) => hasText(slide[role])).map(
        (role): BaseTextItem => ({
          id: role,
          kind: role,
          base: true,
          legacy: true,
          text: String(slide[role]),
          box: null,
          opacity: 1,
        }),
      )
  const layerItems = normalizeClientLayers(slide.layers).flatMap((layer, index) => {
    return isShownText(layer) ? [layerItem(layer, index)] : []
  })
  return [...baseItems, ...layerItems]
}

/** How a finding names its text. */
export function targetLabel(item: Pick<TextItem, 'id' | 'kind'>, slide: CheckedSlide): CheckText {
  if (item.kind === 'title') return { key: 'Überschrift', values: {} }
  if (item.kind === 'body') return { key: 'Text', values: {} }
  const textLayers = normalizeClientLayers(slide.layers).filter((layer) => layer.type === 'text')
  const position = textLayers.findIndex((layer) => layer.id === item.id)
  return { key: 'Textebene {n}', values: { n: Math.max(0, position) + 1 } }
}

/*
 * Measuring
 */

/** The lines of a text as they are drawn, in pixels of the 1080-wide canvas. */
interface DrawnLines {
  lines: readonly string[]
  size: number
  lineHeight: number
  weight: number
  family: string
  /** In em. */
  letterSpacing: number
  inset: number
  align: TextAlign
}

function drawnRole(ctx: MeasureContext, slide: CheckedSlide, role: TextRole): DrawnLines {
  const { fit, textTypography, inset } = drawnTextSizing(ctx, slide, role)
  const { weight, family, lineHeight } = textTypography
  const align = textAlign(slide.design ?? {}, role)
  return { lines: fit.lines, size: fit.size, lineHeight, weight, family, letterSpacing: 0, inset, align }
}

function inkInFrame(ctx: MeasureContext, box: Frame, drawn: DrawnLines): Frame {
  ctx.font = fontDescription(drawn.weight, drawn.size, drawn.family)
  setCanvasLetterSpacing(ctx, drawn.letterSpacing * drawn.size)
  const widest = Math.max(0, ...drawn.lines.map((line) => ctx.measureText(line).width))
  const frameWidth = box.width * SLIDE_WIDTH
  const width = Math.min(frameWidth, widest + 2 * drawn.inset)
  const textHeight = Math.max(1, drawn.lines.length) * drawn.size * drawn.lineHeight
  const height = Math.min(box.height * SLIDE_HEIGHT, textHeight)
  const free = frameWidth - width
  const offset = drawn.align === 'center' ? free / 2 : drawn.align === 'right' ? free : 0
  return {
    x: box.x + offset / SLIDE_WIDTH,
    y: box.y,
    width: Math.max(1, width) / SLIDE_WIDTH,
    height: Math.max(1, height) / SLIDE_HEIGHT,
  }
}

/** The part of its frame that a text really covers, so that wide frames aren't blamed for empty margins. */
export function textInkBox(ctx: MeasureContext, slide: CheckedSlide, item: TextItem): Frame | null {
  if (!item.box) return null
  try {
    const drawn = item.base
      ? drawnRole(ctx, slide, item.kind)
      : { ...item.layer, ...layerTextSizing(ctx, item.layer) }
    return inkInFrame(ctx, item.box, drawn)
  } catch {
    return item.box
  } finally {
    setCanvasLetterSpacing(ctx, 0)
  }
}

/** Measures text without a canvas, by the average width of letters. */
export function estimateMeasureContext(): MeasureContext {
  return {
    font: '',
    letterSpacing: '0px',
    measureText(text) {
      const size = Number.parseFloat(/([\d.]+)px/.exec(this.font)?.[1] ?? '16')
      const spacing = Number.parseFloat(this.letterSpacing ?? '') || 0
      return { width: text.length * (size * 0.54 + spacing) }
    },
  }
}
