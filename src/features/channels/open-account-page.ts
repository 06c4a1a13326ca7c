import { desktopBridge, runsOnPhone } from '../../clients/desktop-bridge.ts'
import { closeToast, showToast } from '../../kit/toast-stack.ts'

type PostAccount = {
  profileId: string
  workspaceId: string
  /** With its name, an account that was removed and connected again since is found, too. */
  platform?: string
  expectedHandle?: string | null
}

/** Shows an account's own page. It opens on the computer's screen, so whoever holds a phone is told. */
export async function openAccountPage(account: PostAccount): Promise<void> {
  const toast = { id: 'account-page' }
  if (runsOnPhone()) showToast({ ...toast, tone: 'running', message: 'Konto wird auf deinem Mac geöffnet …' })
  try {
    await desktopBridge()?.openAccountProfile?.(account)
    if (runsOnPhone()) showToast({ ...toast, tone: 'ok', message: 'Das Konto ist auf deinem Mac offen.' })
  } catch (error) {
    closeToast(toast.id)
    throw error
  }
}
