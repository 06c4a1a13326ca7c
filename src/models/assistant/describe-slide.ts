import { clipText } from '../core/clip-text.ts'
import type { JsonRecord } from '../core/json.ts'
import { inOwnLines, oneLine, textForm } from '../core/text.ts'
import type { Slide } from '../slide/slide-types.ts'
import { addedTexts, shownText } from '../slide/slide-words.ts'
import { SLIDE_TEXT_LENGTH } from '../slide/stored-slide.ts'

/** One line of at most `length` characters. */
export function clipLine(value: unknown, length: number): string {
  return clipText(oneLine(value), length)
}

/** A slide as the assistant reads it. */
export function describeSlide(slide: Slide, index: number): JsonRecord {
  const { image, layers } = slide
  const added = addedTexts(slide).map((text) => clipLine(text, 240))
  return {
    slide: index + 1,
    // All of it, in its lines: what is written anew from here takes its place.
    title: clipText(inOwnLines(shownText(slide, 'title')), 240),
    body: clipText(inOwnLines(shownText(slide, 'body')), SLIDE_TEXT_LENGTH.body),
    ...(added.length > 0 && { added }),
    image: image ? 'photo' : 'none',
    logo: layers.some(
      (layer) => layer.type === 'image' && 'purpose' in layer && layer.purpose === 'brand-logo',
    ),
  }
}

/** Whether a slide, or what it was, still says the same. */
export function isSameText(one: JsonRecord | undefined, other: JsonRecord | undefined): boolean {
  return one?.title === other?.title && one?.body === other?.body
}

/** How much the assistant is shown of long texts where there is much else. */
export const SHOWN_LETTERS = { body: 220, lateBody: 40, imageIdea: 100 }

/** Many models also name what stays, as they read it: in place of a long text, its beginning would be all that is left. */
export function isAsShown(named: unknown, text: unknown): boolean {
  const whole = textForm(text).trim()
  const beginning = textForm(named).trim().replace(/…$/, '')
  return Object.values(SHOWN_LETTERS).some(
    (length) => whole.length > length && beginning === whole.slice(0, length).trim(),
  )
}
