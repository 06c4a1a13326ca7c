import { AppError } from '../core/app-error.ts'
import { isRecord, type JsonRecord } from '../core/json.ts'
import { clamp, isFiniteNumber, roundTo } from '../core/numbers.ts'
import { isColor } from '../slide/colors.ts'

// The stickers, arrows and notes that somebody put on a captured slide, beside its photo and its text.

export const DECORATION_KINDS = Object.freeze([
  'sticker',
  'emoji-art',
  'icon',
  'arrow',
  'circle',
  'underline',
  'torn-paper',
  'diagram',
  'badge',
] as const)
export type DecorationKind = (typeof DECORATION_KINDS)[number]

/** Plain enough to be drawn on this computer. */
export const LOCAL_SHAPE_KINDS: readonly DecorationKind[] = Object.freeze(['arrow', 'circle', 'underline'])

export const MAX_DECORATIONS_PER_ANALYSED_SLIDE = 6
export const MAX_STICKERS_PER_SLIDE = 3
export const MAX_STICKERS_PER_REMIX = 12

/** The box is in fractions of the slide, the rotation in degrees. */
export interface Decoration {
  kind: DecorationKind
  description: string
  x: number
  y: number
  w: number
  h: number
  rotation: number
  /** `front` lies on top of the text. */
  placement: 'front' | 'behind'
  /** Stroke of an arrow, a circle or an underline. */
  color: string | null
}

const FIELDS: readonly string[] = [
  'kind',
  'description',
  'x',
  'y',
  'w',
  'h',
  'rotation',
  'placement',
  'color',
] satisfies (keyof Decoration)[]

const SMALLEST_SIDE = 0.02
const SMALLEST_AREA = 0.0016
const LARGEST_AREA = 0.55

const brandMarks = new RegExp(
  `\\b(${[
    'logos?',
    'brand(ing)?',
    'marke',
    'watermark',
    'wasserzeichen',
    'user ?name',
    'nutzername',
    '(user|account|creator) handle',
    'tiktok',
    'insta(gram)?',
    'youtube',
    '(follow|like|share)[ -]?button',
    'profile (picture|photo)',
    'profilbild',
    'avatar',
    'ui',
    'interface',
    'app screen',
    'screenshot',
    'progress (bar|dots)',
    'page (counter|indicator)',
    'caption bar',
  ].join('|')})\\b`,
  'i',
)

/**
 * The decorations of one slide as an analysis answered them. A wrong structure is refused; brand marks, handles,
 * specks and the main photo itself are left out, because nobody may draw them again.
 */
export function normalizeDecorations(
  value: unknown,
  path = 'decorations',
  { filter = true }: { filter?: boolean } = {},
): Decoration[] {
  if (value === null || value === undefined) return []
  if (!Array.isArray(value) || value.length > MAX_DECORATIONS_PER_ANALYSED_SLIDE) {
    throw new AppError(
      `${path} muss eine Liste mit höchstens ${MAX_DECORATIONS_PER_ANALYSED_SLIDE} Elementen sein.`,
    )
  }
  const decorations = value.map((entry, index) => readDecoration(entry, `${path}[${index}]`))
  return filter ? decorations.filter(mayBeRedrawn) : decorations
}

function readDecoration(entry: unknown, path: string): Decoration {
  if (!isRecord(entry)) throw new AppError(`${path} ist kein gültiges Deko-Element.`)
  const unknown = Object.keys(entry).find((key) => !FIELDS.includes(key))
  if (unknown) throw new AppError(`${path}.${unknown} ist kein unterstütztes Feld.`)

  const check = (field: keyof Decoration, isValid: boolean) => {
    if (!isValid) throw new AppError(`${path}.${field} ist ungültig.`)
  }
  const kind = DECORATION_KINDS.find((known) => known === entry.kind)
  check('kind', kind !== undefined)
  const { description, rotation, placement, color = null } = entry
  check(
    'description',
    typeof description === 'string' && description.trim().length >= 3 && description.length <= 200,
  )
  const box = readBox(entry, path)
  check('rotation', isNumberIn(rotation, -180, 180))
  check('placement', placement === 'front' || placement === 'behind')
  check('color', color === null || isColor(color))
  return {
    kind: kind as DecorationKind,
    description: String(description).replace(/\s+/g, ' ').trim(),
    ...box,
    rotation: roundTo(Number(rotation), 1),
    placement: placement as Decoration['placement'],
    color: color === null ? null : String(color).toLowerCase(),
  }
}

function readBox({ x, y, w, h }: JsonRecord, path: string): Pick<Decoration, 'x' | 'y' | 'w' | 'h'> {
  const isBox =
    isNumberIn(x, 0, 1) &&
    isNumberIn(y, 0, 1) &&
    isNumberIn(w, SMALLEST_SIDE, 1) &&
    isNumberIn(h, SMALLEST_SIDE, 1)
  if (!isBox) throw new AppError(`${path} hat einen ungültigen Rahmen.`)
  const left = Math.min(x, 1 - SMALLEST_SIDE)
  const top = Math.min(y, 1 - SMALLEST_SIDE)
  return {
    x: roundTo(left, 4),
    y: roundTo(top, 4),
    w: roundTo(clamp(w, SMALLEST_SIDE, 1 - left), 4),
    h: roundTo(clamp(h, SMALLEST_SIDE, 1 - top), 4),
  }
}

function isNumberIn(value: unknown, min: number, max: number): value is number {
  return isFiniteNumber(value) && value >= min && value <= max
}

function mayBeRedrawn({ description, w, h }: Decoration): boolean {
  const area = w * h
  return (
    area >= SMALLEST_AREA && area <= LARGEST_AREA && !brandMarks.test(description) && !/@\w/.test(description)
  )
}
