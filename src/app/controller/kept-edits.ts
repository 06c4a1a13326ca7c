import { apiRequest } from '../../clients/json-request.ts'
import { type DraftPayload, retryUnsavedDrafts } from '../../clients/unsaved-drafts.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import type { AppController } from './app-types.ts'
import { deviceStorage } from './saving-commands.ts'

const RETRY_MS = 15_000

/** Saves edits that had to stay on this device, as soon as the service takes them. Ends with the returned function. */
export function saveKeptEdits(app: AppController): () => void {
  const workspaceId = app.workspace.id
  let saving = false

  async function save(): Promise<void> {
    if (saving) return
    saving = true
    try {
      const persist = (payload: DraftPayload) => {
        // The open draft saves itself: an older copy sent beside it could arrive last.
        const isOpen = payload.id === app.get().draft.editor.draftId
        if (isOpen && app.commands.hasUnsavedEdits()) throw new Error('Saved by its editor')
        return apiRequest<Draft>('drafts', payload, { workspaceId })
      }
      app.commands.placeDrafts(await retryUnsavedDrafts(deviceStorage(workspaceId), persist))
    } finally {
      saving = false
    }
  }

  const saveNow = () => void save()
  const timer = setInterval(saveNow, RETRY_MS)
  window.addEventListener('online', saveNow)
  saveNow()
  return () => {
    clearInterval(timer)
    window.removeEventListener('online', saveNow)
  }
}
