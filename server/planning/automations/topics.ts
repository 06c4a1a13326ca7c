import { clipText } from '../../../src/models/core/clip-text.ts'
import { oneLine, textForm } from '../../../src/models/core/text.ts'

// Keeps an automation from telling the same thing twice.

/**
 * What was told longer ago may come again: to an AI before a narrow subject is given up, and whenever its owner lists it.
 */
export const RECENT_TOPICS = 120

/** From here on two topics are the same. */
const SIMILAR = 0.6

/** Letters of another script. */
const OTHER_SCRIPT = /(?!\p{Script=Latin})\p{L}/u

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
  if (!OTHER_SCRIPT.test(plain)) return oneLine(plain.replace(/[^a-z#\s]/g, ' '))
  // Of a Korean topic nothing would be left, or only "AI", and so it would equal every other one. "AI로" has two words.
  return oneLine(plain.replace(/[a-z]+/g, ' $& ').replace(/[^\p{L}\p{M}#\s]/gu, ' '))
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

/** From 0 to 1: how many of their words two topics share. */
function similarity(one: string, other: string): number {
  const [words, others] = [wordsOf(one), wordsOf(other)]
  if (words.size === 0 || others.size === 0) return normalizeTopic(one) === normalizeTopic(other) ? 1 : 0
  const shared = [...words].filter((word) => others.has(word)).length
  return shared / (words.size + others.size - shared)
}

/** Whether something like it was there already. */
const isRepeat = (candidate: string, used: readonly string[]) =>
  used.some((each) => similarity(candidate, each) >= SIMILAR)

/** The first topic that wasn't there yet. */
export function pickTopic(candidates: readonly string[], used: readonly string[]): string | null {
  const topics = candidates.map((topic) => clipText(oneLine(topic), 160))
  return topics.find((topic) => topic && !isRepeat(topic, used)) ?? null
}

/** Without case and punctuation, but "From Rome to Naples" is another journey than the way back, and "C" none of "C++". */
export const wordingOf = (topic: string) =>
  oneLine(topic.toLowerCase().replace(/[^\p{L}\p{M}\p{N}\p{S}#]/gu, ' '))

const withNumbers = (topic: string) => new Set([...wordsOf(topic), ...(topic.match(/\d+/g) ?? [])])

/** "Pruning roses" may have become "Pruning roses well", but neither "Pruning trees" nor "Day 1" has become "Day 2". */
function isReworded(topic: string, told: string): boolean {
  if (similarity(topic, told) < SIMILAR) return false
  const [words, others] = [withNumbers(topic), withNumbers(told)]
  return [...words].every((word) => others.has(word)) || [...others].every((word) => words.has(word))
}

/**
 * A told topic that its owner merely words better, in its place, stays told. A similar one elsewhere in the list is a new
 * one, and so is each that follows a list of which nothing was left.
 */
export function withNewWording(
  told: readonly string[],
  { before, after }: Readonly<Record<'before' | 'after', readonly string[]>>,
): string[] {
  if (untold(before, told).length === 0) return [...told]
  return told.map((each) => {
    const line = after[before.indexOf(each)]
    const isNew = line !== undefined && !before.includes(line) && !after.includes(each)
    return isNew && isReworded(line, each) ? line : each
  })
}

/** What is still to come of a list: all but the topics that were told in the same words. */
export function untold(list: readonly string[], told: readonly string[]): string[] {
  const gone = new Set(told.map(wordingOf))
  return list.map(oneLine).filter((topic) => !gone.has(wordingOf(topic)))
}

/** Topics never used first, then those used longest ago. Of a series, "Day 2" stands before "Day 3". */
export function byLastUse(topics: readonly string[], history: readonly string[]): string[] {
  const place = (topic: string) => history.lastIndexOf(oneLine(topic))
  return [...topics].sort((a, b) => place(a) - place(b))
}
