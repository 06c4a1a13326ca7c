import { AppError, messageOf } from '../models/core/app-error.ts'
import { isRecord, type JsonRecord, recordOf, recordsOf } from '../models/core/json.ts'
import { textForm } from '../models/core/text.ts'
import { UNREACHABLE } from '../models/core/unreachable.ts'
import { isOpenCreation } from '../models/creation/creation-job.ts'
import type { Draft } from '../models/drafts/draft-types.ts'
import { askOnce } from './ask-once.ts'
import { desktopBridge } from './desktop-bridge.ts'
import { followWork } from './follow-work.ts'
import { apiRequest } from './json-request.ts'
import { subscribeChanges } from './live-events.ts'
import { dropStop, keepStop, unheardStops } from './unheard-stops.ts'
import { untilAnswered } from './until-answered.ts'
import { activeWorkspaceId, lastingFetch, scopedStorage, workspaceFetch } from './workspace-scope.ts'

/** Work that the service owns and the interface follows: topic searches and creations. */
export type LocalJobKind = 'public-research' | 'public-adapt'

export interface LocalJob extends JsonRecord {
  id: string
  status?: string
  sourceId?: unknown
  keyword?: unknown
  createdAt?: unknown
}

export interface JobAnswer extends JsonRecord {
  job?: LocalJob | null
  draft?: Draft | null
}

export interface LocalJobState {
  job: LocalJob | null
  /** The last full answer for the job; null until the first one. */
  result: JobAnswer | null
  /** German text, or empty. */
  error: string
  submitting: boolean
}

const REQUEST_TIMEOUT_MS = 15_000
const FINAL_STATUSES = new Set(['done', 'completed', 'needsReview', 'blocked', 'error', 'cancelled'])

const RECONNECTING =
  'Verbindung zum Mac unterbrochen. Wir verbinden uns automatisch erneut; dein Auftrag bleibt gespeichert.'
export const STOPS_LATER = 'Verbindung unterbrochen. Sobald sie zurück ist, wird gestoppt.'
/** The service heard it, but its disk is full or write-protected. */
export const STOPS_ONCE_STORED = 'Gerade lässt sich nichts speichern. Sobald das wieder geht, wird gestoppt.'
const STOP_AGAIN_MS = 5000
const NOTHING_RUNS = 'Es wurde nichts gestartet. Versuche es noch einmal.'
const NOT_STARTED =
  'Dein Mac ist gerade nicht erreichbar. Der Auftrag wird nicht doppelt gestartet, wenn du es erneut versuchst.'

/** What is said while the service is away, and not because of what it has answered. */
export const isLostConnection = (error: string): boolean =>
  [UNREACHABLE, RECONNECTING, STOPS_LATER, NOT_STARTED].includes(error)

/** It may do it at another time: whoever wished for it needs not ask again. */
const couldNot = (error: unknown) => error instanceof AppError && Number(error.status) >= 500

export function terminal(status: unknown): boolean {
  return FINAL_STATUSES.has(String(status))
}

/** Something may still become of it, also in another window. */
function isUnfinished({ status }: LocalJob): boolean {
  return terminal(status) && status !== 'completed' && status !== 'done'
}

export function pollDelay(kind: LocalJobKind, job?: LocalJob | null): number {
  if (kind === 'public-research') return 1500
  return isOpenCreation(job) ? 1000 : 3000
}

/** One request to a job route, for callers that act on a job without following it. */
export async function localRequest(
  kind: LocalJobKind,
  body?: JsonRecord | null,
  jobId?: string,
  workspaceId?: string,
): Promise<JobAnswer> {
  return (await requestJob(kind, { body, jobId, workspaceId })).answer
}

/** For whoever doesn't follow the job: a stop that never arrives is repeated once the service is back. */
export async function stopJob(
  kind: LocalJobKind,
  body: JsonRecord & { jobId: string },
  workspaceId = activeWorkspaceId(),
): Promise<void> {
  const { jobId } = body
  keepStop({ kind, workspaceId, jobId, body: { ...body, action: 'cancel' } })
  try {
    await untilAnswered(() => localRequest(kind, { ...body, action: 'cancel' }, undefined, workspaceId))
  } catch (error) {
    if (!(error instanceof AppError && error.status)) throw new AppError(STOPS_LATER, { cause: error })
    dropStop(jobId)
    // It has ended meanwhile, be it with a stop whose answer was lost. That shows by itself.
    if (error.status !== 409) throw error
  }
  dropStop(jobId)
}

/** Pictures cost money: one whose answer got lost is begun once, though it may have ended before the next try. */
export const beginCreation = (wish: JsonRecord, workspaceId: string): Promise<JobAnswer> =>
  askOnce<JobAnswer>('public-adapt', wish, {
    workspaceId,
    timeoutMs: REQUEST_TIMEOUT_MS,
    fetchImpl: lastingFetch,
  })

const isWishedFor = (job: LocalJob | null | undefined, wish: JsonRecord): boolean =>
  isOpenCreation(job) &&
  ['storyboardId', 'sourceId', 'idea', 'hookStyle'].every(
    (field) => textForm(job?.[field]) === textForm(wish[field]),
  )

interface JobRequest {
  body?: JsonRecord | null
  jobId?: string
  /** The brand that it is for, when another one may be open by now. */
  workspaceId?: string
  signal?: AbortSignal
}

async function requestJob(
  kind: LocalJobKind,
  request: JobRequest,
): Promise<{ text: string; answer: JobAnswer }> {
  const { ok, status, text } = await send(kind, request)
  return { text, answer: parseAnswer(ok, status, text) }
}

async function send(
  kind: LocalJobKind,
  { body, jobId, workspaceId, signal }: JobRequest,
): Promise<{ ok: boolean; status: number; text: string }> {
  const headers: Record<string, string> = { Accept: 'application/json' }
  const timeout = AbortSignal.timeout(REQUEST_TIMEOUT_MS)
  const init: RequestInit = { headers, signal: signal ? AbortSignal.any([signal, timeout]) : timeout }
  let address = `/api/${kind}`
  if (jobId) address += `?jobId=${encodeURIComponent(jobId)}`
  else if (!body) address += '?active=1'
  else {
    headers['Content-Type'] = 'application/json'
    init.method = 'POST'
    init.body = JSON.stringify(body)
  }
  // What is to be begun or stopped arrives, though its brand is left at once.
  const road = init.method === 'POST' ? lastingFetch : workspaceFetch
  const response = await road(address, init, workspaceId)
  return { ok: response.ok, status: response.status, text: await response.text() }
}

function parseAnswer(ok: boolean, status: number, text: string): JobAnswer {
  const answer: unknown = JSON.parse(text)
  if (ok) return isRecord(answer) ? (answer as JobAnswer) : {}
  const reason = isRecord(answer) && typeof answer.error === 'string' ? answer.error : ''
  throw new AppError(reason || 'Der Auftrag konnte nicht geladen werden.', {
    status,
    details: recordOf(answer),
  })
}

/** Starts, polls, resumes and cancels the jobs of one kind for the brand that is active when it is made. */
export interface JobFollower {
  getState(): LocalJobState
  subscribe(listener: () => void): () => void
  /** Resumes the remembered job; the returned function ends everything. */
  open(): () => void
  setOnComplete(callback: ((draft: Draft) => void) | undefined): void
  start(body?: JsonRecord): Promise<JobAnswer | undefined>
  clear(): void
  adopt(answer: JobAnswer): void
  cancel(): Promise<JobAnswer | undefined>
  retry(): void
}

export function createJobFollower(kind: LocalJobKind): JobFollower {
  const workspaceId = activeWorkspaceId()
  const memory = createJobMemory(kind)
  const listeners = new Set<() => void>()
  const delivered = new Set<string>()
  let state: LocalJobState = { job: memory.read(), result: null, error: '', submitting: false }
  let onComplete: ((draft: Draft) => void) | undefined
  // Raised by everything that makes answers still on their way meaningless.
  let version = 0
  let stopPolling = () => {}
  // Why the last request was refused: it holds until the next one, whatever is heard of the job meanwhile.
  let refusal = ''
  let stopsAgainAt = 0
  // The search that had to end first: with it, the refusal is over.
  let inTheWay = ''
  let lastWish: JsonRecord = {}

  /** Whoever pressed it may have put the phone away. */
  const unheardStop = () => unheardStops().find(({ jobId }) => jobId === state.job?.id)?.body

  function update(patch: Partial<LocalJobState>): void {
    const next = { ...state, ...patch }
    const same = (Object.keys(next) as (keyof LocalJobState)[]).every((key) => next[key] === state[key])
    if (same) return
    state = next
    for (const listener of [...listeners]) listener()
  }

  function accept(answer: JobAnswer): void {
    const job = answer.job?.id ? answer.job : null
    if (job?.id === inTheWay && terminal(job.status)) refusal = ''
    if (job && refusal === STOPS_ONCE_STORED && terminal(job.status)) {
      // It has ended without its stop.
      refusal = ''
      dropStop(job.id)
    }
    if (job) memory.write(job)
    else memory.forget()
    update({ job, result: answer, error: refusal })
  }

  function poll(): void {
    stopPolling()
    if (state.job) stopPolling = follow(state.job)
  }

  function follow(followed: LocalJob): () => void {
    let lastJob = followed
    let lastText = ''
    const work = followWork({
      read: (signal) => send(kind, { jobId: followed.id, workspaceId, signal }),
      take({ ok, status, text }) {
        if (ok && text === lastText) update({ error: refusal })
        else {
          const answer = parseAnswer(ok, status, text)
          lastText = text
          lastJob = answer.job ?? lastJob
          accept(answer)
        }
        if (!terminal(lastJob.status)) {
          const stop = unheardStop()
          if (stop && !state.submitting && Date.now() >= stopsAgainAt) void start(stop)
          return 'again'
        }
        // It may be started again elsewhere.
        if (kind === 'public-research') return 'rest'
        // What a stopped creation had made becomes a draft a little later: the service tells of it.
        if (isUnfinished(lastJob)) return 'rest'
        const draft = state.result?.draft
        if (lastJob.status === 'completed' && draft && !delivered.has(lastJob.id)) {
          delivered.add(lastJob.id)
          onComplete?.(draft)
        }
        return 'over'
      },
      lost(error) {
        const status = error instanceof AppError ? error.status : undefined
        if (status !== 404) {
          const away = unheardStop() ? STOPS_LATER : RECONNECTING
          return update({ error: status === 403 ? messageOf(error) : away })
        }
        // The brand has no such job any more: nothing to tell the user.
        memory.forget(followed.id)
        update({ job: null, result: null, error: refusal })
      },
      get everyMs() {
        return pollDelay(kind, lastJob)
      },
      // Until it is heard, what was stopped goes on, and costs.
      get evenHidden() {
        return unheardStop() !== undefined
      },
      wakes: kind === 'public-adapt' ? ['adaptation-job', 'draft'] : ['job'],
    })
    return work.end
  }

  async function start(body?: JsonRecord): Promise<JobAnswer | undefined> {
    if (state.submitting) return undefined
    version += 1
    const ownVersion = version
    stopPolling()
    const fresh = !body || !(body.jobId || body.action)
    const jobId = textForm(body?.jobId)
    const stop = body?.action === 'cancel' ? { kind, workspaceId, jobId, body } : null
    // While it is repeated, what keeps it from happening goes on showing.
    if (!stop || !unheardStop()) refusal = ''
    if (stop) keepStop(stop)
    else if (jobId) dropStop(jobId)
    // The answer of an earlier search must never stand for a new one.
    update({ ...(fresh ? { job: null, result: null } : {}), submitting: true, error: refusal })
    if (fresh) lastWish = body ?? {}
    try {
      const answer =
        fresh && kind === 'public-adapt'
          ? await beginCreation(lastWish, workspaceId)
          : (await requestJob(kind, { body, workspaceId })).answer
      if (stop) dropStop(jobId)
      if (version !== ownVersion) return undefined
      refusal = ''
      // It may end anew.
      if (answer.job && !terminal(answer.job.status)) delivered.delete(answer.job.id)
      accept(answer)
      poll()
      if (kind === 'public-research' && body?.action !== 'cancel') wakeResearch()
      return answer
    } catch (error) {
      const reason = error instanceof AppError && error.status ? error.message : ''
      const stopsLater = stop !== null && couldNot(error)
      if (stopsLater) stopsAgainAt = Date.now() + STOP_AGAIN_MS
      else if (stop && reason) dropStop(jobId)
      if (version !== ownVersion) return undefined
      // That a job can't be stopped any more shows by itself.
      if (stop) refusal = stopsLater ? STOPS_ONCE_STORED : ''
      else refusal = reason
      const other = error instanceof AppError ? (recordOf(error.details.job) as LocalJob) : null
      inTheWay = (kind === 'public-research' && fresh && other?.id) || ''
      // Here it can be stopped.
      if (inTheWay) accept({ job: other })
      else update({ error: refusal || reason || (stop ? STOPS_LATER : NOT_STARTED) })
      if (!fresh || inTheWay) poll()
      return undefined
    } finally {
      update({ submitting: false })
    }
  }

  return {
    getState: () => state,
    subscribe(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    open() {
      poll()
      if (kind === 'public-adapt' && !state.job) void resumeActive()
      // A page that was loaded anew may have been greeted by now.
      repeatStops(state.job?.id)
      const stopListening = subscribeChanges((frame) => {
        if (frame === 'hello') repeatStops(state.job?.id)
        const isBack = frame === 'hello' && state.error === NOT_STARTED
        if (isBack && !state.job && !state.submitting) void findRunning()
      })
      return () => {
        version += 1
        stopListening()
        stopPolling()
      }
    },
    setOnComplete(callback) {
      onComplete = callback
    },
    start,
    clear() {
      version += 1
      stopPolling()
      refusal = ''
      memory.forget(state.job?.id)
      update({ job: null, result: null, error: '' })
      repeatStops()
    },
    adopt(answer) {
      if (!answer.job?.id) return
      version += 1
      refusal = ''
      accept(answer)
      repeatStops(answer.job.id)
      poll()
    },
    async cancel() {
      const { job } = state
      if (!job) return undefined
      // The research route knows a search by its keyword as well as by its id.
      const keyword = job.keyword === undefined ? {} : { keyword: job.keyword }
      return start({ action: 'cancel', jobId: job.id, ...keyword })
    },
    retry() {
      if (state.job) poll()
      else void findRunning()
    },
  }

  /** The answer to a start may have got lost, and not the start itself. */
  async function findRunning(): Promise<void> {
    const ownVersion = version
    try {
      const answer = await runningJob(kind, workspaceId)
      if (version !== ownVersion) return
      // Another creation, or none any more: the next try tells what became of this one.
      if (kind === 'public-adapt' && !isWishedFor(answer?.job, lastWish)) return
      refusal = answer?.job ? '' : NOTHING_RUNS
      if (answer?.job) {
        accept(answer)
        poll()
      } else update({ error: refusal })
    } catch {
      // The reason still holds.
    }
  }

  async function resumeActive(): Promise<void> {
    const ownVersion = version
    try {
      const { answer } = await requestJob(kind, { workspaceId })
      if (version !== ownVersion || !answer.job?.id) return
      accept(answer)
      poll()
    } catch {
      // A creation that runs on the service also shows in the activity center.
    }
  }
}

/** Those of other work, also of other brands. The service greets everyone when it is back. */
function repeatStops(followedId?: string): void {
  for (const { kind, workspaceId, jobId, body } of unheardStops()) {
    if (jobId === followedId) continue
    requestJob(kind, { body, workspaceId }).then(
      () => dropStop(jobId),
      (error) => error instanceof AppError && error.status && !couldNot(error) && dropStop(jobId),
    )
  }
}

async function runningJob(kind: LocalJobKind, workspaceId: string): Promise<JobAnswer | null> {
  if (kind === 'public-adapt') return localRequest(kind, null, undefined, workspaceId)
  const { searches } = await apiRequest<{ searches?: unknown }>('research/searches', undefined, {
    workspaceId,
  })
  const running = recordsOf(searches).find(({ status }) => !terminal(status))
  return running ? localRequest(kind, null, String(running.id), workspaceId) : null
}

function wakeResearch(): void {
  desktopBridge()
    ?.runPendingResearch?.()
    .catch(() => {})
}

/** The followed job survives a reload in the window, and the window in the browser. */
function createJobMemory(kind: LocalJobKind) {
  const key = `vazuved-research:${kind}:active:v2`
  const workspaceId = activeWorkspaceId()

  function attempt<T>(pick: () => Storage, use: (storage: ReturnType<typeof scopedStorage>) => T): T | null {
    try {
      return use(scopedStorage(pick(), workspaceId))
    } catch {
      return null
    }
  }
  const session = () => sessionStorage
  const local = () => localStorage
  const readFrom = (pick: () => Storage): LocalJob | null =>
    attempt(pick, (storage) => {
      const job: unknown = JSON.parse(storage.getItem(key) ?? 'null')
      return isRecord(job) && typeof job.id === 'string' ? (job as LocalJob) : null
    })

  return {
    read: () => readFrom(session) ?? readFrom(local),
    write({ id, sourceId, keyword, status, createdAt }: LocalJob): void {
      const text = JSON.stringify({ id, sourceId, keyword, status, createdAt })
      for (const pick of [session, local]) attempt(pick, (storage) => storage.setItem(key, text))
    },
    /** With an expected id, a newer job that another window remembers stays. */
    forget(expectedId?: string): void {
      attempt(session, (storage) => storage.removeItem(key))
      if (expectedId && readFrom(local)?.id !== expectedId) return
      attempt(local, (storage) => storage.removeItem(key))
    },
  }
}
