import type { JsonRecord } from '../core/json.ts'
import { clamp } from '../core/numbers.ts'
import { oneLine, textForm } from '../core/text.ts'
import { dedupeCandidates } from './metrics.ts'
import {
  APP_WORDS,
  aliasesOf,
  BIBLE_PRODUCT_TERMS,
  type CategoryIntent,
  categoryIntent,
  hasAny,
  isBibleReadingText,
  PRAYER_INTENT_TERMS,
  PRAYER_PRODUCT_TERMS,
  STOP,
  termsOf,
  tokenise,
} from './relevance.ts'

type StyleDirection = 'pov' | 'tips' | 'before-after' | 'quote' | 'day' | 'myth' | 'meme'

export interface PlannedQuery {
  query: string
  concept: 'base' | StyleDirection
}

const CONCEPT_QUERIES: readonly {
  concept: StyleDirection
  en: (core: string) => string
  de: (core: string) => string
  /** A keyword with one of these words asks for the direction already. */
  markers: readonly string[]
}[] = [
  { concept: 'pov', en: (core) => `pov ${core}`, de: (core) => `pov ${core}`, markers: ['pov'] },
  {
    concept: 'tips',
    en: (core) => `${core} tips`,
    de: (core) => `${core} tipps`,
    markers: ['tips', 'tipps', 'tip', 'tipp', 'hacks'],
  },
  {
    concept: 'before-after',
    en: (core) => `${core} before and after`,
    de: (core) => `${core} vorher nachher`,
    markers: ['before', 'after', 'vorher', 'nachher'],
  },
  {
    concept: 'quote',
    en: (core) => `${core} quotes`,
    de: (core) => `${core} sprüche`,
    markers: ['quote', 'quotes', 'zitat', 'zitate', 'spruch', 'sprueche', 'spruche'],
  },
  {
    concept: 'day',
    en: (core) => `day in my life ${core}`,
    de: (core) => `${core} mein alltag`,
    markers: ['day', 'alltag', 'routine', 'ditl'],
  },
  {
    concept: 'myth',
    en: (core) => `${core} myths`,
    de: (core) => `${core} mythen`,
    markers: ['myth', 'myths', 'mythos', 'mythen'],
  },
  { concept: 'meme', en: (core) => `${core} meme`, de: (core) => `${core} meme`, markers: ['meme', 'memes'] },
]

const CORE_SKIP: ReadonlySet<string> = new Set([
  ...STOP,
  ...['for', 'to', 'with', 'my', 'your', 'how', 'app', 'apps', 'application'],
  ...CONCEPT_QUERIES.flatMap(({ markers }) => markers),
])

const INTENT_CORE: Readonly<Record<CategoryIntent, string>> = {
  rosary: 'rosary',
  'bible-app': 'bible',
  'prayer-app': 'prayer',
  prayer: 'prayer',
}

const GERMAN_HINTS: ReadonlySet<string> = new Set(
  (
    'ohne zeit meine mein dein deine wie warum tipps gebet glaube nuechtern alltag leben liebe hochzeit ' +
    'morgen abend arbeit familie gesund gesunde abnehmen sucht'
  ).split(' '),
)
const GERMAN_STEMS =
  'morgen abend gesund glaub gebet alltag leben liebe arbeit familie schlaf ernaehr nuechtern ruhe'.split(' ')

const BIBLE_APP_QUERIES = [
  ...['Bible verses', 'Bibelverse', 'Bible reading', 'Bibel lesen', 'Christian faith', 'christianity'],
  ...['scripture', 'Jesus quotes', 'prayer', 'Gebet', 'faith'],
]
const PRAYER_APP_QUERIES = [
  ...['prayer', 'how to pray', 'prayer routine', 'morning prayer', 'night prayer', 'prayers for anxiety'],
  ...['Bible reading', 'Bible verses', 'Christian habits', 'Gebet', 'Bibel lesen'],
]
const PRAYER_TO_GOD_QUERIES = [
  ...['Gott beten', 'beten zu Gott', 'Gebet zu Gott', 'Gebete zu Gott', 'wie betet man'],
  ...['prayer to God', 'pray to God', 'how to pray', 'morning prayer', 'evening prayer'],
]
const DEVOTION_QUERIES = [
  ...['Andacht Rosenkranz', 'devotion rosary', 'rosary prayer', 'chaplet prayer', 'rosenkranz gebet'],
]
const BIBLE_READING_QUERIES = [
  ...['Bibel lesen', 'Bibelstudium', 'Bible reading', 'Bible study', 'scripture reading'],
]

const MOST_GENERIC_QUERIES = 6
const DEFAULT_PLAN_LENGTH = 8
const LONGEST_PLAN = 12

const isBibleReading = (terms: readonly string[]): boolean =>
  (terms.includes('bibel') && terms.includes('lesen')) || isBibleReadingText(terms)

/** Searches that somebody has chosen for a whole category of topics. */
function curatedQueries(typed: string, terms: readonly string[]): string[] | null {
  const isApp = hasAny(terms, APP_WORDS)
  if (isApp && hasAny(terms, BIBLE_PRODUCT_TERMS)) return [...new Set([typed, ...BIBLE_APP_QUERIES])]
  if (isApp && hasAny(terms, PRAYER_PRODUCT_TERMS)) return [...new Set([typed, ...PRAYER_APP_QUERIES])]
  if (hasAny(terms, ['gott', 'god']) && hasAny(terms, PRAYER_INTENT_TERMS)) return [...PRAYER_TO_GOD_QUERIES]
  if (terms.includes('andacht') && terms.includes('rosenkranz')) {
    const isRepeat = (query: string) => query.toLowerCase() === typed.toLowerCase()
    return [typed, ...DEVOTION_QUERIES.filter((query) => !isRepeat(query))]
  }
  return isBibleReading(terms) ? [...new Set([typed, ...BIBLE_READING_QUERIES])] : null
}

/** The keyword and other ways to search for the same topic. */
export function topicQueries(keyword: unknown): string[] {
  const typed = textForm(keyword).trim()
  if (!typed) return []
  const terms = termsOf(typed)
  const curated = curatedQueries(typed, terms)
  if (curated) return curated

  const products = terms.filter((term) => !APP_WORDS.includes(term))
  const core = products.join(' ')
  const [first, second, third] = products.flatMap(aliasesOf)
  const queries = [
    typed,
    core,
    first && `${core} ${first}`,
    second && `${first} ${second}`,
    third && `${second} ${third}`,
    first && `${first} ${core}`,
  ]
  return [...new Set(queries.filter((query) => query !== undefined && query !== ''))].slice(
    0,
    MOST_GENERIC_QUERIES,
  )
}

/** What a person could search for next. Synonyms strung together, as a worker searches for them, are no topic. */
export function relatedTopics(keyword: unknown): string[] {
  const typed = textForm(keyword).trim()
  const isAppWord = (word: string) => APP_WORDS.includes(tokenise(word)[0] ?? '')
  const withoutApp = typed.split(/\s+/).filter((word) => !isAppWord(word))
  const searches = curatedQueries(typed, termsOf(typed)) ?? [withoutApp.join(' ')]
  const sameAs = (query: string) => termsOf(query).join(' ')
  return searches.filter((query) => query !== '' && sameAs(query) !== sameAs(typed))
}

/** The topic told in other styles: as a point of view, as tips, as quotes and so on. */
export function conceptQueries(keyword: unknown): PlannedQuery[] {
  const typed = textForm(keyword).trim()
  const terms = termsOf(typed)
  const core = coreOf(typed, terms)
  if (!core) return []
  const language = !categoryIntent(typed) && isGerman(typed, terms) ? 'de' : 'en'
  return CONCEPT_QUERIES.filter(({ markers }) => !hasAny(terms, markers)).map((direction) => ({
    query: oneLine(direction[language](core)),
    concept: direction.concept,
  }))
}

function coreOf(typed: string, terms: readonly string[]): string {
  const intent = categoryIntent(typed)
  if (intent) return INTENT_CORE[intent]
  if (isBibleReading(terms)) return 'bible reading'
  const isCoreWord = (word: string) => {
    const [token] = tokenise(word)
    return token !== undefined && !CORE_SKIP.has(token)
  }
  return typed.split(/\s+/).filter(isCoreWord).slice(0, 3).join(' ')
}

function isGerman(typed: string, terms: readonly string[]): boolean {
  return (
    /[äöüß]/i.test(typed.normalize('NFC')) ||
    terms.some(
      (term) =>
        GERMAN_HINTS.has(term) ||
        GERMAN_STEMS.some((stem) => term.startsWith(stem) && term.length > stem.length + 2) ||
        /(?:ung|heit|keit|schaft)$/.test(term),
    )
  )
}

/** All searches of one research in their order: the keyword first, then styles and variants in turn. */
export function researchQueryPlan(keyword: unknown, { limit = DEFAULT_PLAN_LENGTH } = {}): PlannedQuery[] {
  const topics = topicQueries(keyword).map((query): PlannedQuery => ({ query, concept: 'base' }))
  const styles = conceptQueries(keyword)
  const length = clamp(Math.max(limit || DEFAULT_PLAN_LENGTH, topics.length), 1, LONGEST_PLAN)
  const plan = new Map<string, PlannedQuery>()
  const [first, ...variants] = topics
  if (!first) return []
  const turns = Array.from({ length: Math.max(styles.length, variants.length) }, (_, turn) => [
    styles[turn],
    variants[turn],
  ])
  for (const entry of [first, ...turns.flat()]) {
    if (plan.size >= length) break
    const key = entry ? tokenise(entry.query).join(' ') : ''
    if (entry && key && !plan.has(key)) plan.set(key, entry)
  }
  return [...plan.values()]
}

const handleIn = (value: unknown): string | undefined => /@([\w.]+)/.exec(textForm(value))?.[1]

/** The first post of every creator, in the order in which the creators were found. */
export function roundRobinProfiles(posts: readonly JsonRecord[], limit = 24): JsonRecord[] {
  const byCreator = new Map<string, JsonRecord>()
  for (const post of dedupeCandidates(posts)) {
    const creator = handleIn(post.handle || post.url) ?? 'unknown'
    if (!byCreator.has(creator)) byCreator.set(creator, post)
  }
  return [...byCreator.values()].slice(0, limit)
}

function searchGroup(post: JsonRecord): string {
  const query = textForm(post.sourceQuery) || textForm(post.query) || 'default'
  return query.startsWith('profile:') ? 'profile' : query
}

function creatorHandle(post: JsonRecord): string {
  const handle = handleIn(post.handle) ?? handleIn(post.url) ?? textForm(post.handle).replace(/^@/, '')
  return handle.toLowerCase() || 'unknown'
}

interface DiversityOptions<Post> {
  groupOf?: (post: Post) => string
  creatorOf?: (post: Post) => string
}

/** Every search and every creator gets a turn before one comes up again; the best of each come first. */
export function diversifyCandidates<Post extends JsonRecord>(
  posts: readonly Post[] | null | undefined,
  { groupOf = searchGroup, creatorOf = creatorHandle }: DiversityOptions<Post> = {},
): Post[] {
  const groups = Map.groupBy(posts ?? [], groupOf)
  const ordered: Post[] = []
  while (groups.size > 0) {
    const seen = new Set<string>()
    for (const [key, waiting] of groups) {
      const next = waiting.findIndex((post) => !seen.has(creatorOf(post)))
      if (next < 0) continue
      const [post] = waiting.splice(next, 1)
      seen.add(creatorOf(post!))
      ordered.push(post!)
      if (waiting.length === 0) groups.delete(key)
    }
  }
  return ordered
}
