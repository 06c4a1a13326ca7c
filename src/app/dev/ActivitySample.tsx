import '../activity/ActivityCenter.css'
import { useState } from 'react'
import type { ActivityCenterValue } from '../../features/activity/activity-context.ts'
import {
  type ActivityFeedItem,
  type ActivityRow,
  buildActivitySections,
} from '../../kit/status/activity-rows.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { creationStatus } from '../../models/status/status.ts'
import ActivityPanel from '../activity/ActivityPanel.tsx'
import { canOpenBrowser, canRestart, canStop } from '../activity/work-actions.ts'

const now = Date.parse('2026-10-28T09:12:00Z')
const minutesAgo = (minutes: number) => now - minutes * 60_000

const items: ActivityFeedItem[] = [
  {
    id: 'adaptation-job:images',
    kind: 'adaptation-job',
    label: 'Erstellung',
    title: 'Nobody tells you this about cold water',
    unified: creationStatus({ status: 'running', phase: 'images', imageCount: 4, imageTotal: 6 }),
    updatedAt: minutesAgo(2),
  },
  {
    id: 'adaptation-job:done',
    kind: 'adaptation-job',
    label: 'Erstellung',
    title: 'A slow Sunday in eight pictures',
    unified: creationStatus({ status: 'completed' }),
    updatedAt: minutesAgo(41),
  },
]

const publications: ListedPublication[] = [
  {
    id: 'sign-in',
    title: 'Ten minutes outside, no headphones',
    updatedAt: new Date(minutesAgo(6)).toISOString(),
    channels: { tiktok: { status: 'blocked', issue: { kind: 'reconnect' } } },
  },
]

const nothing = () => {}
const noWork = async () => {}

/** The activity panel with one row of each section. Its buttons for notices work. */
export function ActivitySample() {
  const [dismissed, setDismissed] = useState<string[]>([])
  const activity: ActivityCenterValue = {
    ...buildActivitySections({ items, publications, dismissed, now }),
    unread: [],
    finished: null,
    dismissFinished: nothing,
    now,
    loading: false,
    error: '',
    stopping: '',
    panelOpen: true,
    setPanelOpen: nothing,
    canStop,
    canRestart,
    isShown: () => false,
    canOpenBrowser,
    stop: noWork,
    resume: noWork,
    restart: noWork,
    openResearchBrowser: noWork,
    open: nothing,
    markRead: nothing,
    dismiss: ({ signatures }: ActivityRow) => setDismissed(signatures),
    isDismissed: ({ signatures }: ActivityRow) => signatures.some((mark) => dismissed.includes(mark)),
    restore: () => setDismissed([]),
    draftStatus: () => null,
    draftRow: () => null,
    renew() {},
    trashObstacle: () => '',
    sourceStatus: () => null,
  }
  return (
    <div className="ds3-popover controls-board-activity">
      <ActivityPanel activity={activity} onClose={nothing} />
    </div>
  )
}
