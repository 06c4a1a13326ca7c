import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { localRequest, stopJob } from '../../clients/local-jobs.ts'
import { stopSending } from '../../clients/stop-sending.ts'
import { dropStop } from '../../clients/unheard-stops.ts'
import { untilAnswered } from '../../clients/until-answered.ts'
import { roadToBrand } from '../../clients/workspace-scope.ts'
import type { ActivityRow } from '../../kit/status/activity-rows.ts'
import { waitsForTurn } from '../../models/status/status-states.ts'

// How each kind of work is stopped and started again, through whoever owns it.

const NOT_DONE = 'Die Aktion konnte nicht ausgeführt werden.'
const TIKTOK = 'https://www.tiktok.com'

export function canStop(row: ActivityRow): boolean {
  const { kind, status } = row
  const isRunning = status.state === 'running'
  const isWaiting = status.state === 'waiting'
  switch (kind) {
    case 'adaptation-job':
      return row.steps?.includes('stop') ?? false
    case 'creator-ideas':
    case 'copy-job':
    case 'automation-run':
      return isRunning
    case 'mobile-command':
      return isWaiting
    case 'channel-post':
      return false
    case 'publication':
      // Phones can't stop what is being sent, and a search for the rest of it ends with that.
      if (row.sending) return Boolean(desktopBridge()?.cancelPublication)
      // Beside what another channel lacks, it would seem to settle that.
      return isRunning && Boolean(row.checkingChannels?.length)
    case 'job':
      return isRunning || isWaiting || ['browser', 'stalled', 'legacy-manual-resume'].includes(status.reason)
    default:
      return isRunning || isWaiting
  }
}

export function canRestart({ kind, status, steps }: ActivityRow): boolean {
  if (steps) return steps.includes('continue')
  const isOpen = ['running', 'waiting', 'needs-you', 'failed'].includes(status.state)
  return kind === 'job' && isOpen && status.reason !== 'legacy-manual-resume' && !waitsForTurn(status)
}

export function canOpenBrowser({ kind, status }: ActivityRow): boolean {
  return kind === 'job' && status.reason === 'browser' && Boolean(desktopBridge()?.openBrowser)
}

export async function stopWork(row: ActivityRow): Promise<void> {
  switch (row.kind) {
    case 'adaptation-job':
      return stopJob('public-adapt', { jobId: row.creationId ?? '' })
    case 'job':
      return stopJob('public-research', { jobId: row.objectId ?? '', keyword: row.title })
    case 'sticker-job':
      await apiRequest('stickers', { action: 'cancel', jobId: row.objectId }, { failure: NOT_DONE })
      return
    case 'publication':
      if (row.sending) await stopSending({ id: row.publicationId ?? '', workspaceId: row.workspaceId })
      return stopChecking(row)
    default: {
      const { kind, objectId: id } = row
      const road = { ...roadToBrand(), failure: NOT_DONE }
      // After a lost answer, a run would have stopped, and its slideshow not.
      const { pendingJobId } = await untilAnswered(() =>
        apiRequest<{ pendingJobId?: string | null }>('activity/stop', { kind, id }, road),
      )
      // An automation had already handed its slideshow over to be made.
      if (pendingJobId) await stopJob('public-adapt', { jobId: pendingJobId }, road.workspaceId)
    }
  }
}

export async function steerSearch(row: ActivityRow, action: 'resume' | 'restart'): Promise<void> {
  dropStop(row.objectId ?? '')
  await localRequest('public-research', { action, jobId: row.objectId ?? '', keyword: row.title })
  if (action === 'restart')
    desktopBridge()
      ?.runPendingResearch?.()
      .catch(() => {})
}

/** Ends the search for posts whose sending ended unclearly. */
async function stopChecking(row: ActivityRow): Promise<void> {
  const { publicationId = '', workspaceId, fingerprint } = row
  for (const platform of row.checkingChannels ?? []) {
    await apiRequest(
      `publications/${encodeURIComponent(publicationId)}/auto-confirm`,
      { workspaceId, platform, fingerprint, status: 'stopped' },
      { workspaceId, failure: 'Die Prüfung konnte nicht beendet werden.' },
    )
  }
}

export async function openResearchBrowser(workspaceId: string): Promise<void> {
  const bridge = desktopBridge()
  const { url } = (await bridge?.getState?.().catch(() => null)) ?? {}
  const isOnTikTok = typeof url === 'string' && URL.parse(url)?.origin === TIKTOK
  await bridge?.openBrowser?.(isOnTikTok ? url : `${TIKTOK}/`, { workspaceId })
}
