import { untilAnswered } from '../../clients/until-answered.ts'
import type { AppController } from '../controller/app-types.ts'
import { tellNewHindrance } from '../mobile/connection-notice.ts'
import { changeDraft } from './open-draft.ts'

/**
 * Brings a saved slideshow into the empty editor. False when there is none to be had; whoever opened something else
 * meanwhile keeps that. A service that starts anew at that moment is waited for.
 */
export async function loadStoredDraft(
  app: AppController,
  id: string,
  mostTries = Number.POSITIVE_INFINITY,
): Promise<boolean> {
  const { editor } = app.get().draft
  changeDraft(app, editor, { loading: true })
  const isLeft = () => app.get().draft.editor !== editor
  const read = async () => {
    if (isLeft()) return null
    return app.commands.readDraft(id).catch((error) => {
      if (!isLeft()) tellNewHindrance(error)
      throw error
    })
  }
  const draft = await untilAnswered(read, mostTries).catch(() => null)
  if (isLeft()) return true
  changeDraft(app, editor, { loading: false })
  if (!draft || draft.trashedAt) return false
  app.commands.loadDraft(draft)
  changeDraft(app, app.get().draft.editor, { step: 'design' })
  return true
}
