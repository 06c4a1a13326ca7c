import { isRecord, type JsonRecord } from '../core/json.ts'
import { isFiniteNumber } from '../core/numbers.ts'
import { SENTENCE_END } from '../core/sentence-ends.ts'
import { textForm } from '../core/text.ts'
import { plainText } from './text-spans.ts'

/*
 * How many words a slide may hold, in one place: the design check warns above the readable numbers, and
 * generators ask for less than they are allowed, so that a new draft starts without findings.
 */

/** Most words of each kind of text. */
export interface TextBudget {
  /** Title and body of one slide. */
  slideWords: number
  /** Title of the first slide. */
  hookWords: number
  /** Title of every other slide. */
  titleWords: number
}

export const READABLE_SLIDE_WORDS = 20
export const READABLE_HOOK_WORDS = 10

export const GENERATED_TEXT_BUDGET = Object.freeze({
  slideWords: 16,
  hookWords: 9,
  titleWords: 10,
  /** What prompts ask for. */
  prompt: Object.freeze({ slideWords: 14, hookWords: 8, hookBodyWords: 6, titleWords: 7, bodyWords: 12 }),
})

export const FAITHFUL_MAX_SLIDE_WORDS = 90

/** Words and phrases that a sentence can be cut before. */
const CONNECTORS: Readonly<Record<string, readonly string[]>> = {
  de: [
    'obwohl',
    'weil',
    'damit',
    'sodass',
    'während',
    'wenn',
    'denn',
    'aber',
    'sondern',
    'bevor',
    'nachdem',
    'ohne dass',
    'auch wenn',
    'statt',
    'anstatt',
    'deshalb',
    'dann',
    'und dann',
    'bis',
  ],
  en: [
    'even though',
    'although',
    'because',
    'while',
    'but',
    'so that',
    'so you',
    'when',
    'before',
    'after',
    'without',
    'unless',
    'which',
    'instead of',
    'until',
    'and then',
    'even if',
    'since',
  ],
  fr: ['parce que', 'mais', 'quand', 'bien que', 'pendant que', 'avant de', 'sans', 'alors'],
  es: ['porque', 'pero', 'aunque', 'cuando', 'mientras', 'antes de', 'sin', 'sino'],
  it: ['perché', 'ma', 'quando', 'anche se', 'mentre', 'prima di', 'senza'],
  pt: ['porque', 'mas', 'quando', 'embora', 'enquanto', 'antes de', 'sem'],
  nl: ['omdat', 'maar', 'terwijl', 'wanneer', 'hoewel', 'voordat', 'zonder'],
  pl: ['ponieważ', 'ale', 'kiedy', 'chociaż', 'zanim', 'bez'],
}

/** Short words that a text cut between words must not end with. */
const DANGLING: ReadonlySet<string> = new Set(
  [
    'der die das den dem des ein eine einen einem einer eines und oder aber mit für von vom zu zum zur im in ins',
    'am an auf aus bei nach über unter vor um wie als dass weil wenn ob dein deine deinen deinem deiner mein',
    'meine sein seine ihr ihre noch auch sehr so nicht kein keine zwischen durch gegen ohne bis seit während',
    'wegen unser unsere euer eure dieser diese dieses',
    'the a an and or but with for of to in on at from by as that because if when your my his her their our its',
    'very so not no is are was within into onto about after before over under through without between than then',
    'this these those',
    'le la les un une des et ou mais avec pour de du au aux en sur dans par que qui ton ta tes mon ma mes',
    'el la los las un una y o pero con para de del al en por que tu tus mi mis',
    'il lo gli le un una e o ma con per di del della in su da che tuo tua',
    'o a os as um uma e ou mas com para de do da em no na por que teu tua',
    'de het een en of maar met voor van naar in op aan door dat je jouw mijn',
    'i w z na do od za że a ale lub twój twoja',
  ].flatMap((words) => words.split(' ')),
)

const CLAUSE_MARK = /\s*[,;:](?=\s)|\s+[–—-](?=\s)|\s*\(/g

/** How deep a cut had to go. */
type ShorteningLevel = 'none' | 'sentence' | 'clause' | 'word'

interface Shortening {
  text: string
  level: ShorteningLevel
}

export function countWords(text: unknown): number {
  return plainText(text)
    .split(/\s+/)
    .filter((token) => /[\p{L}\p{N}]/u.test(token)).length
}

/** A remake that stays true to its original may have about a third more words than that. */
export function remadeSlideWords(sourceWords: number): number {
  return Math.ceil((sourceWords * 135) / 100) + 2
}

export function faithfulTextBudget(sourceWords: unknown = 0): Readonly<TextBudget> {
  const words = Math.max(0, Math.round(Number(sourceWords)) || 0)
  const roomy = Math.min(FAITHFUL_MAX_SLIDE_WORDS, remadeSlideWords(words))
  const { slideWords, hookWords, titleWords } = GENERATED_TEXT_BUDGET
  return Object.freeze({
    slideWords: Math.max(slideWords, roomy),
    hookWords: Math.max(hookWords, roomy),
    titleWords: Math.max(titleWords, roomy),
  })
}

export function textBudgetInstruction({ titleOnly = false }: { titleOnly?: boolean } = {}): string {
  const { slideWords, hookWords, hookBodyWords, titleWords, bodyWords } = GENERATED_TEXT_BUDGET.prompt
  const start = `TEXT BUDGET (hard limit, longer text is cut automatically): slide 1 title max ${hookWords} words`
  if (titleOnly) {
    return `${start}; every other slide one line of max ${slideWords} words; body must be an empty string.`
  }
  return `${start}, its body empty or max ${hookBodyWords} words; every other slide title max ${titleWords} words and body max ${bodyWords} words, never more than ${slideWords} words per slide (title + body). One short sentence beats two; no filler.`
}

/*
 * Shortening
 */

function tidyCut(text: string, dropDangling = false): string {
  const trimEnd = (cut: string) => cut.replace(/[\s,;:–—\-(/]+$/, '')
  let tidy = trimEnd(text)
  for (let round = 0; dropDangling && round < 4 && countWords(tidy) > 1; round++) {
    const lastWord = /\S+$/.exec(tidy)?.[0] ?? ''
    if (!DANGLING.has(lastWord.toLowerCase().replace(/\P{L}/gu, ''))) break
    tidy = trimEnd(tidy.slice(0, -lastWord.length))
  }
  const opened = tidy.split('(').length
  if (opened > tidy.split(')').length) tidy = tidy.replace(/\s*\([^)]*$/, '')
  return tidy.trim()
}

/** Whole sentences from the start, as many as fit. */
function cutAtSentence(text: string, limit: number): string {
  let kept = ''
  for (const end of text.matchAll(SENTENCE_END)) {
    const upToEnd = text.slice(0, end.index + end[0].length)
    if (countWords(upToEnd) > limit) break
    kept = upToEnd
  }
  return countWords(kept) > 0 ? kept.trim() : ''
}

function connectorsFor(language: string): readonly string[] {
  const code = language.slice(0, 2).toLowerCase()
  const own = Object.hasOwn(CONNECTORS, code) ? CONNECTORS[code]! : null
  if (!own) return Object.values(CONNECTORS).flat()
  return code === 'de' || code === 'en' ? own : [...own, ...CONNECTORS.en!]
}

function cutAtClause(sentence: string, limit: number, language: string): string {
  const connector = new RegExp(`\\s+(?:${connectorsFor(language).join('|')})(?=\\s)`, 'gi')
  const cuts = [...sentence.matchAll(CLAUSE_MARK), ...sentence.matchAll(connector)]
    .map((match) => match.index)
    .filter((cut) => cut > 0)
    .sort((a, b) => b - a)
  const fewest = Math.min(limit, Math.max(2, Math.ceil(0.4 * limit)))
  for (const cut of cuts) {
    const clause = tidyCut(sentence.slice(0, cut))
    const words = countWords(clause)
    if (words <= limit && words >= fewest) return clause
  }
  return ''
}

function cutBetweenWords(sentence: string, limit: number): string {
  const tokens = sentence.split(/\s+/).filter(Boolean)
  let words = 0
  const firstTooMany = tokens.findIndex((token) => {
    words += countWords(token)
    return words > limit
  })
  const kept = (firstTooMany < 0 ? tokens : tokens.slice(0, firstTooMany)).join(' ')
  const cut = tidyCut(kept, true) || kept || tokens[0] || ''
  return /[.!?…]$/.test(cut) ? cut : `${cut}…`
}

/** Whole sentences if possible, else a clause, else words. A text with words never comes back empty. */
function shortenLevel(text: unknown, maxWords: number, language: string): Shortening {
  const trimmed = textForm(text).trim()
  const limit = Math.max(1, Math.trunc(maxWords) || 1)
  if (countWords(trimmed) <= limit) return { text: trimmed, level: 'none' }

  const visible = plainText(trimmed)
    .replace(/[ \t]+/g, ' ')
    .trim()
  const sentences = cutAtSentence(visible, limit)
  if (sentences) return { text: sentences, level: 'sentence' }

  const end = visible.matchAll(SENTENCE_END).next().value
  const firstSentence = end ? visible.slice(0, end.index) : visible
  const clause = cutAtClause(firstSentence, limit, language)
  if (clause) {
    const marks = end ? visible.slice(end.index, end.index + 3) : ''
    const terminal = /[?!]/.exec(marks)?.[0] ?? (marks.startsWith('.') ? '.' : '')
    return { text: /[.!?…]$/.test(clause) ? clause : clause + terminal, level: 'clause' }
  }
  return { text: cutBetweenWords(firstSentence, limit), level: 'word' }
}

export function shortenToWords(
  text: unknown,
  maxWords: number,
  { language = '' }: { language?: string } = {},
): string {
  return shortenLevel(text, maxWords, language).text
}

/*
 * Slides and decks
 */

export interface BudgetOptions {
  /** The first slide of the deck. */
  hook?: boolean
  titleOnly?: boolean
  language?: string
  /** Tighter numbers than the budget's. */
  limits?: Partial<TextBudget> | null
  base?: TextBudget | null
}

export interface BudgetedText {
  title: string
  body: string
  trimmed: boolean
}

/** Both texts of a slide within its words. The title gives some up where the body would end in mid-sentence. */
function shareWords(title: string, body: string, titleWords: number, slideWords: number, language: string) {
  const bodyFor = (shortTitle: Shortening) =>
    shortenLevel(body, Math.max(1, slideWords - countWords(shortTitle.text)), language)
  const first = { title: shortenLevel(title, titleWords, language) }
  const result = { ...first, body: bodyFor(first.title) }
  if (result.body.level !== 'word') return result
  for (let words = countWords(result.title.text) - 1; words >= 4; words--) {
    const shorterTitle = shortenLevel(title, words, language)
    if (shorterTitle.level === 'word') continue
    const shorterBody = bodyFor(shorterTitle)
    if (shorterBody.level !== 'word') return { title: shorterTitle, body: shorterBody }
  }
  return result
}

export function budgetSlideText(
  { title, body }: { title?: unknown; body?: unknown } = {},
  { hook = false, titleOnly = false, language = '', limits, base }: BudgetOptions = {},
): BudgetedText {
  const budget = isRecord(base) ? base : GENERATED_TEXT_BUDGET
  const allowed = (key: keyof TextBudget) => {
    const tighter = limits?.[key]
    return isFiniteNumber(tighter) && tighter > 0 ? Math.min(budget[key], tighter) : budget[key]
  }
  const slideWords = Math.max(1, allowed('slideWords'))
  const ownWords = hook ? allowed('hookWords') : titleOnly ? slideWords : allowed('titleWords')
  const titleWords = Math.min(slideWords, ownWords)

  const fullTitle = textForm(title).trim()
  const fullBody = textForm(body).trim()
  if (titleOnly || !fullBody) {
    const short = shortenLevel(fullTitle, titleWords, language)
    return { title: short.text, body: fullBody, trimmed: short.level !== 'none' }
  }
  const short = shareWords(fullTitle, fullBody, titleWords, slideWords, language)
  return {
    title: short.title.text,
    body: short.body.text,
    trimmed: short.title.level !== 'none' || short.body.level !== 'none',
  }
}

/** One value for the deck, or one per slide. */
type PerSlide<Value> = Value | ((slide: JsonRecord, index: number) => Value)

export interface DeckBudgetOptions {
  language?: string
  titleOnly?: PerSlide<boolean | undefined>
  limits?: PerSlide<Partial<TextBudget> | null | undefined>
  base?: PerSlide<TextBudget | null | undefined>
}

function forSlide<Value>(value: PerSlide<Value>, slide: JsonRecord, index: number): Value {
  return typeof value === 'function'
    ? (value as (slide: JsonRecord, index: number) => Value)(slide, index)
    : value
}

/** Slides that need no cut stay the very same objects. */
export function budgetDeckText<Slides>(
  slides: Slides,
  { language, titleOnly, limits, base }: DeckBudgetOptions = {},
): Slides {
  if (!Array.isArray(slides)) return slides
  return slides.map((slide: unknown, index) => {
    if (!isRecord(slide)) return slide
    const { title, body } = budgetSlideText(slide, {
      hook: index === 0,
      language,
      titleOnly: forSlide(titleOnly, slide, index),
      limits: forSlide(limits, slide, index),
      base: forSlide(base, slide, index),
    })
    return title === slide.title && body === slide.body ? slide : { ...slide, title, body }
  }) as Slides
}
