import { subscribeChanges } from '../../clients/live-events.ts'
import { workspaceFetch } from '../../clients/workspace-scope.ts'
import type { ActivityFeedItem } from '../../kit/status/activity-rows.ts'

const RUNNING_MS = 4000
const IDLE_MS = 30_000
const SOON_MS = 250

/** Documents whose changes can alter the feed; what another program wrote may be any of them. */
const ACTIVITY_KINDS = [
  'creator-ideas',
  'copy-job',
  'job',
  'adaptation-job',
  'sticker-job',
  'mobile-command',
  'external',
]

interface FeedOptions {
  workspaceId: string
  onItems: (items: ActivityFeedItem[]) => void
  /** The newest piece of work that has ended since the last reading. */
  onFinished: (item: ActivityFeedItem) => void
  fetchImpl?: typeof workspaceFetch
}

export interface ActivityFeed {
  readSoon(): void
  end(): void
}

/** Reads the brand's work again and again: soon after a change, often while something runs, else seldom. */
export function followActivity({
  workspaceId,
  onItems,
  onFinished,
  fetchImpl = workspaceFetch,
}: FeedOptions): ActivityFeed {
  const ended = new AbortController()
  const { signal } = ended
  let timer: ReturnType<typeof setTimeout> | undefined
  let reading = false
  let wantedAgain = false
  let isRunning = false
  let known: Set<string | undefined> | null = null

  function schedule(delayMs: number): void {
    clearTimeout(timer)
    if (!signal.aborted) timer = setTimeout(read, delayMs)
  }

  async function read(): Promise<void> {
    if (reading) {
      wantedAgain = true
      return
    }
    reading = true
    wantedAgain = false
    try {
      const response = await fetchImpl('/api/activity', { signal }, workspaceId)
      if (response.ok) take(((await response.json()) as { items: ActivityFeedItem[] }).items)
    } catch {
      // The last list stands until the service answers again.
    }
    reading = false
    schedule(wantedAgain ? SOON_MS : isRunning ? RUNNING_MS : IDLE_MS)
  }

  function take(items: ActivityFeedItem[]): void {
    if (signal.aborted) return
    isRunning = items.some(({ status }) => status === 'running')
    // What had ended before the first reading is no news.
    const news = known && items.find((item) => item.status !== 'running' && !known?.has(item.signature))
    known = new Set(items.map(({ signature }) => signature))
    onItems(items)
    if (news) onFinished(news)
  }

  const endChanges = subscribeChanges((frame, { kinds }) => {
    if (frame === 'change' && Array.isArray(kinds) && kinds.some((kind) => ACTIVITY_KINDS.includes(kind))) {
      schedule(SOON_MS)
    }
  })
  void read()
  return {
    readSoon: () => schedule(SOON_MS),
    end() {
      ended.abort()
      clearTimeout(timer)
      endChanges()
    },
  }
}
