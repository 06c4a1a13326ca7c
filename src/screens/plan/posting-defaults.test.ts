import { expect, test } from 'vitest'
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
