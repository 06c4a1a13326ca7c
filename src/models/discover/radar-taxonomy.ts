import { type JsonRecord, listOf, recordOf } from '../core/json.ts'
import { analysisOf, fullText, hookText, onDeviceLabelsOf } from './post-texts.ts'

// The few words by which Discover narrows: how a post opens, how it is built, how long it is and what it sells.

export const HOOK_TYPES = [
  'pov',
  'story',
  'bold-claim',
  'contrarian',
  'mistake',
  'list',
  'question',
  'before-after',
  'curiosity',
  'result',
] as const
export type HookType = (typeof HOOK_TYPES)[number]

export const FORMAT_TYPES = [
  'listicle',
  'storytime',
  'transformation',
  'comparison',
  'tutorial',
  'lessons',
  'pov-meme',
  'product-reveal',
  'choice-poll',
  'aesthetic',
] as const
export type FormatType = (typeof FORMAT_TYPES)[number]

export const SLIDE_BUCKETS = ['short', 'mid', 'long'] as const
export type SlideBucket = (typeof SLIDE_BUCKETS)[number]

export const PROMOTES_TYPES = ['app', 'shop', 'affiliate', 'none'] as const
export type PromotesType = (typeof PROMOTES_TYPES)[number]

export const RADAR_FACETS = ['format', 'hook', 'slides', 'promotes'] as const
export type RadarFacet = (typeof RADAR_FACETS)[number]

export interface FacetValues {
  format: FormatType | 'unknown'
  hook: HookType | 'unknown'
  slides: SlideBucket | 'unknown'
  promotes: PromotesType | 'unknown'
}

/** The empty text narrows nothing. */
export type FacetSelection = { [Facet in RadarFacet]: FacetValues[Facet] | '' }

export const HOOK_LABELS: Readonly<Record<FacetValues['hook'], string>> = {
  pov: 'POV-Szene',
  story: 'Story-Teaser',
  'bold-claim': 'Starke These',
  contrarian: 'Gegen den Strom',
  mistake: 'Fehler-Hook',
  list: 'Listen-Hook',
  question: 'Frage-Hook',
  'before-after': 'Vorher/Nachher',
  curiosity: 'Neugier-Hook',
  result: 'Ergebnis-Hook',
  unknown: 'Ohne Hook-Typ',
}

export const FORMAT_LABELS: Readonly<Record<FacetValues['format'], string>> = {
  listicle: 'Liste & Tipps',
  storytime: 'Storytime',
  transformation: 'Vorher/Nachher',
  comparison: 'Vergleich',
  tutorial: 'Anleitung',
  lessons: 'Lektionen',
  'pov-meme': 'POV & Meme',
  'product-reveal': 'Produkt-Reveal',
  'choice-poll': 'Abstimmung',
  aesthetic: 'Moodboard',
  unknown: 'Ohne Format',
}

export const SLIDE_LABELS: Readonly<Record<FacetValues['slides'], string>> = {
  short: 'Bis 4 Slides',
  mid: '5–7 Slides',
  long: '8+ Slides',
  unknown: 'Slides unbekannt',
}

export const PROMOTES_LABELS: Readonly<Record<FacetValues['promotes'], string>> = {
  app: 'App',
  shop: 'Shop',
  affiliate: 'Rabattcode & Affiliate',
  none: 'Keine Werbung',
  unknown: 'Werbung unbekannt',
}

/** Who decided: a stored analysis, this computer's own reading, the word rules, or nobody. */
export type DecisionSource = 'analysis' | 'on-device' | 'heuristic' | 'none'

export interface Decision<Value extends string> {
  value: Value | 'unknown'
  source: DecisionSource
}

// The word rules match folded text; the first that matches decides.

/** Alternatives that stand as whole words. */
const words = (...alternatives: RegExp[]) =>
  new RegExp(`\\b(?:${alternatives.map(({ source }) => source).join('|')})\\b`)
const any = (...patterns: RegExp[]) => new RegExp(patterns.map(({ source }) => source).join('|'))

const countedThings = words(
  /(?:\d{1,2}|three|four|five|six|seven|eight|nine|ten|drei|vier|funf|fuenf|sechs|sieben|acht|neun|zehn)\s+(?:\w+\s+)?(?:things?|tips?|ways?|reasons?|mistakes?|habits?|signs?|apps?|books?|steps?|rules?|lessons?|ideas?|foods?|places?|dinge|tipps?|wege|grunde|gruende|fehler|gewohnheiten|zeichen|bucher|buecher|schritte|regeln|lektionen|ideen|sachen|orte)/,
)
const counted = any(/^\s*(?:top\s*)?\d{1,2}(?!\w)(?![.,:]\d)/, countedThings)
const beforeAfter = any(
  /before\s*(?:&|and|\/|vs\.?|or)\s*after|vorher\s*(?:\/|und|vs\.?|oder)\s*nachher/,
  /(?:before|after|vorher|nachher) vs|transformation|glow ?up|then vs\.? now|damals vs\.? heute/,
)
const tellsStory = /story ?time|my story|meine geschichte|(?:part|teil) \d/
const opensWithPov = /^\s*pov(?!\w)|(?<!\w)pov\s*:/

const hookRules: [HookType, RegExp][] = [
  ['list', counted],
  ['before-after', words(beforeAfter, /(?:day|tag) 1 vs/)],
  ['question', /\?\s*(?:#|$)|^\s*(?:why|warum|wieso|weshalb)(?!\w)/],
  [
    'mistake',
    words(
      /mistakes?|stop|don'?t|never|avoid|warning|wrong/,
      /fehler|hor auf|hoer auf|niemals|nie wieder|vermeide|warnung|falsch|bitte nicht/,
    ),
  ],
  ['pov', any(opensWithPov, words(/when you|wenn du|that moment|dieser moment|me when|ich wenn/))],
  [
    'contrarian',
    words(
      /unpopular opinion|myths?|nobody tells|no one tells|overrated/,
      /unbeliebte meinung|mythos|mythen|keiner sagt|niemand sagt|uberbewertet|ueberbewertet/,
    ),
  ],
  ['story', words(tellsStory, /i was|ich war|how i|wie ich|the day|der tag als/)],
  [
    'result',
    any(
      words(
        /i made|i lost|i gained|i saved|results?|ergebnis|ergebnisse/,
        /in \d+ (?:days|weeks|months|tagen|wochen|monaten)/,
        /ich habe.{0,24}(?<!\w)(?:verloren|gespart|geschafft|verdient)/,
      ),
      /(?<!\w)\d+\s?(?:k|kg|lbs|€|\$)(?=\s|$)/,
    ),
  ],
  [
    'curiosity',
    words(
      /secret|the reason|you won'?t believe|this changed|what happens/,
      /geheimnis|der grund|was passiert|niemand erzahlt|niemand erzaehlt/,
    ),
  ],
  [
    'bold-claim',
    any(
      words(
        /best|worst|only|always|everyone|must/,
        /beste[nrs]?|schlechteste[nrs]?|einzige[nrs]?|immer|jeder|muss/,
      ),
      /#1(?!\w)/,
    ),
  ],
]

const formatRules: [FormatType, RegExp][] = [
  ['transformation', words(beforeAfter)],
  [
    'choice-poll',
    words(
      /help me pick|help me choose|hilf mir|rate my|bewerte|vote|abstimmen|abstimmung/,
      /pick one|choose one|wahle eins|waehle eins/,
    ),
  ],
  ['comparison', words(/vs|versus|which one|this or that|vergleich|comparison/)],
  [
    'tutorial',
    words(
      /how to|tutorial|step by step|guide|recipe|diy/,
      /schritt fur schritt|schritt fuer schritt|anleitung|so gehts?|rezept/,
    ),
  ],
  ['lessons', words(/lessons?|learned|learnt|i wish i knew/, /lektion|lektionen|gelernt|was ich gelernt/)],
  ['storytime', words(tellsStory)],
  ['pov-meme', any(opensWithPov, words(/meme|relatable/))],
  ['product-reveal', words(/link in bio|this app|diese app|use code|code \w+|download|app store|play store/)],
  ['aesthetic', words(/aesthetic|moodboard|mood board|inspo|vibes|asthetik|aesthetik|inspiration/)],
  ['listicle', any(counted, words(/tips|tipps|ideas|ideen|hacks/))],
]

const promotesRules: [PromotesType, RegExp][] = [
  [
    'affiliate',
    any(
      /(?:^|\s)#(?:ad|anzeige|werbung|affiliate|sponsored)(?!\w)/,
      words(
        /use code|my code|code \w+ for|rabattcode|gutschein|gutscheincode|affiliate/,
        /amazon storefront|ltk|shopmy|link in bio for \d+ ?% off/,
      ),
    ),
  ],
  [
    'app',
    words(
      /app store|play store|this app|diese app|the app|my app|meine app|in der app|app link/,
      /download it|download now|download free|jetzt laden/,
    ),
  ],
  [
    'shop',
    words(
      /shop now|my shop|mein shop|our shop|etsy|order now|jetzt bestellen|bestell/,
      /in stock|wieder da|new drop|link in bio to shop|shop the look/,
    ),
  ],
]

/** The value, if the list has it. */
function listed<Value extends string>(value: unknown, list: readonly Value[]): Value | undefined {
  return list.find((entry) => entry === value)
}

function byRules<Value extends string>(text: string, rules: readonly [Value, RegExp][]): Value | undefined {
  return rules.find(([, pattern]) => pattern.test(text))?.[0]
}

export function hookTypeOf(post: JsonRecord): Decision<HookType> {
  const analysed = listed(analysisOf(post).hookType || post.hookType, HOOK_TYPES)
  if (analysed) return { value: analysed, source: 'analysis' }
  const seen = listed(onDeviceLabelsOf(post).hookType, HOOK_TYPES)
  if (seen) return { value: seen, source: 'on-device' }
  const text = hookText(post)
  if (!text) return { value: 'unknown', source: 'none' }
  return { value: byRules(text, hookRules) ?? 'unknown', source: 'heuristic' }
}

export function formatTypeOf(post: JsonRecord, hook?: FacetValues['hook']): Decision<FormatType> {
  const { formatType, format } = analysisOf(post)
  const analysed = listed(formatType || format || post.formatType, FORMAT_TYPES)
  if (analysed) return { value: analysed, source: 'analysis' }
  const seen = listed(onDeviceLabelsOf(post).formatType, FORMAT_TYPES)
  if (seen) return { value: seen, source: 'on-device' }
  const text = fullText(post)
  if (!text) return { value: 'unknown', source: 'none' }
  const opening = () => (hook ?? hookTypeOf(post).value) === 'list'
  return {
    value: byRules(text, formatRules) ?? (opening() ? 'listicle' : 'unknown'),
    source: 'heuristic',
  }
}

const isSlideCount = (count: unknown): count is number =>
  Number.isInteger(count) && Number(count) >= 1 && Number(count) <= 35

/** One known slide says nothing about how many there are. */
export function slideCountOf(post: JsonRecord): number | null {
  if (isSlideCount(post.slideCount)) return post.slideCount
  const known = Math.max(listOf(post.slides).length, listOf(post.files).length)
  return known > 1 ? known : null
}

export function slideBucketOf(count: unknown): FacetValues['slides'] {
  if (!Number.isInteger(count) || Number(count) < 1) return 'unknown'
  if (Number(count) <= 4) return 'short'
  return Number(count) <= 7 ? 'mid' : 'long'
}

export function promotesOf(post: JsonRecord): Decision<PromotesType> {
  const analysed = listed(analysisOf(post).promotes || post.promotes, PROMOTES_TYPES)
  if (analysed) return { value: analysed, source: 'analysis' }
  const text = fullText(post)
  if (!text) return { value: 'unknown', source: 'none' }
  return { value: byRules(text, promotesRules) ?? 'none', source: 'heuristic' }
}

const facetLists: Readonly<Record<RadarFacet, readonly string[]>> = {
  format: FORMAT_TYPES,
  hook: HOOK_TYPES,
  slides: SLIDE_BUCKETS,
  promotes: PROMOTES_TYPES,
}

export function normalizeFacetSelection(value: unknown): FacetSelection {
  const given = recordOf(value)
  const chosen = (facet: RadarFacet) => listed(given[facet], [...facetLists[facet], 'unknown']) ?? ''
  return {
    format: chosen('format'),
    hook: chosen('hook'),
    slides: chosen('slides'),
    promotes: chosen('promotes'),
  } as FacetSelection
}

type Facets = Partial<FacetValues>
type PickFacets<Row> = (row: Row) => Facets | null | undefined
const rowItself = (row: unknown) => row as Facets

const matches = (facets: Facets, selected: FacetSelection, facet: RadarFacet) =>
  !selected[facet] || (facets[facet] ?? 'unknown') === selected[facet]

export function applyRadarFacets<Row>(
  rows: readonly Row[],
  selected: unknown,
  pick: PickFacets<Row> = rowItself,
): Row[] {
  const selection = normalizeFacetSelection(selected)
  return rows.filter((row) => {
    const facets = pick(row) ?? {}
    return RADAR_FACETS.every((facet) => matches(facets, selection, facet))
  })
}

export type FacetCounts = Record<RadarFacet, Record<string, number>>

/** How many rows each value would leave: a facet's own choice doesn't narrow its other values. */
export function radarFacetCounts<Row>(
  rows: readonly Row[],
  selected: unknown,
  pick: PickFacets<Row> = rowItself,
): FacetCounts {
  const selection = normalizeFacetSelection(selected)
  const counts: FacetCounts = { format: {}, hook: {}, slides: {}, promotes: {} }
  for (const row of rows) {
    const facets = pick(row) ?? {}
    const missed = RADAR_FACETS.filter((facet) => !matches(facets, selection, facet))
    for (const facet of RADAR_FACETS) {
      if (missed.some((other) => other !== facet)) continue
      const value = facets[facet] ?? 'unknown'
      counts[facet][value] = (counts[facet][value] ?? 0) + 1
    }
  }
  return counts
}
