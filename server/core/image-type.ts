export type ImageType = 'png' | 'jpeg' | 'webp'

const pngSignature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10])
const jpegStart = Buffer.from([0xff, 0xd8, 0xff])
const jpegEnd = Buffer.from([0xff, 0xd9])

/** What the first bytes say, whatever the name or the sender claims. */
export function imageTypeOf(bytes: Uint8Array): ImageType | null {
  const head = Buffer.from(bytes.buffer, bytes.byteOffset, Math.min(bytes.byteLength, 12))
  if (head.subarray(0, 8).equals(pngSignature)) return 'png'
  if (head.subarray(0, 3).equals(jpegStart)) return 'jpeg'
  if (head.toString('latin1', 0, 4) === 'RIFF' && head.toString('latin1', 8, 12) === 'WEBP') return 'webp'
  return null
}

/** A download that broke off: pages show the rest in grey, and so would a post. */
export function isCutShort(bytes: Buffer): boolean {
  switch (imageTypeOf(bytes)) {
    case 'png':
      return !bytes.includes('IEND')
    case 'webp':
      return bytes.length < bytes.readUInt32LE(4) + 8
    case 'jpeg':
      return !bytes.subarray(scanOf(bytes)).includes(jpegEnd)
    default:
      return false
  }
}

/** Where the picture itself begins: what stands before it may hold a small one of its own. */
function scanOf(bytes: Buffer): number {
  let at = 2
  while (at + 4 <= bytes.length && bytes[at] === 0xff && bytes[at + 1] !== 0xda) {
    at += bytes[at + 1] === 0xff ? 1 : 2 + bytes.readUInt16BE(at + 2)
  }
  return at
}
