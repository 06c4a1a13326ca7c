import { describe, expect, test } from 'vitest'
import {
  discoveryFilterSummary,
  discoveryMatchEvidence,
  discoveryMatchesTopic,
  matchesDiscoveryBounds,
  progressiveDiscoveryRows,
} from './discover-filters.ts'

const measured = (views: number, more: { id?: string } = {}) => ({
  views,
  metricEvidence: { views: { source: 'profile-grid', observedAt: '2026-10-25T12:00:00Z' } },
  ...more,
})

test('only measured views count for a least reach', () => {
  const posts = [measured(1000), measured(999), { views: 50_000 }]
  const bounds = { minViews: '1000' }
  expect(posts.map((post) => matchesDiscoveryBounds(post, bounds))).toEqual([true, false, false])
  expect(discoveryFilterSummary(posts, bounds)).toMatchObject({ hiddenByMetrics: 2, unknownViews: 1 })
  expect(discoveryFilterSummary(posts, { onlyPreview: true, hasPreview: () => false })).toEqual({
    hiddenByMetrics: 0,
    unknownViews: 0,
    hiddenWithoutPreview: 3,
  })
  const likes = { minLikes: '0' }
  expect(
    [{ likes: 0 }, {}, { likes: 3, metricEvidence: { likes: { known: false } } }].map((post) =>
      matchesDiscoveryBounds(post, likes),
    ),
  ).toEqual([true, false, false])
})

describe('a search', () => {
  const searches: { query: string; caption: string; fits: boolean; related?: boolean }[] = [
    { query: 'die app', caption: 'anything', fits: true },
    { query: 'gebet', caption: 'a short prayer', fits: true },
    { query: 'gebet', caption: 'Gebetszeit', fits: true },
    { query: 'god', caption: 'godly', fits: false },
    { query: 'bete', caption: 'beten', fits: true },
    { query: 'morning routine', caption: 'My morning', fits: false, related: true },
    { query: 'Müsli', caption: 'MUSLI bowl', fits: true },
    { query: 'slow living', caption: '', fits: false },
    // Nothing parts the words of some languages.
    { query: 'コーヒー', caption: '美味しいコーヒーの淹れ方', fits: true },
    { query: '咖啡', caption: '在家做好喝的咖啡', fits: true },
    { query: 'กาแฟ', caption: 'วิธีชงกาแฟที่บ้าน', fits: true },
    { query: 'ガーデン', caption: 'カーテンの選び方', fits: false },
  ]
  for (const { query, caption, fits, related = fits } of searches) {
    test(`for "${query}" ${fits ? 'finds' : 'leaves out'} "${caption}"`, () => {
      expect(discoveryMatchesTopic({ caption }, query)).toBe(fits)
      expect(discoveryMatchesTopic({ caption }, query, { includeRelated: true })).toBe(related)
    })
  }
})

describe('why a post was found', () => {
  test('shows the words around the match, once', () => {
    const caption = `${'x'.repeat(299)} morning ${'y'.repeat(92)}`
    expect(discoveryMatchEvidence({ caption, description: caption }, ' morning ')).toEqual({
      query: 'morning',
      matched: true,
      kind: 'all-concepts',
      terms: ['morning'],
      sources: [{ label: 'Beschreibung', excerpt: `…${caption.slice(255)}` }],
    })
  })
  test('tells a related post from one that says it all', () => {
    const post = { title: 'Morning light' }
    expect(discoveryMatchEvidence(post, 'morning routine', { includeRelated: true }).kind).toBe('related')
    expect(discoveryMatchEvidence(post, 'morning routine').kind).toBe('none')
    expect(discoveryMatchEvidence({ title: 'Rosary prayer' }, 'Rosenkranz').kind).toBe('topic-family')
  })
})

test('what a running search has found is listed by its views, unmeasured posts last', () => {
  const posts = [
    measured(9000, { id: 'a' }),
    { id: 'b' },
    measured(20_000, { id: 'c' }),
    measured(60_000, { id: 'd' }),
  ]
  const rows = progressiveDiscoveryRows([...posts, { id: 'other' }], posts, { minViews: '50000' })
  expect(rows.map(({ post, pending }) => [post.id, pending])).toEqual([
    ['c', false],
    ['a', false],
    ['b', true],
  ])
})
