import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Modal } from '../../kit/Modal.tsx'
import type { AppController, AppDialog } from '../controller/app-types.ts'

interface AccountDialogProps {
  app: AppController
  dialog: Extract<AppDialog, { kind: 'account' }>
}

/** A creator whose posts were captured. */
export function AccountDialog({ app }: AccountDialogProps) {
  const { t } = useLocale()
  return (
    <Modal title={t('Konto')} onClose={app.commands.closeDialog}>
      {t('Diese Seite ist noch nicht fertig.')}
    </Modal>
  )
}
