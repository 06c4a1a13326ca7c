import { type JsonRecord, listOf, recordOf, recordsOf } from '../core/json.ts'
import { textForm } from '../core/text.ts'
import { storedSlideText } from '../slide/stored-slide.ts'
import { budgetSlideText, type TextBudget } from '../slide/text-budget.ts'
import type { SlideCopy } from './remix-details.ts'

// Wishes can move slides and put new ones between them. So the place of a slide and the place of its words in a
// text variant are two numbers, and both begin at 0.

function preparedSlides(job: JsonRecord): JsonRecord[] {
  return recordsOf(recordOf(job.preparation).slides)
}

/** Which text of a variant a slide shows; null for a slide with words of its own. */
export function textIndexAt(job: JsonRecord, position: number): number | null {
  const { textIndex } = preparedSlides(job)[position] ?? {}
  if (textIndex === undefined) return position
  return Number.isInteger(textIndex) ? Number(textIndex) : null
}

/** The slide that shows a text of the variants. */
export function positionOfText(job: JsonRecord, textIndex: number): number {
  const position = preparedSlides(job).findIndex((slide) => slide.textIndex === textIndex)
  return position < 0 ? textIndex : position
}

/**
 * The words that a variant gives to every slide, as a draft stores them: cut to what can be read, the first slide
 * as a hook. Null where a slide keeps its own.
 */
export function deckTexts(job: JsonRecord, variant: unknown): (SlideCopy | null)[] {
  const texts = listOf(recordOf(variant).slides)
  const budgets = listOf(recordOf(job.remixRequest).textBudgets)
  return Array.from({ length: preparedSlides(job).length || texts.length }, (_, position) => {
    const index = textIndexAt(job, position)
    const text = index === null ? undefined : texts[index]
    if (index === null || text === undefined) return null
    const { title, body } = budgetSlideText(recordOf(text), {
      hook: position === 0,
      language: textForm(job.language),
      // Written by the request for these texts.
      base: budgets[index] as TextBudget | undefined,
    })
    return { title: storedSlideText(title, 'title'), body: storedSlideText(body, 'body') }
  })
}

/** Whether nobody has changed a word since the draft took its texts from this variant. */
export function showsVariant(
  slides: readonly { title?: unknown; body?: unknown }[],
  job: JsonRecord,
  variant: unknown,
): boolean {
  const texts = deckTexts(job, variant)
  return (
    texts.length === slides.length &&
    texts.every((text, position) => {
      if (!text) return true
      const { title, body } = slides[position] ?? {}
      return textForm(title) === text.title && textForm(body) === text.body
    })
  )
}

/** The slides with the words of a variant. Those with words of their own keep them. */
export function withVariant<Slide extends object>(
  slides: readonly Slide[],
  job: JsonRecord,
  variant: unknown,
): Slide[] {
  const texts = deckTexts(job, variant)
  return slides.map((slide, position) => ({ ...slide, ...texts[position] }))
}
