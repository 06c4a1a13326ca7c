import { type JSX, useEffect, useEffectEvent } from 'react'
import { useNearViewport } from './use-near-viewport.ts'

/** Stands below the last row that is drawn. Give it a new key with each portion. */
export function ListEnd({ onNear }: { onNear: () => void }): JSX.Element {
  const [element, near] = useNearViewport<HTMLDivElement>('900px')
  const drawMore = useEffectEvent(onNear)
  useEffect(() => {
    if (near) drawMore()
  }, [near])
  return <div ref={element} />
}
