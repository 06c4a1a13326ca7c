import { apiRequest } from '../../clients/json-request.ts'
import { subscribeChanges } from '../../clients/live-events.ts'
import { besideId, type DraftPayload, goesOnFrom, retryUnsavedDrafts } from '../../clients/unsaved-drafts.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import type { AppController } from './app-types.ts'
import { deviceStorage, storedElsewhere } from './saving-commands.ts'

const RETRY_MS = 15_000

/** Saves edits that had to stay on this device, as soon as the service takes them. Ends with the returned function. */
export function saveKeptEdits(app: AppController): () => void {
  let saving = false

  function persistFor(workspaceId: string) {
    return async (payload: DraftPayload) => {
      // The open draft saves itself: an older copy sent beside it could arrive last.
      const isOpen = payload.id === app.get().draft.editor.draftId
      if (isOpen && app.commands.hasUnsavedEdits()) throw new Error('Saved by its editor')
      return saveKept(payload, workspaceId)
    }
  }

  async function save(): Promise<void> {
    if (saving) return
    saving = true
    try {
      const own = app.workspace.id
      app.commands.placeDrafts(await retryUnsavedDrafts(deviceStorage(own), persistFor(own)))
      // Whoever changed the brand while the service was away was promised the same.
      for (const { id } of app.get().brandState?.workspaces ?? []) {
        if (id !== own) await retryUnsavedDrafts(deviceStorage(id), persistFor(id))
      }
    } finally {
      saving = false
    }
  }

  const saveNow = () => void save()
  const timer = setInterval(saveNow, RETRY_MS)
  window.addEventListener('online', saveNow)
  // The service greets everyone when it is back.
  const endChanges = subscribeChanges((frame) => {
    if (frame === 'hello') saveNow()
  })
  saveNow()
  return () => {
    clearInterval(timer)
    window.removeEventListener('online', saveNow)
    endChanges()
  }
}

async function saveKept(payload: DraftPayload, workspaceId: string): Promise<Draft> {
  const send = (body: DraftPayload) => apiRequest<Draft>('drafts', body, { workspaceId })
  try {
    return await send(payload)
  } catch (error) {
    const stored = storedElsewhere(error)
    if (!stored) throw error
    if (goesOnFrom(stored, payload)) return send({ ...payload, basedOn: stored.updatedAt })
  }
  // Someone went on with the slideshow since: these edits become one of their own, and only once.
  try {
    return await send({ ...payload, id: besideId(payload) })
  } catch (error) {
    const copy = storedElsewhere(error)
    if (copy) return copy
    throw error
  }
}
