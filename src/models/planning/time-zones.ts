// Wall-clock times in any zone, by the platform's own tables. Every instant is epoch milliseconds.

const formats = new Map<string, Intl.DateTimeFormat>()

/** Making one is slow, and a calendar asks for thousands of days. */
function formatFor(zone: string): Intl.DateTimeFormat {
  const known = formats.get(zone)
  if (known) return known
  const format = new Intl.DateTimeFormat('en-US', {
    timeZone: zone,
    hourCycle: 'h23',
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: 'numeric',
    minute: 'numeric',
  })
  formats.set(zone, format)
  return format
}

export function validTimeZone(zone: unknown): zone is string {
  if (typeof zone !== 'string' || !zone) return false
  try {
    formatFor(zone)
    return true
  } catch {
    return false
  }
}

export interface WallClock {
  year: number
  /** 1 to 12. */
  month: number
  day: number
  hour: number
  minute: number
}

const REMEMBERED = 5000
const clocks = new Map<string, Map<number, WallClock>>()

/** Whoever counts the posts of a day asks for the same instants again and again. */
export function zonedParts(instant: number, zone: string): Readonly<WallClock> {
  const known = clocks.get(zone) ?? new Map<number, WallClock>()
  const clock = known.get(instant) ?? readClock(instant, zone)
  if (known.size >= REMEMBERED) known.clear()
  clocks.set(zone, known.set(instant, clock))
  return clock
}

function readClock(instant: number, zone: string): WallClock {
  const parts = formatFor(zone).formatToParts(instant)
  const read = (name: string) => Number(parts.find(({ type }) => type === name)?.value)
  return {
    year: read('year'),
    month: read('month'),
    day: read('day'),
    hour: read('hour'),
    minute: read('minute'),
  }
}

function offsetAt(instant: number, zone: string): number {
  const { year, month, day, hour, minute } = zonedParts(instant, zone)
  return Date.UTC(year, month - 1, day, hour, minute) - Math.floor(instant / 60_000) * 60_000
}

/**
 * The instant of a local date "YYYY-MM-DD" and time "HH:MM". A time that the clock change skips or repeats gives one
 * of those beside it.
 */
export function localToEpoch(date: string, time: string, zone: string): number {
  const guess = Date.parse(`${date}T${time}:00Z`)
  return guess - offsetAt(guess - offsetAt(guess, zone), zone)
}

/** The local date of an instant as "YYYY-MM-DD". */
export function dayKey(instant: number, zone: string): string {
  const { year, month, day } = zonedParts(instant, zone)
  return new Date(Date.UTC(year, month - 1, day)).toISOString().slice(0, 10)
}

export function addDays(date: string, days: number): string {
  return new Date(Date.parse(`${date}T12:00:00Z`) + days * 86_400_000).toISOString().slice(0, 10)
}

/** 0 is Sunday. */
export function weekdayOf(date: string): number {
  return new Date(`${date}T12:00:00Z`).getUTCDay()
}
