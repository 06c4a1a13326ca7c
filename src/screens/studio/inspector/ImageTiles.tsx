import { Check, ImageOff, ImageUp } from 'lucide'
import { type ChangeEvent, type JSX, useId, useRef, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { ListEnd } from '../../../kit/ListEnd.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import { ThumbnailImage } from '../../../kit/ThumbnailImage.tsx'
import { useEditor } from '../editor-state.ts'
import type { ImageChoice } from '../image-choices.ts'
import { useInSight } from './use-in-sight.ts'

const SHOWN = 11
/** Thousands would hold up each change of the slide for seconds. */
const DRAWN_TOGETHER = 120

/** Another picture for the slide. */
export function ImageTiles({
  choices,
  image,
  onPick,
  onUpload,
}: {
  choices: readonly ImageChoice[]
  /** The slide's own. */
  image: string
  onPick: (choice: ImageChoice) => void
  onUpload: (event: ChangeEvent<HTMLInputElement>) => Promise<void>
}): JSX.Element {
  const { t } = useLocale()
  const part = useInSight<HTMLElement>()
  const { props } = useEditor()
  const name = useId()
  const chooser = useRef<HTMLInputElement>(null)
  const [drawn, setDrawn] = useState(SHOWN)
  const showsAll = drawn > SHOWN
  const shown = choices.slice(0, drawn)
  const drawMore = () => setDrawn(showsAll ? drawn + DRAWN_TOGETHER : DRAWN_TOGETHER)
  return (
    <section ref={part} className="image-panel-mode" aria-label={t('Bild ersetzen')}>
      <div className="image-tiles" role="radiogroup" aria-label={t('Bild auswählen')}>
        <button
          type="button"
          className="image-tile"
          aria-busy={props.uploading > 0 || undefined}
          onClick={() => chooser.current?.click()}
        >
          {props.uploading > 0 ? <Spinner size={16} /> : <Icon icon={ImageUp} size={16} />}
          {t('Hochladen')}
        </button>
        <input
          ref={chooser}
          type="file"
          hidden
          accept="image/png,image/jpeg,image/webp"
          onChange={(event) => void onUpload(event)}
        />
        <label className="choice image-tile">
          <input type="radio" name={name} checked={!image} onChange={() => onPick({ url: '', label: '' })} />
          <Icon icon={ImageOff} size={16} />
          {t('Ohne Bild')}
        </label>
        {shown.map((choice) => (
          <label key={choice.url} className="choice image-tile" title={t(choice.label)}>
            <input
              type="radio"
              name={name}
              checked={choice.url === image}
              aria-label={t(choice.label) || t('Bild')}
              onChange={() => onPick(choice)}
            />
            <ThumbnailImage src={choice.url} sizes="96px" />
            {choice.url === image && (
              <span className="image-tile-check">
                <Icon icon={Check} size={12} />
              </span>
            )}
          </label>
        ))}
      </div>
      {showsAll && drawn < choices.length && <ListEnd key={drawn} onNear={drawMore} />}
      {choices.length > SHOWN && (
        <Button look="plain" size="compact" onClick={() => (showsAll ? setDrawn(SHOWN) : drawMore())}>
          {showsAll ? t('Weniger anzeigen') : t('Alle {n} Bilder anzeigen', { n: choices.length })}
        </Button>
      )}
      <p className="inspector-note">
        {t(
          props.cloud
            ? 'Lade deine Slides vor dem Schließen herunter, damit dein neues Bild erhalten bleibt.'
            : 'Hochgeladene Bilder landen in deiner Bildsammlung.',
        )}
      </p>
    </section>
  )
}
