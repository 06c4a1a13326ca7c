import './StudioEditor.css'
import { ArrowLeft } from 'lucide'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { StudioEditorProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { TextArea, TextField } from '../../kit/TextField.tsx'
import type { Slide } from '../../models/slide/slide-types.ts'

type TextEditorProps = Pick<
  StudioEditorProps,
  'slides' | 'setSlides' | 'draftTitle' | 'theme' | 'studioImage' | 'brand' | 'autosave' | 'onLibrary'
>

/** The texts of a slideshow beside what they look like. */
export default function StudioEditor({
  slides,
  setSlides,
  draftTitle,
  theme,
  studioImage,
  brand,
  autosave,
  onLibrary,
}: TextEditorProps) {
  const { t } = useLocale()
  const picture = { slides, theme, brand: brand.brand, image: studioImage, language: brand.language }
  const change = (index: number, texts: Partial<Slide>) => {
    setSlides((current) => current.map((slide, at) => (at === index ? { ...slide, ...texts } : slide)))
  }
  return (
    <div className="studio">
      <header className="studio-head">
        <IconButton icon={ArrowLeft} label={t('Zurück')} onClick={onLibrary} />
        <h1>{draftTitle}</h1>
        <SaveState autosave={autosave} />
      </header>
      <ol className="studio-slides">
        {slides.map((slide, index) => (
          <li key={index} className="studio-slide">
            <div className="studio-picture">
              <DraftArtwork draft={picture} slideIndex={index} maxWidth={200} />
            </div>
            <fieldset>
              <legend>{t('Slide {n}', { n: index + 1 })}</legend>
              <TextField
                label={t('Titel')}
                value={slide.title ?? ''}
                maxLength={150}
                onChange={(title) => change(index, { title })}
              />
              <TextArea
                label={t('Text')}
                value={slide.body ?? ''}
                maxLength={600}
                onChange={(body) => change(index, { body })}
              />
            </fieldset>
          </li>
        ))}
      </ol>
    </div>
  )
}

function SaveState({ autosave }: Pick<StudioEditorProps, 'autosave'>) {
  const { t } = useLocale()
  if (autosave.status === 'off') return null
  if (autosave.status === 'failed') {
    return (
      <Button size="compact" title={t('Jetzt erneut speichern')} onClick={() => void autosave.saveNow()}>
        {t('Offline – wird gespeichert')}
      </Button>
    )
  }
  return (
    <span className="studio-saved" role="status">
      {t(autosave.status === 'saving' ? 'Speichert …' : 'Gespeichert')}
    </span>
  )
}
