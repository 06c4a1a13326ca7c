import { writeFileSync } from 'node:fs'
import sharp from 'sharp'

// What a Mac calls a picture of each size.
const pictures = { icp4: 16, icp5: 32, icp6: 64, ic07: 128, ic08: 256, ic09: 512 }

/** Writes the picture as a Mac's icon: its sizes one after another, each behind its name and length. */
export async function writeMacIcon(picture: string, file: string): Promise<void> {
  const parts: Buffer[] = []
  for (const [name, size] of Object.entries(pictures)) {
    const content = await sharp(picture).resize(size, size).png().toBuffer()
    parts.push(headed(name, content))
  }
  writeFileSync(file, headed('icns', Buffer.concat(parts)))
}

function headed(name: string, content: Buffer): Buffer {
  const head = Buffer.alloc(8, name)
  head.writeUInt32BE(content.length + head.length, 4)
  return Buffer.concat([head, content])
}
