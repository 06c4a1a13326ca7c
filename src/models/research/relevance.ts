import { isRecord, listOf } from '../core/json.ts'
import { textForm } from '../core/text.ts'

/** What a whole category of searches is about, however it was worded. */
export type CategoryIntent = 'rosary' | 'bible-app' | 'prayer-app' | 'prayer'

export interface RelevanceVerdict {
  status: 'match' | 'uncertain' | 'mismatch'
  matchedTerms: string[]
  /** The text that was judged, or "caption-empty". */
  evidence: string
  inspected: boolean
}

const words = (text: string): readonly string[] => text.split(' ')

export const STOP: ReadonlySet<string> = new Set(
  words(
    'a an and auf aus bei das der die doch ein eine fur im in ist mit nach oder of on the und von zu zum zur',
  ),
)

const ALIASES: ReadonlyMap<string, readonly string[]> = new Map(
  Object.entries({
    bibel: 'bible scripture verse bibelvers bibelstelle',
    lesen: 'read reading study bibelstudium',
    read: 'lesen reading study bibelstudium',
    reading: 'lesen read study bibelstudium',
    study: 'lesen read reading bibelstudium',
    bibelstudium: 'bible scripture bible-study',
    gebet: 'prayer pray praying gebete',
    gebete: 'prayer pray praying gebet',
    andacht: 'devotion prayer pray reflection',
    devotion: 'andacht prayer pray reflection',
    rosenkranz: 'rosary chaplet',
    rosary: 'rosenkranz chaplet',
    beten: 'bete betet betete betend gebet gebete pray prayer praying',
    bete: 'beten betet betete betend gebet prayer pray',
    betet: 'beten bete betete betend gebet prayer pray',
    betete: 'beten bete betet betend gebet prayer pray',
    gott: 'god',
    god: 'gott',
    pray: 'prayer praying prayers gebet gebete',
    prayer: 'pray praying prayers gebet gebete',
    christlich: 'christian christ glaube faith',
    glaube: 'faith belief christian glauben',
  }).map(([term, aliases]) => [term, words(aliases)]),
)

export const BIBLE_PRODUCT_TERMS = words('bibel bible scripture verse bibelvers bibelstelle')
const BIBLE_CONTENT_TERMS = [
  ...BIBLE_PRODUCT_TERMS,
  ...words(
    'faith glaube christian christianity jesus gott god prayer pray praying gebet gebete andacht devotion',
  ),
]
const ROSARY_ANCHOR_TERMS = words('rosenkranz rosary rosaries chaplet')
const ROSARY_CONTEXT_TERMS = words(
  'andacht devotion prayer pray praying gebet gebete faith glaube jesus gott god',
)
const PRAYER_CONTENT = words(
  'pray prayer praying prayers gebet gebete andacht devotion rosenkranz rosary chaplet bible bibel scripture christian jesus gott',
)
export const PRAYER_INTENT_TERMS = words(
  'beten bete betet betete betend gebet gebete pray prayer praying prayers',
)
export const APP_WORDS = words('app apps application')
export const PRAYER_PRODUCT_TERMS = words('pray prayer gebet gebete')
const BIBLE_GROUPS = [BIBLE_PRODUCT_TERMS, words('lesen read reading study bibelstudium')]

/** A word that only begins with a term still means it: plurals and compounds, up to this many letters more. */
const LONGEST_ENDING = 8
const EVIDENCE_LENGTH = 500

export const hasAny = (terms: readonly string[], wanted: readonly string[]): boolean =>
  terms.some((term) => wanted.includes(term))

/**
 * Words of two letters and more, in small letters and without accents: "Gebet für" gives gebet, fur. The marks of
 * Japanese letters are no accents: with them, a garden is another word than a curtain. One Chinese sign may be a word.
 */
export function tokenise(value: unknown): string[] {
  const folded = textForm(value)
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
  return folded.match(/[\p{L}\p{N}\u3099\u309a]{2,}|\p{Script=Han}/gu) ?? []
}

export const termsOf = (keyword: unknown): string[] => tokenise(keyword).filter((token) => !STOP.has(token))

export const aliasesOf = (term: string): readonly string[] => ALIASES.get(term) ?? []

export function topicTerms(keyword: unknown): string[] {
  return [...new Set(termsOf(keyword).flatMap((term) => [term, ...aliasesOf(term)]))]
}

export function categoryIntent(keyword: unknown): CategoryIntent | null {
  const terms = termsOf(keyword)
  if (hasAny(terms, ROSARY_ANCHOR_TERMS)) return 'rosary'
  if (hasAny(terms, BIBLE_PRODUCT_TERMS) && hasAny(terms, APP_WORDS)) return 'bible-app'
  if (hasAny(terms, PRAYER_PRODUCT_TERMS) && hasAny(terms, APP_WORDS)) return 'prayer-app'
  if (hasAny(terms, ['gott', 'god']) && hasAny(terms, PRAYER_INTENT_TERMS)) return 'prayer'
  return null
}

export const isBibleReadingText = (terms: readonly string[]): boolean =>
  ['bibellesen', 'biblereading'].includes(terms.join(''))

/** What a post must speak of: one word of every group. */
export function topicGroups(keyword: unknown): (readonly string[])[] {
  switch (categoryIntent(keyword)) {
    case 'rosary':
      return [ROSARY_ANCHOR_TERMS, ROSARY_CONTEXT_TERMS]
    case 'bible-app':
      return [BIBLE_CONTENT_TERMS]
    case 'prayer-app':
      return [PRAYER_CONTENT]
    case 'prayer':
      return [PRAYER_INTENT_TERMS]
    case null: {
      const terms = termsOf(keyword)
      const isBibleReading = terms.includes('bibel') && hasAny(terms, ['lesen', 'read'])
      if (isBibleReading || isBibleReadingText(terms)) return BIBLE_GROUPS
      return terms.map((term) => [term, ...aliasesOf(term)])
    }
  }
}

export function evidenceText(post: unknown): string {
  if (!isRecord(post)) return ''
  return [post.caption, post.title, post.description, post.text, ...listOf(post.hashtags)]
    .map(textForm)
    .filter(Boolean)
    .join(' ')
}

/** What a post says, read once for any number of topics. */
export interface Evidence {
  text: string
  /** The tokens between blanks: a term behind a blank is the beginning of a word. */
  words: string
}

export function readEvidence(post: unknown): Evidence {
  const text = evidenceText(post)
  return { text, words: ` ${tokenise(text).join(' ')} ` }
}

/** Languages that put no blanks between their words. */
const SPACELESS =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u

/** Whether a word of the evidence is the term, or the term with a few more letters. */
export function says(words: string, term: string, longestEnding = LONGEST_ENDING): boolean {
  if (SPACELESS.test(term)) return words.includes(term)
  for (let at = words.indexOf(` ${term}`); at >= 0; at = words.indexOf(` ${term}`, at + 1)) {
    const wordLength = words.indexOf(' ', at + 1) - at - 1
    if (wordLength <= term.length + longestEnding) return true
  }
  return false
}

/** Judges many posts on one topic without reading the keyword again for each. */
export function createTopicJudge(keyword: unknown): (evidence: Evidence) => RelevanceVerdict {
  const groups = topicGroups(keyword)
  const isRosary = hasAny(tokenise(keyword), ROSARY_ANCHOR_TERMS)
  return ({ text, words }) => {
    if (!text.trim()) {
      return { status: 'uncertain', matchedTerms: [], evidence: 'caption-empty', inspected: false }
    }
    const matched = groups.map((group) => group.filter((term) => says(words, term)))
    const matchedGroups = matched.filter((terms) => terms.length > 0).length
    return {
      status:
        matchedGroups === 0 || (isRosary && matchedGroups < 2)
          ? 'mismatch'
          : matchedGroups === groups.length
            ? 'match'
            : 'uncertain',
      matchedTerms: [...new Set(matched.flat())],
      evidence: text.slice(0, EVIDENCE_LENGTH),
      inspected: true,
    }
  }
}

export function classifyRelevance(post: unknown, keyword: unknown): RelevanceVerdict {
  return createTopicJudge(keyword)(readEvidence(post))
}
