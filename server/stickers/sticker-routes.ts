import { randomUUID } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import {
  belongsToWorkspace,
  type Workspace,
  workspaceFromRequest,
} from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { makeFolder } from '../core/library-place.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import { readSentPicture } from '../core/sent-picture.ts'
import type { CutOutPhoto } from './sticker-cutout.ts'
import { MAX_PROMPT_LENGTH, type StickerJobs } from './sticker-jobs.ts'

interface StickerRoutesOptions {
  data: string
  store: Pick<DocumentStore, 'get' | 'cachedList'>
  media: { read(name: string): Promise<Buffer | null> }
  workspaceFor: (id: unknown) => Workspace
  jobs: StickerJobs
  cutOutPhoto: CutOutPhoto
}

export function createStickerRoutes(options: StickerRoutesOptions): RouteHandler {
  const { data, store, media, workspaceFor, jobs, cutOutPhoto } = options

  function ownJob(id: string, workspaceId: string): JsonRecord | null {
    const job = store.get('sticker-job', id)
    if (job && !belongsToWorkspace(job, workspaceId)) throw jobNotFound()
    return jobs.getPublic(id)
  }

  function stickersOf(workspaceId: string): JsonRecord[] {
    return store
      .cachedList('asset')
      .filter((asset) => asset.kind === 'sticker' && belongsToWorkspace(asset, workspaceId))
      .sort((a, b) => (textForm(a.createdAt) < textForm(b.createdAt) ? 1 : -1))
      .map(({ id, url, name, width, height, kind, generator }) => ({
        id,
        url,
        name,
        width,
        height,
        kind,
        generator,
      }))
  }

  function cancel(id: string, workspaceId: string): JsonRecord | null {
    if (!/^[\w-]{1,80}$/.test(id)) throw new AppError('Ungültiger Sticker-Auftrag.')
    if (!ownJob(id, workspaceId)) throw jobNotFound()
    jobs.cancel(id)
    return jobs.getPublic(id)
  }

  function start({ prompt, draftId }: JsonRecord, workspaceId: string): JsonRecord | null {
    if (typeof prompt !== 'string' || !prompt.trim() || prompt.length > MAX_PROMPT_LENGTH) {
      throw new AppError('Beschreibe deinen Sticker mit 1–800 Zeichen.')
    }
    return jobs.getPublic(jobs.start(prompt, workspaceId, textForm(draftId).slice(0, 200)).id)
  }

  /** The photo to cut out: one from the media store, or one that was sent. */
  async function readPhoto(
    input: JsonRecord,
    workspaceId: string,
  ): Promise<{ bytes: Buffer; ending: string }> {
    const { mediaUrl } = input
    if (typeof mediaUrl !== 'string') {
      const { type, bytes } = readSentPicture(input.data, { tooLargeStatus: 413 })
      return { bytes, ending: type === 'jpeg' ? 'jpg' : type }
    }
    const [, name, ending] = /^\/media\/([\w.-]+\.(png|jpe?g|webp))$/i.exec(mediaUrl) ?? []
    if (!name || !ending) throw new AppError('Dieses Bild kann nicht freigestellt werden.')
    const isForeign = store
      .cachedList('asset')
      .some((asset) => asset.url === mediaUrl && !belongsToWorkspace(asset, workspaceId))
    const bytes = isForeign ? null : await media.read(name).catch(() => null)
    if (!bytes) throw new AppError('Bild nicht gefunden.', { status: 404 })
    return { bytes, ending: ending.toLowerCase() }
  }

  async function cutOut(input: JsonRecord, workspaceId: string) {
    const { bytes, ending } = await readPhoto(input, workspaceId)
    const folder = join(data, 'sticker-cutouts/input')
    const photo = join(folder, `${randomUUID()}.${ending}`)
    await makeFolder(folder)
    await writeFile(photo, bytes, { mode: 0o600 })
    const name = clipText(textForm(input.name).replace(/\.[\p{L}\p{N}]+$/u, ''), 80) || 'Freigestellt'
    try {
      return await cutOutPhoto(photo, { name, workspaceId })
    } catch (cause) {
      throw explained(cause)
    } finally {
      await rm(photo, { force: true }).catch(() => {})
    }
  }

  return async (request, response, context) => {
    const { path } = context
    const isPost = request.method === 'POST'
    if (path === '/api/stickers/cutout' && isPost) {
      const input = await body(request)
      const workspaceId = workspaceFor(workspaceFromRequest(request, input)).id
      json(response, 201, { asset: await cutOut(input, workspaceId) })
      return true
    }
    if (path !== '/api/stickers' || !(isPost || request.method === 'GET')) return false
    if (!isPost) {
      const workspaceId = workspaceFor(workspaceFromRequest(request)).id
      const { searchParams } = context.url
      const draftId = searchParams.get('draftId')
      const jobId = searchParams.get('jobId') ?? (draftId && jobs.lastOf(draftId, workspaceId))
      const job = jobId ? ownJob(jobId, workspaceId) : null
      json(response, 200, { job, assets: stickersOf(workspaceId) })
      return true
    }
    const input = await body(request, 4096)
    const workspaceId = workspaceFor(workspaceFromRequest(request, input)).id
    if (input.action === 'cancel') {
      json(response, 200, { job: cancel(textForm(input.jobId), workspaceId) })
      return true
    }
    if (input.action) throw new AppError('Unbekannte Sticker-Aktion.')
    json(response, 202, { job: start(input, workspaceId) })
    return true
  }
}

const jobNotFound = () => new AppError('Sticker-Auftrag nicht gefunden.', { status: 404 })

/** What people can do something with, beside what the cut-out program said. */
function explained(cause: unknown): AppError {
  const errorDetail = messageOf(cause)
  const message = /vision found no foreground|kein motiv/i.test(errorDetail)
    ? 'Auf dem Bild wurde kein Motiv zum Freistellen gefunden.'
    : /Vision|macOS|Helfer/.test(errorDetail)
      ? 'Freistellen ist auf diesem Mac gerade nicht verfügbar.'
      : errorDetail
  return new AppError(message, { status: 422, details: { errorDetail }, cause })
}
