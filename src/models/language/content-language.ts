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
