import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ActivityFeedItem } from '../../kit/status/activity-rows.ts'
import { type ActivityFeed, followActivity } from './activity-feed.ts'

let items: ActivityFeedItem[]
let isAway: boolean
let answerMs: number
let readings: number[]
let shown: ActivityFeedItem[]
let news: string[]
let feed: ActivityFeed

const item = (id: string, status: string, step = 0) => ({ id, status, signature: `${id}|${status}|${step}` })

beforeEach(() => {
  vi.useFakeTimers({ now: 0 })
  readings = []
  news = []
  isAway = false
  answerMs = 0
})
afterEach(() => {
  feed.end()
  vi.useRealTimers()
})

async function follow(first: ActivityFeedItem[]): Promise<void> {
  items = first
  feed = followActivity({
    workspaceId: 'main',
    onItems: (read) => {
      shown = read
    },
    onFinished: ({ id }) => news.push(id),
    fetchImpl: async () => {
      readings.push(Date.now())
      if (isAway) throw new TypeError('Failed to fetch')
      const answer = Response.json({ items })
      if (answerMs > 0) await new Promise((done) => setTimeout(done, answerMs))
      return answer
    },
  })
  await vi.advanceTimersByTimeAsync(0)
}

test('only what ends under the eyes of the user is news', async () => {
  await follow([item('old', 'completed'), item('new', 'running')])
  items = [item('old', 'completed'), item('new', 'running', 1)]
  await vi.advanceTimersByTimeAsync(4000)
  expect(news).toEqual([])
  items = [item('old', 'completed'), item('new', 'failed')]
  await vi.advanceTimersByTimeAsync(4000 + 30_000)
  expect(news).toEqual(['new'])
  // Others have taken its place in the list for a while.
  for (const list of [[item('old', 'completed')], items]) {
    items = list
    await vi.advanceTimersByTimeAsync(60_000)
  }
  expect(news).toEqual(['new'])
})

test('a post that a phone has sent is not called finished when it begins to leave', async () => {
  const fromPhone = (id: string, status: string) => ({ ...item(id, status), postId: id })
  await follow([fromPhone('begun', 'running'), fromPhone('refused', 'running')])
  items = [fromPhone('begun', 'completed'), fromPhone('refused', 'failed')]
  await vi.advanceTimersByTimeAsync(4000)
  expect(news).toEqual(['refused'])
})

test('running work is asked for often, anything else seldom, and the list outlives a service that is away', async () => {
  await follow([item('a', 'running')])
  isAway = true
  await vi.advanceTimersByTimeAsync(4000)
  expect(shown).toHaveLength(1)
  isAway = false
  items = [item('a', 'completed')]
  await vi.advanceTimersByTimeAsync(4000 + 30_000)
  feed.readSoon()
  await vi.advanceTimersByTimeAsync(250)
  expect(readings).toEqual([0, 4000, 8000, 38_000, 38_250])
})

test('a change is read soon, also while an answer is on its way and when more changes follow', async () => {
  await follow([])
  answerMs = 1000
  feed.readSoon()
  await vi.advanceTimersByTimeAsync(1200)
  items = [item('a', 'running')]
  feed.readSoon()
  await vi.advanceTimersByTimeAsync(2000)
  expect(shown).toHaveLength(1)

  items = []
  answerMs = 0
  for (let change = 0; change < 5; change++) {
    feed.readSoon()
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(shown).toHaveLength(0)
})
