import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { whenCalm } from '../../clients/when-idle.ts'

const waiting = new Set<() => void>()
let isTaking = false

function takeNext(): void {
  const [next] = waiting
  isTaking = next !== undefined
  if (!next) return
  waiting.delete(next)
  next()
  whenCalm(takeNext)
}

/** One after the other, each in a frame that has time for it. The returned function gives the turn up. */
function takeTurn(run: () => void): () => void {
  waiting.add(run)
  if (!isTaking) {
    isTaking = true
    whenCalm(takeNext)
  }
  return () => void waiting.delete(run)
}

/** Whether it may be drawn. Those that come together take turns, so that the page goes on scrolling. */
export function useTurn(atOnce: boolean): boolean {
  const [isDrawn, setDrawn] = useState(atOnce)
  useEffect(() => {
    if (!isDrawn) return takeTurn(() => setDrawn(true))
  }, [isDrawn])
  return isDrawn
}

/** Has the browser lay out what is still out of view, which it would otherwise do for a whole row as that comes into view. */
export function useEarlyLayout(isDrawn: boolean, atOnce: boolean): RefObject<HTMLLIElement | null> {
  const element = useRef<HTMLLIElement>(null)
  useLayoutEffect(() => {
    if (!isDrawn) return
    const layOut = () => void element.current?.firstElementChild?.getBoundingClientRect()
    if (atOnce) return takeTurn(layOut)
    layOut()
  }, [isDrawn, atOnce])
  return element
}
