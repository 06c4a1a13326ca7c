import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { isFiniteNumber } from '../core/numbers.ts'

export const POST_METRICS = ['views', 'likes', 'comments', 'shares', 'saves'] as const
export type PostMetric = (typeof POST_METRICS)[number]

/** Where a number on a captured post comes from. */
export interface MetricEvidence {
  known: boolean
  source: string | null
  observedAt: string | null
}

/** Play counts the platform states exactly; every other view count is a guess. */
export const VERIFIED_VIEW_SOURCES: readonly string[] = Object.freeze(['profile-grid', 'tiktok-data'])

export function postMetricEvidence(post: JsonRecord, metric: PostMetric): MetricEvidence {
  const raw = recordOf(post.raw)
  const stored = evidenceEntry(post.metricEvidence, metric) ?? evidenceEntry(raw.metricEvidence, metric)
  const details = recordOf(stored)
  const value = post[metric]
  const known = isFiniteNumber(value) && value >= 0 && details.known !== false
  if (!known) return { known, source: null, observedAt: null }
  return {
    known,
    source: firstText(
      typeof stored === 'string' ? stored : details.source,
      raw[`${metric}MetricKind`],
      metric === 'views' ? raw.viewMetricKind : undefined,
      captureSource(raw.metricKind, metric),
    ),
    observedAt: firstText(
      details.observedAt,
      raw[`${metric}ObservedAt`],
      metric === 'views' ? raw.viewObservedAt : undefined,
      raw.metricObservedAt,
      post.observedAt,
    ),
  }
}

/** The view count when the platform itself stated it, else null. */
export function verifiedView(post: JsonRecord): number | null {
  const { known, source, observedAt } = postMetricEvidence(post, 'views')
  const verified =
    known && VERIFIED_VIEW_SOURCES.includes(source ?? '') && !Number.isNaN(Date.parse(observedAt ?? ''))
  return verified ? Number(post.views) : null
}

function evidenceEntry(evidence: unknown, metric: PostMetric): unknown {
  return isRecord(evidence) ? evidence[metric] : undefined
}

/** What one capture of the whole post tells about its numbers. */
function captureSource(kind: unknown, metric: PostMetric): string | undefined {
  if (metric === 'views') return kind === 'profile-views' ? 'profile-grid' : undefined
  return kind === 'labelled-post-detail' ? kind : undefined
}

function firstText(...values: unknown[]): string | null {
  return values.find((value): value is string => typeof value === 'string' && value !== '') ?? null
}
