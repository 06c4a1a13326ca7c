/*
 * Shows the channel preview in a wide dialog, with buttons to step through the slides. It keeps no
 * position of its own: stepping calls the editor's goTo, so the slide reached here is also the
 * editor's current one after closing.
 */
import './PreviewDialog.css'
import { ChevronLeft, ChevronRight } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { ChannelPreview } from './ChannelPreview.tsx'
import { useEditor } from './editor-state.ts'

/** The slides one after another, as they will be published. */
export function PreviewDialog(): JSX.Element {
  const { t } = useLocale()
  const { props, commands } = useEditor()
  // slideIndex counts from 0: with 5 slides, index 2 reads 3 / 5, and the buttons are disabled at
  // 0 and 4, which keeps goTo within the deck.
  const { slides, slideIndex } = props
  return (
    <Modal title={t('Vorschau')} wide onClose={() => commands.update({ previewOpen: false })}>
      <div className="preview-dialog">
        <ChannelPreview />
        <div className="preview-steps">
          <IconButton
            icon={ChevronLeft}
            label={t('Vorherige Slide')}
            disabled={slideIndex === 0}
            onClick={() => commands.goTo(slideIndex - 1)}
          />
          {slideIndex + 1} / {slides.length}
          <IconButton
            icon={ChevronRight}
            label={t('Nächste Slide')}
            disabled={slideIndex === slides.length - 1}
            onClick={() => commands.goTo(slideIndex + 1)}
          />
        </div>
      </div>
    </Modal>
  )
}
