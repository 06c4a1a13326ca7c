import { createHash } from 'node:crypto'
import { basename, join } from 'node:path'
import { recoveryOf } from '../../src/models/ai/recovery.ts'
import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { listOf, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { MAX_SLIDES, MIN_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import { type ReferenceFile, referenceFiles } from '../../src/models/references/reference-files.ts'
import type { ReferencePost } from '../../src/models/references/reference-post.ts'
import { needsReferenceReanalysis } from '../../src/models/slide/source-analysis.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { analysisInput } from './analysis-input.ts'
import {
  type AnalysisCheckpoint,
  type AnalysisProgress,
  analysisCancelled,
  analyzeReference,
  type BatchTiming,
} from './reference-analysis.ts'
import { createSharedWork } from './shared-work.ts'

/** Part of every signature: with another one, everything is read anew. */
const policy = 'per-slide-style-meaning-v4'
const readTimeoutMs = 15_000

interface Original extends ReferenceFile {
  path: string
  bytes: Buffer
  signature: string
}

interface Snapshot {
  post: ReferencePost
  originals: Original[]
  signature: string
}

export interface AnalysisListener {
  onProgress?(progress: AnalysisProgress): void
  onBatch?(timing: BatchTiming): void
}

/**
 * Reads the saved originals of a captured post once for everyone who asks, and keeps what they say on the post. Several
 * brands may have captured it: the AI of the one that asks first reads it.
 */
export type AnalyzePost = (
  postId: string,
  options?: AnalysisListener & { workspaceId?: string; signal?: AbortSignal },
) => Promise<ReferencePost>

interface SourceAnalysisOptions {
  store: Pick<DocumentStore, 'get' | 'put'>
  data: string
  /** The bytes of a saved original, fetched once more when it got lost. */
  readMedia: (path: string) => Promise<Buffer>
  generate: GenerateSelected
  now: () => string
}

export function createSourceAnalysis(options: SourceAnalysisOptions): AnalyzePost {
  const { store, data, readMedia, generate, now } = options
  const shared = createSharedWork<ReferencePost>(analysisCancelled)
  /** Who listens to the analysis of a post, and what they heard last. */
  const audiences = new Map<string, { listeners: Set<AnalysisListener>; last?: AnalysisProgress }>()

  function tell(postId: string, say: (listener: AnalysisListener) => void): void {
    for (const listener of audiences.get(postId)?.listeners ?? []) {
      try {
        say(listener)
      } catch (error) {
        // A listener's trouble must not cost everyone the analysis.
        console.error('Template analysis not reported:', messageOf(error))
      }
    }
  }

  function findCheckpoint(postId: string): unknown {
    try {
      return store.get('reference-analysis', postId)
    } catch {
      // A damaged one costs a second reading, not the template.
      return null
    }
  }

  async function takeSnapshot(postId: string, signal: AbortSignal): Promise<Snapshot> {
    const post = store.get<ReferencePost>('post', postId)
    if (!post) throw new AppError('Die Vorlage fehlt auf diesem Mac.')
    const files = referenceFiles(post)
    const captured = Number(recordOf(post.raw).capturedSlides) || 0
    const count = Math.max(captured, listOf(post.slides).length, files.length)
    if (count < MIN_SLIDES || count > MAX_SLIDES || files.length < count) {
      throw new AppError(
        `Zuerst alle Originalbilder sichern (${files.length}/${count || 'unbekannt'}; unterstützt: 2–${MAX_SLIDES}).`,
        { code: 'originals-missing' },
      )
    }
    const originals: Original[] = []
    // One after another: a cloud drive would otherwise fetch all of them at once.
    for (const file of files) {
      const path = join(data, 'media', basename(file.url))
      const bytes = await readOriginal(path, file.index, signal)
      const signature = createHash('sha256')
        .update(policy)
        .update(textForm(post.caption))
        .update(JSON.stringify(file))
        .update(bytes)
        .digest('hex')
      originals.push({ ...file, path, bytes, signature })
    }
    return { post, originals, signature: JSON.stringify(originals.map(({ signature }) => signature)) }
  }

  async function readOriginal(path: string, index: number, signal: AbortSignal): Promise<Buffer> {
    const late = Promise.withResolvers<never>()
    const giveUp = () => late.reject(analysisCancelled())
    const timer = setTimeout(() => late.reject(new Error('No answer in time.')), readTimeoutMs)
    signal.addEventListener('abort', giveUp, { once: true })
    try {
      return await Promise.race([readMedia(path), late.promise])
    } catch (cause) {
      throw signal.aborted ? analysisCancelled() : unreadable(index, cause)
    } finally {
      clearTimeout(timer)
      signal.removeEventListener('abort', giveUp)
    }
  }

  async function analyze(
    postId: string,
    workspaceId: string | undefined,
    signal: AbortSignal,
  ): Promise<ReferencePost> {
    const onProgress = (progress: AnalysisProgress) => {
      const audience = audiences.get(postId)
      if (audience) audience.last = progress
      tell(postId, ({ onProgress: listen }) => listen?.(progress))
    }
    const { post, originals, signature } = await takeSnapshot(postId, signal)
    if (post.analysisSignature === signature && !needsReferenceReanalysis(post.blueprint)) {
      const { length: total } = originals
      onProgress({ completed: total, total, done: originals.map((_, position) => position) })
      return post
    }
    const blueprint = await analyzeReference({
      originals,
      policy,
      now,
      signal,
      loadCheckpoint: () => findCheckpoint(postId),
      saveCheckpoint: (checkpoint: AnalysisCheckpoint) =>
        store.put('reference-analysis', { ...checkpoint, id: postId }),
      onProgress,
      onBatch: (timing) => tell(postId, ({ onBatch }) => onBatch?.(timing)),
      async analyzeBatch({ originals: batch, positions }) {
        const images = await Promise.all(
          batch.map((original) =>
            analysisInput({ ...original, data, signal }).catch((cause) => {
              throw signal.aborted ? analysisCancelled() : unreadable(original.index, cause)
            }),
          ),
        )
        return generate(
          {
            task: 'reference',
            kind: 'vision',
            workspaceId: workspaceId ?? (textForm(post.workspaceId) || undefined),
            images,
            imageCount: batch.length,
            caption: textForm(post.caption),
            language: 'de',
            sourcePositions: positions.map((position) => position + 1),
            sourceSlideCount: originals.length,
          },
          { signal },
        ).catch(refuseReading)
      },
    })
    const current = await takeSnapshot(postId, signal)
    // Somebody may have written to the post while its last original was read.
    const latest = store.get<ReferencePost>('post', postId)
    if (current.signature !== signature || !latest || !hasSameOriginals(latest, current.post)) {
      throw new AppError(
        'Die Originalbilder wurden geändert. Bitte die Analyse erneut starten; veraltete Ergebnisse wurden nicht übernommen.',
      )
    }
    return store.put('post', { ...latest, blueprint, analysisSignature: signature })
  }

  return async (postId, { workspaceId, signal, ...listener } = {}) => {
    const audience = audiences.get(postId) ?? { listeners: new Set() }
    audiences.set(postId, audience)
    audience.listeners.add(listener)
    if (audience.last) listener.onProgress?.(audience.last)
    try {
      return await shared.join(postId, (all) => analyze(postId, workspaceId, all), signal)
    } finally {
      audience.listeners.delete(listener)
      if (audience.listeners.size === 0) audiences.delete(postId)
    }
  }
}

function unreadable(index: number, cause: unknown): AppError {
  return new AppError(
    `Originalbild ${index} ist auf diesem Mac gerade nicht lesbar. Bitte die Originale lokal verfügbar machen und erneut versuchen. Gespeicherte Analyseschritte bleiben erhalten.`,
    { cause },
  )
}

/** Its person can't change the pictures, whatever topic they choose. */
export function refuseReading(cause: unknown): never {
  if (recoveryOf(cause) !== 'topic') throw cause
  const message = 'Die KI hat Bilder dieser Vorlage abgelehnt. Wähle eine andere KI oder eine andere Vorlage.'
  throw new AppError(message, { cause, details: { recovery: 'settings' } })
}

function hasSameOriginals(left: ReferencePost, right: ReferencePost): boolean {
  const [one, other] = [left, right].map((post) => JSON.stringify([referenceFiles(post), post.caption]))
  return one === other
}
