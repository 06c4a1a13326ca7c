import { AppError } from '../core/app-error.ts'
import { isRecord, type JsonRecord } from '../core/json.ts'
import { isFiniteNumber, roundTo } from '../core/numbers.ts'
import { MAX_SLIDES } from '../drafts/slide-mapping.ts'
import { isColor } from './colors.ts'
import {
  color,
  type FieldRule,
  flag,
  numberIn,
  oneOf,
  readFields,
  repairFields,
  rule,
  wholeNumber,
} from './field-rules.ts'
import { FONT_OPTIONS } from './fonts.ts'
import { isIconName } from './icons.ts'
import { isImageSource } from './image-source.ts'
import {
  iconLayerFields,
  imageLayerFields,
  isLayerId,
  LAYER_RANGES,
  LAYER_WEIGHT,
  type LayerBase,
  layerMarks,
  lineLayerFields,
  MAX_LAYERS,
  textLayerFields,
} from './layers.ts'
import { normalizeCrop } from './photo-crop.ts'
import type { FontStyleId, NativeTypography, SlideDesign, SlideLayer } from './slide-types.ts'
import { normalizeImageStyle } from './source-analysis.ts'
import { LOOK_AMOUNT_RANGE, TIKTOK_LOOKS } from './text-looks.ts'

// What a stored slide may hold. Everything that is saved passes here, so a field that the editor can set
// needs its rule below, or saving fails.

export const FONT_STYLE_IDS: readonly FontStyleId[] = Object.freeze(FONT_OPTIONS.map((font) => font.id))

const groundColor = color('Ungültige Vorlagenfarbe.')
const progress = wholeNumber(1, MAX_SLIDES, 'Ungültige Fortschrittsanzeige.')
const fontId = oneOf(FONT_STYLE_IDS)
const weight = wholeNumber(100, 900, 'Ungültige Schriftstärke.')
const lineHeight = numberIn(0.8, 2, 2, 'Ungültige Zeilenhöhe.')
const textTransform = oneOf(['none', 'uppercase'])
const alignment = oneOf(['left', 'center', 'right'])
const highlight = oneOf(['none', 'dark', 'light'])
const textColor = color('Ungültige Textfarbe.')
const fraction = numberIn(0, 1, 4, 'Ungültiger Textrahmen.')
const rotation = numberIn(-180, 180, 2, 'Ungültige Textdrehung.')
const textFlag = flag('Ungültiger Textebenen-Schalter.')
const opacity = numberIn(0, 1, 2, 'Ungültige Textdeckkraft.')
const boxColor = color('Ungültige Textboxfarbe.')
const lookAmount = numberIn(LOOK_AMOUNT_RANGE.min, LOOK_AMOUNT_RANGE.max, 2, 'Ungültige Look-Stärke.')

const lookOrNone = oneOf(['none', ...TIKTOK_LOOKS])
const textLook: FieldRule = {
  read: (value, name) => (lookOrNone.read(value, name) === 'none' ? undefined : value),
}

const exactCrop = rule(
  (value) => normalizeCrop(value) !== null && Object.keys(value as JsonRecord).length === 3,
  'Ungültiger Bildausschnitt.',
)
const imageCrop: FieldRule = {
  read: (value, name) => normalizeCrop(exactCrop.read(value, name)),
  repair: (value) => normalizeCrop(value) ?? undefined,
}

/** Every design field, in the order in which the fields are checked and stored. */
const DESIGN_RULES: { readonly [Key in keyof Required<SlideDesign>]: FieldRule } = {
  background: groundColor,
  ink: groundColor,
  accent: groundColor,
  align: oneOf(['left', 'center'], 'Ungültige Textausrichtung.'),
  layout: oneOf(
    ['editorial', 'glass', 'centered'],
    (name) => `${name} muss editorial, glass oder centered sein.`,
  ),
  brandPlacement: oneOf(['none', 'top-left', 'top-right', 'bottom-left', 'bottom-right']),
  progressStyle: oneOf(['none', 'counter', 'dots']),
  progressCount: progress,
  progressActive: progress,
  imagePlacement: oneOf(['full', 'top', 'bottom', 'left', 'right', 'none']),
  textZone: oneOf(['top', 'middle', 'bottom']),
  imageFocal: oneOf(['center', 'top', 'bottom', 'left', 'right']),
  overlay: oneOf(['none', 'light', 'medium', 'strong']),
  fontStyle: oneOf(['sans', 'serif', 'mono']),
  titleFontStyle: fontId,
  bodyFontStyle: fontId,
  titleFontWeight: weight,
  bodyFontWeight: weight,
  titleLineHeight: lineHeight,
  bodyLineHeight: lineHeight,
  titleTextTransform: textTransform,
  bodyTextTransform: textTransform,
  titleAlign: alignment,
  bodyAlign: alignment,
  titleHighlight: highlight,
  bodyHighlight: highlight,
  titleColor: textColor,
  bodyColor: textColor,
  titleScale: oneOf(['compact', 'normal', 'large']),
  titleFontSize: numberIn(2, 160, 2, 'Ungültige Schriftgröße.'),
  bodyFontSize: numberIn(2, 96, 2, 'Ungültige Schriftgröße.'),
  textX: fraction,
  textY: fraction,
  textWidth: fraction,
  textHeight: fraction,
  titleX: fraction,
  titleY: fraction,
  titleWidth: fraction,
  titleHeight: fraction,
  bodyX: fraction,
  bodyY: fraction,
  bodyWidth: fraction,
  bodyHeight: fraction,
  titleRotation: rotation,
  bodyRotation: rotation,
  titleVisible: textFlag,
  bodyVisible: textFlag,
  titleOpacity: opacity,
  bodyOpacity: opacity,
  titleShadow: textFlag,
  bodyShadow: textFlag,
  titleUnderline: flag('Ungültiger Unterstrich-Schalter.'),
  underlineColor: color('Ungültige Unterstrichfarbe.'),
  underlineWidth: numberIn(0.05, 0.8, 4, 'Ungültige Unterstrichbreite.'),
  imageStyle: { read: normalizeImageStyle },
  titleTextLook: textLook,
  bodyTextLook: textLook,
  titleBoxColor: boxColor,
  bodyBoxColor: boxColor,
  titleLocked: textFlag,
  bodyLocked: textFlag,
  titleLookAmount: lookAmount,
  bodyLookAmount: lookAmount,
  imageCrop,
}

export const DESIGN_KEYS = Object.freeze(Object.keys(DESIGN_RULES)) as readonly (keyof SlideDesign)[]

const nativeFont = oneOf(FONT_STYLE_IDS, (name) => `${name} ist eine ungültige Schriftart.`)
const nativeSize = (min: number, max: number) =>
  numberIn(min, max, 0, (name) => `${name} ist eine ungültige Schriftgröße.`)
const nativeWeight = wholeNumber(100, 900, (name) => `${name} ist eine ungültige Schriftstärke.`)
const nativeColor = color((name) => `${name} ist eine ungültige Textfarbe.`)
const nativeAlign = oneOf(
  ['left', 'center', 'right'],
  (name) => `${name} ist eine ungültige Textausrichtung.`,
)

const NATIVE_TYPOGRAPHY_RULES: { readonly [Key in keyof Required<NativeTypography>]: FieldRule } = {
  titleFontStyle: nativeFont,
  titleFontSize: nativeSize(22, 150),
  titleFontWeight: nativeWeight,
  titleColor: nativeColor,
  titleAlign: nativeAlign,
  bodyFontStyle: nativeFont,
  bodyFontSize: nativeSize(16, 90),
  bodyFontWeight: nativeWeight,
  bodyColor: nativeColor,
  bodyAlign: nativeAlign,
}

export const NATIVE_TYPOGRAPHY_KEYS = Object.freeze(
  Object.keys(NATIVE_TYPOGRAPHY_RULES),
) as readonly (keyof NativeTypography)[]

const unsupportedField = (name: string) => `${name} ist kein unterstütztes Gestaltungsfeld.`

/** `path` is how the messages name the design. A slide without a design stores `null`. */
export function normalizeReferenceDesign(design: unknown, path = 'visual'): SlideDesign | null {
  if (design === null || design === undefined) return null
  if (!isRecord(design)) throw new AppError('Ungültige Slide-Gestaltung.')
  return readFields<SlideDesign>(DESIGN_RULES, design, path, unsupportedField)
}

export function normalizeNativeTypography(
  typography: unknown,
  path = 'nativeTypography',
): NativeTypography | undefined {
  if (typography === null || typography === undefined) return undefined
  if (!isRecord(typography)) throw new AppError(`${path} muss ein Objekt sein.`)
  return readFields<NativeTypography>(NATIVE_TYPOGRAPHY_RULES, typography, path, unsupportedField)
}

/** Brings a stored design of any age or origin into the form that can be saved again. */
export function repairDesign(design: unknown): SlideDesign | null {
  return isRecord(design) ? repairFields<SlideDesign>(DESIGN_RULES, design) : null
}

export function repairNativeTypography(typography: unknown): NativeTypography | undefined {
  return isRecord(typography)
    ? repairFields<NativeTypography>(NATIVE_TYPOGRAPHY_RULES, typography)
    : undefined
}

function readLayerBase(layer: JsonRecord): Omit<LayerBase, 'id'> {
  const read = (key: keyof typeof LAYER_RANGES) => {
    const { min, max, fallback } = LAYER_RANGES[key]
    const value = isFiniteNumber(layer[key]) ? layer[key] : fallback
    if (value < min || value > max) throw new AppError('Ungültige Ebenenposition.')
    return roundTo(value, 4)
  }
  const [x, y, width, height] = [read('x'), read('y'), read('width'), read('height')]
  const base = {
    x,
    y,
    width,
    height,
    visible: layer.visible !== false,
    opacity: read('opacity'),
    rotation: read('rotation'),
    ...layerMarks(layer),
  }
  if (x + width > 1 || y + height > 1) throw new AppError('Ebene liegt außerhalb der Slide.')
  return base
}

function readLayer(layer: JsonRecord, id: string): SlideLayer {
  const { type } = layer
  if (type !== 'text' && type !== 'image' && type !== 'icon' && type !== 'line') {
    throw new AppError('Ungültiger Ebenentyp.')
  }
  const base = readLayerBase(layer)
  switch (type) {
    case 'text': {
      const { boxColor, ...fields } = textLayerFields(layer)
      return {
        id,
        type,
        ...base,
        ...fields,
        weight: Number.isInteger(layer.weight) ? fields.weight : LAYER_WEIGHT.fallback,
        ...(boxColor && isColor(layer.boxColor) && { boxColor: layer.boxColor }),
      }
    }
    case 'icon':
      if (!isIconName(layer.name)) throw new AppError('Unbekanntes Bibliotheks-Icon.')
      if (!isColor(layer.color)) throw new AppError('Ungültige Icon-Farbe.')
      return { id, type, ...base, ...iconLayerFields(layer) }
    case 'line':
      if (!isColor(layer.color)) throw new AppError('Ungültige Linienfarbe.')
      return { id, type, ...base, ...lineLayerFields(layer) }
    case 'image':
      if (!isImageSource(layer.src)) {
        throw new AppError('Bildebenen dürfen nur lokale Medien oder sichere Data-URLs verwenden.')
      }
      return { id, type, ...base, ...imageLayerFields(layer) }
  }
}

export function normalizeLayers(layers: unknown): SlideLayer[] {
  if (layers === null || layers === undefined) return []
  if (!Array.isArray(layers) || layers.length > MAX_LAYERS) throw new AppError('Ungültige Ebenenstruktur.')
  const ids = new Set<string>()
  return layers.map((layer: unknown, index) => {
    if (!isRecord(layer)) throw new AppError('Ungültige Ebene.')
    const id = isLayerId(layer.id) ? layer.id : `layer-${index + 1}`
    if (ids.has(id)) throw new AppError('Ebenen-IDs müssen eindeutig sein.')
    ids.add(id)
    return readLayer(layer, id)
  })
}
