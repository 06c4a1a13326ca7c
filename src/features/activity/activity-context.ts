import { createContext, useContext } from 'react'
import type { ActivityRow, ActivitySections } from '../../kit/status/activity-rows.ts'
import type { StatusRecord } from '../../models/status/status-types.ts'

/** The brand's long-running work, for everyone who shows a part of it. */
export interface ActivityCenterValue extends ActivitySections {
  /** Notices in a state that the user has not seen yet. */
  unread: ActivityRow[]
  /** Work that ended a moment ago. */
  finished: ActivityRow | null
  dismissFinished(): void
  /** Epoch milliseconds, renewed every minute: ages count from here. */
  now: number
  loading: boolean
  /** Why the last action failed, else why the list is incomplete; German, or empty. */
  error: string
  /** The key of the row that an action runs for; a restart adds ":restart". */
  stopping: string
  panelOpen: boolean
  setPanelOpen(open: boolean): void

  canStop(row: ActivityRow): boolean
  canRestart(row: ActivityRow): boolean
  canOpenBrowser(row: ActivityRow): boolean
  stop(row: ActivityRow): Promise<void>
  /** Goes on with a search of an older version that was halted. */
  resume(row: ActivityRow): Promise<void>
  restart(row: ActivityRow): Promise<void>
  openResearchBrowser(): Promise<void>
  /** Opens a slideshow to be published in its present version. */
  renew(wish: { draftId: string; slotAt: string | null; channels?: readonly string[]; renews: string }): void
  /** Shows what the row is about. */
  open(row: ActivityRow): void
  /** Whether the page shows that already. */
  isShown(row: ActivityRow): boolean
  markRead(rows: readonly ActivityRow[]): void
  dismiss(row: ActivityRow): void
  /** Whether its owner has hidden it. Others go by themselves, and can't be shown again. */
  isDismissed(row: ActivityRow): boolean
  restore(row: ActivityRow): void

  /** What a slideshow's card says: its running work, else its latest publication. Undefined until that is known. */
  draftStatus(draftId: string): StatusRecord | null | undefined
  /** The work or the publication that this is about. */
  draftRow(draftId: string): ActivityRow | null
  /** Why a slideshow can't go to the trash yet; German, or empty. */
  trashObstacle(draftId: string): string
  /** Of the own version that is made from a captured post. */
  sourceStatus(sourceId: string): StatusRecord | null
}

export const ActivityCenterContext = createContext<ActivityCenterValue | null>(null)

/** Null outside the frame. */
export function useActivityCenter(): ActivityCenterValue | null {
  return useContext(ActivityCenterContext)
}
