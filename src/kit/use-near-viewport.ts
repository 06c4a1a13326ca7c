import { type RefObject, useEffect, useRef, useState } from 'react'

/** Turns true, once, when the element comes near the visible part of the page. */
export function useNearViewport<Target extends Element>(
  rootMargin = '200px',
): [RefObject<Target | null>, boolean] {
  const element = useRef<Target>(null)
  const [near, setNear] = useState(() => typeof IntersectionObserver === 'undefined')
  useEffect(() => {
    if (near || !element.current) return
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some(({ isIntersecting }) => isIntersecting)) setNear(true)
      },
      { rootMargin },
    )
    observer.observe(element.current)
    return () => observer.disconnect()
  }, [near, rootMargin])
  return [element, near]
}
