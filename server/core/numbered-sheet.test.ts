import { crc32 } from 'node:zlib'
import { expect, test } from 'vitest'
import { drawNumberedSheet } from './numbered-sheet.ts'

function chunk(type: string, data: readonly number[] = []): Buffer {
  const body = Buffer.from([...Buffer.from(type), ...data])
  const ends = Buffer.alloc(8)
  ends.writeUInt32BE(data.length)
  ends.writeUInt32BE(crc32(body), 4)
  return Buffer.concat([ends.subarray(0, 4), body, ends.subarray(4)])
}

test('a small file that would unpack to gigabytes stays out of a contact sheet', async () => {
  const header = [0, 0, 0x2f, 0xff, 0, 0, 0x2f, 0xff, 8, 6, 0, 0, 0]
  const signature = Buffer.from('89504e470d0a1a0a', 'hex')
  const bomb = Buffer.concat([signature, chunk('IHDR', header), chunk('IDAT'), chunk('IEND')])
  const sheet = drawNumberedSheet({
    paths: ['bomb.png'],
    read: async () => bomb,
    look: {
      tile: { width: 90, height: 120 },
      gap: 2,
      quality: { tile: 80, sheet: 80 },
      badge: { inset: 2, widths: [9, 12], height: 9, radius: 2, fontSize: 7 },
    },
  })
  await expect(sheet).rejects.toThrow(/pixel limit/)
})
