import { ENGLISH_CATALOG } from '../../../src/locales/catalog-order.ts'
import { singular } from '../../../src/locales/sections/v25-w-singular.ts'
import { FONT_OPTIONS } from '../../../src/models/slide/fonts.ts'
import type { OwnContent } from './own-content.ts'

const said = [
  ...Object.entries(ENGLISH_CATALOG),
  ...Object.values(singular).map(({ de, en }) => [de, en] as const),
]
const translated = said.filter(([german, english]) => german !== english)
const german = new Set(translated.map(([text]) => text))
const english = new Set(translated.map(([, text]) => text))
// "Start" is a German text here and an English one there.
const onlyGerman = new Set([...german].filter((text) => !english.has(text)))
const onlyEnglish = new Set([...english].filter((text) => !german.has(text) && !(text in ENGLISH_CATALOG)))

/** Any of the words, at the beginning of a sentence too, but not in capitals: MIT is no German "mit". */
const anyOf = (words: string): RegExp =>
  new RegExp(
    `\\b(${words.replace(/(\w)(\w*)/g, (_, first, rest) => `[${first.toUpperCase()}${first}]${rest}`)})\\b`,
  )
const germanWords = anyOf(
  'und|der|das|nicht|mit|eine|einen|ist|wird|werden|oder|auf|bitte|dein|deine|deinen|noch|kein|keine|wurde|zum|zur|vom|als|bei',
)
const englishWords = anyOf('the|and|your|with|this|for|are|you|not|when|to|from|has|have|can|will|of')
/** Names keep their umlauts in an English sentence, and so do streets. */
const isGerman = (text: string): boolean =>
  germanWords.test(text) || (/[äöüß](?!e \d)/i.test(text) && !englishWords.test(text))

/** Texts with something put into them, as the page shows them. */
const sentences = (texts: readonly string[]): RegExp[] =>
  texts.flatMap((text) => {
    const parts = text.split(/\{\w+\}/)
    if (parts.length < 2 || parts.join('').trim().length < 4) return []
    return new RegExp(`^${parts.map((part) => part.replace(/[^\w\s]/g, '\\$&')).join('(.+?)')}$`)
  })
const filled = {
  de: sentences(said.map(([german]) => german)),
  en: sentences(said.map(([, english]) => english)),
}
/** Whether the interface says this in that language, whatever is put into it. */
export const isSaidIn = (locale: 'en' | 'de', text: string): boolean =>
  (locale === 'en' ? english : german).has(text) || filled[locale].some((sentence) => sentence.test(text))

/** Languages are called as they call themselves, and some fonts have one name everywhere. */
const names = new Set([
  'Deutsch',
  'English',
  ...FONT_OPTIONS.map(({ label }) => label).filter((label) => !(label in ENGLISH_CATALOG)),
])

/** What only a program would say: empty values, open placeholders, keys and ids. */
const rawWords =
  /\bundefined\b|\bNaN\b|\[object|\bnull\b|\{\w+\}|\$\{|%[sd]\b|Infinity|Invalid Date|\bE(?:ACCES|CONN[A-Z]+|EXIST|HOST[A-Z]+|NET[A-Z]+|NO(?:ENT|SPC|T[A-Z]+)|PERM|PIPE|TIMEDOUT)\b|[0-9a-f]{8}-[0-9a-f]{4}-|\b(?!xxxx)[a-z]+(?:-[a-z]+){3,}\b|\b\w+_\w+_\w+\b|https?:\/\/127(?!\S*callback)|TypeError|SyntaxError|\bHTTP \d/

/** Technical details name an id by itself, for whoever asks for help with it. */
const idAlone = /(?:^| · )[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/

export interface TextFault {
  kind: 'raw' | 'language'
  text: string
}

/** Texts of the interface that no person should read; what people wrote themselves is theirs. */
export function textFaults(texts: readonly string[], locale: 'en' | 'de', own: OwnContent): TextFault[] {
  /** A sentence in the right language, around words of others. */
  const isFilled = (text: string): boolean =>
    filled[locale].some((sentence) => {
      const [, ...parts] = sentence.exec(text) ?? []
      return parts.length > 0 && textFaults(parts, locale, own).length === 0
    })
  /** A film's captions run from one text of a slide into the next. */
  const isJoined = (text: string): boolean => {
    const words = text.replace(/[.?!]$/, '').split(' ')
    const isHeld = (from: number, to: number) => to - from > 1 && own.holds(words.slice(from, to).join(' '))
    return words.some((_, index) => isHeld(0, index) && isHeld(index, words.length))
  }
  return texts.flatMap((whole) => {
    const text = own.without(whole)
    // A caption made of several titles may end within one.
    const rest = text
      .replaceAll('«»', '')
      .replace(/^[\s.:·]+/, '')
      .trim()
    // A hook puts several of a slide's texts into one.
    const isOwn = rest.length > 12 && rest.split(/[.?!]\s*/).every((part) => own.holds(part))
    if (own.holds(whole) || own.holds(text) || isOwn || isJoined(whole)) return []
    const faults: TextFault[] = []
    if (rawWords.test(text.replace(idAlone, ''))) faults.push({ kind: 'raw', text: whole })
    const isForeign =
      locale === 'en'
        ? onlyGerman.has(text) || isGerman(text)
        : onlyEnglish.has(text) || (!(text in ENGLISH_CATALOG) && englishWords.test(text) && !isGerman(text))
    if (isForeign && !names.has(text) && !isFilled(whole)) faults.push({ kind: 'language', text: whole })
    return faults
  })
}
