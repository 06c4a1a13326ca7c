/*
 * Draws a separator that changes a panel's width by pointer or arrow keys, and sets it back to its
 * usual width on a double click. All of these go through setPanelSize, and the new width comes
 * back through usePanelSizes. During a drag the listeners sit on the window, so the pointer may
 * leave the narrow edge.
 */
import './PanelResizer.css'
import { type JSX, type KeyboardEvent, type PointerEvent, useState } from 'react'
import { EDITOR_PANEL_LIMITS, type EditorPanel, setPanelSize, usePanelSizes } from './panel-sizes.ts'

/** The edge of a panel, to drag or to move by keyboard. */
export function PanelResizer({
  panel,
  edge,
  label,
  testId,
}: {
  panel: EditorPanel
  /** Which edge of its panel it is. */
  edge: 'start' | 'end'
  label: string
  testId: string
}): JSX.Element {
  const width = usePanelSizes()[panel]
  const { min, max, usual } = EDITOR_PANEL_LIMITS[panel]
  const [dragging, setDragging] = useState(false)
  // Moving right widens a panel at its end edge and narrows one at its start edge.
  const direction = edge === 'end' ? 1 : -1

  const pressed = (event: PointerEvent) => {
    if (event.button !== 0) return
    event.preventDefault()
    const { pointerId, clientX } = event
    // Measured from the width and position at the press, so single moves can't add up to a drift.
    // Pressed at 500 with a width of 300, a move to 540 gives 340 for 'end' and 260 for 'start'.
    const widthAt = (next: globalThis.PointerEvent) => width + direction * (next.clientX - clientX)
    const move = (next: globalThis.PointerEvent) => {
      if (next.pointerId === pointerId) setPanelSize(panel, widthAt(next), { persist: false })
    }
    const end = (last: globalThis.PointerEvent) => {
      if (last.pointerId !== pointerId) return
      window.removeEventListener('pointermove', move)
      window.removeEventListener('pointerup', end)
      window.removeEventListener('pointercancel', end)
      setDragging(false)
      setPanelSize(panel, widthAt(last))
    }
    window.addEventListener('pointermove', move)
    window.addEventListener('pointerup', end)
    window.addEventListener('pointercancel', end)
    setDragging(true)
  }
  const keyPressed = (event: KeyboardEvent) => {
    // Other keys give undefined here and keep their usual effect.
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    if (!step) return
    event.preventDefault()
    setPanelSize(panel, width + direction * step * (event.shiftKey ? 32 : 8))
  }
  return (
    <div
      className="panel-resizer"
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuenow={width}
      aria-valuemin={min}
      aria-valuemax={max}
      tabIndex={0}
      data-testid={testId}
      data-edge={edge}
      data-dragging={dragging || undefined}
      onPointerDown={pressed}
      onDoubleClick={() => setPanelSize(panel, usual)}
      onKeyDown={keyPressed}
    />
  )
}
