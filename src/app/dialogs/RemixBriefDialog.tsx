import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Modal } from '../../kit/Modal.tsx'
import type { AppController, AppDialog } from '../controller/app-types.ts'

interface RemixBriefDialogProps {
  app: AppController
  dialog: Extract<AppDialog, { kind: 'remix-brief' }>
}

/** What an own version of a captured post is to be like. */
export function RemixBriefDialog({ app }: RemixBriefDialogProps) {
  const { t } = useLocale()
  return (
    <Modal title={t('Remixen')} onClose={app.commands.closeDialog}>
      {t('Diese Seite ist noch nicht fertig.')}
    </Modal>
  )
}
