import { type Dispatch, type SetStateAction, useState } from 'react'
import { activeWorkspaceId } from './workspace-scope.ts'

const kept = new Map<string, unknown>()

/** State that a page finds again when the user comes back to it, until the window is loaded anew. Each brand has its own. */
export function useKeptState<Value>(name: string, initial: Value): [Value, Dispatch<SetStateAction<Value>>] {
  const [brand] = useState(activeWorkspaceId)
  const key = `${brand} ${name}`
  const read = () => (kept.has(key) ? (kept.get(key) as Value) : initial)
  const [value, setValue] = useState(read)
  const [change] = useState(() => (next: SetStateAction<Value>) => {
    const changed = next instanceof Function ? next(read()) : next
    // At once: whoever changes it may leave the page with the same press. What is read later is another brand's.
    if (activeWorkspaceId() === brand) kept.set(key, changed)
    setValue(() => changed)
  })
  return [value, change]
}
