import { isFiniteNumber, roundTo } from '../../models/core/numbers.ts'
import { accountLabel } from '../../models/results/insights.ts'
import {
  METRIC_KEYS,
  metricOf,
  PLATFORM_NAMES,
  type PlatformInfos,
  type ResultPost,
} from '../../models/results/result-types.ts'
import { isImported, type ResultsFilters } from '../../models/results/results-model.ts'

// The posts as a table that spreadsheet programs open as it is: in UTF-8, and without running what a title says.

const COLUMNS = [
  'published_at',
  'platform',
  'account',
  'source',
  'title',
  'url',
  ...METRIC_KEYS,
  'x_typical',
  'x_reason',
  'measured_at',
]

export function postAccountName(post: ResultPost, platforms: PlatformInfos = {}): string {
  const handle = post.expectedHandle?.trim().replace(/^@/, '')
  if (handle) return `@${handle}`
  return post.accountName ?? accountLabel(platforms, post.channel) ?? PLATFORM_NAMES[post.channel] ?? ''
}

export function csvCell(value: unknown): string {
  if (value === null || value === undefined) return ''
  if (typeof value === 'number') return Number.isFinite(value) ? String(value) : ''
  const text = String(value)
  const safe = /^[=+\-@\t\r]/.test(text) ? `'${text}` : text
  return /[",\n\r;]/.test(safe) ? `"${safe.replaceAll('"', '""')}"` : safe
}

function rowOf(post: ResultPost, platforms: PlatformInfos): unknown[] {
  const { publishedAt, channel, title, hook, url, score, scoreReason, observedAt } = post
  const isScored = isFiniteNumber(score)
  return [
    publishedAt,
    PLATFORM_NAMES[channel] ?? channel,
    postAccountName(post, platforms),
    isImported(post) ? 'imported' : 'radarez',
    title || hook,
    url,
    ...METRIC_KEYS.map((key) => metricOf(post, key)),
    isScored ? roundTo(score, 3) : null,
    isScored ? null : scoreReason,
    observedAt,
  ]
}

export function resultsCsv(posts: readonly ResultPost[], platforms: PlatformInfos = {}): string {
  const rows = [COLUMNS, ...posts.map((post) => rowOf(post, platforms))]
  return `\uFEFF${rows.map((row) => `${row.map(csvCell).join(',')}\r\n`).join('')}`
}

export function resultsCsvFileName({ period, platform }: ResultsFilters, nowMs: number): string {
  const day = new Date(nowMs).toISOString().slice(0, 10)
  const parts = ['radarez-results', day, period === 'all' ? period : `${period}d`]
  return `${(platform === 'all' ? parts : [...parts, platform]).join('-')}.csv`
}
