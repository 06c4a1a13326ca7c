import { apiRequest } from '../../clients/json-request.ts'
import { subscribeChanges } from '../../clients/live-events.ts'
import { type DraftPayload, goesOnFrom, retryUnsavedDrafts } from '../../clients/unsaved-drafts.ts'
import { requestId } from '../../clients/workspace-scope.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import type { AppController } from './app-types.ts'
import { deviceStorage, storedElsewhere } from './saving-commands.ts'

const RETRY_MS = 15_000

/** Saves edits that had to stay on this device, as soon as the service takes them. Ends with the returned function. */
export function saveKeptEdits(app: AppController): () => void {
  const workspaceId = app.workspace.id
  let saving = false

  async function save(): Promise<void> {
    if (saving) return
    saving = true
    try {
      const send = (payload: DraftPayload) => apiRequest<Draft>('drafts', payload, { workspaceId })
      const persist = async (payload: DraftPayload) => {
        // The open draft saves itself: an older copy sent beside it could arrive last.
        const isOpen = payload.id === app.get().draft.editor.draftId
        if (isOpen && app.commands.hasUnsavedEdits()) throw new Error('Saved by its editor')
        try {
          return await send(payload)
        } catch (error) {
          const stored = storedElsewhere(error)
          if (!stored) throw error
          if (goesOnFrom(stored, payload)) return send({ ...payload, basedOn: stored.updatedAt })
          // Someone went on with the slideshow since: these edits become one of their own.
          return send({ ...payload, id: requestId() })
        }
      }
      app.commands.placeDrafts(await retryUnsavedDrafts(deviceStorage(workspaceId), persist))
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
