import { useEffect, useEffectEvent, useState } from 'react'
import { subscribePublicationHistory } from '../../clients/publication-history-client.ts'
import { type ActivityFeedItem, buildActivitySections } from '../../kit/status/activity-rows.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { followActivity } from '../activity/activity-feed.ts'
import { markedNotices } from '../activity/notice-marks.ts'
import type { BrandNavigation } from '../shell/BrandSwitcher.tsx'

interface NeedyBrandsProps extends Pick<BrandNavigation, 'workspaces' | 'activeId'> {
  onChange: (ids: readonly string[]) => void
}

/** Finds the other brands in whose activity list something needs its owner, such as a post that missed its time. */
export default function NeedyBrands({ workspaces, activeId, onChange }: NeedyBrandsProps): null {
  const tell = useEffectEvent(onChange)
  const [needy] = useState(() => new Set<string>())
  const ids = workspaces.map(({ id }) => id).join()
  useEffect(() => {
    const follow = (workspaceId: string) => {
      let items: readonly ActivityFeedItem[] | undefined
      let publications: readonly ListedPublication[] | undefined
      const look = () => {
        if (!items || !publications) return
        const dismissed = markedNotices('dismissed', workspaceId)
        const { attention } = buildActivitySections({ items, publications, dismissed, now: Date.now() })
        if (attention.length > 0 === needy.has(workspaceId)) return
        if (!needy.delete(workspaceId)) needy.add(workspaceId)
        tell([...needy])
      }
      const endPosts = subscribePublicationHistory({
        workspaceId,
        listener({ value }) {
          publications = value ?? publications
          look()
        },
      })
      const work = followActivity({
        workspaceId,
        onItems(found) {
          items = found
          look()
        },
        onFinished() {},
      })
      return () => {
        endPosts()
        work.end()
      }
    }
    const others = ids.split(',').filter((id) => id !== activeId)
    const ends = others.map(follow)
    return () => {
      for (const end of ends) end()
    }
  }, [ids, activeId, needy])
  return null
}
