import { useEffect, useRef, useState } from 'react'
import type { ActivityFeedItem } from '../../kit/status/activity-rows.ts'
import { type ActivityFeed, followActivity } from './activity-feed.ts'

const NEWS_MS = 7000

interface FollowedFeed {
  items: ActivityFeedItem[]
  /** Work that ended a moment ago. */
  finished: ActivityFeedItem | null
  dismissFinished: () => void
  readSoon: () => void
}

export function useActivityFeed(workspaceId: string): FollowedFeed {
  const [items, setItems] = useState<ActivityFeedItem[]>([])
  const [finished, setFinished] = useState<ActivityFeedItem | null>(null)
  const feed = useRef<ActivityFeed | null>(null)
  const [readSoon] = useState(() => () => feed.current?.readSoon())

  useEffect(() => {
    const followed = followActivity({ workspaceId, onItems: setItems, onFinished: setFinished })
    feed.current = followed
    return () => {
      followed.end()
      setItems([])
      setFinished(null)
    }
  }, [workspaceId])
  useEffect(() => {
    if (!finished) return
    const timer = setTimeout(() => setFinished(null), NEWS_MS)
    return () => clearTimeout(timer)
  }, [finished])

  return { items, finished, dismissFinished: () => setFinished(null), readSoon }
}
