import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { isDrawn } from '../core/drawn-pictures.ts'
import { sha256 } from './media-optimization.ts'

/** The receipt that an image generator left for one slide's image, checked against the image as it is now. */
export type ProvenanceRecord = {
  native: true
  generator: string
  provider: string | null
  model: string | null
  assetURL: string
  sha256: string
  receiptPath: string | null
}

interface Sources {
  data: string
  store?: Pick<DocumentStore, 'get'>
  read?: (path: string) => Promise<Buffer>
}

const mediaImage = /^\/media\/([0-9a-f-]{36})\.(?:png|jpe?g|webp)$/i
const generators: readonly unknown[] = ['codex-native-imagegen', 'provider-imagegen']

/** One record for each slide, or none at all: a single image of unknown origin withdraws every claim. */
export async function resolveNativeMediaProvenance({
  draft,
  ...sources
}: Sources & { draft: { slides?: unknown } }): Promise<ProvenanceRecord[]> {
  const slides = Array.isArray(draft.slides) ? draft.slides : []
  try {
    return await Promise.all(slides.map((slide) => slideProvenance(recordOf(slide), sources)))
  } catch {
    return []
  }
}

async function slideProvenance(
  { image }: JsonRecord,
  { data, store, read = readFile }: Sources,
): Promise<ProvenanceRecord> {
  const id = typeof image === 'string' ? mediaImage.exec(image)?.[1] : undefined
  if (!id) throw new Error('No image of our own.')
  const assetURL = String(image)
  const receiptPath = join(data, 'ai', `native-image-${id}.json`)
  const [bytes, text] = await Promise.all([
    read(join(data, 'media', assetURL.slice('/media/'.length))),
    read(receiptPath).catch((error) => {
      // What was drawn in the editor had none for a long time, and is known by its name.
      if (!isDrawn(store?.get('asset', id) ?? {})) throw error
      return null
    }),
  ])
  const digest = sha256(bytes)
  const receipt: unknown = text
    ? JSON.parse(text.toString('utf8'))
    : { generator: 'provider-imagegen', assetURL, sha256: digest }
  const isOwn =
    isRecord(receipt) &&
    generators.includes(receipt.generator) &&
    receipt.assetURL === assetURL &&
    receipt.sha256 === digest
  if (!isOwn) throw new Error('Not the image of this receipt.')
  const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null)
  return {
    native: true,
    generator: String(receipt.generator),
    provider: textOrNull(receipt.provider),
    model: textOrNull(receipt.model),
    assetURL,
    sha256: digest,
    receiptPath: text && receiptPath,
  }
}
