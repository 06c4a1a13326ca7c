import { useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { Modal } from '../../kit/Modal.tsx'
import type { JsonRecord } from '../../models/core/json.ts'
import type { DesignCheckItem } from '../../models/design-check/design-check.ts'
import type { Draft, DraftTheme } from '../../models/drafts/draft-types.ts'
import type { Slide } from '../../models/slide/slide-types.ts'

export interface PublishingPanelProps {
  /** A time slot handed over by the plan. */
  planAt: string | null
  /** The panel opens each time that this rises. */
  openRequest: number
  /** Missing before the first check. */
  designCheck?: readonly DesignCheckItem[]
  /** Shows a slide, with a text of it selected. */
  onOpenSlide: (index: number, selection?: string) => void
  slides: Slide[]
  brand: string
  theme: DraftTheme
  /** Of slides without a picture of their own. */
  image: string
  language: string
  draftId: string | null
  saveDraft: () => Promise<Draft>
  selectedChannels: readonly string[]
  onSelectedChannelsChange: (channels: readonly string[]) => void
  videoMusicSelection: JsonRecord | null
  onVideoMusicChange: (selection: JsonRecord | null) => void
}

/** Sends the open slideshow to its channels. */
export default function PublishingPanel({ openRequest }: PublishingPanelProps) {
  const { t } = useLocale()
  const [closed, setClosed] = useState(0)
  if (openRequest <= closed) return null
  const close = () => setClosed(openRequest)
  return (
    <Modal
      title={t('Veröffentlichen')}
      className="w420"
      onClose={close}
      actions={<Button onClick={close}>{t('Schließen')}</Button>}
    >
      {t('Diese Seite ist noch nicht fertig.')}
    </Modal>
  )
}
