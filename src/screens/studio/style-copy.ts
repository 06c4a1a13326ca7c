import { deepEqual } from '../../models/core/deep-values.ts'
import { clamp, isFiniteNumber } from '../../models/core/numbers.ts'
import { BASE_TEXT_DESIGN_SUFFIXES } from '../../models/editor/change-descriptions.ts'
import { isBaseId, layerOf } from '../../models/editor/slide-elements.ts'
import { isOutlinedFont } from '../../models/slide/fonts.ts'
import type { FontStyleId, Slide, SlideDesign, SlideLayer, TextRole } from '../../models/slide/slide-types.ts'
import { normalizeStickerStyle } from '../../models/slide/stickers.ts'
import { autoFitTextFrames } from '../../models/slide/text-auto-fit.ts'
import { repairTextFrames, validateTextFrames } from '../../models/slide/text-frames.ts'
import { isBoxedLook } from '../../models/slide/text-looks.ts'
import type { MeasureContext } from '../../models/slide/text-measure.ts'
import {
  referenceTextBoxes,
  requestedTextSize,
  textAlign,
  textColor,
  textFontId,
} from '../../models/slide/text-sizing.ts'
import { typography } from '../../models/slide/typography.ts'

/** How an element looks, without its text, picture or place. */
export interface ElementStyle {
  kind: SlideLayer['type']
  opacity?: number
  [field: string]: unknown
}

const TEXT_STYLE_FIELDS = [
  'font',
  'weight',
  'size',
  'color',
  'align',
  'shadow',
  'look',
  'boxColor',
  'lookAmount',
  'lineHeight',
  'letterSpacing',
  'strokeWidth',
  'strokeColor',
  'opacity',
  'transform',
  'highlight',
] as const

/** What a text layer loses when it takes another text's style. */
const REPLACED_FIELDS = [
  'look',
  'boxColor',
  'lookAmount',
  'lineHeight',
  'letterSpacing',
  'strokeWidth',
  'strokeColor',
]
const SHAPE_FIELDS = ['color', 'fill', 'strokeWidth', 'cap', 'opacity']
const STICKER_FIELDS = ['flipX', 'flipY', 'outlineWidth', 'outlineColor', 'shadow']

function pick(record: object, fields: readonly string[]): Record<string, unknown> {
  const entries = Object.entries(record).filter(([key, value]) => fields.includes(key) && value != null)
  return Object.fromEntries(entries)
}

function without(record: object, fields: readonly string[]): Record<string, unknown> {
  return Object.fromEntries(Object.entries(record).filter(([key]) => !fields.includes(key)))
}

export function baseTextStyle(design: SlideDesign, role: TextRole): ElementStyle {
  const font = textFontId(design, role)
  const look = design[`${role}TextLook`]
  const style = {
    font,
    // On a text layer, the outline doesn't come with the font.
    ...(!look && isOutlinedFont(font) && { strokeWidth: 0.08, strokeColor: '#0c0f16' }),
    // Headings are bold by themselves, other texts are not.
    weight: typography(font, role, design).weight,
    size: requestedTextSize(design, role),
    color: textColor(design, role),
    align: textAlign(design, role),
    shadow: design[`${role}Shadow`] === true,
    look,
    boxColor: design[`${role}BoxColor`],
    lookAmount: design[`${role}LookAmount`],
    lineHeight: design[`${role}LineHeight`],
    opacity: design[`${role}Opacity`],
    transform: design[`${role}TextTransform`],
    highlight: design[`${role}Highlight`],
  }
  return { kind: 'text', ...pick(style, TEXT_STYLE_FIELDS) }
}

export function copyElementStyle(slide: Slide, id: string): ElementStyle | null {
  if (isBaseId(id)) return slide.design && baseTextStyle(slide.design, id)
  const layer = layerOf(slide, id)
  if (!layer) return null
  switch (layer.type) {
    case 'text':
      return { kind: 'text', ...pick(layer, TEXT_STYLE_FIELDS) }
    case 'image':
      return { kind: 'image', opacity: layer.opacity, ...pick(normalizeStickerStyle(layer), STICKER_FIELDS) }
    default:
      return { kind: layer.type, ...pick(layer, SHAPE_FIELDS) }
  }
}

const numberOr = (value: unknown, read: (value: number) => number) =>
  isFiniteNumber(value) ? read(value) : undefined

function pasteOnBaseText(design: SlideDesign, role: TextRole, style: ElementStyle): SlideDesign {
  const largest = role === 'title' ? 160 : 96
  const values: Record<string, unknown> = {
    FontStyle: style.font as FontStyleId,
    FontWeight: numberOr(style.weight, Math.round),
    FontSize: numberOr(style.size, (size) => clamp(size, 2, largest)),
    Color: style.color,
    Align: style.align,
    Shadow: typeof style.shadow === 'boolean' ? style.shadow : undefined,
    TextLook: style.look,
    BoxColor: isBoxedLook(style.look) ? style.boxColor : undefined,
    LookAmount: style.look ? style.lookAmount : undefined,
    LineHeight: numberOr(style.lineHeight, (lineHeight) => clamp(lineHeight, 0.8, 2)),
    Opacity: style.opacity,
    TextTransform: style.transform,
    Highlight: style.highlight,
  }
  const changes = Object.entries(values).map(([key, value]) => [role + key, value ?? undefined])
  return withoutUnset({ ...design, ...Object.fromEntries(changes) })
}

function withoutUnset(design: SlideDesign): SlideDesign {
  return Object.fromEntries(Object.entries(design).filter(([, value]) => value != null))
}

function pasteOnLayer(layer: SlideLayer, style: ElementStyle): SlideLayer {
  const opacity = pick(style, ['opacity'])
  let pasted: object
  if (layer.type !== style.kind) pasted = { ...layer, ...opacity }
  else if (layer.type === 'text') {
    const fields = TEXT_STYLE_FIELDS.filter((field) => field !== 'transform' && field !== 'highlight')
    pasted = { ...without(layer, REPLACED_FIELDS), ...pick(style, fields) }
  } else if (layer.type === 'image') {
    pasted = {
      ...without(layer, STICKER_FIELDS),
      ...pick(normalizeStickerStyle(style), STICKER_FIELDS),
      ...opacity,
    }
  } else pasted = { ...layer, ...pick(style, SHAPE_FIELDS) }
  return pasted as SlideLayer
}

/** A heading or text takes the style of other texts alone. */
export function canPasteStyle(slide: Slide, id: string, style: ElementStyle | null): style is ElementStyle {
  return style !== null && (!isBaseId(id) || (slide.design !== null && style.kind === 'text'))
}

/** Of an element of another kind, only the opacity is taken over. */
export function pasteElementStyle(slide: Slide, id: string, style: ElementStyle): Slide {
  if (!canPasteStyle(slide, id, style)) return slide
  if (isBaseId(id)) {
    return { ...slide, design: pasteOnBaseText(slide.design!, id, style) }
  }
  const layers = slide.layers.map((layer) => (layer.id === id ? pasteOnLayer(layer, style) : layer))
  return { ...slide, layers }
}

/*
 * The text design of a slide for all others
 */

function baseTextDesign(design: SlideDesign): SlideDesign {
  const boxes = referenceTextBoxes(design)
  const values = (['title', 'body'] as const).flatMap((role) => {
    const { x, y, width, height } = boxes[role]
    const drawn: Record<string, unknown> = {
      X: x,
      Y: y,
      Width: width,
      Height: height,
      FontStyle: textFontId(design, role),
      FontSize: requestedTextSize(design, role),
      Align: textAlign(design, role),
      Color: textColor(design, role),
    }
    return BASE_TEXT_DESIGN_SUFFIXES.map((suffix) => {
      const key = `${role}${suffix}` as keyof SlideDesign
      return [key, design[key] ?? drawn[suffix]]
    })
  })
  return Object.fromEntries(values)
}

export function applyTextDesignToAll(
  slides: Slide[],
  index: number,
  { context }: { context: MeasureContext | null },
): Slide[] {
  const source = slides[index]
  if (!source?.design) return slides
  const text = baseTextDesign(source.design)
  const mayOverlap = validateTextFrames(source).issues.includes('title-body-overlap')
  const changed = slides.map((slide, position) => {
    if (position === index || !slide.design) return slide
    const designed = { ...slide, design: withoutUnset({ ...slide.design, ...text }) }
    const fitted = autoFitTextFrames(designed, { textKeys: ['title', 'body'] }, { context })
    const { design, changed: isRepaired } = repairTextFrames(fitted)
    const placed = isRepaired && !mayOverlap ? { ...fitted, design } : fitted
    return deepEqual(placed, slide) ? slide : placed
  })
  return changed.some((slide, position) => slide !== slides[position]) ? changed : slides
}
