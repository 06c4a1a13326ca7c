/*
 * Pins down what a research run may rely on between steps: how its pool of posts is shared among
 * queries, which stored states are taken up again, how a visit's reading is merged in, and when
 * visits to creators stop. Storage is a plain object held in memory, so persisting and restoring
 * run for real without a browser. The last two tests call the rules of the profile and detail
 * phases directly, without a page.
 */
import { expect, test } from 'vitest'
import type { ResearchJob } from '../../src/models/research/research-job.ts'
import type { WorkerBrowser } from '../../src/models/research/worker-host.ts'
import { completedStrongCount, qualityStopState } from './detail-phase.ts'
import { profileFailureStep } from './profile-phase.ts'
import {
  boundedCandidates,
  type Candidate,
  type DetailResult,
  mergeReading,
  persistState,
  restoreState,
} from './run-state.ts'

/**
 * The id doubles as search rank, so the expected order can be read off the ids. The spread is
 * shallow: a test that passes `raw` replaces the whole verdict.
 */
const aCandidate = (id: number, fields: Partial<Candidate> = {}): Candidate => ({
  url: `https://www.tiktok.com/@a/photo/${id}`,
  type: 'photo',
  searchRank: id,
  raw: { relevance: { status: 'match', inspected: true } },
  ...fields,
})

test('no search crowds out the others', () => {
  const from = (query: string, first: number, count: number) =>
    Array.from({ length: count }, (_, index) => aCandidate(first + index, { sourceQuery: query }))
  expect(boundedCandidates(from('a', 1, 80))).toHaveLength(60)
  // Each query is cut from 70 to 60, the two are interleaved to 120, and the total is cut to 100.
  // With equal verdicts and no views, the search rank alone orders a group.
  const both = boundedCandidates([...from('a', 1, 70), ...from('b', 101, 70)])
  expect(both).toHaveLength(100)
  expect(both.slice(0, 4).map((post) => post.searchRank)).toEqual([1, 101, 2, 102])
})

test('a search goes on from its own state, and the last ten are kept', async () => {
  let stored: Record<string, unknown> = {}
  const browser = {
    storage: {
      local: { get: async () => stored, set: async (values: object) => void Object.assign(stored, values) },
    },
  } as unknown as WorkerBrowser
  const job = (id: string) => ({ id, keyword: 'fasting' }) as ResearchJob
  // The eleventh state pushes out the first. `run` then holds search-11, whose id doesn't fit
  // search-1, so that search begins at 0.
  for (let number = 1; number <= 11; number++) {
    const state = await restoreState(browser, job(`search-${number}`))
    expect(state).toMatchObject({ phase: 'search', queryIndex: 0, conceptPlan: true })
    await persistState(browser, { ...state, queryIndex: number })
  }
  expect(Object.keys(stored.runs as object)).toHaveLength(10)
  expect((await restoreState(browser, job('search-1'))).queryIndex).toBe(0)
  expect((await restoreState(browser, job('search-2'))).queryIndex).toBe(2)
  // The id fits but the version doesn't, so the stored index 5 is ignored.
  stored = { run: { id: 'search-2', version: 2, queryIndex: 5 } }
  expect((await restoreState(browser, job('search-2'))).queryIndex).toBe(0)
})

test('a page without a caption takes nothing away from what a post is known to be about', () => {
  const reading = aCandidate(1, {
    caption: '',
    likes: '12',
    raw: { relevance: { status: 'uncertain', inspected: false } },
  })
  expect(mergeReading(aCandidate(1, { caption: 'Text', views: '5K' }), reading)).toMatchObject({
    caption: 'Text',
    views: '5K',
    likes: '12',
    raw: { relevance: { status: 'match' } },
  })
})

test('profiles that fail to load slow the search down and end the visits; private ones do not', async () => {
  const state = await restoreState(
    { storage: { local: { get: async () => ({}) } } } as unknown as WorkerBrowser,
    { id: 'a', keyword: 'fasting' } as ResearchJob,
  )
  // `undefined` counts as a failure like `error`. After the private profile the series begins
  // anew: the next failures wait 0, 8000 and 16000 ms, and the fourth in a row stops the visits.
  const states = ['error', 'private', undefined, 'error', undefined, 'error'] as const
  const steps = states.map((profileState, index) => profileFailureStep(state, `maker${index}`, profileState))
  expect(steps.map(({ backoffMs }) => backoffMs)).toEqual([0, 0, 0, 8000, 16_000, 0])
  expect(steps.map(({ stop }) => stop)).toEqual([false, false, false, false, false, true])
  expect(steps[1]?.text).toBe('@maker1 ist privat · weitere Creator werden geprüft.')
})

test('enough strong posts with their slides end the visits', () => {
  const candidates = [
    aCandidate(1, { views: '1.2M' }),
    aCandidate(2, { views: '900K' }),
    aCandidate(3, { views: '5M', raw: { relevance: { status: 'uncertain' } } }),
    aCandidate(4, { views: '2M' }),
  ]
  const results = candidates.map(
    ({ url }, index): DetailResult => ({
      url,
      mode: 'preview',
      slideCount: index === 3 ? 1 : 5,
      storedFiles: 1,
      metrics: { views: null, likes: null, shares: null },
    }),
  )
  // Only the first post counts: the second has too few views for the default floor, the third is
  // uncertain, and the fourth has a single slide. A floor of 800,000 lets the second in.
  expect(completedStrongCount(results, candidates)).toBe(1)
  expect(completedStrongCount(results, candidates, { minViews: 800_000 })).toBe(2)
  expect(qualityStopState(results, candidates, { target: 1 }).targetReached).toBe(true)
  expect(qualityStopState(results, candidates, { target: 0 }).targetReached).toBe(false)
})
