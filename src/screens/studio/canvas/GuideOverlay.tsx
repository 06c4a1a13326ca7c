import './GuideOverlay.css'
import type { CSSProperties, JSX } from 'react'
import { useEffect, useState } from 'react'
import type { Frame } from '../../../models/slide/slide-types.ts'
import type { GestureOverlay } from './element-gesture.ts'
import type { EdgeDistance, EdgeDistances } from './snapping.ts'

const percent = (value: number) => `${value * 100}%`

/** Snap guides, distances and sizes while an element is dragged. */
export function GuideOverlay({
  overlay,
  pointer,
}: {
  overlay: Pick<GestureOverlay, 'guides' | 'box' | 'distances' | 'readout'>
  /** From the slide's corner, in pixels. */
  pointer: { x: number; y: number } | null
}): JSX.Element | null {
  const { guides, box, distances, readout } = overlay
  if (guides.length === 0 && !distances && !readout) return null
  return (
    <div className="guide-overlay" aria-hidden="true">
      {guides.map(({ axis, pos, kind }) => (
        <span
          key={`${axis}${pos}${kind}`}
          className={`guide guide-${axis}`}
          data-kind={kind}
          style={axis === 'x' ? { left: percent(pos) } : { top: percent(pos) }}
        />
      ))}
      {distances && <Distances box={box} distances={distances} />}
      {readout && pointer && (
        <span className="guide-readout" style={{ left: pointer.x + 14, top: pointer.y + 16 }}>
          {readout}
        </span>
      )}
    </div>
  )
}

function Distances({ box, distances }: { box: Frame; distances: EdgeDistances }): JSX.Element {
  const placeOf = (side: keyof EdgeDistances, { from, to }: EdgeDistance): CSSProperties => {
    const [start, length] = [Math.min(from, to), Math.abs(to - from)]
    return side === 'left' || side === 'right'
      ? { left: percent(start), width: percent(length), top: percent(box.y + box.height / 2) }
      : { top: percent(start), height: percent(length), left: percent(box.x + box.width / 2) }
  }
  return (
    <>
      {(Object.entries(distances) as [keyof EdgeDistances, EdgeDistance][])
        .filter(([, distance]) => distance.px >= 1)
        .map(([side, distance]) => (
          <span
            key={side}
            className={`guide-distance guide-distance-${side === 'left' || side === 'right' ? 'x' : 'y'}`}
            data-kind={distance.kind}
            style={placeOf(side, distance)}
          >
            <b>{distance.px}</b>
          </span>
        ))}
    </>
  )
}

/** Whether ⌥ is held, while there is something to measure. */
export function useAltHeld(active: boolean): boolean {
  const [held, setHeld] = useState(false)
  useEffect(() => {
    if (!active) return
    const change = (event: KeyboardEvent) => {
      if (event.key === 'Alt') setHeld(event.type === 'keydown')
    }
    const release = () => setHeld(false)
    window.addEventListener('keydown', change)
    window.addEventListener('keyup', change)
    window.addEventListener('blur', release)
    return () => {
      window.removeEventListener('keydown', change)
      window.removeEventListener('keyup', change)
      window.removeEventListener('blur', release)
      setHeld(false)
    }
  }, [active])
  return active && held
}
