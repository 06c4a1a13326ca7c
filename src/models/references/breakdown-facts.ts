import { withBlanksBetweenWords } from '../core/text.ts'
import type { BreakdownFacts, BreakdownSlide } from './breakdown-taxonomy.ts'

const EMOJI = /\p{Extended_Pictographic}/u

export function hasEmoji(text: string): boolean {
  return EMOJI.test(text)
}

/** Words as people count them: "e-mails" and "don't" are one each. The similarity guard splits them. */
export function countSlideWords(text: string): number {
  const words = withBlanksBetweenWords(text.replace(/\p{Extended_Pictographic}/gu, ' '))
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
