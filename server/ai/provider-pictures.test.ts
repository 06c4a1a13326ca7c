import { mkdtemp, readdir, readFile, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { findPicture, removeUnusedPictures, savePicture } from './provider-pictures.ts'

test('pictures that nobody needs any more go, but no fresh one and no source of a sticker', async () => {
  const data = await mkdtemp(join(tmpdir(), 'pictures-'))
  onTestFinished(() => rm(data, { recursive: true }))
  await removeUnusedPictures(data, [])
  const picture = { bytes: Buffer.from('picture'), mime: 'image/png' } as const
  const save = async (orderId?: string) => (await savePicture(data, picture, orderId)).path
  const [old, source, fresh] = [await save(), await save(), await save()]
  for (const path of [old, source]) await utimes(path, 1, 1)
  // Made for a creation that goes on tomorrow.
  const ordered = await save('job')
  const yesterday = Date.now() / 1000 - 24 * 60 * 60
  await utimes(ordered, yesterday, yesterday)
  await removeUnusedPictures(data, [source])
  expect(await readdir(join(data, 'ai/provider-images'))).toEqual(
    [source, fresh, ordered].map((p) => basename(p)).sort(),
  )
  expect(await findPicture(data, 'job')).toEqual({ path: ordered, mime: 'image/png', size: 7 })
})

test('a picture that came while the disk took nothing is there when its order comes again', async () => {
  const data = await mkdtemp(join(tmpdir(), 'pictures-'))
  onTestFinished(() => rm(data, { recursive: true }))
  await writeFile(join(data, 'ai'), 'No folder can be made here.')
  const picture = { bytes: Buffer.from('paid for'), mime: 'image/png' } as const
  await expect(savePicture(data, picture, 'job')).rejects.toThrow()
  await rm(join(data, 'ai'))
  const found = await findPicture(data, 'job')
  expect(await readFile(found?.path ?? '', 'utf8')).toBe('paid for')
})
