import { describe, expect, test } from 'vitest'
import { creatorBaseline } from './outlier-score.ts'
import { classifyRadar, compareByOutlier, compareByVelocity, radarFor, radarTabCounts } from './radar.ts'

const hours = 3_600_000
const postedAt = Date.parse('2026-10-01T12:00:00Z')
const seenAfter = (ms: number) => ({ postedAt, observedAt: postedAt + ms })

describe('a post is', () => {
  const cases = [
    { score: 5, is: ['breakout'] },
    { score: 4.99, is: [] },
    { score: 10, followers: 49_999, is: ['breakout', 'gem'] },
    { score: 10, followers: 50_000, creatorMedian: 800, is: ['breakout'] },
    { score: 10, creatorMedian: 9999, is: ['breakout', 'gem'] },
    { views: 300, ...seenAfter(hours / 3), is: ['rising'] },
    { views: 1e9, ...seenAfter(7 * 24 * hours), is: [] },
    { views: 1e9, ...seenAfter(-1), is: [] },
  ]
  for (const { is, ...evidence } of cases) {
    test(`${is.join(' and ') || 'nothing special'}: ${JSON.stringify(evidence)}`, () => {
      const classes = classifyRadar(evidence)
      expect((['breakout', 'rising', 'gem'] as const).filter((name) => classes[name])).toEqual(is)
    })
  }
})

test('the radar of a post joins its score, its words and its speed', () => {
  const baseline = creatorBaseline({
    handle: 'maker',
    sample: Array.from({ length: 10 }, (_, n) => ({ id: `row${n}`, views: 1000 })),
    capturedAt: '2026-10-20T12:00:00Z',
  })
  const post = {
    id: 'x',
    caption: '5 tips for calm mornings',
    postedAt: '2026-10-01T12:00:00Z',
    slideCount: 6,
  }
  const viewsObservedAt = '2026-10-03T12:00:00Z'
  expect(radarFor(post, { views: 20_000, viewsObservedAt, baseline })).toMatchObject({
    score: 20,
    hook: 'list',
    slides: 'mid',
    concept: 'tips',
    viewsPerDay: 10_000,
    breakout: true,
    rising: true,
    gem: true,
  })
  expect(radarFor(post, { views: null })).toMatchObject({ score: null, reason: 'no-baseline', rising: false })
})

test('posts without a radar count under "all" only', () => {
  expect(radarTabCounts([{ breakout: true, rising: true }, null, {}])).toEqual({
    breakouts: 1,
    rising: 1,
    gems: 0,
    all: 3,
  })
})

test('what has no score or no speed goes last, by its views', () => {
  const posts = [
    { id: 'few', views: 1 },
    { id: 'many', views: 9 },
    { id: 'scored', radar: { score: 1 } },
    { id: 'fast', radar: { viewsPerDay: 5 } },
    { id: 'top', views: 3, radar: { score: 1 } },
  ]
  const viewsOf = (post: { views?: number }) => post.views
  const order = (compare: typeof compareByOutlier) =>
    posts.toSorted((a, b) => compare(a, b, viewsOf)).map(({ id }) => id)
  expect(order(compareByOutlier)).toEqual(['top', 'scored', 'many', 'few', 'fast'])
  expect(order(compareByVelocity)).toEqual(['fast', 'top', 'scored', 'many', 'few'])
})
