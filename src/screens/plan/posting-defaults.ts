import type { AutomationChannel } from '../../models/planning/automation.ts'
import { DEFAULT_CAPS, DEFAULT_TIMES, type PostingRhythm } from '../../models/planning/posting-rhythm.ts'
import { WEEK } from './automations/automation-flow.ts'

/** What the user changes of a rhythm. */
export type EditedRhythm = Pick<PostingRhythm, 'channel' | 'weekdays' | 'times' | 'cap' | 'enabled'>

/** Proposed for a channel without posting times. */
export const defaultRhythm = (channel: AutomationChannel): EditedRhythm => ({
  channel,
  weekdays: [...WEEK],
  times: [...DEFAULT_TIMES],
  cap: DEFAULT_CAPS[channel],
  enabled: true,
})

/** For channels that an automation fills without posting times of their own. It posts to all of them at once: they add no day. */
export function addedRhythms(
  channels: readonly AutomationChannel[],
  wanted: readonly AutomationChannel[],
  rhythms: readonly PostingRhythm[],
): EditedRhythm[] {
  const isFollowed = ({ channel, enabled, times }: PostingRhythm) =>
    enabled !== false && times.length > 0 && channels.includes(channel)
  const weekdays = WEEK.filter((day) =>
    rhythms.some((rhythm) => isFollowed(rhythm) && rhythm.weekdays.includes(day)),
  )
  return wanted.map((channel) => ({
    ...defaultRhythm(channel),
    ...(weekdays.length > 0 && { weekdays }),
  }))
}
