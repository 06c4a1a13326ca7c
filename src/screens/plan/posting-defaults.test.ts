import { expect, test } from 'vitest'
import type { AutomationChannel } from '../../models/planning/automation.ts'
import type { PostingRhythm } from '../../models/planning/posting-rhythm.ts'
import { addedRhythms } from './posting-defaults.ts'

test('a channel that gets its first posting times adds no day and no time to those of its automation', () => {
  const timezone = 'Asia/Tokyo'
  const mondays = { channel: 'tiktok', weekdays: [1], times: ['12:00'], timezone } as PostingRhythm
  const addedBeside = (...rhythms: PostingRhythm[]) =>
    addedRhythms(['tiktok', 'instagram'], ['instagram'], rhythms).map((rhythm) => [
      rhythm.weekdays.length,
      ...rhythm.times,
      rhythm.timezone,
    ])
  expect(addedBeside(mondays)).toEqual([[1, '12:00', timezone]])
  const usual = [[7, '09:00', '18:00', undefined]]
  expect(addedBeside({ ...mondays, enabled: false })).toEqual(usual)
  expect(addedBeside({ ...mondays, channel: 'youtube' } as never)).toEqual(usual)
})

test('nor to those of another automation that posts there, too', () => {
  const noon = { channel: 'tiktok', weekdays: [1, 2], times: ['12:00'], timezone: 'UTC' } as PostingRhythm
  const timesBeside = (channels: AutomationChannel[], source?: 'rhythm') => {
    const schedule = { source, times: [], weekdays: [], timezone: 'UTC' }
    return addedRhythms(['instagram'], ['instagram'], [noon], [{ channels, schedule }])[0]?.times
  }
  expect(timesBeside(['tiktok', 'instagram'], 'rhythm')).toEqual(['12:00'])
  // It has times of its own, or posts elsewhere.
  expect(timesBeside(['tiktok', 'instagram'])).toEqual(['09:00', '18:00'])
  expect(timesBeside(['tiktok'], 'rhythm')).toEqual(['09:00', '18:00'])
})
