import { stat } from 'node:fs/promises'
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { extname, join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import { textForm } from '../../src/models/core/text.ts'
import { PROJECT_MAX_MS } from '../../src/models/video/video-project.ts'
import type { ChangeHub } from '../core/change-events.ts'
import { streamFile } from '../core/http-cache.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import { analyzeBeats } from './beat-detection.ts'
import { type ExportJob, type ExportJobs, missingFiles } from './export-jobs.ts'
import type { MusicLibrary } from './music-library.ts'
import type { VideoProjectStore } from './project-store.ts'
import { VOICE_OVER_TYPES, type VoiceOvers } from './voice-overs.ts'

interface StudioRoutesOptions {
  refusePurged: (draftId: string) => void
  changes: Pick<ChangeHub, 'record'>
  projects: VideoProjectStore
  voiceOvers: VoiceOvers
  exports: ExportJobs
  music: Pick<MusicLibrary, 'resolveSelection'>
}

const family = '/api/video-studio/'
const projectPath = /^project\/([\w-]{1,80})$/
const voicePath = /^voiceover\/([0-9a-f-]{36})$/
const exportPath = /^export\/([0-9a-f-]{36})(?:\/([a-z]+))?$/

const limits = { project: 4_000_000, voiceOver: 110_000_000, picture: 24_000_000 }

/** Video projects, recordings, beats and exports for the video studio. */
export function createVideoStudioRoutes({
  refusePurged,
  changes,
  projects,
  voiceOvers,
  exports: jobs,
  music,
}: StudioRoutesOptions): RouteHandler {
  async function measureBeats(input: JsonRecord): Promise<JsonRecord> {
    const voiceOverId = textForm(input.voiceOverId)
    const trackId = textForm(input.trackId)
    const startMs = voiceOverId ? 0 : Math.max(0, Math.round(Number(input.excerptStartMs) || 0))
    const file = voiceOverId
      ? await voiceOvers.find(voiceOverId)
      : trackId && (await music.resolveSelection({ trackId, excerptStart: startMs / 1000 })).assetPath
    if (!file) throw new AppError('Keine Musik ausgewählt.')
    const durationMs = clamp(Math.round(Number(input.durationMs) || 60_000), 2000, PROJECT_MAX_MS)
    const analysis = await analyzeBeats(file, { startMs, durationMs })
    return { ...analysis, sourceKey: `${voiceOverId || trackId}:${startMs}` }
  }

  /** False for an action that doesn't exist. */
  async function answerExport(
    request: IncomingMessage,
    response: ServerResponse,
    job: ExportJob,
    action: string,
  ): Promise<boolean> {
    switch (`${request.method} ${action}`) {
      case 'GET ':
        json(response, 200, publicJob(job))
        return true
      case 'POST file': {
        const { name, data } = await body(request, limits.picture)
        await jobs.receive(job, name, data)
        json(response, 200, { ok: true, received: job.received.size, total: job.files.length })
        return true
      }
      case 'POST render': {
        const missing = missingFiles(job)
        if (job.status !== 'uploading') json(response, 200, publicJob(job))
        else if (missing.length > 0) json(response, 400, { error: 'Es fehlen noch Bilder.', missing })
        else {
          await jobs.start(job)
          // It may have begun meanwhile.
          json(response, 202, publicJob({ ...job, status: 'queued' }))
        }
        return true
      }
      case 'POST cancel':
        await jobs.remove(job)
        json(response, 200, { ok: true })
        return true
      case 'GET video':
      case 'GET srt':
        await sendExport(request, response, job, action === 'srt')
        return true
      default:
        return false
    }
  }

  return async (request, response, context) => {
    if (!context.path.startsWith(family)) return false
    const { method } = request
    const path = context.path.slice(family.length)

    const draftId = projectPath.exec(path)?.[1]
    if (draftId && method === 'GET') {
      json(response, 200, { project: await projects.read(draftId) })
      return true
    }
    if (draftId && method === 'POST') {
      const { project, baseRevision } = await body(request, limits.project)
      refusePurged(draftId)
      const saved = await projects.save(draftId, project, baseRevision)
      if (!saved.conflict) changes.record('video-project')
      json(response, saved.conflict ? 409 : 200, saved)
      return true
    }
    if (method === 'POST' && path === 'voiceover') {
      const { name, data } = await body(request, limits.voiceOver)
      json(response, 200, await voiceOvers.save(name, data))
      return true
    }
    const fileId = voicePath.exec(path)?.[1]
    if (fileId && method === 'GET') {
      await sendVoiceOver(request, response, await voiceOvers.find(fileId))
      return true
    }
    if (method === 'POST' && path === 'beats') {
      json(response, 200, await measureBeats(await body(request)))
      return true
    }
    if (method === 'POST' && path === 'export') {
      const { plan } = await body(request, limits.project)
      json(response, 200, publicJob(await jobs.create(plan)))
      return true
    }
    const [, exportId, action = ''] = exportPath.exec(path) ?? []
    if (!exportId) return false
    const job = jobs.find(exportId)
    if (!job) throw new AppError('Export nicht gefunden.', { status: 404 })
    return answerExport(request, response, job, action)
  }
}

function publicJob({ id, status, progress, error, files, received, result }: ExportJob): JsonRecord {
  return {
    id,
    status,
    progress,
    error: error || null,
    files,
    received: [...received],
    result: result && {
      bytes: result.bytes,
      durationMs: result.durationMs,
      srt: result.srt,
      sha256: result.sha256,
      encoder: result.encoder,
      loudness: { integrated: result.loudness.integrated, truePeak: result.loudness.truePeak },
    },
  }
}

async function sendExport(
  request: IncomingMessage,
  response: ServerResponse,
  { status, dir, plan }: ExportJob,
  isSubtitles: boolean,
): Promise<void> {
  if (status !== 'done') throw new AppError('Der Export ist noch nicht fertig.', { status: 409 })
  const name = `Radarez-${plan.preset}-${plan.fps}fps.${isSubtitles ? 'srt' : 'mp4'}`
  const file = join(dir, isSubtitles ? 'captions.srt' : 'video.mp4')
  await sendFile(request, response, file, 'Datei nicht gefunden.', {
    'Content-Type': isSubtitles ? 'application/x-subrip; charset=utf-8' : 'video/mp4',
    'Content-Disposition': `attachment; filename="${name}"`,
    'Cache-Control': 'no-store',
  })
}

async function sendVoiceOver(
  request: IncomingMessage,
  response: ServerResponse,
  file: string | null,
): Promise<void> {
  const type = VOICE_OVER_TYPES[extname(file ?? '').toLowerCase()] ?? 'application/octet-stream'
  await sendFile(request, response, file, 'Voice-over nicht gefunden.', {
    'Content-Type': type,
    // Players begin in the middle only then.
    'Accept-Ranges': 'bytes',
    'Cache-Control': 'private, max-age=3600',
  })
}

async function sendFile(
  request: IncomingMessage,
  response: ServerResponse,
  file: string | null,
  missing: string,
  headers: OutgoingHttpHeaders,
): Promise<void> {
  const info = file && (await stat(file).catch(() => null))
  if (!file || !info) throw new AppError(missing, { status: 404 })
  await streamFile(request, response, { file, size: info.size, headers })
}
