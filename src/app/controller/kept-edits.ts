import { apiRequest } from '../../clients/json-request.ts'
import { subscribeChanges } from '../../clients/live-events.ts'
import { type DraftPayload, isOutdated, retryUnsavedDrafts } from '../../clients/unsaved-drafts.ts'
import { requestId } from '../../clients/workspace-scope.ts'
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
      const persist = async (payload: DraftPayload, keptAt: number) => {
        // The open draft saves itself: an older copy sent beside it could arrive last.
        const isOpen = payload.id === app.get().draft.editor.draftId
        if (isOpen && app.commands.hasUnsavedEdits()) throw new Error('Saved by its editor')
        const stored = app.get().brandState?.drafts.find(({ id }) => id === payload.id)
        if (!stored || !isOutdated(keptAt, stored)) {
          return apiRequest<Draft>('drafts', payload, { workspaceId })
        }
        // Someone went on with the slideshow since. Edits that it never got become one of their own.
        return payload.sent
          ? stored
          : apiRequest<Draft>('drafts', { ...payload, id: requestId() }, { workspaceId })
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
