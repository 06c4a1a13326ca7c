export type ImageType = 'png' | 'jpeg' | 'webp'

const pngSignature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10])
const jpegStart = Buffer.from([0xff, 0xd8, 0xff])

/** What the first bytes say, whatever the name or the sender claims. */
export function imageTypeOf(bytes: Uint8Array): ImageType | null {
  const head = Buffer.from(bytes.buffer, bytes.byteOffset, Math.min(bytes.byteLength, 12))
  if (head.subarray(0, 8).equals(pngSignature)) return 'png'
  if (head.subarray(0, 3).equals(jpegStart)) return 'jpeg'
  if (head.toString('latin1', 0, 4) === 'RIFF' && head.toString('latin1', 8, 12) === 'WEBP') return 'webp'
  return null
}
