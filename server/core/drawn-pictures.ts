import { createHash } from 'node:crypto'
import { join } from 'node:path'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { writeFileAtomically } from './atomic-file.ts'

/** What an AI drew for a slide lies among the photos of its brand, and is known by its name. */
export const SLIDE_PICTURE = 'Assistent · Slide-Bild'
export const creationPicture = (index: number): string => `Eigene Version · Bild ${index + 1}`

export const isDrawn = ({ name }: { name?: unknown }): boolean =>
  name === SLIDE_PICTURE || /^Eigene Version · Bild \d+$/.test(textForm(name))

/** Notes who drew a picture. Posts are declared as made with AI only where each of their pictures has such a receipt. */
export function keepReceipt(
  data: string,
  bytes: Buffer,
  receipt: JsonRecord & { assetId: string; assetURL: string; generator: string },
): Promise<void> {
  const sha256 = createHash('sha256').update(bytes).digest('hex')
  const text = JSON.stringify({ version: 1, ...receipt, sha256 }, null, 2)
  return writeFileAtomically(join(data, 'ai', `native-image-${receipt.assetId}.json`), text)
}
