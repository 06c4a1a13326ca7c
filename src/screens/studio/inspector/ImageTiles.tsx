/*
 * Offers the pictures that can replace the slide's own as radio tiles, beside an upload tile, a
 * tile for no picture and a search on Pinterest. The choices are joined from the source, the vault
 * and the collections, and are drawn in portions. Tiles report through `onPick` and uploads
 * through `onUpload`, whereas a finished Pinterest import puts its first photo on the slide
 * through `props.answerSlide`.
 */
import { Check, ImageOff, Images, ImageUp } from 'lucide'
import { type ChangeEvent, type JSX, Suspense, useId, useRef, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { lazyPart } from '../../../clients/lazy-part.ts'
import { mayAsk } from '../../../clients/may-ask.ts'
import { useCollections } from '../../../features/collections/use-collections.ts'
import { Button } from '../../../kit/Button.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { ListEnd } from '../../../kit/ListEnd.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import { ThumbnailImage } from '../../../kit/ThumbnailImage.tsx'
import {
  type ImageCollection,
  MAX_COLLECTION_IMPORT,
  MAX_COLLECTION_ITEMS,
} from '../../../models/collections/image-collection.ts'
import type { JsonRecord } from '../../../models/core/json.ts'
import { showPhoto } from '../../../models/slide/photo-crop.ts'
import type { Slide } from '../../../models/slide/slide-types.ts'
import { useEditor } from '../editor-state.ts'
import { type ImageChoice, imageChoices } from '../image-choices.ts'
import { useInSight } from './use-in-sight.ts'

/**
 * The picker is a named export, so it is handed over under `default`, the shape that lazy
 * components are loaded from. The dynamic import keeps it out of this module's own code.
 */
const { Part: PinterestPicker } = lazyPart(async () => ({
  default: (await import('../../../features/collections/PinterestPicker.tsx')).PinterestPicker,
}))

/**
 * Number of tiles in the short list. It is also the mark for the collapsed state: the toggle
 * button appears only from 12 choices on.
 */
const SHOWN = 11
/** The collection of the photos that were found for a slide. */
const PINTEREST = 'Pinterest'
/**
 * A collection qualifies only if a whole import of the largest size still fits. If the limits were
 * 20 for an import and 100 for a collection, one with 80 items would pass and one with 81 would
 * not.
 */
const takesPins = ({ forPhotos, name, items }: ImageCollection) =>
  forPhotos && name === PINTEREST && items.length + MAX_COLLECTION_IMPORT <= MAX_COLLECTION_ITEMS
/** Thousands would hold up each change of the slide for seconds. */
const DRAWN_TOGETHER = 120

/** Another picture for the slide. */
export function ImageTiles({
  image,
  onPick,
  onUpload,
}: {
  /** The slide's own. */
  image: string
  onPick: (choice: ImageChoice) => void
  onUpload: (event: ChangeEvent<HTMLInputElement>) => Promise<void>
}): JSX.Element {
  const { t } = useLocale()
  const part = useInSight<HTMLElement>()
  const { props, slide } = useEditor()
  const { collections } = useCollections()
  const [isSearching, setSearching] = useState(false)
  // Ties the radio inputs into one group. A fixed name would join them with the radios of another
  // mounted instance.
  const name = useId()
  // The hidden file input, which the upload tile opens by clicking it.
  const chooser = useRef<HTMLInputElement>(null)
  // How many choices may be drawn at the moment, which can be more than there are.
  const [drawn, setDrawn] = useState(SHOWN)
  // The collections join the vault before the choices are made, so a picture that lies in both is
  // offered once.
  const choices = imageChoices(slide, {
    source: props.source,
    vault: withCollected(props.vault, collections),
  })
  // There is no separate flag for the open list; it follows from the count, and setting the count
  // back to `SHOWN` closes it.
  const showsAll = drawn > SHOWN
  const shown = choices.slice(0, drawn)
  // Runs from 11 to 120, then 240, 360 and so on. The first step goes to 120 and not to 131, since
  // it replaces the short list's count.
  const drawMore = () => setDrawn(showsAll ? drawn + DRAWN_TOGETHER : DRAWN_TOGETHER)
  // `ListEnd` is keyed by the count, so a new one mounts after each portion and can ask for the
  // next. It is drawn only while the list is open and choices are left. A tile whose label is
  // empty still gets a spoken name, the general word 'Bild'.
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
      {mayAsk('collections') && !props.cloud && (
        <Button size="compact" icon={Images} onClick={() => setSearching(true)}>
          {t('Bilder von Pinterest')}
        </Button>
      )}
      {isSearching && (
        <Suspense fallback={null}>
          <PinterestPicker
            collections={collections ?? []}
            // One for the photos of all slides, until it is full: automations post what lies in the others.
            initialCollectionId={collections?.findLast(takesPins)?.id ?? 'new'}
            defaultName={PINTEREST}
            onClose={() => setSearching(false)}
            onImported={({ photos }) => {
              // The picker closes at once and does not wait for the slide to change.
              setSearching(false)
              // Only the first imported photo goes onto the slide. The `!` rests on the picker
              // reporting at least one photo.
              const show = (current: Slide) => showPhoto({ ...current, image: photos[0]! })
              // The slide is the one from the render in which the import was reported. A rejected
              // promise ends in `props.fail` instead of going unhandled.
              props.answerSlide(slide, show).catch(props.fail)
            }}
          />
        </Suspense>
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

/** The brand's own pictures, and those that were collected elsewhere. */
function withCollected(
  vault: readonly JsonRecord[],
  collections: readonly ImageCollection[] | null,
): JsonRecord[] {
  // Null counts as no collections, so the vault's pictures can be shown before there are any.
  const collected = (collections ?? []).flatMap(({ items }) => items)
  // Keyed by url, which removes duplicates between collections. The fields are renamed to those of
  // a vault record.
  const known = new Map<unknown, JsonRecord>(
    collected.map(({ url, alt, addedAt }) => [url, { url, name: alt, createdAt: addedAt }]),
  )
  // The vault comes second so that its record wins, while a Map keeps the place of a key that it
  // already has. Collected a and b with vault b and c give a, b, c, where b carries the vault's
  // data.
  for (const asset of vault) known.set(asset.url, asset)
  return [...known.values()]
}
