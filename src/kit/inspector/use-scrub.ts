import { type HTMLAttributes, type PointerEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { EditSteps } from './edit-steps.ts'
import { fitToRange, roundToStep, type StepRange } from './step-numbers.ts'

const startsAfterPx = 2
const pxPerStep = 2

interface Scrub {
  startX: number
  before: number
  /** The same, on a whole step. */
  startValue: number
  lastValue: number
  moved: boolean
  /** Taken back by Escape; the button is still down. */
  cancelled: boolean
}

/** Lets a label be dragged sideways to change a number. Shift makes it ten times as fast, Escape takes it back. */
export function useScrub({
  value,
  range,
  gesture,
  onScrub,
}: {
  /** null can't be scrubbed. */
  value: number | null
  range: StepRange
  gesture: EditSteps['gesture']
  onScrub: (value: number) => void
}): HTMLAttributes<HTMLElement> {
  const scrub = useRef<Scrub | null>(null)
  const [pressed, setPressed] = useState(false)

  const report = (next: number) => {
    if (!scrub.current || next === scrub.current.lastValue) return
    scrub.current.lastValue = next
    onScrub(next)
  }
  const stop = () => {
    setPressed(false)
    document.documentElement.classList.remove('is-scrubbing')
  }
  const letGo = () => {
    const ended = scrub.current
    if (!ended) return
    scrub.current = null
    stop()
    if (!ended.moved) return
    if (!ended.cancelled) gesture?.end()
    swallowNextClick()
  }

  const takeBack = () => {
    if (!scrub.current?.moved || scrub.current.cancelled) return
    report(scrub.current.before)
    scrub.current.cancelled = true
    stop()
    if (gesture?.cancel) gesture.cancel()
    else gesture?.end()
  }

  const keyPressed = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !scrub.current?.moved) return
    event.preventDefault()
    event.stopPropagation()
    takeBack()
  })
  const removed = useEffectEvent(letGo)
  useEffect(() => {
    if (!pressed) return
    window.addEventListener('keydown', keyPressed, true)
    return () => window.removeEventListener('keydown', keyPressed, true)
  }, [pressed])
  useEffect(() => () => removed(), [])

  return {
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0 || value === null) return
      event.preventDefault()
      try {
        event.currentTarget.setPointerCapture(event.pointerId)
      } catch {
        // The scrub then works as long as the pointer stays near.
      }
      scrub.current = {
        startX: event.clientX,
        before: value,
        startValue: roundToStep(value, range.step),
        lastValue: value,
        moved: false,
        cancelled: false,
      }
      setPressed(true)
    },
    onPointerMove(event: PointerEvent) {
      const current = scrub.current
      if (!current || current.cancelled) return
      const distance = event.clientX - current.startX
      if (!current.moved) {
        if (Math.abs(distance) < startsAfterPx) return
        current.moved = true
        document.documentElement.classList.add('is-scrubbing')
        gesture?.begin()
      }
      const steps = Math.round(distance / pxPerStep) * (event.shiftKey ? 10 : 1)
      report(fitToRange(current.startValue + steps * range.step, range))
    },
    onPointerUp: letGo,
    onPointerCancel(event: PointerEvent) {
      // The finger scrolls the page.
      if (event.pointerType === 'touch') takeBack()
      letGo()
    },
    onLostPointerCapture: letGo,
  }
}

/** Letting go also clicks the label, which would move the focus into the field. */
function swallowNextClick(): void {
  const swallow = (event: MouseEvent) => {
    event.preventDefault()
    event.stopPropagation()
  }
  window.addEventListener('click', swallow, { capture: true, once: true })
  setTimeout(() => window.removeEventListener('click', swallow, true))
}
