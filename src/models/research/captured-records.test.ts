/*
 * Checks how written counts, posts and accounts are normalized, and how repeated captures of one
 * creator are merged. The import cases cover both what is kept and what is refused. The last group
 * sends normalized accounts through `mergeAccountCapture` and uses the result of one merge as the
 * stored account of the next, so it depends on both modules.
 */
import { describe, expect, test } from 'vitest'
import { mergeAccountCapture } from './account-merge.ts'
import { normalizeAccount, normalizePost, number } from './captured-records.ts'

describe('counts as they are written', () => {
  // Separators before groups of three digits mark thousands, so "12.345" is whole while "12,5" is
  // a fraction. Figures that fit neither reading give null instead of a guess.
  const counts = {
    '1,2k': 1200,
    '12.345': 12_345,
    '1.234.567': 1_234_567,
    '12,5': 12.5,
    '1,5 Mio.': 1_500_000,
    '2 Mrd.': 2_000_000_000,
    '16.1K': 16_100,
    '12 Tsd.': 12_000,
    '1.5B': 1_500_000_000,
    '1 234': 1234,
    '1.2.3': null,
    '99999999999999999999': null,
    '1.234,5': null,
    '-5': null,
    abc: null,
    '': null,
  }
  for (const [text, count] of Object.entries(counts)) {
    test(`"${text}" is ${count}`, () => expect(number(text)).toBe(count))
  }
})

const photo = 'https://www.tiktok.com/@Some.One/photo/7123456789'

describe('an imported post', () => {
  test('keeps its clean address and what is known about it', () => {
    // The views are readable but still become null, because `raw` says `loaded-card-only` and
    // names no `metricKind`. The `http` slide and the number among the slides are dropped without
    // refusing the post.
    const post = normalizePost({
      url: `${photo}/?lang=de`,
      views: '1,2 Mio.',
      slides: ['https://cdn/1', 'http://cdn/2', 3],
      hashtags: ['#a', 7],
      raw: { coverage: 'loaded-card-only' },
    })
    expect(post).toMatchObject({
      id: '7123456789',
      url: photo,
      handle: 'Some.One',
      type: 'photo',
      views: null,
      slides: ['https://cdn/1'],
      format: 'Unsortiert',
      source: 'manual',
      raw: { hashtags: ['#a'] },
    })
  })

  const path = 'Ungültiger Beitragspfad.'
  const address = 'vollständige TikTok-Foto- oder Video-URL'
  // Only the first address gets as far as the path check; the others already fail as platform
  // addresses of a post.
  for (const { url, says } of [
    { url: `${photo}/extra`, says: path },
    { url: photo.replace('https', 'http'), says: address },
    { url: photo.replace('www.tiktok.com', 'tiktok.com.example.org'), says: address },
    { url: 'https://www.tiktok.com/@one', says: address },
    { url: 'nothing', says: address },
  ]) {
    test(`from ${url} is refused`, () => expect(() => normalizePost({ url })).toThrow(says))
  }
  test('with 36 slides is refused', () =>
    expect(() => normalizePost({ url: photo, slides: Array(36).fill('https://x') })).toThrow('mehr als 35'))
})

test('a creator is known by the handle, in any case', () => {
  expect(normalizeAccount({ handle: '@Name.Creator', slideshowShare: '80' })).toMatchObject({
    id: 'name.creator',
    handle: 'Name.Creator',
    slideshowShare: 80,
    sourceUrl: 'https://www.tiktok.com/@Name.Creator',
  })
  expect(() => normalizeAccount({ handle: 'a-b' })).toThrow('Ungültiger TikTok-Handle.')
  expect(() => normalizeAccount({ handle: 'a', slideshowShare: 100.5 })).toThrow('zwischen 0 und 100')
})

describe('what a creator usually reaches', () => {
  // `first` and `count` fix the range of ids, which lets a test choose how far two captures
  // overlap.
  const capture = (minute: number, first: number, count: number) =>
    normalizeAccount({
      handle: 'maker',
      raw: {
        baselineSample: Array.from({ length: count }, (_, n) => ({ id: String(first + n), views: 100 })),
        baselineCapturedAt: new Date(Date.UTC(2026, 9, 25, 12, minute)).toISOString(),
      },
    })
  const sampleSize = (account: { raw: { baselineSample?: unknown } }) =>
    (account.raw.baselineSample as unknown[]).length

  test('is read from captures of one scrolling together, not from older ones', () => {
    const stored = mergeAccountCapture(null, capture(0, 100, 20))
    // Ids 100 to 119 and 105 to 134 share 15 rows, so 20 + 30 - 15 = 35. At 31 minutes the
    // half-hour window has passed and only the 30 new rows remain.
    expect(sampleSize(mergeAccountCapture(stored, capture(10, 105, 30)))).toBe(35)
    expect(sampleSize(mergeAccountCapture(stored, capture(31, 105, 30)))).toBe(30)
    expect(stored.raw.baseline).toMatchObject({ handle: 'maker', median: 100, n: 20 })
  })

  test('stays when a later capture has none', () => {
    // `workspaceIds` is not among the fields that `normalizeAccount` returns, so this also proves
    // that stored extras outlive a merge.
    const stored = { ...mergeAccountCapture(null, capture(0, 100, 20)), workspaceIds: ['main'] }
    const merged = mergeAccountCapture(stored, normalizeAccount({ handle: 'maker', followers: 5 }))
    expect(merged).toMatchObject({ followers: 5, workspaceIds: ['main'], raw: { baseline: { n: 20 } } })
  })
})
