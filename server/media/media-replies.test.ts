/*
 * Sends real HTTP requests to a small server that answers each one through `sendPublicationFile`.
 * Every test starts with a fresh 1080 by 1350 PNG and a thumbnail folder of its own. The server
 * reads the file's state anew per request, so a test can overwrite the picture and see the effect
 * at once.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createMediaReplies } from './media-replies.ts'
import { createThumbnailer } from './thumbnails.ts'

let folder: string
let file: string
let server: Server

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'radarez-replies-'))
  file = join(folder, '1.png')
  await sharp({ create: { width: 1080, height: 1350, channels: 3, background: '#246' } })
    .png()
    .toFile(file)
  const thumbnailer = createThumbnailer({ cacheDir: join(folder, 'thumbs') })
  // A value this short is easy to recognise in the answer and shows that the given headers are
  // passed on.
  const replies = createMediaReplies({ thumbnailer, securityHeaders: { 'Content-Security-Policy': 'x' } })
  server = createServer(async (request, response) => {
    const url = new URL(request.url ?? '', 'http://localhost')
    const info = await stat(file)
    await replies.sendPublicationFile(request, response, url, { file, info, type: 'image/png', etag: '"v1"' })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
})

afterEach(async () => {
  server.closeAllConnections()
  server.close()
  await rm(folder, { recursive: true, force: true })
})

function get(query = '', init: RequestInit = {}): Promise<Response> {
  const { port } = server.address() as AddressInfo
  return fetch(`http://127.0.0.1:${port}/1.png${query}`, init)
}

test('the asked width is sent as WebP and stays valid without being made again', async () => {
  const small = await get('?w=360')
  expect(small.headers.get('content-type')).toBe('image/webp')
  expect(small.headers.get('content-security-policy')).toBe('x')
  expect((await sharp(await small.arrayBuffer()).metadata()).width).toBe(360)

  // With the stored thumbnail gone, the 304 must come from comparing the ETag alone.
  await rm(join(folder, 'thumbs'), { recursive: true })
  const again = await get('?w=360', { headers: { 'If-None-Match': small.headers.get('etag') ?? '' } })
  expect(again.status).toBe(304)
})

test('any other width, or a picture that can not be read, gives the full file', async () => {
  // 500 is not among the offered widths, so the request counts as one for the full picture.
  expect(Buffer.from(await (await get('?w=500')).arrayBuffer())).toEqual(await readFile(file))
  // No thumbnail can be made of this text. The reply must then fall back to the file as it is,
  // instead of failing.
  await writeFile(file, 'no picture')
  expect(await (await get('?w=720')).text()).toBe('no picture')
})

test('a head request learns the size only', async () => {
  const head = await get('', { method: 'HEAD' })
  expect(head.headers.get('content-length')).toBe(String((await stat(file)).size))
  expect(await head.text()).toBe('')
  // The weak form `W/"v1"` has to match the strong `"v1"` that the server sends.
  expect((await get('', { headers: { 'If-None-Match': 'W/"v1"' } })).status).toBe(304)
})
