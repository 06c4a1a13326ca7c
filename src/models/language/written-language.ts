import {
  type ContentLanguage,
  contentLanguageCheck,
  MIN_SCORE,
  stopwords,
  wordsOf,
} from './content-language.ts'

// Frequent words of others that are as frequent here: a French menu full of "de" is not Dutch.
const sharedWords: Readonly<Partial<Record<ContentLanguage, string>>> = {
  de: 'des es tu per',
  en: 'do pour as die met come van per',
  fr: 'de en je tu ne y mais es as os',
  es: 'de en la le les lo e o da mi come',
  it: 'la le o da mi ne tu i sua de',
  pt: 'de na por tu tua das es',
  nl: 'die of er per',
  pl: 'o tu da',
  tr: 'en o et',
  sv: 'i de der',
  da: 'i de der da',
  no: 'i de der da',
}

/**
 * The language of slides that may have been translated since they were asked for. Whoever translates them begins with
 * the cover: names of places or quotes that follow one in the first language are no translation. Where the cover could
 * be in either, slides that still speak the first one teach the other, as a language school's do.
 */
export function writtenLanguage(
  slides: readonly { title?: unknown; body?: unknown }[],
  asked: ContentLanguage,
): ContentLanguage {
  const texts = slides.flatMap(({ title, body }) => [title, body])
  const { ok, detected } = contentLanguageCheck(texts, asked)
  if (ok || !detected) return asked
  const words = new Map(stopwords)
  const shared = sharedWords[asked]?.split(' ') ?? []
  const isOnlyIn = (one: ContentLanguage, other: ContentLanguage) => (word: string) =>
    words.get(one)?.has(word) && !words.get(other)?.has(word) && !shared.includes(word)
  const all = wordsOf(texts.join(' '))
  if (all.filter(isOnlyIn(detected, asked)).length < MIN_SCORE) return asked
  const cover = wordsOf(texts.slice(0, 2).join(' '))
  const telling = cover.some(isOnlyIn(detected, asked)) ? cover : all
  return telling.some(isOnlyIn(asked, detected)) ? asked : detected
}
