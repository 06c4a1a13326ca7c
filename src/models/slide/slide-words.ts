import { recordsOf } from '../core/json.ts'
import { isNotesHeader } from './notes-header.ts'
import type { TextLayer } from './slide-types.ts'
import { isTextRoleVisible } from './text-frames.ts'
import { plainText } from './text-spans.ts'

interface WrittenSlide {
  readonly title?: unknown
  readonly body?: unknown
  readonly layers?: unknown
  readonly design?: unknown
}

interface SlideWords {
  title: string
  body: string
}

/** Whether a layer is a text that can be read. One that is hidden or faded out says nothing. */
export const isShownText = (layer: object): layer is TextLayer => {
  const { type, visible, opacity, text } = layer as Partial<TextLayer>
  return type === 'text' && visible !== false && opacity !== 0 && plainText(text).trim() !== ''
}

/** What a new text says until something is typed. */
export const NEW_TEXT = 'Neue Textebene'

/** Also when it was added in the other language. */
export const isNewText = (text: string): boolean => [NEW_TEXT, 'New text layer'].includes(text)

/** What its person has written on a slide beside title and body. */
export const addedTexts = ({ layers }: WrittenSlide): string[] =>
  recordsOf(layers)
    .filter(isShownText)
    .filter((layer) => !isNotesHeader(layer))
    .map(({ text }) => plainText(text).trim())
    .filter((text) => !isNewText(text))

const HANDLE_OR_ADDRESS = /(?<!\S)(?:@\S+|(?:https?:\/\/)?(?:[\p{L}\p{N}-]+\.)+\p{L}{2,}(?:\/\S*)?)(?!\S)/gu

/** Of the texts on one slide, those that say something: neither a handle, nor a name or footer, which stands on several slides. */
export const sentencesOf = (texts: readonly string[], onEach: readonly (readonly string[])[]): string[] =>
  texts.filter(
    (text) =>
      /[\p{L}\p{N}]/u.test(plainText(text).replace(HANDLE_OR_ADDRESS, '')) &&
      onEach.filter((others) => others.includes(text)).length < 2,
  )

/** A title or body as far as it can be read. */
export const shownText = (slide: WrittenSlide, role: 'title' | 'body') =>
  isTextRoleVisible(slide, role) ? plainText(slide[role]).trim() : ''

/** What a slide is about, among its slideshow. Where its own two texts are empty, those that were added speak for it. */
export function mainWords(slide: WrittenSlide, slides: readonly WrittenSlide[] = [slide]): SlideWords {
  const [title, body] = [shownText(slide, 'title'), shownText(slide, 'body')]
  if (title || body) return { title, body }
  // Copies, and slides that repeat a sentence, count once: a name stands on slides that say different things.
  const different = new Map(slides.map((each) => [JSON.stringify(slideWords(each)), addedTexts(each)]))
  const [first = '', ...others] = sentencesOf(addedTexts(slide), [...different.values()])
  return { title: first, body: others.join('\n') }
}

/** What is read first on it, to name it by. */
export function firstWords(slide: WrittenSlide, slides?: readonly WrittenSlide[]): string {
  const { title, body } = mainWords(slide, slides)
  return title || body
}

/** What a picture shows. A slide that says nothing gets one of what the slideshow is about. */
export const wordsToShow = (slide: WrittenSlide, slides: readonly WrittenSlide[]): object | undefined =>
  [slide, ...slides].map((each) => mainWords(each, slides)).find(({ title, body }) => title || body)

/** All that an AI reads of a slide. Some write with added texts alone. */
export const slideWords = (slide: WrittenSlide): SlideWords => ({
  title: shownText(slide, 'title'),
  body: [shownText(slide, 'body'), ...addedTexts(slide)].filter(Boolean).join('\n'),
})
