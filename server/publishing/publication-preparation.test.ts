import { afterAll, beforeAll, expect, test } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { ListedPublication } from '../../src/models/publishing/listed-publication.ts'
import { isOvertaken, postSteps } from '../../src/models/publishing/post-steps.ts'
import { copySourceHash } from '../../src/models/publishing/publication-copy.ts'
import {
  aDraft,
  aReviewedRequest,
  aSlidePicture,
  openPublishingRoom,
  type PublishingRoom,
} from '../../tests/support/publishing.ts'
import type { VideoServices } from './video-services.ts'
import { withoutVideo } from './video-services.ts'

let room: PublishingRoom
const track = {
  id: 'calm-piano',
  title: 'Calm',
  artist: 'A',
  sourceUrl: 's',
  license: 'CC BY',
  licenseUrl: 'l',
  attribution: 'Calm by A',
  sha256: 'f',
  assetPath: '/music/calm.mp3',
  excerptStart: 12,
}
const video: VideoServices = { ...withoutVideo, resolveMusic: async () => track }

beforeAll(async () => {
  room = await openPublishingRoom({ video })
  const waiting = { title: 'Bild fehlt', body: '', image: '', imagePending: 'job:0' }
  room.store.put('adaptation-job', { id: 'job', status: 'running', draftId: 'unfinished' })
  room.store.put('draft', aDraft({ id: 'unfinished', slides: [waiting, waiting] }))
  room.store.put('draft', aDraft({ id: 'short', slides: [waiting] }))
  const long = { title: 'a', body: 'b', videoDurationSeconds: 30 }
  room.store.put('draft', aDraft({ id: 'long', slides: Array(7).fill(long) }))
})
afterAll(() => room.close())

const refusals: [name: string, request: () => Promise<JsonRecord> | JsonRecord, message: string | RegExp][] =
  [
    ['another brand', () => ({ workspaceId: 'acme' }), 'Der Entwurf gehört zu einer anderen Marke.'],
    [
      'a single slide',
      () => ({ draftId: 'short' }),
      'Speichere zuerst einen Produkt-Entwurf mit 2–35 Slides.',
    ],
    ['a missing image', () => ({ draftId: 'unfinished' }), /^Bilder werden noch erstellt/],
    [
      'texts that were reviewed for another state',
      () => ({ reviewedCopySourceHash: 'old' }),
      'Der Entwurf wurde nach der Textfreigabe geändert. Bitte erneut prüfen.',
    ],
    ['no confirmation', () => ({ rightsConfirmed: false }), /^Bitte Inhalte, Bildrechte/],
    ['no channel', () => ({ channels: [] }), 'Wähle TikTok und/oder Instagram.'],
    ['an API channel', () => ({ channels: ['bluesky'] }), 'Wähle TikTok und/oder Instagram.'],
    ['no account', () => ({ accountTargets: undefined }), /^Für jeden ausgewählten Kanal/],
    [
      'an account of another channel',
      () => ({
        accountTargets: { tiktok: { profileId: 'a', expectedHandle: 'a' }, youtube: {} },
        channels: ['tiktok'],
      }),
      'Unbekannte Plattform im Kontoprofil.',
    ],
    [
      'a short caption',
      () => ({ captions: { tiktok: 'Kurz' }, channels: ['tiktok'] }),
      /^tiktok: Beschreibung/,
    ],
    ['a title with a year', () => ({ tiktokTitle: 'Die besten Tipps 2027' }), /^TikTok-Titel/],
    [
      'fewer pictures than slides',
      async () => ({ images: [await aSlidePicture(1), await aSlidePicture(2), await aSlidePicture(3)] }),
      'Die Freigabe braucht genau 2 Slides wie der gespeicherte Entwurf.',
    ],
    [
      'the same picture twice',
      async () => ({ images: [await aSlidePicture(1), await aSlidePicture(1)] }),
      'Doppelte Slides erkannt. Bitte jedes Motiv prüfen.',
    ],
    [
      'pictures of another size',
      async () => ({ images: [await aSlidePicture(1, 1350), await aSlidePicture(2)] }),
      /^Jede PNG-Slide muss 1080 × 1920/,
    ],
    [
      'text instead of a picture',
      () => ({ images: ['data:image/png;base64,<x>', 'y'] }),
      /^Nur gerenderte PNG-Slides/,
    ],
    [
      'Instagram pictures without the desktop program',
      async () => ({
        instagramImages: [await aSlidePicture(1, 1350), await aSlidePicture(2, 1350)],
        transport: null,
      }),
      'Die Instagram-Freigabe benötigt dieselbe vollständige Slide-Anzahl.',
    ],
    [
      'a reel whose description leaves no room for the credit of its music',
      () => ({
        channels: ['instagram'],
        instagramMediaType: 'reel',
        captions: { instagram: 'Kaffee. '.repeat(274) },
        youtubeMusicTrackId: 'calm-piano',
      }),
      /^Die Instagram-Beschreibung mit Musiknachweis ist zu lang/,
    ],
    ['a Short without its channel', () => ({ youtubeEnabled: true }), 'Wähle einen gültigen YouTube-Kanal.'],
    [
      'a Short that is too long',
      async () => ({
        draftId: 'long',
        youtubeEnabled: true,
        images: await Promise.all([1, 2, 3, 4, 5, 6, 7].map((number) => aSlidePicture(number))),
      }),
      /^Der YouTube Short würde 210 Sekunden dauern/,
    ],
  ]
for (const [name, request, message] of refusals) {
  test(`nothing is prepared with ${name}`, async () => {
    const input = await aReviewedRequest(await request())
    await expect(room.publisher.prepare(input)).rejects.toThrow(message)
    expect(room.publisher.history()).toEqual([])
  })
}

test('a Short alone needs no account, and takes its music and the reviewed texts along', async () => {
  const publication = await room.publisher.prepare(
    await aReviewedRequest({
      channels: [],
      accountTargets: undefined,
      youtubeEnabled: true,
      youtubeChannelId: 'UC1234567890',
      youtubeMusicTrackId: 'calm-piano',
      youtubeMusicExcerptStart: 12,
      reviewedCopySourceHash: copySourceHash(aDraft()),
    }),
  )
  expect(publication).toMatchObject({ status: 'youtube-only', channels: {}, youtubeMusic: track })
  expect(publication).not.toHaveProperty('reviewToken')
})

test('a preparation that takes too long stores nothing and lets the next one go on', async () => {
  const slow = await openPublishingRoom({
    limits: { waitMs: 60_000, stepMs: 1 },
  })
  const [first, second] = await Promise.allSettled([
    slow.publisher.prepare(await aReviewedRequest()),
    slow.publisher.prepare(await aReviewedRequest()),
  ])
  for (const { status, ...result } of [first, second]) {
    expect(status).toBe('rejected')
    expect(result).toMatchObject({ reason: { code: 'prepare-timeout', status: 504 } })
  }
  const busy = await openPublishingRoom({ limits: { waitMs: 1 } })
  const answers = await Promise.allSettled([
    busy.publisher.prepare(await aReviewedRequest()),
    busy.publisher.prepare(await aReviewedRequest()),
  ])
  expect(answers).toMatchObject([{ status: 'fulfilled' }, { reason: { code: 'prepare-busy', status: 409 } }])
  expect(slow.publisher.history()).toEqual([])
  await Promise.all([slow.close(), busy.close()])
})

test('Instagram alone needs no title; one made of the description serves TikTok later', async () => {
  const request = await aReviewedRequest({ channels: ['instagram'], tiktokTitle: 'Mein 2027' })
  const { tiktokTitle } = await room.publisher.prepare(request)
  expect(tiktokTitle).toMatch(/^Instagram: Fünf Dinge/)
})

test('the post of a slideshow that never got a name is known by its first words', async () => {
  const unnamed = aDraft({ id: 'unnamed', title: 'Eigene Version' })
  room.store.put('draft', unnamed)
  const request = { draftId: 'unnamed', reviewedCopySourceHash: copySourceHash(unnamed) }
  const { title } = await room.publisher.prepare(await aReviewedRequest(request))
  expect(title).toBe('Riech daran')
})

test('a Short beside Instagram alone keeps the description that was written for it', async () => {
  const { captions } = await aReviewedRequest()
  const request = { channels: ['instagram'], youtubeEnabled: true, youtubeChannelId: 'UC1234567890' }
  const publication = await room.publisher.prepare(await aReviewedRequest(request))
  expect(publication.captions).toEqual(captions)
})

test('what was thrown away, or set aside for a newer version, can be posted once it is reviewed again', async () => {
  const own = await openPublishingRoom()
  const first = await own.publisher.prepare(await aReviewedRequest())
  await own.claim(first)
  own.publisher.abandonDesktop(first.id, { workspaceId: 'main' })
  const change = (fields: JsonRecord) =>
    own.store.put('publication', { ...own.store.get('publication', first.id), id: first.id, ...fields })
  change({ trashedAt: '2026-12-01T10:00:00.000Z' })
  const back = await own.publisher.prepare(await aReviewedRequest())
  expect(postSteps(back as ListedPublication)).toContain('continue')

  change({ replacedBy: 'newer' })
  const anew = await own.publisher.prepare(await aReviewedRequest())
  expect(anew.id).not.toBe(first.id)
  expect(postSteps(anew as ListedPublication)).toContain('send')

  // Whoever takes a correction back is offered what they reviewed last.
  await own.publisher.prepare(await aReviewedRequest({ tiktokTitle: 'Guten Kaffee sofort erkennen' }))
  const last = await own.publisher.prepare(await aReviewedRequest())
  const posts = own.publisher.history() as ListedPublication[]
  const offered = posts.filter((post) => post.status === 'ready' && !isOvertaken(post, posts))
  expect(offered.map(({ id }) => id)).toEqual([last.id])
  await own.close()
})

test("what an automation has prepared is its owner's once they review the same", async () => {
  const own = await openPublishingRoom()
  const byAutomation = await aReviewedRequest({ automationRunId: 'run' })
  const { id } = await own.publisher.prepare(byAutomation)
  const runOf = () => own.store.get('publication', id)?.automationRunId
  await own.publisher.prepare(byAutomation)
  expect(runOf()).toBe('run')
  expect(await own.publisher.prepare(await aReviewedRequest())).toMatchObject({ id, status: 'ready' })
  expect(runOf()).toBeUndefined()
  await own.close()
})

test("an editor that shows an automation's slideshow hears of the music that is chosen for it", async () => {
  const own = await openPublishingRoom()
  const music = { youtubeMusicTrackId: 'calm', youtubeMusicExcerptStart: 0 }
  const shown = own.store.get('draft', aDraft().id)!
  await own.publisher.prepare(await aReviewedRequest({ automationRunId: 'run', ...music }))
  const stored = own.store.get('draft', String(shown.id))!
  expect(stored.videoMusicSelection).toMatchObject({ trackId: 'calm' })
  // Its next save would take the music away again, and the video studio would play another.
  expect(String(stored.updatedAt) > String(shown.updatedAt)).toBe(true)
  await own.close()
})

test('a planned post still goes out after an edit that no picture shows, once it is reviewed again', async () => {
  const own = await openPublishingRoom()
  const { id, reviewToken } = await own.publisher.prepare(await aReviewedRequest())
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  own.publisher.schedule(id, { reviewToken, scheduledAt })
  const slides = aDraft().slides.map((slide) => ({ ...slide, image: '/media/same-photo.png' }))
  own.store.put('draft', aDraft({ slides }))
  expect(own.publisher.isStillReviewed(id)).toBe(false)
  expect(await own.publisher.prepare(await aReviewedRequest())).toMatchObject({ id, scheduledAt })
  expect(own.publisher.isStillReviewed(id)).toBe(true)
  await own.close()
})
