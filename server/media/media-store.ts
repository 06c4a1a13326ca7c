import { rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { writeFileAtomically } from '../core/atomic-file.ts'
import { imageTypeOf, isCutShort } from '../core/image-type.ts'
import { copyLargeFile } from '../core/large-copy.ts'
import { readLocalMedia } from './local-media.ts'

export const MAX_MEDIA_BYTES = 12 * 1024 * 1024
const maxMirroredNames = 50_000

export interface MediaStore {
  /** The bytes of a valid image, or null when no valid copy exists. */
  read(name: string): Promise<Buffer | null>
  /** `record` stores what refers to the image: neither is ever left without the other. */
  write<Bytes extends Uint8Array>(name: string, bytes: Bytes, record?: () => void): Promise<Bytes>
  /** A cheap test that reads no bytes. */
  has(name: string): Promise<boolean>
}

interface MediaStoreOptions {
  /** Served under `/media/`. */
  mediaDir: string
  /** Holds a second copy of every image. */
  cacheDir: string
  /** Captured slides that ship with the program; never written. */
  snapshotDir?: string
  canRestoreSnapshot?: (name: string) => boolean
}

export function isSafeMediaName(name: string): boolean {
  return /^[a-z0-9][\w-]*\.(?:png|jpe?g|webp)$/i.test(name)
}

export function validateImageBytes(bytes: Uint8Array): boolean {
  return bytes.length > 0 && bytes.length <= MAX_MEDIA_BYTES && imageTypeOf(bytes) !== null
}

/** The one way to write an image that slides, logos and posts refer to, and to read it back. */
export function createMediaStore({
  mediaDir,
  cacheDir,
  snapshotDir,
  canRestoreSnapshot = () => false,
}: MediaStoreOptions): MediaStore {
  if (!mediaDir || !cacheDir) throw new AppError('mediaDir und cacheDir sind erforderlich.')
  const mirroredSizes = new Map<string, number>()
  const mirroring = new Set<string>()

  function checkName(name: string): void {
    if (!isSafeMediaName(name)) throw new AppError('Ungültiger Medienname.')
  }

  function rememberMirrored(name: string, size: number): void {
    if (mirroredSizes.size > maxMirroredNames) mirroredSizes.clear()
    mirroredSizes.set(name, size)
  }

  async function mirror(name: string, bytes: Buffer): Promise<void> {
    if (mirroredSizes.get(name) === bytes.length || mirroring.has(name)) return
    mirroring.add(name)
    try {
      const copy = join(cacheDir, name)
      if ((await fileSize(copy)) !== bytes.length) await copyLargeFile(join(mediaDir, name), copy)
      rememberMirrored(name, bytes.length)
    } catch {
      // The next read tries again.
    } finally {
      mirroring.delete(name)
    }
  }

  async function restoreSnapshot(name: string): Promise<Buffer | null> {
    const isCapturedSlide = /^\d{8,30}-\d{1,2}\.(?:png|jpe?g|webp)$/i.test(name)
    if (!snapshotDir || !isCapturedSlide || !mayRestore(name)) return null
    const bytes = await readImage(join(snapshotDir, name))
    if (!bytes) return null
    await writeFileAtomically(join(mediaDir, name), bytes, { flush: true })
    await mirror(name, bytes)
    return bytes
  }

  function mayRestore(name: string): boolean {
    try {
      return canRestoreSnapshot(name)
    } catch {
      return false
    }
  }

  return {
    async read(name) {
      checkName(name)
      const primary = await readImage(join(mediaDir, name))
      const isWhole = primary !== null && !isCutShort(primary)
      const copy = isWhole ? null : await readImage(join(cacheDir, name))
      if (!primary) return copy ?? (await restoreSnapshot(name))
      // What a failing disk left of a picture must not take the place of its whole copy.
      if (copy && !isCutShort(copy)) return copy
      void mirror(name, primary)
      return primary
    },

    async write(name, bytes, record) {
      checkName(name)
      if (!validateImageBytes(bytes)) throw new AppError('Ungültige Bilddatei.')
      await writeFileAtomically(join(mediaDir, name), bytes, { flush: true, record })
      const copy = join(cacheDir, name)
      try {
        await copyLargeFile(join(mediaDir, name), copy)
        rememberMirrored(name, bytes.length)
      } catch {
        // The next read makes one; that of an earlier picture must not answer for this.
        mirroredSizes.delete(name)
        await rm(copy, { force: true })
      }
      return bytes
    },

    async has(name) {
      checkName(name)
      const isUsable = (size: number) => size > 0 && size <= MAX_MEDIA_BYTES
      return isUsable(await fileSize(join(mediaDir, name))) || isUsable(await fileSize(join(cacheDir, name)))
    },
  }
}

/** The bytes only when they are whole and an image: half a file is as good as none. */
async function readImage(path: string): Promise<Buffer | null> {
  try {
    const size = await fileSize(path)
    if (size === 0 || size > MAX_MEDIA_BYTES) return null
    const bytes = await readLocalMedia(path)
    return bytes.length === size && validateImageBytes(bytes) ? bytes : null
  } catch {
    return null
  }
}

/** 0 for anything that isn't a readable regular file. */
async function fileSize(path: string): Promise<number> {
  try {
    const info = await stat(path)
    return info.isFile() ? info.size : 0
  } catch {
    return 0
  }
}
