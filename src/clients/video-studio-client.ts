import { AppError } from '../models/core/app-error.ts'
import { isRecord } from '../models/core/json.ts'
import type { ExportPlan } from '../models/video/export-plan.ts'
import { PROJECT_MAX_MS, type VideoProject } from '../models/video/video-project.ts'
import { askOnce } from './ask-once.ts'
import { apiRequest, type JsonRequestOptions } from './json-request.ts'
import { invalidatePublicationHistory, peekPublicationHistory } from './publication-history-client.ts'
import { withFiles } from './with-files.ts'
import { lastingFetch } from './workspace-scope.ts'

// One function for each route of the video studio. Projects belong to a draft, whatever brand is open: a save
// on its way must not end with a change of brand.

const ask = <Reply>(path: string, body?: unknown, options?: JsonRequestOptions): Promise<Reply> =>
  apiRequest<Reply>(`video-studio/${path}`, body, { ...options, fetchImpl: lastingFetch })

const projectPath = (draftId: string) => `project/${encodeURIComponent(draftId)}`

export async function loadProject(draftId: string): Promise<VideoProject | null> {
  const { project } = await ask<{ project: VideoProject | null }>(projectPath(draftId))
  return project
}

export interface SavedProject {
  project: VideoProject
  /** Somebody else saved first: the project is theirs, and nothing was stored. */
  conflict: boolean
}

/** Browsers end requests that outlive their page and are longer than this. */
const MAX_KEEPALIVE_LENGTH = 60_000
/** A line that died in silence never answers, and later saves would wait for it. */
const SAVE_TIMEOUT_MS = 20_000

export async function saveProject(
  draftId: string,
  project: VideoProject,
  baseRevision: number,
  { keepalive = false }: { keepalive?: boolean } = {},
): Promise<SavedProject> {
  const body = { project, baseRevision }
  const outlives = keepalive && JSON.stringify(body).length < MAX_KEEPALIVE_LENGTH
  try {
    const saved = await ask<{ project: VideoProject }>(projectPath(draftId), body, {
      keepalive: outlives,
      timeoutMs: SAVE_TIMEOUT_MS,
    })
    // A post that waits may have been reviewed with another film.
    if (peekPublicationHistory()?.some((post) => post.draftId === draftId)) invalidatePublicationHistory()
    return { project: saved.project, conflict: false }
  } catch (error) {
    const stored = error instanceof AppError && error.status === 409 ? error.details.project : undefined
    if (!isRecord(stored)) throw error
    return { project: stored as unknown as VideoProject, conflict: true }
  }
}

export interface UploadedVoiceOver {
  fileId: string
  name: string
  durationMs: number
  media: string
}

export async function uploadVoiceOver(file: File): Promise<UploadedVoiceOver> {
  // A folder can be dropped, too, and the disk that the recording lies on may be gone.
  const data = await file.arrayBuffer().catch((cause) => {
    throw new AppError('Die Audiodatei konnte nicht gelesen werden.', { cause })
  })
  const { name, size, lastModified } = file
  const recording = withFiles({ name, data: new Blob([data]) })
  const wish = { name, size, lastModified }
  return askOnce('video-studio/voiceover', recording, { wish, fetchImpl: lastingFetch })
}

export const voiceOverUrl = (fileId: string): string => `/api/video-studio/voiceover/${fileId}`

/** False when its file is gone from this computer. */
export async function hasVoiceOver(fileId: string): Promise<boolean> {
  const answer = await lastingFetch(voiceOverUrl(fileId), { headers: { Range: 'bytes=0-0' } })
  void answer.body?.cancel()
  if (!answer.ok && answer.status !== 404) throw new AppError('Voice-over nicht gefunden.')
  return answer.ok
}

export interface BeatSource {
  trackId?: string
  excerptStartMs?: number
  voiceOverId?: string
}

export interface MeasuredBeats {
  bpm: number
  markersMs: number[]
  durationMs: number
  /** From 0 to 100. */
  peaks: number[]
  peaksPerSecond: number
  sourceKey: string
}

/** Finds the beats of music or of a recording, and its loudness over time, for as long as any film may get. */
export const detectBeats = (source: BeatSource): Promise<MeasuredBeats> =>
  ask('beats', { ...source, durationMs: PROJECT_MAX_MS })

export interface ExportResult {
  bytes: number
  durationMs: number
  srt: boolean
  sha256: string
  encoder: string | null
  loudness: { integrated: number | null; truePeak: number | null } | null
}

export interface ExportJob {
  id: string
  status: 'uploading' | 'queued' | 'rendering' | 'done' | 'failed' | 'claimed'
  progress: { phase: string; completed: number; total: number } | null
  error: string | null
  /** The pictures that it needs. */
  files: string[]
  received: string[]
  result: ExportResult | null
}

export const createExport = (plan: ExportPlan): Promise<ExportJob> => ask('export', { plan })

export async function uploadExportFile(id: string, name: string, blob: Blob): Promise<void> {
  await ask(`export/${id}/file`, withFiles({ name, data: blob }))
}

export const startExport = (id: string): Promise<ExportJob> => ask(`export/${id}/render`, {})

export const exportStatus = (id: string): Promise<ExportJob> => ask(`export/${id}`)

/** Ends the rendering, too. */
export const cancelExport = (id: string): Promise<unknown> => ask(`export/${id}/cancel`, {})

export const exportDownloadUrl = (id: string, kind: 'video' | 'srt' = 'video'): string =>
  `/api/video-studio/export/${id}/${kind}`
