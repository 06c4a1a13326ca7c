import { ImageUp } from 'lucide'
import { type ChangeEvent, type JSX, useRef } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { ThumbnailImage } from '../../../kit/ThumbnailImage.tsx'
import { useEditor } from '../editor-state.ts'

/** The slide's photo. */
export function ImagePanel(): JSX.Element {
  const { t } = useLocale()
  const { props, slide, commands } = useEditor()
  const chooser = useRef<HTMLInputElement>(null)
  const upload = (event: ChangeEvent<HTMLInputElement>) => void commands.uploadImage(event)
  return (
    <section className="image-panel" aria-label={t('Bild für Slide {n}', { n: props.slideIndex + 1 })}>
      {slide.image && <ThumbnailImage src={slide.image} alt={t('Aktuelles Bild dieser Slide')} />}
      <input ref={chooser} type="file" hidden accept="image/png,image/jpeg,image/webp" onChange={upload} />
      <Button icon={ImageUp} onClick={() => chooser.current?.click()}>
        {t('Hochladen')}
      </Button>
    </section>
  )
}
