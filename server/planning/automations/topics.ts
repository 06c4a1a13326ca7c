import { clipText } from '../../../src/models/core/clip-text.ts'
import { oneLine, textForm } from '../../../src/models/core/text.ts'

// Keeps an automation from telling the same thing twice.

/**
 * What was told longer ago may come again: to an AI before a narrow subject is given up, and whenever its owner lists it.
 */
export const RECENT_TOPICS = 120

/** From here on two topics are the same. */
const SIMILAR = 0.6

const STOP_WORDS = new Set(
  (
    'the a an and or of to in for on with your you my i is are be this that these those wie die der das und oder ' +
    'ein eine einen mit für von zu im ist sind dein deine mein meine ich du was wir ' +
    'le la les l un une des du de d au aux en et ou est dans sur avec qui que ce cette votre vos ' +
    'el los las una del al con y o es que tu tus il lo gli di da e os um uma do em het een van je w z na i'
  )
    .split(' ')
    .map(normalizeTopic),
)

/** The form in which topics are compared: "7 Tipps" and "10 Tipps" are one. */
export function normalizeTopic(topic: unknown): string {
  const plain = textForm(topic)
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/\d+/g, '#')
  const latin = oneLine(plain.replace(/[^a-z#\s]/g, ' '))
  // A topic in another script would be empty, and so equal to every other one.
  return /[a-z]/.test(latin) ? latin : oneLine(plain.replace(/[^\p{L}\p{M}#\s]/gu, ' '))
}

/** The words that tell what it is about. */
export function topicWords(topic: string): Set<string> {
  return new Set(
    normalizeTopic(topic)
      .split(' ')
      .filter((word) => word && word !== '#' && !STOP_WORDS.has(word)),
  )
}

const knownWords = new Map<string, ReadonlySet<string>>()
const MOST_KNOWN = 10_000

/** After years, the same few hundred topics are compared a hundred thousand times for one answer. */
function wordsOf(topic: string): ReadonlySet<string> {
  const words = knownWords.get(topic) ?? topicWords(topic)
  if (knownWords.size >= MOST_KNOWN) knownWords.clear()
  knownWords.set(topic, words)
  return words
}

/** From 0 to 1. */
function sharedPart(words: ReadonlySet<string>, others: ReadonlySet<string>): number {
  const shared = [...words].filter((word) => others.has(word)).length
  return shared / (words.size + others.size - shared)
}

/** From 0 to 1: how many of their words two topics share. */
function similarity(one: string, other: string): number {
  const [words, others] = [wordsOf(one), wordsOf(other)]
  if (words.size === 0 || others.size === 0) return normalizeTopic(one) === normalizeTopic(other) ? 1 : 0
  return sharedPart(words, others)
}

const withNumbers = (topic: string) => new Set([...wordsOf(topic), ...(topic.match(/\d+/g) ?? [])])

/** Each says something that the other one doesn't: more than a better wording of the same. */
function isOtherSubject(topic: string, told: string): boolean {
  const [words, others] = [withNumbers(topic), withNumbers(told)]
  return [...words].some((word) => !others.has(word)) && [...others].some((word) => !words.has(word))
}

/**
 * Whether something like it was there already. Where somebody wrote a list, "Where to eat in Girona" was none of
 * "Where to eat in Figueras", also once that is struck off. "Pruning roses" may have become "Pruning roses well", unless
 * both are on it.
 */
export function isRepeat(candidate: string, used: readonly string[], list: readonly string[] = []): boolean {
  return used.some((each) => {
    const nearness = (topic: string) => sharedPart(withNumbers(topic), withNumbers(each))
    const isOfAnother = () => list.some((other) => nearness(other) > nearness(candidate))
    const isOther = () => list.length > 0 && (isOtherSubject(candidate, each) || isOfAnother())
    return similarity(candidate, each) >= SIMILAR && !isOther()
  })
}

/** The first topic that wasn't there yet. */
export function pickTopic(
  candidates: readonly string[],
  used: readonly string[],
  list: readonly string[] = [],
): string | null {
  const topics = candidates.map((topic) => clipText(oneLine(topic), 160))
  return topics.find((topic) => topic && !isRepeat(topic, used, list)) ?? null
}

/** Topics never used first, then those used longest ago. Of a series, "Day 2" stands before "Day 3". */
export function byLastUse(topics: readonly string[], history: readonly string[]): string[] {
  const place = (topic: string) => history.lastIndexOf(oneLine(topic))
  return [...topics].sort((a, b) => place(a) - place(b))
}
