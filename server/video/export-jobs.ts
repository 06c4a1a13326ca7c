import { randomUUID } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import type { RenderProgress } from '../../src/models/video/publishing-video.ts'
import { makeFolder, requireLibrary } from '../core/library-place.ts'
import { fileBytes } from '../core/reply.ts'
import { createWorkQueue } from '../core/work-queue.ts'
import { type ExportResult, renderExport } from './export-renderer.ts'
import { ToolError } from './media-tools.ts'
import type { MusicLibrary } from './music-library.ts'
import { type CheckedPlan, isExportFileName, requiredFiles, validatePlan } from './plan-check.ts'
import type { VoiceOvers } from './voice-overs.ts'

const keptMs = 6 * 60 * 60 * 1000

export type ExportStatus = 'uploading' | 'queued' | 'rendering' | 'done' | 'failed' | 'claimed'

export interface ExportJob {
  id: string
  dir: string
  plan: CheckedPlan
  status: ExportStatus
  files: string[]
  received: Set<string>
  progress: RenderProgress | null
  error: string
  result: ExportResult | null
  createdAt: number
  cancel: AbortController
}

/** An uploaded export that a publication takes over. */
export interface ClaimedUpload {
  plan: CheckedPlan
  dir: string
  files: string[]
  voiceOverPath: string | null
}

interface ExportJobsOptions {
  data: string
  music: Pick<MusicLibrary, 'resolveSelection'>
  voiceOvers: VoiceOvers
  render?: typeof renderExport
  now?: () => number
}

export type ExportJobs = ReturnType<typeof createExportJobs>

/** The exports of the video studio: uploaded picture by picture, then rendered one at a time. */
export function createExportJobs({
  data,
  music,
  voiceOvers,
  render = renderExport,
  now = Date.now,
}: ExportJobsOptions) {
  const root = join(data, 'video-exports')
  const jobs = new Map<string, ExportJob>()
  const inTurn = createWorkQueue()

  /** Ends whatever runs for a job, and removes its files. */
  async function remove(job: ExportJob): Promise<void> {
    jobs.delete(job.id)
    job.cancel.abort(new AppError('Der Export wurde abgebrochen.'))
    // A render that is under way removes them itself, once its last process has ended.
    if (job.status !== 'rendering') await rm(job.dir, { recursive: true, force: true })
  }

  async function voiceOverOf({ audio }: CheckedPlan): Promise<string | null> {
    if (!audio.voiceOver) return null
    const path = await voiceOvers.find(audio.voiceOver.fileId)
    if (!path) throw new AppError('Voice-over nicht gefunden.')
    return path
  }

  async function musicOf({ audio }: CheckedPlan): Promise<string | null> {
    if (!audio.music) return null
    const { trackId, excerptStartMs } = audio.music
    return (await music.resolveSelection({ trackId, excerptStart: excerptStartMs / 1000 })).assetPath
  }

  async function run(
    job: ExportJob,
    sound: Pick<ClaimedUpload, 'voiceOverPath'> & { musicPath: string | null },
  ) {
    if (job.cancel.signal.aborted) return
    job.status = 'rendering'
    try {
      job.result = await render({
        plan: job.plan,
        dir: job.dir,
        ...sound,
        signal: job.cancel.signal,
        onProgress: (progress) => {
          job.progress = progress
        },
      })
      job.status = 'done'
    } catch (error) {
      job.error = lastWords(lostLibrary(job) ?? storageProblem(error) ?? error)
      job.status = 'failed'
    }
    // What stays is removed at the next start.
    await tidy(job).catch(() => {})
  }

  /** Pictures take far more room than their film, and a failed film none at all. */
  async function tidy({ dir, files, status, cancel }: ExportJob): Promise<void> {
    if (status === 'failed' || cancel.signal.aborted) return rm(dir, { recursive: true, force: true })
    for (const name of files) await rm(join(dir, name), { force: true })
  }

  return {
    find: (id: string): ExportJob | undefined => jobs.get(id),

    async create(sentPlan: unknown): Promise<ExportJob> {
      const plan = validatePlan(sentPlan)
      const id = randomUUID()
      const job: ExportJob = {
        id,
        dir: join(root, id),
        plan,
        status: 'uploading',
        files: requiredFiles(plan),
        received: new Set(),
        progress: null,
        error: '',
        result: null,
        createdAt: now(),
        cancel: new AbortController(),
      }
      await makeFolder(job.dir)
      const old = [...jobs.values()].filter(({ createdAt }) => createdAt < now() - keptMs)
      jobs.set(id, job)
      for (const job of old) await remove(job)
      return job
    },

    async receive(job: ExportJob, name: unknown, data: unknown): Promise<void> {
      if (!isExportFileName(name) || !job.files.includes(name)) throw new AppError('Unerwartete Datei.')
      requireUploading(job)
      const bytes = fileBytes(data)
      if (!isPng(bytes)) throw new AppError('Ungültiges Bild.')
      requireLibrary(job.dir)
      await writeFile(join(job.dir, name), bytes, { mode: 0o600 })
      job.received.add(name)
    },

    /** Queues the render; a job that has left its upload behind stays as it is. */
    async start(job: ExportJob): Promise<void> {
      const voiceOverPath = await voiceOverOf(job.plan)
      const musicPath = await musicOf(job.plan)
      if (job.status !== 'uploading' || job.cancel.signal.aborted) return
      job.status = 'queued'
      void inTurn(() => run(job, { musicPath, voiceOverPath }))
    },

    remove,

    /** Hands the files of a whole upload to a publication. From here on nobody can change them. */
    async claim(id: string): Promise<ClaimedUpload> {
      const job = jobs.get(id)
      if (job?.status !== 'uploading' || missingFiles(job).length > 0) {
        throw new AppError(
          'Das Video-Projekt ist noch nicht vollständig hochgeladen. Bitte erneut veröffentlichen.',
        )
      }
      job.status = 'claimed'
      try {
        const voiceOverPath = await voiceOverOf(job.plan)
        jobs.delete(id)
        return { plan: job.plan, dir: job.dir, files: [...job.files], voiceOverPath }
      } catch (error) {
        job.status = 'uploading'
        throw error
      }
    },

    /** After a restart nobody knows the exports of the run before. */
    clearLeftOver: () => rm(root, { recursive: true, force: true }),
  }
}

/** Programs only say that a file is missing. */
function lostLibrary({ dir }: ExportJob): AppError | null {
  try {
    requireLibrary(dir)
    return null
  } catch (error) {
    return storageProblem(error)
  }
}

function requireUploading({ status }: ExportJob): void {
  if (status !== 'uploading') throw new AppError('Der Export läuft bereits.', { status: 409 })
}

export function missingFiles({ files, received }: ExportJob): string[] {
  return files.filter((name) => !received.has(name))
}

export function isPng(bytes: Buffer): boolean {
  return bytes.length >= 8 && bytes.subarray(0, 4).equals(Buffer.from([0x89, 0x50, 0x4e, 0x47]))
}

/** What a failed program said last. */
function lastWords(error: unknown): string {
  const text = error instanceof ToolError ? error.stderr || error.message : messageOf(error)
  const lines = text.split(/\r?\n/).filter((line) => line.trim() !== '')
  return lines.slice(-2).join(' ').slice(0, 300) || 'Export fehlgeschlagen.'
}
