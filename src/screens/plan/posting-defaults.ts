import type { Automation, AutomationChannel } from '../../models/planning/automation.ts'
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
 * day and no time to those that it has. Nor to those of another one that posts there, too, which nobody is looking at.
 */
export function addedRhythms(
  channels: readonly AutomationChannel[],
  wanted: readonly AutomationChannel[],
  rhythms: readonly PostingRhythm[],
  automations: readonly Pick<Automation, 'channels' | 'schedule'>[] = [],
): (EditedRhythm & { timezone?: string })[] {
  const timesOf = (some: readonly AutomationChannel[]) =>
    rhythms.find(
      ({ channel, enabled, times }) => enabled !== false && times.length > 0 && some.includes(channel),
    )
  const beside = automations
    .filter(({ schedule }) => schedule.source === 'rhythm')
    .filter((other) => other.channels.some((channel) => wanted.includes(channel)))
    .flatMap((other) => other.channels)
  const followed = timesOf(beside) ?? timesOf(channels)
  return wanted.map((channel) => ({
    ...defaultRhythm(channel),
    // Elsewhere, noon is another time.
    ...(followed && { weekdays: followed.weekdays, times: followed.times, timezone: followed.timezone }),
  }))
}

export const hasUsualTimes = ({ times }: EditedRhythm): boolean => String(times) === String(DEFAULT_TIMES)
