import { expect, test } from 'vitest'
import type { PostingRhythm } from '../../models/planning/posting-rhythm.ts'
import { addedRhythms } from './posting-defaults.ts'

test('a channel that gets its first posting times adds no day and no time to those of its automation', () => {
  const mondays = { channel: 'tiktok', weekdays: [1], times: ['12:00'], enabled: true } as PostingRhythm
  const addedBeside = (...rhythms: PostingRhythm[]) =>
    addedRhythms(['tiktok', 'instagram'], ['instagram'], rhythms).map(({ weekdays, times }) => [
      weekdays.length,
      ...times,
    ])
  expect(addedBeside(mondays)).toEqual([[1, '12:00']])
  expect(addedBeside({ ...mondays, enabled: false })).toEqual([[7, '09:00', '18:00']])
  expect(addedBeside({ ...mondays, channel: 'youtube' } as never)).toEqual([[7, '09:00', '18:00']])
})
