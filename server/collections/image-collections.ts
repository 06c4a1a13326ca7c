import { createHash, randomUUID } from 'node:crypto'
import {
  type CollectionItem,
  type ImageCollection,
  ITEM_ORIGINS,
  MAX_COLLECTION_IMPORT,
  MAX_COLLECTION_ITEMS,
  MAX_COLLECTIONS,
  type PinImport,
} from '../../src/models/collections/image-collection.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { type JsonRecord, recordsOf } from '../../src/models/core/json.ts'
import { oneLine, textForm } from '../../src/models/core/text.ts'
import { collectionPhotoOrder, slidePhotos } from '../../src/models/creator/create-form.ts'
import { pinAddress, pinIdFrom } from '../../src/models/pinterest/pinterest-address.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { newIdFor } from '../core/new-id.ts'
import type { PinDownload } from './pin-download.ts'

const KIND = 'image-collection'
/** More than anybody takes back. */
const KEPT_REMOVED = 20
const photoAddress = /^\/media\/[\w.-]+\.(?:png|jpe?g|webp)$/i

interface ImageCollectionsOptions {
  store: Pick<DocumentStore, 'get' | 'put' | 'cachedList'>
  media: { has(name: string): Promise<boolean>; write(name: string, bytes: Buffer): Promise<unknown> }
  now: () => string
  download: PinDownload
}

export interface ImageCollections {
  state(workspaceId: string): { collections: ImageCollection[]; limits: { items: number; import: number } }
  create(workspaceId: string, input: JsonRecord): ImageCollection
  rename(id: string, workspaceId: string, input: JsonRecord): ImageCollection
  /** Its photos stay: slideshows may show them. */
  remove(id: string, workspaceId: string): ImageCollection
  /** Adds photos that are stored already. */
  add(id: string, workspaceId: string, input: JsonRecord): ImageCollection
  /** With `takeBack`, those that were removed stand where they were. */
  removeItems(id: string, workspaceId: string, input: JsonRecord): ImageCollection
  importPins(id: string, workspaceId: string, input: JsonRecord): Promise<PinImport>
  /** Refuses a collection that isn't there or belongs to another brand. */
  owned(id: string, workspaceId: string): ImageCollection
  /** One photo per slide, those used longest ago first, and remembers their use. */
  draw(id: string, workspaceId: string, count: number): string[]
}

type NewItem = Pick<CollectionItem, 'url' | 'source' | 'sourceUrl' | 'alt'>

export function createImageCollections({
  store,
  media,
  now,
  download,
}: ImageCollectionsOptions): ImageCollections {
  const collectionsOf = (workspaceId: string) =>
    store
      .cachedList<ImageCollection>(KIND)
      .filter((collection) => !collection.deletedAt && belongsToWorkspace(collection, workspaceId))

  const save = (collection: ImageCollection, change: Partial<ImageCollection>) =>
    store.put(KIND, { ...collection, ...change, updatedAt: now() })

  function owned(id: string, workspaceId: string): ImageCollection {
    const collection = store.get<ImageCollection>(KIND, id)
    if (collection && !collection.deletedAt && belongsToWorkspace(collection, workspaceId)) return collection
    throw new AppError('Sammlung nicht gefunden.')
  }

  function append(collection: ImageCollection, wanted: readonly NewItem[]): ImageCollection {
    const known = new Set(collection.items.map(({ url }) => url))
    const addedAt = now()
    const added = wanted.flatMap((item) => {
      if (known.has(item.url)) return []
      known.add(item.url)
      return [{ id: `im-${randomUUID().slice(0, 12)}`, ...item, addedAt }]
    })
    const items = [...collection.items, ...added]
    if (items.length > MAX_COLLECTION_ITEMS) {
      throw new AppError(`Eine Sammlung fasst höchstens ${MAX_COLLECTION_ITEMS} Bilder.`)
    }
    return save(collection, { items })
  }

  async function fetchPin(pin: JsonRecord, sourceUrl: string): Promise<NewItem> {
    const addresses = [pin.imageUrl, pin.fallbackUrl].map(textForm).filter(Boolean)
    const { bytes, type } = await download(addresses)
    const name = `pin-${createHash('sha256').update(bytes).digest('hex').slice(0, 20)}.${type}`
    if (!(await media.has(name))) await media.write(name, bytes)
    return { url: `/media/${name}`, source: 'pinterest', sourceUrl, alt: altOf(pin) }
  }

  return {
    owned,

    state: (workspaceId) => ({
      collections: collectionsOf(workspaceId).sort((a, b) => (a.createdAt < b.createdAt ? -1 : 1)),
      limits: { items: MAX_COLLECTION_ITEMS, import: MAX_COLLECTION_IMPORT },
    }),

    create(workspaceId, input) {
      const name = nameOf(input)
      const id = `ic-${newIdFor(input)}`
      // Asked for once more, because the answer was lost.
      if (store.get(KIND, id)) return owned(id, workspaceId)
      // Each slideshow of own photos brings one: a limit would end that way of making them.
      const forPhotos = input.forPhotos === true ? { forPhotos: true as const } : null
      const others = collectionsOf(workspaceId).filter((collection) => !collection.forPhotos)
      if (!forPhotos && others.length >= MAX_COLLECTIONS) throw new AppError('Zu viele Sammlungen.')
      const createdAt = now()
      return store.put(KIND, {
        id,
        workspaceId,
        name,
        items: [],
        ...forPhotos,
        createdAt,
        updatedAt: createdAt,
      })
    },

    rename: (id, workspaceId, input) => save(owned(id, workspaceId), { name: nameOf(input) }),

    remove(id, workspaceId) {
      const removed = store.get<ImageCollection>(KIND, id)
      // By another window, or by a request whose answer was lost.
      if (removed?.deletedAt && belongsToWorkspace(removed, workspaceId)) return removed
      return save(owned(id, workspaceId), { deletedAt: now() })
    },

    add(id, workspaceId, input) {
      const collection = owned(id, workspaceId)
      const items = recordsOf(input.items)
        .slice(0, MAX_COLLECTION_IMPORT)
        .map((item): NewItem => {
          const origin = ITEM_ORIGINS.find((known) => known === item.source)
          const source = !origin || origin === 'pinterest' ? 'upload' : origin
          return { url: textForm(item.url), source, sourceUrl: null, alt: altOf(item) }
        })
      if (items.length === 0 || !items.every(({ url }) => photoAddress.test(url))) {
        throw new AppError('Ungültige Bilder.')
      }
      return append(collection, items)
    },

    removeItems(id, workspaceId, { itemIds, takeBack }) {
      const collection = owned(id, workspaceId)
      const { items, removed = [] } = collection
      const named = new Set(Array.isArray(itemIds) ? itemIds.map(textForm) : [])
      const others = <Item extends CollectionItem>(some: readonly Item[]) =>
        some.filter((item) => !named.has(item.id))
      if (takeBack === true) {
        const all = [...items]
        for (const { place, ...item } of removed) {
          const isBack = items.some(({ url }) => url === item.url)
          if (named.has(item.id) && !isBack) all.splice(place, 0, item)
        }
        return save(collection, { items: all, removed: others(removed) })
      }
      const gone = items.flatMap((item, place) => (named.has(item.id) ? [{ ...item, place }] : []))
      return save(collection, { items: others(items), removed: [...removed, ...gone].slice(-KEPT_REMOVED) })
    },

    async importPins(id, workspaceId, input) {
      const pins = recordsOf(input.pins).slice(0, MAX_COLLECTION_IMPORT)
      if (pins.length === 0) throw new AppError('Wähle mindestens ein Bild.')
      const known = new Map(owned(id, workspaceId).items.map(({ sourceUrl, url }) => [sourceUrl, url]))
      const photos: string[] = []
      const fetched: NewItem[] = []
      const failed: PinImport['failed'] = []
      for (const pin of pins) {
        const pinId = pinIdFrom(pin.pinUrl)
        if (!pinId) {
          failed.push({ pinUrl: textForm(pin.pinUrl).slice(0, 200), code: 'bad-pin' })
          continue
        }
        const pinUrl = pinAddress(pinId)
        try {
          if (!known.has(pinUrl)) {
            const item = await fetchPin(pin, pinUrl)
            fetched.push(item)
            known.set(pinUrl, item.url)
          }
          photos.push(known.get(pinUrl)!)
        } catch (error) {
          const code = error instanceof AppError && error.code
          failed.push({ pinUrl, code: code || 'download-failed' })
        }
      }
      // The collection may have changed while the pictures were fetched.
      const latest = owned(id, workspaceId)
      const collection = fetched.length > 0 ? append(latest, fetched) : latest
      return { collection, added: fetched.length, photos, failed }
    },

    draw(id, workspaceId, count) {
      const collection = owned(id, workspaceId)
      const { items, usage = {} } = collection
      const order = collectionPhotoOrder(items, usage)
      const drawn = slidePhotos(order, count)
      if (drawn.length === 0) return []
      const used = new Map(order.flatMap((url) => (url in usage ? [[url, usage[url]!]] : [])))
      let useSeq = collection.useSeq ?? 0
      for (const url of drawn) used.set(url, ++useSeq)
      save(collection, { usage: Object.fromEntries(used), useSeq })
      return drawn
    },
  }
}

function nameOf({ name }: JsonRecord): string {
  const text = clipText(oneLine(name), 80)
  if (!text) throw new AppError('Gib der Sammlung einen Namen.')
  return text
}

const altOf = ({ alt }: JsonRecord) => clipText(oneLine(alt), 200)
