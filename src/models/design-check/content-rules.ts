/*
 * Looks for three faults in what a slide says: a placeholder left in a text, too many words, and
 * nothing to see at all. The checks take the same SlideUnderCheck and give an empty list where
 * their rule is kept. The word check also weighs words inside the picture and picks the text to
 * shorten.
 */
import { clipText } from '../core/clip-text.ts'
import { isFiniteNumber } from '../core/numbers.ts'
import { normalizeClientLayers } from '../slide/layers.ts'
import { countWords, READABLE_SLIDE_WORDS, remadeSlideWords } from '../slide/text-budget.ts'
import { plainText } from '../slide/text-spans.ts'
import { editText, type LintIssue, makeIssue, type SlideUnderCheck } from './issues.ts'
import { splitBodyInTwo } from './repairs.ts'
import type { BaseTextItem, CheckedSlide } from './text-items.ts'

export const LINT_MAX_WORDS = READABLE_SLIDE_WORDS

const WHOLE_PLACEHOLDERS =
  /^(?:neue textebene|new text layer|überschrift eingeben|text here|platzhalter|placeholder|todo|tbd|enter (?:a )?heading|text hier(?: eingeben)?|your text(?: here)?|dein text(?: hier)?|lorem ipsum.*)$/is

const PLACEHOLDERS = [
  /\[[^\]\n]{1,40}\]/,
  /\{{1,2} *[\w äöüÄÖÜß-]{1,40} *\}{1,2}/,
  /\$\{[^}\n]{0,40}\}/,
  /\blorem ipsum\b/i,
  /\bX{3,}\b/,
  /\b(?:TODO|TBD|FIXME)\b/,
]

/** The text that somebody forgot to replace. */
export function findPlaceholder(text: unknown): string | null {
  // Colour markup goes first, or the square brackets of "[[#ff0000|Rot]]" would count as a
  // placeholder.
  const visible = plainText(text).trim()
  if (WHOLE_PLACEHOLDERS.test(visible)) return clipText(visible, 40)
  for (const pattern of PLACEHOLDERS) {
    const match = pattern.exec(visible)
    if (match) return clipText(match[0], 40)
  }
  return null
}

export function placeholderIssues(check: SlideUnderCheck): LintIssue[] {
  return check.items.flatMap((item) => {
    const text = findPlaceholder(item.text)
    return text ? [makeIssue(check, 'placeholder', item, { values: { text }, fix: editText(item.id) })] : []
  })
}

/** A faithful remake may be as long as the slide it remakes. */
function wordLimit({ sourceWords }: CheckedSlide): number {
  // A missing, zero or fractional count falls back to the normal limit, and a short source never
  // lowers it.
  const isCount = Number.isInteger(sourceWords) && sourceWords! > 0
  return isCount ? Math.max(LINT_MAX_WORDS, remadeSlideWords(sourceWords!)) : LINT_MAX_WORDS
}

export function wordIssues(check: SlideUnderCheck): LintIssue[] {
  const { items, image, slide, options } = check
  // An own key is required, so an image name can't pick up something inherited from
  // Object.prototype.
  const baked = image && options.imageWords && Object.hasOwn(options.imageWords, image)
  const imageWords = baked ? options.imageWords![image] : 0
  const count =
    items.reduce((sum, item) => sum + countWords(item.text), 0) +
    (isFiniteNumber(imageWords) ? imageWords : 0)
  if (count <= wordLimit(slide)) return []
  // Only title and body compete, and the earlier one wins a tie. With layers alone this stays
  // null, and so does the fix.
  const longest = items
    .filter((item) => item.base)
    .reduce<BaseTextItem | null>(
      (best, item) => (best && countWords(best.text) >= countWords(item.text) ? best : item),
      null,
    )
  return [
    makeIssue(check, 'too-many-words', null, {
      values: { count },
      hint: 'Eine Aussage pro Slide liest sich schneller.',
      fix: longest && { label: 'Mit KI kürzen', ai: 'shorter', target: longest.kind },
      alternatives: splitBodyInTwo(slide.body) ? [{ label: 'Auf 2 Slides aufteilen', split: true }] : [],
    }),
  ]
}

export function emptySlideIssues(check: SlideUnderCheck): LintIssue[] {
  const { items, slide } = check
  // A layer that is switched off or fully transparent doesn't save a slide from being empty.
  const showsLayer = normalizeClientLayers(slide.layers).some((layer) => layer.visible && layer.opacity > 0)
  if (items.length > 0 || slide.image || showsLayer) return []
  return [makeIssue(check, 'empty-slide', null, { fix: editText('title') })]
}
