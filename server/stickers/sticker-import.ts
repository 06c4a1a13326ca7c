import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { clipText } from '../../src/models/core/clip-text.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { keepReceipt } from '../core/drawn-pictures.ts'
import type { StickerPng } from './sticker-png.ts'

export interface StickerSource extends StickerPng {
  name: string
  workspaceId: string
  generator: string
  provider: string | null
  model: string | null
}

/** A picture of the brand's media that is a sticker. */
export interface StickerAsset {
  id: string
  url: string
  name: string
  kind: 'sticker'
  generator: string
  provider: string | null
  model: string | null
  width: number
  height: number
  workspaceId: string
  createdAt: string
}

/** `alongside` writes what must be stored with the sticker or not at all. */
export type ImportStickerAsset = (
  sticker: StickerSource,
  alongside?: (asset: StickerAsset) => void,
) => Promise<StickerAsset>

interface StickerImportOptions {
  data: string
  store: Pick<DocumentStore, 'put' | 'transaction'>
  media: { write(name: string, bytes: Buffer, record: () => void): Promise<unknown> }
  now: () => string
}

/** Takes a checked sticker into the brand's media, with a receipt that says where it came from. */
export function createStickerImport({ data, store, media, now }: StickerImportOptions): ImportStickerAsset {
  return async (sticker, alongside) => {
    const { path, name, workspaceId, generator, provider, model, width, height } = sticker
    const bytes = await readFile(path)
    const id = randomUUID()
    const url = `/media/${id}.png`
    const createdAt = now()
    await keepReceipt(data, bytes, {
      createdAt,
      assetId: id,
      assetURL: url,
      generator,
      provider,
      model,
      purpose: 'sticker',
      sourcePath: path,
      workspaceId,
      alpha: {
        transparentRatio: sticker.transparentRatio,
        opaqueRatio: sticker.opaqueRatio,
        borderTransparentRatio: sticker.borderTransparentRatio,
      },
    })
    const asset: StickerAsset = {
      id,
      url,
      name: clipText(name, 150) || 'Sticker',
      kind: 'sticker',
      generator,
      provider,
      model,
      width,
      height,
      workspaceId,
      createdAt,
    }
    await media.write(`${id}.png`, bytes, () =>
      store.transaction(() => {
        store.put('asset', asset)
        alongside?.(asset)
      }),
    )
    return asset
  }
}
