import { useEffect } from 'react'
import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { refreshPublicationHistory } from '../../clients/publication-history-client.ts'
import { PUBLICATION_STARTED, updatedPublication } from '../../features/publications/publication-events.ts'
import type { AppController } from '../controller/app-types.ts'

/** Makes room for a post that is on its way, and hears from the desktop program when it has ended. */
export function usePublicationEvents(app: AppController): void {
  useEffect(() => {
    const { commands, workspace } = app
    async function started(event: Event): Promise<void> {
      const { publicationId } = (event as CustomEvent<{ publicationId?: string }>).detail
      if (!publicationId || !(await commands.flushOpenDraft())) return
      const { page, publicationId: shown } = app.get()
      // Sent from its result, over whatever page: one step back still leads there.
      if (shown === publicationId) return
      // A new attempt is one step from the earlier one, too.
      if (!shown) {
        // Left before it is emptied: one step back opens the slideshow again.
        commands.changePage(page === 'studio' ? 'workspace' : 'published-library')
        commands.resetEditor()
        if (page === 'studio') return
      }
      await commands.showPublicationResult(publicationId)
    }
    const listener = (event: Event) => void started(event)
    window.addEventListener(PUBLICATION_STARTED, listener)

    let current = true
    const stop = desktopBridge()?.onPublicationFinished?.(({ publicationId }) => {
      refreshPublicationHistory(workspace.id).then(
        (list) => {
          if (current && list.some(({ id }) => id === publicationId)) updatedPublication(publicationId)
        },
        () => {},
      )
    })
    return () => {
      current = false
      window.removeEventListener(PUBLICATION_STARTED, listener)
      stop?.()
    }
  }, [app])
}
