/*
 * Kills a search at its third pass and starts it again on the same state, with a reader that shows
 * twelve more posts per scroll.
 */
import { expect, test } from 'vitest'
import type { ResearchJob } from '../../src/models/research/research-job.ts'
import type { Run } from './research-run.ts'
import { newState } from './run-state.ts'
import { search } from './search-phase.ts'

/**
 * BigInt keeps neighbouring ids apart; as ordinary numbers of this size they would round to the
 * same value.
 */
const posts = Array.from({ length: 36 }, (_, index) => ({
  url: `https://www.tiktok.com/@maker${index}/photo/${7_300_000_000_000_000_000n + BigInt(index)}`,
  type: 'photo',
  caption: 'Learn english',
  slides: [],
}))

test('a search that was interrupted halfway also finds the posts behind those that it had', async () => {
  const job = { id: 'search', keyword: 'learn english' } as ResearchJob
  const state = { ...newState(job), queries: ['learn english'], conceptPlan: false }
  let shown = 0
  let passes = 0
  const run = {
    ...{ job, kind: 'research', state, tab: 1, browser: {} },
    timing: { sleep: async () => {}, looks: () => 0 },
    reader: {
      async navigate() {
        shown = 12
      },
      waitForRenderedContent: async () => ({ posts: [] }),
      capture: async () => ({ posts: posts.slice(0, shown) }),
      async scroll() {
        const moved = shown < posts.length
        shown += moved ? 12 : 0
        return { moved }
      },
    },
    persist: async () => {},
    report: async () => {},
    // Only the checkpoint of each pass comes without options. The third throws before anything is
    // read, which leaves 24 posts, and the counter then moves past 3, so the second search
    // survives.
    async checkpoint(options?: object) {
      if (!options && ++passes === 3) throw new Error('Killed')
    },
  } as unknown as Run
  await expect(search(run)).rejects.toThrow('Killed')
  expect(state.candidates).toHaveLength(24)
  await search(run)
  expect(state.candidates).toHaveLength(36)
})
