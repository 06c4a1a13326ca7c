import { subscribeChanges } from '../../clients/live-events.ts'
import { workspaceFetch } from '../../clients/workspace-scope.ts'
import type { ActivityFeedItem } from '../../kit/status/activity-rows.ts'
import { listOf } from '../../models/core/json.ts'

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
  'channel-post',
  'automation-run',
  'automation',
  'posting-rhythm',
  'external',
]

/** The further channels where a draft is live. */
export type LiveElsewhere = Readonly<Record<string, readonly string[]>>

interface FeedAnswer {
  items: ActivityFeedItem[]
  elsewhere?: LiveElsewhere
}

interface FeedOptions {
  workspaceId: string
  onItems: (items: ActivityFeedItem[], elsewhere: LiveElsewhere) => void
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
  let isWantedSoon = false
  let isRunning = false
  /** As each piece of work was last read. Of many, some leave the list, and come back to it as they were. */
  let known: Map<string, string | undefined> | null = null

  function schedule(delayMs: number): void {
    clearTimeout(timer)
    if (!signal.aborted) timer = setTimeout(read, delayMs)
  }

  function readSoon(): void {
    // Many changes in a row must not put off the reading that the first of them has asked for.
    if (isWantedSoon) return
    isWantedSoon = true
    // An answer that is on its way may be older than the change.
    if (!reading) schedule(SOON_MS)
  }

  async function read(): Promise<void> {
    reading = true
    isWantedSoon = false
    try {
      const response = await fetchImpl('/api/activity', { signal }, workspaceId)
      if (response.ok) take((await response.json()) as FeedAnswer)
    } catch {
      // The last list stands until the service answers again.
    }
    reading = false
    schedule(isWantedSoon ? SOON_MS : isRunning ? RUNNING_MS : IDLE_MS)
  }

  function take({ items, elsewhere = {} }: FeedAnswer): void {
    if (signal.aborted) return
    isRunning = items.some(({ status }) => status === 'running')
    // What had ended before the first reading is no news, nor is what only waits: whoever stopped it has said so.
    const news =
      known &&
      items.find(
        ({ id, status, startedAt, postId, signature }) =>
          status !== 'running' &&
          startedAt !== null &&
          // A phone's wish is carried out once its post begins to leave, which has a row of its own.
          !(postId && status === 'completed') &&
          known?.get(id) !== signature,
      )
    known = new Map([...(known ?? []), ...items.map(({ id, signature }) => [id, signature] as const)])
    onItems(items, elsewhere)
    if (news) onFinished(news)
  }

  const endChanges = subscribeChanges((frame, { kinds }) => {
    // Nobody told of the changes before a greeting.
    if (frame === 'hello' || listOf(kinds).some((kind) => ACTIVITY_KINDS.includes(String(kind)))) readSoon()
  })
  void read()
  return {
    readSoon,
    end() {
      ended.abort()
      clearTimeout(timer)
      endChanges()
    },
  }
}
