import { expect, test } from 'vitest'
import type { PostingRhythm } from '../../models/planning/posting-rhythm.ts'
import { addedRhythms } from './posting-defaults.ts'

test('a channel that gets its first posting times adds no day to those of its automation', () => {
  const mondays = { channel: 'tiktok', weekdays: [1], times: ['18:00'], enabled: true } as PostingRhythm
  const daysBeside = (...rhythms: PostingRhythm[]) =>
    addedRhythms(['tiktok', 'instagram'], ['instagram'], rhythms).map(({ weekdays }) => weekdays.length)
  expect(daysBeside(mondays)).toEqual([1])
  expect(daysBeside({ ...mondays, enabled: false })).toEqual([7])
  expect(daysBeside({ ...mondays, channel: 'youtube' } as never)).toEqual([7])
})
