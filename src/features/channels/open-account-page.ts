import { desktopBridge, runsOnPhone } from '../../clients/desktop-bridge.ts'
import { closeDialogs } from '../../kit/modal-stack.ts'
import { closeToast, showToast } from '../../kit/toast-stack.ts'
import type { AccountCheck } from '../../models/bridge/account-types.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'

type PostAccount = {
  profileId: string
  workspaceId: string
  /** With its name, an account that was removed and connected again since is found, too. */
  platform?: string
  expectedHandle?: string | null
}

/** Said on a phone: the page opens on the computer's screen. German. */
export const OPENING_ACCOUNT = 'Konto wird auf deinem Mac geöffnet …'
export const ACCOUNT_IS_OPEN = 'Das Konto ist auf deinem Mac offen.'

/** Shows where somebody signs in to a post's account; false where that has no page, or was removed. */
export async function openPostAccount(
  { workspaceId = 'main', accountTargets }: Partial<ListedPublication>,
  platform: string,
): Promise<boolean> {
  const target = accountTargets?.[platform]
  if (!target) return false
  const opened = await desktopBridge()
    ?.openAccountProfile?.({ ...target, platform, workspaceId })
    .catch(() => null)
  // Its page says nothing of a new name, nor that this is another account. The settings do, and lead on from both.
  if (opened?.status === 'wrong-account' && (await closeDialogs()))
    location.hash = 'settings?section=accounts'
  return Boolean(opened)
}

/** Shows an account's own page, and tells whoever holds a phone. */
export async function openAccountPage(account: PostAccount): Promise<AccountCheck | undefined> {
  const toast = { id: 'account-page' }
  if (runsOnPhone()) showToast({ ...toast, tone: 'running', message: OPENING_ACCOUNT })
  try {
    const found = await desktopBridge()?.openAccountProfile?.(account)
    if (runsOnPhone()) showToast({ ...toast, tone: 'ok', message: ACCOUNT_IS_OPEN })
    return found
  } catch (error) {
    closeToast(toast.id)
    throw error
  }
}
