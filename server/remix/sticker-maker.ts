import { createHash, randomUUID } from 'node:crypto'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { MadeSticker, StickerItem } from '../../src/models/remix/sticker-plan.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import { loadSharp } from '../core/load-sharp.ts'
import { drawLocalShape } from './local-shape.ts'
import { stickerPrompt } from './remix-stickers.ts'

/** What a sticker is made for. */
export interface StickerContext {
  /** The creation, as it is stored now. */
  job: JsonRecord
  workspaceId?: string
  /** How the pictures of its slide look. */
  imageStyle?: JsonRecord | null
  signal?: AbortSignal
}

export type MakeSticker = (item: StickerItem, context: StickerContext) => Promise<MadeSticker>

interface Origin {
  name: string
  workspaceId: string
  generator: string
  provider: string | null
  model: string | null
}

interface StickerAsset {
  id: string
  url: string
  width: number
  height: number
}

export interface StickerMakerOptions {
  data: string
  /** The brand's image provider. */
  generateImage: (request: {
    prompt: string
    referencePath?: string
    workspaceId: string
    background: 'opaque'
    size: string
    /** Finds the drawing again that was paid for and never became a sticker. */
    orderId: string
    signal?: AbortSignal
  }) => Promise<{ path: string; generator: string; provider: string | null; model: string | null }>
  stickers: {
    fromPicture(path: string, origin: Origin, signal?: AbortSignal): Promise<StickerAsset>
    fromDrawing(path: string, origin: Origin): Promise<StickerAsset>
  }
  readMedia: (path: string) => Promise<Buffer>
  /** The template's slide that the sticker stands on. */
  originalPath(item: StickerItem, job: JsonRecord): string | null
}

/** Makes one sticker: plain shapes here and at once, everything else as new art after a crop of the original. */
export function createStickerMaker(options: StickerMakerOptions): MakeSticker {
  const { data, generateImage, stickers, readMedia, originalPath } = options
  const folder = join(data, 'ai/remix-stickers')

  async function cropOriginal(item: StickerItem, job: JsonRecord): Promise<string | undefined> {
    const original = item.sourceIndex === null ? null : originalPath(item, job)
    // Without the original, the description must do.
    const bytes = original && (await readMedia(original).catch(() => null))
    return bytes ? cropDecoration(bytes, item.crop, folder) : undefined
  }

  async function drawArt(item: StickerItem, context: StickerContext, workspaceId: string) {
    const { job, imageStyle = null, signal } = context
    const crop = await cropOriginal(item, job)
    try {
      throwIfCancelled(signal)
      const prompt = stickerPrompt(item, imageStyle)
      return await generateImage({
        prompt,
        orderId: createHash('sha256')
          .update(JSON.stringify([job.id, item.key, prompt]))
          .digest('hex'),
        referencePath: crop,
        workspaceId,
        background: 'opaque',
        size: '1024x1024',
        signal,
      })
    } finally {
      if (crop) await rm(crop, { force: true })
    }
  }

  return async (item, context) => {
    const { workspaceId = LEGACY_WORKSPACE_ID, signal } = context
    const origin = { name: clipText(item.description || item.kind, 80), workspaceId }
    if (item.local) {
      const path = await drawLocalShape(item, folder)
      const generator = 'local-shape'
      return made(
        await stickers.fromDrawing(path, { ...origin, generator, provider: null, model: null }),
        generator,
      )
    }
    const { path, generator, provider, model } = await drawArt(item, context, workspaceId)
    throwIfCancelled(signal)
    const asset = await stickers.fromPicture(path, { ...origin, generator, provider, model }, signal)
    return made(asset, generator)
  }
}

function made({ id, url, width, height }: StickerAsset, generator: string): MadeSticker {
  return { assetURL: url, assetId: id, width, height, generator }
}

function throwIfCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new AppError('Der Sticker-Auftrag wurde abgebrochen.')
}

const cropEdge = 512
/** Around the decoration, of its own size. */
const cropMargin = 0.08

/** Cuts a decoration out of its slide, with a little of what is around it. Returns the path of a new file. */
async function cropDecoration(original: Buffer, box: StickerItem['crop'], folder: string): Promise<string> {
  const sharp = await loadSharp()
  // Turned upright first, as the slide was when the decoration was found on it.
  const upright = await sharp(original).rotate().toBuffer({ resolveWithObject: true })
  const { width, height } = upright.info
  const across = cropRange(box.x, box.w, width)
  const down = cropRange(box.y, box.h, height)
  const path = join(folder, `crop-${randomUUID()}.png`)
  await mkdir(folder, { recursive: true })
  await sharp(upright.data)
    .extract({ left: across.start, width: across.size, top: down.start, height: down.size })
    .resize({ width: cropEdge, height: cropEdge, fit: 'inside' })
    .png()
    .toFile(path)
  return path
}

function cropRange(start: number, size: number, pixels: number): { start: number; size: number } {
  const margin = cropMargin * size
  const first = Math.max(0, Math.min(Math.floor((start - margin) * pixels), pixels - 8))
  const wanted = Math.max(8, Math.ceil((size + 2 * margin) * pixels))
  return { start: first, size: Math.min(wanted, pixels - first) }
}
