import { createContext, type RefObject, useContext, useEffect, useState } from 'react'

/** A layer together with every layer opened from inside it: a press in there is not outside. */
export interface DismissScope {
  contains(node: Node | null): boolean
  adopt(child: DismissScope): () => void
}

/** The scope of the nearest popover or sheet around. */
export const DismissScopeContext = createContext<DismissScope | null>(null)

export function useDismissScope(rootRef: RefObject<Element | null>): DismissScope {
  const parent = useContext(DismissScopeContext)
  const [scope] = useState(() => createScope(rootRef))
  useEffect(() => parent?.adopt(scope), [parent, scope])
  return scope
}

function createScope(rootRef: RefObject<Element | null>): DismissScope {
  const children = new Set<DismissScope>()
  return {
    contains(node) {
      if (rootRef.current?.contains(node)) return true
      return [...children].some((child) => child.contains(node))
    },
    adopt(child) {
      children.add(child)
      return () => children.delete(child)
    },
  }
}
