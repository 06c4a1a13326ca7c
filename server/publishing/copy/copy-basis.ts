import { roundTo } from '../../../src/models/core/numbers.ts'
import { sharedWords } from '../../../src/models/core/shared-words.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import { normalizeContentLanguage } from '../../../src/models/language/content-language.ts'
import { slideWords } from '../../../src/models/slide/slide-words.ts'
import { plainText } from '../../../src/models/slide/text-spans.ts'

/** What a post's copy is about. */
export interface CopyBasis {
  topic: string
  hook: string
  slides: string[]
  language: string
  brand: string
}

const TEXT_CHANGE_THRESHOLD = 0.3
const HOOK_SIMILARITY_MIN = 0.75
const TOPIC_SIMILARITY_MIN = 0.6

function normalizeSubstance(value: unknown): string {
  return plainText(value)
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
}

export function publishCopyBasis(
  draft: Pick<Draft, 'title' | 'brand' | 'slides' | 'language'>,
  { language }: { language?: string } = {},
): CopyBasis {
  const slides = draft.slides.map((slide) =>
    Object.values(slideWords(slide)).map(normalizeSubstance).filter(Boolean).join(' '),
  )
  return {
    topic: normalizeSubstance(draft.title),
    hook: slides[0] ?? '',
    slides,
    language: normalizeContentLanguage(language || draft.language) ?? '',
    brand: normalizeSubstance(draft.brand),
  }
}

export interface ChangeVerdict {
  substantial: boolean
  reasons: ('unknown' | 'language' | 'brand' | 'topic' | 'hook' | 'text')[]
  textChange: number
}

/** Whether a draft says something else now, so that its copy no longer fits. */
export function substantialChange(
  previous: CopyBasis | null | undefined,
  next: CopyBasis | null | undefined,
): ChangeVerdict {
  if (!previous || !next) return { substantial: true, reasons: ['unknown'], textChange: 1 }
  const reasons: ChangeVerdict['reasons'] = []
  if (previous.language && next.language && previous.language !== next.language) reasons.push('language')
  if (previous.brand !== next.brand) reasons.push('brand')
  if (sharedWords(previous.topic, next.topic) < TOPIC_SIMILARITY_MIN) reasons.push('topic')
  if (sharedWords(previous.hook, next.hook) < HOOK_SIMILARITY_MIN) reasons.push('hook')
  const change = 1 - sharedWords(previous.slides.join(' '), next.slides.join(' '))
  // Three of ten words are a tenth more than 0.3 in binary.
  if (roundTo(change, 9) >= TEXT_CHANGE_THRESHOLD) reasons.push('text')
  return { substantial: reasons.length > 0, reasons, textChange: roundTo(change, 3) }
}

/** Words, and figures as they are read: "4,20" is one. */
const termsOf = (texts: readonly string[]) =>
  new Set(texts.join('\n').match(/\p{N}+(?: \p{N}+)*(?!\S)|\S+/gu))

/** A misspelt word and the right one differ in a letter or two at one place. */
function isCorrected(word: string, by: string): boolean {
  const [shorter, longer] = word.length < by.length ? [word, by] : [by, word]
  let start = 0
  while (start < shorter.length && shorter[start] === longer[start]) start++
  let end = 0
  while (end < shorter.length - start && shorter.at(-1 - end) === longer.at(-1 - end)) end++
  return shorter.length >= 4 && longer.length - start - end <= 2
}

/** Whether a word is a day or a month, also as in "montags". */
function namesDate(word: string, language: string): boolean {
  const format = new Intl.DateTimeFormat(language || 'en', {
    weekday: 'long',
    month: 'long',
    timeZone: 'UTC',
  })
  // Every 31 days it is another month, and within a year each day of the week.
  const days = Array.from({ length: 12 }, (_, month) => Date.UTC(2026, 0, 1 + 31 * month))
  const stem = (text: string) => normalizeSubstance(text).replace(/s$/, '')
  return days.some((day) =>
    format
      .formatToParts(day)
      .some(({ type, value }) => (type === 'weekday' || type === 'month') && stem(value) === stem(word)),
  )
}

/**
 * Whether texts still name what the slides have corrected or left out since, such as an old price, day or misspelt name.
 * Texts that were put together from the slides quote them word by word; others share other words with them by chance.
 */
export function quotesOldSlides(
  texts: readonly unknown[],
  previous: CopyBasis,
  next: CopyBasis,
  { areSlides }: { areSlides: boolean },
): boolean {
  const present = termsOf(next.slides)
  const quoted = termsOf(texts.map(normalizeSubstance))
  const before = termsOf(previous.slides)
  const added = [...present].filter((term) => !before.has(term))
  return [...before].some(
    (term) =>
      !present.has(term) &&
      quoted.has(term) &&
      (areSlides ||
        /^\p{N}/u.test(term) ||
        namesDate(term, next.language) ||
        added.some((word) => isCorrected(term, word))),
  )
}
