import './collections.css'
import { type JSX, type SubmitEvent, useEffect, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../clients/may-ask.ts'
import { Button } from '../../kit/Button.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { SkeletonDecks } from '../../kit/Skeleton.tsx'
import { TextField } from '../../kit/TextField.tsx'
import type { PinImport } from '../../models/collections/image-collection.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { CollectionMosaic } from './CollectionMosaic.tsx'
import { CollectionSheet } from './CollectionSheet.tsx'
import { createCollection } from './collections-client.ts'
import { PinterestPicker } from './PinterestPicker.tsx'
import { useCollections } from './use-collections.ts'

/** The brand's collections of photos. Each new number of a request opens what its button names. */
export function ImageCollectionsPanel({
  createRequest,
  pinterestRequest,
}: {
  createRequest: number
  pinterestRequest: number
}): JSX.Element {
  const { t } = useLocale()
  const { collections, error, reload } = useCollections()
  const [openId, setOpenId] = useState('')
  /** Where the picker's pictures go; null while it is closed. */
  const [target, setTarget] = useState<string | null>(null)
  const [latestImport, setLatestImport] = useState<PinImport | null>(null)
  const [naming, setNaming] = useState(false)
  const [seen, setSeen] = useState({ createRequest: 0, pinterestRequest: 0 })
  if (createRequest !== seen.createRequest || pinterestRequest !== seen.pinterestRequest) {
    if (createRequest && createRequest !== seen.createRequest) setNaming(true)
    if (pinterestRequest && pinterestRequest !== seen.pinterestRequest) setTarget('')
    setSeen({ createRequest, pinterestRequest })
  }
  const open = collections?.find(({ id }) => id === openId)

  const imported = async (answer: PinImport) => {
    setTarget(null)
    await reload()
    setOpenId(answer.collection.id)
    setLatestImport(answer)
  }

  return (
    <div className="collections">
      {naming && (
        <NewCollection
          request={createRequest}
          onClose={() => setNaming(false)}
          onCreated={async (id) => {
            setNaming(false)
            await reload()
            setOpenId(id)
          }}
        />
      )}
      {latestImport && (
        <p className="collections-note" role="status">
          {t('{n} Bilder hinzugefügt.', { n: latestImport.added })}
          {latestImport.failed.length > 0 &&
            ` ${t('{n} Bilder konnten nicht geladen werden.', { n: latestImport.failed.length })}`}
        </p>
      )}
      {error && (
        <ErrorBanner
          title={t(error)}
          action={
            <Button size="compact" onClick={() => void reload()}>
              {t('Erneut versuchen')}
            </Button>
          }
        />
      )}
      {!collections && !error && (
        <SkeletonDecks className="collections-loading" label={t('Sammlungen werden geladen …')} />
      )}
      {collections?.length === 0 && (
        <EmptyState
          title={t('Deine Bilder, immer im richtigen Look')}
          text={t(
            mayAsk('collections')
              ? 'Lade Fotos hoch oder hol dir Bilder von Pinterest. Automationen nutzen sie, ohne Bilder zu wiederholen.'
              : 'Sammlungen legst du am Mac an. Danach kannst du ihre Fotos auch hier verwenden.',
          )}
        />
      )}
      <ul className="collections-grid">
        {collections?.map((collection) => (
          <li key={collection.id}>
            <button type="button" className="collections-card" onClick={() => setOpenId(collection.id)}>
              <CollectionMosaic items={collection.items} />
              <strong>{collection.name}</strong>
              <small>{t('{n} Bilder', { n: collection.items.length })}</small>
            </button>
          </li>
        ))}
      </ul>
      {open && (
        <CollectionSheet
          key={open.id}
          collection={open}
          onChanged={reload}
          onClose={() => setOpenId((id) => (id === open.id ? '' : id))}
          onPinterest={() => setTarget(open.id)}
        />
      )}
      {target !== null && (
        <PinterestPicker
          collections={collections ?? []}
          initialCollectionId={target}
          onClose={() => setTarget(null)}
          onImported={(answer) => void imported(answer)}
        />
      )}
    </div>
  )
}

function NewCollection({
  request,
  onClose,
  onCreated,
}: {
  request: number
  onClose: () => void
  onCreated: (id: string) => void | Promise<void>
}): JSX.Element {
  const { t } = useLocale()
  const [name, setName] = useState('')
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useState('')
  const field = useRef<HTMLInputElement>(null)
  // The second click of a double click takes the cursor away.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each click leads back to the name
  useEffect(() => field.current?.focus(), [request])
  const create = async (event: SubmitEvent) => {
    event.preventDefault()
    if (!name.trim() || busy) return
    setBusy(true)
    setProblem('')
    try {
      const { id } = await createCollection(name.trim())
      await onCreated(id)
    } catch (error) {
      setProblem(messageOf(error))
      setBusy(false)
    }
  }
  return (
    <form className="collections-form" onSubmit={(event) => void create(event)}>
      <TextField
        label={t('Name der Sammlung')}
        labelHidden
        placeholder={t('Name der Sammlung')}
        ref={field}
        maxLength={80}
        value={name}
        error={problem && t(problem)}
        onChange={setName}
      />
      <Button onClick={onClose}>{t('Abbrechen')}</Button>
      <Button look="primary" type="submit" busy={busy} disabled={!name.trim()}>
        {t('Erstellen')}
      </Button>
    </form>
  )
}
