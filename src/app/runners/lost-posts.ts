import { useEffect, useEffectEvent } from 'react'
import { wishFor } from '../../clients/page-wishes.ts'
import {
  forgetLostPost,
  keepLostPost,
  leaveLostPost,
  takeLostPosts,
  type UnsentPost,
  whileUnsent,
} from '../../clients/unsent-posts.ts'
import { closeToast, showToast } from '../../kit/toast-stack.ts'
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
  const tell = useEffectEvent(() =>
    tellOfLostPosts(workspace.id, async ({ draftId, planAt, chosen, choices }) => {
      await commands.openDraftById(draftId, { publish: true, planAt, channels: chosen })
      if (choices) wishFor('post-choices', { draftId, choices })
    }),
  )
  useEffect(() => (enabled ? tell() : undefined), [enabled])
}

/** Until the returned function is called: another brand can't try again. */
function tellOfLostPosts(workspaceId: string, tryAgain: (post: UnsentPost) => void): () => void {
  let hasLeft = false
  const told = new Map<string, UnsentPost>()
  async function tellOf(post: UnsentPost): Promise<void> {
    const { draftId, title, planAt, names, before, channels, calledOff } = post
    if (calledOff) {
      const { callOff } = await import('../../features/publishing/handed-over.ts')
      return callOff(workspaceId, post)
    }
    if (before) {
      const ask = () => hasArrived(workspaceId, { draftId, before, channels })
      if (await whileUnsent(workspaceId, post, ask)) return
    }
    const id = `lost-post-${draftId}`
    // The same slideshow may have lost another post since, of which it tells by now.
    keepLostPost(workspaceId, post, () => told.get(id) === post && closeToast(id))
    if (hasLeft) return leaveLostPost(workspaceId, post)
    told.set(id, post)
    showToast({
      id,
      name: title,
      message: planAt
        ? 'Nicht geplant, weil du das Fenster vorher geschlossen hast: {names}'
        : 'Nicht gesendet, weil du das Fenster vorher geschlossen hast: {names}',
      values: { names },
      tone: 'warn',
      duration: Number.POSITIVE_INFINITY,
      action: draftId ? { label: 'Erneut versuchen', onClick: () => tryAgain(post) } : undefined,
      onDismiss(reason) {
        if (reason !== 'overflow' && !hasLeft) forgetLostPost(workspaceId, post)
      },
    })
  }
  void takeLostPosts(workspaceId).then((posts) => {
    for (const post of posts) void tellOf(post)
  })
  return () => {
    hasLeft = true
    for (const [id, post] of told) {
      closeToast(id)
      leaveLostPost(workspaceId, post)
    }
  }
}
