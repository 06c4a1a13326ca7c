import { expect, test } from 'vitest'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { aShort } from '../../tests/support/youtube-room.ts'
import {
  canonicalTikTokUrl,
  independentSocialReadiness,
  socialReadiness,
  videoImagesFor,
  waitingStartReadiness,
  youtubeOnlyStartReadiness,
  youtubeUploadGateOpen,
} from './release-gates.ts'
import { shortMetadata, youtubeDescription } from './short-metadata.ts'

const startedAt = '2026-12-01T10:00:00.000Z'
const beside = (fields: Partial<StoredPublication>) =>
  aShort({ youtubeOnlyPreparation: false, status: 'published', startedAt, ...fields })
const tiktok = (state: object) => beside({ channels: { tiktok: state as never } })

const url = 'https://www.tiktok.com/@my.shop/photo/1'
const underReview = {
  status: 'pending-review',
  confirmation: 'verified-pending-post',
  contentMatched: true,
  verification: { source: 'tiktok-studio-row', captionMatched: true, underReview: true },
  url,
}
const target = { accountTargets: { tiktok: { profileId: 'p', expectedHandle: 'My.Shop' } } }
test.each([
  ['a proven post', tiktok({ status: 'published', confirmation: 'verified-post' }), true],
  ['an older signal', tiktok({ status: 'published', signal: 'verified-post' }), true],
  [
    'a word of the platform alone',
    tiktok({ status: 'published', confirmation: 'provider-confirmed', signal: 'verified-post' }),
    false,
  ],
  ['a post under review', { ...tiktok(underReview), ...target }, true],
  [
    'one of another account',
    { ...tiktok({ ...underReview, url: url.replace('my', 'your') }), ...target },
    false,
  ],
  ['no other channel', beside({ channels: {} }), false],
])('by proofs: %s', (_name, publication, ready) => {
  expect(socialReadiness(publication).ready).toBe(ready)
})

const ended = { tiktok: { status: 'published' }, instagram: { status: 'blocked' } } as const
const sending = { ...ended, instagram: { status: 'submitting' } } as const
const unsent = { ...ended, instagram: { status: 'ready' } } as const
const cases = [
  { name: 'every attempt has ended', publication: beside({ channels: ended }), gives: [true, true, true] },
  {
    name: 'the posts were deleted since',
    publication: beside({
      channels: ended,
      deletionReport: { reportedAt: '', source: 'user', channels: [] },
    }),
    gives: [false, false, true],
  },
  {
    name: 'it was started elsewhere',
    publication: beside({ channels: ended, transport: undefined }),
    gives: [false, true, true],
  },
  {
    name: 'one channel was never sent',
    publication: beside({ channels: unsent }),
    gives: [false, false, true],
  },
  {
    name: 'one channel is being sent',
    publication: beside({ channels: sending }),
    gives: [false, false, false],
  },
  {
    name: 'the publication is being sent',
    publication: beside({ channels: unsent, status: 'publishing' }),
    gives: [false, false, false],
  },
  { name: 'there is YouTube alone', publication: aShort(), gives: [false, true, true] },
]
test.each(cases)('when $name', ({ publication, gives }) => {
  const rules = [independentSocialReadiness, waitingStartReadiness, youtubeOnlyStartReadiness]
  expect(rules.map((rule) => rule(publication).ready)).toEqual(gives)
})

test('beside the others, an upload begins with them; else after them', () => {
  const running = beside({ channels: sending, status: 'publishing' })
  expect(youtubeUploadGateOpen({ parallelUpload: true }, running)).toBe(true)
  expect(youtubeUploadGateOpen({}, running)).toBe(false)
  expect(youtubeUploadGateOpen({}, beside({ channels: ended }))).toBe(true)
  expect(youtubeUploadGateOpen({ parallelUpload: true }, { ...running, status: 'scheduled' })).toBe(false)
})

test.each([
  [`${url}/`, true],
  [url.replace('https', 'http'), false],
  [url.replace('www', 'm'), false],
  [`${url}/more`, false],
  ['no address', false],
])('%s', (address, isCanonical) => {
  expect(canonicalTikTokUrl(address)).toBe(isCanonical)
})

test('a video is made only from the very pictures that were approved', async () => {
  const checks = { optimizationVersion: 'v1', verify: async () => true }
  const [imagePaths, imageHashes] = [['/p/slide-1.png'], ['aa']]
  const manifest = { ...aShort().manifest, slides: [{}] }
  const image = {
    path: '/p/uploads/tiktok/slide-1.jpg',
    sha256: 'bb',
    sourceSha256: 'aa',
    width: 1080,
    height: 1920,
    format: 'jpeg',
    optimized: true,
    optimizationVersion: 'v1',
  }
  const publication = aShort({
    imagePaths,
    imageHashes,
    manifest,
    optimizedTiktokImages: [image],
    videoImagePaths: [image.path],
    videoImageHashes: ['BB'],
  })
  expect(await videoImagesFor(publication, checks)).toMatchObject({ imageFormats: ['jpeg'] })
  expect(await videoImagesFor(aShort({ imagePaths, imageHashes, manifest }), checks)).toEqual({
    imagePaths,
    imageHashes,
  })
  const changed = [
    { optimizedTiktokImages: [{ ...image, sourceSha256: 'cc' }] },
    { optimizedTiktokImages: [{ ...image, path: '/etc/x.jpg' }], videoImagePaths: ['/etc/x.jpg'] },
    { optimizationVersion: 'v0' },
    { videoImageHashes: [] },
  ]
  for (const fields of changed) {
    await expect(videoImagesFor({ ...publication, ...fields }, checks)).rejects.toThrow(/YouTube-Quelle/)
  }
})

const credit = { attribution: 'Song by Anna', licenseUrl: 'https://example.org/by' }
test('a description keeps its credit and its marker, and fits into what YouTube takes', () => {
  const marker = '\n\ndividaro-publication-id:x'
  const short = youtubeDescription({ captions: { tiktok: 'Kaffee <3' }, youtubeMusic: credit }, 'x')
  expect(short).toBe(
    `Kaffee ‹3\n\nSong by Anna\nLizenz: https://example.org/by\nEdited for this YouTube Short.${marker}`,
  )
  for (const caption of ['a'.repeat(6000), 'コーヒー'.repeat(1000), '☕️👩‍🌾'.repeat(600)]) {
    const long = youtubeDescription({ captions: { instagram: caption }, youtubeMusic: credit }, 'x')
    expect(Buffer.byteLength(long)).toBeLessThanOrEqual(5000)
    expect(Buffer.byteLength(long)).toBeGreaterThan(4950)
    expect(long.isWellFormed() && long.endsWith(marker)).toBe(true)
  }
  const endless = { ...credit, attribution: 'a'.repeat(5000) }
  expect(() => youtubeDescription({ captions: {}, youtubeMusic: endless }, 'x')).toThrow('Musikangabe')
})

test('a long title leaves no room for its hashtag', () => {
  expect(shortMetadata(aShort({ tiktokTitle: 'K'.repeat(95) }), null).title).toBe(`${'K'.repeat(95)} #Sho`)
})
