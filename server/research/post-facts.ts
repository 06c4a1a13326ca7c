import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { isFiniteNumber } from '../../src/models/core/numbers.ts'
import { type Likeness, likenessOf, themeKey } from '../../src/models/discover/concepts.ts'
import { discoveryMetric } from '../../src/models/discover/discover-filters.ts'
import type { CreatorBaseline } from '../../src/models/discover/outlier-score.ts'
import { discoveryKey } from '../../src/models/discover/post-title.ts'
import { type PostTraits, type Radar, radarFor, traitsOf } from '../../src/models/discover/radar.ts'
import {
  type PostMetric,
  postMetricEvidence,
  verifiedView,
} from '../../src/models/references/metric-evidence.ts'
import { slidePreviews } from '../../src/models/references/reference-media.ts'
import { type Evidence, readEvidence } from '../../src/models/research/relevance.ts'

const multipliers: Readonly<Record<string, number>> = { k: 1e3, m: 1e6, b: 1e9 }

/** A count as captures of any age hold it: 1200, "1.2k", "12.500". */
export function metricValue(value: unknown): number | null {
  if (isFiniteNumber(value)) return value >= 0 ? value : null
  if (typeof value !== 'string') return null
  const text = value.replace(/\s/g, '').toLowerCase()
  const [, figure, suffix] = /^([\d.,]+)([kmb])?$/.exec(text) ?? []
  if (!figure) return null
  const isGrouped = !suffix && /[.,]\d{3}$/.test(figure)
  const count = Number(isGrouped ? figure.replace(/[.,]/g, '') : figure.replace(',', '.'))
  return Number.isFinite(count) ? count * (multipliers[suffix ?? ''] ?? 1) : null
}

/** Null unless somebody has really seen the count. */
export function observedValue(post: JsonRecord, metric: PostMetric): number | null {
  const raw = recordOf(post.raw)
  const evidence = recordOf(post.metricEvidence ?? raw.metricEvidence)
  const flag = `${metric}Known`
  const denied =
    recordOf(evidence[metric]).known === false || raw[flag] === false || recordOf(raw.metrics)[flag] === false
  if (denied) return null
  return metric === 'views' ? verifiedView(post) : metricValue(post[metric])
}

/**
 * What a search wants to know of a post. A card stays the same object until its post is written, so each is read
 * once and every later search only compares.
 */
export class PostFacts {
  readonly post: JsonRecord
  readonly key: string
  readonly observed: Readonly<Record<'views' | 'likes' | 'shares' | 'saves', number | null>>
  /** As the least count of likes is compared. */
  readonly likes: number | null
  readonly hasPreview: boolean
  readonly creator: string
  #evidence: Evidence | undefined
  #traits: PostTraits | undefined
  #likeness: Likeness | undefined
  #radar: { baseline: CreatorBaseline | undefined; radar: Radar } | undefined

  constructor(post: JsonRecord) {
    this.post = post
    this.key = discoveryKey(post)
    this.observed = {
      views: observedValue(post, 'views'),
      likes: observedValue(post, 'likes'),
      shares: observedValue(post, 'shares'),
      saves: observedValue(post, 'saves'),
    }
    this.likes = discoveryMetric(post, 'likes')
    this.hasPreview = slidePreviews(post).length > 0
    const handle = String(post.handle || /\/@([^/]+)/.exec(String(post.url ?? ''))?.[1] || '')
    this.creator = handle.replace(/^@/, '').toLowerCase()
  }

  get evidence(): Evidence {
    this.#evidence ??= readEvidence(this.post)
    return this.#evidence
  }

  get traits(): PostTraits {
    this.#traits ??= traitsOf(this.post)
    return this.#traits
  }

  likeness(queryTerms: readonly string[] = []): Likeness {
    this.#likeness ??= likenessOf(this.post)
    if (queryTerms.length === 0) return this.#likeness
    return { ...this.#likeness, theme: themeKey(this.post, queryTerms) }
  }

  /** Everything that a search may ask for. */
  readAhead(baselines: ReadonlyMap<string, CreatorBaseline>, now: number): void {
    void this.evidence
    this.likeness()
    this.radar(baselines, now)
  }

  radar(baselines: ReadonlyMap<string, CreatorBaseline>, now: number): Radar {
    const baseline = baselines.get(this.creator)
    if (this.#radar && this.#radar.baseline === baseline) return this.#radar.radar
    const { views } = this.observed
    const viewsObservedAt = views === null ? null : postMetricEvidence(this.post, 'views').observedAt
    const radar = radarFor(this.post, { views, viewsObservedAt, baseline, now, traits: this.traits })
    this.#radar = { baseline, radar }
    return radar
  }
}

const known = new WeakMap<JsonRecord, PostFacts>()

export function factsOf(post: JsonRecord): PostFacts {
  let facts = known.get(post)
  if (!facts) {
    facts = new PostFacts(post)
    known.set(post, facts)
  }
  return facts
}
