import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { isCount, isFiniteNumber, multiplyDecimal } from '../core/numbers.ts'
import { textForm } from '../core/text.ts'
import { parseWebAddress, type WebAddress } from '../core/web-address.ts'

export const METRIC_NAMES = ['views', 'likes', 'shares', 'comments', 'saves'] as const
export type MetricName = (typeof METRIC_NAMES)[number]

export interface MetricReading {
  value: number | null
  source: string | null
}

const multipliers: Readonly<Record<string, number>> = {
  k: 1e3,
  tsd: 1e3,
  m: 1e6,
  mio: 1e6,
  b: 1e9,
  mrd: 1e9,
}

/** Reads a count off a page: "12.5K", "1,2 Mio.", "1.234". What isn't a plain count gives null, never 0. */
export function parseMetric(value: unknown): number | null {
  if (typeof value === 'number') return isCount(value) ? value : null
  if (typeof value !== 'string') return null
  const text = value.replace(/\s/g, '').toLowerCase()
  const [, digits, letter, word] = /^([\d.,]+)(?:([kmb])|(tsd|mio|mrd)\.?)?$/.exec(text) ?? []
  if (!digits) return null
  const suffix = letter ?? word ?? ''
  const count = multiplyDecimal(Number(plainDecimal(digits, suffix !== '')), multipliers[suffix] ?? 1)
  return isCount(count) ? count : null
}

/** A lone separator before three digits groups thousands, unless a suffix follows: 1.234 but 1.234k. */
function plainDecimal(digits: string, hasSuffix: boolean): string {
  const separators = digits.replace(/\d/g, '')
  if (!separators) return digits
  const [, ...groups] = digits.split(/[.,]/)
  const isOneKind = new Set(separators).size === 1
  const isGrouped =
    isOneKind && groups.every((group) => group.length === 3) && !(hasSuffix && groups.length === 1)
  if (isGrouped) return digits.replace(/[.,]/g, '')
  const decimals = groups.at(-1)!
  return `${digits.slice(0, -decimals.length - 1).replace(/[.,]/g, '')}.${decimals}`
}

export function metric(post: JsonRecord, name: MetricName): MetricReading {
  const raw = recordOf(post.raw)
  const value = parseMetric(post[name])
  if (value !== null) {
    const source = textForm(raw[`${name}MetricKind`]) || textForm(raw.metricKind)
    return { value, source: source || 'labelled-post-detail' }
  }
  const detail = recordOf(raw.metrics)
  const fallback = detail[`${name}Known`] === false ? null : parseMetric(detail[name])
  return fallback === null ? { value: null, source: null } : { value: fallback, source: 'detail-fallback' }
}

/** Views, likes and shares, then the order of discovery; larger is better, unknown counts come last. */
export function rankKey(post: JsonRecord): [number, number, number, number] {
  const count = (name: MetricName) => metric(post, name).value ?? -1
  const searchRank = isFiniteNumber(post.searchRank) ? post.searchRank : 999_999
  return [count('views'), count('likes'), count('shares'), -searchRank]
}

export function compareCandidates(a: JsonRecord, b: JsonRecord): number {
  const [first, second] = [rankKey(a), rankKey(b)]
  const differs = first.findIndex((value, index) => value !== second[index])
  if (differs >= 0) return second[differs]! - first[differs]!
  return textForm(a.url).localeCompare(textForm(b.url))
}

const POST_PATH = /^\/@([^/]+)\/(photo|video)\/(\d+)/

/** A pasted link often lacks the "www." that the page it leads to has. */
const siteOf = ({ origin }: WebAddress): string => origin.replace('//tiktok.com', '//www.tiktok.com')

export function canonicalPostKey(value: unknown): string {
  const text = textForm(value)
  const address = parseWebAddress(text)
  if (!address) return text.replace(/[?#].*$/s, '').replace(/\/$/, '')
  const [, handle, kind, id] = POST_PATH.exec(address.pathname) ?? []
  if (handle) return `${siteOf(address)}/@${handle.toLowerCase()}/${kind}/${id}`
  return `${address.origin}${address.pathname.replace(/\/$/, '')}`
}

/** The photo and the video link of one post are the same post, whatever its creator is called by now. */
export function postIdentity(value: unknown): string {
  const address = parseWebAddress(textForm(value))
  const id = address && POST_PATH.exec(address.pathname)?.[3]
  if (!id) return canonicalPostKey(value)
  return `${siteOf(address)}/post/${id}`
}

function observedMs(post: JsonRecord, name: MetricName): number {
  const raw = recordOf(post.raw)
  const viewTimes = name === 'views' ? [raw.viewObservedAt, raw.viewsObservedAt] : []
  const time = [
    ...viewTimes,
    recordOf(recordOf(post.metricEvidence)[name]).observedAt,
    recordOf(recordOf(raw.metricEvidence)[name]).observedAt,
    raw[`${name}ObservedAt`],
    raw.metricObservedAt,
    post.observedAt,
  ].find(Boolean)
  return Date.parse(textForm(time))
}

const isMissing = (value: unknown): boolean =>
  value === undefined ||
  value === null ||
  (typeof value === 'string' && !value.trim()) ||
  (Array.isArray(value) && value.length === 0)

const isPresent = (value: unknown): boolean => value !== undefined && value !== null && value !== ''

/** Joins two captures of one post: a known value never gives way to none, a newer count never to an older. */
export function mergeCandidate(current: JsonRecord, incoming: JsonRecord): JsonRecord {
  const merged: JsonRecord = { ...current, ...incoming }
  for (const field of ['caption', 'title', 'description', 'text', 'hashtags', 'slides']) {
    if (isMissing(incoming[field]) && isPresent(current[field])) merged[field] = current[field]
  }
  if ((!incoming.type || incoming.type === 'unknown') && current.type) merged.type = current.type
  if (isRecord(incoming.raw) || isRecord(current.raw)) {
    merged.raw = isRecord(incoming.raw) ? incoming.raw : current.raw
  }
  for (const name of METRIC_NAMES) {
    if (!keepsCurrentCount(current, incoming, name)) continue
    merged[name] = current[name]
    if (name === 'views') merged.raw = withViewEvidence(recordOf(merged.raw), current)
  }
  return merged
}

function keepsCurrentCount(current: JsonRecord, incoming: JsonRecord, name: MetricName): boolean {
  if (parseMetric(current[name]) === null) return false
  if (parseMetric(incoming[name]) === null) return true
  return observedMs(current, name) > observedMs(incoming, name)
}

/** Kept views keep what proves them, and never pass for what the newer reading saw. */
function withViewEvidence(raw: JsonRecord, current: JsonRecord): JsonRecord {
  const currentRaw = recordOf(current.raw)
  const { views: _replaced, ...evidence } = recordOf(raw.metricEvidence)
  const views = recordOf(current.metricEvidence).views ?? recordOf(currentRaw.metricEvidence).views
  const kept = { ...raw, metricEvidence: views ? { ...evidence, views } : evidence }
  for (const field of ['viewMetricKind', 'viewObservedAt'] as const) {
    if (currentRaw[field]) Object.assign(kept, { [field]: currentRaw[field] })
  }
  return kept
}

export function dedupeCandidates(posts: readonly JsonRecord[]): JsonRecord[] {
  const byIdentity = new Map<string, JsonRecord>()
  for (const post of posts) {
    const identity = postIdentity(post.url)
    if (!identity || isExcludedCreator(post)) continue
    const stored = byIdentity.get(identity)
    if (!stored) {
      byIdentity.set(identity, { ...post, url: canonicalPostKey(post.url) })
      continue
    }
    const preferred = post.type === 'photo' && stored.type !== 'photo' ? post : stored
    const merged = mergeCandidate(stored, post)
    byIdentity.set(identity, {
      ...merged,
      url: canonicalPostKey(preferred.url),
      type: preferred.type || merged.type,
    })
  }
  return [...byIdentity.values()]
}

/** For comparing creators in captures only: it drops "_" and ".", so two accounts can look the same. */
export function normalizeHandle(value: unknown): string {
  return textForm(value)
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/^@/, '')
    .replace(/[^a-z0-9]/gi, '')
    .toLowerCase()
}

const EXCLUDED_HANDLES: ReadonlySet<string> = new Set()
const EXCLUDED_CREATOR_IDS: ReadonlySet<string> = new Set()

/** Nobody is excluded today; a creator put into one of the two sets is left out of all research. */
export const isExcludedCreator = createCreatorExclusion({
  handles: EXCLUDED_HANDLES,
  ids: EXCLUDED_CREATOR_IDS,
})

interface ExcludedCreators {
  /** In the comparison form. */
  handles: ReadonlySet<string>
  ids: ReadonlySet<string>
}

export function createCreatorExclusion({
  handles,
  ids,
}: ExcludedCreators): (postOrHandle: unknown) => boolean {
  if (handles.size + ids.size === 0) return () => false
  return (postOrHandle) =>
    creatorValues(postOrHandle).some((value) => {
      if (/^\d+$/.test(textForm(value)) && ids.has(textForm(value))) return true
      const handle = normalizeHandle(handleText(value))
      return handle !== '' && (handles.has(handle) || ids.has(handle))
    })
}

function creatorValues(postOrHandle: unknown): unknown[] {
  if (!isRecord(postOrHandle)) return [postOrHandle]
  const post = postOrHandle
  const raw = recordOf(post.raw)
  const author = post.author ?? post.creator ?? post.user ?? raw.author ?? raw.creator ?? raw.user
  const person = recordOf(author)
  const rawPerson = recordOf(raw.author ?? raw.creator ?? raw.user)
  return [
    ...[post.handle, post.authorHandle, post.username, post.uniqueId],
    ...[post.userId, post.authorId, post.uid, post.secUid, post.url],
    ...[author, person.handle, person.uniqueId, person.username, person.id],
    ...[raw.userId, raw.authorId, raw.uid, raw.secUid, raw.authorIdStr],
    ...[rawPerson.id, rawPerson.uid, rawPerson.uniqueId, rawPerson.handle, rawPerson.username],
  ].filter((value) => value !== undefined && value !== null)
}

function handleText(value: unknown): string {
  if (isRecord(value)) {
    return textForm(value.uniqueId || value.handle || value.username || value.nickname || value.name)
  }
  const text = textForm(value)
  return /@([\w.-]+)/.exec(text)?.[1] ?? (text.includes('/') ? '' : text)
}
