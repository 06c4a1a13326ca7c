/*
 * Tells the user what happened, through toasts and through the error, busy and dialog fields of
 * the app's state. Failures from run end in fail, which leaves them to tellHindrance or writes
 * them into the state.
 */
import { closeDialogs } from '../../kit/modal-stack.ts'
import { showToast } from '../../kit/toast-stack.ts'
import { recordOf } from '../../models/core/json.ts'
import { FINISH_TOAST } from '../activity/activity-texts.ts'
import { tellHindrance } from '../mobile/connection-notice.ts'
import { isInFront, shownFor } from '../open-draft/late-answer.ts'
import type { AppController, MessageCommands } from './app-types.ts'

export function createMessageCommands(app: AppController): MessageCommands {
  const fail = (error: unknown) => {
    // Before anything was loaded, the whole page says it.
    if (app.get().brandState && tellHindrance(error)) return
    // A thrown value that is no Error is shown as text, null as an empty one. The details are
    // written each time, so those of an earlier error don't stay beside a new message.
    app.update({
      error: error instanceof Error ? error.message : String(error ?? ''),
      errorDetails: recordOf(error).details,
    })
  }
  /** What is told of a brand that was left names it. */
  const name = () => {
    const { brand, name } = app.workspace
    // Undefined also serves as the sign that the brand is in front: notifySaved and warn offer
    // their action only then.
    return isInFront(shownFor(app)) ? undefined : app.get().brandForm?.brand || brand || name
  }
  return {
    notify(message, values, about = message) {
      if (message) showToast({ id: about, name: name(), message, values, tone: 'ok' })
    },
    notifySaved(draft) {
      const left = name()
      const view = async () => {
        // The brand is looked up at the click and not when the toast appears. If closeDialogs
        // answers false, the slideshow isn't opened.
        if (await closeDialogs()) await shownFor(app).commands.openDraftById(draft.id)
      }
      const open = { label: 'Ansehen', onClick: () => void view() }
      showToast({
        id: FINISH_TOAST,
        name: left,
        message: 'Deine neue Version ist fertig und unter Entwürfe gespeichert.',
        tone: 'ok',
        action: left === undefined ? open : undefined,
      })
    },
    warn(message, values, action) {
      const left = name()
      // An action goes with the brand.
      const offered = left === undefined ? action : undefined
      showToast({ id: message, name: left, message, values, tone: 'warn', action: offered })
    },
    fail,
    clearError: () => app.update({ error: '' }),
    // A failing task is told here and doesn't reject, so a caller can't learn from the promise
    // whether it worked.
    async run(task) {
      app.update({ busy: true, error: '' })
      try {
        await task()
      } catch (error) {
        fail(error)
      } finally {
        app.update({ busy: false })
      }
    },
    openDialog: (dialog) => app.update({ dialog, error: '' }),
    // What went wrong in it was told in it.
    closeDialog: () => app.update({ dialog: { kind: 'none' }, error: '' }),
  }
}
