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

/**
 * For channels that an automation fills without posting times of their own. It posts to all of them at once: they add no
 * day and no time to those that it has.
 */
export function addedRhythms(
  channels: readonly AutomationChannel[],
  wanted: readonly AutomationChannel[],
  rhythms: readonly PostingRhythm[],
): (EditedRhythm & { timezone?: string })[] {
  const followed = rhythms.find(
    ({ channel, enabled, times }) => enabled !== false && times.length > 0 && channels.includes(channel),
  )
  return wanted.map((channel) => ({
    ...defaultRhythm(channel),
    // Elsewhere, noon is another time.
    ...(followed && { weekdays: followed.weekdays, times: followed.times, timezone: followed.timezone }),
  }))
}

export const hasUsualTimes = ({ times }: EditedRhythm): boolean => String(times) === String(DEFAULT_TIMES)
