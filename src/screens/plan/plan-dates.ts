import { userTimeZone } from '../../clients/user-time-zone.ts'
import { getFormattingLocale } from '../../locales/translate.ts'
import { validTimeZone, zonedParts } from '../../models/planning/time-zones.ts'
import { timeLabel } from './automations/automation-flow.ts'
import { localTime } from './week-model.ts'

// Dates and times as the plan writes them.

const format = (time: Date, parts: Intl.DateTimeFormatOptions) =>
  time.toLocaleDateString(getFormattingLocale(), parts)

/** "9:00". */
export const clockTime = (at: string): string => timeLabel(localTime(new Date(at)))

const A_WEEK_LESS_A_DAY = 6 * 86_400_000

/** "Thu 18:00"; with its date where the weekday alone would mean an earlier one. */
export function weekdayAndTime(at: string, now = Date.now()): string {
  const day = new Date(at)
  const isFar = day.getTime() - now > A_WEEK_LESS_A_DAY
  const date: Intl.DateTimeFormatOptions = isFar ? { day: 'numeric', month: 'short' } : {}
  return `${format(day, { weekday: 'short', ...date })} ${clockTime(at)}`
}

export const monthAndYear = (time = new Date()): string => format(time, { month: 'long', year: 'numeric' })

export const dayAndMonth = (day: Date): string => format(day, { day: 'numeric', month: 'short' })

export const shortWeekday = (day: Date): string => format(day, { weekday: 'short' }).replace('.', '')

/** 0 is Sunday, as 4 January 2026 was. */
export const weekdayLabel = (weekday: number): string => shortWeekday(new Date(2026, 0, 4 + weekday))

/** The place whose time posting times keep, when the clock there shows another one than here; empty otherwise. */
export function placeOfTimes(zone: string, now = Date.now()): string {
  const clockIn = (place: string) => JSON.stringify(zonedParts(now, place))
  if (!validTimeZone(zone) || clockIn(zone) === clockIn(userTimeZone())) return ''
  return zone.split('/').at(-1)?.replaceAll('_', ' ') ?? ''
}
