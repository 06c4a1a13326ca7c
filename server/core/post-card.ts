import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import {
  type MetricEvidence,
  POST_METRICS,
  type PostMetric,
  postMetricEvidence,
} from '../../src/models/references/metric-evidence.ts'

const keptRawFields = [
  'coverage',
  'typeEvidence',
  'orderVerified',
  'capturedSlides',
  'researchJobId',
  'researchJobIds',
]
const evidenceFields = [
  'metricEvidence',
  'metricKind',
  'viewMetricKind',
  'viewObservedAt',
  'metricObservedAt',
  ...POST_METRICS.flatMap((metric) => [`${metric}MetricKind`, `${metric}ObservedAt`]),
]

/** A captured post as lists show it: everything but its slides, analysis and full capture. */
export function projectStatePost<T>(post: T): T | JsonRecord {
  if (!isRecord(post)) return post
  const { slides, blueprint: _blueprint, source: _source, breakdown: _breakdown, ...card } = post
  const raw = recordOf(post.raw)
  const files = Array.isArray(post.files) ? post.files : []
  return {
    ...card,
    raw: boundedRaw(post, raw),
    files: files.map(({ index, url }) => ({ index, url })),
    slideCount: Number(raw.capturedSlides) || (Array.isArray(slides) ? slides.length : 0) || files.length,
  }
}

function boundedRaw(post: JsonRecord, raw: JsonRecord): JsonRecord {
  const bounded: JsonRecord = {}
  for (const field of keptRawFields) if (field in raw) bounded[field] = raw[field]
  if (evidenceFields.some((field) => field in raw)) {
    bounded.metricEvidence = Object.fromEntries(
      POST_METRICS.map((metric) => [metric, cardEvidence(post, raw, metric)]),
    )
  }
  if (isRecord(raw.metrics)) {
    const { metrics } = raw
    const flags = POST_METRICS.map(knownFlag).filter((flag) => flag in metrics)
    bounded.metrics = Object.fromEntries(flags.map((flag) => [flag, metrics[flag] === true]))
  }
  for (const flag of POST_METRICS.map(knownFlag)) {
    if (typeof raw[flag] === 'boolean') bounded[flag] = raw[flag]
  }
  if (isRecord(raw.relevance)) {
    const { status, reason, matchedTerms } = raw.relevance
    bounded.relevance = {
      status,
      ...(typeof reason === 'string' ? { reason: reason.slice(0, 320) } : {}),
      ...(Array.isArray(matchedTerms) ? { matchedTerms: matchedTerms.slice(0, 12) } : {}),
    }
  }
  return bounded
}

function cardEvidence(post: JsonRecord, raw: JsonRecord, metric: PostMetric): MetricEvidence {
  const evidence = postMetricEvidence(post, metric)
  const flag = knownFlag(metric)
  const denied =
    raw[flag] === false ||
    (isRecord(raw.metrics) && raw.metrics[flag] === false) ||
    (isRecord(raw.metricEvidence) && raw.metricEvidence[metric] === false)
  return denied ? { known: false, source: null, observedAt: null } : evidence
}

function knownFlag(metric: PostMetric): string {
  return `${metric}Known`
}
