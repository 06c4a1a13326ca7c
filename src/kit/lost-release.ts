/**
 * A computer that falls asleep, or a window of the system, can take the release of a button along. What was dragged
 * would then follow the pointer until the next press: it ends with the first move without a button. Once per page.
 */
export function endLostDrags(): void {
  const pressed = new Set<number>()
  const released = ({ pointerId }: PointerEvent) => pressed.delete(pointerId)
  window.addEventListener('pointerdown', ({ pointerId }) => pressed.add(pointerId), true)
  window.addEventListener('pointerup', released, true)
  window.addEventListener('pointercancel', released, true)
  window.addEventListener(
    'pointermove',
    (event) => {
      const { isTrusted, buttons, pointerId, pointerType, isPrimary, clientX, clientY, target } = event
      if (!isTrusted || buttons !== 0 || !pressed.delete(pointerId)) return
      const place = { pointerId, pointerType, isPrimary, clientX, clientY }
      target?.dispatchEvent(new PointerEvent('pointercancel', { ...place, bubbles: true }))
      if (target instanceof Element && target.hasPointerCapture(pointerId)) {
        target.releasePointerCapture(pointerId)
      }
    },
    true,
  )
}
