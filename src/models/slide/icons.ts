/*
 * Defines which icons exist, how they are labelled and grouped, and what a stored icon style may
 * hold. The keys of `ICONS` are the single source: the `IconName` type, the list of names and the
 * check in `isIconName` all derive from them. `normalizeIconLayer` uses that check to turn any
 * stored layer into a complete style. The drawings themselves are kept elsewhere, so this module
 * stays light to load.
 */
import { recordOf } from '../core/json.ts'
import { clamp, isFiniteNumber } from '../core/numbers.ts'
import { isColor } from './colors.ts'

/**
 * A new icon also needs a place in exactly one group below and a drawing in the catalog; the tests
 * compare all three.
 */
const ICONS = {
  heart: 'Herz',
  sparkles: 'Glanz',
  shieldCheck: 'Schutz',
  circleCheck: 'Haken',
  sun: 'Sonne',
  leaf: 'Blatt',
  circle: 'Kreis',
  square: 'Quadrat',
  triangle: 'Dreieck',
  diamond: 'Raute',
  hexagon: 'Sechseck',
  star: 'Stern',
  arrowUp: 'Pfeil hoch',
  arrowDown: 'Pfeil runter',
  arrowLeft: 'Pfeil links',
  arrowRight: 'Pfeil rechts',
  arrowUpRight: 'Pfeil diagonal',
  moon: 'Mond',
  cloud: 'Wolke',
  flower: 'Blume',
  flame: 'Flamme',
  bookOpen: 'Offenes Buch',
  bookmark: 'Lesezeichen',
  camera: 'Kamera',
  music2: 'Musik',
  gift: 'Geschenk',
  smile: 'Lächeln',
  zap: 'Blitz',
  badge: 'Abzeichen',
  circleDot: 'Punktkreis',
  cloudSun: 'Sonne hinter Wolke',
  rainbow: 'Regenbogen',
  pawPrint: 'Pfote',
  crown: 'Krone',
  coffee: 'Kaffee',
} as const

export type IconName = keyof typeof ICONS

export interface IconGroup {
  id: 'shapes' | 'arrows' | 'nature' | 'editorial' | 'playful'
  label: string
  icons: readonly IconName[]
}

/** Drawing of an icon: SVG elements with their attributes in a square view box. `key` is not drawn. */
export interface IconData {
  size: number
  node: readonly (readonly [element: string, attributes: Readonly<Record<string, string>>])[]
}

export interface IconStyle {
  name: IconName
  /** In units of the icon's own 24-unit grid. */
  strokeWidth: number
  color: string
  fill: string
}

/**
 * Runtime keys are plain strings to TypeScript, hence the cast; their order is that of `ICONS`.
 */
export const ICON_NAMES = Object.freeze(Object.keys(ICONS)) as readonly IconName[]
export const ICON_LABELS: Readonly<Record<IconName, string>> = Object.freeze(ICONS)
export const DEFAULT_ICON_NAME: IconName = 'sparkles'

/** The groups and their members in display order. */
export const ICON_GROUPS: readonly Readonly<IconGroup>[] = Object.freeze([
  {
    id: 'shapes',
    label: 'Formen',
    icons: ['circle', 'square', 'triangle', 'diamond', 'hexagon', 'star', 'badge', 'circleDot'],
  },
  {
    id: 'arrows',
    label: 'Pfeile',
    icons: ['arrowUp', 'arrowDown', 'arrowLeft', 'arrowRight', 'arrowUpRight'],
  },
  {
    id: 'nature',
    label: 'Natur',
    icons: ['sun', 'moon', 'cloud', 'cloudSun', 'rainbow', 'leaf', 'flower', 'flame'],
  },
  {
    id: 'editorial',
    label: 'Editorial',
    icons: ['heart', 'sparkles', 'shieldCheck', 'circleCheck', 'bookOpen', 'bookmark', 'camera', 'music2'],
  },
  { id: 'playful', label: 'Sticker', icons: ['gift', 'smile', 'zap', 'pawPrint', 'crown', 'coffee'] },
])

/**
 * Only own keys count, and case matters: 'Heart' and 'toString' are both refused.
 */
export function isIconName(value: unknown): value is IconName {
  return typeof value === 'string' && Object.hasOwn(ICONS, value)
}

/**
 * Each field is judged alone, so one bad value doesn't cost the others. Numbers are clamped, 10
 * becoming 4 and 0 becoming 0.75, while a non-number such as '3' isn't converted but replaced by
 * 1.8. Fields other than these four are dropped.
 */
export function normalizeIconLayer(layer?: unknown): IconStyle {
  const { name, strokeWidth, color, fill } = recordOf(layer)
  return {
    name: isIconName(name) ? name : DEFAULT_ICON_NAME,
    strokeWidth: isFiniteNumber(strokeWidth) ? clamp(strokeWidth, 0.75, 4) : 1.8,
    color: isColor(color) ? color : '#202923',
    fill: isColor(fill) ? fill : 'none',
  }
}
