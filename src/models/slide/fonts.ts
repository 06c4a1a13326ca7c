/*
 * Holds the table of typefaces for slide text and looks entries up by stored id. Each entry ties
 * an id to a CSS family list, the weights on offer and the files that carry them. The table is
 * frozen and indexed by id once, when the module loads. `getFontInfo` reads that index and falls
 * back to the first entry, and `fontFamilyForId` builds on it. Callers share the frozen entries,
 * so a variation needs an object of its own.
 */
import type { FontStyleId } from './slide-types.ts'

/**
 * Each weight needs a file, found in `sources` under that weight or else in `source`; the entries
 * below set exactly one of the two.
 */
export interface FontOption {
  id: FontStyleId
  label: string
  /** For canvas and stylesheet: the family of our own files first, then fallbacks. */
  family: string
  /** Ascending. Two weights may share one file. */
  weights: readonly number[]
  /** Font file by weight. */
  sources?: Readonly<Record<number, string>>
  /** One file for every weight. */
  source?: string
  /**
   * Entries of one category don't all stand next to each other in the table, so grouping by it has
   * to collect them first.
   */
  category: string
}

/**
 * Shared by four entries that differ in their weights, so a changed fallback reaches all of them.
 */
const INTER = '"Inter", sans-serif'

/**
 * Fits only files named by family and weight: `files('inter', [400, 700])` gives
 * `/fonts/inter-400.ttf` and `/fonts/inter-700.ttf`. Entries that borrow another weight's file
 * spell their paths out, as `typewriter` does by drawing 700 with the 600 file.
 */
function files(name: string, weights: readonly number[]): Record<number, string> {
  return Object.fromEntries(weights.map((weight) => [weight, `/fonts/${name}-${weight}.ttf`]))
}

// Stored slides name these ids, and template analysis reports the first eight: never change an id or
// its meaning.
const FONTS: FontOption[] = [
  {
    id: 'classic',
    label: 'Klassisch',
    family: INTER,
    weights: [400, 700],
    sources: files('inter', [400, 700]),
    category: 'Sans Serif',
  },
  {
    id: 'bold',
    label: 'Fett',
    family: INTER,
    weights: [700, 900],
    sources: { 700: '/fonts/inter-700.ttf', 900: '/fonts/inter-700.ttf' },
    category: 'Sans Serif',
  },
  {
    id: 'serif',
    label: 'Serif',
    family: '"Libre Baskerville", Georgia, serif',
    weights: [400, 700],
    sources: files('libre-baskerville', [400, 700]),
    category: 'Serif',
  },
  {
    id: 'editorial',
    label: 'Cormorant Garamond',
    family: '"Cormorant Garamond", Georgia, serif',
    weights: [300],
    source: '/fonts/CormorantGaramond-Light.ttf',
    category: 'Editorial',
  },
  {
    id: 'typewriter',
    label: 'Schreibmaschine',
    family: '"IBM Plex Mono", monospace',
    weights: [400, 700],
    sources: { 400: '/fonts/ibm-plex-mono-400.ttf', 700: '/fonts/ibm-plex-mono-600.ttf' },
    category: 'Monospace',
  },
  {
    id: 'handwriting',
    label: 'Handschrift',
    family: '"Caveat", "Comic Sans MS", cursive',
    weights: [400, 600, 700],
    sources: files('caveat', [400, 600, 700]),
    category: 'Handschrift',
  },
  {
    id: 'script',
    label: 'Pinyon Script',
    family: '"Pinyon Script", cursive',
    weights: [400],
    source: '/fonts/PinyonScript-Regular.ttf',
    category: 'Handschrift',
  },
  {
    id: 'outline',
    label: 'Outline',
    family: '"Bungee", Impact, sans-serif',
    weights: [400],
    source: '/fonts/bungee-400.ttf',
    category: 'Display',
  },
  {
    id: 'social-outline',
    label: 'Social · Kontur',
    family: INTER,
    weights: [600, 700],
    sources: files('inter', [600, 700]),
    category: 'Sans Serif',
  },
  {
    id: 'inter',
    label: 'Inter',
    family: INTER,
    weights: [400, 500, 600, 700],
    sources: files('inter', [400, 500, 600, 700]),
    category: 'Sans Serif',
  },
  {
    id: 'space-grotesk',
    label: 'Space Grotesk',
    family: '"Space Grotesk", sans-serif',
    weights: [400, 500, 600, 700],
    sources: files('space-grotesk', [400, 500, 600, 700]),
    category: 'Geometrisch',
  },
  {
    id: 'manrope',
    label: 'Manrope',
    family: '"Manrope", sans-serif',
    weights: [400, 500, 600, 700, 800],
    sources: files('manrope', [400, 500, 600, 700, 800]),
    category: 'Sans Serif',
  },
  {
    id: 'oswald',
    label: 'Oswald',
    family: '"Oswald", sans-serif',
    weights: [400, 500, 600, 700],
    sources: files('oswald', [400, 500, 600, 700]),
    category: 'Kondensiert',
  },
  {
    id: 'playfair-display',
    label: 'Playfair Display',
    family: '"Playfair Display", Georgia, serif',
    weights: [400, 500, 600, 700],
    sources: files('playfair-display', [400, 500, 600, 700]),
    category: 'Editorial',
  },
  {
    id: 'libre-baskerville',
    label: 'Libre Baskerville',
    family: '"Libre Baskerville", Georgia, serif',
    weights: [400, 700],
    sources: files('libre-baskerville', [400, 700]),
    category: 'Lesetext',
  },
  {
    id: 'ibm-plex-mono',
    label: 'IBM Plex Mono',
    family: '"IBM Plex Mono", monospace',
    weights: [400, 500, 600],
    sources: files('ibm-plex-mono', [400, 500, 600]),
    category: 'Monospace',
  },
  {
    id: 'dm-serif-display',
    label: 'DM Serif Display',
    family: '"DM Serif Display", Georgia, serif',
    weights: [400],
    source: '/fonts/dm-serif-display-400.ttf',
    category: 'Display',
  },
  {
    id: 'caveat',
    label: 'Caveat',
    family: '"Caveat", cursive',
    weights: [400, 500, 600, 700],
    sources: files('caveat', [400, 500, 600, 700]),
    category: 'Handschrift',
  },
  {
    id: 'bungee',
    label: 'Bungee',
    family: '"Bungee", Impact, sans-serif',
    weights: [400],
    source: '/fonts/bungee-400.ttf',
    category: 'Display',
  },
  {
    id: 'tiktok-sans',
    label: 'TikTok Sans',
    family: '"TikTok Sans", "Inter", sans-serif',
    weights: [400, 700, 800],
    sources: files('tiktok-sans', [400, 700, 800]),
    category: 'Sans Serif',
  },
]

/** Every typeface that slide text may use, in the order of the font picker. */
export const FONT_OPTIONS: readonly Readonly<FontOption>[] = Object.freeze(
  FONTS.map((font) => Object.freeze(font)),
)

/**
 * Keys are typed `unknown` so that any stored value can be looked up without a cast. A `Map`
 * converts no keys and finds no inherited ones, so 7 or 'toString' simply misses. Ids must be
 * unique: of two equal ones, the later entry would win here.
 */
const BY_ID = new Map<unknown, Readonly<FontOption>>(FONT_OPTIONS.map((font) => [font.id, font]))

/** A font this build doesn't know is drawn as "classic"; what is stored stays. */
export function getFontInfo(id?: unknown): Readonly<FontOption> {
  // The fallback goes by position, so `classic` has to stay first in the table even if the
  // picker's order changes.
  return BY_ID.get(id) ?? FONT_OPTIONS[0]!
}

/**
 * Gives the whole CSS list with its quotes, ready for a font declaration; an unknown id yields
 * `"Inter", sans-serif`.
 */
export function fontFamilyForId(id?: unknown): string {
  return getFontInfo(id).family
}

/** A heading or text in one of these is drawn with an outline, as long as it has no look. */
export const isOutlinedFont = (id: unknown): boolean => id === 'outline' || id === 'social-outline'
