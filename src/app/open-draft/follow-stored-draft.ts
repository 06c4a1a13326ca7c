import type { AppController } from '../controller/app-types.ts'

/**
 * Shows what another window, a phone or a creation saves of the open draft, until the returned function is called.
 */
export function followStoredDraft(app: AppController): () => void {
  let seen = app.get().brandState

  /** Edits that can't be joined are told apart by the next save. */
  function canJoin(id: string, updatedAt: string): boolean {
    const { draft } = app.get()
    const isBusy = draft.saving > 0 || draft.uploading > 0 || draft.editor.rewrite
    return draft.draftId === id && !isBusy && updatedAt > (draft.stored?.updatedAt ?? '')
  }

  async function join(id: string): Promise<void> {
    const stored = await app.commands.readDraft(id).catch(() => null)
    if (stored && canJoin(id, stored.updatedAt)) app.commands.joinStoredDraft(stored)
  }

  // While pictures are made, the brand's state rests.
  const endCreation = app.creationJob.subscribe(() => {
    const stored = app.creationJob.getState().result?.draft
    if (stored && canJoin(stored.id, stored.updatedAt)) app.commands.joinStoredDraft(stored)
  })
  const endState = app.subscribe(() => {
    const { brandState, draft } = app.get()
    if (brandState === seen) return
    seen = brandState
    const card = brandState?.drafts.find(({ id }) => id === draft.draftId)
    if (card && !card.trashedAt && canJoin(card.id, card.updatedAt)) void join(card.id)
  })
  return () => {
    endCreation()
    endState()
  }
}
