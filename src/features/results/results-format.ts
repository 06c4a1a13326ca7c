import { CLOCK_TIME, getFormattingLocale } from '../../locales/translate.ts'
import { calendarDays } from '../../models/core/calendar-days.ts'
import { isFiniteNumber } from '../../models/core/numbers.ts'
import { compactCount, formatOutlier } from '../../models/discover/outlier-score.ts'
import { withAccountScores } from '../../models/results/account-scores.ts'
import {
  metricOf,
  PLATFORM_IDS,
  type ResultPlatform,
  type ResultPost,
  type ScoreReason,
} from '../../models/results/result-types.ts'

// Numbers and times of results in the reader's own notation. What is missing or malformed never fails.

const MISSING = '—'

/** What a publication achieved on one platform. */
export interface PublicationResult {
  channel: ResultPlatform
  stableKey: string
  views: number | null
  score: number | null
  /** Why there is no score. */
  scoreReason: ScoreReason
  observedAt: string | null
}

/** The numbers of each publication, in the platforms' order. */
export function publicationResults(
  posts: readonly ResultPost[] = [],
  nowMs = Date.now(),
): Map<string, PublicationResult[]> {
  const results = new Map<string, PublicationResult[]>()
  for (const post of withAccountScores(posts, nowMs)) {
    const { publicationId, external, channel, stableKey, score, scoreReason, observedAt } = post
    if (!publicationId || external) continue
    const views = metricOf(post, 'views') ?? null
    const entry = { channel, stableKey, views, score, scoreReason, observedAt: observedAt ?? null }
    const known = results.get(publicationId)
    if (known) known.push(entry)
    else results.set(publicationId, [entry])
  }
  const place = ({ channel }: PublicationResult) => PLATFORM_IDS.indexOf(channel)
  for (const list of results.values()) list.sort((a, b) => place(a) - place(b))
  return results
}

/** Opens the results at one post. */
export function resultsPostLink(stableKey: string | null | undefined): string {
  return `#results?post=${encodeURIComponent(stableKey ?? '')}`
}

export function resultsPostFromHash(hash = ''): string | null {
  if (!hash.startsWith('#results')) return null
  return new URLSearchParams(hash.split('?')[1] ?? '').get('post') || null
}

/** 12.3K, 1.3M; in German 12,3 Tsd. */
export function formatCompact(value: number | null | undefined): string {
  return compactCount(value, getFormattingLocale())
}

/** How many times the typical post: 2.3× */
export function formatTimes(score: number | null | undefined): string {
  return formatOutlier(score, getFormattingLocale())
}

// Making a format takes longer than using it a hundred times, and a page of results needs one for each number.
const numberFormats = new Map<string, Intl.NumberFormat>()
const dateFormats = new Map<string, Intl.DateTimeFormat>()

function remembered<Format>(
  known: Map<string, Format>,
  name: string,
  make: (locale: string) => Format,
): Format {
  const locale = getFormattingLocale()
  const key = `${locale} ${name}`
  const format = known.get(key) ?? make(locale)
  known.set(key, format)
  return format
}

export function formatNumber(value: number | null | undefined): string {
  if (!isFiniteNumber(value)) return MISSING
  return remembered(numberFormats, '', (locale) => new Intl.NumberFormat(locale)).format(value)
}

/** Takes the fraction: 0.042 for 4.2 %. */
export function formatPercent(value: number | null | undefined, digits = 1): string {
  if (!isFiniteNumber(value)) return MISSING
  const least = Math.abs(value) < 0.1 ? Math.min(1, digits) : 0
  const options = { style: 'percent', minimumFractionDigits: least, maximumFractionDigits: digits } as const
  const make = (locale: string) => new Intl.NumberFormat(locale, options)
  return remembered(numberFormats, `${least}-${digits}`, make).format(value)
}

/** A format keeps the time zone that it was made in, and people travel: so times are moved to UTC, as their reader sees them. */
const IN_UTC = { timeZone: 'UTC', day: 'numeric', month: 'short' } as const
const DATE_FORMS = {
  day: IN_UTC,
  year: { ...IN_UTC, year: 'numeric' },
  time: { ...IN_UTC, ...CLOCK_TIME },
} as const

function formatTime(value: string | null | undefined, form: keyof typeof DATE_FORMS): string {
  const time = new Date(value ?? '')
  if (Number.isNaN(time.getTime())) return ''
  const format = remembered(dateFormats, form, (locale) => new Intl.DateTimeFormat(locale, DATE_FORMS[form]))
  return format.format(time.getTime() - time.getTimezoneOffset() * 60_000)
}

export function formatShortDate(iso: string | null | undefined, nowMs = Date.now()): string {
  const isThisYear = new Date(iso ?? '').getFullYear() === new Date(nowMs).getFullYear()
  return formatTime(iso, isThisYear ? 'day' : 'year')
}

export function formatDateTime(iso: string | null | undefined): string {
  return formatTime(iso, 'time')
}

/** Each format takes the browser longer to make than a whole table to fill with it. */
export function prepareFormats(): void {
  const now = new Date().toISOString()
  formatNumber(0)
  formatPercent(0)
  formatShortDate(now)
  formatDateTime(now)
}

/** "4 min ago"; beyond a month the date. */
export function formatRelativeTime(iso: string | null | undefined, nowMs = Date.now()): string {
  const seconds = Math.round((Date.parse(iso ?? '') - nowMs) / 1000)
  if (Number.isNaN(seconds)) return ''
  const distance = Math.abs(seconds)
  if (distance >= 2_592_000) return formatShortDate(iso, nowMs)
  const format = new Intl.RelativeTimeFormat(getFormattingLocale(), { numeric: 'auto', style: 'short' })
  // English abbreviates with a full stop here, and without one everywhere else.
  const say = (value: number, unit: Intl.RelativeTimeFormatUnit) =>
    format.format(value, unit).replace('. ago', ' ago')
  if (distance < 60) return say(0, 'second')
  if (distance < 3600) return say(Math.round(seconds / 60), 'minute')
  if (distance < 86_400) return say(Math.round(seconds / 3600), 'hour')
  return say(calendarDays(nowMs, Date.parse(iso ?? '')), 'day')
}
