/*
 * Holds the caption looks, box shapes, entrances and one-click templates as frozen tables, and
 * looks a style up by its id. Each style is a common ground with its own differences laid over it,
 * so an entry lists just what it changes. Templates name styles and entrances by id, but nothing
 * here checks those names against the tables. An unknown style id gives the first style of the
 * list instead of an error.
 */
import { deepFreeze } from '../core/deep-freeze.ts'

// Looks of the captions in a video. Sizes are pixels of a frame 1080 wide.

const SANS = 'InterVariable, Inter, -apple-system, "SF Pro Display", system-ui, sans-serif'
/**
 * Without a rounded face on the device, this falls through to Inter, and the style then differs
 * from the sans ones by weight and colours alone.
 */
const ROUNDED = '"SF Pro Rounded", ui-rounded, InterVariable, Inter, system-ui, sans-serif'
const SERIF = '"New York", ui-serif, Georgia, "Times New Roman", serif'
/**
 * The browser takes the first family that is installed. Where that is Marker Felt, handwriting and
 * felt pen share one face.
 */
const HAND = '"Bradley Hand", "Segoe Print", "Marker Felt", cursive'
const MARKER = '"Marker Felt", "Chalkboard SE", "Comic Sans MS", cursive'
const MONO = 'ui-monospace, "SF Mono", Menlo, monospace'

/** What is drawn behind the words; `shadow` comes from older projects and draws nothing. */
export const CAPTION_BOXES = Object.freeze([
  'none',
  'pill',
  'line',
  'bar',
  'marker',
  'sticker',
  'shadow',
] as const)

/**
 * Derived from the list, so a new shape is added there and nowhere else. 'shadow' stays a valid
 * value although no style below uses it.
 */
export type CaptionBox = (typeof CAPTION_BOXES)[number]

/**
 * Every field is a plain value, which is why a shallow freeze is enough to protect a whole style.
 */
export interface TextStyle {
  /**
   * Must be unique: lookups stop at the first match. Templates refer to it too, and after a rename
   * their old id would resolve to the calm style without any error.
   */
  id: string
  /** German; translated where it is shown. */
  label: string
  font: string
  /**
   * In-between weights such as 650 need a variable font; a family with fixed weights shows another
   * weight that it has.
   */
  weight: number
  /**
   * 64 is about 6% of the frame's width. Letter spacing grows with it: 0.08 at size 54 makes 4.32
   * pixels.
   */
  size: number
  italic: boolean
  uppercase: boolean
  /** A fraction of the font size. */
  letterSpacing: number
  color: string
  /**
   * A style with dark text has to set this as well, or the pale #c9bcff of the ground would remain
   * on its light box or outline.
   */
  keywordColor: string
  /** Fills the karaoke highlight and colours the glow. */
  accent: string
  box: CaptionBox
  /**
   * Has a value even where no box is drawn. The calm style sets only the shape of its pill and
   * takes this colour from the ground.
   */
  boxColor: string
  /**
   * 0 means no outline. A style that sets only the width, such as 'classic' with 7, gets the dark
   * outline colour of the ground.
   */
  stroke: number
  strokeColor: string
  /** Blur of the shadow, which falls a quarter of that below. */
  shadow: number
  glow: number
  /** Degrees, of the whole block. */
  rotate: number
  /** Vertical centre of the block as a fraction of the height. */
  position: number
}

/**
 * Defaults for every field but the id and label. A change here reaches each style that doesn't set
 * the field itself: a new position moves all of them except 'cinema', which has its own 0.82.
 */
const calmGround = {
  font: SANS,
  weight: 700,
  size: 64,
  italic: false,
  uppercase: false,
  letterSpacing: 0,
  color: '#ffffff',
  keywordColor: '#c9bcff',
  accent: '#6d4cff',
  box: 'none',
  boxColor: 'rgba(17,17,24,.62)',
  stroke: 0,
  strokeColor: '#111118',
  shadow: 0,
  glow: 0,
  rotate: 0,
  position: 0.72,
} as const

/**
 * The look is spread last so that it wins over the ground: 'heavy' gets weight 900 and size 70 but
 * keeps the white colour. A key given as undefined would win too and erase the default.
 */
function style(id: string, look: Partial<TextStyle> & { label: string }): Readonly<TextStyle> {
  return Object.freeze({ id, ...calmGround, ...look })
}

/** In the order of the style grid. */
export const TEXT_STYLES: readonly Readonly<TextStyle>[] = Object.freeze([
  style('calm', { label: 'Ruhig', box: 'pill' }),
  style('classic', { label: 'Klassisch', keywordColor: '#ffe14d', stroke: 7, shadow: 6 }),
  style('outline', {
    label: 'Kontur',
    color: '#111118',
    keywordColor: '#6d4cff',
    stroke: 9,
    strokeColor: '#ffffff',
  }),
  style('soft', { label: 'Weicher Schatten', weight: 650, shadow: 22 }),
  style('box', { label: 'Box', box: 'line', boxColor: '#111118' }),
  style('light', {
    label: 'Helle Box',
    color: '#111118',
    keywordColor: '#6d4cff',
    box: 'line',
    boxColor: '#ffffff',
  }),
  style('bar', { label: 'Balken', keywordColor: '#ffe14d', box: 'bar', boxColor: '#6d4cff' }),
  style('marker', {
    label: 'Textmarker',
    color: '#111118',
    keywordColor: '#6d4cff',
    box: 'marker',
    boxColor: '#ffe873',
  }),
  style('heavy', { label: 'Fett', weight: 900, size: 70, shadow: 10 }),
  style('caps', { label: 'Versal', weight: 650, size: 54, uppercase: true, letterSpacing: 0.08, shadow: 12 }),
  style('editorial', {
    label: 'Editorial',
    font: SERIF,
    weight: 600,
    size: 66,
    keywordColor: '#ffe9b0',
    shadow: 14,
  }),
  style('quote', {
    label: 'Zitat',
    font: SERIF,
    weight: 500,
    size: 60,
    italic: true,
    box: 'pill',
    boxColor: 'rgba(17,17,24,.5)',
  }),
  style('hand', { label: 'Handschrift', font: HAND, size: 72, shadow: 12 }),
  style('felt', {
    label: 'Filzstift',
    font: MARKER,
    weight: 400,
    color: '#111118',
    keywordColor: '#e5484d',
    box: 'line',
    boxColor: '#ffffff',
  }),
  style('neon', { label: 'Neon', weight: 650, keywordColor: '#e2d9ff', accent: '#b9a6ff', glow: 26 }),
  style('sticker', {
    label: 'Sticker',
    font: ROUNDED,
    weight: 800,
    color: '#111118',
    keywordColor: '#6d4cff',
    box: 'sticker',
    boxColor: '#ffffff',
    rotate: -3,
  }),
  style('rounded', {
    label: 'Rund',
    font: ROUNDED,
    weight: 800,
    size: 66,
    keywordColor: '#9be7c4',
    stroke: 6,
  }),
  style('mono', {
    label: 'Mono',
    font: MONO,
    weight: 600,
    size: 52,
    keywordColor: '#9be7c4',
    box: 'line',
    boxColor: 'rgba(17,17,24,.78)',
  }),
  style('cinema', { label: 'Kino', weight: 500, size: 50, letterSpacing: 0.04, shadow: 10, position: 0.82 }),
  style('pop', { label: 'Pop', weight: 900, size: 72, color: '#ffe14d', keywordColor: '#ffffff', stroke: 8 }),
])

/**
 * Taken by place, not by id, so 'calm' must stay first in the list. The cast is not checked at run
 * time.
 */
const calm = TEXT_STYLES[0] as Readonly<TextStyle>

/**
 * Takes anything, since strict comparison with string ids lets no other type through; that is also
 * what makes the narrowing to string hold.
 */
export function isTextStyle(id: unknown): id is string {
  return TEXT_STYLES.some((known) => known.id === id)
}

/** Any other id gives the calm style. */
export function textStyle(id?: unknown): Readonly<TextStyle> {
  // The fallback covers a missing id as well, so callers always get a complete style. Use
  // isTextStyle to tell an unknown id from a real 'calm'.
  return TEXT_STYLES.find((known) => known.id === id) ?? calm
}

/** How a line of captions comes in. */
export const CAPTION_ANIMATIONS = deepFreeze([
  { id: 'none', label: 'Ohne' },
  { id: 'fade', label: 'Einblenden' },
  { id: 'rise', label: 'Aufsteigen' },
  { id: 'pop', label: 'Pop' },
  { id: 'bounce', label: 'Federn' },
  { id: 'blur', label: 'Unschärfe' },
  { id: 'slide', label: 'Schieben' },
] as const)

/**
 * A union of the ids above, which works only while the list keeps its `as const`; without it this
 * would widen to string.
 */
export type CaptionAnimation = (typeof CAPTION_ANIMATIONS)[number]['id']

/** Style, display mode and entrance, taken over in one click. */
export const TEXT_TEMPLATES = deepFreeze([
  { id: 'calm-line', label: 'Ruhig', style: 'calm', mode: 'line', animation: 'fade' },
  { id: 'classic-word', label: 'Klassisch', style: 'classic', mode: 'word', animation: 'pop' },
  { id: 'box-karaoke', label: 'Karaoke', style: 'box', mode: 'karaoke', animation: 'none' },
  { id: 'marker-line', label: 'Marker', style: 'marker', mode: 'karaoke', animation: 'fade' },
  { id: 'editorial', label: 'Editorial', style: 'editorial', mode: 'line', animation: 'rise' },
  { id: 'hand', label: 'Notiz', style: 'hand', mode: 'line', animation: 'blur' },
  { id: 'neon-word', label: 'Neon', style: 'neon', mode: 'word', animation: 'fade' },
  { id: 'sticker', label: 'Sticker', style: 'sticker', mode: 'line', animation: 'bounce' },
  { id: 'cinema', label: 'Kino', style: 'cinema', mode: 'line', animation: 'slide' },
  { id: 'pop-word', label: 'Pop', style: 'pop', mode: 'word', animation: 'bounce' },
  { id: 'light-karaoke', label: 'Hell', style: 'light', mode: 'karaoke', animation: 'rise' },
  { id: 'quote', label: 'Zitat', style: 'quote', mode: 'line', animation: 'fade' },
] as const)
