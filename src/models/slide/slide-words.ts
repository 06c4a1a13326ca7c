import { recordsOf } from '../core/json.ts'
import { plainText } from './text-spans.ts'

interface WrittenSlide {
  readonly title?: unknown
  readonly body?: unknown
  readonly layers?: unknown
}

/** What its person has written on a slide beside title and body. */
export const addedTexts = ({ layers }: WrittenSlide): string[] =>
  recordsOf(layers).flatMap(({ type, visible, text }) =>
    type === 'text' && visible !== false ? plainText(text).trim() || [] : [],
  )

/** What a slide is about. Where its own two texts are empty, those that were added speak for it. */
export function mainWords(slide: WrittenSlide): { title: string; body: string } {
  const [title, body] = [slide.title, slide.body].map((text) => plainText(text).trim()) as [string, string]
  return { title, body: title || body ? body : addedTexts(slide).join('\n') }
}

/** What a picture shows. A new slide that says nothing yet gets one of what the slideshow is about. */
export const wordsToShow = (slide: WrittenSlide, slides: readonly WrittenSlide[]): object | undefined =>
  [slide, ...slides].map(mainWords).find(({ title, body }) => title || body)

/** What an AI reads of a slide. Some write with added texts alone. */
export const slideWords = (slide: WrittenSlide): { title: string; body: string } => ({
  title: plainText(slide.title),
  body: [plainText(slide.body), ...addedTexts(slide)].filter(Boolean).join('\n'),
})
