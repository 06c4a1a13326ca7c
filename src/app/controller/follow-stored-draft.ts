import type { AppController } from './app-types.ts'
import { storedFields } from './draft-commands.ts'
import { changeDraft, hasUnsavedEdits, openDraftSignature } from './open-draft.ts'

/**
 * Brings what another window or a phone saved into the open editor, until the returned function is called. Else the
 * next edit here would save the slides as they were before.
 */
export function followStoredDraft(app: AppController): () => void {
  let seen = app.get().brandState

  return app.subscribe(() => {
    const { brandState, draft } = app.get()
    if (brandState === seen) return
    seen = brandState
    const stored = brandState?.drafts.find(({ id }) => id === draft.draftId)
    if (!stored || stored.trashedAt || stored.updatedAt <= draft.storedAt) return
    const { editor, saving, uploading, slideIndex } = draft
    if (saving > 0 || uploading > 0 || editor.rewrite || hasUnsavedEdits(app.get())) return
    const fields = storedFields(app, stored)
    const lastSlide = Math.max(0, (fields.slides?.length ?? 0) - 1)
    changeDraft(app, editor, { ...fields, slideIndex: Math.min(slideIndex, lastSlide) })
    changeDraft(app, editor, { savedSignature: openDraftSignature(app.get()) })
  })
}
