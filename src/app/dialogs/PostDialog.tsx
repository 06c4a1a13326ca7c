import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Modal } from '../../kit/Modal.tsx'
import type { AppController, AppDialog } from '../controller/app-types.ts'

interface PostDialogProps {
  app: AppController
  dialog: Extract<AppDialog, { kind: 'post' }>
}

/** A captured post, large. */
export function PostDialog({ app }: PostDialogProps) {
  const { t } = useLocale()
  return (
    <Modal title={t('Original')} onClose={app.commands.closeDialog}>
      {t('Diese Seite ist noch nicht fertig.')}
    </Modal>
  )
}
