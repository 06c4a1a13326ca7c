import { setTimeout as wait } from 'node:timers/promises'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import { textForm, withoutTurns } from '../../src/models/core/text.ts'
import { isOpenCreation } from '../../src/models/creation/creation-job.ts'
import { SILENT_RESEARCH_MS } from '../../src/models/research/research-job.ts'
import type { CreationQueuePlace } from '../../src/models/status/creation-queue.ts'
import type { DocumentStore } from './document-store.ts'

export const PRIORITY_WAIT_STATUS = 'priority-wait'
/** A creation that has said nothing for so long no longer keeps others waiting. */
const staleMs = 2 * 60 * 60 * 1000
const yieldPollMs = 250
const yieldTimeoutMs = 120_000

/** Who may use the one browser and the AI: a creation goes before research. */
export interface LaneState {
  blocked: boolean
  /** The creation that holds the lane. */
  adaptation: JsonRecord | null
  /** The research job in its way. */
  researchJob: JsonRecord | null
  reason: '' | 'slideshow-adaptation'
}

export interface CreationBusy {
  error: string
  code: 'slideshow-adaptation-busy'
  adaptationId: string
}

export function activeAdaptation(adaptations: readonly JsonRecord[], at = Date.now()): JsonRecord | null {
  const holding = adaptations.filter((job) => {
    if (!isOpenCreation(job)) return false
    const changed = Date.parse(String(job.updatedAt ?? job.createdAt))
    return job.status !== 'running' || !(at - changed >= staleMs)
  })
  return holding.sort(byCreation)[0] ?? null
}

/** Whether somebody is reading pages for a search. A time still to come is from before the clock was set back. */
export function hasWorker({ status, updatedAt, createdAt }: JsonRecord, at = Date.now()): boolean {
  const lastSign = Date.parse(String(updatedAt ?? createdAt))
  return status === 'running' && Math.abs(at - lastSign) < SILENT_RESEARCH_MS
}

interface LaneWork {
  jobs: readonly JsonRecord[]
  adaptations: readonly JsonRecord[]
  at?: number
}

export function researchPriority({ jobs, adaptations, at = Date.now() }: LaneWork): LaneState {
  const adaptation = activeAdaptation(adaptations, at)
  const statuses = ['running', PRIORITY_WAIT_STATUS, 'pending']
  // Without its worker, a running search keeps nobody from the browser.
  const others = jobs.filter(
    (job) => job.adaptationId !== adaptation?.id && (job.status !== 'running' || hasWorker(job, at)),
  )
  const inTheWay = (status: string) => others.filter((job) => job.status === status).sort(byCreation)
  const researchJob = adaptation ? (statuses.flatMap(inTheWay)[0] ?? null) : null
  return {
    blocked: researchJob !== null,
    adaptation,
    researchJob,
    reason: researchJob ? 'slideshow-adaptation' : '',
  }
}

export function isPriorityWait(job: JsonRecord): boolean {
  return job.status === PRIORITY_WAIT_STATUS || job.pauseReason === 'slideshow-adaptation'
}

/** A waiting creation's place in the line, and whose creation goes first. Null for the one that is worked on. */
export function creationQueue(
  jobs: readonly JsonRecord[],
  job: JsonRecord,
  titleOf: (job: JsonRecord) => string,
): CreationQueuePlace | null {
  const active = (each: JsonRecord) => Boolean(each.id) && isOpenCreation(each)
  const working = (each: JsonRecord) =>
    each.status === 'running' || (each.status === 'preparing' && Boolean(each.preparationStage))
  if (!active(job) || working(job)) return null
  const line = jobs.filter(active).sort((a, b) => Number(working(b)) - Number(working(a)) || byCreation(a, b))
  const index = line.findIndex(({ id }) => id === job.id)
  const first = line[0]
  if (index < 1 || !first) return null
  return {
    position: index + 1,
    total: line.length,
    waitingFor: { id: String(first.id), title: clipText(titleOf(first), 100) },
  }
}

interface YieldWait<Lane> {
  read: () => Lane
  adaptationId: string
  signal?: AbortSignal
  intervalMs?: number
  timeoutMs?: number
}

/** Resolves once the running research has handed the browser over to the creation. */
export async function waitForResearchYield<Lane extends Pick<LaneState, 'researchJob'>>({
  read,
  adaptationId,
  signal,
  intervalMs = yieldPollMs,
  timeoutMs = yieldTimeoutMs,
}: YieldWait<Lane>): Promise<Lane> {
  const cancelled = () => new AppError('Die Vorbereitung wurde abgebrochen.')
  const until = performance.now() + timeoutMs
  while (true) {
    if (signal?.aborted) throw cancelled()
    const lane = read()
    const job = lane.researchJob
    if (!job || isPriorityWait(job) || job.adaptationId === adaptationId) return lane
    if (performance.now() >= until) {
      throw new AppError(
        'Die laufende Recherche hat die Übergabe für die Slideshow-Erstellung nicht bestätigt.',
      )
    }
    await wait(intervalMs, undefined, { signal }).catch(() => {
      throw cancelled()
    })
  }
}

export interface WorkPriority {
  priorityState(): LaneState
  /** What routes answer with status 409 instead of starting other heavy work; null when the lane is free. */
  creationBusy(): CreationBusy | null
  creationTitle(job: JsonRecord | null): string
  creationQueueFor(job: JsonRecord): CreationQueuePlace | null
  awaitCreationResearchYield(options: {
    adaptationId: string
    signal?: AbortSignal
  }): Promise<Pick<LaneState, 'researchJob' | 'adaptation'>>
}

/** The lane as the stored jobs tell it. Cheap enough to be asked several times a second. */
export function createWorkPriority(store: DocumentStore): WorkPriority {
  const priorityState = () =>
    researchPriority({ jobs: store.cachedList('job'), adaptations: store.cachedList('adaptation-job') })

  function creationTitle(job: JsonRecord | null): string {
    if (!job) return ''
    const named = job.title || job.idea
    if (named) return String(named)
    const post = store.get('post', String(job.sourceId ?? ''))
    const raw = isRecord(post?.raw) ? post.raw : {}
    // What was imported may hold anything there.
    const text = [post?.title, raw.title, post?.caption].map(textForm).find(Boolean) ?? ''
    return withoutTurns(text.replace(/\s+#\S+/g, '')).trim() || 'Deine Slideshow'
  }

  return {
    priorityState,
    creationBusy() {
      const { adaptation } = priorityState()
      return adaptation
        ? {
            error:
              'Gerade entsteht eine Slideshow, und sie hat Vorrang. Versuch es noch einmal, sobald sie fertig ist.',
            code: 'slideshow-adaptation-busy',
            adaptationId: String(adaptation.id),
          }
        : null
    },
    creationTitle,
    creationQueueFor: (job) => creationQueue(store.cachedList('adaptation-job'), job, creationTitle),
    awaitCreationResearchYield: (options) =>
      waitForResearchYield({
        ...options,
        read() {
          const { researchJob, adaptation } = priorityState()
          // A pending search has nothing to hand over: no worker is given it while the lane is held.
          return { researchJob: researchJob?.status === 'pending' ? null : researchJob, adaptation }
        },
      }),
  }
}

function byCreation(a: JsonRecord, b: JsonRecord): number {
  const order = (job: JsonRecord) => `${job.createdAt ?? ''} ${job.id ?? ''}`
  return order(a) < order(b) ? -1 : order(a) > order(b) ? 1 : 0
}
