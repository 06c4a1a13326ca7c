/*
 * Checks `metaLine` on rows made by `publicationActivityRow`: when a channel is named before the
 * reason, and when a day stands before the time.
 */
import { expect, test } from 'vitest'
import { publicationActivityRow } from '../../kit/status/activity-rows.ts'
import { metaLine } from './activity-texts.ts'

const live = { status: 'published', url: 'https://www.instagram.com/p/Cx1/', receipt: { confirmed: true } }
const stopped = { status: 'blocked' }

test.each([
  [{ instagram: live, tiktok: stopped }, /^TikTok: Dieser Kanal wurde/],
  [{ instagram: stopped, tiktok: { status: 'uncertain' } }, /^Instagram: Dieser Kanal wurde/],
  [{ instagram: stopped, tiktok: stopped }, /^Dieser Kanal wurde/],
])('what holds for some channels of a post names them: %o', (channels, line) => {
  const row = publicationActivityRow({ id: 'walk', status: 'blocked', channels } as never)
  // The translation that returns its input leaves the German source text for the patterns to
  // match.
  expect(metaLine(row, 0, (text) => text)).toMatch(line)
})

test('the age of what happened on an earlier day names that day', () => {
  const age = (day: number) => {
    const row = publicationActivityRow({ id: 'walk' } as never)
    const updatedAt = new Date(2026, 11, day, 20).getTime()
    return metaLine({ ...row, updatedAt }, new Date(2026, 11, 29, 22).getTime(), (text) => text)
  }
  // Two hours are past the 60 minutes that are counted, so the clock time stands alone; the dot
  // matches the no-break space.
  expect(age(29)).toMatch(/·.20:00$/)
  expect(age(27)).toMatch(/27\D+20:00$/)
})
