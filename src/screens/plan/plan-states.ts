import type { ApprovalItem } from '../../models/planning/automation-views.ts'
import { autopilotState } from '../../models/planning/autopilot-state.ts'
import type { ScheduleJob, ScheduleState } from '../../models/planning/schedule-job.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { isSeenTo, isSettledSince } from '../../models/publishing/post-steps.ts'
import { publicationStatus } from '../../models/status/publication-status.ts'
import { needsAttention } from '../../models/status/status-states.ts'
import type { StatusState } from '../../models/status/status-types.ts'

// What the plan says of a post, and which posts wait for their owner.

export type PlanState = 'planned' | 'needs-you' | 'live' | 'check'

const JOB_STATES: Partial<Record<ScheduleState, PlanState>> = {
  scheduled: 'planned',
  sending: 'planned',
  missed: 'needs-you',
  failed: 'needs-you',
  sent: 'live',
  uncertain: 'check',
  'tiktok-draft': 'check',
}
const POST_STATES: Partial<Record<StatusState, PlanState>> = {
  'needs-you': 'needs-you',
  failed: 'needs-you',
  uncertain: 'check',
  succeeded: 'live',
}
/** What became of a post is for the post to say. None for one that the calendar doesn't show. */
export function jobPlanState(
  { state }: ScheduleJob,
  post: ListedPublication | undefined,
  publications: Iterable<ListedPublication>,
): PlanState | undefined {
  if (state !== 'scheduled' && post) {
    const posts = [...publications]
    if (isSettledSince(post, posts)) return JOB_STATES[state] && 'live'
    // The calendar shows it at its new time.
    if (isSeenTo(post, posts)) return undefined
  }
  const told = state === 'sending' || !post ? undefined : POST_STATES[publicationStatus(post).status.state]
  return JOB_STATES[state] && (told ?? JOB_STATES[state])
}

/** It has not gone out, and can get another time. */
export const hasOpenTime = ({ state }: ScheduleJob): boolean =>
  state === 'scheduled' || state === 'missed' || state === 'failed'

/** How far the automation has got with a finished draft. */
export const approvalProgress = ({ delivery, autopilotRun }: ApprovalItem) =>
  autopilotState({ delivery, autopilot: autopilotRun })

/** The post of a planned time; none until the publications are known. */
export const postOf = (
  { publicationId }: ScheduleJob,
  publications: readonly ListedPublication[],
): ListedPublication | undefined => publications.find(({ id }) => id === publicationId)

const WEEK_MS = 7 * 86_400_000

export type NeedsYouItem =
  | { kind: 'approval'; at: string; approval: ApprovalItem }
  /** Planned, missed or stopped; its post is missing until the publications are known. */
  | { kind: 'post'; at: string; job: ScheduleJob; post: ListedPublication | undefined }

/** A post that is out may lack its Short. */
const mayNeedYou: readonly ScheduleState[] = ['scheduled', 'missed', 'failed', 'uncertain', 'sent']

/** What waits for its owner, by its time. Old failures have been seen. */
export function needsYouItems({
  approvals,
  jobs,
  publications,
  now = Date.now(),
}: {
  approvals: readonly ApprovalItem[]
  jobs: readonly ScheduleJob[]
  publications: readonly ListedPublication[]
  now?: number
}): NeedsYouItem[] {
  const waiting = approvals
    .filter((approval) => approvalProgress(approval).needsYou)
    .map((approval): NeedsYouItem => ({ kind: 'approval', at: approval.slotAt, approval }))
  const needsYou = (job: ScheduleJob, post: ListedPublication | undefined): boolean => {
    const { state, slotAt, updatedAt } = job
    const isOver = state !== 'scheduled' && state !== 'missed'
    if (!mayNeedYou.includes(state)) return false
    if (isOver && now - Date.parse(updatedAt || slotAt) >= WEEK_MS) return false
    if (!post) return state !== 'scheduled' && state !== 'sent'
    if (state !== 'scheduled' && isSeenTo(post, publications)) return false
    return !post.trashedAt && !post.deletionReport && needsAttention(publicationStatus(post).status)
  }
  const stuck = jobs
    .map((job) => ({ kind: 'post' as const, at: job.slotAt, job, post: postOf(job, publications) }))
    .filter(({ job, post }) => needsYou(job, post))
  return [...waiting, ...stuck].sort((a, b) => (a.at < b.at ? -1 : a.at > b.at ? 1 : 0))
}
