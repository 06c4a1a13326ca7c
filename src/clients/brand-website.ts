import { type JsonRecord, recordOf } from '../models/core/json.ts'
import { oneLine } from '../models/core/text.ts'
import { normalizeContentLanguage } from '../models/language/content-language.ts'
import { askOnce } from './ask-once.ts'
import { listValue, MAX_TOPIC_LENGTH, MAX_TOPICS } from './brand-profile.ts'
import { lastingFetch } from './workspace-scope.ts'

export const REVIEW_KEYS = Object.freeze([
  'name',
  'benefit',
  'topics',
  'cta',
  'colors',
  'language',
  'website',
] as const)
export type ReviewKey = (typeof REVIEW_KEYS)[number]

const MAX_COLORS = 4

/** One proposal from the brand's website that the user can take, change or leave. */
export interface ReviewRow {
  key: ReviewKey
  current: unknown
  next: string | string[]
  found: boolean
  changed: boolean
  include: boolean
  hadValue: boolean
}

export interface WebsiteAnalysis extends JsonRecord {
  website?: string
  language?: string
  proposal?: JsonRecord
  logos?: { url: string }[]
  notices?: string[]
}

function isListKey(key: ReviewKey): boolean {
  return key === 'topics' || key === 'colors'
}

export function currentValue(brand: JsonRecord = {}, key: ReviewKey): unknown {
  if (key === 'name') return brand.brand ?? brand.name ?? ''
  return brand[key] ?? (isListKey(key) ? [] : '')
}

export function reviewFields(brand: JsonRecord = {}, proposal: JsonRecord = {}): ReviewRow[] {
  return REVIEW_KEYS.map((key) => reviewRow(key, brand, proposal)).filter(({ found }) => found)
}

function reviewRow(key: ReviewKey, brand: JsonRecord, proposal: JsonRecord): ReviewRow {
  const current = currentValue(brand, key)
  const proposed = key === 'language' ? normalizeContentLanguage(proposal.language) : proposal[key]
  const next = isListKey(key) ? listValue(proposed) : oneLine(proposed)
  const found = next.length > 0
  const hadValue = comparable(key, current) !== ''
  const changed = found && comparable(key, next) !== comparable(key, current)
  // A site in another language is no reason to change the language of the brand's posts.
  const include = changed && !(key === 'language' && hadValue)
  return { key, current, next, found, changed, include, hadValue }
}

function comparable(key: ReviewKey, value: unknown): string {
  return isListKey(key) ? listValue(value).join('\n').toLowerCase() : oneLine(value)
}

export function initialLogo(analysis: WebsiteAnalysis | null | undefined): string | null {
  return analysis?.logos?.[0]?.url ?? null
}

/** What is written to the brand: the chosen rows, with the user's own changes, and the logo (null: none). */
export function applyReview(
  brand: JsonRecord,
  rows: readonly ReviewRow[],
  values: Partial<Record<ReviewKey, unknown>> = {},
  logo?: string | null,
): JsonRecord {
  const patch: JsonRecord = {}
  for (const { key, include, next } of rows) {
    if (include) Object.assign(patch, patchFor(key, Object.hasOwn(values, key) ? values[key] : next))
  }
  if (logo !== undefined && logo !== (brand.logo ?? null)) patch.logo = logo
  return patch
}

function patchFor(key: ReviewKey, value: unknown): JsonRecord {
  switch (key) {
    case 'name': {
      const name = oneLine(value).slice(0, 100)
      return name ? { brand: name, name } : {}
    }
    case 'colors': {
      const colors = listValue(value).map((color) => color.toLowerCase())
      const valid = colors.filter((color) => /^#[0-9a-f]{6}$/.test(color))
      return { colors: [...new Set(valid)].slice(0, MAX_COLORS) }
    }
    case 'topics':
      return {
        topics: listValue(value)
          .map((topic) => topic.slice(0, MAX_TOPIC_LENGTH))
          .slice(0, MAX_TOPICS),
      }
    case 'language': {
      const contentLanguage = normalizeContentLanguage(value)
      return contentLanguage ? { contentLanguage } : {}
    }
    case 'benefit':
      return {
        benefit: String(value ?? '')
          .trim()
          .slice(0, 1000),
      }
    case 'cta':
      return { cta: oneLine(value).slice(0, 100) }
    case 'website':
      return { website: oneLine(value).slice(0, 300) }
  }
}

export function changeCount(patch: JsonRecord): number {
  return Object.keys(patch).filter((key) => key !== 'name' || !('brand' in patch)).length
}

/** By then, its owner may have changed the website. */
const OLD_AFTER_MS = 3_600_000

/** By address: its brand may just be set up. Each is paid for, so it goes on without its person, and waits until it is used. */
const analyses = new Map<string, { analysis: Promise<WebsiteAnalysis>; begunAt: number }>()
/** Those that another try may complete, as when no AI is connected yet, or a slow website held back its logo. */
const incomplete = new Set<string>()

/** `isLookedUp`: by whoever went on meanwhile and has yet to see what came of it, whatever that is. */
export function analyzeWebsite(url: string, isLookedUp = false): Promise<WebsiteAnalysis> {
  const known = analyses.get(url)
  const isGood = known && !incomplete.has(url) && Date.now() - known.begunAt < OLD_AFTER_MS
  if (known && (isLookedUp || isGood)) return known.analysis
  incomplete.delete(url)
  const failure = 'Die Website ist gerade nicht erreichbar.'
  const analysis = askOnce<WebsiteAnalysis>('brand/analyze', { url }, { failure, fetchImpl: lastingFetch })
  const note = () => incomplete.add(url)
  analyses.set(url, { analysis, begunAt: Date.now() })
  analysis.then(({ ai, logos = [] }) => {
    if (recordOf(ai).status === 'failed' || logos.length === 0) note()
  }, note)
  return analysis
}

/** Whether its answer is on its way or waits, so that asking for it costs nothing. */
export const isAnalyzed = (url: string): boolean => analyses.has(url)

/** By brand: the website as it was typed, until something of it is taken over. */
export const typedWebsites = new Map<string, string>()

/** Brands with a website whose answer nobody has seen yet. */
export const unseenWebsites = new Set<string>()

/** From here on, the website is read anew. */
export const settleAnalysis = (url: string): void => void analyses.delete(url)
