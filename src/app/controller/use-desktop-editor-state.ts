import { useEffect } from 'react'
import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { lastNews, subscribeChanges } from '../../clients/live-events.ts'
import { hasUnsavedChanges, pageWorks, subscribePageWork } from '../../clients/page-work.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { hasDirtyDialog, subscribeModals } from '../../kit/modal-stack.ts'
import type { EditorState } from '../../models/bridge/desktop-bridge.ts'
import { isBriefStarted } from '../open-draft/open-draft.ts'
import { keepOpenIdea } from '../open-draft/saving-commands.ts'
import { hasUnsavedDrafts } from '../open-draft/unsaved-drafts.ts'
import type { AppController } from './app-types.ts'
import { creationRuns } from './brand-state-loop.ts'

/** Tells the desktop program whether closing the window now would lose or stop something. */
export function useDesktopEditorState(app: AppController): void {
  useEffect(() => {
    const send = desktopBridge()?.setEditorState
    if (!send) return
    let lastSent = ''
    const report = () => {
      const { creates, sends } = lastNews()
      // While nobody sees the page, only the service tells that its creation has ended.
      const runs = creationRuns(app) && creates !== false
      const state = {
        ...editorState(app, runs),
        ...(isKeptByBrowser(app) && { kept: true }),
        ...(creates === true && !runs && { elsewhere: true }),
        ...(Array.isArray(sends) && sends.length > 0 && { sends }),
        brand: activeWorkspaceId(),
      }
      const text = JSON.stringify(state)
      if (text === lastSent) return
      lastSent = text
      send(state).catch(() => {
        lastSent = ''
      })
    }
    report()
    const ends = [
      app.subscribe(report),
      subscribePageWork(report),
      app.creationJob.subscribe(report),
      subscribeChanges(report),
      subscribeModals(report),
    ]
    return () => {
      for (const end of ends) end()
      send({ dirty: false, busy: false }).catch(() => {})
    }
  }, [app])
}

/** An idea, or edits that the service could not take yet. */
function isKeptByBrowser(app: AppController): boolean {
  return isBriefStarted(app.get().draft) || hasUnsavedDrafts(localStorage)
}

function editorState(app: AppController, creates: boolean): EditorState {
  const { draft } = app.get()
  return {
    // An idea is there again at the next start.
    dirty:
      (isBriefStarted(draft) ? !keepOpenIdea(app) : app.commands.hasUnsavedEdits()) ||
      hasUnsavedChanges() ||
      hasDirtyDialog(),
    busy:
      draft.studioBusy ||
      draft.exporting ||
      pageWorks() ||
      draft.saving > 0 ||
      draft.uploading > 0 ||
      app.creationJob.getState().submitting ||
      creates,
  }
}
