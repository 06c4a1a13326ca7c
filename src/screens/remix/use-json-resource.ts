import { useEffect, useState } from 'react'
import { apiRequest } from '../../clients/json-request.ts'

/** What the service answers at a path; null until then, and for every failure: it only adds to a screen. */
export function useJsonResource<Answer>(path: string): Answer | null {
  const [found, setFound] = useState<{ path: string; answer: Answer } | null>(null)
  useEffect(() => {
    if (!path) return
    const ended = new AbortController()
    apiRequest<Answer>(path, undefined, { signal: ended.signal }).then(
      (answer) => setFound({ path, answer }),
      () => {
        // The screen does without it.
      },
    )
    return () => ended.abort()
  }, [path])
  return found?.path === path ? found.answer : null
}
