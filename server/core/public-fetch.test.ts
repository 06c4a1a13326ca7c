import { createServer, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { brotliCompressSync, gzipSync } from 'node:zlib'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { requestPinned } from './pinned-request.ts'
import { createPublicFetch, type FetchLimits, websiteAddress } from './public-fetch.ts'

const limits: FetchLimits = { accept: '*/*', contentType: /^text\/html/i, maxBytes: 1000, timeoutMs: 500 }

let server: Server
let answer: (path: string, response: ServerResponse) => void
let addresses: string[]
let asked: string[]

beforeEach(async () => {
  addresses = ['93.184.216.34']
  asked = []
  server = createServer((request, response) => answer(request.url ?? '', response))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
})
afterEach(() => {
  server.closeAllConnections()
  server.close()
})

// The real road, but every website answers on loopback without TLS.
const fetchPublic = createPublicFetch({
  resolve: async () => addresses.map((address) => ({ address, family: 4 })),
  request: (url, [target], options) => {
    asked.push(`${target?.address} ${url.href}`)
    const { port } = server.address() as AddressInfo
    const local = new URL(`http://${url.hostname}:${port}${url.pathname}`)
    return requestPinned(local, [{ address: '127.0.0.1', family: 4 }], options)
  },
})
const page = (text: string) => (_path: string, response: ServerResponse) =>
  response.writeHead(200, { 'Content-Type': 'text/html' }).end(text)

for (const [address, isPublic] of [
  ['https://tea.com:443/a?b#c', true],
  ['http://tea.com', false],
  ['https://mia@tea.com', false],
  ['https://tea.com:8443', false],
  ['https://93.184.216.34', false],
  ['https://2130706433', false],
  ['https://[::1]', false],
  ['https://localhost', false],
  ['https://printer.local.', false],
  ['https://tea', false],
] as const) {
  test(`${address} is ${isPublic ? 'read' : 'refused'}`, () => {
    if (isPublic) expect(websiteAddress(address).href).toBe('https://tea.com/a?b')
    else expect(() => websiteAddress(address)).toThrow('Nur öffentliche HTTPS-Websites')
  })
}

test('a page is read from the address that was checked, through three redirects and no more', async () => {
  answer = (path, response) => {
    const step = Number(path.slice(1))
    if (step === 0) page('Tee')(path, response)
    else response.writeHead(302, { Location: `https://www.tea.com/${step - 1}` }).end()
  }
  expect(await fetchPublic('https://tea.com/3', limits)).toMatchObject({
    url: 'https://www.tea.com/0',
    bytes: Buffer.from('Tee'),
  })
  expect(asked[0]).toBe('93.184.216.34 https://tea.com/3')
  await expect(fetchPublic('https://tea.com/4', limits)).rejects.toMatchObject({ code: 'redirects' })
})

const packed = (encoding: string, body: Buffer) => (_path: string, response: ServerResponse) =>
  response.writeHead(200, { 'Content-Type': 'text/html', 'Content-Encoding': encoding }).end(body)

test.each([
  ['gzip', gzipSync],
  ['br', brotliCompressSync],
] as const)('a site that sends %s to everybody is read all the same', async (encoding, pack) => {
  answer = packed(encoding, pack('Tee'))
  expect((await fetchPublic('https://tea.com', limits)).bytes.toString()).toBe('Tee')
})

for (const hidden of ['10.0.0.5', '127.0.0.1', '172.31.255.255', '100.64.0.1', '192.0.2.10', '239.1.1.1']) {
  test(`a name that also leads to ${hidden} is never asked`, async () => {
    addresses = ['93.184.216.34', hidden]
    await expect(fetchPublic('https://tea.com', limits)).rejects.toMatchObject({ code: 'not-public' })
    expect(asked).toEqual([])
  })
}

test('redirects into the home network are not followed', async () => {
  answer = (_path, response) => response.writeHead(302, { Location: 'https://192.168.0.1/' }).end()
  await expect(fetchPublic('https://tea.com', limits)).rejects.toThrow('Nur öffentliche HTTPS-Websites')
  expect(asked).toHaveLength(1)
})

const refused: [string, string, typeof answer][] = [
  ['a missing page', 'unreachable', (_path, response) => response.writeHead(404).end()],
  [
    'a picture',
    'wrong-type',
    (_path, response) => response.writeHead(200, { 'Content-Type': 'image/png' }).end(),
  ],
  [
    'a page without an end',
    'too-large',
    (_path, response) => {
      response.writeHead(200, { 'Content-Type': 'text/html' }).write('x'.repeat(1001))
    },
  ],
  ['a page that is far larger than it arrives', 'too-large', packed('gzip', gzipSync('x'.repeat(1001)))],
  ['a page that is damaged', 'unreachable', packed('gzip', Buffer.from('Tee'))],
  ['a page that never comes', 'unreachable', () => {}],
  [
    'a page that stops half way',
    'unreachable',
    (_path, response) => {
      response.writeHead(200, { 'Content-Type': 'text/html' }).write('x')
    },
  ],
]
test.each(refused)('%s is refused as %s', async (_what, code, reply) => {
  answer = reply
  await expect(fetchPublic('https://tea.com', limits)).rejects.toMatchObject({ code })
})
