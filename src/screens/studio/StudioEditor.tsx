import './StudioEditor.css'
import { ArrowLeft, Check, CloudOff, Download, ImageUp, Plus, Redo2, Trash, Undo2 } from 'lucide'
import { type ChangeEvent, type ReactNode, type RefObject, useEffect, useId, useRef, useState } from 'react'
import type { AutosaveControl } from '../../clients/draft-autosave.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { AssistantSlot } from '../../features/frame/AssistantSlot.tsx'
import type { StudioEditorProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { TextArea } from '../../kit/TextField.tsx'
import { draftDisplayTitle } from '../../models/drafts/draft-presentation.ts'
import { EDITOR_MAX_SLIDES, insertManualSlide, removeSlideAt } from '../../models/editor/slide-operations.ts'
import type { Slide, TextRole } from '../../models/slide/slide-types.ts'
import { plainText } from '../../models/slide/text-spans.ts'
import { CreateBrief } from './CreateBrief.tsx'
import { showPhoto, writeText } from './slide-texts.ts'
import { useUndo } from './use-undo.ts'

const OFFLINE = 'Offline – wird gespeichert'
const SAVED = 'Gespeichert'

/** Edits the texts and images of a slideshow beside its slides. */
export default function StudioEditor(props: StudioEditorProps) {
  const { t } = useLocale()
  if (props.step === 'brief' || props.slides.length === 0) {
    return (
      <div className="studio">
        <StudioHead title={t('Neue Slideshow')} onBack={props.onLibrary} />
        <CreateBrief {...props} />
      </div>
    )
  }
  return <SlidesEditor {...props} />
}

function SlidesEditor(props: StudioEditorProps) {
  const { t } = useLocale()
  const { slides, onLibrary, exporting, exportSlides, languageNotice } = props
  const { undo, redo, canUndo, canRedo } = useUndo(props)
  const heading = useRef<HTMLTextAreaElement>(null)
  return (
    <div className="studio">
      <StudioHead title={draftDisplayTitle({ title: props.draftTitle, slides })} onBack={onLibrary}>
        <SaveState {...props} />
        <span className="studio-head-gap" />
        <IconButton
          icon={Undo2}
          label={t('Rückgängig')}
          aria-keyshortcuts="Control+Z Meta+Z"
          tipSide="bottom"
          disabled={!canUndo}
          onClick={undo}
        />
        <IconButton
          icon={Redo2}
          label={t('Wiederholen')}
          aria-keyshortcuts="Control+Shift+Z Meta+Shift+Z"
          tipSide="bottom"
          disabled={!canRedo}
          onClick={redo}
        />
        <AssistantSlot />
        <Button icon={Download} busy={exporting} onClick={() => void exportSlides()}>
          {t('Exportieren')}
        </Button>
      </StudioHead>
      <div className="studio-body">
        <Filmstrip {...props} onAdded={() => requestAnimationFrame(() => heading.current?.focus())} />
        <div className="studio-stage">
          {languageNotice}
          <div className="studio-slide">
            <Preview {...props} slideIndex={props.slideIndex} maxWidth={1080} eager />
          </div>
        </div>
        <SlideFields {...props} heading={heading} />
      </div>
    </div>
  )
}

function StudioHead({
  title,
  onBack,
  children,
}: {
  title: string
  onBack: () => void
  children?: ReactNode
}) {
  const { t } = useLocale()
  return (
    <header className="studio-head">
      <IconButton icon={ArrowLeft} label={t('Zurück')} tipSide="bottom" onClick={onBack} />
      <h1 className="studio-title">{title}</h1>
      {children}
    </header>
  )
}

function SaveState({ autosave: { status, saveNow } }: Pick<StudioEditorProps, 'autosave'>) {
  const { t } = useLocale()
  if (status === 'off') return null
  return (
    <>
      <SaveNews status={status} />
      {status === 'failed' ? (
        <Button
          look="plain"
          size="compact"
          icon={CloudOff}
          title={t('Jetzt erneut speichern')}
          onClick={() => void saveNow()}
        >
          {t(OFFLINE)}
        </Button>
      ) : (
        <span className="studio-saved">
          {status === 'saving' ? <Spinner size={14} /> : <Icon icon={Check} size={14} />}
          {t(status === 'saving' ? 'Speichert …' : SAVED)}
        </span>
      )}
    </>
  )
}

/** Screen readers hear when saving fails and when it works again, not of every pause in typing. */
function SaveNews({ status }: Pick<AutosaveControl, 'status'>) {
  const { t } = useLocale()
  const [news, setNews] = useState('')
  if (status === 'failed' && news !== OFFLINE) setNews(OFFLINE)
  if (status === 'saved' && news === OFFLINE) setNews(SAVED)
  return (
    <span className="visually-hidden" role="status">
      {news && t(news)}
    </span>
  )
}

type PreviewProps = Pick<StudioEditorProps, 'slides' | 'theme' | 'studioImage' | 'brand'> & {
  slideIndex: number
  maxWidth: number
  /** Drawn before the others. */
  eager?: boolean
}

function Preview({ slides, theme, studioImage, brand, slideIndex, maxWidth, eager }: PreviewProps) {
  const draft = { slides, theme, image: studioImage, brand: brand.brand, language: brand.language }
  return <DraftArtwork draft={draft} slideIndex={slideIndex} maxWidth={maxWidth} eager={eager} />
}

function Filmstrip(props: StudioEditorProps & { onAdded: () => void }) {
  const { t } = useLocale()
  const { slides, slideIndex, setSlideIndex, setSlides } = props
  const addSlide = () => {
    setSlides(insertManualSlide(slides, slideIndex, slides[slideIndex]))
    setSlideIndex(slideIndex + 1)
    props.onAdded()
  }
  const list = useRef<HTMLOListElement>(null)
  useEffect(() => {
    list.current?.children[slideIndex]?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [slideIndex])
  return (
    <nav className="studio-film" aria-label={t('Slides')}>
      <div className="studio-film-head">
        {t('Slides')} <span>{slides.length}</span>
        <IconButton
          size="compact"
          icon={Plus}
          label={t('Slide hinzufügen')}
          tipSide="right"
          disabled={slides.length >= EDITOR_MAX_SLIDES}
          onClick={addSlide}
        />
      </div>
      <ol ref={list}>
        {slides.map((_, index) => (
          <li key={index}>
            <span className="studio-film-number" aria-hidden="true">
              {index + 1}
            </span>
            <button
              type="button"
              className="studio-thumb"
              aria-current={index === slideIndex || undefined}
              onClick={() => setSlideIndex(index)}
            >
              <Preview {...props} slideIndex={index} maxWidth={160} />
            </button>
          </li>
        ))}
      </ol>
    </nav>
  )
}

function SlideFields(props: StudioEditorProps & { heading: RefObject<HTMLTextAreaElement | null> }) {
  const { t } = useLocale()
  const { slides, setSlides, slideIndex, setSlideIndex, caption, setCaption, uploadImage, notify } = props
  const chooser = useRef<HTMLInputElement>(null)
  const headId = useId()
  const slide = slides[slideIndex]
  if (!slide) return null

  const change = (edit: (slide: Slide) => Slide) =>
    setSlides((current) => current.map((other, index) => (index === slideIndex ? edit(other) : other)))
  const write = (role: TextRole, text: string) => change((other) => writeText(other, role, text))
  const replaceImage = async (event: ChangeEvent<HTMLInputElement>) => {
    await uploadImage(event)
    change((other) => (other.image && other.image !== slide.image ? showPhoto(other) : other))
  }
  const remove = () => {
    setSlides(removeSlideAt(slides, slideIndex))
    setSlideIndex(Math.max(0, slideIndex - 1))
    notify('Slide entfernt · mit Rückgängig wiederherstellen.')
  }
  const hasPhoto = slide.image && slide.design?.imagePlacement !== 'none'
  return (
    <aside className="studio-fields" aria-labelledby={headId}>
      <div className="studio-fields-head">
        <h2 id={headId}>{t('Slide {n} von {total}', { n: slideIndex + 1, total: slides.length })}</h2>
        {slides.length > 1 && (
          <IconButton
            size="compact"
            icon={Trash}
            label={t('Slide löschen')}
            tipSide="right"
            onClick={remove}
          />
        )}
      </div>
      {/* Each slide has fields of its own: what they remember of typing must not reach another slide. */}
      <TextArea
        key={`title-${slideIndex}-${slides.length}`}
        ref={props.heading}
        data-slide-text=""
        label={t('Überschrift')}
        value={plainText(slide.title)}
        maxLength={150}
        onChange={(text) => write('title', text)}
      />
      <TextArea
        key={`body-${slideIndex}-${slides.length}`}
        data-slide-text=""
        label={t('Text')}
        value={plainText(slide.body)}
        maxLength={600}
        rows={4}
        onChange={(text) => write('body', text)}
      />
      <input
        ref={chooser}
        type="file"
        hidden
        accept="image/png,image/jpeg,image/webp"
        onChange={(event) => void replaceImage(event)}
      />
      <Button icon={ImageUp} onClick={() => chooser.current?.click()}>
        {t(hasPhoto ? 'Bild ersetzen' : 'Bild auswählen')}
      </Button>
      <TextArea
        className="studio-caption"
        label={t('Beschreibung')}
        value={caption}
        maxLength={3000}
        rows={5}
        onChange={setCaption}
      />
    </aside>
  )
}
