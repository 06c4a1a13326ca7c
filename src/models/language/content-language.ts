import { HASHTAG } from '../core/hashtags.ts'
import { listOf, recordOf } from '../core/json.ts'

// The language that posts are written in. It is a setting of the brand and independent of the interface language.

export type ContentLanguage =
  'de' | 'en' | 'fr' | 'es' | 'it' | 'pt' | 'nl' | 'pl' | 'tr' | 'sv' | 'da' | 'no' | 'ja' | 'ko'

export const CONTENT_LANGUAGE_AUTO = 'auto'
export type ContentLanguageSetting = ContentLanguage | typeof CONTENT_LANGUAGE_AUTO

export interface ContentLanguageInfo {
  readonly code: ContentLanguage
  /** English, as AI prompts name it. */
  readonly promptName: string
  /** As pickers show it. */
  readonly nativeName: string
  /** Dates and numbers inside content follow it. */
  readonly locale: string
  readonly germanName: string
}

const language = (
  code: ContentLanguage,
  promptName: string,
  nativeName: string,
  locale: string,
  germanName: string,
): ContentLanguageInfo => Object.freeze({ code, promptName, nativeName, locale, germanName })

const ENGLISH = language('en', 'English', 'English', 'en-US', 'englisch')

export const CONTENT_LANGUAGES: readonly ContentLanguageInfo[] = Object.freeze([
  language('de', 'German', 'Deutsch', 'de-DE', 'deutsch'),
  ENGLISH,
  language('fr', 'French', 'Français', 'fr-FR', 'französisch'),
  language('es', 'Spanish', 'Español', 'es-ES', 'spanisch'),
  language('it', 'Italian', 'Italiano', 'it-IT', 'italienisch'),
  language('pt', 'Brazilian Portuguese', 'Português (Brasil)', 'pt-BR', 'portugiesisch'),
  language('nl', 'Dutch', 'Nederlands', 'nl-NL', 'niederländisch'),
  language('pl', 'Polish', 'Polski', 'pl-PL', 'polnisch'),
  language('tr', 'Turkish', 'Türkçe', 'tr-TR', 'türkisch'),
  language('sv', 'Swedish', 'Svenska', 'sv-SE', 'schwedisch'),
  language('da', 'Danish', 'Dansk', 'da-DK', 'dänisch'),
  language('no', 'Norwegian (Bokmål)', 'Norsk (bokmål)', 'nb-NO', 'norwegisch'),
  language('ja', 'Japanese', '日本語', 'ja-JP', 'japanisch'),
  language('ko', 'Korean', '한국어', 'ko-KR', 'koreanisch'),
])

export const CONTENT_LANGUAGE_CODES: readonly ContentLanguage[] = Object.freeze(
  CONTENT_LANGUAGES.map(({ code }) => code),
)

const rows = new Map<string, ContentLanguageInfo>(CONTENT_LANGUAGES.map((row) => [row.code, row]))

const aliases = new Map<string, ContentLanguage>([
  ['pt-br', 'pt'],
  ['pt_br', 'pt'],
  ['nb', 'no'],
  ['nn', 'no'],
  ['nb-no', 'no'],
  ['de-de', 'de'],
  ['en-us', 'en'],
  ['en-gb', 'en'],
  ['fr-fr', 'fr'],
  ['es-es', 'es'],
  ['it-it', 'it'],
  ['nl-nl', 'nl'],
  ['pl-pl', 'pl'],
  ['tr-tr', 'tr'],
  ['sv-se', 'sv'],
  ['da-dk', 'da'],
  ['ja-jp', 'ja'],
  ['ko-kr', 'ko'],
])

export function normalizeContentLanguage(value: unknown): ContentLanguage | null {
  if (typeof value !== 'string') return null
  const key = value.trim().toLowerCase()
  return rows.get(key)?.code ?? aliases.get(key) ?? null
}

export function isSupportedContentLanguage(value: unknown): boolean {
  return normalizeContentLanguage(value) !== null
}

export function normalizeContentLanguageSetting(value: unknown): ContentLanguageSetting {
  return normalizeContentLanguage(value) ?? CONTENT_LANGUAGE_AUTO
}

/** What "auto" means for an interface language. */
export function uiContentLanguage(uiLocale: unknown): 'de' | 'en' {
  return uiLocale === 'de' ? 'de' : 'en'
}

export interface ContentLanguageChoice {
  /** The language asked for in this run. */
  requested?: unknown
  /** The brand's setting. */
  setting?: unknown
  uiLocale?: unknown
}

/** The one rule for the language of anything that is generated. */
export function resolveContentLanguage({
  requested,
  setting,
  uiLocale,
}: ContentLanguageChoice = {}): ContentLanguage {
  return (
    normalizeContentLanguage(requested) ?? normalizeContentLanguage(setting) ?? uiContentLanguage(uiLocale)
  )
}

/** Turns the language field of brands saved before the setting existed into a setting. */
export function migrateContentLanguage(oldLanguage: unknown, uiLocale: unknown): ContentLanguageSetting {
  const code = normalizeContentLanguage(oldLanguage)
  return code === null || code === uiContentLanguage(uiLocale) ? CONTENT_LANGUAGE_AUTO : code
}

export interface BrandLanguageFields {
  contentLanguage?: unknown
  language?: unknown
}

export function brandContentLanguageSetting(
  brand: BrandLanguageFields | null | undefined,
  uiLocale: unknown,
): ContentLanguageSetting {
  if (!brand) return CONTENT_LANGUAGE_AUTO
  return Object.hasOwn(brand, 'contentLanguage')
    ? normalizeContentLanguageSetting(brand.contentLanguage)
    : migrateContentLanguage(brand.language, uiLocale)
}

/** The row of a language; the English one for any value that is no language. */
export function contentLanguageInfo(value: unknown): ContentLanguageInfo {
  return rows.get(normalizeContentLanguage(value) ?? 'en') ?? ENGLISH
}

/** A language's name in the interface's own language. */
export function shownLanguageName(code: unknown, uiLocale: string): string {
  const { germanName, promptName } = contentLanguageInfo(code)
  return uiLocale === 'de' ? germanName.replace(/^./, (letter) => letter.toUpperCase()) : promptName
}

export function contentLanguageName(value: unknown): string {
  return contentLanguageInfo(value).promptName
}

export function contentLanguageNativeName(value: unknown): string {
  return contentLanguageInfo(value).nativeName
}

export function contentLanguageLocale(value: unknown): string {
  return contentLanguageInfo(value).locale
}

const spellingNotes: Partial<Record<ContentLanguage, string>> = {
  pt: ' Use Brazilian Portuguese spelling and wording.',
  no: ' Use Bokmål.',
}

/** The sentence that tells an AI model which language to write in. */
export function contentLanguageInstruction(value: unknown): string {
  const { code, promptName, locale } = contentLanguageInfo(value)
  return `Write in ${promptName} (${code}). Every user-visible text field, caption and hashtag must be in ${promptName}; keep JSON keys and enum values in English. Write dates and numbers the ${locale} way.${spellingNotes[code] ?? ''}`
}

export function contentHashtagInstruction(value: unknown): string {
  const name = contentLanguageName(value)
  return `Hashtags must be ones ${name}-speaking audiences actually search for, written in ${name} where a natural ${name} tag exists; widely used English tags are fine when the niche uses them.`
}

export function formatContentNumber(
  value: unknown,
  code: unknown,
  options?: Intl.NumberFormatOptions,
): string {
  const number = Number(value)
  return Number.isFinite(number)
    ? new Intl.NumberFormat(contentLanguageLocale(code), options).format(number)
    : ''
}

export function formatContentDate(
  value: Date | string | number,
  code: unknown,
  options: Intl.DateTimeFormatOptions = { day: 'numeric', month: 'long', year: 'numeric' },
): string {
  const date = value instanceof Date ? value : new Date(value)
  return Number.isNaN(date.getTime())
    ? ''
    : new Intl.DateTimeFormat(contentLanguageLocale(code), options).format(date)
}

/** Turns a language name in English, German or the language itself, or a phrase that holds one, into its code. */
export function contentLanguageFromName(value: unknown): ContentLanguage | null {
  const text = String(value ?? '')
    .trim()
    .toLowerCase()
  if (!text) return null
  const code = normalizeContentLanguage(text)
  if (code) return code
  const named = CONTENT_LANGUAGES.find(({ promptName, nativeName, germanName }) => {
    const names = [promptName.toLowerCase(), nativeName.toLowerCase()]
    return (
      names.some((name) => text.includes(name) || (text.length >= 4 && name.includes(text))) ||
      text.includes(germanName)
    )
  })
  return named?.code ?? null
}

// Frequent short words. A word may belong to several languages and then counts for each of them.
export const stopwords: readonly (readonly [ContentLanguage, ReadonlySet<string>])[] = (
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

// Too close to each other to tell apart by a few words.
const scandinavian: readonly ContentLanguage[] = ['da', 'no', 'sv']

const isSameFamily = (a: ContentLanguage, b: ContentLanguage) =>
  a === b || (scandinavian.includes(a) && scandinavian.includes(b))

const KANA = /[\u3040-\u30ff]/gu
const JAPANESE = /[\u3040-\u30ff\u4e00-\u9fff]/gu
const HANGUL = /[\uac00-\ud7af]/gu
const MIN_LETTERS = 12
const MIN_WORDS = 8
export const MIN_SCORE = 3

const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0
const countLetters = (text: string) => count(text, /\p{L}/gu)
const withoutHashtags = (text: string) => text.replace(HASHTAG, ' ')
/** Without the English "I", which would pass for a frequent Polish word. */
export const wordsOf = (text: string) =>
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
