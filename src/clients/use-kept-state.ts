import { type Dispatch, type SetStateAction, useEffect, useState } from 'react'
import { activeWorkspaceId } from './workspace-scope.ts'

const kept = new Map<string, unknown>()

/** State that a page finds again when the user comes back to it, until the window is loaded anew. Each brand has its own. */
export function useKeptState<Value>(name: string, initial: Value): [Value, Dispatch<SetStateAction<Value>>] {
  const [key] = useState(() => `${activeWorkspaceId()} ${name}`)
  const [value, setValue] = useState(() => (kept.has(key) ? (kept.get(key) as Value) : initial))
  useEffect(() => {
    kept.set(key, value)
  }, [key, value])
  return [value, setValue]
}
