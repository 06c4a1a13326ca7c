/*
 * Runs the downloader against a local HTTP server and checks what it accepts, refuses and gives up
 * on. Address checks, redirects and body reading run as they are; name lookup is replaced, and the
 * request is turned towards loopback just before it leaves. Tests steer it through two shared
 * variables: `answer` decides what the server replies and `addressOf` what a host resolves to.
 * `seen` records the requests that really arrived, so an empty list proves that a refusal came
 * before any connection.
 */
import { createServer, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import sharp from 'sharp'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { requestPinned } from '../core/pinned-request.ts'
import { createImageDownload, type ImageDownload } from './image-download.ts'

const cdn = 'https://p16.tiktokcdn.com'

let server: Server
let seen: string[]
let answer: (path: string, response: ServerResponse) => void
let addressOf: (host: string) => string
let download: ImageDownload

// The real road, but the CDN answers on loopback without TLS.
beforeEach(async () => {
  seen = []
  // A documentation address stands for a public one. It passes the private address check, and no
  // request is sent to it.
  addressOf = () => '203.0.113.7'
  server = createServer((request, response) => {
    seen.push(`${request.headers.host}${request.url}`)
    answer(request.url ?? '', response)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  download = downloadWithin(10_000)
})

function downloadWithin(timeoutMs: number): ImageDownload {
  return createImageDownload({
    timeoutMs,
    resolve: async (host) => [{ address: addressOf(host), family: 4 }],
    // The downloader must hand over exactly the addresses it has checked. After that the URL keeps
    // its host name, so the Host header still shows which host was meant, while port, protocol and
    // target change to the local server.
    request: (url, addresses, options) => {
      expect(addresses).toEqual([{ address: addressOf(url.hostname), family: 4 }])
      const { port } = server.address() as AddressInfo
      const local = new URL(`http://${url.hostname}:${port}${url.pathname}`)
      return requestPinned(local, [{ address: '127.0.0.1', family: 4 }], options)
    },
  })
}

afterEach(() => {
  // Some tests leave a response open on purpose, and `close` alone would wait for those
  // connections.
  server.closeAllConnections()
  server.close()
})

/**
 * The body is filler and no real picture: type and size are judged here, not the pixels.
 */
function sendImage(bytes: number, type = 'image/jpeg') {
  return (_path: string, response: ServerResponse) =>
    response.writeHead(200, { 'Content-Type': type }).end(Buffer.alloc(bytes, 1))
}

test('a picture arrives with the extension of its type', async () => {
  // 12,000,000 bytes is exactly the limit and still allowed. The address ends in `.heic`, yet
  // `.webp` must come out, because the extension follows the content type without its parameters.
  answer = sendImage(12_000_000, 'image/webp; charset=binary')
  expect(await download(`${cdn}/a.heic`)).toMatchObject({ ext: '.webp', bytes: { length: 12_000_000 } })
  expect(seen[0]).toMatch(/^p16\.tiktokcdn\.com:\d+\/a\.heic$/)
})

test('half a picture is none, so that the next try gets the whole one', async () => {
  const create = { width: 90, height: 120, channels: 3, background: '#4a7' } as const
  const whole = await sharp({ create }).jpeg().toBuffer()
  // The reply reads `sent` when a request comes in, so assigning the whole picture later changes
  // the second answer.
  let sent = whole.subarray(0, whole.length / 2)
  answer = (_path, response) => response.writeHead(200, { 'Content-Type': 'image/jpeg' }).end(sent)
  await expect(download(`${cdn}/a.jpg`)).rejects.toThrow('unvollständig')
  sent = whole
  expect((await download(`${cdn}/a.jpg`)).bytes).toEqual(whole)
})

describe('nothing but the picture CDN is ever asked', () => {
  // Each address breaks a different rule: protocol, user name, port, a foreign domain behind the
  // known one, a known ending without the dot before it, another scheme, and text that is no URL.
  for (const address of [
    'http://p16.tiktokcdn.com/a.jpg',
    'https://user@p16.tiktokcdn.com/a.jpg',
    'https://p16.tiktokcdn.com:8443/a.jpg',
    'https://tiktokcdn.com.example.org/a.jpg',
    'https://eviltiktokcdn.com/a.jpg',
    'file:///etc/passwd',
    'no address',
  ]) {
    test(address, async () => {
      await expect(download(address)).rejects.toThrow('keine freigegebene TikTok-CDN-Domain')
      expect(seen).toEqual([])
    })
  }

  // IPv6 forms count too, including an IPv4 address mapped into IPv6 and upper-case spelling.
  for (const target of [
    '10.0.0.5',
    '127.0.0.1',
    '172.20.1.1',
    '::1',
    '::ffff:10.0.0.1',
    'FE80::1',
    'fd00::1',
  ]) {
    test(`not when it resolves to ${target}`, async () => {
      addressOf = () => target
      await expect(download(`${cdn}/a.jpg`)).rejects.toThrow('Private Zieladresse ist nicht erlaubt.')
      expect(seen).toEqual([])
    })
  }

  test('not through a redirect either', async () => {
    answer = (_path, response) => response.writeHead(302, { Location: 'https://example.org/a.jpg' }).end()
    await expect(download(`${cdn}/a.jpg`)).rejects.toThrow('keine freigegebene TikTok-CDN-Domain')
    addressOf = (host) => (host === 'inside.tiktokcdn.com' ? '192.168.1.1' : '203.0.113.7')
    answer = (_path, response) => response.writeHead(302, { Location: '//inside.tiktokcdn.com/' }).end()
    await expect(download(`${cdn}/a.jpg`)).rejects.toThrow('Private Zieladresse')
    // One request for each of the two downloads: the first hop was asked, the redirect target was
    // not.
    expect(seen).toHaveLength(2)
  })
})

test('three redirects are followed, not four', async () => {
  answer = (path, response) => {
    // The path counts down: `/3` leads over `/2` and `/1` to the picture at `/0`, which makes four
    // requests. `/4` would need a fifth.
    const step = Number(path.slice(1))
    if (step === 0) sendImage(10)(path, response)
    else response.writeHead(307, { Location: `/${step - 1}` }).end()
  }
  expect((await download(`${cdn}/3`)).bytes).toHaveLength(10)
  await expect(download(`${cdn}/4`)).rejects.toThrow('Zu viele Weiterleitungen.')
})

const refusals = [
  { why: 'gone', reply: (_: string, to: ServerResponse) => to.writeHead(404).end(), says: 'verfügbar (404)' },
  { why: 'no picture', reply: sendImage(10, 'image/gif'), says: 'kein unterstütztes Bild' },
  { why: 'too large', reply: sendImage(12_000_001), says: 'Bild größer als 12 MB.' },
]
for (const { why, reply, says } of refusals) {
  test(`an answer that is ${why} is refused`, async () => {
    answer = reply
    await expect(download(`${cdn}/a.jpg`)).rejects.toThrow(says)
  })
}

test('a picture that stops arriving is given up', async () => {
  // The response is started but not ended, so just the 100 ms deadline can finish the download.
  answer = (_path, response) => response.writeHead(200, { 'Content-Type': 'image/png' }).write('start')
  await expect(downloadWithin(100)(`${cdn}/a.png`)).rejects.toThrow()
})
