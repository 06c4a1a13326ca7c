import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { sha256 } from './media-optimization.ts'

/** The receipt that an image generator left for one slide's image, checked against the image as it is now. */
export type ProvenanceRecord = {
  native: true
  generator: string
  provider: string | null
  model: string | null
  assetURL: string
  sha256: string
  receiptPath: string
}

const mediaImage = /^\/media\/([0-9a-f-]{36})\.(?:png|jpe?g|webp)$/i
const generators: readonly unknown[] = ['codex-native-imagegen', 'provider-imagegen']

/** One record for each slide, or none at all: a single image of unknown origin withdraws every claim. */
export async function resolveNativeMediaProvenance({
  draft,
  data,
  read = readFile,
}: {
  draft: { slides?: unknown }
  data: string
  read?: (path: string) => Promise<Buffer>
}): Promise<ProvenanceRecord[]> {
  const slides = Array.isArray(draft.slides) ? draft.slides : []
  try {
    return await Promise.all(slides.map((slide) => slideProvenance(recordOf(slide), data, read)))
  } catch {
    return []
  }
}

async function slideProvenance(
  { image }: JsonRecord,
  data: string,
  read: (path: string) => Promise<Buffer>,
): Promise<ProvenanceRecord> {
  const id = typeof image === 'string' ? mediaImage.exec(image)?.[1] : undefined
  if (!id) throw new Error('No image of our own.')
  const assetURL = String(image)
  const receiptPath = join(data, 'ai', `native-image-${id}.json`)
  const [bytes, text] = await Promise.all([
    read(join(data, 'media', assetURL.slice('/media/'.length))),
    read(receiptPath),
  ])
  const receipt: unknown = JSON.parse(text.toString('utf8'))
  const digest = sha256(bytes)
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
    receiptPath,
  }
}
