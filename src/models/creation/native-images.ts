import { AppError } from '../core/app-error.ts'
import { isRecord, type JsonRecord } from '../core/json.ts'

/** A finished picture of a creation. */
export interface NativeImage extends JsonRecord {
  /** The place of its slide, from 0. */
  index: number
  assetURL: string
}

/** The finished pictures by the place of their slide, with gaps where one is missing. */
export function normalizeNativeImages(stored: unknown, slideCount: number): (NativeImage | undefined)[] {
  const images: (NativeImage | undefined)[] = Array.from({ length: slideCount })
  if (!Array.isArray(stored)) return images
  stored.forEach((entry: unknown, position) => {
    if (!isRecord(entry)) return
    // Earlier versions went by the position in the list.
    const index = Number.isInteger(entry.index) ? Number(entry.index) : position
    if (index < 0 || index >= slideCount || images[index]) {
      throw new AppError('Gespeicherte native Bilder enthalten doppelte oder ungültige Slide-Indizes.')
    }
    images[index] = { ...entry, index, assetURL: String(entry.assetURL ?? '') }
  })
  return images
}
