/*
 * Turns pointer movement on one button into three outcomes: a larger sheet, a smaller sheet or a
 * closed one. During a drag the sheet element is moved directly through its style, without a
 * render; only the release writes to the editor state. A press that hardly moves stays a plain
 * click, which toggles the size.
 */
import { type JSX, type PointerEvent, useRef } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { useEditor } from '../editor-state.ts'

const DRAG_THRESHOLD_PX = 6
const FAR_PX = 40

/** Makes the phone's sheet larger or smaller, and closes it. */
export function SheetGrip(): JSX.Element {
  const { t } = useLocale()
  const { state, commands } = useEditor()
  const { sheetExpanded } = state
  const drag = useRef<{ y: number; moved: boolean } | null>(null)
  const sheetOf = (event: PointerEvent) => event.currentTarget.closest<HTMLElement>('.inspector')
  // A null distance clears both the mark and the offset. Upward travel stops at 40 px, so at -90
  // the sheet sits at -40, while downward travel has no limit.
  const follow = (sheet: HTMLElement | null, by: number | null) => {
    if (!sheet) return
    sheet.toggleAttribute('data-dragged', by !== null)
    sheet.style.translate = by === null ? '' : `0 ${Math.max(by, -FAR_PX)}px`
  }
  const letGo = (event: PointerEvent) => {
    const start = drag.current
    drag.current = null
    follow(sheetOf(event), null)
    // Without real movement nothing is decided here, and the click that follows does the toggling.
    if (!start?.moved) return
    const by = event.clientY - start.y
    if (by < -FAR_PX) commands.update({ sheetExpanded: true })
    if (by > FAR_PX) commands.update(sheetExpanded ? { sheetExpanded: false } : { sheetOpen: false })
    // The release of a drag is no click. A finger's brings none, and the next tap counts.
    const grip = event.currentTarget
    const swallow = (click: Event) => click.stopPropagation()
    grip.addEventListener('click', swallow, { once: true })
    setTimeout(() => grip.removeEventListener('click', swallow))
  }
  return (
    <button
      type="button"
      className="inspector-grip"
      aria-label={t(sheetExpanded ? 'Werkzeuge verkleinern' : 'Werkzeuge vergrößern')}
      onPointerDown={(event) => {
        drag.current = { y: event.clientY, moved: false }
        event.currentTarget.setPointerCapture(event.pointerId)
      }}
      onPointerMove={(event) => {
        const start = drag.current
        if (!start) return
        // Once set, it stays set, even if the finger returns to its start.
        start.moved ||= Math.abs(event.clientY - start.y) > DRAG_THRESHOLD_PX
        if (start.moved) follow(sheetOf(event), event.clientY - start.y)
      }}
      onPointerUp={letGo}
      onPointerCancel={letGo}
      onClick={() => commands.update({ sheetExpanded: !sheetExpanded })}
    />
  )
}
