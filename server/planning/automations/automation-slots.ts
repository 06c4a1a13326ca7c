import type { Automation, AutomationSchedule } from '../../../src/models/planning/automation.ts'
import type { PostingRhythm } from '../../../src/models/planning/posting-rhythm.ts'
import {
  addDays,
  dayKey,
  localToEpoch,
  validTimeZone,
  weekdayOf,
} from '../../../src/models/planning/time-zones.ts'
import { belongsToWorkspace } from '../../../src/models/workspace/workspaces.ts'

// When an automation's drafts are due. Every instant is epoch milliseconds.

const MINUTE_MS = 60_000
export const DAY_MS = 24 * 60 * MINUTE_MS
/** A slot that passed so recently still counts as now. */
const GRACE_MS = 20 * MINUTE_MS
const LOOKBACK_MS = 7 * DAY_MS
const MAX_WINDOW_MS = 8 * DAY_MS

type SlotTimes = Pick<AutomationSchedule, 'times' | 'weekdays' | 'timezone'>

/** The times that hold today: the automation's own, or one part for each channel whose posting times it follows. */
export interface EffectiveSchedule extends SlotTimes {
  source: 'rhythm' | 'own'
  parts: SlotTimes[]
}

export function effectiveSchedule(
  { schedule, channels, workspaceId }: Pick<Automation, 'schedule' | 'channels' | 'workspaceId'>,
  rhythms: readonly PostingRhythm[],
): EffectiveSchedule {
  const { times, weekdays, timezone } = schedule
  if (schedule.source !== 'rhythm') {
    return { source: 'own', parts: [{ times, weekdays, timezone }], times, weekdays, timezone }
  }
  const parts = rhythms
    .filter(({ enabled, channel }) => enabled !== false && channels.includes(channel))
    .filter((rhythm) => belongsToWorkspace(rhythm, workspaceId) && validTimeZone(rhythm.timezone))
    .sort((a, b) => (a.channel < b.channel ? -1 : 1))
    .map((rhythm) => ({
      times: rhythm.times.filter((time) => times.length === 0 || times.includes(time)).sort(),
      weekdays: rhythm.weekdays.filter((day) => weekdays.length === 0 || weekdays.includes(day)).sort(),
      timezone: rhythm.timezone,
    }))
    .filter((part) => part.times.length > 0 && part.weekdays.length > 0)
  return {
    source: 'rhythm',
    parts,
    times: [...new Set(parts.flatMap((part) => part.times))].sort(),
    weekdays: [...new Set(parts.flatMap((part) => part.weekdays))].sort(),
    timezone: parts[0]?.timezone ?? timezone,
  }
}

/** Equal texts mean equal slots. */
export function scheduleKey({ parts }: EffectiveSchedule): string {
  return JSON.stringify(parts.map(({ times, weekdays, timezone }) => [times, weekdays, timezone]))
}

/**
 * The slots after `from`, up to and including `to`. Posting times that were saved on a journey keep the clock of that
 * place: 9:00 is one slot a day all the same, where the first channel has it.
 */
export function slotsBetween({ parts }: EffectiveSchedule, from: number, to: number): number[] {
  const start = Math.max(from, to - MAX_WINDOW_MS)
  const seen = new Set<string>()
  const isNew = (time: string) => !seen.has(time) && seen.add(time)
  // The same time of the other place may lie just outside.
  const daysAround = parts.some(({ timezone }) => timezone !== parts[0]?.timezone) ? 1 : 0
  const slots = parts.flatMap(({ times, weekdays, timezone }) => {
    const last = addDays(dayKey(to, timezone), daysAround)
    const days: string[] = []
    for (let day = addDays(dayKey(start, timezone), -daysAround); day <= last; day = addDays(day, 1))
      days.push(day)
    return days
      .filter((day) => weekdays.includes(weekdayOf(day)))
      .flatMap((day) =>
        times.filter((time) => isNew(`${day} ${time}`)).map((time) => localToEpoch(day, time, timezone)),
      )
  })
  return [...new Set(slots)].filter((slot) => slot > start && slot <= to).sort((a, b) => a - b)
}

/** Leaves out the settled ones: their draft is made already, or won't be made. */
export function nextSlot(
  schedule: EffectiveSchedule,
  after: number,
  settled?: ReadonlySet<number>,
): number | null {
  return slotsBetween(schedule, after, after + MAX_WINDOW_MS).find((slot) => !settled?.has(slot)) ?? null
}

export interface SlotDecision {
  slotAt: number
  action: 'run' | 'skip'
  reason: 'catch-up' | 'app-closed' | 'daily-cap' | null
}

interface SlotWindow {
  from: number
  now: number
  /** How far ahead drafts are made, so that there is time to review them. */
  leadMs: number
  catchUp: Automation['catchUp']
  /** Its draft is made or promised, so there is nothing to decide. */
  isTaken: (slot: number) => boolean
  /** Another post of its day stands for it. */
  isReplaced?: (slot: number) => boolean
  /** Drafts that a local day has already. */
  countOnDay: (day: string) => number
  mostPerDay: number
}

/** What becomes of every slot since the last look, and of those ahead. */
export function planSlots(
  schedule: EffectiveSchedule,
  { from, now, leadMs, catchUp, isTaken, isReplaced, countOnDay, mostPerDay }: SlotWindow,
): SlotDecision[] {
  const open = (start: number, end: number) =>
    slotsBetween(schedule, start, end).filter((slot) => !isTaken(slot))
  const passed = open(Math.max(from, now - LOOKBACK_MS), now)
  const missed = passed.filter((slot) => now - slot > GRACE_MS)
  const last = missed.at(-1)
  const mayCatchUp =
    catchUp === 'latest' && missed.length === passed.length && last !== undefined && now - last <= DAY_MS
  // Also those that were taken at the last look.
  const ahead = leadMs > 0 ? open(now, now + leadMs) : []
  const limit = Math.min(mostPerDay, schedule.times.length)
  const counts = new Map<string, number>()

  return [...passed, ...ahead].map((slotAt): SlotDecision => {
    const isCaughtUp = mayCatchUp && slotAt === last
    if (missed.includes(slotAt) && !isCaughtUp) return { slotAt, action: 'skip', reason: 'app-closed' }
    if (isReplaced?.(slotAt)) return { slotAt, action: 'skip', reason: 'daily-cap' }
    const day = dayKey(slotAt, schedule.timezone)
    const count = (counts.get(day) ?? countOnDay(day)) + 1
    if (count > limit) return { slotAt, action: 'skip', reason: 'daily-cap' }
    counts.set(day, count)
    return { slotAt, action: 'run', reason: isCaughtUp ? 'catch-up' : null }
  })
}
