import { useEffect } from 'react'
import { startWorkspaceAccountPreflight } from '../../clients/account-preflight-client.ts'
import { desktopBridge, type PageBridge, runsInDesktop } from '../../clients/desktop-bridge.ts'
import { type ActiveWorkspace, activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { readYouTubeAccounts } from '../../clients/youtube-accounts-client.ts'

const COOLDOWN_MS = 300_000
const FIRST_RUN_MS = 6000
const RETRY_DELAYS_MS = [2000, 5000, 10_000]

interface WarmupOptions {
  workspace: Pick<ActiveWorkspace, 'id' | 'channels'>
  desktop: PageBridge
  readAccounts?: (options: { workspaceId: string }) => Promise<unknown>
  preflight?: typeof startWorkspaceAccountPreflight
  isCurrent: () => boolean
}

/**
 * Has the brand's accounts checked before anybody needs them: after it opens, and when its user comes back after a
 * while. Gives way at once when the window is hidden.
 */
export function createWorkspaceWarmup({
  workspace,
  desktop,
  readAccounts = readYouTubeAccounts,
  preflight = startWorkspaceAccountPreflight,
  isCurrent,
}: WarmupOptions): () => void {
  const workspaceId = workspace.id
  let disposed = false
  let running = false
  let timer: ReturnType<typeof setTimeout> | undefined
  /** A run that was cut short counts as none. */
  let lastStarted = Number.NEGATIVE_INFINITY
  let retries = 0
  let resumeAfterSettle = false
  const isEligible = () => !disposed && !document.hidden && isCurrent()
  const cancelChecks = () => void desktop.cancelAccountPreflight?.({ workspaceId }).catch(() => {})

  function plan(delayMs: number): void {
    clearTimeout(timer)
    if (isEligible()) timer = setTimeout(run, delayMs)
  }

  async function run(): Promise<void> {
    if (!isEligible() || running) return
    running = true
    lastStarted = Date.now()
    const [, checked] = await Promise.allSettled([
      readAccounts({ workspaceId }),
      preflight(workspace, { desktop, isCurrent: isEligible }),
    ])
    running = false
    const isBusy = checked.status === 'fulfilled' && checked.value?.skipped === 'busy'
    const delayMs = RETRY_DELAYS_MS[retries]
    if (resumeAfterSettle) {
      resumeAfterSettle = false
      plan(0)
    } else if (isBusy && delayMs !== undefined) {
      retries += 1
      plan(delayMs)
    }
  }

  function wake(): void {
    if (!isEligible()) {
      clearTimeout(timer)
      if (running) lastStarted = Number.NEGATIVE_INFINITY
      cancelChecks()
    } else if (running) {
      resumeAfterSettle = lastStarted === Number.NEGATIVE_INFINITY
    } else if (Date.now() - lastStarted >= COOLDOWN_MS) {
      retries = 0
      plan(0)
    }
  }

  window.addEventListener('focus', wake)
  document.addEventListener('visibilitychange', wake)
  plan(FIRST_RUN_MS)
  return () => {
    disposed = true
    clearTimeout(timer)
    cancelChecks()
    window.removeEventListener('focus', wake)
    document.removeEventListener('visibilitychange', wake)
  }
}

interface WorkspaceWarmupOptions {
  workspace: Pick<ActiveWorkspace, 'id' | 'channels'>
  ready: boolean
  /** Something else needs the computer: the checks wait. */
  busy: boolean
}

export function useWorkspaceWarmup({ workspace, ready, busy }: WorkspaceWarmupOptions): void {
  const { id } = workspace
  const { tiktok = null, instagram = null, youtube = null } = workspace.channels ?? {}
  useEffect(() => {
    const desktop = desktopBridge()
    if (!ready || !desktop || !runsInDesktop()) return
    if (busy) {
      desktop.cancelAccountPreflight?.({ workspaceId: id }).catch(() => {})
      return
    }
    return createWorkspaceWarmup({
      workspace: { id, channels: { tiktok, instagram, youtube } },
      desktop,
      isCurrent: () => activeWorkspaceId() === id,
    })
  }, [ready, busy, id, tiktok, instagram, youtube])
}
