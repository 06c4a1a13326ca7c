import type { AppController } from './app-types.ts'

/** Shows what another window or a phone saves of the open draft, until the returned function is called. */
export function followStoredDraft(app: AppController): () => void {
  let seen = app.get().brandState

  return app.subscribe(() => {
    const { brandState, draft } = app.get()
    if (brandState === seen) return
    seen = brandState
    const stored = brandState?.drafts.find(({ id }) => id === draft.draftId)
    if (!stored || stored.trashedAt || stored.updatedAt <= (draft.stored?.updatedAt ?? '')) return
    // Edits that can't be joined are told apart by the next save.
    if (draft.saving === 0 && draft.uploading === 0 && !draft.editor.rewrite) {
      app.commands.joinStoredDraft(stored)
    }
  })
}
