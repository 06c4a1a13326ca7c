import { expect, test } from 'vitest'
import { rhythmSlots } from './posting-rhythm.ts'
import { dayKey, localToEpoch } from './time-zones.ts'

test.each([
  ['2026-03-29', '02:30', 'Europe/Berlin', '2026-03-29T01:30:00Z'],
  ['2026-10-25', '02:30', 'Europe/Berlin', '2026-10-25T01:30:00Z'],
  ['2026-03-08', '02:30', 'America/New_York', '2026-03-08T06:30:00Z'],
  ['2026-11-01', '01:30', 'America/New_York', '2026-11-01T05:30:00Z'],
  ['2026-07-01', '09:00', 'Asia/Kathmandu', '2026-07-01T03:15:00Z'],
])('%s %s in %s is %s', (date, time, zone, instant) => {
  expect(new Date(localToEpoch(date, time, zone)).toISOString()).toBe(new Date(instant).toISOString())
})

test('days begin at midnight where the user lives', () => {
  expect(dayKey(Date.parse('2026-12-31T23:30:00Z'), 'Europe/Berlin')).toBe('2027-01-01')
})

test('times repeat on their weekdays, clock changes included', () => {
  const rhythm = { times: ['09:00', '18:00'], weekdays: [0, 6], timezone: 'Europe/Berlin' }
  const slots = rhythmSlots(rhythm, Date.parse('2026-03-28T08:00:00Z'), 2)
  expect(slots.map((slot) => new Date(slot).toISOString())).toEqual([
    '2026-03-28T17:00:00.000Z',
    '2026-03-29T07:00:00.000Z',
    '2026-03-29T16:00:00.000Z',
  ])
})
