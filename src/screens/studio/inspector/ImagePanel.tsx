/*
 * Shows the image tools of the current slide and switches between replacing, cropping and creating
 * a picture. The open mode lives in the shared editor state, while the sticker view is local state
 * that takes the panel's whole place. A picked picture drops a waiting upload before it goes onto
 * the slide, and the darkening slider writes to the slide's design. Underneath, a collapsible part
 * shows the source picture that belongs to the slide, its style and the control for image rights.
 */
import './ImagePanel.css'
import { Crop, Image, Replace, Smile, Sparkles, X } from 'lucide'
import { type JSX, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { IconButton } from '../../../kit/IconButton.tsx'
import { RangeRow } from '../../../kit/inspector/SliderNumberField.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import { ThumbnailImage } from '../../../kit/ThumbnailImage.tsx'
import { sourceFileForSlide } from '../../../models/editor/source-file.ts'
import { showPhoto, withPhoto } from '../../../models/slide/photo-crop.ts'
import { useEditor } from '../editor-state.ts'
import { type ImageChoice, sourceFiles } from '../image-choices.ts'
import { useLastingState } from '../lasting-state.ts'
import { orderedPictures, uploadedPhotos } from '../slide-pictures.ts'
import { FOCAL_POSITIONS, ImageCrop } from './ImageCrop.tsx'
import { ImageRights } from './ImageRights.tsx'
import { ImageTiles } from './ImageTiles.tsx'
import { NewImage } from './NewImage.tsx'
import { StickerTab } from './StickerTab.tsx'

/**
 * Looked up with the medium of the slide's image style. A missing or unlisted medium falls back to
 * the general text 'Stil der Vorlage'.
 */
const MEDIA: Record<string, string> = {
  photo: 'Fotografie',
  watercolor: 'Aquarell',
  gouache: 'Gouache',
  oil: 'Ölmalerei',
  acrylic: 'Acryl',
  ink: 'Tusche',
  pencil: 'Zeichnung',
  collage: 'Collage',
  'mixed-media': 'Gemischte Maltechnik',
}

/**
 * The order is the slider's scale: the position in this list is the slider value, from 0 for
 * 'none' to 3 for 'strong'. The slider's `max` has to change along with the length.
 */
const OVERLAYS = [
  ['none', 'Aus'],
  ['light', 'Leicht'],
  ['medium', 'Mittel'],
  ['strong', 'Stark'],
] as const

/** The slide's photo: which one, how much of it, how dark. */
export function ImagePanel(): JSX.Element {
  const { t } = useLocale()
  const { props, slide, slideKey, state, commands } = useEditor()
  // Anything but null puts a spinner on the 'create' button, also while another mode is open.
  const isPictureOnItsWay = useLastingState(orderedPictures, props.editor.slideKeys, slideKey) !== null
  const [stickersOpen, setStickersOpen] = useState(false)
  const { design, image } = slide
  // Cropping needs both a design and a picture. On a slide that lacks one, the mode only reads as
  // closed and the editor state keeps 'crop', so going on to a slide that has both shows the crop
  // tools again.
  const mode = state.imageMode === 'crop' && !(design && image) ? null : state.imageMode

  // This return has to stay below the hooks above, since React needs them to run in the same order
  // on every render.
  if (stickersOpen)
    return (
      <div className="image-panel">
        <div className="image-panel-head">
          <h3>{t('Sticker')}</h3>
          <IconButton icon={X} label={t('Schließen')} onClick={() => setStickersOpen(false)} />
        </div>
        <StickerTab />
      </div>
    )

  // Without a picture the crop button is disabled; without a design it is filtered out further
  // down.
  const modes = [
    { id: 'replace', label: 'Ersetzen', icon: Replace, disabled: false },
    { id: 'crop', label: 'Ausschnitt', icon: Crop, disabled: !image },
    { id: 'create', label: 'Neu erstellen', icon: Sparkles, disabled: false },
  ] as const
  // A design without an overlay counts as 'medium', which gives level 2. For an unknown value
  // `findIndex` returns -1, and the lower bound turns that into 0, so `OVERLAYS[level]` exists in
  // either case.
  const level = Math.max(
    0,
    OVERLAYS.findIndex(([id]) => id === (design?.overlay ?? 'medium')),
  )
  // Handles a choice from the tiles. The waiting upload is cleared first, so that it does not
  // replace the newer choice when it finishes.
  const pick = ({ url }: ImageChoice) => {
    // Picking the present picture again makes no new change and leaves a waiting upload alone.
    if (url === image) return
    // A photo that is still being uploaded was the earlier wish.
    uploadedPhotos.set(props.editor.slideKeys, slideKey, null)
    // Comes before the change, as in the other edits here that are made with a single press. The
    // slider below passes `gesture` instead, because one drag sends many values.
    commands.seal()
    // A picture that is chosen is meant to be seen. Its texts stay as they are.
    commands.changeSlide((current) => (url ? showPhoto({ ...current, image: url }) : withPhoto(current, url)))
  }
  // Pressing the open mode's button closes it. Each press also replaces `tabCrops` with an empty
  // map, so the next visit to the crop tools takes a new starting point. ImageCrop is keyed by
  // slide because it reads its start only when it mounts; without the key, cancelling could put
  // one slide's crop on another.
  return (
    <section className="image-panel" aria-label={t('Bild für Slide {n}', { n: props.slideIndex + 1 })}>
      <div className="image-panel-modes" role="group" aria-label={t('Bild bearbeiten')}>
        {modes
          .filter(({ id }) => id !== 'crop' || design)
          .map(({ id, label, icon, disabled }) => (
            <button
              key={id}
              type="button"
              aria-pressed={mode === id}
              disabled={disabled}
              onClick={() => commands.update({ imageMode: mode === id ? null : id, tabCrops: new Map() })}
            >
              {id === 'create' && isPictureOnItsWay ? <Spinner size={16} /> : <Icon icon={icon} size={16} />}
              {t(label)}
            </button>
          ))}
      </div>
      {/* It takes back what was changed on its own slide. */}
      {mode === 'crop' && <ImageCrop key={slideKey} onClose={() => commands.update({ imageMode: null })} />}
      {!mode && (
        <div className="image-panel-hero">
          {image ? (
            <ThumbnailImage
              src={image}
              alt={t('Aktuelles Bild dieser Slide')}
              style={{ objectPosition: FOCAL_POSITIONS[design?.imageFocal ?? 'center'] }}
            />
          ) : (
            <>
              <Icon icon={Image} size={24} />
              {t(slide.imagePending ? 'Bild folgt' : 'Noch kein Bild')}
            </>
          )}
        </div>
      )}
      {mode === 'replace' && <ImageTiles image={image} onPick={pick} onUpload={commands.uploadImage} />}
      {mode === 'create' && <NewImage />}
      {design && image && design.imagePlacement !== 'none' && (
        <RangeRow
          label={t('Abdunkeln für Lesbarkeit')}
          className="image-panel-overlay"
          display={t(OVERLAYS[level]![1])}
          value={level}
          min={0}
          max={3}
          gesture={commands.gesture}
          onChange={(index) => commands.updateDesign({ overlay: OVERLAYS[index]![0] })}
        />
      )}
      <div className="image-panel-stickers">
        <Icon icon={Smile} size={16} />
        {t('Sticker')}
        <Button look="plain" size="compact" onClick={() => setStickersOpen(true)}>
          {t('Öffnen')}
        </Button>
      </div>
      <SourceDetails />
    </section>
  )
}

/** The post that the slideshow was made from. */
function SourceDetails(): JSX.Element | null {
  const { t } = useLocale()
  const { props, slide } = useEditor()
  // All files of the source, not just the one for this slide: ImageRights works on the whole deck
  // and needs the full list.
  const files = sourceFiles(props.source)
  const file = sourceFileForSlide(slide, { files })
  const style = slide.design?.imageStyle
  // One of the three is enough to show the part. With three source files and none that matches
  // this slide, the figure is left out but the rights control still appears.
  if (!file && !style && files.length === 0) return null
  return (
    <details className="image-panel-source">
      <summary>{t('Vorlage ansehen')}</summary>
      {file && (
        <figure>
          <ThumbnailImage src={file.url} alt={t('Original-Slide {n} als Stilvorlage', { n: file.index })} />
          <figcaption>
            {t('Original-Slide')} {file.index}
            {typeof props.source?.handle === 'string' && ` · @${props.source.handle.replace(/^@/, '')}`}
          </figcaption>
        </figure>
      )}
      {style && (
        <p>
          <b>{t(MEDIA[style.medium ?? ''] ?? 'Stil der Vorlage')}</b>{' '}
          {t('· Übernimmt Farben, Textur und Bildaufbau dieser Slide.')}
        </p>
      )}
      {files.length > 0 && <ImageRights files={files} />}
    </details>
  )
}
