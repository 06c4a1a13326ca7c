import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import type { CutoutSticker } from './cutout-program.ts'
import { trimStickerPNG } from './sticker-cutout.ts'
import type { ImportStickerAsset, StickerAsset, StickerSource } from './sticker-import.ts'
import { validateCutoutPNG, validateStickerPNG } from './sticker-png.ts'

type Origin = Pick<StickerSource, 'name' | 'workspaceId' | 'generator' | 'provider' | 'model'>

/**
 * Makes stickers of a brand from pictures that others drew, and takes the files away. A picture that could not be cut
 * out stays: another try needs no new one.
 */
export interface PictureStickers {
  /** For a picture with one object on it, which is cut out unless it is already. */
  fromPicture(path: string, origin: Origin, signal?: AbortSignal): Promise<StickerAsset>
  /** For one that is transparent where it should be. */
  fromDrawing(path: string, origin: Origin): Promise<StickerAsset>
}

interface PictureStickersOptions {
  cutout: CutoutSticker
  importAsset: ImportStickerAsset
}

export function createPictureStickers({ cutout, importAsset }: PictureStickersOptions): PictureStickers {
  return {
    async fromPicture(path, origin, signal) {
      const files: string[] = []
      try {
        const isCutOut = await validateStickerPNG(path).then(
          () => true,
          () => false,
        )
        const object = isCutOut ? path : (await cutout(path, { signal })).path
        const trimmed = `${object.replace(/\.(png|jpe?g|webp)$/i, '')}-remix-${randomUUID().slice(0, 8)}.png`
        files.push(trimmed)
        if (object !== path) files.push(object)
        const sticker = await validateCutoutPNG(await trimStickerPNG(object, trimmed))
        const asset = await importAsset({ ...sticker, ...origin })
        files.push(path)
        return asset
      } finally {
        await Promise.all(files.map((file) => rm(file, { force: true })))
      }
    },

    async fromDrawing(path, origin) {
      try {
        return await importAsset({ ...(await validateCutoutPNG(path)), ...origin })
      } finally {
        await rm(path, { force: true })
      }
    },
  }
}
