import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, listOf, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { MAX_SLIDES, MIN_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import { referenceFiles } from '../../src/models/references/reference-files.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { hasWorker } from '../core/work-priority.ts'
import type { CreationRecords } from './creation-records.ts'

export interface OriginalsCount {
  completed: number
  total: number
  complete: boolean
}

interface CaptureRequest {
  postId: string
  creationId: string
  workspaceId: string
  signal: AbortSignal
  onProgress(progress: OriginalsCount, message: string): void
}

export interface Originals {
  count(post: JsonRecord | null): Promise<OriginalsCount>
  /** Resolves when all originals of a post are on this computer. */
  capture(request: CaptureRequest): Promise<void>
}

export interface OriginalsOptions {
  store: DocumentStore
  records: CreationRecords
  media: { has(name: string): Promise<boolean> }
  /** Fetches what the post's addresses still give. */
  download: (post: JsonRecord & { id: string }, limit: number) => Promise<unknown>
  /** Asks for somebody who can look at the post itself. */
  wakeResearch: () => void
}

const pollMs = 2000
const timeoutMs = 180_000
const openStatuses: readonly unknown[] = ['pending', 'running', 'paused']

type ResearchJob = JsonRecord & { id: string }

/** Brings the pictures of a captured post onto this computer, in the research browser where that is needed. */
export function createOriginals(options: OriginalsOptions): Originals {
  const { store, records, media, download, wakeResearch } = options

  async function count(post: JsonRecord | null): Promise<OriginalsCount> {
    const files = referenceFiles(post)
    const captured = Number(recordOf(post?.raw).capturedSlides) || 0
    const total = Math.max(listOf(post?.slides).length, captured, files.length)
    const there = await Promise.all(
      files.map(async ({ index, url }) => ((await media.has(url.slice('/media/'.length))) ? index : 0)),
    )
    const saved = new Set(there.filter((index) => index >= 1 && index <= total))
    const complete = total >= MIN_SLIDES && total <= MAX_SLIDES && saved.size === total
    return { completed: saved.size, total, complete }
  }

  function queueCapture({ creationId, workspaceId }: CaptureRequest, post: JsonRecord): ResearchJob {
    const at = records.now()
    const text = 'Die Originale für deine eigene Version werden im Recherche-Browser gesichert.'
    const job = store.put<ResearchJob>('job', {
      id: randomUUID(),
      workspaceId,
      adaptationId: creationId,
      keyword: textForm(post.niche) || 'Vorlage',
      postUrls: [post.url],
      minShare: 0,
      minViews: 0,
      windowDays: 0,
      target: 1,
      excludePostIds: [],
      userInitiated: true,
      status: 'pending',
      createdAt: at,
      updatedAt: at,
      measured: 0,
      events: [{ at, text }],
    })
    wakeResearch()
    return job
  }

  return {
    count,
    async capture(request) {
      const { postId, creationId, signal, onProgress } = request
      const find = () => store.get<JsonRecord & { id: string }>('post', postId)
      const report = async (message?: string) => {
        const progress = await count(find())
        const { completed, total, complete } = progress
        onProgress(progress, message ?? `${completed} von ${total || '?'} Originalen gesichert.`)
        return complete
      }
      const fetchAgain = async () => {
        const post = find()
        if (post && listOf(post.slides).length >= MIN_SLIDES) await download(post, MAX_SLIDES)
      }
      if ((await count(find())).total > MAX_SLIDES) {
        throw new AppError(
          `Diese Vorlage hat mehr als ${MAX_SLIDES} Slides. Bitte eine kürzere Vorlage wählen.`,
        )
      }
      await fetchAgain()
      if (await report()) return

      const until = performance.now() + timeoutMs
      let captureId: string | undefined
      while (performance.now() < until) {
        if (signal.aborted) throw new AppError('Die Vorbereitung wurde abgebrochen.')
        const creation = records.find(creationId)
        if (creation?.status !== 'pending' && creation?.status !== 'preparing') {
          throw new AppError('Die Vorbereitung wurde angehalten.')
        }
        const jobs = store.cachedList<ResearchJob>('job')
        captureId ??= jobs.find(
          ({ adaptationId, status }) => adaptationId === creationId && openStatuses.includes(status),
        )?.id
        // Searches that have not begun wait for this creation, so it must not wait for them. What another brand or
        // another creation has left waiting for its person can't be seen here. Whoever goes on has seen to it: an old
        // search stays paused all the same, and would refuse every try.
        const waitsHere = (job: ResearchJob) =>
          !creation.startedAt &&
          job.status === 'paused' &&
          !job.adaptationId &&
          belongsToWorkspace(job, request.workspaceId)
        const open = jobs.filter((job) => waitsHere(job) || hasWorker(job))
        if (!captureId && open.length === 0) captureId = queueCapture(request, find() ?? {}).id
        const capture = captureId ? store.get<ResearchJob>('job', captureId) : null
        const watched = capture ?? open[0]
        refuseStuck(watched)
        const message = capture
          ? 'Originale werden direkt im Recherche-Browser gesichert.'
          : 'Eine laufende Recherche wird zuerst sicher abgeschlossen.'
        if (await report(message)) return
        if (capture?.status === 'done') {
          await fetchAgain()
          if (await report()) return
          const { completed, total } = await count(find())
          throw new AppError(
            `Nur ${completed} von ${total || '?'} Originalen verfügbar. Öffne die Vorlage im Recherche-Browser und versuche es erneut.`,
          )
        }
        await wait(pollMs, undefined, { signal, ref: false }).catch(() => {})
      }
      throw new AppError(
        'Der Recherche-Browser hat die Originale noch nicht vollständig gesichert. Öffne die Vorlage in der Mac-App, prüfe die Anmeldung und versuche es erneut. Gesicherte Bilder bleiben erhalten.',
      )
    },
  }
}

/** A search that waits for a person, or has given up, brings nothing any more. */
function refuseStuck(job: ResearchJob | undefined): void {
  const said = textForm(recordsOf(job?.events).at(-1)?.text)
  if (job?.status === 'paused') {
    throw new AppError(
      `Bitte im Recherche-Browser fortsetzen: ${said || 'Anmeldung oder Sicherheitsprüfung erforderlich.'}`,
    )
  }
  if (job?.status === 'error' || job?.status === 'cancelled') {
    throw new AppError(said || 'Die Originale konnten nicht erfasst werden.')
  }
}
