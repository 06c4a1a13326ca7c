import { type JsonRecord, recordOf, recordsOf } from '../core/json.ts'
import { isFiniteNumber } from '../core/numbers.ts'
import { textForm } from '../core/text.ts'
import { postIdOf } from './post-id.ts'

// How far a post ran beyond what its own creator usually reaches: its views over the median of their recent
// posts. The median comes from a sample of the creator's profile, newest posts first.

export const OUTLIER_MIN_POSTS = 10
export const OUTLIER_MIN_AGE_MS = 172_800_000
export const BASELINE_SAMPLE_LIMIT = 60

const dayMs = 86_400_000
const firstPlausiblePostMs = Date.UTC(2016, 0, 1)

export interface BaselineRow {
  id: string
  views: number
}

export interface EligibleRows {
  rows: BaselineRow[]
  /** How many rows were left out, and why. */
  excluded: { pinned: number; young: number; unknown: number }
}

export interface CreatorBaseline extends EligibleRows {
  handle: string
  median: number | null
  n: number
  capturedAt: string | null
  followers: number | null
}

export type MissingScoreReason = 'no-baseline' | 'few-posts' | 'no-views' | 'zero-median'

export interface Outlier {
  score: number | null
  /** Empty when there is a score. */
  reason: MissingScoreReason | ''
  n: number
  median: number | null
  capturedAt: string | null
}

interface RowOptions {
  capturedAt?: unknown
  now?: number
  minAgeMs?: number
}

/** The platform's post ids begin with the second in which they were made. */
export function tiktokPostTime(id: unknown, now = Date.now()): number | null {
  const digits = textForm(id).trim()
  if (!/^\d{15,20}$/.test(digits)) return null
  const ms = Number(BigInt(digits) >> 32n) * 1000
  return ms >= firstPlausiblePostMs && ms <= now + dayMs ? ms : null
}

export function postTimeOf(post: JsonRecord, now = Date.now()): number | null {
  return parsedTime(post.postedAt) ?? tiktokPostTime(postIdOf(post), now)
}

export function median(values: readonly unknown[]): number | null {
  // Typed numbers are sorted several times faster, and results take the median of thousands.
  const numbers = Float64Array.from(values.filter(isFiniteNumber)).sort()
  const middle = numbers.length >> 1
  const upper = numbers[middle]
  if (upper === undefined) return null
  return numbers.length % 2 === 1 ? upper : (numbers[middle - 1]! + upper) / 2
}

/** Young posts still grow, pinned ones are the creator's pick, and an unread count is no zero. */
export function eligibleBaselineRows(
  sample: unknown,
  { capturedAt = null, now = Date.now(), minAgeMs = OUTLIER_MIN_AGE_MS }: RowOptions = {},
): EligibleRows {
  const referenceMs = parsedTime(capturedAt) ?? now
  const seen = new Set<string>()
  const rows: BaselineRow[] = []
  const excluded = { pinned: 0, young: 0, unknown: 0 }
  for (const row of recordsOf(sample)) {
    if (rows.length === BASELINE_SAMPLE_LIMIT) break
    const id = textForm(row.id).trim()
    if (!/^[\w-]{1,40}$/.test(id) || seen.has(id)) continue
    seen.add(id)
    const postedMs = parsedTime(row.postedAt) ?? tiktokPostTime(id, now)
    if (!isFiniteNumber(row.views) || row.views < 0) excluded.unknown++
    else if (row.pinned === true) excluded.pinned++
    else if (postedMs !== null && referenceMs - postedMs < minAgeMs) excluded.young++
    else rows.push({ id, views: row.views })
  }
  return { rows, excluded }
}

interface BaselineInput {
  handle: unknown
  sample: unknown
  capturedAt?: unknown
  followers?: unknown
}

export function creatorBaseline(
  { handle, sample, capturedAt, followers }: BaselineInput,
  options: Omit<RowOptions, 'capturedAt'> = {},
): CreatorBaseline {
  const eligible = eligibleBaselineRows(sample, { ...options, capturedAt })
  const capturedMs = parsedTime(capturedAt)
  return {
    handle: plainHandle(handle),
    median: median(eligible.rows.map((row) => row.views)),
    n: eligible.rows.length,
    capturedAt: capturedMs === null ? null : new Date(capturedMs).toISOString(),
    followers: isFiniteNumber(followers) && followers >= 0 ? followers : null,
    ...eligible,
  }
}

interface OutlierOptions {
  minPosts?: number
}

/** The post itself never counts towards its own median. */
export function outlierFor(
  { id, views }: { id?: unknown; views?: unknown },
  baseline: CreatorBaseline | null | undefined,
  { minPosts = OUTLIER_MIN_POSTS }: OutlierOptions = {},
): Outlier {
  if (!Array.isArray(baseline?.rows)) {
    return { score: null, reason: 'no-baseline', n: 0, median: null, capturedAt: null }
  }
  const others = baseline.rows.filter((row) => row.id !== textForm(id))
  const usual = median(others.map((row) => row.views))
  const known = { n: others.length, median: usual, capturedAt: baseline.capturedAt }
  if (others.length < minPosts) return { score: null, reason: 'few-posts', ...known }
  if (!isFiniteNumber(views) || views < 0) return { score: null, reason: 'no-views', ...known }
  if (usual === null || usual <= 0) return { score: null, reason: 'zero-median', ...known }
  return { score: views / usual, reason: '', ...known }
}

export type OutlierBand = 'none' | 'low' | 'mid' | 'high' | 'top'

export function outlierBand(score: unknown): OutlierBand {
  if (!isFiniteNumber(score)) return 'none'
  if (score >= 10) return 'top'
  if (score >= 5) return 'high'
  return score >= 2 ? 'mid' : 'low'
}

const formats = new Map<string, Intl.NumberFormat>()

/** Lists show hundreds of counts, and making a format takes far longer than using it. */
function formatted(value: number, locale: string, digits = 0, least = 0): string {
  const key = `${locale} ${digits} ${least}`
  let format = formats.get(key)
  if (!format) {
    format = new Intl.NumberFormat(locale, { minimumFractionDigits: least, maximumFractionDigits: digits })
    formats.set(key, format)
  }
  return format.format(value)
}

export function formatOutlier(score: unknown, locale = 'en-US'): string {
  if (!isFiniteNumber(score) || score < 0) return '—'
  const rounded = Math.round(score * 10) / 10
  if (rounded >= 10) return `${formatted(Math.round(score), locale)}×`
  return `${formatted(rounded, locale, 1, 1)}×`
}

const countUnits = [
  { size: 1e9, de: 'Mrd.', en: 'B' },
  { size: 1e6, de: 'Mio.', en: 'M' },
  { size: 1e3, de: 'Tsd.', en: 'K' },
]

export function compactCount(value: unknown, locale = 'en-US'): string {
  if (!isFiniteNumber(value) || value < 0) return '—'
  const isGerman = /^de/i.test(locale)
  const format = (count: number, digits: number) => formatted(count, isGerman ? 'de-DE' : 'en-US', digits)
  const unit = countUnits.find(({ size }) => value >= size)
  if (!unit) return format(Math.round(value), 0)
  const count = value / unit.size
  const text = format(count, count < 10 ? 1 : 0)
  return isGerman ? `${text} ${unit.de}` : `${text}${unit.en}`
}

/** The newest baseline of every creator, by handle. */
export function creatorBaselineMap(
  accounts: readonly JsonRecord[],
  options: Omit<RowOptions, 'capturedAt'> = {},
): Map<string, CreatorBaseline> {
  const baselines = new Map<string, CreatorBaseline>()
  for (const account of accounts) {
    const raw = recordOf(account.raw)
    const handle = plainHandle(account.handle || account.id)
    if (!handle || !Array.isArray(raw.baselineSample) || raw.baselineSample.length === 0) continue
    const baseline = creatorBaseline(
      {
        handle,
        sample: raw.baselineSample,
        capturedAt: raw.baselineCapturedAt ?? account.observedAt,
        followers: account.followers,
      },
      options,
    )
    const earlier = baselines.get(handle)
    const isNewer = Date.parse(baseline.capturedAt ?? '') >= Date.parse(earlier?.capturedAt ?? '')
    if (!earlier || isNewer) baselines.set(handle, baseline)
  }
  return baselines
}

function plainHandle(value: unknown): string {
  return textForm(value).replace(/^@/, '').toLowerCase()
}

function parsedTime(value: unknown): number | null {
  const ms = typeof value === 'string' ? Date.parse(value) : Number.NaN
  return Number.isNaN(ms) ? null : ms
}
