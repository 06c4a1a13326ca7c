import { startTransition, useEffect, useEffectEvent, useRef, useState } from 'react'
import { subscribeChanges } from '../../clients/live-events.ts'
import { whenCalm } from '../../clients/when-idle.ts'
import { activeWorkspaceId, workspaceFetch } from '../../clients/workspace-scope.ts'
import { untilHandRests, watchHand } from '../../kit/resting-hand.ts'
import { AppError } from '../../models/core/app-error.ts'
import { deepEqual } from '../../models/core/deep-values.ts'
import { isRecord, listOf } from '../../models/core/json.ts'
import type { DiscoveryAnswer } from '../../models/discover/discovery-answer.ts'

export type DiscoverParams = Readonly<Record<string, string | null | undefined>>

/** Documents whose change can change what is found. */
const REFRESH_KINDS: readonly unknown[] = ['post', 'job', 'external']
const RELOAD_DELAY_MS = 350
const KEPT_ANSWERS = 24
const FAILURE = 'Die Slideshows konnten nicht geladen werden.'

/** A search that was once cut in the middle of an emoji still has its answer. */
export function discoveryQueryString(params: DiscoverParams): string {
  return Object.entries(params)
    .filter((entry): entry is [string, string] => entry[1] !== null && entry[1] !== undefined)
    .map(([key, value]) => `${encodeURIComponent(key)}=${encodeURIComponent(value.toWellFormed())}`)
    .join('&')
}

/** Searches with another identity show other posts; the rest only narrows or orders them. */
export function searchIdentity({ q, jobId, scope, onlyJob, ids }: DiscoverParams): string {
  return [q, jobId, scope, onlyJob, ids].map((value) => value ?? '').join('|')
}

type CachedAnswers = Map<string, { etag: string | null; data: DiscoveryAnswer }>

/** Of each brand, until the window is loaded anew: whoever comes back finds the posts at once. */
const answers = new Map<string, CachedAnswers>()

function answersOf(workspaceId: string): CachedAnswers {
  const known = answers.get(workspaceId) ?? new Map()
  answers.set(workspaceId, known)
  return known
}

interface Loading {
  cache: CachedAnswers
  signal: AbortSignal
  /** The posts go on below those that are shown, and can wait until the page has time for them. */
  isMore: boolean
}

export interface DiscoverSearch {
  result: DiscoveryAnswer | null
  error: string
  loading: boolean
  reload: () => void
}

/** Asks the service for the posts of a search, and again when posts or searches have changed. */
export function useDiscoverySearch(
  params: DiscoverParams,
  { refreshKey = null }: { refreshKey?: unknown } = {},
): DiscoverSearch {
  const [cache] = useState(() => answersOf(activeWorkspaceId()))
  const query = discoveryQueryString(params)
  const [result, setResult] = useState(() => shownBefore(params, cache))
  const [error, setError] = useState('')
  const [reloads, setReloads] = useState(0)
  const lastIdentity = useRef('')
  const lastList = useRef('')
  /** Of the cards that somebody may aim at. */
  const shownQuery = useRef<string | null>(null)

  useEffect(watchHand, [])
  const hasFailed = useEffectEvent(() => error !== '')
  useEffect(() => {
    let pending = 0
    const unsubscribe = subscribeChanges((frame, { kinds }) => {
      // The service greets everyone when it is back.
      const isNews =
        frame === 'hello' ? hasFailed() : listOf(kinds).some((kind) => REFRESH_KINDS.includes(kind))
      if (!isNews || pending) return
      pending = window.setTimeout(() => {
        pending = 0
        setReloads((count) => count + 1)
      }, RELOAD_DELAY_MS)
    })
    return () => {
      clearTimeout(pending)
      unsubscribe()
    }
  }, [])

  const load = useEffectEvent(async (signal: AbortSignal) => {
    const identity = searchIdentity(params)
    if (identity !== lastIdentity.current) {
      lastIdentity.current = identity
      // Never the posts of another search, but at once those of one that was shown before.
      setResult(shownBefore(params, cache))
      setError('')
    }
    const list = discoveryQueryString({ ...params, pageSize: null })
    const isMore = list === lastList.current
    lastList.current = list
    // Nobody has asked for anything new: a search that runs finds more every second.
    const isNews = query === shownQuery.current
    if (!isNews) shownQuery.current = null
    try {
      const data = await loadAnswer(params, { cache, signal, isMore })
      if (isMore) await new Promise<void>(whenCalm)
      if (isNews) await untilHandRests(signal)
      if (signal.aborted) return
      shownQuery.current = data.items.length > 0 ? query : null
      // Many cards are drawn in slices, between which the page goes on scrolling.
      startTransition(() => {
        setResult(data)
        setError('')
      })
    } catch (error) {
      if (!signal.aborted) setError((error instanceof Error && error.message) || FAILURE)
    }
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them asks for a new answer
  useEffect(() => {
    const ended = new AbortController()
    void load(ended.signal)
    return () => ended.abort()
  }, [query, refreshKey, reloads])

  return {
    result,
    error,
    loading: result === null && error === '',
    reload: () => setReloads((count) => count + 1),
  }
}

/** What earlier searches have found, where this one has nothing. */
const withoutJob = (params: DiscoverParams): DiscoverParams => ({ ...params, jobId: '', onlyJob: '' })

function shownBefore(params: DiscoverParams, cache: CachedAnswers): DiscoveryAnswer | null {
  const own = cache.get(discoveryQueryString(params))?.data
  const isEmpty = params.jobId && own?.counts.matches === 0
  const known = isEmpty ? cache.get(discoveryQueryString(withoutJob(params)))?.data : own
  return known && known.items.length > 0 ? known : null
}

async function loadAnswer(params: DiscoverParams, loading: Loading): Promise<DiscoveryAnswer> {
  try {
    const answer = await requestAnswer(discoveryQueryString(params), loading)
    if (!params.jobId || answer.counts.matches > 0 || loading.signal.aborted) return answer
  } catch (error) {
    const isGone = error instanceof AppError && error.status === 404
    if (!isGone || !params.jobId || loading.signal.aborted) throw error
  }
  // The search was removed or has found nothing yet; what earlier ones found is still there.
  return requestAnswer(discoveryQueryString(withoutJob(params)), loading)
}

async function requestAnswer(query: string, { cache, signal, isMore }: Loading): Promise<DiscoveryAnswer> {
  const cached = cache.get(query)
  const headers = cached?.etag ? { 'If-None-Match': cached.etag } : undefined
  const response = await workspaceFetch(`/api/posts?${query}`, { signal, headers })
  if (response.status === 304 && cached) return cached.data
  const bytes = await response.arrayBuffer().catch(() => new ArrayBuffer())
  if (isMore) await new Promise<void>(whenCalm)
  const body = readAnswer(bytes)
  if (!response.ok || !body) {
    const reason = body?.error
    throw new AppError(typeof reason === 'string' && reason ? reason : FAILURE, { status: response.status })
  }
  const before = cached ?? [...cache.values()].at(-1)
  const data = keepSamePosts(before?.data, body as unknown as DiscoveryAnswer)
  cache.set(query, { etag: response.headers.get('ETag'), data })
  const [oldest] = cache.keys()
  if (cache.size > KEPT_ANSWERS && oldest !== undefined) cache.delete(oldest)
  return data
}

function readAnswer(bytes: ArrayBuffer): Record<string, unknown> | null {
  try {
    const body: unknown = JSON.parse(new TextDecoder().decode(bytes))
    return isRecord(body) ? body : null
  } catch {
    return null
  }
}

/** Posts that haven't changed stay the very same objects, so that their cards need not be drawn again. */
function keepSamePosts(before: DiscoveryAnswer | undefined, next: DiscoveryAnswer): DiscoveryAnswer {
  if (!before) return next
  const known = new Map(before.items.map((post) => [post.id, post]))
  const items = next.items.map((post) => {
    const same = known.get(post.id)
    return same && deepEqual(same, post) ? same : post
  })
  return { ...next, items }
}
