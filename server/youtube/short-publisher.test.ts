/*
 * Runs the real publisher against one imitation of YouTube that every test shares, and checks two
 * things after each scenario: what the publisher's result claims and how many videos really
 * arrived. Each test opens rooms of its own, so claims on disk don't carry over, while the
 * uploaded videos, the logged calls and the treatment belong to the shared platform and are reset
 * before each test. Tests shape trouble by changing the treatment, above all its mood, before or
 * between calls. The table at the end needs no platform: it puts the verdict on a video resource
 * to the test directly.
 */
import { truncate } from 'node:fs/promises'
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { startYoutube, type YoutubeMood } from '../../tests/support/platforms/youtube.ts'
import { aVideoFile, openYoutubeRoom, PART, type YoutubeRoom } from '../../tests/support/youtube-room.ts'
import { verifyVideo } from './short-verdict.ts'

let youtube: Awaited<ReturnType<typeof startYoutube>>
/**
 * Each opened room must be pushed here, or nothing closes it after the last test.
 */
const rooms: YoutubeRoom[] = []
beforeAll(async () => {
  youtube = await startYoutube()
})
beforeEach(() => {
  // Setting the length empties the same array in place, so whoever else holds it sees it empty
  // too.
  youtube.videos.length = 0
  youtube.calls.length = 0
  // Overwrites just these fields, so that a mood or channel list set by one test can't leak into
  // the next.
  Object.assign(youtube.treatment, {
    mood: () => undefined,
    readsUntilProcessed: 0,
    isAudited: true,
    storesAtMost: Number.POSITIVE_INFINITY,
    channels: [{ id: 'UCkaffee1234', title: 'Guter Kaffee' }],
  })
})
afterAll(async () => {
  for (const room of rooms) await room.close()
  await youtube.stop()
})

async function connectedRoom(): Promise<YoutubeRoom & { videoPath: string }> {
  const room = await openYoutubeRoom({ youtube })
  rooms.push(room)
  room.connect()
  return { ...room, videoPath: await aVideoFile(room.data) }
}

/** Disturbs the requests with these numbers. */
const disturb = (numbers: (number: number) => boolean, mood: YoutubeMood) => {
  // A mood of undefined leaves a request undisturbed.
  youtube.treatment.mood = ({ number }) => (numbers(number) ? mood : undefined)
}

test('a Short is uploaded in parts, marked, and read back as public', async () => {
  const { publisher, videoPath } = await connectedRoom()
  const result = await publisher.publish({
    publicationId: 'one',
    videoPath,
    title: 'K'.repeat(140),
    description: 'Guter Kaffee',
  })
  const [video] = youtube.videos
  expect(result).toMatchObject({ status: 'published', providerVideoId: video?.id, reconcileRequired: false })
  // The caller gave no category, language or visibility, so these are the defaults of the claim.
  // The title of 140 letters is clipped to 100, and the description gains the marker by which the
  // publisher recognises its own video later.
  expect(video).toMatchObject({
    bytes: 2.5 * PART,
    snippet: {
      title: 'K'.repeat(100),
      description: 'Guter Kaffee\n\ndividaro-publication-id:one',
      defaultLanguage: 'de',
      categoryId: '22',
    },
    status: { privacyStatus: 'public', selfDeclaredMadeForKids: false },
  })
})

// Token, channel, session, three parts, read-back: whichever breaks, and however, there is one video or none, and the
// record never claims the other.
const moods: YoutubeMood[] = [
  'cut-before',
  'cut-midway',
  'cut-after',
  { status: 503, body: 'Backend Error' },
  { status: 500 },
  { status: 401, body: { error: { code: 401 } } },
  { status: 403, body: { error: { errors: [{ reason: 'quotaExceeded' }] } } },
  { status: 404 },
  { status: 308 },
  { status: 200, body: 'not JSON' },
]
describe.each(
  moods.map((mood) => [typeof mood === 'string' ? mood : `status ${mood.status}`, mood] as const),
)('%s', (_name, mood) => {
  // At step 3, "once" breaks request 3 alone, so later requests can recover; "from then on" breaks
  // 3, 4, 5 and so on, so the first publish can't outwait it.
  test.each([
    ['once', (at: number) => (number: number) => number === at],
    ['from then on', (at: number) => (number: number) => number >= at],
  ])('%s, at every step', async (_often, numbers) => {
    const { publisher, data } = await connectedRoom()
    // The uploads list, which the publisher reads between channel and session, is the eighth stop
    // beside the seven named above.
    for (let step = 1; step <= 8; step += 1) {
      // beforeEach runs once per test, not per step, so without this the count of videos would
      // include those of earlier steps.
      youtube.videos.length = 0
      youtube.calls.length = 0
      // Claims of earlier steps stay in this room, and the publisher matches films by their hash.
      // The same film again would be answered by an old claim instead of being sent.
      const videoPath = await aVideoFile(data, `film ${step}`)
      const publicationId = `one-${step}`
      disturb(numbers(step), mood)
      const first = await publisher.publish({ publicationId, videoPath })
      // From here on YouTube behaves, so the next two results depend on what the first attempt
      // left behind.
      youtube.treatment.mood = () => undefined
      // The publication's own claim answers, without another upload. That holds even for a failure
      // that may be retried, as its claim stays until it is forgotten.
      const again = await publisher.publish({ publicationId, videoPath })
      const other = await publisher.publish({ publicationId: `two-${step}`, videoPath })

      const { videos } = youtube
      const what = `step ${step}: ${JSON.stringify(first)}`
      // Three publish calls have run by now. Either the first one's video serves the other post as
      // well, or the first sent nothing and the other sent its own.
      expect(videos.length, what).toBeLessThanOrEqual(1)
      expect(again.status, what).toBe(first.status)
      // Only what may have reached YouTube answers for the next post of the film, which finds it if it is there.
      const isUnfound = first.status === 'upload-ambiguous' && videos.length === 0
      expect(other.status, what).toBe(isUnfound ? first.status : 'published')
      if (first.providerVideoId) expect(first.providerVideoId, what).toBe(videos[0]?.id)
      if (['published', 'uploaded', 'processing'].includes(first.status)) {
        expect(videos, what).toHaveLength(1)
        const back = await publisher.reconcile({ publicationId })
        expect(back.status, what).toBe('published')
      } else if (first.status === 'failed') {
        expect(first, what).toMatchObject({ retry: true, failurePhase: 'before-upload' })
        // Its own id proves that it made its own upload; an outcome taken over from the first
        // would carry the first one's id.
        expect(other.publicationId, what).toBe(`two-${step}`)
      } else expect(first, what).toMatchObject({ status: 'upload-ambiguous', reconcileRequired: true })
    }
  })
})

test('a slow YouTube that keeps little of each part still gets the whole video', async () => {
  const { publisher, videoPath } = await connectedRoom()
  // Counts PUT requests only, as the check of the name comes first: answers 1, 3 and 5 get lost, 2
  // and 4 come through.
  let sent = 0
  // Every other part arrives, and its answer doesn't.
  youtube.treatment.mood = ({ name }) => (name.startsWith('PUT') && ++sent % 2 ? 'cut-after' : undefined)
  expect(await publisher.publish({ publicationId: 'one', videoPath })).toMatchObject({ status: 'published' })
  expect(youtube.videos).toHaveLength(1)
})

test.each([
  ['of another form', 'bytes 0-100'],
  ['beyond the end', `bytes=0-${9 * PART}`],
])('a stored range %s ends the upload at once', async (_name, range) => {
  const { publisher, videoPath } = await connectedRoom()
  // The first form has a space where "=" belongs. The second ends at nine parts, though the film
  // has only 2.5.
  youtube.treatment.mood = ({ name }) =>
    name.startsWith('PUT') ? { status: 308, headers: { Range: range } } : undefined
  expect(await publisher.publish({ publicationId: 'one', videoPath })).toMatchObject({
    status: 'upload-ambiguous',
    error: `YouTube meldete einen ungültigen Upload-Stand: ${range}`,
  })
  // No second part follows a position that can't be believed. The outcome is still ambiguous,
  // because the session had been asked for.
  expect(youtube.calls.filter((name) => name.startsWith('PUT'))).toHaveLength(1)
})

test('a video that shrinks during the upload is not sent on', async () => {
  const { publisher, videoPath } = await connectedRoom()
  youtube.treatment.mood = ({ name }) => {
    // The publisher measured 2.5 parts before the upload; cut to one part, the file no longer has
    // the bytes that the later parts need.
    if (name.startsWith('PUT')) void truncate(videoPath, PART)
    return undefined
  }
  expect(await publisher.publish({ publicationId: 'one', videoPath })).toMatchObject({
    status: 'upload-ambiguous',
    error: 'Die Videodatei wurde während des YouTube-Uploads verändert.',
  })
  expect(youtube.videos).toHaveLength(0)
})

const lost = [
  {
    name: 'a sign-in that was taken back',
    happens: () => youtube.revoke(),
    gives: { authFailure: true, error: 'YouTube OAuth refresh failed.' },
  },
  {
    name: 'another channel of the same account',
    // The sign-in still works here, but the channel it leads to no longer has the id that the
    // claim expects.
    happens: () => {
      youtube.treatment.channels = [{ id: 'UCanother123', title: 'Tee' }]
    },
    gives: { error: expect.stringContaining('channel mismatch') },
  },
  {
    name: 'a credential that is gone from the keychain',
    happens: (room: YoutubeRoom) => room.keychain.clear(),
    gives: { error: 'YouTube OAuth-Verbindung für diesen Kanal fehlt.' },
  },
]
test.each(lost)('$name sends nothing, and says so', async ({ happens, gives }) => {
  const room = await connectedRoom()
  happens(room)
  const result = await room.publisher.publish({ publicationId: 'one', videoPath: room.videoPath })
  // All three break before the upload is marked as begun, which is why the failure may be retried.
  expect(result).toMatchObject({ status: 'failed', retry: true, failurePhase: 'before-upload', ...gives })
  // Reconnected, the person asks for it again.
  youtube.treatment.channels = [{ id: 'UCkaffee1234', title: 'Guter Kaffee' }]
  room.connect()
  // It takes both fields to make a repetition. Only an upload still under way for the same film
  // would then stand in its way.
  const repetition = { republishOf: 'one', republishRequestId: 'r', videoPath: room.videoPath }
  expect(await room.publisher.publish({ publicationId: 'two', ...repetition })).toMatchObject({
    status: 'published',
  })
  expect(youtube.videos).toHaveLength(1)
})

test('the same video goes out again only to another brand, after a deletion report, or when asked for', async () => {
  const { publisher, videoPath, store, connect, publication } = await connectedRoom()
  publication({ id: 'one' })
  await publisher.publish({ publicationId: 'one', videoPath })
  // Same film, channel and brand: the claim of "one" answers, and nothing is sent.
  expect(await publisher.publish({ publicationId: 'two', videoPath })).toMatchObject({ publicationId: 'one' })

  // Claims count only within their own workspace, so the film is new to this brand.
  connect('tee')
  await publisher.publish({ publicationId: 'three', videoPath, workspaceId: 'tee' })
  expect(youtube.videos).toHaveLength(2)

  const report = { reportedAt: '', source: 'user' as const, providerVideoId: 'x' }
  // The report stands in the publication, not in the claim. It stops the published claim of "one"
  // from answering for the film.
  publication({ ...store.get('publication', 'one'), id: 'one', youtubeDeletionReport: report })
  await publisher.publish({ publicationId: 'four', videoPath })
  expect(youtube.videos).toHaveLength(3)

  // Keeps "five" in processing, and an active claim is what turns down the repetition "six".
  youtube.treatment.readsUntilProcessed = 9
  const repetition = { republishOf: 'one', republishRequestId: 'r', videoPath }
  await publisher.publish({ publicationId: 'five', ...repetition })
  expect(youtube.videos).toHaveLength(4)
  await expect(publisher.publish({ publicationId: 'six', ...repetition })).rejects.toThrow(
    'Ein aktiver YouTube-Auftrag verwendet bereits diese Quelle.',
  )
})

test('of two looks at once, the one that hears late what was true before holds up no repetition', async () => {
  const { publisher, videoPath } = await connectedRoom()
  // The read within publish and the late look use up these two, so the second look is the first to
  // hear that the video is processed.
  youtube.treatment.readsUntilProcessed = 2
  await publisher.publish({ publicationId: 'one', videoPath })
  // The first tells the test that the old answer has been fetched, the second lets that answer go
  // on to the publisher.
  const [seen, heard] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  // Taken before the spy replaces it; otherwise the mock would call itself.
  const { fetchImpl } = youtube
  const spy = vi.spyOn(youtube, 'fetchImpl').mockImplementation(async (address, init) => {
    const answer = await fetchImpl(address, init)
    if (!address.includes('/videos?')) return answer
    // Only this one read is held back. The second look must get through, or the test would wait
    // for itself.
    spy.mockRestore()
    seen.resolve()
    await heard.promise
    return answer
  })
  const late = publisher.reconcile({ publicationId: 'one' })
  await seen.promise
  expect(await publisher.reconcile({ publicationId: 'one' })).toMatchObject({ status: 'published' })
  heard.resolve()
  // The late look has to finish first. Had it set the claim back to processing, the repetition
  // below would be refused.
  await late
  const repetition = { republishOf: 'one', republishRequestId: 'r', videoPath }
  await publisher.publish({ publicationId: 'two', ...repetition })
  expect(youtube.videos).toHaveLength(2)
})

test('a service that was killed during an upload never repeats it by itself, and holds up no repetition', async () => {
  const room = await connectedRoom()
  const { data, keychain, videoPath } = room
  youtube.treatment.mood = ({ name }) => (name.startsWith('PUT') ? 'killed' : undefined)
  void room.publisher.publish({ publicationId: 'one', videoPath })
  // Once a PUT is out, the claim on disk already says that the upload has begun.
  await expect.poll(() => youtube.calls.at(-1)).toMatch(/^PUT/)
  room.kill()
  youtube.treatment.mood = () => undefined

  // The same data directory stands for a restart: publish finds the claim still open and settles
  // it as ambiguous.
  const next = await openYoutubeRoom({ youtube, data, keychain })
  rooms.push(next)
  expect(await next.publisher.publish({ publicationId: 'one', videoPath })).toMatchObject({
    status: 'upload-ambiguous',
  })
  expect(youtube.videos).toHaveLength(0)
  const repetition = { republishOf: 'one', republishRequestId: 'r', videoPath }
  // The publisher first looks for the video of "one" on the channel. It finds none, and an
  // ambiguous claim doesn't block a repetition.
  expect(await next.publisher.publish({ publicationId: 'two', ...repetition })).toMatchObject({
    status: 'published',
  })
})

test('of two computers with the same library, only one sends its Short, and both know it', async () => {
  const [one, other] = [await connectedRoom(), await connectedRoom()]
  const first = await one.publisher.publish({ publicationId: 'one', videoPath: one.videoPath })
  const post = { publicationId: 'one', videoPath: other.videoPath }
  // This room has no claim of the post. It recognises the video by its marker in the channel's
  // uploads list and reads it back instead of sending.
  expect(await other.publisher.publish(post)).toEqual(first)
  expect(youtube.videos).toHaveLength(1)
  // One whose number only begins alike is another post.
  const next = { publicationId: 'one-2', videoPath: await aVideoFile(other.data, 'tee') }
  expect(await other.publisher.publish(next)).toMatchObject({ status: 'published' })
  expect(youtube.videos).toHaveLength(2)
})

/**
 * Each resource carries a rejection reason, which must show up only where the upload was rejected.
 */
const video = (uploadStatus: string, privacyStatus = 'public', channelId = 'UC1') => ({
  snippet: { channelId },
  status: { uploadStatus, privacyStatus, rejectionReason: 'duplicate' },
})
// Privacy counts only once processing is over: private while "uploaded" is still processing,
// private when "processed" is a failure.
test.each([
  ['processed and public', video('processed'), 'published', null],
  ['still being processed', video('uploaded', 'private'), 'processing', null],
  ['rejected', video('rejected'), 'failed', 'YouTube hat den Upload rejected: duplicate.'],
  [
    'kept private',
    video('processed', 'private'),
    'failed',
    'YouTube bestätigt private statt public Sichtbarkeit.',
  ],
  [
    'on another channel',
    video('processed', 'public', 'UC2'),
    'failed',
    'YouTube hat den Upload nicht dem erwarteten Kanal zugeordnet.',
  ],
])('a video that is %s', (_name, resource, status, error) => {
  expect(verifyVideo(resource, 'UC1')).toEqual({ status, error })
})
