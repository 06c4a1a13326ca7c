import './LookStep.css'
import { Minus, Plus, TriangleAlert, Upload } from 'lucide'
import { type JSX, useRef, useState } from 'react'
import { aiBilling, aiKeyStatus, useAiSetup } from '../../../clients/ai-setup.ts'
import type { AutomationInput } from '../../../clients/automations-client.ts'
import { useBrandContentLanguage } from '../../../clients/brand-content-language.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../../clients/may-ask.ts'
import { CollectionSheet } from '../../../features/collections/CollectionSheet.tsx'
import { createCollection } from '../../../features/collections/collections-client.ts'
import { PhotoInput } from '../../../features/collections/PhotoInput.tsx'
import { PinterestPicker } from '../../../features/collections/PinterestPicker.tsx'
import { collectPhotos, uploadProblem } from '../../../features/collections/upload-photos.ts'
import { PostLanguagePicker } from '../../../features/language/PostLanguagePicker.tsx'
import { CreatorOptionsChooser } from '../../../features/templates/CreatorOptionsChooser.tsx'
import { LookChooser } from '../../../features/templates/LookChooser.tsx'
import { Button } from '../../../kit/Button.tsx'
import { FileDrop } from '../../../kit/FileDrop.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { IconButton } from '../../../kit/IconButton.tsx'
import { InfoTip } from '../../../kit/InfoTip.tsx'
import { Pills } from '../../../kit/Pills.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import { Switch } from '../../../kit/Switch.tsx'
import { TextField } from '../../../kit/TextField.tsx'
import { ThumbnailImage } from '../../../kit/ThumbnailImage.tsx'
import type { ImageCollection } from '../../../models/collections/image-collection.ts'
import { messageOf } from '../../../models/core/app-error.ts'
import type { SlideFormat } from '../../../models/decks/slide-format.ts'
import type { TemplateReference } from '../../../models/drafts/template-reference.ts'
import { MAX_AUTOMATION_SLIDES, MIN_AUTOMATION_SLIDES } from '../../../models/planning/automation.ts'
import {
  type BackgroundSource,
  backgroundSourceOf,
  type CollectionRole,
  chosenImages,
  linkCollection,
  splitBackgrounds,
} from './automation-flow.ts'
import { CollectionPicker } from './CollectionPicker.tsx'
import { TemplateRow } from './TemplateRow.tsx'
import { type EditedAutomation, isOffered } from './use-automation-editor.ts'

export const BACKGROUND_SOURCE_CARDS: readonly { id: BackgroundSource; label: string; hint: string }[] = [
  { id: 'starter', label: 'Fotos der Vorlage', hint: 'Die Bilder, die zur Vorlage gehören' },
  { id: 'pinterest', label: 'Aus Pinterest', hint: 'Bilder suchen, auswählen, fertig' },
  { id: 'collections', label: 'Meine Sammlung', hint: 'Deine gespeicherten Bildsets' },
  { id: 'upload', label: 'Eigene Fotos', hint: 'Fotos hochladen oder hineinziehen' },
  { id: 'ai', label: 'KI-Bilder', hint: 'Ein passendes Bild pro Slide' },
]

const NEW = 'new'
const SHOWN_PHOTOS = 24
const hasPhotos = ({ items }: ImageCollection) => items.length > 0

/** No more than the photos: whatever else was edited while they were loading stays. */
function linked(value: AutomationInput, id: string, role: CollectionRole = 'all') {
  const { images, collections } = linkCollection(value, id, { role })
  return { images, collections }
}

interface LookStepProps {
  editor: EditedAutomation
  formats: readonly SlideFormat[]
  collections: readonly ImageCollection[]
  reloadCollections: () => Promise<void>
}

/** What every draft looks like, and where its photos come from. */
export function LookStep({ editor, formats, collections, reloadCollections }: LookStepProps): JSX.Element {
  const { t } = useLocale()
  const { language: brandLanguage } = useBrandContentLanguage()
  const { value, change, source, setSource, setProblem, topics } = editor
  // As they are typed: without the space at their end, the next word would join the last one.
  const { look, images, slideCount, cta, creatorOptions } = value
  /** The collection that pictures are looked for; null while nobody does. */
  const [searchFor, setSearchFor] = useState<string | null>(null)
  const [openId, setOpenId] = useState('')
  /** The templates as they were chosen one after another, which the look doesn't keep. */
  const [chosenIds, setChosenIds] = useState<readonly string[]>([])
  const templates: TemplateReference[] = [
    ...look.formatIds.map((id) => ({ kind: 'format', id }) as const),
    ...look.templateIds.map((id) => ({ kind: 'starter', id }) as const),
  ].sort((a, b) => chosenIds.indexOf(a.id) - chosenIds.indexOf(b.id))
  const mayAddPhotos = mayAsk('collections')
  const setup = useAiSetup()
  const hasAi = setup.catalog && aiKeyStatus(setup, { images: true }) !== 'missing'
  const isBilled = hasAi && aiBilling(setup, { images: true }) === 'key'
  const openCollection = collections.find(({ id }) => id === openId)
  const link = (id: string, role: CollectionRole = 'all') => change(linked(value, id, role))

  function chooseTemplates(chosen: TemplateReference[]): void {
    setChosenIds(chosen.map(({ id }) => id))
    const idsOf = (kind: TemplateReference['kind']) =>
      chosen.filter((template) => template.kind === kind).map(({ id }) => id)
    editor.chooseLook({ templateIds: idsOf('starter'), formatIds: idsOf('format') })
  }

  async function create(name: string): Promise<void> {
    try {
      const { id } = await createCollection(name)
      await reloadCollections()
      link(id)
      setOpenId(id)
    } catch (error) {
      setProblem(messageOf(error))
    }
  }

  function chooseSource(chosen: BackgroundSource): void {
    if (editor.changeSource(chosen)) return
    if (images === 'collection' && backgroundSourceOf(value, collections) === chosen) return
    const kindOf = ({ id }: ImageCollection) => backgroundSourceOf(linkCollection(value, id), collections)
    const candidate =
      chosen === 'collections'
        ? (collections.find(hasPhotos) ?? collections[0])
        : collections.findLast((collection) => kindOf(collection) === chosen)
    if (candidate) {
      link(candidate.id)
      return
    }
    change({ images: 'collection', collections: null })
    if (chosen === 'pinterest') setSearchFor(NEW)
  }

  return (
    <>
      <div>
        <h3 className="automation-title">
          {t('Look')} <InfoTip id="automation.look" />
        </h3>
        <p>
          {t(
            'Eine oder mehrere Vorlagen wechseln sich pro Beitrag ab. Ohne Vorlage bekommt jede Slide ein KI-Bild.',
          )}
        </p>
      </div>
      <TemplateRow
        formats={formats}
        language={value.language}
        value={templates}
        isCustom={images === 'ai' && templates.length === 0}
        onChange={chooseTemplates}
      />
      {images === 'ai' && templates.length === 0 && (
        <>
          <p>
            {t('Zu jeder Slide entsteht ein passendes Bild. Das dauert länger als Fotos.')}{' '}
            {isBilled && t('Dein Key rechnet pro Nutzung ab.')}
          </p>
          <LookChooser
            value={creatorOptions}
            language={value.language}
            withImages={false}
            hideIds={['notes']}
            onChange={(options) => change({ creatorOptions: options })}
          />
          <CreatorOptionsChooser
            value={creatorOptions}
            topic={topics[0] ?? value.topics.theme}
            onChange={(options) => change({ creatorOptions: options })}
          />
        </>
      )}
      {templates.length > 0 && (
        <div className="automation-photos">
          <h3 className="automation-title">
            {t('Bilder')} <InfoTip id="automation.photos" />
          </h3>
          <Pills
            label={t('Bilder')}
            value={source}
            options={BACKGROUND_SOURCE_CARDS.filter(({ id }) => id !== 'ai' && isOffered(id)).map(
              ({ id, label }) => ({ value: id, label: t(label) }),
            )}
            onChange={chooseSource}
          />
          <p className="field-hint">
            {t(
              !mayAddPhotos && source === 'collections' && collections.length === 0
                ? 'Sammlungen legst du am Mac an. Danach kannst du ihre Fotos auch hier verwenden.'
                : BACKGROUND_SOURCE_CARDS.find(({ id }) => id === source)!.hint,
            )}
          </p>
        </div>
      )}
      {source === 'pinterest' && (
        <PinterestSource value={value} collections={collections} onSearch={setSearchFor} />
      )}
      {source === 'collections' && (
        <CollectionPicker
          collections={collections}
          value={value.collections?.hook}
          onPick={link}
          onEdit={mayAddPhotos ? setOpenId : undefined}
          onCreate={mayAddPhotos ? (name) => void create(name) : undefined}
        />
      )}
      {source === 'upload' && (
        <UploadSource editor={editor} collections={collections} reloadCollections={reloadCollections} />
      )}
      {images === 'collection' && <ChosenPhotos value={value} collections={collections} onLink={link} />}
      <div className="automation-options">
        <span>{t('Slides pro Beitrag')}</span>
        <span className="automation-stepper">
          <IconButton
            icon={Minus}
            size="compact"
            label={t('Weniger Slides')}
            disabled={slideCount <= MIN_AUTOMATION_SLIDES}
            onClick={() => change({ slideCount: slideCount - 1 })}
          />
          <output>{slideCount}</output>
          <IconButton
            icon={Plus}
            size="compact"
            label={t('Mehr Slides')}
            disabled={slideCount >= MAX_AUTOMATION_SLIDES}
            onClick={() => change({ slideCount: slideCount + 1 })}
          />
        </span>
        <span>{t('Sprache')}</span>
        <PostLanguagePicker
          title="Sprache der Beiträge"
          value={value.language === brandLanguage ? null : value.language}
          brandLanguage={brandLanguage}
          onChange={(picked) => editor.setLanguage(picked ?? brandLanguage)}
        />
      </div>
      <div className="automation-closing">
        <Switch checked={cta.enabled} onChange={(enabled) => change({ cta: { ...cta, enabled } })}>
          {t('Letzte Slide mit Hinweis auf deine Marke')}
        </Switch>
        {cta.enabled && (
          <TextField
            label={t('Text der letzten Slide')}
            labelHidden
            required
            maxLength={120}
            value={cta.text}
            onChange={editor.setClosing}
          />
        )}
        {cta.enabled && images === 'ai' && (
          <p className="field-hint">
            {t('Nur mit Vorlage: Slideshows aus KI-Bildern enden ohne diese Slide.')}
          </p>
        )}
      </div>
      {searchFor !== null && (
        <PinterestPicker
          collections={collections}
          initialCollectionId={searchFor}
          defaultName={value.name}
          onClose={() => setSearchFor(null)}
          onImported={async ({ collection, failed }) => {
            setSearchFor(null)
            await reloadCollections()
            setSource('pinterest')
            // More photos for the first slide, or for the rest, leave the others theirs.
            if (!Object.values(value.collections ?? {}).includes(collection.id)) link(collection.id)
            setProblem(
              failed.length > 0 ? t('{n} Bilder konnten nicht geladen werden.', { n: failed.length }) : '',
            )
          }}
        />
      )}
      {openCollection && (
        <CollectionSheet
          collection={openCollection}
          onClose={() => setOpenId('')}
          onChanged={reloadCollections}
          onPinterest={() => {
            setOpenId('')
            setSearchFor(openCollection.id)
          }}
        />
      )}
    </>
  )
}

interface SourceProps {
  value: AutomationInput
  collections: readonly ImageCollection[]
}

function PinterestSource({
  value,
  collections,
  onSearch,
}: SourceProps & { onSearch: (target: string) => void }) {
  const { t } = useLocale()
  const { total } = chosenImages(value, collections)
  const first = collections.find(({ id }) => id === value.collections?.hook)
  return (
    <div className="automation-source">
      <p>
        {total > 0
          ? t('Aus Pinterest · {n} Bilder in „{name}“', { n: total, name: first?.name ?? '' })
          : t('Such auf Pinterest, wähl Bilder aus. Sie werden als Sammlung dieser Automation gespeichert.')}
      </p>
      <Button onClick={() => onSearch(NEW)}>
        {t(total > 0 ? 'Neue Pinterest-Suche' : 'Bilder auf Pinterest suchen')}
      </Button>
      {total > 0 && first && (
        <Button onClick={() => onSearch(first.id)}>{t('Mehr Bilder hinzufügen')}</Button>
      )}
    </div>
  )
}

function UploadSource({ editor, collections, reloadCollections }: Omit<LookStepProps, 'formats'>) {
  const { t } = useLocale()
  const { value, isOfAnother, takeUploaded, setProblem } = editor
  const chooser = useRef<HTMLInputElement>(null)
  const [isUploading, setIsUploading] = useState(false)

  async function upload(files: File[]): Promise<void> {
    if (isUploading) return
    setIsUploading(true)
    setProblem('')
    try {
      const isUploaded = value.images === 'collection' && backgroundSourceOf(value, collections) === 'upload'
      const shown = (isUploaded && value.collections?.hook) || ''
      const id = isOfAnother(shown) ? '' : shown
      const newName = t('Eigene Fotos · {name}', { name: value.name || t('Automation') }).slice(0, 80)
      const photos = await collectPhotos(files, id ? { id } : { newName })
      if (photos.collectionId) {
        await reloadCollections()
        // Those that are added to the first slide's leave the others theirs.
        if (!id) takeUploaded(linked(value, photos.collectionId))
      }
      setProblem(uploadProblem(photos, t))
    } catch (error) {
      setProblem(messageOf(error))
    } finally {
      setIsUploading(false)
    }
  }
  return (
    <>
      <FileDrop
        className="collection-drop"
        disabled={isUploading}
        chooser={chooser}
        onFiles={(files) => void upload(files)}
      >
        {isUploading ? <Spinner /> : <Icon icon={Upload} />}
        {t('Fotos hierher ziehen oder auswählen')}
        <small>{t('PNG, JPEG oder WebP')}</small>
      </FileDrop>
      <PhotoInput ref={chooser} onFiles={(files) => void upload(files)} />
    </>
  )
}

/** The photos that the drafts will take, and whether the first slide has its own. */
function ChosenPhotos({
  value,
  collections,
  onLink,
}: SourceProps & { onLink: (id: string, role?: CollectionRole) => void }) {
  const { t } = useLocale()
  const { urls, total } = chosenImages(value, collections, { limit: SHOWN_PHOTOS })
  const { hook = '', body = '' } = value.collections ?? {}
  const isSplit = splitBackgrounds(value)
  /** What the other slides had last for themselves. */
  const [lastBody, setLastBody] = useState(body)
  if (isSplit && lastBody !== body) setLastBody(body)
  const setSame = (same: boolean) => {
    if (same) return onLink(hook || body)
    const others = collections.filter((collection) => collection.id !== hook && hasPhotos(collection))
    const other = others.find(({ id }) => id === lastBody) ?? others[0]
    if (other) onLink(other.id, 'body')
  }
  return (
    <>
      <div className="automation-chosen">
        {urls.length > 0 && (
          <ol aria-label={t('Gewählte Bilder')}>
            {urls.map((url) => (
              <li key={url}>
                <ThumbnailImage src={url} sizes="32px" />
              </li>
            ))}
            {total > urls.length && <li>+{total - urls.length}</li>}
          </ol>
        )}
        {urls.length === 0 && hook && (
          <p className="automation-line" data-tone="warn">
            <Icon icon={TriangleAlert} size={14} />
            {t('Die gewählte Sammlung ist noch leer')}
          </p>
        )}
        {hook && collections.length > 0 && (
          <Switch checked={!isSplit} onChange={setSame}>
            {t('Gleiche Bilder für alle Slides')}
          </Switch>
        )}
      </div>
      {isSplit && (
        <>
          <h4>{t('Erste Slide (Hook)')}</h4>
          <CollectionPicker
            compact
            label={t('Erste Slide (Hook)')}
            collections={collections}
            value={hook}
            onPick={(id) => onLink(id, 'hook')}
          />
          <h4>{t('Alle weiteren Slides')}</h4>
          <CollectionPicker
            compact
            label={t('Alle weiteren Slides')}
            collections={collections}
            value={body}
            onPick={(id) => onLink(id, 'body')}
          />
        </>
      )}
    </>
  )
}
