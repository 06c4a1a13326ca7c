import { randomUUID } from 'node:crypto'
import { failureFields, type Recovery } from '../../src/models/ai/recovery.ts'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { untilStored } from '../core/until-stored.ts'
import type { CutoutSticker } from './cutout-program.ts'
import type { ImportStickerAsset, StickerAsset } from './sticker-import.ts'
import { type StickerPng, validateStickerPNG } from './sticker-png.ts'

export const MAX_PROMPT_LENGTH = 800
const maxWaiting = 8
/** How soon a sticker that waits for a creation looks again. */
const waitMs = 2000
const dayMs = 24 * 60 * 60 * 1000
/** What the cut-out program says of a picture without one. */
const NO_SUBJECT = 'found no foreground'

type StickerStatus = 'pending' | 'running' | 'completed' | 'failed' | 'cancelled'

/** A wish for a sticker in words, and what became of it. */
export interface StickerJob {
  id: string
  status: StickerStatus
  workspaceId: string
  name: string
  prompt: string
  /** The slideshow that it was wished for. */
  draftId?: string
  createdAt: string
  updatedAt: string
  /** Names its picture. Another try has the same one, unless that is of no use. */
  orderId?: string
  /** Names the run that works on it; a run that was overtaken finds another one. */
  token?: string | null
  asset?: Pick<StickerAsset, 'id' | 'url' | 'name' | 'width' | 'height'>
  /** What the provider made, kept as evidence, and what was cut out of it. */
  generatedPath?: string
  cutoutPath?: string | null
  alpha?: JsonRecord
  error?: string | null
  errorDetail?: string
  recovery?: Recovery | null
  cancelledAt?: string
}

/** A picture file on this computer. */
export interface GeneratedSticker {
  path: string
  generator: string
  provider: string | null
  model: string | null
}

export type GenerateSticker = (request: {
  prompt: string
  workspaceId: string
  /** A picture that was paid for and never became a sticker is found again. */
  orderId: string
  signal: AbortSignal
}) => Promise<GeneratedSticker>

interface StickerJobsOptions {
  store: Pick<DocumentStore, 'get' | 'put' | 'cachedList' | 'list'>
  now: () => string
  generateImage: GenerateSticker
  cutout: CutoutSticker
  importAsset: ImportStickerAsset
  /** While something else needs the AI first. */
  mustWait: () => boolean
}

export interface StickerJobs {
  /** The same wish of the same brand is one job while it waits or runs. */
  start(prompt: string, workspaceId: string, draftId?: string): StickerJob
  /** Changes nothing about a job that has ended or whose sticker is just being saved. */
  cancel(id: string): StickerJob | null
  getPublic(id: string): JsonRecord | null
  /** The id of the last one that was wished for in a slideshow. */
  lastOf(draftId: string, workspaceId: string): string | null
  /** Whether one is being made, which would be paid for in vain if the service ended. */
  busy(): boolean
  /** Ends what waits, too: in an older copy of the library it may have been made since. */
  holdBack(): void
  /** Ends what an earlier process left running, and goes on with what waits. */
  recover(): void
}

export function createStickerJobs(options: StickerJobsOptions): StickerJobs {
  const { store, now, generateImage, cutout, importAsset, mustWait } = options
  const running = new Map<string, AbortController>()
  const importing = new Set<string>()
  let isLookingLater = false

  const find = (id: string) => store.get<StickerJob>('sticker-job', id)
  const save = (job: StickerJob, changes: Partial<StickerJob>) =>
    store.put('sticker-job', { ...job, ...changes, updatedAt: now() })
  const isOpen = ({ status }: StickerJob) => status === 'pending' || status === 'running'

  function pumpSoon(): void {
    setImmediate(() =>
      pump().catch((error) => {
        console.error('Sticker jobs stopped:', messageOf(error))
        // What waits goes on once there is room.
        if (storageProblem(error)) pumpLater()
      }),
    )
  }

  function pumpLater(): void {
    if (isLookingLater) return
    isLookingLater = true
    setTimeout(() => {
      isLookingLater = false
      pumpSoon()
    }, waitMs).unref()
  }

  /** Works on one job at a time, the oldest first. */
  async function pump(): Promise<void> {
    if (running.size > 0) return
    const [next] = store
      .cachedList<StickerJob>('sticker-job')
      .filter(({ status }) => status === 'pending')
      .sort((a, b) => (a.createdAt < b.createdAt ? -1 : 1))
    if (!next) return
    if (mustWait()) return pumpLater()
    const job = save(next, { status: 'running', token: randomUUID() })
    const controller = new AbortController()
    running.set(job.id, controller)
    try {
      await run(job, controller.signal)
    } catch (error) {
      const failure = {
        status: 'failed',
        error: 'sticker-generation-failed',
        ...failureFields(error),
      } as const
      await untilStored(() => finish(job, failure))
    } finally {
      running.delete(job.id)
      pumpSoon()
    }
  }

  /** Null once somebody cancelled the job or another run took it over. */
  function current({ id, token }: StickerJob): StickerJob | null {
    const job = find(id)
    return job?.status === 'running' && job.token === token ? job : null
  }

  function finish(claimed: StickerJob, changes: Partial<StickerJob>): void {
    const job = current(claimed)
    if (job) save(job, { ...changes, token: null })
  }

  async function run(job: StickerJob, signal: AbortSignal): Promise<void> {
    const { prompt, name, workspaceId, orderId = job.id } = job
    const picture = await generateImage({ prompt, workspaceId, orderId, signal })
    if (!current(job)) return
    const sticker = await isolate(picture.path, signal)
    if ('refusal' in sticker) {
      const { refusal, cutoutPath } = sticker
      return finish(job, {
        status: 'failed',
        error: 'invalid-sticker-alpha',
        errorDetail: refusal,
        generatedPath: picture.path,
        cutoutPath,
      })
    }
    if (!current(job)) return
    const { png, cutoutPath } = sticker
    const { generator, provider, model } = picture
    // From here on a cancel comes too late: it would leave a picture behind that belongs to no job.
    importing.add(job.id)
    try {
      const { transparentRatio, opaqueRatio, borderTransparentRatio } = png
      const source = { ...png, name, workspaceId, generator, provider, model }
      // In one write: after a crash, no job may ask for a sticker again that is there.
      await importAsset(source, ({ id, url, name, width, height }) =>
        finish(job, {
          status: 'completed',
          asset: { id, url, name, width, height },
          generatedPath: picture.path,
          cutoutPath,
          alpha: { transparentRatio, opaqueRatio, borderTransparentRatio },
          error: null,
        }),
      )
    } finally {
      importing.delete(job.id)
    }
  }

  /** The picture as it is when it is cut out already, else its subject. No other provider is asked. */
  async function isolate(
    path: string,
    signal: AbortSignal,
  ): Promise<
    { png: StickerPng; cutoutPath: string | null } | { refusal: string; cutoutPath: string | null }
  > {
    let cutoutPath: string | null = null
    try {
      return { png: await validateStickerPNG(path), cutoutPath }
    } catch (reason) {
      try {
        cutoutPath = (await cutout(path, { signal })).path
        return { png: await validateStickerPNG(cutoutPath), cutoutPath }
      } catch (error) {
        const refusal = `${messageOf(reason)} Lokales Vision-Freistellen fehlgeschlagen: ${messageOf(error)}`
        return { refusal, cutoutPath }
      }
    }
  }

  /** Of the last try, whose picture may be there already: it ended early, or could not be cut out on this computer. */
  function unusedOrder(prompt: string, workspaceId: string): string | undefined {
    const last = store
      .cachedList<StickerJob>('sticker-job')
      .filter((job) => job.workspaceId === workspaceId && job.prompt === prompt)
      .reduce<StickerJob | null>((a, b) => (a && a.createdAt > b.createdAt ? a : b), null)
    if (!last || last.status === 'completed') return undefined
    const { id, orderId, error, cutoutPath, errorDetail } = last
    const wasTriedAgain = error === 'invalid-sticker-alpha' && orderId !== id
    return cutoutPath || errorDetail?.includes(NO_SUBJECT) || wasTriedAgain ? undefined : orderId
  }

  function endLeft(isLeft: (job: StickerJob) => boolean): void {
    for (const job of store.list<StickerJob>('sticker-job').filter(isLeft)) {
      save(job, {
        status: 'failed',
        token: null,
        error: 'worker-restarted',
        errorDetail: 'Der Sticker-Worker wurde neu gestartet; bitte ausdrücklich erneut anfordern.',
      })
    }
  }

  return {
    start(wish, workspaceId, draftId) {
      const prompt = wish.trim()
      if (!prompt) throw new AppError('Ein Sticker-Bildbrief fehlt.')
      const open = store.cachedList<StickerJob>('sticker-job').filter(isOpen)
      const same = open.find((job) => job.workspaceId === workspaceId && job.prompt === prompt)
      if (same) {
        pumpSoon()
        return same
      }
      if (prompt.length > MAX_PROMPT_LENGTH) {
        throw new AppError(`Der Sticker-Bildbrief darf höchstens ${MAX_PROMPT_LENGTH} Zeichen enthalten.`)
      }
      if (open.length >= maxWaiting) throw new AppError('Zu viele Sticker-Aufträge warten bereits.')
      const createdAt = now()
      const id = randomUUID()
      const job = store.put<StickerJob>('sticker-job', {
        id,
        orderId: unusedOrder(prompt, workspaceId) ?? id,
        status: 'pending',
        workspaceId,
        name: clipText(prompt, 80),
        prompt,
        ...(draftId && { draftId }),
        createdAt,
        updatedAt: createdAt,
      })
      pumpSoon()
      return job
    },

    cancel(id) {
      const job = find(id)
      if (!job || !isOpen(job) || importing.has(id)) return job
      running.get(id)?.abort()
      return save(job, { status: 'cancelled', token: null, error: 'cancelled', cancelledAt: now() })
    },

    getPublic(id) {
      const job = find(id)
      if (!job) return null
      const { status, name, prompt, asset, createdAt, updatedAt, cancelledAt } = job
      const { error, errorDetail, recovery } = job
      const failure = { error, errorDetail, recovery }
      const waitsForCreation = status === 'pending' && mustWait()
      return {
        id,
        status,
        name,
        prompt,
        asset,
        ...failure,
        createdAt,
        updatedAt,
        cancelledAt,
        ...(waitsForCreation && { waitsForCreation }),
      }
    },

    lastOf(draftId, workspaceId) {
      const own = store
        .cachedList<StickerJob>('sticker-job')
        .filter((job) => job.draftId === draftId && job.workspaceId === workspaceId)
        .sort((a, b) => (a.createdAt < b.createdAt ? -1 : 1))
      const last = own.at(-1)
      // As in the activity list, how it ended is news for a day.
      const isNews = last && (isOpen(last) || Date.parse(now()) - Date.parse(last.updatedAt) < dayMs)
      return isNews ? last.id : null
    },

    busy: () => store.cachedList<StickerJob>('sticker-job').some(({ status }) => status === 'running'),

    holdBack: () => endLeft(isOpen),

    recover() {
      endLeft(({ status }) => status === 'running')
      pumpSoon()
    },
  }
}
