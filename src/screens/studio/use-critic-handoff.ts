import { useEffect, useEffectEvent } from 'react'
import { readLatestStoryboard } from '../../clients/storyboard-client.ts'
import { isTextEntry } from '../../kit/text-entry.ts'

const RETRY_MS = 3000
const RETRIES = 40

/** Once the storyboard of a new draft is built, shows once how good the post is. */
export function useCriticHandoff(draftId: string | null, showPost: () => void): void {
  const show = useEffectEvent(showPost)
  useEffect(() => {
    if (!draftId) return
    const key = `radarez:critic-seen:${draftId}`
    let isCurrent = true
    let timer = 0
    const ask = async (retries: number) => {
      const storyboard = await readLatestStoryboard({ draftId }).catch(() => null)
      if (!isCurrent) return
      if (storyboard?.status === 'building' && retries > 0)
        timer = window.setTimeout(() => void ask(retries - 1), RETRY_MS)
      if (storyboard?.status !== 'built') return
      // Whoever writes on it already would lose their field, and the rest of their words would be shortcuts.
      if (isTextEntry(document.activeElement)) return
      try {
        localStorage.setItem(key, '1')
      } catch {
        // It shows again next time.
      }
      show()
    }
    try {
      if (localStorage.getItem(key) === null) void ask(RETRIES)
    } catch {
      // Without storage it would show every time.
    }
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [draftId])
}
