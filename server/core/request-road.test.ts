import { request as httpRequest } from 'node:http'
import { Readable } from 'node:stream'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { type RunningService, startService } from '../../tests/support/start-service.ts'

let service: RunningService
beforeAll(async () => {
  service = await startService()
})
afterAll(() => service.stop())

/** `fetch` refuses to forge some headers; a hostile program does not. */
function send(path: string, headers: Record<string, string>, method = 'GET', body?: Buffer) {
  const { promise, resolve, reject } = Promise.withResolvers<{
    status: number
    error: string
    framed: boolean
  }>()
  const request = httpRequest(service.url + path, { method, headers, agent: false }, async (response) => {
    let text = ''
    for await (const chunk of response) text += chunk
    const error = response.headers['content-type']?.startsWith('application/json')
      ? JSON.parse(text).error
      : ''
    resolve({ status: response.statusCode ?? 0, error, framed: 'x-frame-options' in response.headers })
  })
  // Piece by piece, as a file is sent.
  const pieces = Array.from({ length: Math.ceil((body?.length ?? 0) / 65_536) }, (_, index) =>
    body?.subarray(index * 65_536, (index + 1) * 65_536),
  )
  Readable.from(pieces).pipe(request.once('error', reject))
  return promise
}

test('the service says that it is well, in the language that was asked for', async () => {
  const health = await service.request('/api/health')
  expect(health).toMatchObject({ status: 200, body: { ok: true, edition: 'v2' } })
  expect(health.headers.get('X-Frame-Options')).toBe('DENY')
  const missing = await service.request('/api/nothing', { locale: 'de' })
  expect(missing).toMatchObject({ status: 404, body: { error: 'Endpunkt nicht gefunden.' } })
  const english = await service.request('/api/nothing', { locale: 'en' })
  expect(english.headers.get('Content-Language')).toBe('en')
})

describe('who is let in', () => {
  const extension = (letters: string) => `chrome-extension://${letters}`
  const local = 'http://localhost:4317'
  const cases = [
    { name: 'a page that renamed its own server', headers: { Host: 'evil.example:4318' }, status: 403 },
    { name: 'a host without a port', headers: { Host: '127.0.0.1' }, status: 403 },
    { name: 'a foreign page', headers: { Origin: 'https://evil.example' }, status: 403 },
    { name: 'a page without an origin of its own', headers: { Origin: 'null' }, status: 403 },
    { name: 'a picture on a foreign page', headers: { 'Sec-Fetch-Site': 'cross-site' }, status: 403 },
    {
      name: 'a picture on a foreign page that hides the path',
      path: '//x/api/state',
      headers: { 'Sec-Fetch-Site': 'cross-site' },
      status: 403,
    },
    { name: 'the interface', headers: { Origin: local }, status: 200 },
    {
      name: 'the interface under its other address',
      headers: { Origin: local, 'Sec-Fetch-Site': 'cross-site' },
      status: 200,
    },
    {
      name: 'a link to the start page',
      path: '/',
      headers: { 'Sec-Fetch-Site': 'cross-site', 'Sec-Fetch-Dest': 'document' },
      status: 200,
    },
    ...[
      { page: 'a website', site: 'cross-site', kind: 'image' },
      { page: 'a website', site: 'cross-site', kind: 'object' },
      { page: 'a page on another port of this computer', site: 'same-site', kind: 'image' },
    ].map(({ page, site, kind }) => ({
      name: `${page} that looks for a captured post with an ${kind}`,
      path: '/discover-slide/7000000001/1',
      headers: { 'Sec-Fetch-Site': site, 'Sec-Fetch-Dest': kind },
      status: 403,
    })),
    {
      name: 'a research worker that no page sent, without its token',
      path: '/api/bridge/heartbeat',
      headers: { 'Sec-Fetch-Site': 'cross-site' },
      status: 401,
    },
    { name: 'an extension', headers: { Origin: extension('a'.repeat(32)) }, status: 403 },
    {
      name: 'an extension on the research bridge without its token',
      path: '/api/bridge/heartbeat',
      headers: { Origin: extension('a'.repeat(32)) },
      status: 401,
    },
    {
      name: 'something that only looks like an extension',
      path: '/api/bridge/heartbeat',
      headers: { Origin: extension('z'.repeat(32)) },
      status: 403,
    },
    { name: 'a preflight of the interface', method: 'OPTIONS', headers: { Origin: local }, status: 204 },
    { name: 'a form', method: 'POST', headers: { 'Content-Type': 'text/plain' }, status: 415 },
    { name: 'research started by a program', path: '/api/public-adapt', headers: {}, status: 403 },
  ]
  for (const { name, path = '/api/health', method, headers, status } of cases) {
    test(`${name} gets ${status}`, async () => {
      expect((await send(path, headers as Record<string, string>, method)).status).toBe(status)
    })
  }

  test('the address may carry a thousand bookmarks', async () => {
    expect((await service.request(`/api/health?saved=${'7123456789012345678,'.repeat(1000)}`)).status).toBe(
      200,
    )
  })
})

describe('bodies', () => {
  const json = { 'Content-Type': 'application/json', 'X-Radarez-Locale': 'de' }

  test('one that is too large is refused in words, not with a cut connection', async () => {
    const reply = await send('/api/drafts', json, 'POST', Buffer.alloc(25_000_000, ' '))
    expect(reply).toMatchObject({ status: 400, error: 'Datei zu groß (max. 18 MB).' })
  })

  test('whoever is refused before the whole body has come still hears why', async () => {
    for (let time = 0; time < 5; time++) {
      expect((await send('/api/nothing', json, 'POST', Buffer.alloc(25_000_000, ' '))).status).toBe(404)
    }
  })

  for (const text of ['{"title":', '[]', 'null', '"slides"']) {
    test(`${text} is no request`, async () => {
      const reply = await send('/api/drafts', json, 'POST', Buffer.from(text))
      expect(reply).toMatchObject({ status: 400, error: expect.stringContaining('Die Anfrage ist kein') })
    })
  }

  test('a report that is too long is dropped and still answered', async () => {
    const reply = await service.request('/api/client-errors', { body: { message: 'x'.repeat(30_000) } })
    expect(reply).toMatchObject({ status: 200, body: { ok: true } })
    await service.request('/api/client-errors', { body: { page: 'studio', message: 'broke here' } })
    await expect.poll(service.output).toContain('[client-error] studio broke here')
    expect(service.output()).not.toContain('xxx')
  })
})

test('the interface is never read from outside its folder', async () => {
  const reply = await service.request('/%2e%2e%2f%2e%2e%2fpackage.json')
  expect(JSON.stringify(reply.body)).not.toContain('devDependencies')
})

test('during maintenance nothing new starts', async () => {
  const headers = { Origin: service.url }
  expect(await service.request('/api/runtime/maintenance', { body: {} })).toMatchObject({ status: 403 })
  expect(await service.request('/api/runtime/maintenance', { body: {}, headers })).toMatchObject({
    status: 200,
    body: { ready: true },
  })
  expect(await service.request('/api/publications/p1/publish', { body: {} })).toMatchObject({ status: 503 })
  expect(await service.request('/api/publications/p1/publish')).toMatchObject({ status: 404 })
})
