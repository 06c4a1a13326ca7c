import { roundTo } from '../core/numbers.ts'
import type { FontStyleId, SlideDesign, TextAlign, TextLook, TextRole } from '../slide/slide-types.ts'
import type {
  StarterDesign,
  StarterIconItem,
  StarterPhotoItem,
  StarterSlide,
  StarterStickerItem,
  StarterTextItem,
} from './starter-types.ts'

/*
 * What templates are written with. The names are short because the texts are what should be seen.
 */

/** One slide in both languages. Without a photo number it shows the photo of its own position. */
export function s(
  enTitle: string,
  enBody: string,
  deTitle: string,
  deBody: string,
  photo?: number | null,
  extra: Pick<StarterSlide, 'design' | 'stickerDesign' | 'layers'> = {},
): StarterSlide {
  const hasPhoto = Number.isInteger(photo)
  return { en: [enTitle, enBody], de: [deTitle, deBody], ...(hasPhoto && { photo: photo! }), ...extra }
}

export function photoFiles(...names: string[]): string[] {
  return names.map((name) => `${name}.jpg`)
}

/** The numbered photos that were made for one template. */
export function planned(prefix: string, count: number): string[] {
  return Array.from({ length: count }, (_, index) => `${prefix}-${String(index + 1).padStart(2, '0')}.jpg`)
}

/*
 * Design blocks: the keys of one text role. A key written after a block overrides it.
 */

interface TypeOptions {
  font?: FontStyleId
  weight?: number
  /** Pixels of the 1080-wide slide. */
  size: number
  color?: string
  lineHeight?: number
  align?: TextAlign
  upper?: boolean
}

interface LookOptions extends TypeOptions {
  /** Strength of outline or shadow. */
  amount?: number
}

interface BoxOptions extends TypeOptions {
  box?: string
}

function keysOf(role: TextRole, values: Record<string, unknown>): StarterDesign {
  const set = Object.entries(values).filter(([, value]) => value !== undefined)
  return Object.fromEntries(set.map(([key, value]) => [role + key, value])) as SlideDesign
}

export function at(role: TextRole, x: number, y: number, width: number, height: number): StarterDesign {
  return keysOf(role, { X: x, Y: y, Width: width, Height: height })
}

/** Typography without a look. */
export function type(
  role: TextRole,
  { font = 'inter', weight = 500, size, color = '#ffffff', lineHeight, align = 'center', upper }: TypeOptions,
): StarterDesign {
  return keysOf(role, {
    FontStyle: font,
    FontWeight: weight,
    FontSize: size,
    Color: color,
    Align: align,
    LineHeight: lineHeight,
    TextTransform: upper ? 'uppercase' : undefined,
  })
}

function withLook(role: TextRole, look: TextLook, { amount, ...options }: LookOptions): StarterDesign {
  return { ...type(role, options), ...keysOf(role, { TextLook: look, LookAmount: amount || undefined }) }
}

/** White text with a soft shadow. */
export function plain(role: TextRole, options: LookOptions): StarterDesign {
  return withLook(role, 'tiktok-plain', { lineHeight: 1.2, ...options })
}

/** Text with an outline. */
export function classic(role: TextRole, options: LookOptions): StarterDesign {
  return withLook(role, 'tiktok-classic', { weight: 700, lineHeight: 1.16, ...options })
}

/** One box behind each line. */
export function boxed(role: TextRole, { box = '#ffffff', ...options }: BoxOptions): StarterDesign {
  return {
    ...type(role, { weight: 600, lineHeight: 1.3, color: '#000000', ...options }),
    ...keysOf(role, { TextLook: 'tiktok-box', BoxColor: box }),
  }
}

/** A veil over photos that are too bright for white letters. */
export const SHADED: StarterDesign = { background: '#0b0b12', overlay: 'light' }

export function hideBody(): StarterDesign {
  return { bodyVisible: false }
}

/*
 * Layer blocks: one element beside title and body
 */

interface LayerFrameOptions {
  x: number
  y: number
  w: number
  h: number
}

interface TextLayerOptions extends LayerFrameOptions {
  size: number
  font?: FontStyleId
  weight?: number
  color?: string
  align?: TextAlign
  look?: TextLook
  box?: string
  lineHeight?: number
  lookAmount?: number
}

function frameOf({ x, y, w, h }: LayerFrameOptions, rotation = 0) {
  return { x, y, width: w, height: h, visible: true, opacity: 1, rotation }
}

export function layer(en: string, de: string, options: TextLayerOptions): StarterTextItem {
  const { size, font = 'inter', weight = 600, color = '#ffffff', align = 'center' } = options
  const { look, box, lineHeight, lookAmount } = options
  return {
    type: 'text',
    text: { en, de },
    font,
    weight,
    size,
    color,
    align,
    shadow: false,
    ...frameOf(options),
    ...(look && { look }),
    ...(box && { boxColor: box }),
    ...(lineHeight && { lineHeight }),
    ...(lookAmount && { lookAmount }),
  }
}

export function iconLayer(
  name: string,
  {
    color = '#ffffff',
    strokeWidth = 1.4,
    ...frame
  }: LayerFrameOptions & { color?: string; strokeWidth?: number },
): StarterIconItem {
  return { type: 'icon', name, color, fill: 'none', strokeWidth, ...frameOf(frame) }
}

/** One emoji centred on a point of the photo; it keeps its size when the texts are scaled. */
export function emoji(text: string, cx: number, cy: number, size = 64, rotation = 0): StarterTextItem {
  const w = roundTo((size * 1.3) / 1080, 3) + 0.02
  const h = roundTo((size * 1.45) / 1350, 3)
  const start = (center: number, length: number) =>
    roundTo(Math.min(Math.max(center - length / 2, 0), 1 - length), 3)
  const frame = { x: start(cx, w), y: start(cy, h), w: roundTo(w, 3), h }
  return { ...layer(text, text, { ...frame, size, weight: 400 }), rotation, fixedSize: true }
}

export function sticker(
  name: string,
  { rotation = 0, behind = false, ...frame }: LayerFrameOptions & { rotation?: number; behind?: boolean },
): StarterStickerItem {
  return { type: 'image', sticker: name, ...frameOf(frame, rotation), ...(behind && { behindText: true }) }
}

/** A photo as an element of a page, under its texts. */
export function photoCell(photo: number, frame: LayerFrameOptions): StarterPhotoItem {
  return { type: 'image', photo, ...frameOf(frame), behindText: true }
}
