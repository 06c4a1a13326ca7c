import type { MeasureContext } from './text-measure.ts'

/** Widths of kinds of letters in em, as the interface's own font has them. */
const LETTERS: readonly [RegExp, number][] = [
  [/\s/, 0.26],
  [/[ijlI.,:;!|'’‘„“”"()[\]-]/, 0.3],
  [/[frt]/, 0.38],
  [/[mwMW%—…]/, 0.88],
  [/[A-ZÄÖÜ]/, 0.69],
  [/\p{Extended_Pictographic}/u, 1.3],
]
const OTHER_LETTER = 0.585

/** East Asian letters are square in every font, as the system's own font draws them. */
const SQUARE_LETTER = /[\p{Script=Han}\p{Script=Hangul}\u3000-\u30ff\uff00-\uffef]/u

/** What joins or tints emoji (families, skin tones) and takes no room of its own. */
const JOINED_TO_EMOJI = /\u200d\p{Extended_Pictographic}|[\ufe0f\u{1f3fb}-\u{1f3ff}]/gu

/** How much wider or narrower the other slide fonts are. */
const FONTS: readonly [RegExp, number][] = [
  [/Libre Baskerville/, 1.08],
  [/Cormorant/, 0.82],
  [/IBM Plex Mono/, 1.24],
  [/Caveat/, 0.74],
  [/Pinyon/, 0.78],
  [/Bungee/, 1.27],
  [/Oswald/, 0.8],
  [/Playfair/, 0.96],
  [/DM Serif/, 0.92],
]

/** Letters vary by a few percent around these widths; a text that needs more room would be made smaller. */
const RESERVE = 1.05

const widthOf = (table: readonly [RegExp, number][], text: string, fallback: number) =>
  table.find(([kind]) => kind.test(text))?.[1] ?? fallback

/**
 * Measures without any font, closely enough to hug a text and to balance its lines, and alike in the
 * interface and in the service.
 */
export function sizingContext(): MeasureContext {
  return {
    font: '',
    letterSpacing: '0px',
    measureText(text) {
      const size = Number.parseFloat(/([\d.]+)px/.exec(this.font)?.[1] ?? '16')
      const spacing = Number.parseFloat(this.letterSpacing ?? '') || 0
      const font = widthOf(FONTS, this.font, 1)
      const letterWidth = (letter: string) =>
        SQUARE_LETTER.test(letter) ? 1 : widthOf(LETTERS, letter, OTHER_LETTER) * font
      const em = [...text.replace(JOINED_TO_EMOJI, '')].reduce((sum, letter) => sum + letterWidth(letter), 0)
      return { width: em * size * RESERVE + text.length * spacing }
    },
  }
}
