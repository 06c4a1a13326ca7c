import type { BreakdownFacts, BreakdownSlide } from './breakdown-taxonomy.ts'

const EMOJI = /\p{Extended_Pictographic}/u

export function hasEmoji(text: string): boolean {
  return EMOJI.test(text)
}

/** Without blanks between words, two signs of Chinese or Japanese say as much as a word, and five of Thai. */
const SPACELESS = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}ー]{1,2}|\p{Script=Thai}{1,5}/gu

/** Words as people count them: "e-mails" and "don't" are one each. The similarity guard splits them. */
export function countSlideWords(text: string): number {
  const words = text.replace(/\p{Extended_Pictographic}/gu, ' ').replace(SPACELESS, '$& ')
  return words.match(/[\p{L}\p{N}][\p{L}\p{M}\p{N}'’-]*/gu)?.length ?? 0
}

export function breakdownFacts(slides: readonly BreakdownSlide[]): BreakdownFacts {
  const wordsPerSlide = slides.map(({ words }) => words)
  const total = wordsPerSlide.reduce((sum, words) => sum + words, 0)
  const numberOf = (isIt: (slide: BreakdownSlide) => boolean) => slides.findIndex(isIt) + 1 || null
  return {
    slideCount: slides.length,
    wordsPerSlide,
    averageWords: slides.length > 0 ? Math.round(total / slides.length) : 0,
    maxWords: Math.max(0, ...wordsPerSlide),
    productSlide: numberOf(({ mentionsProduct }) => mentionsProduct),
    ctaSlide: numberOf(({ role }) => role === 'cta'),
    usesEmoji: slides.some(({ text }) => hasEmoji(text)),
  }
}
