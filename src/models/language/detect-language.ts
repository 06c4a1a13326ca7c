import { HASHTAG } from '../core/hashtags.ts'
import { listOf, recordOf } from '../core/json.ts'
import { mainWords } from '../slide/slide-words.ts'
import {
  type ContentLanguage,
  contentLanguageFromName,
  normalizeContentLanguage,
} from './content-language.ts'

// Tells languages apart by their frequent words. Few pages need it, so it loads apart from the languages themselves.

// Frequent short words. A word may belong to several languages and then counts for each of them.
const stopwords: readonly (readonly [ContentLanguage, ReadonlySet<string>])[] = (
  [
    ['de', 'der die das und ist nicht mit ich du ein eine auf für dein deine zu wie auch'],
    ['en', 'the and is not with you your for this that are what how to of it'],
    ['fr', 'le la les et est pas avec vous votre pour une des du que qui ton tes'],
    ['es', 'el los las y es con tu tus para una del que por como más pero'],
    ['it', 'il lo gli e è non con tuo tua per una che della del come più'],
    ['pt', 'o os as e é não com você seu sua para uma que do da como mais'],
    ['nl', 'de het een en is niet met je jouw voor van dat wat hoe ook zijn'],
    ['pl', 'i w nie na jest się z do to jak że twój twoja dla czy ale'],
    ['tr', 've bir bu için ile değil çok daha gibi ne sen senin da de mi ama'],
    ['sv', 'och är inte med du din ditt för en ett att som det på av hur'],
    ['da', 'og er ikke med du din dit for en et at som det på af hvordan'],
    ['no', 'og er ikke med du din ditt for en et å som det på av hvordan'],
  ] as const
).map(([code, words]) => [code, new Set(words.split(' '))] as const)

// Frequent words of others that are as frequent here: a French menu full of "de" is not Dutch.
const sharedWords: Readonly<Partial<Record<ContentLanguage, string>>> = {
  de: 'des es tu per er da los nie z',
  en: 'do pour as die met come van per at non',
  fr: 'de en je tu ne y mais es as os il non dit met',
  es: 'de en la le les lo e o da mi come van',
  it: 'la le o da mi ne tu i sua de qui',
  pt: 'de na por tu tua das es for come',
  nl: 'die of er per wie pas dit af na',
  pl: 'o tu da wie mi ile je',
  tr: 'en o et',
  sv: 'i de der sen',
  da: 'i de der da to mit pas os',
  no: 'i de der da to la sen',
}

// Too close to each other to tell apart by a few words.
const scandinavian: readonly ContentLanguage[] = ['da', 'no', 'sv']

const isSameFamily = (a: ContentLanguage, b: ContentLanguage) =>
  a === b || (scandinavian.includes(a) && scandinavian.includes(b))

const KANA = /[\u3040-\u30ff]/gu
const JAPANESE = /[\u3040-\u30ff\u4e00-\u9fff]/gu
const HANGUL = /[\uac00-\ud7af]/gu
const MIN_LETTERS = 12
const MIN_WORDS = 8
const MIN_SCORE = 3

const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0
const countLetters = (text: string) => count(text, /\p{L}/gu)
const withoutHashtags = (text: string) => text.replace(HASHTAG, ' ')
/** Without the English "I", which would pass for a frequent Polish word. */
const wordsOf = (text: string) =>
  text
    .replace(/(?<!\p{L})I(?!\p{L})/gu, ' ')
    .toLowerCase()
    .match(/\p{L}+/gu) ?? []

interface LanguageScore {
  code: ContentLanguage
  score: number
}

/** Best first; equal scores keep the order of the word lists. */
function scoreLanguages(words: readonly string[]): [LanguageScore, LanguageScore, ...LanguageScore[]] {
  return stopwords
    .map(([code, list]) => ({ code, score: words.filter((word) => list.has(word)).length }))
    .sort((a, b) => b.score - a.score) as [LanguageScore, LanguageScore, ...LanguageScore[]]
}

export interface ContentLanguageCheck {
  /** False only for a text that is plainly written in another language. */
  ok: boolean
  detected: ContentLanguage | null
}

/** A cheap test that an AI answer is in the language asked for. */
export function contentLanguageCheck(value: unknown, target: unknown): ContentLanguageCheck {
  const given = Array.isArray(value)
    ? value.filter((part) => typeof part === 'string').join('\n')
    : String(value ?? '')
  const text = withoutHashtags(given.replace(/\[\[#[0-9a-f]{3,8}\|([^\]]*)\]\]/gi, '$1'))
  const expected = normalizeContentLanguage(target)
  const letters = countLetters(text)
  if (!expected || letters < MIN_LETTERS) return { ok: true, detected: null }

  if (expected === 'ja' || expected === 'ko') {
    const ok = count(text, expected === 'ja' ? JAPANESE : HANGUL) / letters >= 0.2
    return { ok, detected: ok ? expected : null }
  }

  const words = wordsOf(text)
  if (words.length < MIN_WORDS) return { ok: true, detected: null }
  const scores = scoreLanguages(words)
  const best = scores[0]
  if (best.score < MIN_SCORE || isSameFamily(best.code, expected)) {
    return { ok: true, detected: best.score >= MIN_SCORE ? best.code : null }
  }
  const own = scores.find(({ code }) => code === expected)?.score ?? 0
  return own * 2 < best.score ? { ok: false, detected: best.code } : { ok: true, detected: null }
}

/**
 * The language of slides that may have been translated since they were asked for. Whoever translates them begins with
 * the cover: names of places or quotes that follow one in the first language are no translation. Where the cover could
 * be in either, slides that still speak the first one teach the other, as a language school's do.
 */
export function writtenLanguage(
  slides: readonly { title?: unknown; body?: unknown; layers?: unknown }[],
  asked: ContentLanguage,
): ContentLanguage {
  const texts = slides.flatMap((slide) => Object.values(mainWords(slide, slides)))
  const { ok, detected } = contentLanguageCheck(texts, asked)
  if (ok || !detected) return asked
  const words = new Map(stopwords)
  const isOnlyIn = (one: ContentLanguage, other: ContentLanguage) => {
    const shared = sharedWords[other]?.split(' ') ?? []
    return (word: string) =>
      words.get(one)?.has(word) && !words.get(other)?.has(word) && !shared.includes(word)
  }
  const all = wordsOf(texts.join(' '))
  if (all.filter(isOnlyIn(detected, asked)).length < MIN_SCORE) return asked
  const cover = wordsOf(texts.slice(0, 2).join(' '))
  const telling = cover.some(isOnlyIn(detected, asked)) ? cover : all
  return telling.some(isOnlyIn(asked, detected)) ? asked : detected
}

/** A template in another language than its brand's, until its person has put other words in the place of it. */
export function isUntranslated({
  pendingTranslation,
  slides,
}: {
  pendingTranslation?: unknown
  slides: readonly object[]
}): boolean {
  const from = normalizeContentLanguage(recordOf(pendingTranslation).from) ?? 'en'
  return Boolean(pendingTranslation) && writtenLanguage(slides, from) === from
}

/** The language of a text, or nothing when the evidence is weak. Reads its first 6,000 characters. */
export function detectContentLanguage(value: unknown): ContentLanguage | null {
  const text = String(value ?? '').slice(0, 6000)
  const letters = countLetters(text)
  if (letters < MIN_LETTERS) return null
  if (count(text, KANA) / letters > 0.05) return 'ja'
  if (count(text, HANGUL) / letters > 0.2) return 'ko'
  const [best, second] = scoreLanguages(wordsOf(text))
  return best.score >= MIN_SCORE && best.score > second.score ? best.code : null
}

const ENGLISH_ENDING = /(?:ings?|ness|ship|able|ible|ities|ments?|ously|ful|less|ations?)\b/iu

/** A guess for texts of a few words, where being wrong does little harm. */
export function likeliestLanguage(text: string): ContentLanguage {
  const detected = detectContentLanguage(text)
  if (detected) return detected
  if (/[äöüß]/iu.test(text)) return 'de'
  const [best, second] = scoreLanguages(wordsOf(text.slice(0, 6000)))
  if (best.score > second.score) return best.code
  return ENGLISH_ENDING.test(text) ? 'en' : 'de'
}

export interface TemplateTexts {
  slides?: unknown
  caption?: unknown
}

/** The language of a captured post: what its analysed slides say, else its caption, else its slide texts. */
export function templateLanguage({ slides, caption }: TemplateTexts = {}): ContentLanguage | null {
  const contents = listOf(slides).map((slide) => recordOf(recordOf(slide).content))
  const votes = new Map<ContentLanguage, number>()
  for (const { sourceLanguage } of contents) {
    const code = contentLanguageFromName(sourceLanguage)
    if (code) votes.set(code, (votes.get(code) ?? 0) + 1)
  }
  const [winner] = [...votes].sort((a, b) => b[1] - a[1])
  return (
    winner?.[0] ??
    detectContentLanguage(withoutHashtags(String(caption ?? ''))) ??
    detectContentLanguage(contents.map(({ visibleText }) => visibleText ?? '').join(' '))
  )
}
