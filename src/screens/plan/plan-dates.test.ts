/*
 * Checks when a weekday label also carries its date.
 */
import { expect, test } from 'vitest'
import { weekdayAndTime } from './plan-dates.ts'

/**
 * At 18:01, 5 January 18:00 is one minute short of seven days away, past the six-day limit.
 */
const now = new Date(2026, 11, 29, 18, 1).getTime()

test.each([
  ['this Friday', new Date(2027, 0, 1, 18), /^Fri 18:00$/],
  ['a week from today', new Date(2027, 0, 5, 18), /^Tue, Jan 5 18:00$/],
])('a weekday is enough for %s, or has its date', (_, day, label) => {
  expect(weekdayAndTime(day.toISOString(), now)).toMatch(label)
})
