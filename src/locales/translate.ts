import { type EnglishPack, textCode } from './english-pack.ts'
import { singular } from './sections/v25-w-singular.ts'

// Every text of the product is German where it is used, and that German text is its key here.
// The English rows arrive through `english-texts.ts`: the service imports it, the interface loads it
// beside its first page. Until then a text is shown in German.

export type Locale = 'de' | 'en'
export type TextValues = Readonly<Record<string, string | number>>

type Surroundings = {
  localStorage?: { getItem(key: string): string | null }
  process?: { env?: Record<string, string | undefined> }
}

type Pattern = {
  /** The fixed text around the placeholders: one piece more than there are names. */
  pieces: string[]
  names: string[]
  english: string
  fixedLength: number
}

const placeholder = /\{(\w+)\}/g
const shortestFixedText = 8
const shortestSentence = 12
const deepestSentence = 1

const spelledOutTexts = new Map<string, string>()
const textsByCode = new Map<number, string>()
let patterns: Pattern[] | undefined
/** Messages with filled-in values: looking through all patterns takes long, and lists say the same many times. */
const resolvedMessages = new Map<string, string | undefined>()
const mostResolvedMessages = 500
let currentLocale = getInitialLocale()

/** Adds English texts to those known. A text that is there already takes the later English. */
export function learnEnglish({ spelledOut, codeSteps, english }: EnglishPack): void {
  for (const [german, text] of spelledOut) spelledOutTexts.set(german, text)
  let code = 0
  codeSteps.forEach((step, index) => {
    code += step
    textsByCode.set(code, english[index] ?? '')
  })
  patterns = undefined
  resolvedMessages.clear()
}

function findEnglish(german: string): string | undefined {
  return spelledOutTexts.get(german) || textsByCode.get(textCode(german)) || undefined
}

function normalizeLocale(value: unknown): Locale {
  return value === 'de' ? 'de' : 'en'
}

/** The language this process starts with: the one the user chose, else English. */
export function getInitialLocale(): Locale {
  // No page and no Node types here: this module runs in both.
  const surroundings = globalThis as Surroundings
  try {
    const storage = surroundings.localStorage
    if (storage) return normalizeLocale(storage.getItem('radarez:locale'))
  } catch {
    // Storage that can't be read holds no choice.
    return 'en'
  }
  return normalizeLocale(surroundings.process?.env?.RADAREZ_UI_LOCALE)
}

export function getCurrentLocale(): Locale {
  return currentLocale
}

export function setCurrentLocale(locale: string): void {
  currentLocale = normalizeLocale(locale)
}

/** The locale of dates and numbers in the interface. */
export function getFormattingLocale(): 'de-DE' | 'en-US' {
  return currentLocale === 'de' ? 'de-DE' : 'en-US'
}

/** The time of day, written the same in both languages: 18:00. */
export const CLOCK_TIME = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const

/** The text in the interface's language, with its `{name}` placeholders filled in. */
export function t(german: string, values?: TextValues): string {
  return translate(currentLocale, german, values)
}

/** Like `t`, in a given language: `en` gives English, everything else German. */
export function translate(locale: string, german: string, values: TextValues = {}): string {
  let text = lookUp(locale, german, values)
  for (const [name, value] of Object.entries(values)) text = text.replaceAll(`{${name}}`, () => String(value))
  return text
}

function lookUp(locale: string, german: string, values: TextValues): string {
  const one = Object.hasOwn(singular, german) && singular[german]
  if (one && Number(values.count ?? values.n ?? values.v0) === 1) return locale === 'en' ? one.en : one.de
  if (locale !== 'en') return german
  return findEnglish(german) ?? resolvedMessage(german) ?? german
}

function resolvedMessage(message: string): string | undefined {
  if (resolvedMessages.has(message)) return resolvedMessages.get(message)
  if (resolvedMessages.size >= mostResolvedMessages) resolvedMessages.clear()
  const english = translateResolvedMessage(message)
  resolvedMessages.set(message, english)
  return english
}

/** Finds the English of a message whose values were filled in before it came here. */
function translateResolvedMessage(message: string, depth = 0): string | undefined {
  if (typeof message !== 'string') return undefined
  patterns ??= collectPatterns()
  for (const { pieces, names, english } of patterns) {
    const captures = capture(message, pieces)
    if (!captures) continue
    const values = new Map<string, string>()
    names.forEach((name, index) => {
      if (!values.has(name)) values.set(name, translateCaptured(captures[index] ?? '', depth))
    })
    return english.replace(placeholder, (whole, name: string) => values.get(name) ?? whole)
  }
  return undefined
}

/** A message can hold another whole message; names, titles and numbers stay as they are. */
function translateCaptured(text: string, depth: number): string {
  if (depth > deepestSentence || text.length < shortestSentence || !/\s/.test(text)) return text
  return findEnglish(text) ?? translateResolvedMessage(text, depth + 1) ?? text
}

/** What stands in the gaps between the pieces, each gap as short as it can be; nothing if they don't fit. */
function capture(message: string, pieces: string[]): string[] | undefined {
  const first = pieces[0] ?? ''
  const last = pieces.at(-1) ?? ''
  const end = message.length - last.length
  if (!message.startsWith(first) || !message.endsWith(last)) return undefined
  const captures: string[] = []
  let position = first.length
  for (const piece of pieces.slice(1, -1)) {
    const next = message.indexOf(piece, position)
    if (next < 0) return undefined
    captures.push(message.slice(position, next))
    position = next + piece.length
  }
  if (position > end) return undefined
  captures.push(message.slice(position, end))
  return captures
}

/** Several patterns can fit one message: those that begin with fixed text come first, then the most specific. */
function collectPatterns(): Pattern[] {
  const found: Pattern[] = []
  for (const [german, english] of spelledOutTexts) {
    const names = Array.from(german.matchAll(placeholder), ([, name]) => name ?? '')
    if (names.length === 0) continue
    const pieces = german.split(/\{\w+\}/)
    const fixedLength = pieces.join('').length
    if (fixedLength >= shortestFixedText) found.push({ pieces, names, english, fixedLength })
  }
  const startsOpen = ({ pieces }: Pattern) => (pieces[0] === '' ? 1 : 0)
  return found.sort((a, b) => startsOpen(a) - startsOpen(b) || b.fixedLength - a.fixedLength)
}
