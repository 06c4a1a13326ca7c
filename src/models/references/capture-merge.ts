import { type JsonRecord, listOf, recordOf } from '../core/json.ts'
import { POST_METRICS, postMetricEvidence } from './metric-evidence.ts'
import { slideImageKey } from './reference-files.ts'

const unsorted = 'Unsortiert'

/**
 * Folds a new capture of a post into the stored one. A smaller capture never takes detail away, every number
 * stays with the observation it came from, and saved originals go when the pictures of the post changed.
 */
export function mergeReference<Post extends JsonRecord>(stored: JsonRecord, incoming: Post): Post {
  const storedSlides = listOf(stored.slides)
  const slides = listOf(incoming.slides)
  const isDetailed = slides.length > 0
  const keepsDetail = storedSlides.length > slides.length
  const storedRaw = recordOf(stored.raw)
  const incomingRaw = recordOf(incoming.raw)
  // A caption that is missing was only not read.
  const merged: JsonRecord = { ...stored, ...incoming, caption: incoming.caption || stored.caption }
  let raw: JsonRecord = { ...storedRaw, ...incomingRaw }

  if (keepsDetail) {
    merged.slides = stored.slides
    merged.files = stored.files
    merged.blueprint = stored.blueprint
    if (!isDetailed && stored.caption) merged.caption = stored.caption
    const { slideCapture, capturedSlides, orderVerified, slideDetails } = storedRaw
    raw = isDetailed
      ? withoutMissing({ ...raw, slideCapture, capturedSlides, orderVerified, slideDetails })
      : { ...incomingRaw, ...storedRaw }
  } else if (isDetailed && hasDetail(stored) && !startAlike(storedSlides, slides)) {
    merged.files = []
    merged.blueprint = null
  }
  if (stored.format && stored.format !== unsorted && incoming.format === unsorted)
    merged.format = stored.format

  const metricEvidence: JsonRecord = {}
  for (const metric of POST_METRICS) {
    const older = postMetricEvidence(stored, metric)
    const newer = postMetricEvidence(incoming, metric)
    const isOutdated = Date.parse(older.observedAt ?? '') > Date.parse(newer.observedAt ?? '')
    const keepsOlder = older.known && (!newer.known || isOutdated)
    const evidence = keepsOlder ? older : newer
    merged[metric] = keepsOlder ? stored[metric] : newer.known ? incoming[metric] : null
    metricEvidence[metric] = evidence
    raw[`${metric}MetricKind`] = evidence.source
    raw[`${metric}ObservedAt`] = evidence.observedAt
  }
  return {
    ...merged,
    raw: {
      ...raw,
      metricEvidence,
      viewMetricKind: raw.viewsMetricKind,
      viewObservedAt: raw.viewsObservedAt,
    },
  } as unknown as Post
}

function hasDetail(post: JsonRecord): boolean {
  return listOf(post.slides).length > 0 || listOf(post.files).length > 0
}

/** Compared over the shorter list: a longer capture of the same post keeps its originals. */
function startAlike(left: readonly unknown[], right: readonly unknown[]): boolean {
  const shorter = Math.min(left.length, right.length)
  return (
    shorter > 0 &&
    left.slice(0, shorter).every((slide, index) => slideImageKey(slide) === slideImageKey(right[index]))
  )
}

function withoutMissing(record: JsonRecord): JsonRecord {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined))
}
