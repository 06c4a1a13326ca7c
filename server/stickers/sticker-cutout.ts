import { rm } from 'node:fs/promises'
import { AppError } from '../../src/models/core/app-error.ts'
import { loadSharp } from '../core/load-sharp.ts'
import type { CutoutSticker } from './cutout-program.ts'
import type { ImportStickerAsset, StickerAsset } from './sticker-import.ts'
import { validateCutoutPNG } from './sticker-png.ts'

const maxSide = 1600
/** Of the longer side. */
const marginRatio = 0.035
const maxRunning = 2

const clear = { r: 0, g: 0, b: 0, alpha: 0 }

/** Takes the transparent surroundings of a cut-out away, but for a small margin. Returns the new file. */
export async function trimStickerPNG(path: string, trimmedPath: string): Promise<string> {
  const sharp = await loadSharp()
  const trimmed = await sharp(path)
    .ensureAlpha()
    .trim({ background: clear, threshold: 8 })
    .png()
    .toBuffer({ resolveWithObject: true })
  const longer = Math.max(trimmed.info.width, trimmed.info.height)
  const margin = Math.max(2, Math.round(longer * marginRatio))
  const padded = await sharp(trimmed.data)
    .extend({ top: margin, bottom: margin, left: margin, right: margin, background: clear })
    .png()
    .toBuffer()
  await sharp(padded)
    .resize({ width: maxSide, height: maxSide, fit: 'inside', withoutEnlargement: true })
    .png({ compressionLevel: 8 })
    .toFile(trimmedPath)
  return trimmedPath
}

export type CutOutPhoto = (
  photo: string,
  options: { name: string; workspaceId: string },
) => Promise<Pick<StickerAsset, 'id' | 'url' | 'name' | 'width' | 'height' | 'generator'>>

interface StickerCutoutOptions {
  cutout: CutoutSticker
  importAsset: ImportStickerAsset
}

/** Makes a sticker of the brand from the subject of a photo. */
export function createStickerCutout({ cutout, importAsset }: StickerCutoutOptions): CutOutPhoto {
  let running = 0
  return async (photo, { name, workspaceId }) => {
    if (running >= maxRunning) {
      throw new AppError('Es werden gerade schon Bilder freigestellt. Bitte gleich noch einmal.')
    }
    running++
    const files: string[] = []
    try {
      const { path } = await cutout(photo)
      const trimmed = path.replace(/\.png$/, '-sticker.png')
      files.push(path, trimmed)
      const sticker = await validateCutoutPNG(await trimStickerPNG(path, trimmed))
      const generator = 'vision-cutout'
      const asset = await importAsset({
        ...sticker,
        name,
        workspaceId,
        generator,
        provider: null,
        model: null,
      })
      return {
        id: asset.id,
        url: asset.url,
        name: asset.name,
        width: asset.width,
        height: asset.height,
        generator,
      }
    } finally {
      running--
      for (const file of files) await rm(file, { force: true }).catch(() => {})
    }
  }
}
