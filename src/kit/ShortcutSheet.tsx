/*
 * Lists keyboard shortcuts in columns, in a bottom sheet on phones and in a dialog elsewhere. The
 * owner holds `open`; while it is true, a listener on the window lets the question mark key close
 * the list again. Both forms share the same columns.
 */
import './ShortcutSheet.css'
import { type JSX, useEffect, useEffectEvent, useId } from 'react'
import { useLocale } from '../clients/LocaleProvider.tsx'
import { BottomSheet } from './floating/BottomSheet.tsx'
import { usePhoneLayout } from './floating/media-queries.ts'
import { KeyCap } from './KeyCap.tsx'
import { Modal } from './Modal.tsx'
import type { ShortcutGroup } from './shortcut-group.ts'

interface ShortcutSheetProps {
  open: boolean
  onClose: () => void
  groups: readonly ShortcutGroup[]
  title?: string
  className?: string
}

/** What can be done by keyboard. */
export function ShortcutSheet(props: ShortcutSheetProps): JSX.Element | null {
  const { open, onClose, groups, title = 'Tastenkürzel', className } = props
  const { t } = useLocale()
  const isPhone = usePhoneLayout()
  // An effect event sees the latest `onClose`, so the listener need not be set anew when that
  // function changes.
  const pressed = useEffectEvent((event: KeyboardEvent) => {
    // Shift is not checked, as many keyboard layouts need it to type the question mark.
    if (event.key !== '?' || event.metaKey || event.ctrlKey) return
    event.preventDefault()
    // Together with the capture phase this ends the press at the window, before handlers on
    // elements in the page see it.
    event.stopPropagation()
    onClose()
  })
  useEffect(() => {
    if (!open) return
    window.addEventListener('keydown', pressed, true)
    return () => window.removeEventListener('keydown', pressed, true)
  }, [open])

  const columns = <ShortcutColumns groups={groups} />
  // The bottom sheet is rendered even while closed and is told so through `open`; the dialog takes
  // no such prop and is left out instead.
  if (isPhone) {
    return (
      <BottomSheet open={open} title={t(title)} className={className} onClose={onClose}>
        {columns}
      </BottomSheet>
    )
  }
  if (!open) return null
  return (
    <Modal
      title={t(title)}
      wide={groups.length > 1}
      className={className}
      initialFocus=".shortcut-sheet"
      onClose={onClose}
    >
      {columns}
    </Modal>
  )
}

function ShortcutColumns({ groups }: Pick<ShortcutSheetProps, 'groups'>): JSX.Element {
  const { t } = useLocale()
  // Base for the heading ids, such as the id followed by "-0" for the first group, which tie each
  // section to its heading. A group without a title gets neither.
  const id = useId()
  return (
    <div
      className="shortcut-sheet"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll it, where the window is small
      tabIndex={0}
      data-single={groups.length === 1 || undefined}
    >
      {groups.map((group, index) => (
        <section key={group.title} aria-labelledby={group.title && `${id}-${index}`}>
          {group.title && <h3 id={`${id}-${index}`}>{t(group.title)}</h3>}
          <dl>
            {group.shortcuts.map(([action, keys]) => (
              <div key={action}>
                <dt>{t(action)}</dt>
                <dd>
                  {keys.map((key, position) => (
                    <KeyCap key={position}>{t(key)}</KeyCap>
                  ))}
                </dd>
              </div>
            ))}
          </dl>
        </section>
      ))}
    </div>
  )
}
