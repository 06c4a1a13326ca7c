import { CaseSensitive, Sparkles, Upload } from 'lucide'
import { type DragEvent, type JSX, useRef, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../../clients/may-ask.ts'
import { beginPageWork } from '../../../clients/page-work.ts'
import { roadToBrand } from '../../../clients/workspace-scope.ts'
import { Button } from '../../../kit/Button.tsx'
import { droppedFiles } from '../../../kit/dropped-files.ts'
import { ErrorBanner } from '../../../kit/ErrorBanner.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { PictureChoice, PictureChoices } from '../../../kit/PictureChoice.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import { ThumbnailImage } from '../../../kit/ThumbnailImage.tsx'
import { useProblem } from '../../../kit/use-problem.ts'
import type { ImageCollection } from '../../../models/collections/image-collection.ts'
import { messageOf } from '../../../models/core/app-error.ts'
import { collectionPhotoOrder, slidePhotos } from '../../../models/creator/create-form.ts'
import type { CreatorOptions, PhotoOrigin } from '../../../models/creator/creator-looks.ts'
import { topicTitle } from '../../../models/creator/topic-title.ts'
import { createCollection } from '../../collections/collections-client.ts'
import { PhotoInput } from '../../collections/PhotoInput.tsx'
import { PinterestPicker } from '../../collections/PinterestPicker.tsx'
import { collectPhotos, isPhotoType, NEW_COLLECTION, uploadProblem } from '../../collections/upload-photos.ts'
import type { Setter } from '../../frame/screen-props.ts'

const NEW = 'new'
const thumb = (name: string) => `/ui/starter/thumbs/${name}.jpg`
const PINTEREST_PHOTOS = ['travel-1', 'food-1', 'mindful-1', 'home-2a'].map(thumb)

interface PhotoSourcePickerProps {
  value: CreatorOptions
  onChange: Setter<CreatorOptions>
  ai: boolean
  generateImages: boolean
  setGenerateImages: (generateImages: boolean) => void
  topic: string
  slideCount: number
  /** Null while they are read. */
  collections: readonly ImageCollection[] | null
  reloadCollections: () => Promise<void>
  /** Photos for the chosen collection are on their way, also from before the brief was left. */
  uploading: boolean
  /** A template brings photos of its own. */
  templateMode: boolean
  templateCover: string
}

/** Where the photos of the slides come from. */
export function PhotoSourcePicker(props: PhotoSourcePickerProps): JSX.Element {
  const { value, onChange, ai, generateImages, setGenerateImages, topic, slideCount } = props
  const { templateMode, templateCover, collections, reloadCollections, uploading } = props
  const { t } = useLocale()
  const mayAddPhotos = mayAsk('collections')
  const chooser = useRef<HTMLInputElement>(null)
  /** The collection that the file dialog was opened for. */
  const uploadTarget = useRef(NEW)
  const [listOpen, setListOpen] = useState(false)
  const [pickerTarget, setPickerTarget] = useState<string | null>(null)
  const [problem, setProblem] = useProblem()

  const usable = (collections ?? []).filter(({ items }) => items.length > 0)
  const chosen = collections?.find(({ id }) => id === value.photos?.collectionId)
  const origin = value.photos?.origin
  const shown = origin ?? (templateMode ? 'template' : ai && generateImages ? 'ai' : 'text')
  /** Photos that failed are chosen once more for the collection that was made for them. */
  const emptyOrNew = chosen?.items.length === 0 ? chosen.id : NEW
  const newName = topicTitle(topic, 60) || t('Meine Fotos')

  const settle = () => {
    setListOpen(false)
    setProblem('')
  }
  const chooseNone = (makesImages: boolean) => {
    settle()
    setGenerateImages(makesImages)
    onChange(({ photos: _, ...rest }) => rest)
  }
  const chooseCollection = (collectionId: string, from: PhotoOrigin) => {
    settle()
    setGenerateImages(false)
    const photos = { source: 'collection', collectionId, origin: from } as const
    onChange((options) => ({ ...options, photos }))
  }
  const openUpload = (target: string) => {
    settle()
    uploadTarget.current = target
    chooser.current?.click()
  }
  const openPicker = (target: string) => {
    settle()
    setPickerTarget(target)
  }
  const originFor = (target: string, usual: PhotoOrigin) =>
    target !== NEW && target === chosen?.id ? (origin ?? usual) : usual

  /** A new collection is chosen before its photos are there: whoever leaves meanwhile pays for no others. */
  const upload = async (files: File[], wanted: string) => {
    const road = roadToBrand()
    let id = wanted
    setProblem('')
    try {
      if (wanted === NEW && files.some(isPhotoType)) {
        const end = beginPageWork(NEW_COLLECTION)
        try {
          id = (await createCollection(newName, road, { forPhotos: true })).id
          await reloadCollections()
          chooseCollection(id, 'upload')
        } finally {
          end()
        }
      }
      const photos = await collectPhotos(files, { id }, road)
      await reloadCollections()
      setProblem(uploadProblem(photos, t))
    } catch (error) {
      setProblem(t(messageOf(error)))
    }
  }
  const dropped = (event: DragEvent) => {
    event.preventDefault()
    if (!uploading) void upload(droppedFiles(event.dataTransfer), emptyOrNew)
  }
  const chooseOwn = () => {
    const [only, ...others] = usable
    if (only && others.length === 0) chooseCollection(only.id, 'collection')
    else setListOpen(true)
  }
  const photosOf = (collection: ImageCollection | undefined) => collection?.items.map(({ url }) => url) ?? []

  return (
    <div className="brief-photos">
      <PictureChoices label={t('Fotos')} className="brief-photo-cards">
        {templateMode && (
          <PictureChoice
            look="card"
            checked={shown === 'template'}
            label={t('Fotos der Vorlage')}
            picture={<Mosaic photos={[templateCover || thumb('mindful-1')]} />}
            // Whoever had photos of their own has not decided against others, once they do without the template.
            onPick={() => chooseNone(generateImages || value.photos !== undefined)}
          />
        )}
        {ai && !templateMode && (
          <PictureChoice
            look="card"
            checked={shown === 'ai'}
            label={
              <span className="brief-photo-ai">
                <Icon icon={Sparkles} size={14} />
                {t('KI-Bilder')}
              </span>
            }
            picture={<Mosaic photos={[thumb('fitness-2')]} />}
            onPick={() => chooseNone(true)}
          />
        )}
        {mayAddPhotos && (
          <PictureChoice
            look="card"
            checked={shown === 'pinterest'}
            label={t('Aus Pinterest')}
            picture={
              <Mosaic photos={shown === 'pinterest' && chosen ? photosOf(chosen) : PINTEREST_PHOTOS} />
            }
            onPick={() => openPicker(NEW)}
          />
        )}
        {usable.length > 0 && (
          <PictureChoice
            look="card"
            checked={shown === 'collection'}
            label={t('Meine Sammlung')}
            picture={<Mosaic photos={photosOf(shown === 'collection' && chosen ? chosen : usable[0])} />}
            onPick={chooseOwn}
          />
        )}
        {mayAddPhotos && (
          // biome-ignore lint/a11y/noStaticElementInteractions: photos can also be dropped on the choice inside
          <span className="brief-photo-drop" onDragOver={(event) => event.preventDefault()} onDrop={dropped}>
            <PictureChoice
              look="card"
              checked={shown === 'upload'}
              disabled={uploading}
              label={t('Eigene Fotos')}
              picture={
                shown === 'upload' && chosen && !uploading ? (
                  <Mosaic photos={photosOf(chosen)} />
                ) : (
                  <span className="picture-choice-mark">
                    {uploading ? <Spinner /> : <Icon icon={Upload} />}
                  </span>
                )
              }
              onPick={() => openUpload(emptyOrNew)}
            />
          </span>
        )}
        {!templateMode && (
          <PictureChoice
            look="card"
            checked={shown === 'text'}
            label={t('Nur Text')}
            picture={
              <span className="picture-choice-mark">
                <Icon icon={CaseSensitive} size={24} />
              </span>
            }
            onPick={() => chooseNone(false)}
          />
        )}
      </PictureChoices>
      <PhotoInput ref={chooser} onFiles={(files) => void upload(files, uploadTarget.current)} />
      {listOpen && (
        <PictureChoices label={t('Sammlung')} className="brief-collections">
          {usable.map((collection) => (
            <PictureChoice
              key={collection.id}
              look="row"
              checked={collection.id === chosen?.id}
              label={collection.name}
              hint={t('{n} Bilder', { n: collection.items.length })}
              picture={<Mosaic photos={photosOf(collection).slice(0, 1)} />}
              onPick={() => chooseCollection(collection.id, 'collection')}
            />
          ))}
        </PictureChoices>
      )}
      {chosen && (
        <div className="brief-chosen">
          <p className="brief-chosen-head">
            <strong>{chosen.name}</strong> {t('{n} Bilder', { n: chosen.items.length })}
            {usable.length > 1 && !listOpen && (
              <Button look="plain" size="compact" onClick={() => setListOpen(true)}>
                {t('Andere Sammlung')}
              </Button>
            )}
            {mayAddPhotos && (
              <>
                <Button look="plain" size="compact" onClick={() => openPicker(chosen.id)}>
                  {t('Pinterest')}
                </Button>
                <Button
                  look="plain"
                  size="compact"
                  disabled={uploading}
                  onClick={() => openUpload(chosen.id)}
                >
                  {t('Fotos')}
                </Button>
              </>
            )}
          </p>
          {chosen.items.length === 0 ? (
            <p className="brief-hint">
              {t(uploading ? 'Bilder werden hochgeladen' : 'Noch keine Fotos in dieser Sammlung.')}
            </p>
          ) : (
            // Which slides of a template have a photo, its preview shows.
            !templateMode && (
              <ol className="brief-chosen-photos" aria-label={t('Fotos pro Slide')}>
                {slidePhotos(collectionPhotoOrder(chosen.items, chosen.usage), slideCount).map(
                  (url, index) => (
                    <li key={index}>
                      <ThumbnailImage src={url} sizes="48px" />
                      <small>{index + 1}</small>
                    </li>
                  ),
                )}
              </ol>
            )
          )}
        </div>
      )}
      {problem && <ErrorBanner title={problem} />}
      {pickerTarget !== null && (
        <PinterestPicker
          collections={collections ?? []}
          initialCollectionId={pickerTarget}
          defaultName={pickerTarget === NEW ? topicTitle(topic, 60) : ''}
          onClose={() => setPickerTarget(null)}
          onImported={async ({ collection, failed }) => {
            const from = originFor(pickerTarget, 'pinterest')
            setPickerTarget(null)
            await reloadCollections()
            chooseCollection(collection.id, from)
            if (failed.length > 0) {
              setProblem(t('{n} Bilder konnten nicht geladen werden.', { n: failed.length }))
            }
          }}
        />
      )}
    </div>
  )
}

function Mosaic({ photos }: { photos: readonly string[] }): JSX.Element {
  return (
    <span className="picture-mosaic">
      {photos.slice(0, 4).map((photo) => (
        <ThumbnailImage key={photo} src={photo} sizes="160px" />
      ))}
    </span>
  )
}
