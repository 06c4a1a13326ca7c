import { setTimeout } from 'node:timers/promises'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { startApiPlatforms } from '../../../tests/support/api-platforms.ts'
import { createApiClient, type FetchImpl } from './api-client.ts'
import { bluesky, textFacets } from './bluesky.ts'
import { linkedin, littleText } from './linkedin.ts'
import { slidesToPdf } from './pdf.ts'
import { pinterest } from './pinterest.ts'

test('a platform that stays silent is given up on', async () => {
  const platforms = await startApiPlatforms()
  platforms.disturb('/v5/user_account', 'silent-after')
  const { fetchImpl } = platforms
  const client = createApiClient({ channel: 'pinterest', fetchImpl, timeoutMs: 50 })
  const url = 'https://api.pinterest.com/v5/user_account'
  const headers = { Authorization: 'Bearer pin-1' }
  await expect(client.request('userAccount', { url, headers })).rejects.toMatchObject({
    message: 'pinterest userAccount: network error (timeout)',
    code: 'pinterest-network',
  })
  await platforms.stop()
})

test('a large upload on a slow line arrives whole, and one that stands still is given up on', async () => {
  const pdf = new Uint8Array(640_000).map((_, index) => index % 251)
  const upload = (stopsAfter: number, arrivesAfterMs = 0) => {
    const taken: Uint8Array[] = []
    const line: FetchImpl = async (_address, { body, signal }) => {
      const ended = new Promise<never>((_, reject) => signal?.addEventListener('abort', reject))
      for await (const part of (body as Blob).stream()) {
        taken.push(part)
        const next = taken.length < stopsAfter ? setTimeout(80) : ended
        await Promise.race([next, ended])
      }
      await Promise.race([setTimeout(arrivesAfterMs), ended])
      return Response.json({ taken: Buffer.concat(taken).equals(pdf) })
    }
    const client = createApiClient({ channel: 'linkedin', fetchImpl: line, timeoutMs: 400 })
    const url = 'https://www.linkedin.com/dms-uploads/1'
    return client.request('upload', { method: 'PUT', url, body: pdf, bodyKind: 'bytes' })
  }
  expect(await upload(Number.POSITIVE_INFINITY)).toMatchObject({ json: { taken: true } })
  // The system has all of it before the line does.
  expect(await upload(Number.POSITIVE_INFINITY, 1000)).toMatchObject({ json: { taken: true } })
  await expect(upload(3)).rejects.toThrow('network error (timeout)')
})

test('links and hashtags are marked by their bytes', () => {
  const text = 'Über #Grün: (https://a.de/x). a#b #ende'
  const marked = textFacets(text).map(({ index }) => {
    const { byteStart, byteEnd } = index as { byteStart: number; byteEnd: number }
    return Buffer.from(text).subarray(byteStart, byteEnd).toString()
  })
  expect(marked).toEqual(['#Grün', 'https://a.de/x', '#ende'])
})

test('LinkedIn markup is escaped, hashtags stay', () => {
  expect(littleText('Sale (50%) *now* #deal #')).toBe('Sale \\(50%\\) \\*now\\* #deal \\#')
})

const pictures = (count: number) => Array.from({ length: count }, () => ({ bytes: new Uint8Array(9) }))
const limits = [
  { adapter: bluesky, request: { media: pictures(5) }, says: ['Bluesky braucht 1–4 Bilder.'] },
  {
    adapter: bluesky,
    request: { media: pictures(1), caption: '👨‍👩‍👧‍👦'.repeat(300) },
    says: ['Bluesky: Text höchstens 300 Zeichen.'],
  },
  { adapter: bluesky, request: { media: pictures(1), caption: '👩‍🚀'.repeat(200) }, says: [] },
  { adapter: pinterest, request: { media: pictures(6) }, says: ['Pinterest-Karussell braucht 2–5 Bilder.'] },
  { adapter: pinterest, request: { media: pictures(6), format: 'pin', board: '5' }, says: [] },
  { adapter: pinterest, request: { media: pictures(2), board: '' }, says: ['Wähle ein Pinterest-Board.'] },
  { adapter: linkedin, request: { media: pictures(1) }, says: ['LinkedIn-Dokument braucht 2–300 Seiten.'] },
  {
    adapter: linkedin,
    request: {
      format: 'images',
      media: pictures(2).map((one) => ({ ...one, width: 36_152_320, height: 1 })),
    },
    says: ['Ein Bild ist für LinkedIn zu groß.'],
  },
]
test.for(limits)('$adapter.label checks what it is given: $says', async ({ adapter, request, says }) => {
  expect(await adapter.validate(request)).toEqual(says)
})

const did = 'did:plc:abcdefghijklmnopqrstuvwx'
const addresses = [
  { adapter: bluesky, url: `https://bsky.app/profile/${did}/post/3kaaaaaaaaaa2`, belongs: true },
  { adapter: bluesky, url: 'https://bsky.app/profile/anna.bsky.social/post/3kaaaaaaaaaa2', belongs: false },
  { adapter: bluesky, url: `https://bsky.app/profile/${did}/post/3kaaaaaaaaaa2?x=1`, belongs: false },
  { adapter: pinterest, url: 'https://www.pinterest.com/pin/12/', belongs: true },
  { adapter: pinterest, url: 'https://www.pinterest.com.evil.example/pin/12/', belongs: false },
  { adapter: linkedin, url: 'https://www.linkedin.com/feed/update/urn:li:share:1/', belongs: true },
  { adapter: linkedin, url: 'https://www.linkedin.com/feed/update/urn:li:person:1/', belongs: false },
]
test.for(addresses)('$url as a post: $belongs', ({ adapter, url, belongs }) => {
  expect(adapter.postUrl(url, did)).toBe(belongs ? url : null)
})

test('a PDF shows each slide on a page of its size, its picture untouched', async () => {
  const make = (width: number, height: number) =>
    sharp({ create: { width, height, channels: 3, background: '#b3372c' } }).jpeg()
  const slides = [await make(1080, 1920).toBuffer(), await make(1081, 1921).toColourspace('b-w').toBuffer()]
  const pdf = slidesToPdf(slides, { title: 'Grün (neu)' })
  const text = pdf.toString('latin1')
  const table = text.slice(Number(/startxref\n(\d+)/.exec(text)?.[1]))
  const offsets = Array.from(table.matchAll(/(\d{10}) 00000 n /g), ([, offset]) => Number(offset))
  expect(table).toMatch(/^xref\n0 10\n/)
  expect(offsets.map((offset) => text.slice(offset).split(' ', 1)[0])).toEqual([...'123456789'])
  expect(text).toContain('/MediaBox [0 0 540 960]')
  expect(text).toContain('/MediaBox [0 0 540.5 960.5]')
  expect(text).toContain('/Title (Grn neu)')
  expect(text).toContain('/DeviceGray')
  for (const slide of slides) expect(pdf.includes(slide)).toBe(true)
  expect(() => slidesToPdf([Buffer.from('GIF89a')])).toThrow('Keine JPEG-Datei.')
})
