/*
 * Shows the buttons that put a text, a line or a picture on the slide, with the stickers below.
 * Text and line go straight to the editor's commands, while the picture button only tells the
 * parent through onImage.
 */
import './AddElements.css'
import { Image, Minus, Type } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { useEditor } from '../editor-state.ts'
import { StickerTab } from './StickerTab.tsx'

/** What can be put on a slide. */
export function AddElements({ onImage }: { onImage: () => void }): JSX.Element {
  const { t } = useLocale()
  // canAddLayer locks the text and line buttons but not the picture button, whose click adds
  // nothing by itself here.
  const { canAddLayer, commands } = useEditor()
  return (
    <section className="add-elements" aria-label={t('Element hinzufügen')}>
      <h3>{t('Element hinzufügen')}</h3>
      <Button size="compact" icon={Type} disabled={!canAddLayer} onClick={() => commands.addText()}>
        {t('Text hinzufügen')}
      </Button>
      <Button size="compact" icon={Minus} disabled={!canAddLayer} onClick={commands.addLine}>
        {t('Linie hinzufügen')}
      </Button>
      <Button size="compact" icon={Image} onClick={onImage}>
        {t('Bild oder Sticker hinzufügen')}
      </Button>
      <StickerTab />
    </section>
  )
}
