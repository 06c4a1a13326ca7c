/*
 * Orders a new picture for the open slide and lets its idea be read, changed and copied first. The
 * idea is put together anew on each render from the slide, its words, the brand and the chosen
 * style. Choosing a style or typing writes an `imagePrompt` to the slide, and ordering sends the
 * finished idea to the editor's agent surface. Progress and failure are read from lasting state
 * under the slide's key, so they belong to the slide and not to this panel.
 */
import { Copy, Sparkles } from 'lucide'
import { type JSX, useEffect, useRef, useState } from 'react'
import { agentSurface } from '../../../clients/agent-surfaces.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { RecoveryButton } from '../../../features/ai/RecoveryButton.tsx'
import { Button } from '../../../kit/Button.tsx'
import { copyText } from '../../../kit/copy-text.ts'
import { ErrorBanner } from '../../../kit/ErrorBanner.tsx'
import { Pills } from '../../../kit/Pills.tsx'
import { TextArea } from '../../../kit/TextField.tsx'
import { readableIdea } from '../../../models/creator/picture-scene.ts'
import { hasPendingImages } from '../../../models/drafts/pending-images.ts'
import { imageBrief, imageIdea } from '../../../models/drafts/source-snapshot.ts'
import { wordsToShow } from '../../../models/slide/slide-words.ts'
import { useEditor } from '../editor-state.ts'
import { useLastingState } from '../lasting-state.ts'
import { orderedPictures, pictureProblems, tellWithoutPicture } from '../slide-pictures.ts'
import { useInSight } from './use-in-sight.ts'

/**
 * The values go into the brief as the style, while only the labels are translated.
 */
const IMAGE_STYLE_CHOICES = [
  { value: 'reference', label: 'Wie diese Vorlage' },
  { value: 'Editorial photo', label: 'Natürliches Foto' },
  { value: 'Natural UGC photo', label: 'Wie aus dem Alltag' },
  { value: 'Cinematic still life', label: 'Stimmungsvoll' },
  { value: 'Soft editorial illustration', label: 'Sanfte Illustration' },
] as const

type ImageStyleChoice = (typeof IMAGE_STYLE_CHOICES)[number]['value']

/** Makes a new picture for the slide, in a style and after an idea that can be changed first. */
export function NewImage(): JSX.Element {
  const { t } = useLocale()
  const part = useInSight<HTMLElement>()
  const { props, slide, slideKey, commands } = useEditor()
  const [style, setStyle] = useState<ImageStyleChoice>('reference')
  const [news, setNews] = useState('')
  const { slideKeys } = props.editor
  const problem = useLastingState(pictureProblems, slideKeys, slideKey)
  const isOrdered = useLastingState(orderedPictures, slideKeys, slideKey) !== null
  // Busy while an order is noted for this slide or the slide itself has a pending image; either is
  // enough.
  const making = isOrdered || hasPendingImages([slide])
  const shownKey = useRef<number | null>(null)
  // Keeps the key of the slide on view for a request that outlasts its render. If a picture
  // ordered on key 7 fails while key 9 is open, the ref says 9 and the failure counts as unseen;
  // after unmounting it is null, with the same result.
  useEffect(() => {
    shownKey.current = slideKey
    return () => {
      shownKey.current = null
    }
  }, [slideKey])
  const place = [props.slideIndex, props.brand.brand ?? ''] as const
  // The words from `wordsToShow` are spread after the slide, so they win over its fields of the
  // same name.
  const idea = imageIdea({ ...slide, ...wordsToShow(slide, props.slides) }, ...place, style)
  /** An emptied field stays empty for whoever begins an idea of their own. */
  const [isWriting, setWriting] = useState(false)

  // The brief is built with `choice`, since `style` still holds the old value until the next
  // render.
  const choose = (choice: ImageStyleChoice) => {
    setStyle(choice)
    commands.seal()
    // Without its words, which may be others once the picture is ordered.
    commands.updateSlide({ imagePrompt: imageBrief({ ...slide, title: '', body: '' }, ...place, choice) })
  }
  const make = async () => {
    // The order counts slides from 1, the props from 0: index 2 is sent as slide 3.
    try {
      // As the assistant does it: the picture finds its slide, wherever that goes meanwhile.
      const order = { slide: props.slideIndex + 1, prompt: idea }
      await agentSurface('editor')?.apply('editor.replaceImage', order)
    } catch (error) {
      // Whoever looks elsewhere would wait for it.
      tellWithoutPicture(error, { slideKeys, key: slideKey, isSeen: shownKey.current === slideKey })
    }
  }
  const copy = async () => {
    // Copies the readable form of the idea. A failed copy turns into a hint to mark the text by
    // hand, and either result is announced through the status element below.
    const isCopied = await copyText(readableIdea(idea))
    setNews(isCopied ? 'Bildidee kopiert.' : 'Markiere den Bildtext und kopiere ihn.')
  }
  return (
    <section ref={part} className="image-panel-mode" aria-label={t('Neues Bild')}>
      <h3>{t('Bildstil')}</h3>
      <Pills
        label={t('Bildstil')}
        options={IMAGE_STYLE_CHOICES.map((option) => ({ ...option, label: t(option.label) }))}
        value={style}
        onChange={choose}
      />
      <p className="inspector-note">
        {t('Der Stil gilt für das nächste neue Bild, nicht für das aktuelle.')}
      </p>
      <Button look="primary" icon={Sparkles} busy={making} disabled={props.cloud} onClick={() => void make()}>
        {t(making ? 'Wird erstellt' : 'Bild erstellen')}
      </Button>
      {problem && (
        <ErrorBanner
          title={t(problem.errorDetail)}
          action={<RecoveryButton recovery={problem.recovery} size="compact" />}
        />
      )}
      <details>
        <summary>{t('Details zur Bildidee')}</summary>
        <p className="inspector-note">
          {t(
            '„Eigene Version erstellen“ übernimmt diese Bildanalyse automatisch. Es entstehen neue Bilder im passenden Look, die Texte bearbeitest du weiter separat.',
          )}
        </p>
        <TextArea
          label={t('Bildidee')}
          rows={4}
          value={readableIdea(isWriting ? slide.imagePrompt || '' : idea)}
          onChange={(imagePrompt) => {
            // From the first keystroke until blur the field shows the stored prompt; afterwards it
            // shows the composed idea again.
            setWriting(true)
            commands.updateSlide({ imagePrompt })
          }}
          onBlur={() => setWriting(false)}
        />
        <Button size="compact" icon={Copy} onClick={() => void copy()}>
          {t('Bildidee kopieren')}
        </Button>
        <p className="inspector-note">
          {t('Läuft über deinen Bildanbieter, der die API-Nutzung direkt abrechnet.')}{' '}
          <span role="status">{t(news)}</span>
        </p>
      </details>
    </section>
  )
}
