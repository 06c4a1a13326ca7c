import { useCallback, useEffect, useState } from 'react'
import { AppError } from '../models/core/app-error.ts'
import { listOf } from '../models/core/json.ts'
import type { ListedPublication } from '../models/publishing/listed-publication.ts'
import type { PublicationRecord } from '../models/publishing/publication-types.ts'
import { desktopBridge } from './desktop-bridge.ts'
import { apiRequest } from './json-request.ts'
import { changesConnected, subscribeChanges } from './live-events.ts'
import { activeWorkspaceId } from './workspace-scope.ts'

// Every screen reads the brand's publications here: one request serves them all, and one clock asks again.

const TTL_MS = 500
const REQUEST_TIMEOUT_MS = 15_000
const MAX_WORKSPACES = 8
const ACTIVE_INTERVAL_MS = 2000
const IDLE_INTERVAL_MS = 30_000
const PUSHED_ACTIVE_INTERVAL_MS = 8000
const PUSHED_IDLE_INTERVAL_MS = 120_000
const ACTIVE_STATUSES = [
  'preparing',
  'publishing',
  'submitting',
  'rendering',
  'uploading',
  'uploaded',
  'processing',
]
/** More of it may still go out. */
const OPEN_STATUSES = ['ready', 'scheduled', 'blocked', 'uncertain']

export type PublicationHistory = readonly ListedPublication[]

interface CacheEntry {
  /** Rises when the list is declared out of date; answers of an earlier one are never kept. */
  generation: number
  value: PublicationHistory | null
  expiresAt: number
  inflight: { generation: number; promise: Promise<PublicationHistory> } | null
}

/** The least recently used brand comes first. */
const entries = new Map<string, CacheEntry>()

function touch(workspaceId: string): CacheEntry {
  const entry = entries.get(workspaceId) ?? { generation: 0, value: null, expiresAt: 0, inflight: null }
  entries.delete(workspaceId)
  entries.set(workspaceId, entry)
  for (const oldest of entries.keys()) {
    if (entries.size <= MAX_WORKSPACES) break
    if (!schedulers.has(oldest)) entries.delete(oldest)
  }
  return entry
}

async function requestList(workspaceId: string): Promise<PublicationHistory> {
  const accounts =
    desktopBridge() &&
    import('./post-accounts.ts')
      .then(({ readPostAccounts }) => readPostAccounts(workspaceId, invalidatePublicationHistory))
      .catch(ignore)
  const { publications } = await apiRequest<{ publications?: unknown }>('publications', undefined, {
    workspaceId,
    timeoutMs: REQUEST_TIMEOUT_MS,
    failure: 'Veröffentlichungsstatus konnte nicht geladen werden.',
  })
  if (!Array.isArray(publications)) {
    throw new AppError('Veröffentlichungsstatus ist unvollständig. Bitte erneut laden.')
  }
  const addAccounts = await accounts
  return addAccounts ? addAccounts(publications) : publications
}

function readShared(workspaceId: string, force: boolean): Promise<PublicationHistory> {
  const entry = touch(workspaceId)
  if (force) outdate(entry)
  else if (entry.value && entry.expiresAt > Date.now()) return Promise.resolve(entry.value)
  const { generation, inflight } = entry
  if (inflight?.generation === generation) return inflight.promise

  const promise = requestList(workspaceId)
    .then((list) => {
      if (entry.generation !== generation) return readShared(workspaceId, false)
      entry.value = list
      entry.expiresAt = Date.now() + TTL_MS
      return list
    })
    .finally(() => {
      if (entry.inflight?.promise === promise) entry.inflight = null
    })
  entry.inflight = { generation, promise }
  return promise
}

function outdate(entry: CacheEntry): void {
  entry.generation += 1
  entry.expiresAt = 0
}

interface ReadOptions {
  workspaceId?: string
  /** Asks the service even when the list was read a moment ago. */
  force?: boolean
  /** Ends this caller's wait; others go on waiting for the same answer. */
  signal?: AbortSignal
}

export async function readPublicationHistory({
  workspaceId = activeWorkspaceId(),
  force = false,
  signal,
}: ReadOptions = {}): Promise<PublicationHistory> {
  signal?.throwIfAborted()
  const list = readShared(workspaceId, force)
  if (!signal) return list
  const { promise: aborted, reject } = Promise.withResolvers<never>()
  const onAbort = () => reject(signal.reason)
  signal.addEventListener('abort', onAbort)
  try {
    return await Promise.race([list, aborted])
  } finally {
    signal.removeEventListener('abort', onAbort)
  }
}

/**
 * A refused post as it stands now, if another window or a phone was faster: then nothing has failed. What they let go on
 * may be another channel than the one that was wanted here.
 */
export async function begunElsewhere(
  { id, workspaceId }: ListedPublication,
  channel?: string,
): Promise<ListedPublication | undefined> {
  const posts = await readPublicationHistory({ workspaceId, force: true }).catch(() => [])
  return posts.find(
    ({ id: other, status, resumeChannels }) =>
      other === id &&
      (status === 'published' ||
        (status === 'publishing' && (!channel || !resumeChannels || resumeChannels.includes(channel)))),
  )
}

/** What was read last, without asking anybody. */
export function peekPublicationHistory(workspaceId = activeWorkspaceId()): PublicationHistory | null {
  return entries.get(workspaceId)?.value ?? null
}

type Notification = { value: PublicationHistory; error: null } | { value: null; error: unknown }
export type HistoryListener = (notification: Notification) => void

/** Keeps one brand's list fresh while somebody looks at it. */
interface Scheduler {
  workspaceId: string
  listeners: Set<HistoryListener>
  timer?: ReturnType<typeof setTimeout>
  running: Promise<PublicationHistory> | null
  /** The one refresh that follows the running one, for all who asked meanwhile. */
  next: Promise<PublicationHistory> | null
  /** A publication of the last list was under way. */
  active: boolean
  disposed: boolean
}

const schedulers = new Map<string, Scheduler>()

const isHidden = () => typeof document !== 'undefined' && document.hidden
const ignore = () => {}

function tell({ disposed, listeners }: Scheduler, notification: Notification): void {
  if (disposed) return
  for (const listener of [...listeners]) listener(notification)
}

function isActive({ status = '', channels, youtube }: PublicationRecord): boolean {
  const states = [...Object.values(channels ?? {}), youtube]
  return [status, ...states.map((state) => state?.status ?? '')].some((one) => ACTIVE_STATUSES.includes(one))
}

function pollInterval({ workspaceId, active }: Scheduler): number {
  // Changes are told of the open brand alone. Of others, only a mark shows.
  if (workspaceId !== activeWorkspaceId()) return IDLE_INTERVAL_MS
  if (changesConnected()) return active ? PUSHED_ACTIVE_INTERVAL_MS : PUSHED_IDLE_INTERVAL_MS
  return active ? ACTIVE_INTERVAL_MS : IDLE_INTERVAL_MS
}

function planPoll(scheduler: Scheduler, delayMs = pollInterval(scheduler)): void {
  clearTimeout(scheduler.timer)
  if (scheduler.disposed || isHidden()) return
  scheduler.timer = setTimeout(() => void refresh(scheduler.workspaceId, false)?.catch(ignore), delayMs)
}

async function runRefresh(scheduler: Scheduler, force: boolean): Promise<PublicationHistory> {
  let nextMs: number | undefined
  try {
    const list = await readShared(scheduler.workspaceId, force)
    scheduler.active = list.some(isActive)
    tell(scheduler, { value: list, error: null })
    return list
  } catch (error) {
    tell(scheduler, { value: null, error })
    // Whoever waits sees that it is back.
    nextMs = ACTIVE_INTERVAL_MS
    throw error
  } finally {
    scheduler.running = null
    if (!scheduler.next) planPoll(scheduler, nextMs)
  }
}

function start(scheduler: Scheduler, force: boolean): Promise<PublicationHistory> {
  scheduler.running = runRefresh(scheduler, force)
  return scheduler.running
}

/** Nothing happens while nobody can see the page, unless the news is asked for. */
function refresh(workspaceId: string, force: boolean): Promise<PublicationHistory> | null {
  const scheduler = schedulers.get(workspaceId)
  if (!scheduler) return readShared(workspaceId, force)
  if (isHidden() && !force) return null
  clearTimeout(scheduler.timer)
  const { running } = scheduler
  if (!running) return start(scheduler, force)
  if (!force) return running
  scheduler.next ??= running.catch(ignore).then(() => {
    scheduler.next = null
    return scheduler.disposed ? running : start(scheduler, true)
  })
  return scheduler.next
}

export async function refreshPublicationHistory(
  workspaceId = activeWorkspaceId(),
  force = true,
): Promise<PublicationHistory> {
  const refreshed = refresh(workspaceId, force)
  if (refreshed) return refreshed
  const list = await readShared(workspaceId, false)
  const scheduler = schedulers.get(workspaceId)
  if (scheduler) tell(scheduler, { value: list, error: null })
  return list
}

/** Called by whoever changed a publication: the list is read anew at once. */
export function invalidatePublicationHistory(workspaceId = activeWorkspaceId()): void {
  outdate(touch(workspaceId))
  const scheduler = schedulers.get(workspaceId)
  if (scheduler) planPoll(scheduler, 0)
}

const seenPublicationRevision = new Map<string, string>()
let followsChanges = false
let isReadSoon = false

const SHOWN_BY_POSTS = ['draft', 'video-project', 'publish-copy-state']

/** Whether a post still shows its slideshow, film and texts is part of the list, and changes without the post. */
function noteEdits(workspaceId: string, kinds: readonly unknown[]): void {
  const isEdited = SHOWN_BY_POSTS.some((kind) => kinds.includes(kind))
  const isOpen = ({ status = '', youtube }: PublicationRecord) =>
    OPEN_STATUSES.includes(status) || youtube?.status?.endsWith('waiting-social') === true
  if (!isEdited || isReadSoon || !peekPublicationHistory(workspaceId)?.some(isOpen)) return
  isReadSoon = true
  // Whoever edits is saved every second.
  setTimeout(() => {
    isReadSoon = false
    if (schedulers.has(workspaceId)) void refresh(workspaceId, true)?.catch(ignore)
  }, ACTIVE_INTERVAL_MS)
}

function followChanges(): void {
  if (followsChanges) return
  followsChanges = true
  subscribeChanges((frame, { bootId, publicationRevision, kinds }) => {
    const workspaceId = activeWorkspaceId()
    noteEdits(workspaceId, listOf(kinds))
    const revision = `${bootId}:${publicationRevision}`
    const seen = seenPublicationRevision.get(workspaceId)
    if (seen === revision) return
    seenPublicationRevision.set(workspaceId, revision)
    // The first greeting tells where we are. Only a list that was read well before it may have missed a change.
    const isNews = frame !== 'hello' || seen !== undefined
    if (schedulers.has(workspaceId)) void refresh(workspaceId, isNews)?.catch(ignore)
  })
}

let wakeQueued = false

function wakeAll(): void {
  if (isHidden() || wakeQueued) return
  wakeQueued = true
  queueMicrotask(() => {
    wakeQueued = false
    if (isHidden()) return
    for (const workspaceId of schedulers.keys()) void refresh(workspaceId, true)?.catch(ignore)
  })
}

if (typeof window !== 'undefined') {
  window.addEventListener('focus', wakeAll)
  window.addEventListener('online', wakeAll)
  window.document?.addEventListener('visibilitychange', wakeAll)
}

interface SubscribeOptions {
  workspaceId?: string
  listener: HistoryListener
  /** Answers with the known list at once, and asks for news. */
  immediate?: boolean
}

export function subscribePublicationHistory({
  workspaceId = activeWorkspaceId(),
  listener,
  immediate = true,
}: SubscribeOptions): () => void {
  const scheduler = schedulers.get(workspaceId) ?? {
    workspaceId,
    listeners: new Set(),
    running: null,
    next: null,
    active: false,
    disposed: false,
  }
  schedulers.set(workspaceId, scheduler)
  scheduler.listeners.add(listener)
  followChanges()
  if (immediate) {
    const known = peekPublicationHistory(workspaceId)
    if (known) listener({ value: known, error: null })
    if (!scheduler.running) void refresh(workspaceId, false)?.catch(ignore)
  }
  return () => {
    scheduler.listeners.delete(listener)
    if (scheduler.listeners.size > 0 || scheduler.disposed) return
    dispose(scheduler)
  }
}

function dispose(scheduler: Scheduler): void {
  scheduler.disposed = true
  clearTimeout(scheduler.timer)
  if (schedulers.get(scheduler.workspaceId) === scheduler) schedulers.delete(scheduler.workspaceId)
}

/** Forgets everything, as if the page had just been loaded. */
export function clearPublicationHistoryClient(): void {
  for (const scheduler of [...schedulers.values()]) dispose(scheduler)
  entries.clear()
  seenPublicationRevision.clear()
}

interface Snapshot {
  workspaceId: string
  value: PublicationHistory
  ready: boolean
  error: unknown
}

const nothingYet: PublicationHistory = []

function firstSnapshot(workspaceId: string, enabled = true): Snapshot {
  const known = enabled ? peekPublicationHistory(workspaceId) : null
  return { workspaceId, value: known ?? nothingYet, ready: known !== null, error: null }
}

export interface PublicationHistoryView {
  publications: PublicationHistory
  /** Of the last attempt to read; the list before it stays. */
  error: unknown
  ready: boolean
  loading: boolean
  refresh: (force?: boolean) => Promise<PublicationHistory>
}

/** The brand's publications, kept up to date while the component is shown. */
export function usePublicationHistory({
  workspaceId = activeWorkspaceId(),
  enabled = true,
  immediate = true,
} = {}): PublicationHistoryView {
  const [snapshot, setSnapshot] = useState(() => firstSnapshot(workspaceId, enabled))
  useEffect(() => {
    if (!enabled) return
    const ownOrKnown = (last: Snapshot) =>
      last.workspaceId === workspaceId && last.ready ? last : firstSnapshot(workspaceId)
    setSnapshot(ownOrKnown)
    return subscribePublicationHistory({
      workspaceId,
      immediate,
      listener: ({ value, error }) =>
        setSnapshot((last) =>
          value ? { workspaceId, value, ready: true, error: null } : { ...ownOrKnown(last), error },
        ),
    })
  }, [workspaceId, enabled, immediate])
  const refresh = useCallback((force = true) => refreshPublicationHistory(workspaceId, force), [workspaceId])
  const own = snapshot.workspaceId === workspaceId ? snapshot : firstSnapshot(workspaceId, false)
  return {
    publications: own.value,
    error: own.error,
    ready: own.ready,
    loading: enabled && !own.ready && !own.error,
    refresh,
  }
}
