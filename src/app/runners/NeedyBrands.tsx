import { useEffect, useEffectEvent, useState } from 'react'
import { subscribePublicationHistory } from '../../clients/publication-history-client.ts'
import { buildActivitySections } from '../../kit/status/activity-rows.ts'
import { markedNotices } from '../activity/notice-marks.ts'
import type { BrandNavigation } from '../shell/BrandSwitcher.tsx'

interface NeedyBrandsProps extends Pick<BrandNavigation, 'workspaces' | 'activeId'> {
  onChange: (ids: readonly string[]) => void
}

/** Finds the other brands in whose activity list a post needs its owner, such as one that missed its time. */
export default function NeedyBrands({ workspaces, activeId, onChange }: NeedyBrandsProps): null {
  const tell = useEffectEvent(onChange)
  const [needy] = useState(() => new Set<string>())
  const ids = workspaces.map(({ id }) => id).join()
  useEffect(() => {
    const follow = (workspaceId: string) =>
      subscribePublicationHistory({
        workspaceId,
        listener({ value: publications }) {
          if (!publications) return
          const dismissed = markedNotices('dismissed', workspaceId)
          const posts = buildActivitySections({ items: [], publications, dismissed, now: Date.now() })
          if (posts.attention.length > 0 === needy.has(workspaceId)) return
          if (!needy.delete(workspaceId)) needy.add(workspaceId)
          tell([...needy])
        },
      })
    const others = ids.split(',').filter((id) => id !== activeId)
    const ends = others.map(follow)
    return () => {
      for (const end of ends) end()
    }
  }, [ids, activeId, needy])
  return null
}
