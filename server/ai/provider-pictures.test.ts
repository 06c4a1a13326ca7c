import { mkdtemp, readdir, rm, utimes } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { removeUnusedPictures, savePicture } from './provider-pictures.ts'

test('pictures that nobody needs any more go, but no fresh one and no source of a sticker', async () => {
  const data = await mkdtemp(join(tmpdir(), 'pictures-'))
  onTestFinished(() => rm(data, { recursive: true }))
  await removeUnusedPictures(data, [])
  const save = () => savePicture(data, Buffer.from('picture'), 'image/png')
  const [old, source, fresh] = [await save(), await save(), await save()]
  for (const path of [old, source]) await utimes(path, 1, 1)
  await removeUnusedPictures(data, [source])
  expect(await readdir(join(data, 'ai/provider-images'))).toEqual(
    [source, fresh].map((p) => basename(p)).sort(),
  )
})
