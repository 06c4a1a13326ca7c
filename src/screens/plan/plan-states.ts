import type { ChipTone } from '../../kit/Chip.tsx'
import type { ApprovalItem } from '../../models/planning/automation-views.ts'
import { autopilotState } from '../../models/planning/autopilot-state.ts'
import type { ScheduleJob, ScheduleState } from '../../models/planning/schedule-job.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { isSettledSince } from '../../models/publishing/post-steps.ts'

// What the plan says of a post, and which posts wait for their owner.

export type PlanState = 'planned' | 'needs-you' | 'live' | 'check'

/** German. */
export const PLAN_STATE_LABELS: Readonly<Record<PlanState, string>> = {
  planned: 'Geplant',
  'needs-you': 'Braucht dich',
  live: 'Live',
  check: 'Prüfen',
}
export const PLAN_STATE_TONES: Readonly<Record<PlanState, ChipTone>> = {
  planned: 'waiting',
  'needs-you': 'attention',
  live: 'success',
  check: 'uncertain',
}

const JOB_STATES: Partial<Record<ScheduleState, PlanState>> = {
  scheduled: 'planned',
  sending: 'planned',
  missed: 'needs-you',
  failed: 'needs-you',
  sent: 'live',
  uncertain: 'check',
  'tiktok-draft': 'check',
}
/** None for a post that the calendar doesn't show. */
export const jobPlanState = ({ state }: ScheduleJob): PlanState | undefined => JOB_STATES[state]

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
  /** A post that missed its time, one that didn't go out, one that nobody can say of, and an edited one. */
  | { kind: 'missed' | 'failed' | 'check' | 'changed'; at: string; job: ScheduleJob }
  /** Its time is still to come, but nobody is signed in on a channel. */
  | { kind: 'signed-out'; at: string; job: ScheduleJob; channel: string }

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
  const stuck = jobs.flatMap((job): NeedsYouItem[] => {
    const { state, slotAt: at, updatedAt, lastError } = job
    const post = postOf(job, publications)
    if (state === 'scheduled' && post?.slideshow) return [{ kind: 'changed', at, job }]
    const channel = post?.signedOut?.[0]
    if (state === 'scheduled' && channel) return [{ kind: 'signed-out', at, job, channel }]
    if (post && (post.trashedAt || post.deletionReport || isSettledSince(post, publications))) return []
    if (state === 'missed') return [{ kind: 'missed', at, job }]
    if (now - Date.parse(updatedAt || at) >= WEEK_MS) return []
    if (state === 'uncertain') return [{ kind: 'check', at, job }]
    if (state !== 'failed') return []
    // Its owner has sent it since, and nobody knows how that ended.
    const isUnclear = lastError?.preUpload === false || post?.status === 'uncertain'
    return [{ kind: isUnclear ? 'check' : 'failed', at, job }]
  })
  return [...waiting, ...stuck].sort((a, b) => (a.at < b.at ? -1 : a.at > b.at ? 1 : 0))
}
