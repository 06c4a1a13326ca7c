import { type Dispatch, type SetStateAction, useState } from 'react'
import { activeWorkspaceId, scopedStorage } from './workspace-scope.ts'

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

/** The same for what somebody types or chooses with care: the window may also be loaded anew, or closed. */
export function useKeptText(name: string, initial: string): [string, (text: string) => void] {
  const [storage] = useState(() => scopedStorage(localStorage, activeWorkspaceId()))
  const key = `radarez:typed:${name}`
  const [typed] = useState(() => {
    try {
      return storage.getItem(key)
    } catch {
      return null
    }
  })
  const [text, setText] = useKeptState(name, typed ?? initial)
  const change = (next: string) => {
    setText(next)
    try {
      storage.setItem(key, next)
    } catch {
      // A browser that keeps nothing still has it until then.
    }
  }
  return [text, change]
}
