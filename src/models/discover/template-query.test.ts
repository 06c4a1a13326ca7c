import { describe, expect, test } from 'vitest'
import { brandTopicQuery, isSinglePostCaptureJob, isTopicResearchJob } from './template-query.ts'

describe('the first search of a brand', () => {
  const long = 'Calm mornings for people who wake up before their alarm rings at six'
  const topics: [string, string][] = [
    ['Ruhige Morgen, ohne Handy', 'Ruhige Morgen'],
    ['Slow-living – at home', 'Slow-living'],
    ['Zahnarzt Dr. Klein in Köln. Auch samstags.', 'Zahnarzt Dr. Klein in Köln'],
    [long, 'Calm mornings for people who wake up before their alarm'],
    ['x'.repeat(70), 'x'.repeat(60)],
    [' . ', ''],
  ]
  for (const [topic, query] of topics) {
    test(`"${topic}" gives "${query}"`, () => expect(brandTopicQuery(topic)).toBe(query))
  }
})

test('a job that reads given posts is no topic search', () => {
  expect(isTopicResearchJob({ id: 'a', jobKind: 'research', captureCount: 0, postUrls: [] })).toBe(true)
  expect(isTopicResearchJob({ jobKind: 'research' })).toBe(false)
  expect(isSinglePostCaptureJob({ id: 'a', jobKind: 'link', captureCount: 1 })).toBe(true)
  expect(isSinglePostCaptureJob(null)).toBe(false)
})
