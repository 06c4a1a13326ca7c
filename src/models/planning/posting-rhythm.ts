import { AppError } from '../core/app-error.ts'
import { type JsonRecord, listOf } from '../core/json.ts'
import { textForm } from '../core/text.ts'
import { AUTOMATION_CHANNELS, type AutomationChannel } from './automation.ts'
import { addDays, dayKey, localToEpoch, validTimeZone, weekdayOf } from './time-zones.ts'

/** Posts that one account may get on a day, unless the brand sets another number. */
export const DEFAULT_CAPS: Readonly<Record<AutomationChannel, number>> = Object.freeze({
  tiktok: 6,
  instagram: 10,
  youtube: 6,
})

/** For a channel without posting times. */
export const DEFAULT_TIMES: readonly string[] = Object.freeze(['09:00', '18:00'])

export const MAX_TIMES = 6
const TIME_OF_DAY = /^([01]\d|2[0-3]):[0-5]\d$/
export const isTimeOfDay = (time: string): boolean => TIME_OF_DAY.test(time)

/** When a brand posts on one channel. */
export interface PostingRhythm {
  id: string
  workspaceId: string
  channel: AutomationChannel
  /** Local times as "HH:MM", sorted. */
  times: string[]
  /** 0 is Sunday. */
  weekdays: number[]
  timezone: string
  cap: number
  /** Switched off, no times are offered; the daily limit stays. */
  enabled: boolean
  updatedAt: string
  migratedFrom?: string[]
}

export type RhythmFields = Omit<PostingRhythm, 'id' | 'workspaceId' | 'updatedAt' | 'migratedFrom'>

const distinct = <Value>(values: readonly Value[]): Value[] => [...new Set(values)]

export function validateRhythm(input: JsonRecord): RhythmFields {
  const channel = AUTOMATION_CHANNELS.find((each) => each === textForm(input.channel))
  if (!channel) throw new AppError('Unbekannter Kanal.')
  const times = distinct(listOf(input.times).map(textForm)).sort()
  if (times.length === 0 || times.length > MAX_TIMES || !times.every(isTimeOfDay)) {
    throw new AppError('Wähle 1 bis 6 Uhrzeiten.')
  }
  const weekdays = distinct(listOf(input.weekdays).map(Number)).sort((a, b) => a - b)
  const isWeekday = (day: number) => Number.isInteger(day) && day >= 0 && day <= 6
  if (weekdays.length === 0 || !weekdays.every(isWeekday)) {
    throw new AppError('Wähle mindestens einen Wochentag.')
  }
  const timezone = textForm(input.timezone)
  if (!validTimeZone(timezone)) throw new AppError('Ungültige Zeitzone.')
  const cap = Number(input.cap ?? DEFAULT_CAPS[channel])
  if (!Number.isInteger(cap) || cap < 1 || cap > 20) {
    throw new AppError('Tageslimit muss zwischen 1 und 20 liegen.')
  }
  return { channel, times, weekdays, timezone, cap, enabled: input.enabled !== false }
}

/** The instants that follow, in order. */
export function rhythmSlots(
  { times, weekdays, timezone }: Pick<PostingRhythm, 'times' | 'weekdays' | 'timezone'>,
  after: number,
  days = 21,
): number[] {
  const first = dayKey(after, timezone)
  return Array.from({ length: days }, (_, index) => addDays(first, index))
    .filter((day) => weekdays.includes(weekdayOf(day)))
    .flatMap((day) => times.map((time) => localToEpoch(day, time, timezone)))
    .filter((slot) => slot > after)
    .sort((a, b) => a - b)
}
