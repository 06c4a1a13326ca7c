/*
 * Runs the search as the route does, from query text through normalizing and computing to one
 * page, over a library of six cards that each differ in one respect. The helper search turns the
 * resulting ids back into the small numbers of the cards, so expectations read as card numbers in
 * their order. Further tests cover merging with a running search, the limit of a hundred and the
 * merging of two captures.
 */
import { expect, test } from 'vitest'
import { creatorBaselineMap } from '../../src/models/discover/outlier-score.ts'
import { computeDiscoverySearch, mergePostEvidence, pageDiscoverySearch } from './discover-search.ts'
import { normalizeDiscoveryQuery } from './discovery-query.ts'

const queryOf = (text: string) => normalizeDiscoveryQuery(new URLSearchParams(text))

/** A card of the library, as its projection hands it out. */
function card(id: number, { seenAt = '2026-02-01', ...fields }: Record<string, unknown> = {}) {
  // One evidence object serves views and likes, so seenAt dates both numbers of a card at once.
  const observed = { known: true, source: 'profile-grid', observedAt: seenAt }
  return {
    id: String(10_000_000 + id),
    url: `https://www.tiktok.com/@maker/photo/${10_000_000 + id}`,
    handle: 'maker',
    type: 'photo',
    caption: 'Morning routine',
    views: 2_000_000,
    likes: 10,
    files: [{ index: 1, url: '/media/one.jpg' }],
    metricEvidence: { views: observed, likes: observed },
    ...fields,
  }
}

/**
 * Cards 1 and 2 reach the default bound. Card 3 has too few views, 4 is a video and no slideshow,
 * 5 has a number without evidence, and 6 has no picture.
 */
const library = [
  card(1),
  card(2, { caption: 'Evening routine', views: 3_000_000 }),
  card(3, { views: 5000, handle: 'small' }),
  card(4, { type: 'video', url: 'https://www.tiktok.com/@maker/video/10000004' }),
  card(5, { views: 9_000_000, metricEvidence: { views: { known: false } } }),
  card(6, { files: [], views: 4_000_000 }),
]

/**
 * The query is spread last, so options can replace the posts but not the query under test.
 */
function search(text: string, options: Partial<Parameters<typeof computeDiscoverySearch>[0]> = {}) {
  const query = queryOf(text)
  const page = pageDiscoverySearch(computeDiscoverySearch({ posts: library, ...options, query }), query)
  const numbers = (posts: readonly { id: string }[]) => posts.map(({ id }) => Number(id) - 10_000_000)
  return { ...page, found: numbers(page.items), without: numbers(page.missing) }
}

// The last row shows the page limit: four cards have pictures and sort as 2, 1, 3, 5, which makes
// two pages of three. Page 9 becomes page 2, and that holds only card 5. In the row sorted by
// likes all have 10, so views decide.
test.each([
  ['q=routine', [2, 1]],
  ['q=morning+routine', [1]],
  ['q=morning+routine&minPreset=all', [1, 3, 5]],
  ['q=evening+walk', []],
  ['q=evening+walk&includeRelated=1', [2]],
  ['q=die+app', [2, 1]],
  ['scope=all&minViews=&sort=likes', [2, 1, 3, 5]],
  ['scope=all&minViews=-5&minLikes=11', []],
  ['scope=saved&saved=10000003,10000005&q=MORNING', [3, 5]],
  ['scope=ids&ids=10000003,10000004,not%20one', [3]],
  ['scope=all&minPreset=all&pageSize=3&page=9', [5]],
])('%s finds %j', (query, found) => expect(search(query).found).toEqual(found))

// Five slideshows match: 1, 2, 3, 5 and 6. Cards 3 and 5 fall to the reach, 5 because its views
// are unknown, which leaves three eligible, one of them without a picture.
test('says what the reach hides, and lists what has no picture apart', () => {
  const { without, counts } = search('q=routine')
  expect(without).toEqual([6])
  expect(counts).toMatchObject({ matches: 5, eligible: 3, hiddenByMetrics: 2, unknownViews: 1 })
})

// Card 1 takes its caption from the search but keeps the library's 2,000,000 views, which were
// seen later than the 1. Card 3 takes the later 6000, still below the reach, and card 7 is pending
// because its views are unknown.
test('a running search also shows what it has found below the reach, and one post only once', () => {
  const current = [
    card(3, { views: 6000, seenAt: '2026-03-01' }),
    card(1, { views: 1, seenAt: '2026-01-01', caption: 'Morning routine again' }),
    card(7, { views: null }),
  ]
  const { found, emerging, items } = search('q=morning', { current, emerging: true })
  expect(found).toEqual([1])
  expect(items[0]).toMatchObject({ views: 2_000_000, caption: 'Morning routine again' })
  expect(emerging.map(({ post, pending }) => [post.views, pending])).toEqual([
    [6000, false],
    [null, true],
  ])
})

// The ten posts of small have the fewest views of all, 1000 to 1009, so a cut by views would drop
// them. Against a usual 10 they lead, while maker's posts stay close to their usual 1000.
test('a topic keeps its best hundred, by how far they ran beyond their creator', () => {
  const posts = Array.from({ length: 150 }, (_, index) =>
    card(index, { views: 1000 + index, handle: index < 10 ? 'small' : 'maker' }),
  )
  const sample = (views: number) => Array.from({ length: 12 }, (_, id) => ({ id: String(id), views }))
  const baselines = creatorBaselineMap([
    { handle: 'small', raw: { baselineSample: sample(10), baselineCapturedAt: '2026-02-01' } },
    { handle: 'maker', raw: { baselineSample: sample(1000), baselineCapturedAt: '2026-02-01' } },
  ])
  const options = { posts, baselines }
  const best = search('q=morning&minPreset=all&radar=1&sort=outlier&pageSize=200', options)
  expect(best.counts.matches).toBe(100)
  expect(best.found.slice(0, 10)).toEqual([9, 8, 7, 6, 5, 4, 3, 2, 1, 0])
  const gems = search('q=morning&minPreset=all&radar=1&tab=gems', options)
  expect(gems.found).toHaveLength(10)
  expect(gems.tabs).toMatchObject({ gems: 10, all: 100 })
})

// The card named older carries the later date. Its 5 views win in either order of the arguments,
// and its 50 likes win because the other card has none.
test('of two captures, each number is kept from where it was seen last', () => {
  const older = card(1, { views: 5, likes: 50, seenAt: '2026-03-01' })
  const newer = card(1, { views: 7, likes: null, seenAt: '2026-02-01' })
  expect(mergePostEvidence(older, newer)).toMatchObject({ views: 5, likes: 50 })
  expect(mergePostEvidence(newer, older)).toMatchObject({ views: 5, likes: 50 })
})
