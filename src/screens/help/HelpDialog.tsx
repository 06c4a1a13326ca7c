import { type JSX, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { Guides } from './HelpCenter.tsx'

interface HelpDialogProps {
  /** The first guide; all of them without one. */
  guide: string | null
  onClose: () => void
}

/** The guides over an open dialog, whose input stays. */
export default function HelpDialog({ guide, onClose }: HelpDialogProps): JSX.Element {
  const { t } = useLocale()
  const [selected, setSelected] = useState(guide)
  return (
    <Modal title={t('Hilfe')} wide onClose={onClose}>
      <Guides selected={selected} onOpen={setSelected} />
    </Modal>
  )
}
