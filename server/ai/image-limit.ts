import { isDeepStrictEqual } from 'node:util'
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { changeTime } from '../../src/models/drafts/change-time.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { fillMissingImages, missingImageIndexes } from '../../src/models/drafts/pending-images.ts'
import type { Slide } from '../../src/models/slide/slide-types.ts'
import { belongsToWorkspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'

/** Where photos come from when no more images can be made: the template, a collection, the brand's own uploads. */
const fillSources = ['template', 'collection', 'own'] as const
type FillSource = (typeof fillSources)[number]

const noPhotos: Readonly<Record<FillSource, string>> = {
  template: 'Keine Vorlagenfotos gefunden.',
  collection: 'Diese Sammlung ist leer.',
  own: 'Noch keine eigenen Fotos. Lade zuerst Fotos hoch.',
}

/** Earlier versions kept the allowance on the draft itself. */
type StoredDraft = Draft & { imageLimit?: unknown }

export interface ImageLimitRoutesOptions {
  store: DocumentStore
  now: () => string
  photos: {
    /** Takes the photos of a collection that were shown least recently. */
    draw(collectionId: string, workspaceId: string, count: number): string[] | Promise<string[]>
    fallbackPhotos(request: {
      source: 'template' | 'own'
      workspaceId: string
      language: string
      templateId: string | null
      count: number
    }): string[] | Promise<string[]>
    /** Makes texts readable on the photos that slides have got since `before`. */
    legible(slides: Slide[], before: readonly Slide[]): Slide[] | Promise<Slide[]>
  }
}

/** Gives the slides that no image could be made for photos instead. */
export function createImageLimitRoutes({ store, now, photos }: ImageLimitRoutesOptions): RouteHandler {
  async function photosFor(source: FillSource, draft: Draft, input: JsonRecord): Promise<string[]> {
    const { workspaceId, language } = draft
    const count = missingImageIndexes(draft.slides).length
    if (source === 'collection') {
      return typeof input.collectionId === 'string' ? photos.draw(input.collectionId, workspaceId, count) : []
    }
    const templateId = idOf(draft.starterTemplate) ?? idOf(draft.template)
    const found = await photos.fallbackPhotos({ source, workspaceId, language, templateId, count })
    const chosen = source === 'own' && Array.isArray(input.urls) ? chosenPhotos(input.urls) : []
    return chosen.length ? chosen.filter((url) => found.includes(url)) : found
  }

  function findDraft(id: string, workspaceId: string): StoredDraft {
    const draft = store.get<StoredDraft>('draft', id)
    if (draft && belongsToWorkspace(draft, workspaceId)) return draft
    throw new AppError('Entwurf nicht gefunden.', { status: 404 })
  }

  /** The creation that ran out of images has what it was waiting for. */
  function settleJob(jobId: unknown, draftId: string, source: FillSource): void {
    const job = typeof jobId === 'string' ? store.get('adaptation-job', jobId) : null
    if (typeof job?.id !== 'string' || job.draftId !== draftId || !isRecord(job.imageLimit)) return
    store.put('adaptation-job', {
      ...job,
      id: job.id,
      imageLimit: { ...job.imageLimit, resolved: source },
      status: job.status === 'needsReview' ? 'completed' : job.status,
      updatedAt: now(),
    })
  }

  return async (request, response, { path }) => {
    if (path !== '/api/image-limit/fill' || request.method !== 'POST') return false
    const input = await body(request, 8000)
    const workspaceId = workspaceFromRequest(request, input)
    const draft = findDraft(textForm(input.draftId), workspaceId)
    const source = fillSources.find((known) => known === input.source) ?? 'template'
    if (missingImageIndexes(draft.slides).length === 0) {
      json(response, 200, { draft, filled: [] })
      return true
    }
    const found = await photosFor(source, draft, input)
    if (found.length === 0) throw new AppError(noPhotos[source], { status: 409, code: 'no-photos' })
    const legible = await photos.legible(fillMissingImages(draft.slides, found).slides, draft.slides)

    // The draft may have been edited while photos were looked for: only what is still as it was takes them over.
    const { imageLimit: _settled, ...current } = findDraft(draft.id, workspaceId)
    const untouched = current.slides.map((slide, index) =>
      isDeepStrictEqual(slide, draft.slides[index]) ? (legible[index] ?? slide) : slide,
    )
    const { slides } = fillMissingImages(untouched, found)
    const saved = store.transaction(() => {
      settleJob(input.jobId, draft.id, source)
      return store.put('draft', { ...current, slides, updatedAt: changeTime(now(), current.updatedAt) })
    })
    json(response, 200, { draft: saved, filled: missingImageIndexes(current.slides) })
    return true
  }
}

function idOf(template: unknown): string | null {
  if (typeof template === 'string') return template || null
  return isRecord(template) && typeof template.id === 'string' ? template.id : null
}

function chosenPhotos(urls: unknown[]): string[] {
  return urls
    .filter((url): url is string => typeof url === 'string' && /^\/media\/[\w.-]+$/.test(url))
    .slice(0, 35)
}
