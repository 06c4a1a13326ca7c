import { useEffect, useState } from 'react'

const CARDS_PER_FRAME = 1

/** How many places of the list have their card. New ones are filled frame by frame, so that the page goes on scrolling. */
export function useDrawnCards(length: number): number {
  const [drawn, setDrawn] = useState(length)
  // The first cards of another search are there at once.
  const isOther = drawn > length || drawn === 0
  if (isOther && drawn !== length) setDrawn(length)
  const isGrowing = !isOther && drawn < length
  // biome-ignore lint/correctness/useExhaustiveDependencies: every step asks for the next one
  useEffect(() => {
    if (!isGrowing) return
    const frame = requestAnimationFrame(() => setDrawn((count) => Math.min(count + CARDS_PER_FRAME, length)))
    return () => cancelAnimationFrame(frame)
  }, [isGrowing, drawn, length])
  return Math.min(drawn, length)
}
