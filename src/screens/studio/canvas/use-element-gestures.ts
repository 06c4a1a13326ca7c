import { type PointerEvent, type RefObject, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { groupMembers, isElementLocked } from '../../../models/editor/slide-elements.ts'
import { safeZoneRects } from '../../../models/slide/safe-zones.ts'
import type { Slide } from '../../../models/slide/slide-types.ts'
import { measureContext } from '../../../render/page-fonts.ts'
import { storable } from '../deck-operations.ts'
import type { Editor } from '../editor-state.ts'
import {
  beginGesture,
  continueGesture,
  type ElementGesture,
  type GestureOverlay,
  type GesturePointer,
} from './element-gesture.ts'
import type { GestureMode } from './snapping.ts'

/** A press becomes a drag after this many pixels of the screen. */
const DRAG_THRESHOLD_PX = 3

interface Drag {
  gesture: ElementGesture
  slideKey: number
  pointerId: number
  start: { x: number; y: number }
  started: boolean
  newest: GesturePointer | null
  frame: number
}

export interface LiveGesture {
  /** The slide as it would be if the pointer were let go now. */
  slide: Slide
  overlay: GestureOverlay | null
  /** From the slide's corner, in pixels. */
  pointer: { x: number; y: number }
  mode: GestureMode
}

export interface ElementGestures {
  live: LiveGesture | null
  begin: (event: PointerEvent, id: string, mode: GestureMode) => void
}

/**
 * Dragging on the slide. Only the stage follows the pointer; the deck changes once, at the end, so a drag is one
 * undo step and nothing half-done is saved.
 */
export function useElementGestures(editor: Editor, stage: RefObject<HTMLElement | null>): ElementGestures {
  const { slide, slideKey, selectedId, multi, state, props, commands } = editor
  const [live, setLive] = useState<LiveGesture | null>(null)
  const drag = useRef<Drag | null>(null)

  const show = () => {
    const current = drag.current
    if (!current?.newest) return
    current.frame = 0
    const { gesture, newest } = current
    const { change, overlay } = continueGesture(gesture, newest)
    const { left, top } = newest.stage
    const pointer = { x: newest.now.x - left, y: newest.now.y - top }
    const moved = storable(gesture.slide, change(gesture.slide))
    flushSync(() => setLive({ slide: moved, overlay, pointer, mode: gesture.mode }))
  }

  const moved = useEffectEvent((event: globalThis.PointerEvent) => {
    const current = drag.current
    const rect = stage.current?.getBoundingClientRect()
    if (current?.pointerId !== event.pointerId || !rect?.width) return
    const { start } = current
    const now = { x: event.clientX, y: event.clientY }
    if (!current.started) {
      if (Math.hypot(now.x - start.x, now.y - start.y) < DRAG_THRESHOLD_PX) return
      current.started = true
      commands.update({ gestureActive: true })
    }
    const { left, top, width, height } = rect
    const { shiftKey, altKey, metaKey, ctrlKey } = event
    current.newest = {
      ...{ start, now, shiftKey, altKey },
      stage: { left, top, width, height },
      free: metaKey || ctrlKey,
    }
    current.frame ||= requestAnimationFrame(show)
  })
  const ended = useEffectEvent((event: globalThis.PointerEvent) => {
    const current = drag.current
    if (current?.pointerId !== event.pointerId) return
    drag.current = null
    cancelAnimationFrame(current.frame)
    if (!current.started || !current.newest) return
    const { change } = continueGesture(current.gesture, current.newest)
    commands.gesture.begin()
    flushSync(() => {
      // Another window may have deleted the slide.
      if (current.slideKey === slideKey) commands.changeSlide(change)
      commands.update({ gestureActive: false })
      setLive(null)
    })
    commands.gesture.end()
  })
  const drop = () => {
    const current = drag.current
    if (!current) return
    drag.current = null
    cancelAnimationFrame(current.frame)
    setLive(null)
    if (current.started) commands.update({ gestureActive: false })
  }
  const pressedElsewhere = useEffectEvent((event: globalThis.PointerEvent) => {
    if (event.pointerId !== drag.current?.pointerId) drop()
  })
  const cancelled = useEffectEvent((event: globalThis.PointerEvent) => {
    // The phone has taken the finger over, as for its own way back. A mouse has only lost its release.
    if (event.pointerType !== 'touch') ended(event)
    else if (event.pointerId === drag.current?.pointerId) drop()
  })
  // An undo, or another window, may show another slide meanwhile.
  const removed = useEffectEvent(drop)
  useLayoutEffect(() => {
    const listeners: [string, (event: globalThis.PointerEvent) => void][] = [
      ['pointermove', moved],
      ['pointerup', ended],
      ['pointercancel', cancelled],
    ]
    for (const [type, listener] of listeners) window.addEventListener(type, listener as EventListener)
    // Elements keep a press to themselves.
    window.addEventListener('pointerdown', pressedElsewhere, true)
    return () => {
      for (const [type, listener] of listeners) window.removeEventListener(type, listener as EventListener)
      window.removeEventListener('pointerdown', pressedElsewhere, true)
      removed()
    }
  }, [])

  return {
    live,
    begin(event, id, mode) {
      // A second finger zooms.
      if (!event.isPrimary) return
      // What shows as selected moves, such as one text of a group that was just written on. Else the press selects all of it,
      // and moves it unless what was taken is locked.
      const isAsSelected = selectedId === id || multi.includes(id) || isElementLocked(slide, id)
      const group = isAsSelected ? multi : groupMembers(slide, id)
      const isGroup = mode === 'move' && group.length > 1 && group.includes(id)
      const { slides, slideIndex } = props
      const gesture = beginGesture({
        slide,
        id,
        mode: isGroup ? 'group' : mode,
        group,
        zones: state.safeZone === 'off' ? [] : safeZoneRects(state.safeZone),
        neighbours: [slides[slideIndex - 1], slides[slideIndex + 1]],
        context: measureContext(),
      })
      if (!gesture) return
      // The drag goes on outside the window.
      event.currentTarget.setPointerCapture(event.pointerId)
      const start = { x: event.clientX, y: event.clientY }
      const { pointerId } = event
      drag.current = { gesture, slideKey, pointerId, start, started: false, newest: null, frame: 0 }
    },
  }
}
