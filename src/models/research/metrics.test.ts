import { expect, test } from 'vitest'
import {
  canonicalPostKey,
  compareCandidates,
  createCreatorExclusion,
  dedupeCandidates,
  mergeCandidate,
  metric,
  normalizeHandle,
  parseMetric,
  postIdentity,
} from './metrics.ts'

test.each([
  ['12.5K', 12_500],
  ['16.1K', 16_100],
  ['1,2 Mio.', 1_200_000],
  ['38 Tsd.', 38_000],
  ['2mrd', 2_000_000_000],
  ['2 Mrd.', 2_000_000_000],
  ['1.234', 1234],
  ['1.234k', 1234],
  ['1,5', 1.5],
  ['1.234.567', 1_234_567],
  ['1.234,5', 1234.5],
  ['1,234.5', 1234.5],
  ['1.23.456', 123.456],
  ['1\u00a0234', 1234],
  ['2.4M plays', null],
  ['k.', null],
  ['5k.', null],
  ['.', null],
  ['', null],
  ['-5', null],
  [-5, null],
  [null, null],
])('the count %j reads %j', (text, count) => {
  expect(parseMetric(text)).toBe(count)
})

const site = 'https://www.tiktok.com'

test('the links of one post are one post, pasted without www and renamed creators included', () => {
  const links = [
    `${site}/@Name/photo/7?lang=de`,
    `${site}/@new.name/video/7`,
    'https://tiktok.com/@name/photo/7/',
  ]
  expect(new Set(links.map(postIdentity))).toEqual(new Set([`${site}/post/7`]))
  expect(canonicalPostKey(links[2])).toBe(`${site}/@name/photo/7`)
  expect(postIdentity(`${site}/@name/photo/8`)).not.toBe(`${site}/post/7`)
})

test('a newer or only known count stands, with what proves it', () => {
  const seen = (views: unknown, observedAt?: string) => ({
    views,
    raw: { viewMetricKind: `read ${observedAt}`, viewObservedAt: observedAt },
  })
  const newer = seen(50_000, '2026-05-02T00:00:00Z')
  const older = seen(40_000, '2026-05-01T00:00:00Z')
  const kept = mergeCandidate(newer, older)
  expect(kept).toMatchObject({ views: 50_000, raw: newer.raw })
  expect(mergeCandidate(older, newer)).toMatchObject(newer)
  expect(mergeCandidate(seen(50_000), seen(40_000)).views).toBe(40_000)
  expect(mergeCandidate(newer, { views: null, caption: 'now with text' })).toMatchObject({
    ...newer,
    caption: 'now with text',
  })
})

test('captures of one post become one record that keeps its texts and prefers the photo link', () => {
  const video = { url: `${site}/@a/video/7`, type: 'video', caption: 'Text', hashtags: ['a'] }
  const photo = { url: `${site}/@a/photo/7?x`, type: 'photo', caption: ' ', hashtags: [] }
  const one = { url: `${site}/@a/photo/7`, type: 'photo', caption: 'Text', hashtags: ['a'] }
  expect(dedupeCandidates([video, { caption: 'no link' }, photo])).toEqual([one])
  expect(dedupeCandidates([photo, video])).toEqual([one])
})

test('more views come first, unknown ones last, then the earlier find', () => {
  const posts = [
    { url: 'd', searchRank: 2 },
    { url: 'c', searchRank: 1 },
    { url: 'b', views: 0 },
    { url: 'a', views: '1,2 Mio.' },
  ]
  expect(posts.sort(compareCandidates).map((post) => post.url)).toEqual(['a', 'b', 'c', 'd'])
})

test("a count falls back to the post's own data, unless that says it doesn't know", () => {
  const raw = { metrics: { likes: 5, shares: 0, sharesKnown: false } }
  expect(metric({ raw }, 'likes')).toEqual({ value: 5, source: 'detail-fallback' })
  expect(metric({ raw }, 'shares')).toEqual({ value: null, source: null })
})

test('an excluded creator is recognised by handle, link and id', () => {
  const isExcluded = createCreatorExclusion({ handles: new Set(['johndoe1']), ids: new Set(['42']) })
  expect(normalizeHandle('@Jöhn_Doe.1')).toBe('johndoe1')
  for (const post of [
    '@John.Doe1',
    { url: `${site}/@john_doe.1/photo/3` },
    { raw: { author: { id: 42 } } },
    { author: { uniqueId: 'johndoe1' } },
  ]) {
    expect(isExcluded(post)).toBe(true)
  }
  expect(isExcluded({ handle: '@someone', url: `${site}/@someone/photo/42` })).toBe(false)
})
