/*
 * Merges the times of automations, and then those of the older campaign, into the posting rhythms
 * of their channels. Everything is worked out in memory first: `share` tests a set of times
 * against all its channels and widens them only if all fit, while misfits are reported with a
 * reason. Automations that already followed a rhythm are then pinned to what they filled before.
 * One transaction at the end writes the changes together with a marker, and a later call returns
 * that marker instead of working again.
 */
import type { JsonRecord } from '../../src/models/core/json.ts'
import {
  AUTOMATION_CHANNELS,
  type Automation,
  type AutomationChannel,
  type AutomationSchedule,
} from '../../src/models/planning/automation.ts'
import {
  DEFAULT_CAPS,
  isTimeOfDay,
  MAX_TIMES,
  type PostingRhythm,
} from '../../src/models/planning/posting-rhythm.ts'
import { validTimeZone } from '../../src/models/planning/time-zones.ts'
import { belongsToWorkspace, LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { effectiveSchedule } from './automations/automation-slots.ts'

// Automations once had times of their own. Since then a brand has posting times for each channel, and automations
// say which of them they fill. This brings the one into the other, once, without a draft more or less.

export const SLOT_MIGRATION_ID = 'migration:shared-slots-v1'

type SlotTimes = Pick<AutomationSchedule, 'times' | 'weekdays' | 'timezone'>
type SkipReason = 'no-times' | 'timezone' | 'no-channels' | 'too-many-times' | 'rhythm-off'

/**
 * Both the result of a run and the marker document kept in the settings.
 */
export type SlotMigration = {
  id: string
  completedAt: string
  /** Those that follow the posting times from now on. */
  automations: string[]
  /**
   * Null when there was nothing to take over, and also when it did not fit; only the latter leaves
   * an entry in `skipped`.
   */
  legacyAutopilot: { times: string[]; channels: AutomationChannel[] } | null
  skipped: { kind: 'automation' | 'legacy-autopilot'; id: string; reason: SkipReason }[]
  /** Those that were widened. */
  rhythms: string[]
}

const EVERY_DAY = [0, 1, 2, 3, 4, 5, 6]
const distinct = <Value>(values: readonly Value[]): Value[] => [...new Set(values)]
const union = (a: readonly number[], b: readonly number[]) => distinct([...a, ...b]).sort((x, y) => x - y)
/**
 * Filtering the known channels, not the given ones, drops unknown and repeated names and keeps a
 * fixed order. Anything but an array gives an empty list.
 */
const channelsOf = (channels: unknown): AutomationChannel[] =>
  AUTOMATION_CHANNELS.filter((channel) => Array.isArray(channels) && channels.includes(channel))

interface SlotMigrationOptions {
  store: DocumentStore
  now?: () => number
  /** The brand of the older campaign. */
  legacyWorkspaceId?: string
}

export function migrateSharedSlots({
  store,
  now = Date.now,
  legacyWorkspaceId = LEGACY_WORKSPACE_ID,
}: SlotMigrationOptions): SlotMigration & { repeated?: true } {
  const marker = store.get<SlotMigration>('settings', SLOT_MIGRATION_ID)
  if (marker?.completedAt) return { ...marker, repeated: true }

  const at = new Date(now()).toISOString()
  // This list keeps the rhythms as they were, since `widen` puts new objects into the map and
  // leaves these alone. The followers further down depend on that.
  const before = store.list<PostingRhythm>('posting-rhythm')
  const rhythms = new Map(before.map((rhythm) => [rhythm.id, rhythm]))
  const widened = new Set<string>()

  // Reads the map as already widened by earlier automations, so their times use up room. A channel
  // without a rhythm fits, because `widen` will make one.
  function misfit(workspaceId: string, channel: AutomationChannel, slots: SlotTimes): SkipReason | null {
    const rhythm = rhythms.get(`${workspaceId}:${channel}`)
    if (!rhythm) return null
    if (rhythm.enabled === false) return 'rhythm-off'
    if (rhythm.timezone !== slots.timezone) return 'timezone'
    // Shared times count once: 12:00 and 18:00 joined by 09:00 and 12:00 make three, not four.
    return distinct([...rhythm.times, ...slots.times]).length > MAX_TIMES ? 'too-many-times' : null
  }

  function widen(workspaceId: string, channel: AutomationChannel, slots: SlotTimes): void {
    const id = `${workspaceId}:${channel}`
    const rhythm = rhythms.get(id)
    widened.add(id)
    // Order matters here: cap, enabled and timezone are defaults that an existing rhythm
    // overrides, while the fields after the spread replace its own.
    rhythms.set(id, {
      cap: DEFAULT_CAPS[channel],
      enabled: true,
      timezone: slots.timezone,
      ...rhythm,
      id,
      workspaceId,
      channel,
      times: distinct([...(rhythm?.times ?? []), ...slots.times]).sort(),
      weekdays: union(rhythm?.weekdays ?? [], slots.weekdays),
      updatedAt: at,
      migratedFrom: distinct([...(rhythm?.migratedFrom ?? []), 'times']),
    })
  }

  /** Brings times into the posting times of every channel, or into none of them. */
  function share(workspaceId: string, channels: AutomationChannel[], slots: SlotTimes): SkipReason | null {
    // The length needs its own test, because `every` is true for an empty list.
    if (slots.times.length === 0 || !slots.times.every(isTimeOfDay)) return 'no-times'
    if (!validTimeZone(slots.timezone)) return 'timezone'
    if (channels.length === 0) return 'no-channels'
    // `misfit` does not count times for a channel without a rhythm, so the set's own size is
    // checked here.
    if (slots.times.length > MAX_TIMES) return 'too-many-times'
    // All channels are tested before the first is widened; otherwise a misfit in the second would
    // leave the first one changed.
    const reason = channels.map((channel) => misfit(workspaceId, channel, slots)).find(Boolean)
    if (reason) return reason
    for (const channel of channels) widen(workspaceId, channel, slots)
    return null
  }

  const skipped: SlotMigration['skipped'] = []
  const changed: Automation[] = []
  // Room in a rhythm is limited, so the order decides who fits. Sorting by id makes that
  // independent of the order in the store.
  const automations = store
    .list<Automation>('automation')
    .filter(({ deletedAt }) => !deletedAt)
    .sort((a, b) => (a.id < b.id ? -1 : 1))
  for (const automation of automations) {
    const { id, workspaceId, schedule } = automation
    if (schedule?.source === 'rhythm') continue
    // Missing or empty weekdays become all seven, so the automation does not end up without a day.
    const slots = {
      times: distinct((schedule?.times ?? []).map(String)).sort(),
      weekdays: schedule?.weekdays?.length ? union(schedule.weekdays.map(Number), []) : EVERY_DAY,
      timezone: String(schedule?.timezone ?? ''),
    }
    const reason = share(workspaceId, channelsOf(automation.channels), slots)
    if (reason) skipped.push({ kind: 'automation', id, reason })
    else {
      const own = { source: 'rhythm' as const, ...slots }
      // The automation keeps its own times as its choice among the wider posting times, and the
      // former schedule stays beside it.
      changed.push({ ...automation, schedule: own, legacySchedule: schedule, slotsMigratedAt: at })
    }
  }
  // Taken before the followers join `changed`, so the report names only automations that were
  // moved over.
  const migrated = changed.map(({ id }) => id)

  // Runs after the automations, which therefore have first call on the room in a rhythm.
  const legacyAutopilot = shareCampaign(store.get<JsonRecord & { id: string }>('autopilot', 'main'))
  function shareCampaign(campaign: JsonRecord | null): SlotMigration['legacyAutopilot'] {
    const hours = Array.isArray(campaign?.hours) ? campaign.hours : []
    // A campaign that is neither enabled nor tied to an automation is passed over without an entry
    // in `skipped`.
    if (!campaign || !(campaign.enabled || campaign.automationId) || hours.length === 0) return null
    const isHour = (hour: unknown) => Number.isInteger(hour) && Number(hour) >= 0 && Number(hour) <= 23
    // Padding makes 9 into 09:00, so that sorting as text puts it before 16:00. If no valid hour
    // is left, `share` answers with `no-times`.
    const times = distinct(hours.filter(isHour).map((hour) => `${String(hour).padStart(2, '0')}:00`)).sort()
    const timezone = validTimeZone(campaign.timezone) ? campaign.timezone : 'Europe/Berlin'
    const channels = channelsOf(
      Array.isArray(campaign.channels) ? campaign.channels : ['instagram', 'tiktok'],
    )
    const reason = share(legacyWorkspaceId, channels, { times, weekdays: EVERY_DAY, timezone })
    if (!reason) return { times, channels }
    skipped.push({ kind: 'legacy-autopilot', id: 'main', reason })
    return null
  }

  // Who filled every posting time would now make more drafts than before.
  for (const automation of automations) {
    const { workspaceId, schedule, channels } = automation
    const isFollower = schedule?.source === 'rhythm' && !(schedule.times.length && schedule.weekdays.length)
    // Followers with times and weekdays of their own are left alone, and so are those none of
    // whose channels grew.
    if (!isFollower || !channels.some((channel) => widened.has(`${workspaceId}:${channel}`))) continue
    const own = before.filter((rhythm) => belongsToWorkspace(rhythm, workspaceId))
    // Worked out from the old rhythms: if 18:00 was the only time and 09:00 has been added, the
    // follower is pinned to 18:00.
    const { times, weekdays } = effectiveSchedule(automation, own)
    changed.push({ ...automation, schedule: { ...schedule, times, weekdays } })
  }

  // Nothing has been written up to here. The marker goes in with the changes, even when there are
  // none, so that no later call starts over.
  return store.transaction(
    () => {
      for (const automation of changed) store.put('automation', automation)
      for (const id of widened) store.put('posting-rhythm', rhythms.get(id)!)
      return store.put('settings', {
        id: SLOT_MIGRATION_ID,
        completedAt: at,
        automations: migrated,
        legacyAutopilot,
        skipped,
        rhythms: [...widened],
      })
    },
    { durable: true },
  )
}
