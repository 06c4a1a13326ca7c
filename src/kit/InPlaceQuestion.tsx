import './InPlaceQuestion.css'
import { type JSX, useLayoutEffect, useRef } from 'react'
import { useLocale } from '../clients/LocaleProvider.tsx'
import { Button } from './Button.tsx'
import { focusQuietly } from './floating/focus.ts'
import { isFocusFree } from './floating/lost-focus.ts'
import { isUnseen } from './second-press.ts'

/** Asks once more where the dangerous button stood. Escape takes the question back, not the dialog around it. */
export function InPlaceQuestion({
  confirmLabel,
  busy = false,
  size,
  onConfirm,
  onCancel,
}: {
  /** Translated; it names the deed. */
  confirmLabel: string
  busy?: boolean
  size?: 'compact'
  onConfirm: () => void
  onCancel: () => void
}): JSX.Element {
  const { t } = useLocale()
  const group = useRef<HTMLFieldSetElement>(null)
  useLayoutEffect(() => {
    const place = group.current?.parentElement
    focusQuietly(group.current?.querySelector('button') ?? null)
    return () => {
      // Back to what asked, which stands there again.
      queueMicrotask(() => {
        if (isFocusFree()) focusQuietly([...(place?.querySelectorAll('button') ?? [])].at(-1) ?? null)
      })
    }
  }, [])
  return (
    <fieldset
      ref={group}
      className="in-place-question"
      aria-label={confirmLabel}
      data-modal-escape="stop"
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || busy) return
        event.stopPropagation()
        onCancel()
      }}
    >
      <Button size={size} disabled={busy} onClick={onCancel}>
        {t('Abbrechen')}
      </Button>
      <Button size={size} look="danger-filled" busy={busy} onClick={() => isUnseen() || onConfirm()}>
        {confirmLabel}
      </Button>
    </fieldset>
  )
}
