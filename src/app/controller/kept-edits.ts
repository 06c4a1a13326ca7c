import { apiRequest } from '../../clients/json-request.ts'
import { retryUnsavedDrafts } from '../../clients/unsaved-drafts.ts'
import { scopedStorage } from '../../clients/workspace-scope.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import type { AppController } from './app-types.ts'

const RETRY_MS = 15_000

/** Saves edits that had to stay on this device, as soon as the service takes them. Ends with the returned function. */
export function saveKeptEdits(app: AppController): () => void {
  const workspaceId = app.workspace.id
  let saving = false

  async function save(): Promise<void> {
    if (saving) return
    saving = true
    try {
      const storage = scopedStorage(localStorage, workspaceId)
      const persist = (payload: object) => apiRequest<Draft>('drafts', payload, { workspaceId })
      app.commands.placeDrafts(await retryUnsavedDrafts(storage, persist))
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
