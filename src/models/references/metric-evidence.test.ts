import { expect, test } from 'vitest'
import { postMetricEvidence, verifiedView } from './metric-evidence.ts'

const observedAt = '2026-01-02T03:04:05.000Z'
const cases = [
  {
    name: 'a count from the profile grid is verified',
    post: { views: 900, observedAt, raw: { metricKind: 'profile-views' } },
    views: 900,
  },
  {
    name: 'older evidence may be the source alone',
    post: { views: 900, observedAt, raw: { metricEvidence: { views: 'tiktok-data' } } },
    views: 900,
  },
  {
    name: 'a labelled counter is no verified view',
    post: { views: 900, observedAt, raw: { viewsMetricKind: 'labelled-post-detail' } },
    views: null,
  },
  {
    name: 'a number known to be wrong stays unknown',
    post: { views: 900, observedAt, raw: { metricEvidence: { views: { known: false } } } },
    views: null,
  },
  {
    name: 'a count without a time proves nothing',
    post: { views: 900, raw: { viewMetricKind: 'profile-grid' } },
    views: null,
  },
]
for (const { name, post, views } of cases) {
  test(name, () => expect(verifiedView(post)).toBe(views))
}

test('the evidence on the post itself wins over the stored one', () => {
  const post = {
    likes: 5,
    metricEvidence: { likes: { source: 'tiktok-data', observedAt } },
    raw: { metricEvidence: { likes: { known: false } } },
  }
  expect(postMetricEvidence(post, 'likes')).toEqual({ known: true, source: 'tiktok-data', observedAt })
})
