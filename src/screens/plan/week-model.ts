import { userTimeZone } from '../../clients/user-time-zone.ts'
import { calendarDays } from '../../models/core/calendar-days.ts'
import type { AutomationChannel } from '../../models/planning/automation.ts'
import { type PostingRhythm, rhythmSlots } from '../../models/planning/posting-rhythm.ts'
import { ACTIVE_STATES, LONGEST_AHEAD_MS, type ScheduleJob } from '../../models/planning/schedule-job.ts'
import { dayKey, localToEpoch } from '../../models/planning/time-zones.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { isOvertaken, postState } from '../../models/publishing/post-steps.ts'
import { hasOpenTime } from './plan-states.ts'

// The calendar of planned posts, in the local time of the device.

const MINUTE_MS = 60_000
/** How long after its time a planned post may still begin. */
const GRACE_MS = 15 * MINUTE_MS

const two = (value: number) => String(value).padStart(2, '0')
/** As "HH:MM". */
export const localTime = (time: Date): string => `${two(time.getHours())}:${two(time.getMinutes())}`

const addDays = (date: Date, days: number) =>
  new Date(date.getFullYear(), date.getMonth(), date.getDate() + days)

/** The Monday of a date's week, or of so many weeks after it. */
export function weekStart(date = new Date(), offset = 0): Date {
  return addDays(date, 7 * offset - ((date.getDay() + 6) % 7))
}

/** From this week to the one of an instant. */
export const weeksUntil = (instant: number, now = new Date()): number =>
  Math.round(calendarDays(weekStart(now).getTime(), weekStart(new Date(instant)).getTime()) / 7)

/** How many weeks ahead posts can be planned. */
export const lastWeek = (now = new Date()): number => weeksUntil(now.getTime() + LONGEST_AHEAD_MS, now)

export function sameDay(a: Date, b: Date): boolean {
  return a.toDateString() === b.toDateString()
}

/** The instant of a local date and a time "HH:MM", also in a night in which clocks change: as the service reads it. */
export function atTime(day: Date, time: string): Date {
  const zone = userTimeZone()
  return new Date(localToEpoch(dayKey(day.getTime(), zone), time, zone))
}

const isPlanned = ({ state }: ScheduleJob) => ACTIVE_STATES.includes(state)

/** For a post that was dropped on a day: its first full hour from the evening on that is still to come, and free. */
export function proposedTime(day: Date, jobs: readonly ScheduleJob[] = [], now = new Date()): string {
  const taken = jobs.filter(isPlanned).map(({ slotAt }) => Date.parse(slotAt))
  const isFree = (time: string) => {
    const at = atTime(day, time).getTime()
    return at - now.getTime() > MINUTE_MS && !taken.includes(at)
  }
  return ['18:00', '19:00', '20:00', '21:00', '22:00', '23:00'].find(isFree) ?? '23:59'
}

/** A posting time at which nothing is planned yet. */
export interface FreeTime {
  at: string
  channels: AutomationChannel[]
}

export interface DayColumn {
  /** Its first moment. */
  day: Date
  /** Its posts by their time. Cancelled ones are left out. */
  jobs: ScheduleJob[]
  free: FreeTime[]
  today: boolean
}

interface WeekFacts {
  start: Date
  jobs?: readonly ScheduleJob[]
  rhythms?: readonly PostingRhythm[]
  /** Times at which an automation posts by itself. */
  automatic?: readonly string[]
  now?: Date
}

/** Where a post stands in the calendar: what was missed and sent after all, when its owner sent it. */
export const shownAt = (job: ScheduleJob): string => (!hasOpenTime(job) && job.confirmedAt) || job.slotAt

const byTime = (a: ScheduleJob, b: ScheduleJob) => Date.parse(shownAt(a)) - Date.parse(shownAt(b))

export function weekColumns({
  start,
  jobs = [],
  rhythms = [],
  automatic = [],
  now = new Date(),
}: WeekFacts): DayColumn[] {
  const automaticTimes = new Set(automatic.map((at) => Date.parse(at)))
  const byDay = Map.groupBy(
    jobs.filter(({ state }) => state !== 'cancelled'),
    (job) => new Date(shownAt(job)).toDateString(),
  )
  return Array.from({ length: 7 }, (_, index) => {
    const day = addDays(start, index)
    const own = (byDay.get(day.toDateString()) ?? []).toSorted(byTime)
    const taken = own.filter(isPlanned).map(({ slotAt }) => localTime(new Date(slotAt)))
    const free = freeTimes(day, rhythms, now).filter(
      ({ at }) => !taken.includes(localTime(new Date(at))) && !automaticTimes.has(Date.parse(at)),
    )
    return { day, jobs: own, free, today: sameDay(day, now) }
  })
}

/** Posting times hold in the zone that they were set in, also while their owner travels. */
function freeTimes(day: Date, rhythms: readonly PostingRhythm[], now: Date): FreeTime[] {
  const byInstant = new Map<number, FreeTime>()
  const end = addDays(day, 1).getTime()
  for (const rhythm of rhythms) {
    if (rhythm.enabled === false) continue
    for (const slot of rhythmSlots(rhythm, day.getTime() - 1, 3)) {
      const aheadMs = slot - now.getTime()
      if (slot >= end || aheadMs <= MINUTE_MS || aheadMs > LONGEST_AHEAD_MS) continue
      const known = byInstant.get(slot)
      if (known) known.channels.push(rhythm.channel)
      else byInstant.set(slot, { at: new Date(slot).toISOString(), channels: [rhythm.channel] })
    }
  }
  return [...byInstant.values()].sort((a, b) => (a.at < b.at ? -1 : 1))
}

/** Reviewed posts that have no time yet. */
export function readyToPlan(
  publications: readonly ListedPublication[] = [],
  jobs: readonly ScheduleJob[] = [],
): ListedPublication[] {
  const planned = new Set(
    jobs.filter(({ state }) => ACTIVE_STATES.includes(state)).map(({ publicationId }) => publicationId),
  )
  return publications.filter(
    (publication) =>
      publication.transport === 'desktop' &&
      Boolean(publication.reviewToken) &&
      !planned.has(publication.id) &&
      !isOvertaken(publication, publications) &&
      Object.keys(publication.channels ?? {}).some((channel) =>
        ['waiting', 'changed', 'posted'].includes(postState(publication, channel)),
      ),
  )
}

export function nextJob(jobs: readonly ScheduleJob[] = [], now = new Date()): ScheduleJob | null {
  // One that was missed, and is wanted now, counts from its owner's word.
  const coming = jobs.filter(
    ({ state, slotAt, confirmedAt }) =>
      state === 'scheduled' && Date.parse(confirmedAt ?? slotAt) >= now.getTime() - GRACE_MS,
  )
  return coming.toSorted(byTime)[0] ?? null
}

/** How far ahead a time lies, as a German source text with its number. */
export function relativeParts(target: Date, now = new Date()): { key: string; values: { n?: number } } {
  const minutes = Math.round((target.getTime() - now.getTime()) / MINUTE_MS)
  if (minutes < 1) return { key: 'jetzt', values: {} }
  if (minutes < 60) return { key: 'in {n} Min.', values: { n: minutes } }
  const hours = Math.round(minutes / 60)
  if (hours < 36) return { key: 'in {n} Std.', values: { n: hours } }
  const days = calendarDays(now.getTime(), target.getTime())
  return days === 1 ? { key: 'morgen', values: {} } : { key: 'in {n} Tagen', values: { n: days } }
}
