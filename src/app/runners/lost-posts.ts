import { useEffect, useEffectEvent } from 'react'
import { takeLostPosts } from '../../clients/unsent-posts.ts'
import { showToast } from '../../kit/toast-stack.ts'
import type { AppController } from '../controller/app-types.ts'

/** Whoever pressed "Send", and whose window then went before anything could leave it, hears so. */
export function useLostPosts({ workspace, commands }: AppController, enabled: boolean): void {
  const tell = useEffectEvent(async () => {
    for (const { draftId, title, planAt, names } of await takeLostPosts(workspace.id)) {
      showToast({
        id: `lost-post-${draftId}`,
        name: title,
        message: 'Nicht gesendet, weil du das Fenster vorher geschlossen hast: {names}',
        values: { names },
        tone: 'warn',
        duration: Number.POSITIVE_INFINITY,
        action: draftId
          ? {
              label: 'Erneut versuchen',
              onClick: () => void commands.openDraftById(draftId, { publish: true, planAt }),
            }
          : undefined,
      })
    }
  })
  useEffect(() => {
    if (enabled) void tell()
  }, [enabled])
}
