import type { ListedAutomation } from './automation-views.ts'
import { type ScheduleJob, waitsForSignIn } from './schedule-job.ts'

/** Some of its posts go out whatever becomes of it, those that its owner has approved among them. */
export function hasPlannedPosts({ runs }: ListedAutomation, jobs: readonly ScheduleJob[]): boolean {
  return jobs.some(
    (job) =>
      (job.state === 'scheduled' || waitsForSignIn(job, Date.now())) &&
      runs.some(({ draftId }) => draftId === job.draftId),
  )
}
