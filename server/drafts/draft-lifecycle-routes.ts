import type { IncomingMessage } from 'node:http'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { isShortUnderWay } from '../../src/models/publishing/publication-evidence.ts'
import { belongsToWorkspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import type { CoreStore } from '../core/document-store.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { DraftBrands } from './draft-routes.ts'
import { draftTrashBlocker } from './draft-utilities.ts'

interface DraftLifecycleOptions {
  store: CoreStore
  brands: Pick<DraftBrands, 'workspaceFor'>
  /** The workflow records of YouTube, which live outside the store. */
  youtubeHistory: () => readonly JsonRecord[] | Promise<readonly JsonRecord[]>
  now: () => string
}

const purgeConfirmation = 'KMOVI_OLVBSBJ_VKDCBG'

/** Puts drafts into the trash or the archive and back, and deletes them for good. */
export function createDraftLifecycleRoutes({
  store,
  brands,
  youtubeHistory,
  now,
}: DraftLifecycleOptions): RouteHandler {
  async function readRequest(request: IncomingMessage, limit: number) {
    const input = await body(request, limit)
    const workspaceId = brands.workspaceFor(workspaceFromRequest(request, input)).id
    return { input, workspaceId }
  }

  function ownDraft(id: unknown, workspaceId: string): Draft {
    const draft = store.get<Draft>('draft', textForm(id))
    if (!draft || !belongsToWorkspace(draft, workspaceId)) {
      throw new AppError('Entwurf nicht gefunden.', { status: 404 })
    }
    return draft
  }

  function refuseWhileInUse(draft: Draft, workspaceId: string): void {
    const blocker = draftTrashBlocker(store, draft, workspaceId)
    if (!blocker) return
    const { code, message } = blocker
    throw new AppError(message, { status: 409, code, details: { message } })
  }

  /** Plans of an earlier version kept drafts for an hour, and no screen shows them any more. */
  function clearReservations({ id }: Draft): void {
    for (const slot of store.list<JsonRecord & { id: string }>('posting-slot')) {
      if (slot.draftId !== id || slot.status !== 'planned') continue
      store.put('posting-slot', { ...slot, draftId: null, status: 'cleared', updatedAt: now() })
    }
  }

  async function refuseWhileOnYoutube(draft: Draft, workspaceId: string): Promise<void> {
    const history = await youtubeHistory()
    const uploads = history.filter(
      (record) => isShortUnderWay(record) && belongsToWorkspace(record, workspaceId),
    )
    const isUploading = uploads.some(({ publicationId }) => {
      const publication = store.get('publication', String(publicationId))
      return publication?.draftId === draft.id && belongsToWorkspace(publication, workspaceId)
    })
    if (!isUploading) return
    throw new AppError(
      'Dieser Entwurf gehört noch zu einem laufenden YouTube-Auftrag. Warte, bis der Auftrag abgeschlossen ist.',
      { status: 409, code: 'draft-active-youtube' },
    )
  }

  async function trash(request: IncomingMessage): Promise<Draft> {
    const { input, workspaceId } = await readRequest(request, 4096)
    const draft = ownDraft(input.id, workspaceId)
    if (!chosen(input.trashed)) {
      return draft.trashedAt ? store.put('draft', { ...draft, trashedAt: null, restoredAt: now() }) : draft
    }
    if (draft.trashedAt) return draft
    refuseWhileInUse(draft, workspaceId)
    await refuseWhileOnYoutube(draft, workspaceId)
    // Read again: somebody may have saved, trashed or started to publish it during the wait.
    const current = ownDraft(draft.id, workspaceId)
    if (current.trashedAt) return current
    refuseWhileInUse(current, workspaceId)
    return store.transaction(() => {
      clearReservations(current)
      return store.put('draft', { ...current, trashedAt: now() })
    })
  }

  async function archive(request: IncomingMessage): Promise<Draft> {
    const { input, workspaceId } = await readRequest(request, 4096)
    const draft = ownDraft(input.id, workspaceId)
    return store.put('draft', { ...draft, archivedAt: chosen(input.archived) ? now() : null })
  }

  async function purge(request: IncomingMessage): Promise<{ removed: string[] }> {
    const { input, workspaceId } = await readRequest(request, 16_384)
    if (input.confirm !== purgeConfirmation) {
      throw new AppError('Die dauerhafte Löschbestätigung ist ungültig.')
    }
    const removed = [...new Set(draftIds(input.ids))]
    const drafts = removed.map((id) => ownDraft(id, workspaceId))
    if (drafts.some((draft) => !draft.trashedAt)) {
      throw new AppError('Nur Entwürfe im Papierkorb können endgültig gelöscht werden.', {
        status: 409,
        code: 'draft-not-trashed',
      })
    }
    for (const draft of drafts) refuseWhileInUse(draft, workspaceId)
    store.transaction(
      () => {
        for (const id of removed) {
          const tombstone = { id, workspaceId, createdAt: now() }
          store.putRow('draft-purge-tombstone', tombstone)
          store.removeDoc('draft', id)
        }
      },
      { durable: true },
    )
    return { removed }
  }

  const actions: Record<string, (request: IncomingMessage) => Promise<object>> = {
    '/api/drafts/trash': trash,
    '/api/drafts/archive': archive,
    '/api/drafts/purge': purge,
  }
  return async (request, response, { path }) => {
    const action = request.method === 'POST' && Object.hasOwn(actions, path) ? actions[path] : undefined
    if (!action) return false
    json(response, 200, await action(request))
    return true
  }
}

function chosen(value: unknown): boolean {
  if (typeof value !== 'boolean') throw new AppError('Bitte Zurücklegen oder Wiederherstellen auswählen.')
  return value
}

function draftIds(value: unknown): string[] {
  const ids = Array.isArray(value) ? value : []
  const isValid = ids.every((id) => typeof id === 'string' && /^[\w-]{1,100}$/.test(id))
  if (ids.length < 1 || ids.length > 200 || !isValid) {
    throw new AppError('Bitte konkrete Entwürfe auswählen.')
  }
  return ids
}
