import { useLayoutEffect, useState } from 'react'
import { prefersReducedMotion } from './media-queries.ts'

export interface Presence {
  mounted: boolean
  state: 'open' | 'closed'
}

/** Keeps a closing layer in the page for its exit time, so that it can leave gently. */
export function usePresence(open: boolean, exitMs = 150): Presence {
  const [lingering, setLingering] = useState(open)
  useLayoutEffect(() => {
    if (open || exitMs === 0 || prefersReducedMotion()) {
      setLingering(open)
      return
    }
    const timer = setTimeout(() => setLingering(false), exitMs)
    return () => clearTimeout(timer)
  }, [open, exitMs])
  return { mounted: open || lingering, state: open ? 'open' : 'closed' }
}
