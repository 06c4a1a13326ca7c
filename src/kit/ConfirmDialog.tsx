import './ConfirmDialog.css'
import type { IconNode } from 'lucide'
import type { JSX, ReactNode } from 'react'
import { useLocale } from '../clients/LocaleProvider.tsx'
import { Button } from './Button.tsx'
import { FieldError } from './FieldError.tsx'
import { Icon } from './Icon.tsx'
import { Modal } from './Modal.tsx'

/** Asks before something that can't be undone. Texts come translated, `error` as a German source text. */
export function ConfirmDialog({
  title,
  children,
  confirmLabel,
  busyLabel,
  busy = false,
  onCancel,
  onConfirm,
  icon,
  summary,
  error = '',
}: {
  title: ReactNode
  children: ReactNode
  confirmLabel: string
  busyLabel?: string
  busy?: boolean
  onCancel: () => void
  onConfirm: () => void
  icon?: IconNode
  summary?: ReactNode
  error?: string
}): JSX.Element {
  const { t } = useLocale()
  return (
    <Modal
      title={title}
      summary={summary}
      className="confirm-dialog w420"
      onClose={() => {
        if (!busy) onCancel()
      }}
      actions={
        <>
          <Button data-autofocus="" disabled={busy} onClick={onCancel}>
            {t('Abbrechen')}
          </Button>
          <Button look="danger-filled" disabled={busy} onClick={onConfirm}>
            {busy && busyLabel ? busyLabel : confirmLabel}
          </Button>
        </>
      }
    >
      <div className="confirm-dialog-text">
        {icon && <Icon icon={icon} size={20} />}
        <div>{children}</div>
      </div>
      {error && <FieldError className="confirm-dialog-error">{t(error)}</FieldError>}
    </Modal>
  )
}
