import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { findPicture, savePicture } from '../ai/provider-pictures.ts'
import { openDocumentStore } from '../core/document-store.ts'
import { createSlidePhotos } from './slide-photo.ts'

test('a picture that the disk had no room for is not paid for again, and another take is a new one', async () => {
  const data = mkdtempSync(join(tmpdir(), 'slide-photo-'))
  const folder = join(data, 'ai/provider-images')
  mkdirSync(folder, { recursive: true })
  const store = openDocumentStore({ file: ':memory:' })
  const bytes = await sharp({ create: { width: 4, height: 6, channels: 3, background: '#4a7' } })
    .png()
    .toBuffer()
  let paid = 0
  let isFull = true
  const makePhoto = createSlidePhotos({
    store,
    data,
    now: () => new Date().toISOString(),
    async generateImage({ orderId = '' }) {
      const made = { generator: 'provider-imagegen', provider: 'openai', model: null }
      const earlier = await findPicture(data, orderId)
      if (earlier) return { ...earlier, ...made }
      paid++
      return { ...(await savePicture(data, { bytes, mime: 'image/png' }, orderId)), ...made }
    },
    media: {
      async write(_name, _bytes, record) {
        if (isFull) throw Object.assign(new Error('No room'), { code: 'ENOSPC' })
        record()
      },
    },
  })
  const order = { prompt: 'Ein See', workspaceId: 'main', orderId: 'see' }
  await expect(makePhoto({ ...order, id: 'a' })).rejects.toThrow('No room')
  isFull = false
  expect(await makePhoto({ ...order, id: 'b' })).toEqual({ url: '/media/b.png', assetId: 'b' })
  expect(paid).toBe(1)
  expect(readdirSync(folder)).toEqual([])
  await makePhoto({ ...order, id: 'c' })
  expect(paid).toBe(2)
  store.close()
  rmSync(data, { recursive: true })
})
