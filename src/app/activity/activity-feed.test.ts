import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ActivityFeedItem } from '../../kit/status/activity-rows.ts'
import { type ActivityFeed, followActivity } from './activity-feed.ts'

let items: ActivityFeedItem[]
let isAway: boolean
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
      return Response.json({ items })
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
