import type { AppController } from '../controller/app-types.ts'
import { changeDraft } from './open-draft.ts'

/**
 * Brings a saved slideshow into the empty editor. False when there is none to be had; whoever opened something else
 * meanwhile keeps that.
 */
export async function loadStoredDraft(app: AppController, id: string): Promise<boolean> {
  const { editor } = app.get().draft
  changeDraft(app, editor, { loading: true })
  const draft = await app.commands.readDraft(id).catch(() => null)
  if (app.get().draft.editor !== editor) return true
  changeDraft(app, editor, { loading: false })
  if (!draft || draft.trashedAt) return false
  app.commands.loadDraft(draft)
  changeDraft(app, app.get().draft.editor, { step: 'design' })
  return true
}
