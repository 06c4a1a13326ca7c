/*
 * Holds the latest reading of the feed in React state, for one workspace at a time. An effect
 * starts `followActivity`, whose callbacks fill the list and the work that has just ended; a
 * change of workspace ends it and empties both. Two more effects clear the ended work, after 7
 * seconds or as soon as it runs again.
 */
import { useEffect, useRef, useState } from 'react'
import type { ActivityFeedItem } from '../../kit/status/activity-rows.ts'
import { closeToast } from '../../kit/toast-stack.ts'
import { type ActivityFeed, followActivity, type LiveElsewhere } from './activity-feed.ts'
import { FINISH_TOAST } from './activity-texts.ts'

const NEWS_MS = 7000
const NOTHING: { items: ActivityFeedItem[]; elsewhere: LiveElsewhere } = { items: [], elsewhere: {} }

interface FollowedFeed {
  items: ActivityFeedItem[]
  elsewhere: LiveElsewhere
  /** Work that ended a moment ago. */
  finished: ActivityFeedItem | null
  dismissFinished: () => void
  readSoon: () => void
}

export function useActivityFeed(workspaceId: string): FollowedFeed {
  const [{ items, elsewhere }, setFeed] = useState(NOTHING)
  const [finished, setFinished] = useState<ActivityFeedItem | null>(null)
  const feed = useRef<ActivityFeed | null>(null)
  // One function for the hook's whole life. It looks up the feed when called, so it reaches the
  // current workspace and does nothing before the first effect.
  const [readSoon] = useState(() => () => feed.current?.readSoon())

  useEffect(() => {
    const followed = followActivity({
      workspaceId,
      // The same feed while nothing in it changes: every page shows something of it, and would draw itself anew.
      onItems: (items, elsewhere) =>
        setFeed((last) => {
          const feed = { items, elsewhere }
          return JSON.stringify(last) === JSON.stringify(feed) ? last : feed
        }),
      onFinished: setFinished,
    })
    feed.current = followed
    return () => {
      followed.end()
      setFeed(NOTHING)
      setFinished(null)
    }
  }, [workspaceId])
  const goesOn = items.some(({ id, status }) => id === finished?.id && status === 'running')
  useEffect(() => {
    if (!goesOn) return
    closeToast(FINISH_TOAST)
    setFinished(null)
  }, [goesOn])
  useEffect(() => {
    if (!finished) return
    // Newer work cancels the old timer and so gets its full time.
    const timer = setTimeout(() => setFinished(null), NEWS_MS)
    return () => clearTimeout(timer)
  }, [finished])

  return { items, elsewhere, finished, dismissFinished: () => setFinished(null), readSoon }
}
