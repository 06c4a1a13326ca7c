import { beginPageWork } from '../../clients/page-work.ts'
import { uploadPicture } from '../../clients/picture-upload.ts'
import { type BrandRoad, roadToBrand } from '../../clients/workspace-scope.ts'
import type { TextValues } from '../../locales/translate.ts'
import { AppError, messageOf } from '../../models/core/app-error.ts'
import { addToCollection, createCollection } from './collections-client.ts'

export const PHOTO_TYPES = 'image/png,image/jpeg,image/webp'
export const isPhotoType = ({ type }: File): boolean => PHOTO_TYPES.split(',').includes(type)
/** Names the work on a collection that has no id yet. */
export const NEW_COLLECTION = 'new-collection'
/** Photos of one upload. */
export const UPLOAD_LIMIT = 40
/** Sent as text, a photo grows by a third, and the service takes 18 MB. */
const MOST_SENT_BYTES = 13_400_000

export interface PhotoUpload {
  urls: string[]
  failed: { name: string; message: string }[]
}

interface UploadRules {
  limit?: number
  maxBytes?: number
  /** German, when no file can be taken. */
  refusal?: string
  /** Of the brand that they are for. */
  road?: BrandRoad
}

/** Stores photos one after another. A bad one doesn't keep the others out. */
export async function uploadPhotos(
  files: Iterable<File>,
  {
    limit = UPLOAD_LIMIT,
    maxBytes = Number.POSITIVE_INFINITY,
    refusal = 'Nur PNG, JPEG und WebP sind erlaubt.',
    road = roadToBrand(),
  }: UploadRules = {},
): Promise<PhotoUpload> {
  const isPhoto = (file: File) => isPhotoType(file) && file.size <= maxBytes
  const [photos, others] = [[...files].filter(isPhoto), [...files].filter((file) => !isPhoto(file))]
  if (photos.length === 0) throw new AppError(refusal)
  const tooMany = 'Es sind zu viele auf einmal. Wähle sie noch einmal aus.'
  const failed = [
    ...others.map(({ name }) => ({ name, message: refusal })),
    ...photos.slice(limit).map(({ name }) => ({ name, message: tooMany })),
  ]
  const stored = new Map<File, string>()
  /** Those that found no connection, as on a phone that is carried about. */
  const send = async (some: Iterable<File>, isLast: boolean) => {
    const unsent: File[] = []
    for (const photo of some) {
      const isTooLarge = photo.size > MOST_SENT_BYTES
      try {
        if (isTooLarge) throw new AppError('Wähle PNG-, JPEG- oder WebP-Fotos bis 12 MB.')
        stored.set(photo, (await uploadPicture(photo, road)).url)
      } catch (error) {
        const isRefused = isTooLarge || (error instanceof AppError && error.status !== undefined)
        if (isRefused || isLast) failed.push({ name: photo.name, message: messageOf(error) })
        else unsent.push(photo)
      }
    }
    return unsent
  }
  await send(await send(photos.slice(0, limit), false), true)
  return { urls: photos.flatMap((photo) => stored.get(photo) ?? []), failed }
}

/** Stores photos and adds them to a collection, which is made for them where there is none yet. */
export async function collectPhotos(
  files: Iterable<File>,
  target: { id: string } | { newName: string },
  road = roadToBrand(),
): Promise<PhotoUpload & { collectionId: string }> {
  const end = beginPageWork('id' in target ? target.id : undefined)
  try {
    const upload = await uploadPhotos(files, { road })
    if (upload.urls.length === 0) return { ...upload, collectionId: '' }
    const { id } = 'id' in target ? target : await createCollection(target.newName, road, { forPhotos: true })
    await addToCollection(
      id,
      upload.urls.map((url) => ({ url, source: 'upload' })),
      road,
    )
    return { ...upload, collectionId: id }
  } finally {
    end()
  }
}

type Translate = (german: string, values?: TextValues) => string

/** Which photos are missing, and why; empty when none is. */
export function uploadProblem({ failed }: PhotoUpload, t: Translate): string {
  const [first, ...others] = failed
  if (!first) return ''
  const reason = [...new Set(failed.map(({ message }) => t(message)))].join(' ')
  return others.length === 0
    ? t('„{name}“ fehlt: {reason}', { name: first.name, reason })
    : t('{count} Fotos fehlen: {reason}', { count: failed.length, reason })
}
