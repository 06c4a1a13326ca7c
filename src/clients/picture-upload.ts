import type { JsonRecord } from '../models/core/json.ts'
import { askOnce } from './ask-once.ts'
import { readAsDataUrl } from './read-as-data-url.ts'
import type { BrandRoad } from './workspace-scope.ts'

/** A picture of the brand, as the service stored it. */
export type PictureAsset = JsonRecord & { id: string; url: string; name: string }

/** What the service takes. */
export const MOST_PICTURE_BYTES = 12_000_000
/** As long as phones have for a request: several photos at once take minutes on slow Wi-Fi. */
export const UPLOAD_TIMEOUT_MS = 600_000

/** Adds a picture from this device to the brand's own. */
export async function uploadPicture(file: File, road?: BrandRoad): Promise<PictureAsset> {
  const name = file.name.replace(/\.[a-z\d]+$/i, '').slice(0, 80) || 'Bild'
  const body = { data: await readAsDataUrl(file), name }
  return askOnce<PictureAsset>('vault', body, { ...road, timeoutMs: UPLOAD_TIMEOUT_MS })
}
