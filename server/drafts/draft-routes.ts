import { randomUUID } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, listOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { mergePendingImages, pendingImageJob } from '../../src/models/drafts/pending-images.ts'
import type { ContentLanguage } from '../../src/models/language/content-language.ts'
import { isOriginalImage, referenceFiles } from '../../src/models/references/reference-files.ts'
import {
  belongsToWorkspace,
  type Workspace,
  workspaceFromRequest,
} from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import { buildSavedDraft, readSlides } from './saved-draft.ts'

export interface DraftBrands {
  workspaceFor(id: unknown): Workspace
  contentLanguageFor(
    workspace: Workspace,
    requested?: unknown,
    request?: IncomingMessage | null,
  ): ContentLanguage
}

interface DraftSaveOptions {
  store: DocumentStore
  brands: DraftBrands
  now: () => string
}

/**
 * Saves a whole draft as a person's editor does. The service's own work uses it too, so that every draft
 * passes the same checks; it names its brand in the draft.
 */
export type SaveDraft = (input: JsonRecord, request?: IncomingMessage) => Draft

export function createSaveDraft({ store, brands, now }: DraftSaveOptions): SaveDraft {
  return (input, request) => {
    const workspace = brands.workspaceFor(workspaceFromRequest(request ?? { headers: {} }, input))
    const slides = readSlides(input.slides)
    const id = typeof input.id === 'string' && /^[\w-]{1,80}$/.test(input.id) ? input.id : randomUUID()
    const stored = store.get('draft', id)
    if (stored) {
      refuseForeignOrTrashed(stored, workspace.id)
      refuseOutdated(stored, input.basedOn)
    } else refusePurged(store, id)
    const source = input.sourceId ? store.get('post', textForm(input.sourceId)) : null
    if (source && !belongsToWorkspace(source, workspace.id)) {
      throw new AppError('Diese Vorlage gehört zu einer anderen Marke.')
    }
    const settled = stored
      ? mergePendingImages(slides, stored)
      : slides.map((slide) => withOwedImageOnly(slide, workspace.id))
    checkOriginalImages({ ...input, slides: settled }, source)

    const draft = buildSavedDraft(input, settled, {
      id,
      workspaceId: workspace.id,
      stored,
      source,
      language: brands.contentLanguageFor(workspace, null, request),
      now: now(),
    })
    return store.put('draft', draft)
  }

  /** A new draft may wait for images only when a running creation saves it to fill them in later. */
  function withOwedImageOnly(slide: JsonRecord, workspaceId: string): JsonRecord {
    if (!('imagePending' in slide)) return slide
    const jobId = pendingImageJob(slide.imagePending)
    const found = jobId ? store.get('adaptation-job', jobId) : null
    const job = found && belongsToWorkspace(found, workspaceId) ? found : null
    if (job?.status === 'running' && !job.draftId) return slide
    // Saved beside the draft that its image was made for, it has what arrived there.
    const made = job?.draftId ? store.get('draft', textForm(job.draftId)) : null
    const [{ imagePending: _dropped, ...settled }] = mergePendingImages<[JsonRecord]>([slide], made)
    return settled
  }
}

/** What was deleted for good must not come back by a window that still shows it. */
export function refusePurged(store: DocumentStore, id: string): void {
  if (!store.get('draft-purge-tombstone', id)) return
  throw new AppError('Dieser Entwurf wurde endgültig gelöscht und kann nicht gespeichert werden.', {
    status: 409,
    code: 'draft-purged',
  })
}

/** A slideshow that was made while the service was away shows photos straight from the program's own files. */
export type KeepStarterPhotos = (slides: readonly JsonRecord[]) => Promise<JsonRecord[]>

export function createDraftSaveRoute(
  saveDraft: SaveDraft,
  keepStarterPhotos: KeepStarterPhotos,
): RouteHandler {
  return async (request, response, { path }) => {
    if (path !== '/api/drafts' || request.method !== 'POST') return false
    const input = await body(request)
    const slides = await keepStarterPhotos(readSlides(input.slides))
    json(response, 200, saveDraft({ ...input, slides }, request))
    return true
  }
}

function refuseForeignOrTrashed(stored: JsonRecord, workspaceId: string): void {
  if (!belongsToWorkspace(stored, workspaceId)) {
    throw new AppError('Entwurf nicht gefunden.', { status: 404 })
  }
  if (stored.trashedAt) {
    throw new AppError('Dieser Entwurf liegt im Papierkorb und kann nicht gespeichert werden.', {
      status: 409,
      code: 'draft-trashed',
    })
  }
}

/** An editor that names the version it goes on from never replaces one that it hasn't seen. */
function refuseOutdated(stored: JsonRecord, basedOn: unknown): void {
  // Slideshows of earlier versions may have no date; who goes on from one names none.
  if (basedOn === undefined || basedOn === (stored.updatedAt ?? null)) return
  throw new AppError('Diese Slideshow wurde inzwischen an anderer Stelle geändert.', {
    status: 409,
    code: 'draft-changed',
    details: { draft: stored },
  })
}

/** Pictures of a captured post may be used only with their post, and only with the rights to them. */
function checkOriginalImages(draft: JsonRecord & { slides: JsonRecord[] }, source: JsonRecord | null): void {
  const layers = draft.slides.flatMap((slide) => listOf(slide.layers))
  const images = [
    draft.image,
    ...draft.slides.map((slide) => slide.image),
    ...layers.map((layer) => (isRecord(layer) && layer.type === 'image' ? layer.src : null)),
  ]
  const originals = images.filter(isOriginalImage)
  if (originals.length === 0) return
  const saved = new Set<unknown>(referenceFiles(source).map((file) => file.url))
  // A post whose pictures were exchanged is captured anew without any. The earlier ones still have its name.
  const isOfSource = (image: unknown) =>
    saved.has(image) || textForm(image).startsWith(`/media/${source?.id}-`)
  if (!originals.every(isOfSource)) {
    throw new AppError('Das Originalbild gehört nicht zur gewählten Vorlage.')
  }
  if (draft.sourceImageRightsConfirmed !== true) {
    throw new AppError('Für Originalbilder musst du deine Nutzungsrechte bestätigen.')
  }
}
