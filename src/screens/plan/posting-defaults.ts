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
