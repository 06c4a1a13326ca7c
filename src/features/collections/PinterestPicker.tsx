import './PinterestPicker.css'
import { Check } from 'lucide'
import {
  type JSX,
  type KeyboardEvent,
  type SubmitEvent,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { beginPageWork } from '../../clients/page-work.ts'
import { type BrandRoad, roadToBrand } from '../../clients/workspace-scope.ts'
import { Button } from '../../kit/Button.tsx'
import { usePhoneLayout } from '../../kit/floating/media-queries.ts'
import { Icon } from '../../kit/Icon.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { PinImage } from '../../kit/PinImage.tsx'
import { Segmented } from '../../kit/Segmented.tsx'
import { Select } from '../../kit/Select.tsx'
import { Skeleton } from '../../kit/Skeleton.tsx'
import { TextField } from '../../kit/TextField.tsx'
import { useIsShown, useProblem } from '../../kit/use-problem.ts'
import {
  type ImageCollection,
  MAX_COLLECTION_IMPORT,
  type PinImport,
} from '../../models/collections/image-collection.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { extractUrl } from '../../models/discover/post-link.ts'
import { normalizeBoardUrl, searchUrl } from '../../models/pinterest/pinterest-address.ts'
import type { Pin } from '../../models/pinterest/pinterest-dom.ts'
import { createCollection, importPins, openPinterest } from './collections-client.ts'
import { type PictureQuery, usePictureSearch } from './use-picture-search.ts'

const NEW = 'new'
const SKELETONS = 18

interface PinterestPickerProps {
  collections: readonly ImageCollection[]
  /** Where the pictures go first; empty for the first collection. "new" for a new one. */
  initialCollectionId?: string
  /** Of a new collection. */
  defaultName?: string
  onClose: () => void
  onImported: (answer: PinImport) => void
}

/** Finds pictures on the picture platform and brings those chosen into a collection. */
export function PinterestPicker({
  collections,
  initialCollectionId = '',
  defaultName = '',
  onClose,
  onImported,
}: PinterestPickerProps): JSX.Element {
  const { t } = useLocale()
  const [mode, setMode] = useState<'search' | 'board'>('search')
  const [text, setText] = useState('')
  const [picked, setPicked] = useState<Pin[]>([])
  const first = collections[0]?.id ?? NEW
  const [chosen, setChosen] = useState(initialCollectionId || first)
  /** Another window may have deleted the one that was chosen. */
  const target = chosen === NEW || collections.some(({ id }) => id === chosen) ? chosen : first
  const [name, setName] = useState(defaultName)
  /** The name that the last search has given. */
  const searchName = useRef('')
  const [importing, setImporting] = useState(false)
  const [importError, setImportError] = useProblem()
  /** Made by an import that then failed; the next try goes there too. */
  const created = useRef('')
  const isShown = useIsShown()
  const search = usePictureSearch()
  const words = text.trim()

  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    if (!words) return
    setImportError('')
    // Whoever pastes a link wants what it leads to.
    const boardUrl = extractUrl(words) || (mode === 'board' && words)
    // What was looked for before, and brought nothing, names no collection.
    const isFree = !name.trim() || (name === searchName.current && picked.length === 0)
    if (!boardUrl && isFree) {
      searchName.current = words.slice(0, 60)
      setName(searchName.current)
    }
    search.search(boardUrl ? { boardUrl } : { query: words })
  }
  const toggle = (pin: Pin) =>
    setPicked((pins) =>
      pins.some(({ id }) => id === pin.id) ? pins.filter(({ id }) => id !== pin.id) : [...pins, pin],
    )
  const add = async () => {
    const road = roadToBrand()
    const end = beginPageWork()
    setImporting(true)
    setImportError('')
    try {
      if (target === NEW && !created.current) {
        const newName = name.trim() || words || t('Pinterest')
        created.current = (await createCollection(newName, road, { forPhotos: true })).id
      }
      const answer = await importAll(target === NEW ? created.current : target, picked, road)
      // Where none came, the choice stays for another try. The pictures lie in the collection, too, where nobody
      // waits for them any more.
      if (isShown.current && answer.failed.length < picked.length) onImported(answer)
      else if (answer.failed.length > 0) {
        setImportError(t('{n} Bilder konnten nicht geladen werden.', { n: answer.failed.length }))
      }
    } catch (error) {
      setImportError(t(messageOf(error)))
    } finally {
      end()
      setImporting(false)
    }
  }

  const count = picked.length
  return (
    <Modal
      title={t('Bilder von Pinterest')}
      wide
      parted
      className="pin-picker"
      initialFocus="input[type=text]"
      onClose={onClose}
      actions={
        <>
          <span className="modal-note" role="status">
            <strong>{count}</strong> {t('ausgewählt')}{' '}
            {count > 0 && (
              <Button look="plain" size="compact" onClick={() => setPicked([])}>
                {t('Auswahl leeren')}
              </Button>
            )}
          </span>
          <span className="pin-picker-target">
            {t('In')}
            <Select
              label={t('Sammlung')}
              labelHidden
              value={target}
              options={[
                ...collections.map((collection) => ({ value: collection.id, label: collection.name })),
                { value: NEW, label: t('Neue Sammlung') },
              ]}
              onChange={setChosen}
            />
            {target === NEW && (
              <TextField
                label={t('Name der Sammlung')}
                labelHidden
                placeholder={t('Name')}
                maxLength={80}
                value={name}
                onChange={setName}
              />
            )}
          </span>
          <Button look="primary" busy={importing} disabled={count === 0} onClick={() => void add()}>
            {count === 0
              ? t('Bilder hinzufügen')
              : t(count === 1 ? '1 Bild hinzufügen' : '{n} Bilder hinzufügen', { n: count })}
          </Button>
        </>
      }
    >
      <form className="pin-picker-search" onSubmit={submit}>
        <Segmented
          label={t('Quelle')}
          onPanel
          options={[
            { value: 'search', label: t('Suche') },
            { value: 'board', label: t('Board-Link') },
          ]}
          value={mode}
          onChange={setMode}
        />
        <TextField
          label={t(mode === 'search' ? 'Suchbegriff' : 'Board-Link')}
          labelHidden
          placeholder={
            mode === 'search' ? t('z. B. nature textures aesthetic') : 'https://www.pinterest.com/name/board/'
          }
          value={text}
          onChange={setText}
        />
        {/* Another search may take the place of one that still loads. */}
        <Button type="submit" disabled={!words}>
          {t('Suchen')}
        </Button>
      </form>
      <PinGrid search={search} picked={picked} onToggle={toggle} />
      {search.limited && !search.needsLogin && search.pins.length > 0 && (
        <p className="pin-picker-note">
          {t('Ohne Pinterest-Anmeldung siehst du nur die ersten Treffer.')}{' '}
          <Button look="plain" size="compact" onClick={() => void openPinterest()}>
            {t('In Pinterest anmelden')}
          </Button>
        </p>
      )}
      {(importError || search.error) && (
        <p className="pin-picker-note pin-picker-problem" role="alert">
          {t(importError || search.error)}{' '}
          <Button
            look="plain"
            size="compact"
            onClick={() => {
              if (importError) void add()
              else if (search.query) search.search(search.query)
            }}
          >
            {t('Erneut versuchen')}
          </Button>
        </p>
      )}
    </Modal>
  )
}

/** The service takes so many at a time; pictures that are in the collection already are passed over. */
async function importAll(collectionId: string, pins: readonly Pin[], road: BrandRoad): Promise<PinImport> {
  let whole: PinImport | undefined
  for (let start = 0; start < pins.length; start += MAX_COLLECTION_IMPORT) {
    const part = await importPins(collectionId, pins.slice(start, start + MAX_COLLECTION_IMPORT), road)
    whole = {
      collection: part.collection,
      added: part.added + (whole?.added ?? 0),
      photos: [...(whole?.photos ?? []), ...part.photos],
      failed: [...(whole?.failed ?? []), ...part.failed],
    }
  }
  return whole!
}

const addressOf = (query: PictureQuery): string =>
  'query' in query
    ? searchUrl(query.query)
    : (normalizeBoardUrl(query.boardUrl) ?? 'https://www.pinterest.com/')

interface PinGridProps {
  search: ReturnType<typeof usePictureSearch>
  picked: readonly Pin[]
  onToggle: (pin: Pin) => void
}

function PinGrid({ search, picked, onToggle }: PinGridProps): JSX.Element {
  const { t } = useLocale()
  const grid = useRef<HTMLDivElement>(null)
  const marker = useRef<HTMLSpanElement>(null)
  const columns = usePhoneLayout() ? 2 : 5
  const { pins, query, needsLogin, loading, nextPage } = search
  /** The one that Tab leads to: more arrive with each row, and what follows them could never be reached. */
  const [visited, setVisited] = useState('')
  const stop = pins.some(({ id }) => id === visited) ? visited : pins[0]?.id

  const reached = useEffectEvent(() => search.loadMore())
  const hasMore = nextPage !== null
  // biome-ignore lint/correctness/useExhaustiveDependencies: a marker that stays in view after a page asks again
  useEffect(() => {
    if (!marker.current || !hasMore) return
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && reached(), {
      root: grid.current,
      rootMargin: '400px',
    })
    observer.observe(marker.current)
    return () => observer.disconnect()
  }, [hasMore, nextPage])

  if (needsLogin) {
    return (
      <div className="pin-picker-message">
        <strong>{t('Pinterest möchte, dass du dich anmeldest.')}</strong>
        <Button look="primary" onClick={() => void openPinterest()}>
          {t('In Pinterest anmelden')}
        </Button>
        <p>{t('Danach hier erneut suchen.')}</p>
      </div>
    )
  }
  if (!query) {
    return (
      <div className="pin-picker-message">
        <strong>{t('Such nach einem Look')}</strong>
        <p>{t('Tipp: „aesthetic“ hinter den Begriff setzen, z. B. „ocean aesthetic“.')}</p>
      </div>
    )
  }
  if (pins.length === 0 && !loading) {
    return (
      <div className="pin-picker-message">
        {!search.error && (
          <>
            <p>{t('Keine Bilder gefunden.')}</p>
            {/* A security check looks like a page without pictures. */}
            <Button look="plain" size="compact" onClick={() => void openPinterest(addressOf(query))}>
              {t('Auf Pinterest nachsehen')}
            </Button>
          </>
        )}
      </div>
    )
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys go from one of its buttons to the next
    <div ref={grid} className="pin-picker-grid" aria-busy={loading} onKeyDown={walkGrid}>
      {pins.length === 0
        ? inColumns(
            Array.from({ length: SKELETONS }, (_, index) => 180 + ((index * 53) % 140)),
            columns,
            (height) => height,
          ).map((heights, column) => (
            <div key={column} className="pin-picker-column">
              {heights.map((height, index) => (
                <Skeleton key={index} style={{ height }} />
              ))}
            </div>
          ))
        : inColumns(pins, columns, ({ width, height }) => (width && height ? height / width : 1.4)).map(
            (column, number) => (
              <div key={number} className="pin-picker-column">
                {column.map((pin) => {
                  const isPicked = picked.some(({ id }) => id === pin.id)
                  return (
                    <button
                      key={pin.id}
                      type="button"
                      className="pin-picker-pin"
                      tabIndex={pin.id === stop ? 0 : -1}
                      aria-pressed={isPicked}
                      title={pin.alt}
                      onFocus={() => setVisited(pin.id)}
                      onClick={() => onToggle(pin)}
                    >
                      <PinImage pin={pin} />
                      {isPicked && (
                        <span className="pin-picker-check">
                          <Icon icon={Check} size={14} />
                        </span>
                      )}
                    </button>
                  )
                })}
                {number === 0 && <span ref={marker} className="pin-picker-end" />}
              </div>
            ),
          )}
    </div>
  )
}

/** The arrow keys lead up and down a column, and to what stands beside it in the next. */
function walkGrid(event: KeyboardEvent): void {
  const pin = event.target as HTMLElement
  const column = pin.parentElement
  const beside = { ArrowLeft: column?.previousElementSibling, ArrowRight: column?.nextElementSibling }[
    event.key
  ]
  const near = { ArrowUp: pin.previousElementSibling, ArrowDown: pin.nextElementSibling }[event.key]
  const { top } = pin.getBoundingClientRect()
  const distance = (other: Element) => Math.abs(other.getBoundingClientRect().top - top)
  const next = near ?? [...(beside?.children ?? [])].sort((a, b) => distance(a) - distance(b))[0]
  if (!(next instanceof HTMLButtonElement)) return
  event.preventDefault()
  next.focus()
}

/** Each goes to the column that is shortest so far, so that none moves when more arrive. */
function inColumns<Item>(items: readonly Item[], count: number, heightOf: (item: Item) => number): Item[][] {
  const columns = Array.from({ length: count }, () => ({ height: 0, items: [] as Item[] }))
  for (const item of items) {
    const shortest = columns.reduce((best, column) => (column.height < best.height ? column : best))
    shortest.items.push(item)
    shortest.height += heightOf(item)
  }
  return columns.map((column) => column.items)
}
