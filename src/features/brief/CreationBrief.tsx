import './CreationBrief.css'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { TextArea } from '../../kit/TextField.tsx'
import { clampSlideCount, IDEA_MAX_LENGTH } from '../../models/creator/create-form.ts'
import { topicTitle } from '../../models/creator/topic-title.ts'
import { createManualSlide } from '../../models/editor/slide-operations.ts'
import type { StudioEditorProps } from '../frame/screen-props.ts'

/** Begins a slideshow from an idea. */
export function CreationBrief({
  topic,
  setTopic,
  creatorOptions,
  setCreatorOptions,
  ideaSlideCount,
  slides,
  setSlides,
  setSlideIndex,
  setStep,
  generate,
  studioBusy,
  onResources,
}: StudioEditorProps) {
  const { t } = useLocale()
  const begin = async () => {
    // The one look that is complete without photos.
    setCreatorOptions({ ...creatorOptions, style: 'notes' })
    const slideCount = clampSlideCount(ideaSlideCount, false)
    if (slides.length === 0 && !(await generate({ ai: false, slideCount }))) {
      const empty = Array.from({ length: slideCount }, () => createManualSlide())
      setSlides([{ ...empty[0]!, title: topicTitle(topic) }, ...empty.slice(1)])
      setSlideIndex(0)
    }
    setStep('design')
  }
  return (
    <form
      className="creation-brief"
      onSubmit={(event) => {
        event.preventDefault()
        void begin()
      }}
    >
      <TextArea
        label={t('Worum geht es in deiner Slideshow?')}
        counter={{ used: topic.length, limit: IDEA_MAX_LENGTH }}
        value={topic}
        maxLength={IDEA_MAX_LENGTH}
        rows={4}
        autoFocus
        onChange={setTopic}
      />
      <div className="creation-brief-actions">
        <Button look="primary" size="main" type="submit" busy={studioBusy} disabled={!topic.trim()}>
          {t('Slideshow ohne KI erstellen')}
        </Button>
        <Button look="plain" size="main" onClick={onResources}>
          {t('Mit einer Vorlage starten …')}
        </Button>
      </div>
    </form>
  )
}
