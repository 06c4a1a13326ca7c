import { type RefObject, useEffect, useRef, useState } from 'react'

/** Turns true when the element comes near the visible part of the page; for good, or until it leaves again. */
export function useNearViewport<Target extends Element>(
  rootMargin = '200px',
  { once = true } = {},
): [RefObject<Target | null>, boolean] {
  const element = useRef<Target>(null)
  const [near, setNear] = useState(() => typeof IntersectionObserver === 'undefined')
  const settled = near && once
  useEffect(() => {
    if (settled || !element.current) return
    const observer = new IntersectionObserver(
      (entries) => {
        setNear(entries.at(-1)?.isIntersecting === true)
      },
      { rootMargin },
    )
    observer.observe(element.current)
    return () => observer.disconnect()
  }, [settled, rootMargin])
  return [element, near]
}
