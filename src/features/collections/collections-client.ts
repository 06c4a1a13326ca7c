/*
 * Sends the requests that read and change photo collections, cut out photos and look for pins.
 * Calls on one collection go through `change`, which builds the path, and then through `ask`,
 * which sets a time limit unless the caller brings one. A `BrandRoad` that is handed in travels
 * along as part of the request options. Picture search and the Pinterest window go through the
 * desktop bridge instead; search turns to the service when the bridge has no `pinterestSearch`.
 */
import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { madeOnce } from '../../clients/made-once.ts'
import type { PictureAsset } from '../../clients/picture-upload.ts'
import { activeWorkspaceId, type BrandRoad } from '../../clients/workspace-scope.ts'
import { showToast } from '../../kit/toast-stack.ts'
import { t } from '../../locales/translate.ts'
import type { CollectionItem, ImageCollection, PinImport } from '../../models/collections/image-collection.ts'
import { AppError } from '../../models/core/app-error.ts'
import { clamp } from '../../models/core/numbers.ts'
import { isPinterestUrl } from '../../models/pinterest/pinterest-address.ts'
import type { PictureSearch, Pin } from '../../models/pinterest/pinterest-dom.ts'

const TIMEOUT_MS = 20_000
/** Sixty pictures, and the service waits up to 40 seconds for each. */
const IMPORT_TIMEOUT_MS = 2_500_000

interface Way extends Partial<BrandRoad> {
  timeoutMs?: number
}

/**
 * `way` is spread after the default, so a `timeoutMs` in it replaces the 20 seconds.
 */
const ask = <Answer>(path: string, body?: object, way: Way = {}) =>
  apiRequest<Answer>(path, body, { timeoutMs: TIMEOUT_MS, ...way })
/**
 * The id is encoded to stay one segment of the path: `a/b` with `rename` becomes
 * `collections/a%2Fb/rename`.
 */
const change = <Answer = ImageCollection>(id: string, action: string, body: object = {}, way?: Way) =>
  ask<Answer>(`collections/${encodeURIComponent(id)}/${action}`, body, way)

export const readCollections = () => ask<{ collections?: ImageCollection[] }>('collections')
/**
 * The body carries the `requestId` that `madeOnce` hands in, so the request has to be built inside
 * this callback.
 */
export const createCollection = (name: string, road?: BrandRoad, more?: Pick<ImageCollection, 'forPhotos'>) =>
  madeOnce(
    { collection: name },
    (requestId) => ask<ImageCollection>('collections', { name, requestId, ...more }, road),
    road?.workspaceId,
  )
export const renameCollection = (id: string, name: string) => change(id, 'rename', { name })
export const deleteCollection = (id: string) => change<{ deleted: true }>(id, 'delete')
/** Adds photos that are stored already. */
export const addToCollection = (
  id: string,
  items: Pick<CollectionItem, 'url' | 'source'>[],
  road?: BrandRoad,
) => change(id, 'add', { items }, road)
export const removeFromCollection = (id: string, itemIds: string[]) => change(id, 'remove', { itemIds })
/** They stand where they were. */
export const takeBackRemoval = (id: string, itemIds: string[], road: BrandRoad) =>
  change(id, 'remove', { itemIds, takeBack: true }, road)

export function importPins(id: string, pins: readonly Pin[], road?: BrandRoad): Promise<PinImport> {
  const wanted = pins.map(({ pinUrl, imageUrl, fallbackUrl, alt }) => ({
    pinUrl,
    imageUrl,
    fallbackUrl,
    alt,
  }))
  // `timeoutMs` stands after `road` so that the long limit holds. Sixty pictures at 40 seconds
  // each are 2,400 seconds, which leaves 100 seconds to spare.
  return change<PinImport>(id, 'import', { pins: wanted }, { ...road, timeoutMs: IMPORT_TIMEOUT_MS })
}

/** The subject of a photo, without what is around it. */
export async function cutOut(mediaUrl: string, road?: BrandRoad): Promise<PictureAsset> {
  const body = { mediaUrl, name: t('Freigestellt') }
  // The first cut-out of a session takes its time.
  const { asset } = await ask<{ asset: PictureAsset }>('stickers/cutout', body, {
    ...road,
    timeoutMs: 60_000,
  })
  return asset
}

interface PictureRequest {
  query?: string
  boardUrl?: string
  page?: number
}

/** One page of pins. The desktop program searches; the service only where it stands in for the platform. */
export async function searchPictures({ query, boardUrl, page = 0 }: PictureRequest): Promise<PictureSearch> {
  // A field that wasn't given is left out instead of being sent as undefined. Text is trimmed
  // before it is cut, so blanks at the front don't use up the length. Pages stay within 0 to 7:
  // asking for page 9 gets page 7.
  const request = {
    ...(query === undefined ? {} : { query: query.trim().slice(0, 120) }),
    ...(boardUrl === undefined ? {} : { boardUrl: boardUrl.trim().slice(0, 300) }),
    page: clamp(page, 0, 7),
  }
  const bridge = desktopBridge()
  if (bridge?.pinterestSearch) {
    return bridge.pinterestSearch({ ...request, workspaceId: activeWorkspaceId() })
  }
  const words = new URLSearchParams({
    q: request.query ?? request.boardUrl ?? '',
    page: String(request.page),
  })
  try {
    return await ask<PictureSearch>(`collections/pinterest-stub?${words}`)
  } catch (error) {
    // A 404 alone becomes the hint at the Mac app, with the first error kept as its cause. Other
    // failures go on to the caller as they are.
    if (!(error instanceof AppError) || error.status !== 404) throw error
    throw new AppError('Pinterest-Suche gibt es in der Mac-App.', { code: 'desktop-only', cause: error })
  }
}

export async function openPinterest(address = 'https://www.pinterest.com/login/'): Promise<void> {
  const bridge = desktopBridge()
  const opening = bridge?.openBrowser?.(address, {
    workspaceId: activeWorkspaceId(),
  })
  // Without a bridge this is undefined, and a window that failed to open gives null. Both end
  // quietly at the next check.
  const shown = await opening?.catch(() => null)
  // Its person may have closed it again while it loaded.
  if (!shown?.browserVisible || isPinterestUrl(shown.url)) return
  // A search works in that window, and keeps its page.
  await bridge?.closeBrowser?.().catch(() => {})
  showToast({
    tone: 'warn',
    message: 'Gerade läuft eine Veröffentlichung oder Suche. Versuche es gleich noch einmal.',
  })
}
