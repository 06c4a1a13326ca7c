import type { ListedAutomation } from './automation-views.ts'
import type { ScheduleJob } from './schedule-job.ts'

/** Some of its posts go out whatever becomes of it, those that its owner has approved among them. */
export function hasPlannedPosts({ runs }: ListedAutomation, jobs: readonly ScheduleJob[]): boolean {
  return jobs.some(
    ({ draftId, state }) => state === 'scheduled' && runs.some((made) => made.draftId === draftId),
  )
}
