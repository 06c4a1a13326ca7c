import { mkdtemp, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { createServer, request as httpRequest, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { brotliDecompressSync, gunzipSync, gzipSync } from 'node:zlib'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createStaticFiles } from './static-files.ts'

const style = `body{${'color:#123456;'.repeat(200)}}`
let folder: string
let server: Server
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'radarez-static-'))
  await writeFile(join(folder, 'small.css'), 'a'.repeat(1024))
  await writeFile(join(folder, 'large.css'), style)
  await writeFile(join(folder, 'built.css'), style)
  await writeFile(join(folder, 'built.css.br'), 'made at build time')
  await writeFile(join(folder, 'stale.css'), style)
  await writeFile(join(folder, 'stale.css.gz'), gzipSync('old'))
  await utimes(join(folder, 'stale.css.gz'), 1, 1)
  const files = createStaticFiles()
  server = createServer(async (request, response) => {
    const file = join(folder, String(request.url))
    await files.serve(request, response, file, String(request.url), await stat(file))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
})
afterAll(async () => {
  server.close()
  await rm(folder, { recursive: true })
})

/** `fetch` unpacks by itself; here the bytes count. */
function load(path: string, headers: Record<string, string> = {}) {
  const { promise, resolve, reject } = Promise.withResolvers<{
    status: number | undefined
    headers: Record<string, unknown>
    bytes: Buffer
  }>()
  const { port } = server.address() as AddressInfo
  httpRequest({ port, path, headers, agent: false }, async (response) => {
    const bytes = Buffer.concat(await response.toArray())
    resolve({ status: response.statusCode, headers: response.headers, bytes })
  })
    .once('error', reject)
    .end()
  return promise
}

test('a file is packed the way its reader likes best, and only where that pays', async () => {
  const plain = await load('/small.css', { 'Accept-Encoding': 'br' })
  expect(plain.headers['content-encoding']).toBeUndefined()
  const brotli = await load('/large.css', { 'Accept-Encoding': 'gzip, br' })
  expect(brotliDecompressSync(brotli.bytes).toString()).toBe(style)
  const gzip = await load('/large.css', { 'Accept-Encoding': 'br;q=0, gzip' })
  expect(gunzipSync(gzip.bytes).toString()).toBe(style)
  expect((await load('/large.css')).bytes.toString()).toBe(style)
})

test('what the build has packed is sent as it is, unless its source is newer', async () => {
  expect((await load('/built.css', { 'Accept-Encoding': 'br' })).bytes.toString()).toBe('made at build time')
  const renewed = await load('/stale.css', { 'Accept-Encoding': 'gzip' })
  expect(gunzipSync(renewed.bytes).toString()).toBe(style)
})

test('a reader that has the file already gets no second copy', async () => {
  const { headers } = await load('/large.css', { 'Accept-Encoding': 'br' })
  const strong = String(headers.etag).replace('W/', '')
  expect(await load('/large.css', { 'Accept-Encoding': 'br', 'If-None-Match': strong })).toMatchObject({
    status: 304,
    bytes: Buffer.alloc(0),
  })
  const since = { 'If-Modified-Since': String(headers['last-modified']) }
  expect((await load('/large.css', since)).status).toBe(304)
  expect((await load('/large.css', { ...since, 'If-None-Match': '"other"' })).status).toBe(200)
})
