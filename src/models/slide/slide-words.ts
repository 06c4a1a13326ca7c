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

/** What an AI reads of a slide. Some write with added texts alone. */
export const slideWords = (slide: WrittenSlide): { title: string; body: string } => ({
  title: plainText(slide.title),
  body: [plainText(slide.body), ...addedTexts(slide)].filter(Boolean).join('\n'),
})
