import { useEffect, useEffectEvent } from 'react'
import { takeLostPosts, type UnsentPost, whileUnsent } from '../../clients/unsent-posts.ts'
import { showToast } from '../../kit/toast-stack.ts'
import type { AppController } from '../controller/app-types.ts'

/** What had left its window completely is taken in by then. */
const ARRIVING_MS = 4000

/** Whether the computer has taken what a phone sent it, or may have. */
async function hasArrived(
  workspaceId: string,
  post: { draftId: string; before: readonly string[]; channels?: readonly string[] },
): Promise<boolean> {
  await new Promise((resolve) => setTimeout(resolve, ARRIVING_MS))
  const { outcomeOf } = await import('../../features/publishing/handed-over.ts')
  const outcome = await outcomeOf({ workspaceId, ...post }).catch(() => null)
  return !outcome?.isUndone
}

/** Whoever pressed "Send", and whose window then went before anything could leave it, hears so. */
export function useLostPosts({ workspace, commands }: AppController, enabled: boolean): void {
  const tell = useEffectEvent(async () => {
    for (const post of await takeLostPosts(workspace.id)) void tellOf(post)
  })
  async function tellOf(post: UnsentPost): Promise<void> {
    const { draftId, title, planAt, names, chosen, before, channels, calledOff } = post
    if (calledOff) {
      const { callOff } = await import('../../features/publishing/handed-over.ts')
      return callOff(workspace.id, post)
    }
    if (before) {
      const ask = () => hasArrived(workspace.id, { draftId, before, channels })
      if (await whileUnsent(workspace.id, post, ask)) return
    }
    showToast({
      id: `lost-post-${draftId}`,
      name: title,
      message: planAt
        ? 'Nicht geplant, weil du das Fenster vorher geschlossen hast: {names}'
        : 'Nicht gesendet, weil du das Fenster vorher geschlossen hast: {names}',
      values: { names },
      tone: 'warn',
      duration: Number.POSITIVE_INFINITY,
      action: draftId
        ? {
            label: 'Erneut versuchen',
            onClick: () => void commands.openDraftById(draftId, { publish: true, planAt, channels: chosen }),
          }
        : undefined,
    })
  }
  useEffect(() => {
    if (enabled) void tell()
  }, [enabled])
}
