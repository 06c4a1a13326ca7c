/*
 * Runs createStarterMedia on real files in a temporary folder, with a Map as the media store. The
 * steps build on each other: first copy, repeat, repair, new version, refusal.
 */
import { createHash } from 'node:crypto'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createStarterMedia } from './starter-media.ts'

test('a picture is copied once per version, and only when it is what its name says', async () => {
  const root = await mkdtemp(join(tmpdir(), 'starter-media-'))
  const file = join(root, 'ui/starter/money-1.jpg')
  await mkdir(join(root, 'ui/starter/stickers'), { recursive: true })
  const stored = new Map<string, Buffer>()
  let writes = 0
  // The first root doesn't exist, so every read has to go on to the second.
  const { photo, sticker } = createStarterMedia({
    roots: [join(root, 'not-built'), root],
    media: {
      read: async (name) => stored.get(name) ?? null,
      async write(name, bytes) {
        stored.set(name, bytes)
        writes++
      },
    },
  })
  // These three bytes open a JPEG, which is enough for the type check; the text makes versions
  // differ.
  const jpeg = (text: string) => Buffer.concat([Buffer.from([0xff, 0xd8, 0xff]), Buffer.from(text)])
  await writeFile(file, jpeg('one'))
  const address = await photo('money-1.jpg')
  const digest = createHash('sha256').update(jpeg('one')).digest('hex').slice(0, 16)
  expect(address).toBe(`/media/starter-money-1-${digest}.jpg`)
  expect(await photo('money-1.jpg')).toBe(address)
  expect(writes).toBe(1)
  const name = address.slice('/media/'.length)
  // Damages the stored copy under its right name. It is written again because copy compares the
  // bytes, too.
  stored.set(name, jpeg('o'))
  await photo('money-1.jpg')
  expect(stored.get(name)).toEqual(jpeg('one'))

  await writeFile(file, jpeg('two'))
  expect(await photo('money-1.jpg')).not.toBe(address)
  // JPEG bytes under a .png name are refused with an empty address, like the missing photo.
  await writeFile(join(root, 'ui/starter/stickers/star.png'), jpeg('no png'))
  expect([await photo('gone.jpg'), await sticker('star')]).toEqual(['', ''])
  await rm(root, { recursive: true })
})
