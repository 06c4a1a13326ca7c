import { useEffect } from 'react'
import { mayAsk } from '../../clients/may-ask.ts'
import { workspaceFetch } from '../../clients/workspace-scope.ts'
import { recordOf } from '../../models/core/json.ts'
import type { DiscoveryPost } from '../../models/discover/discovery-answer.ts'

// For as long as the interface stays loaded: the computer reads every slide once, or can't read any.
const asked = new Set<string>()
let isUnavailable = false

async function requestLabels(ids: readonly string[]): Promise<void> {
  for (const id of ids) asked.add(id)
  try {
    const response = await workspaceFetch('/api/on-device/radar-labels', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ ids }),
    })
    const answer: unknown = await response.json().catch(() => ({}))
    if (recordOf(answer).available === false) isUnavailable = true
  } catch {
    for (const id of ids) asked.delete(id)
  }
}

/** Has this computer read the first slides of the shown posts, once the list stands still. */
export function useOnDeviceRadarLabels(posts: readonly DiscoveryPost[], { delay = 900 } = {}): void {
  const ids = posts
    .map(({ id }) => String(id ?? ''))
    .filter((id) => id && !asked.has(id))
    .join(',')
  useEffect(() => {
    if (!ids || isUnavailable || !mayAsk('on-device/radar-labels')) return
    const timer = setTimeout(() => void requestLabels(ids.split(',')), delay)
    return () => clearTimeout(timer)
  }, [ids, delay])
}
