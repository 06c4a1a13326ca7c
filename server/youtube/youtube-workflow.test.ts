/*
 * Drives the Short workflow against a fake YouTube server and checks what ends up there and in the
 * records. A typical test opens a room, stores a publication, calls `enqueue`, then `release` if
 * the Short goes out by itself, and polls until the status settles. `youtube.treatment.mood` sees
 * a request before it is answered and may change the stored publication, kill the room or return a
 * failure; undefined lets the request through. The fake is shared by the whole run and reset
 * before each test, while rooms belong to one test and are closed after it.
 */
import { existsSync } from 'node:fs'
import { appendFile, copyFile, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { ChannelStatus } from '../../src/models/publishing/publication-types.ts'
import { startYoutube } from '../../tests/support/platforms/youtube.ts'
import { canMount, whileLocked } from '../../tests/support/read-only-disk.ts'
import {
  openYoutubeRoom,
  type YoutubeRoom,
  type YoutubeRoomOptions,
} from '../../tests/support/youtube-room.ts'
import { KeychainError } from '../core/secure-credentials.ts'
import { channelIssue } from '../publishing/channels/registry.ts'
import { hasActiveVideoWork } from '../publishing/video-services.ts'
import { reconcileDelay } from './read-backs.ts'
import { startWaitingShort } from './youtube-only-start.ts'

let youtube: Awaited<ReturnType<typeof startYoutube>>
let rooms: YoutubeRoom[] = []
beforeAll(async () => {
  youtube = await startYoutube()
})
// The arrays are emptied in place, so that anything holding the same array sees it empty too.
// Tests overwrite `mood` and the other two settings freely, because they are put back here.
beforeEach(() => {
  youtube.videos.length = 0
  youtube.calls.length = 0
  Object.assign(youtube.treatment, { mood: () => undefined, readsUntilProcessed: 0, isAudited: true })
})
afterEach(async () => {
  for (const room of rooms) await room.close()
  rooms = []
})
afterAll(() => youtube.stop())

async function openRoom(options: Partial<YoutubeRoomOptions> = {}): Promise<YoutubeRoom> {
  const room = await openYoutubeRoom({ youtube, ...options })
  rooms.push(room)
  // A room opened on existing data is not connected again, so it depends on the sign-in in the
  // keychain that is handed over. That lets a test check a restart, also one without a sign-in.
  if (!options.data) room.connect()
  return room
}

/** The person releases the Short by itself. */
function release(
  { workflow, store }: YoutubeRoom,
  { id, fingerprint }: StoredPublication,
  now = () => new Date().toISOString(),
) {
  const publicationOf = (each: string) => store.get<StoredPublication>('publication', each)
  // The workflow supplies `records` and `startPass`; the two named after the spread win over
  // fields of the same name. Passing `now` lets a test date the approval by its own clock.
  const parts = { ...workflow, publicationOf, now }
  return startWaitingShort(parts, id, { fingerprint, confirm: 'START_YOUTUBE_ONLY' })
}

const statusOf = ({ workflow }: YoutubeRoom, { id }: { id: string }) => workflow.status(id)?.status
const channel = (status: ChannelStatus) => ({ status })
/** With the other channels, under the rule of today. */
const beside = (fields: Partial<StoredPublication>): Partial<StoredPublication> => ({
  youtubeOnlyPreparation: false,
  youtubeStartPolicy: 'after-social-attempts',
  ...fields,
})

/**
 * A reel as it looks when sending has begun: the post is publishing and Instagram is still
 * preparing. The given fields come last, so they can replace these or add to them, as
 * `youtubeEnabled: false` does for a reel without YouTube.
 */
const beginningReel = (fields: Partial<StoredPublication> = {}) =>
  beside({
    status: 'publishing',
    instagramMediaType: 'reel',
    startedAt: new Date().toISOString(),
    channels: { instagram: channel('preparing') },
    ...fields,
  })

test('a Short alone waits for its user, goes out once, and is read back until it is public', async () => {
  youtube.treatment.readsUntilProcessed = 2
  const room = await openRoom()
  const publication = room.publication()
  // Enqueuing twice at once must leave one record, which the list of length one below proves.
  await Promise.all([room.workflow.enqueue(publication.id), room.workflow.enqueue(publication.id)])
  expect(room.workflow.history()).toMatchObject([
    { status: 'waiting-social', waitingReason: 'Wartet auf die ausdrückliche YouTube-only-Freigabe.' },
  ])
  const seen = new Set<unknown>()
  youtube.treatment.mood = () => void seen.add(statusOf(room, publication))
  release(room, publication)
  // The second release finds the approval and returns early; without that, the status check would
  // refuse it.
  release(room, publication)
  await expect.poll(() => statusOf(room, publication)).toBe('processing')
  // Nobody is asked to send what is on its way.
  expect([...seen]).not.toContain('rendered-waiting-social')
  await room.workflow.pump()
  await expect.poll(() => statusOf(room, publication)).toBe('published')
  expect(youtube.videos).toHaveLength(1)
  expect(room.workflow.status(publication.id)?.videoUrl).toBe(
    `https://www.youtube.com/shorts/${youtube.videos[0]?.id}`,
  )
  // The fingerprint is compared before the approval is looked at, so a stale one is refused even
  // when the Short is already public.
  expect(() => release(room, { ...publication, fingerprint: 'earlier' })).toThrow('gehört nicht zu dieser')
})

test('a thousand Shorts are listed without reading the post of each that is out', async () => {
  const room = await openRoom()
  const { id: publicationId } = room.publication()
  const records = [{ publicationId, status: 'published' }]
  await writeFile(join(room.data, 'youtube-workflow.json'), JSON.stringify({ version: 1, records }))
  const read = vi.spyOn(room.store, 'get')
  expect(room.workflow.history()).toMatchObject(records)
  expect(room.workflow.shortOf(publicationId)).toMatchObject(records[0]!)
  expect(read).not.toHaveBeenCalled()
})

test('a Short holds the program open before its upload, until it is stopped', async () => {
  const room = await openRoom()
  const publication = room.publication()
  await room.workflow.enqueue(publication.id)
  // Three readings are collected: before the release nothing is being sent, at the account check
  // the brand 'main' is, and once the post is cancelled it no longer is. Exactly three entries
  // also mean that the account was not looked at again after the stop.
  const seen = [room.workflow.sendingBrands()]
  // The sign-in is looked at before the video is made.
  youtube.treatment.mood = ({ name }) => {
    if (!name.endsWith('/channels')) return
    seen.push(room.workflow.sendingBrands())
    room.store.put('publication', { ...publication, cancelledAt: new Date().toISOString() })
    seen.push(room.workflow.sendingBrands())
  }
  release(room, publication)
  await expect.poll(() => statusOf(room, publication)).toBe('rendered-waiting-social')
  expect(seen).toEqual([[], ['main'], []])
})

test('damaged records stop every Short, and lists go on showing what they held', async () => {
  const room = await openRoom()
  const publication = room.publication()
  await room.workflow.enqueue(publication.id)
  // Cut off in the middle, so that parsing throws a SyntaxError. The lists still answer with the
  // state from before, while releasing and enqueuing fail with the parse error instead of starting
  // over from an empty file.
  await writeFile(join(room.data, 'youtube-workflow.json'), '{"records": [')
  expect(room.workflow.history()).toMatchObject([{ status: 'waiting-social' }])
  expect(room.workflow.revision()).toBeTruthy()
  expect(() => release(room, publication)).toThrow(SyntaxError)
  await expect(room.workflow.enqueue(publication.id)).rejects.toThrow(SyntaxError)
  expect(youtube.videos).toEqual([])
})

test('a second post with the same video says that YouTube had it already', async () => {
  const room = await openRoom()
  // The first round expects no `uploadedBefore` and the second expects true. Both posts have the
  // same `imageHashes`, so the second is matched to the first upload and reaches 'published'
  // without sending a video.
  for (const uploadedBefore of [undefined, true]) {
    const post = room.publication({ imageHashes: ['1', '2'] })
    await room.workflow.enqueue(post.id)
    release(room, post)
    await expect.poll(() => statusOf(room, post)).toBe('published')
    expect(room.workflow.status(post.id)?.uploadedBefore).toBe(uploadedBefore)
  }
  expect(youtube.videos).toHaveLength(1)
})

test('beside other channels, the video is made while they are sent, and uploaded when they are done', async () => {
  const room = await openRoom()
  // Enqueued first without a transport. From the next step on it is 'desktop', yet the upload
  // still waits for TikTok to finish; compare the test of what was prepared for the desktop
  // program.
  const publication = room.publication(
    beside({ status: 'ready', transport: undefined, channels: { tiktok: channel('ready') } }),
  )
  const { id } = publication
  await room.workflow.enqueue(id)
  expect(statusOf(room, publication)).toBe('waiting-social')

  const startedAt = new Date().toISOString()
  const sending = { ...publication, transport: 'desktop', status: 'publishing', startedAt } as const
  // TikTok is under way, which is enough to make the video but not to upload it. The further
  // enqueue after the render must not change that, as the empty video list shows.
  room.store.put('publication', { ...sending, channels: { tiktok: channel('submitting') } })
  await room.workflow.enqueue(id)
  await expect.poll(() => statusOf(room, publication)).toBe('rendered-waiting-social')
  await room.workflow.enqueue(id)
  expect(youtube.videos).toHaveLength(0)

  // An 'uncertain' outcome counts as a finished attempt too, so the Short goes out. The render
  // count of one shows that the waiting video was used.
  room.store.put('publication', {
    ...sending,
    status: 'uncertain',
    channels: { tiktok: channel('uncertain') },
  })
  await room.workflow.enqueue(id)
  await expect.poll(() => statusOf(room, publication)).toBe('published')
  expect(room.rendered).toHaveLength(1)
})

test('a Short that had not left when the computer fell asleep waits for its owner, hours later', async () => {
  const room = await openRoom()
  // Eight hours back, or 28,800,000 ms. With a start so long ago the Short isn't sent late; it
  // fails and is reported as 'slept'.
  const startedAt = new Date(Date.now() - 8 * 3_600_000).toISOString()
  const channels = { tiktok: channel('blocked') }
  const post = room.publication(beside({ status: 'blocked', transport: 'desktop', startedAt, channels }))
  await room.workflow.enqueue(post.id)
  await expect.poll(() => statusOf(room, post)).toBe('failed')
  expect(youtube.videos).toHaveLength(0)
  expect(channelIssue('youtube', room.workflow.status(post.id))).toMatchObject({ code: 'slept' })

  // With its post, it gets another time.
  const anew = { ...post, channels: { tiktok: channel('ready') } }
  // `anew` still carries the old `startedAt`. With the status 'scheduled' the failed Short returns
  // to waiting and loses its error; it goes out after the post begins again with a fresh start
  // time.
  room.store.put('publication', { ...anew, status: 'scheduled' })
  await room.workflow.enqueue(post.id)
  await room.workflow.pump()
  expect(room.workflow.status(post.id)).toMatchObject({ status: 'waiting-social', error: null })
  room.store.put('publication', { ...anew, status: 'publishing', startedAt: new Date().toISOString() })
  await room.workflow.enqueue(post.id)
  await expect.poll(() => statusOf(room, post)).toBe('published')
  expect(youtube.videos).toHaveLength(1)
})

test.each([
  {
    since: 'whose notes of what YouTube heard were lost in a move',
    async meanwhile({ data, restoreNotes }: YoutubeRoom) {
      await rm(join(data, 'dividaro-youtube-shorts.json'))
      restoreNotes()
    },
  },
  {
    since: 'and that still reads as begun beside its slides',
    meanwhile: ({ data }: YoutubeRoom, id: string) =>
      writeFile(join(data, 'publications', id, 'short-begun'), ''),
  },
])(
  'a Short that YouTube refused before its upload, $since, goes out with its post at the new time',
  async ({ meanwhile }) => {
    const room = await openRoom()
    const channels = { tiktok: channel('blocked') }
    const sent = () => ({ startedAt: new Date().toISOString() })
    const post = room.publication(beside({ status: 'blocked', transport: 'desktop', ...sent(), channels }))
    const reason = { errors: [{ reason: 'quotaExceeded' }], message: 'The quota is used up.' }
    // The refusal hits the request that opens the upload, before a part of the video is sent,
    // which is why sending again later cannot make a second Short.
    youtube.treatment.mood = ({ name }) =>
      name.startsWith('POST www.googleapis.com/upload') ? { status: 403, body: { error: reason } } : undefined
    await room.workflow.enqueue(post.id)
    await expect.poll(() => statusOf(room, post)).toBe('failed')
    youtube.treatment.mood = () => undefined
    // Whichever trace is lost or left over, the record must still read 'failed' and must not turn
    // into an unclear upload, which would keep the Short from going out at the new time.
    await meanwhile(room, post.id)
    expect(statusOf(room, post)).toBe('failed')

    const anew = { ...post, channels: { tiktok: channel('ready') } }
    room.store.put('publication', { ...anew, status: 'scheduled' })
    await room.workflow.enqueue(post.id)
    room.store.put('publication', { ...anew, status: 'publishing', ...sent() })
    await room.workflow.enqueue(post.id)
    await expect.poll(() => statusOf(room, post)).toBe('published')
  },
)

test('a Short that failed once it was released by itself stays at home while its post waits for a new time', async () => {
  const room = await openRoom()
  // The post started ten minutes ago and was cancelled 100 seconds later: 600,000 − 500,000 =
  // 100,000 ms.
  const [startedAt, cancelledAt] = [600_000, 500_000].map((ms) => new Date(Date.now() - ms).toISOString())
  const post = room.publication(
    beside({ status: 'blocked', startedAt, cancelledAt, channels: { tiktok: channel('blocked') } }),
  )
  await room.workflow.enqueue(post.id)
  // Without pictures the released Short fails. The post stored further down has its pictures
  // again, so what keeps the Short at home there is not their absence: the earlier release doesn't
  // carry over to the new time.
  room.store.put('publication', { ...post, imagePaths: [] })
  release(room, post)
  await expect.poll(() => statusOf(room, post)).toBe('failed')

  room.store.put('publication', { ...post, status: 'scheduled', channels: { tiktok: channel('ready') } })
  await room.workflow.enqueue(post.id)
  await room.workflow.pump()
  expect(statusOf(room, post)).toBe('waiting-social')
  expect(youtube.videos).toHaveLength(0)
})

test('who stops the others stops the Short, which then goes out only by itself', async () => {
  const room = await openRoom()
  const post = room.publication(beside({ status: 'ready', channels: { tiktok: channel('ready') } }))
  const startedAt = new Date().toISOString()
  const sending = { ...post, status: 'publishing', startedAt } as const
  // Dated one millisecond ahead, so the stop falls after `startedAt` even when both are taken in
  // the same millisecond. It returns what the store gives back, which is used again below.
  const cancel = () =>
    room.store.put('publication', {
      ...sending,
      status: 'blocked',
      cancelledAt: new Date(Date.now() + 1).toISOString(),
      channels: { tiktok: channel('blocked') },
    })
  cancel()
  await room.workflow.enqueue(post.id)
  await room.workflow.pump()
  expect(room.workflow.status(post.id)).toMatchObject({
    status: 'waiting-social',
    waitingReason: 'Von dir abgebrochen. Nichts wurde gesendet.',
  })
  // Waits until the clock is past the stop, so that the approval gets a later time than the
  // cancellation it takes back.
  await expect.poll(() => Date.now()).toBeGreaterThan(Date.parse(startedAt) + 10)
  release(room, post)
  await expect.poll(() => statusOf(room, post)).toBe('published')

  // A part of the next one is on its way already.
  youtube.videos.length = 0
  const next = { ...sending, id: 'next', fingerprint: 'next', imageHashes: ['next'] }
  // The stop comes with the first part of the video, the one whose range begins at byte 0. The
  // cancelled post is stored under the second id, and the upload must end there: the record fails
  // and no video appears.
  youtube.treatment.mood = ({ headers }) => {
    if (headers['content-range']?.startsWith('bytes 0-'))
      room.store.put('publication', { ...cancel(), id: next.id })
    return undefined
  }
  room.store.put('publication', { ...next, channels: { tiktok: channel('preparing') } })
  await room.workflow.enqueue(next.id)
  await expect.poll(() => statusOf(room, next)).toBe('failed')
  expect(youtube.videos).toHaveLength(0)
})

test.each([
  [1, 'rendered-waiting-social'],
  [2, 'rendered-waiting-social'],
  [3, 'failed'],
])('a Short that is stopped during look %i at its account stays at home', async (look, becomes) => {
  const room = await openRoom()
  const post = room.publication(
    beside({
      status: 'publishing',
      startedAt: new Date().toISOString(),
      channels: { tiktok: channel('preparing') },
    }),
  )
  // Counts the account checks of the whole test. A stop at the first or second leaves the Short
  // waiting to be released; at the third, the attempt ends as 'failed' instead. The counter passes
  // the chosen number once, so the stop is stored once, although the next Short has its account
  // checked too.
  let looks = 0
  youtube.treatment.mood = ({ name }) => {
    if (name.endsWith('/channels') && ++looks === look) {
      const cancelledAt = new Date().toISOString()
      room.store.put('publication', {
        ...post,
        status: 'blocked',
        cancelledAt,
        channels: { tiktok: channel('blocked') },
      })
    }
    return undefined
  }
  await room.workflow.enqueue(post.id)
  // One after another: once the next one is out, nothing of the first is under way.
  const next = room.publication()
  await room.workflow.enqueue(next.id)
  release(room, next)
  await expect.poll(() => statusOf(room, next)).toBe('published')
  expect(statusOf(room, post)).toBe(becomes)
  expect(room.workflow.history()).toContainEqual(
    expect.objectContaining({ publicationId: post.id, cancelled: true }),
  )
  expect(youtube.videos).toHaveLength(1)
})

test.each([
  { when: 'while its video was made', look: 1 },
  { when: 'once its video was made', look: 2 },
])(
  'the Short of a post that was stopped $when, and is prepared anew, waits with that and keeps nobody from deleting it',
  async ({ look }) => {
    const room = await openRoom()
    const startedAt = new Date().toISOString()
    const post = room.publication(
      beside({ status: 'publishing', startedAt, channels: { tiktok: channel('preparing') } }),
    )
    const stopped = { ...post, status: 'blocked', channels: { tiktok: channel('blocked') } } as const
    // Prepared anew, the post has no start time and no channel under way, so its Short has to fall
    // back to waiting.
    const anew = {
      ...post,
      status: 'ready',
      startedAt: null,
      channels: { tiktok: channel('ready') },
    } as const
    let looks = 0
    youtube.treatment.mood = ({ name }) => {
      // At look 1 the post is replaced by its new preparation while the film is being made; at
      // look 2 it is stopped first, and the new preparation follows after the render. `++looks`
      // stands behind the name check, so other requests aren't counted.
      if (name.endsWith('/channels') && ++looks === look)
        room.store.put('publication', look === 1 ? anew : { ...stopped, cancelledAt: startedAt })
      return undefined
    }
    await room.workflow.enqueue(post.id)
    // `toMatch` accepts a part of the text, so both 'waiting-social' and 'rendered-waiting-social'
    // pass.
    await expect.poll(() => statusOf(room, post)).toMatch('waiting-social')
    if (look === 2) {
      room.store.put('publication', anew)
      await room.workflow.enqueue(post.id)
    }
    expect(hasActiveVideoWork(room.workflow.history(), post.id)).toBe(false)

    room.store.put('publication', post)
    await room.workflow.enqueue(post.id)
    await expect.poll(() => statusOf(room, post)).toBe('published')
    expect(youtube.videos).toHaveLength(1)
  },
)

test.each([
  { when: 'is still being made', isKilled: false },
  { when: 'was being made as the service ended', isKilled: true },
])(
  'the Short of a stopped post that is prepared anew goes with that, also where it $when',
  async ({ isKilled }) => {
    let room = await openRoom()
    const startedAt = new Date().toISOString()
    const post = room.publication(
      beside({ status: 'publishing', startedAt, channels: { tiktok: channel('preparing') } }),
    )
    const anew = { ...post, status: 'ready', startedAt: null, channels: { tiktok: channel('ready') } }
    // Resolved from within the mood, which returns without waiting. Resolving with the promise of
    // `enqueue` makes `await isAnew` wait for that call to finish too.
    const { promise: isAnew, resolve } = Promise.withResolvers<unknown>()
    let looks = 0
    youtube.treatment.mood = ({ name }) => {
      if (!name.endsWith('/channels') || ++looks !== 2) return undefined
      room.store.put('publication', anew)
      // Storing comes before the kill, so the reopened room finds the post prepared anew while its
      // record dates from the interrupted work.
      if (isKilled) room.kill()
      resolve(isKilled || room.workflow.enqueue(post.id))
      return isKilled ? 'killed' : undefined
    }
    await room.workflow.enqueue(post.id)
    await isAnew
    if (isKilled) {
      room = await openRoom({ data: room.data, keychain: room.keychain })
      await room.workflow.recover()
      await expect.poll(() => statusOf(room, post)).toBe('waiting-social')
    }
    // Else it could neither be sent nor deleted.
    expect(hasActiveVideoWork(room.workflow.history(), post.id)).toBe(false)
    room.store.put('publication', post)
    await room.workflow.enqueue(post.id)
    await expect.poll(() => statusOf(room, post)).toBe('published')
    expect(youtube.videos).toHaveLength(1)
  },
)

test('a Short that was released by itself is on its way while its account is looked at, though its post is prepared anew', async () => {
  const room = await openRoom()
  const startedAt = new Date().toISOString()
  const channels = { tiktok: channel('preparing') }
  const post = room.publication(beside({ status: 'publishing', startedAt, channels }))
  const stopped = {
    ...post,
    status: 'blocked',
    cancelledAt: startedAt,
    channels: { tiktok: channel('blocked') },
  }
  const anew = { ...post, status: 'ready', startedAt: null, channels: { tiktok: channel('ready') } }
  let looks = 0
  let isActive: Promise<boolean> | undefined
  // The second check stops the post, so the film ends up waiting for a release. The third belongs
  // to the released upload: there the post is prepared anew, and whether work is active is asked
  // as soon as `enqueue` is done, since at the end the Short is already out.
  youtube.treatment.mood = ({ name }) => {
    if (!name.endsWith('/channels')) return undefined
    looks++
    if (looks === 2) room.store.put('publication', stopped)
    if (looks === 3) {
      room.store.put('publication', anew)
      const isOnItsWay = () => hasActiveVideoWork(room.workflow.history(), post.id)
      isActive = room.workflow.enqueue(post.id).then(isOnItsWay)
    }
    return undefined
  }
  await room.workflow.enqueue(post.id)
  await expect.poll(() => statusOf(room, post)).toBe('rendered-waiting-social')
  release(room, post)
  await expect.poll(() => statusOf(room, post)).toBe('published')
  expect(await isActive).toBe(true)
})

test('a Short that another post took over while its film was made is not sent by both', async () => {
  const room = await openRoom()
  const post = room.publication()
  // The post gives up YouTube during the account check, after the release was accepted. The record
  // ends as 'rendered', and no upload follows although an approval is stored.
  youtube.treatment.mood = ({ name }) => {
    if (name.endsWith('/channels')) room.store.put('publication', { ...post, youtubeEnabled: false })
    return undefined
  }
  await room.workflow.enqueue(post.id)
  release(room, post)
  await expect.poll(() => statusOf(room, post)).toBe('rendered')
  expect(youtube.videos).toHaveLength(0)
})

test('a Short that fails after its owner took the stop back does not read as stopped', async () => {
  const room = await openRoom()
  // Cancelled before it is released, so the approval stores this time as `takesBack`. When the
  // upload then fails with 503, the history must show a failure and not the stop that was
  // overridden.
  const post = room.publication({ cancelledAt: new Date().toISOString() })
  await room.workflow.enqueue(post.id)
  youtube.treatment.mood = ({ name }) => (name.includes('/upload/') ? { status: 503 } : undefined)
  release(room, post)
  await expect.poll(() => statusOf(room, post)).toBe('failed')
  expect(room.workflow.history()[0]).not.toHaveProperty('cancelled')
})

test('a Short that YouTube had refused before its owner stopped the other channels still says why', async () => {
  const room = await openRoom()
  youtube.treatment.mood = ({ name }) => (name.includes('/upload/') ? { status: 403 } : undefined)
  const post = room.publication(
    beside({
      status: 'publishing',
      startedAt: new Date().toISOString(),
      channels: { tiktok: channel('submitting') },
    }),
  )
  await room.workflow.enqueue(post.id)
  await expect.poll(() => statusOf(room, post)).toBe('failed')
  const cancelledAt = new Date(Date.now() + 1).toISOString()
  // The stop is dated after the failure. It must not hide why the Short failed, so `cancelled` has
  // to be absent from the history.
  room.store.put('publication', { ...post, status: 'blocked', cancelledAt })
  expect(room.workflow.history()[0]).not.toHaveProperty('cancelled')
})

test('one that was released by itself can be stopped until its last part, whatever the clock says', async () => {
  const room = await openRoom()
  const stop = (post: StoredPublication) =>
    // The clock was set back since.
    room.store.put('publication', { ...post, cancelledAt: '2020-01-01T00:00:00.000Z' })
  // Calls without a `content-range` header give the text 'undefined', which matches no range; they
  // can still be matched by name.
  const stopAt = (post: StoredPublication, moment: (call: { name: string; range: string }) => boolean) => {
    youtube.treatment.mood = ({ name, headers }) => {
      if (moment({ name, range: String(headers['content-range']) })) stop(post)
      return undefined
    }
  }
  const early = room.publication()
  stopAt(early, ({ name }) => name.endsWith('/channels'))
  await room.workflow.enqueue(early.id)
  release(room, early)
  await expect.poll(() => statusOf(room, early)).toBe('rendered-waiting-social')
  const late = room.publication()
  // Stops at the part that begins at byte 256 × 1024 = 262,144. By then the upload has begun, so
  // the record ends as 'failed'; the earlier one, stopped at the account check, goes back to
  // waiting.
  stopAt(late, ({ range }) => range.startsWith(`bytes ${256 * 1024}-`))
  await room.workflow.enqueue(late.id)
  release(room, late)
  await expect.poll(() => statusOf(room, late)).toBe('failed')
  // YouTube says nothing to a part of the video, or to the question what became of it.
  for (const part of ['silent', 'cut-before'] as const) {
    const slow = room.publication()
    // Resolved when a request is left hanging. For 'silent' that is the first part itself; for
    // 'cut-before' the first part is cut off, and a later request with a range gets no answer.
    const asked = Promise.withResolvers<void>()
    youtube.treatment.mood = ({ headers }) => {
      const range = headers['content-range']
      if (!range) return undefined
      const isLost = part === 'cut-before' && range.startsWith('bytes 0-')
      if (!isLost) asked.resolve()
      return isLost ? part : 'silent'
    }
    await room.workflow.enqueue(slow.id)
    release(room, slow)
    await asked.promise
    stop(slow)
    // The request is still open here, so the history shows `stopping` until the upload has been
    // given up.
    expect(room.workflow.history().at(-1)).toMatchObject({ publicationId: slow.id, stopping: true })
    await expect.poll(() => statusOf(room, slow)).toBe('failed')
  }
  expect(youtube.videos).toHaveLength(0)

  youtube.treatment.mood = () => undefined
  // The first approval held `takesBack: null`, so the stop counted although its date is older than
  // the approval. The new approval stores that same date, which marks this very stop as
  // overridden, and the Short goes out.
  release(room, stop(early))
  await expect.poll(() => statusOf(room, early)).toBe('published')
})

test('what was prepared for the desktop program goes out beside the other channels', async () => {
  const room = await openRoom()
  const publication = room.publication(beside({ status: 'ready', channels: { tiktok: channel('ready') } }))
  await room.workflow.enqueue(publication.id)
  room.store.put('publication', {
    ...publication,
    status: 'publishing',
    startedAt: new Date().toISOString(),
    channels: { tiktok: channel('submitting') },
  })
  await room.workflow.enqueue(publication.id)
  await expect.poll(() => statusOf(room, publication)).toBe('published')
})

test('a reel gets its video whatever becomes of the YouTube sign-in; a Short alone costs no render then', async () => {
  const room = await openRoom()
  // With the sign-in revoked, the YouTube part of the reel fails, yet its film is rendered,
  // because Instagram needs it. The second argument of `renderedVideo` must fit the post; 'tee'
  // doesn't, and the call rejects.
  youtube.revoke()
  const reel = room.publication(beginningReel())
  await room.workflow.enqueue(reel.id)
  await expect.poll(() => statusOf(room, reel)).toBe('failed')
  expect(await room.workflow.renderedVideo(reel.id)).toMatchObject({ width: 1080, hasAudio: true })
  await expect(room.workflow.renderedVideo(reel.id, 'tee')).rejects.toThrow('gehört nicht zu dieser')

  const short = room.publication()
  await room.workflow.enqueue(short.id)
  release(room, short)
  await expect.poll(() => statusOf(room, short)).toBe('failed')
  expect(room.workflow.status(short.id)).toMatchObject({
    retry: true,
    authFailure: true,
    failurePhase: 'before-upload',
  })
  // Still the one render of the reel: for a Short alone, the failed sign-in is noticed before a
  // film is made.
  expect(room.rendered).toHaveLength(1)

  // Reads the history again at each call, since the advice depends on the current state of the
  // account and changes after `connect`, without the Short being sent again.
  const told = () =>
    channelIssue(
      'youtube',
      room.workflow.history().find(({ publicationId }) => publicationId === short.id),
    )
  expect(told()).toMatchObject({ kind: 'reconnect' })
  room.connect()
  expect(told()).toMatchObject({ code: 'signed-in-again', kind: 'retry-safe' })
})

test('a Short whose channel was removed asks for it until it is connected again', async () => {
  const room = await openRoom()
  const short = room.publication()
  await room.workflow.enqueue(short.id)
  room.accounts.unlink('UCkaffee1234')
  release(room, short)
  await expect.poll(() => statusOf(room, short)).toBe('failed')
  const kind = () => channelIssue('youtube', room.workflow.history()[0])?.kind
  const isOut = () => room.accounts.isSignedOut('UCkaffee1234', 'main')
  expect([kind(), isOut()]).toEqual(['reconnect', true])
  room.connect()
  expect([kind(), isOut()]).toEqual(['retry-safe', false])
})

/**
 * `told` is what the issue becomes after a new sign-in. A refusal before the upload can be tried
 * again; one amid the parts stays 'unknown', because YouTube may have received the video. `isOut`
 * is false for the missing right, since the sign-in itself still works there.
 */
const refusals: { name: string; mood: typeof youtube.treatment.mood; told: string; isOut: boolean }[] = [
  {
    name: 'before the upload, for want of a right',
    mood: ({ name }) =>
      name.startsWith('POST') && name.includes('/upload/')
        ? { status: 403, body: { error: { errors: [{ reason: 'insufficientPermissions' }] } } }
        : undefined,
    told: 'retry-safe',
    isOut: false,
  },
  {
    name: 'in the midst of the upload, as its owner took the permission back',
    mood({ name }) {
      if (name.startsWith('PUT')) youtube.revoke()
      return undefined
    },
    told: 'unknown',
    isOut: true,
  },
]
test.each(refusals)(
  'a Short that YouTube refused $name asks for a sign-in until there is one',
  async ({ mood, told, isOut }) => {
    const room = await openRoom()
    const short = room.publication()
    await room.workflow.enqueue(short.id)
    youtube.treatment.mood = mood
    release(room, short)
    await expect.poll(() => statusOf(room, short)).toMatch(/failed|upload-ambiguous/)
    const kind = () => channelIssue('youtube', room.workflow.history()[0])?.kind
    expect(kind()).toBe('reconnect')
    // There, its owner is asked to sign in.
    expect(room.accounts.isSignedOut('UCkaffee1234', 'main')).toBe(isOut)
    room.connect()
    expect(kind()).toBe(told)
  },
)

test('an upload that outlasts its token asks for a look at YouTube, not for a sign-in that still works', async () => {
  const room = await openRoom()
  const short = room.publication()
  await room.workflow.enqueue(short.id)
  // The parts are refused with 401, but the sign-in is not revoked and a token can still be
  // renewed, so 'reconnect' would send the owner the wrong way.
  youtube.treatment.mood = ({ name }) => (name.startsWith('PUT') ? { status: 401 } : undefined)
  release(room, short)
  await expect.poll(() => statusOf(room, short)).toBe('upload-ambiguous')
  expect(channelIssue('youtube', room.workflow.history()[0])?.kind).toBe('unknown')
})

test('a reel without YouTube is rendered and never uploaded; its video moves with the library', async () => {
  const room = await openRoom()
  const reel = room.publication(beginningReel({ youtubeEnabled: false }))
  await room.workflow.enqueue(reel.id)
  await expect.poll(() => statusOf(room, reel)).toBe('rendered')
  expect(youtube.calls).toEqual([])
  const photos = room.publication({ youtubeEnabled: false })
  expect(await room.workflow.enqueue(photos.id)).toBeNull()

  room.kill()
  const data = `${room.data}-elsewhere`
  // The library is moved while no service runs on it. The path found afterwards must contain the
  // new directory; a path stored in full would still lead to the old one.
  await rename(room.data, data)
  const { workflow } = await openRoom({ data })
  const found = await workflow.renderedVideo(reel.id)
  expect(found?.path).toContain(data)

  // Cleared away since. Whoever sends the reel gets its film all the same.
  await rm(String(found?.path))
  // The first question answers null, and later ones get the film once it has been made again. The
  // equal `sha256` shows that the same pictures give the same bytes.
  expect(await workflow.renderedVideo(reel.id)).toBeNull()
  await expect.poll(() => workflow.renderedVideo(reel.id)).toMatchObject({ sha256: found?.sha256 })
})

test('no other post, reel or look at a channel waits while a Short is uploaded on a slow line', async () => {
  youtube.treatment.readsUntilProcessed = 100
  const until = (isTrue: () => unknown) => vi.waitUntil(isTrue, { timeout: 30_000 })
  // Just these two are faked, so dates go on in real time while the test decides when a scheduled
  // look comes.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const room = await openRoom()
  const [earlier, slow] = [room.publication(), room.publication()]
  for (const { id } of [earlier, slow]) await room.workflow.enqueue(id)
  release(room, earlier)
  await until(() => statusOf(room, earlier) === 'processing')
  const isPart = (name: string) => name.startsWith('PUT')
  youtube.treatment.mood = ({ name }) => (isPart(name) ? 'silent' : undefined)
  const partsBefore = youtube.calls.filter(isPart).length
  release(room, slow)
  await until(() => youtube.calls.filter(isPart).length > partsBefore)
  // The next look at the earlier one is due.
  vi.advanceTimersByTime(10_000)

  const reel = room.publication(beginningReel())
  await room.workflow.enqueue(reel.id)
  await until(() => room.workflow.renderedVideo(reel.id))
  await room.publisher.verifyAccount({})
  expect(statusOf(room, slow)).toBe('uploading')

  youtube.treatment.mood = () => undefined
  room.store.put('publication', { ...slow, cancelledAt: new Date().toISOString() })
  await until(() => statusOf(room, slow) === 'failed')
})

test('a reel whose film could not be made gets it once it is continued', async () => {
  const room = await openRoom()
  const reel = room.publication(beginningReel({ youtubeEnabled: false, desktopToken: 'first' }))
  const outputRoot = join(room.data, 'youtube-videos')
  // A plain file where the output directory belongs makes the render fail.
  await writeFile(outputRoot, 'in the way')
  await room.workflow.enqueue(reel.id)
  await expect.poll(() => statusOf(room, reel)).toBe('failed')
  const ask = () => room.workflow.renderedVideo(reel.id)
  // `then(String, String)` turns result and rejection alike into text, so the poll can go on until
  // the error shows.
  await expect.poll(() => ask().then(String, String)).toContain('Error')
  await rm(outputRoot)
  // A new `desktopToken` marks the post as continued. With it, asking for the film is enough to
  // have it made; the test does not enqueue again.
  room.store.put('publication', { ...reel, desktopToken: 'second' })
  await expect.poll(ask).toMatchObject({ width: 1080, hasAudio: true })
  expect(statusOf(room, reel)).toBe('rendered')
})

test('a Short that YouTube keeps private is reported with its address, until its owner makes it public there', async () => {
  youtube.treatment.isAudited = false
  // Added to the real time at each call of `now`, so the test can jump ahead: 2 × 3,600,000 ms is
  // two hours.
  let laterMs = 0
  const room = await openRoom({ now: () => new Date(Date.now() + laterMs).toISOString() })
  const publication = room.publication()
  await room.workflow.enqueue(publication.id)
  release(room, publication)
  await expect.poll(() => statusOf(room, publication)).toBe('failed')
  expect(room.workflow.status(publication.id)).toMatchObject({
    retry: false,
    videoUrl: `https://www.youtube.com/shorts/${youtube.videos[0]?.id}`,
  })

  const [video] = youtube.videos
  // The owner's change happens at YouTube alone. A look that is cut off must leave the old advice
  // in place, and the next one that gets through finds the Short public.
  Object.assign(video?.status, { privacyStatus: 'public' })
  laterMs = 2 * 3_600_000
  youtube.treatment.mood = () => 'cut-before'
  await room.workflow.pump()
  expect(channelIssue('youtube', room.workflow.history()[0])?.code).toBe('hidden-short')
  youtube.treatment.mood = () => undefined
  await room.workflow.pump()
  expect(statusOf(room, publication)).toBe('published')
  expect(youtube.videos).toHaveLength(1)
})

test('a Short that YouTube works on is looked at soon, also while an earlier private one is looked at each hour', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const room = await openRoom()
  const send = async (imageHashes: string[]) => {
    const post = room.publication({ imageHashes })
    await room.workflow.enqueue(post.id)
    release(room, post)
    return post
  }
  youtube.treatment.isAudited = false
  const hidden = await send(['hidden-1', 'hidden-2'])
  await expect.poll(() => statusOf(room, hidden)).toBe('failed')
  await room.workflow.recover()
  await room.workflow.pump()
  await vi.advanceTimersByTimeAsync(10_000)

  Object.assign(youtube.treatment, { isAudited: true, readsUntilProcessed: 3 })
  const next = await send(['next-1', 'next-2'])
  await expect.poll(() => statusOf(room, next)).toBe('processing')
  await expect
    .poll(async () => {
      // Each try moves the timers by ten seconds. Waiting out an hour would take 360 tries, so the
      // new Short must be looked at by a shorter interval than the private one.
      await vi.advanceTimersByTimeAsync(10_000)
      return statusOf(room, next)
    })
    .toBe('published')
})

// The service dies as it sends a request, or after YouTube has worked it off.
test.each(['cut-before', 'killed'] as const)(
  'killed at every step (%s), the service never uploads twice, and its record says what is there',
  async (mood) => {
    const outcomes: string[] = []
    // Each round clears the fake, opens a new room and strikes at the request numbered `step`. If
    // a round reaches past the last request, nothing dies and the Short is simply published, which
    // is why the wait below is a race.
    for (let step = 1; step <= 12; step += 1) {
      youtube.videos.length = 0
      youtube.calls.length = 0
      const room = await openRoom()
      const publication = room.publication()
      await room.workflow.enqueue(publication.id)
      const { promise: death, resolve: die } = Promise.withResolvers<void>()
      youtube.treatment.mood = ({ number }) => {
        if (number !== step) return undefined
        if (mood === 'cut-before') room.kill()
        die()
        return mood
      }
      release(room, publication)
      await Promise.race([death, expect.poll(() => statusOf(room, publication)).toBe('published')])
      // Waits for requests that YouTube is still working off, so that a video arriving late is in
      // the list before the restart.
      await expect.poll(youtube.isBusy).toBe(false)
      room.kill()
      youtube.treatment.mood = () => undefined

      const next = await openRoom({ data: room.data, keychain: room.keychain })
      await next.workflow.recover()
      // What is unclear is looked for on its channel, and found if it is there.
      const isSettled = () =>
        statusOf(next, publication) === 'upload-ambiguous'
          ? youtube.videos.length === 0 && youtube.calls.at(-1)?.endsWith('playlistItems')
          : ['published', 'failed'].includes(String(statusOf(next, publication)))
      // An unclear upload is settled only when no video exists and the last call looked through
      // the channel's list. If there is a video, the record has to leave that state.
      await expect.poll(isSettled).toBe(true)
      const { status, providerVideoId } = next.workflow.status(publication.id) ?? {}
      expect(youtube.videos.length, `step ${step}`).toBeLessThanOrEqual(1)
      if (status === 'published') expect(providerVideoId).toBe(youtube.videos[0]?.id)
      if (status === 'failed') expect(youtube.videos).toHaveLength(0)
      outcomes.push(String(status))
    }
    // Two checks of the account, the channel's own check, the upload itself, and the look at it.
    const stages = ['published', 'failed', 'upload-ambiguous', 'published']
    // Drops an outcome equal to the one before it, so a run such as published, published, failed
    // shrinks to published, failed. What is checked is the order of the stages, not how many
    // requests each has.
    expect(outcomes.filter((outcome, index) => outcome !== outcomes[index - 1])).toEqual(stages)
  },
)

test('what a phone and the computer send at once is one Short, although each has drawn the slides itself', async () => {
  const room = await openRoom()
  const post = async (fields: Partial<StoredPublication>) => {
    const publication = room.publication(fields)
    await room.workflow.enqueue(publication.id)
    release(room, publication)
    return publication
  }
  // Two posts are sent side by side, and the equal `drawnHash` makes them one film. A changed
  // hash, as in the corrected slides, gives a second video.
  const both = await Promise.all([post({ drawnHash: 'slides' }), post({ drawnHash: 'slides' })])
  for (const each of both) await expect.poll(() => statusOf(room, each)).toBe('published')
  expect(youtube.videos).toHaveLength(1)

  const corrected = await post({ drawnHash: 'corrected slides' })
  await expect.poll(() => statusOf(room, corrected)).toBe('published')
  expect(youtube.videos).toHaveLength(2)
})

test('two posts with the same film follow its one upload, and both end when its owner deletes it early', async () => {
  let minutes = 0
  const room = await openRoom({ now: () => new Date(Date.now() + minutes * 60_000).toISOString() })
  const post = async () => {
    const publication = room.publication({ imageHashes: ['same', 'film'] })
    await room.workflow.enqueue(publication.id)
    release(room, publication)
    return publication
  }
  youtube.treatment.readsUntilProcessed = 99
  const first = await post()
  await expect.poll(() => statusOf(room, first)).toBe('processing')
  const second = await post()
  await expect.poll(() => statusOf(room, second)).toBe('processing')
  youtube.remove(String(youtube.videos[0]?.id))
  const states = async () => {
    await room.workflow.pump()
    return [first, second].map((each) => statusOf(room, each))
  }
  // Perhaps YouTube merely doesn't list it yet.
  expect(await states()).toEqual(['processing', 'processing'])
  // A look from before it was deleted may still come back.
  const later = () => {
    // Each try moves the clock eleven minutes on: a deletion is believed once some time has
    // passed, and not at the first look that finds nothing.
    minutes += 11
    return states()
  }
  await expect.poll(later).toEqual(['failed', 'failed'])
  for (const { id } of [first, second]) {
    const { youtubeDeletionReport } = room.store.get<StoredPublication>('publication', id) ?? {}
    expect(youtubeDeletionReport).toMatchObject({ providerVideoId: youtube.videos[0]?.id })
  }

  youtube.treatment.readsUntilProcessed = 0
  const third = await post()
  await expect.poll(() => statusOf(room, third)).toBe('published')
  // Removed videos stay in this list, so its length counts uploads: the third post sends the film
  // again because the first video was known to be deleted.
  expect(youtube.videos).toHaveLength(2)
  // Nobody told the studio of this.
  youtube.remove(String(youtube.videos[1]?.id))
  const fourth = await post()
  await expect.poll(() => statusOf(room, fourth)).toBe('published')
  // The fourth post must notice that the second video is gone before it relies on it. In doing so
  // it also leaves a deletion report on the third post, which had shown that video.
  expect(youtube.videos).toHaveLength(3)
  expect(room.store.get<StoredPublication>('publication', third.id)?.youtubeDeletionReport).toBeTruthy()
})

test.each([
  { minutes: 50, answers: 0, becomes: 'published' },
  { minutes: 50, answers: 2, becomes: 'published' },
  { minutes: 70, answers: 0, becomes: 'failed' },
])(
  'a Short that the keychain holds up for $minutes minutes, after $answers answers, is $becomes',
  async ({ minutes, answers, becomes }) => {
    let passed = 0
    const room = await openRoom({ now: () => new Date(Date.now() + passed * 60_000).toISOString() })
    const publication = room.publication()
    await room.workflow.enqueue(publication.id)
    // Taken off its object, so it is called through `get.call` to keep `this`. The function set
    // below lets the first `answers` reads through and throws on the next: with 2, the first and
    // second succeed and the third fails.
    const { get } = room.keychain
    let looks = 0
    room.keychain.get = (account) => {
      if (looks++ < answers) return get.call(room.keychain, account)
      throw new KeychainError()
    }
    release(room, publication)
    // First right after the release, then once the minutes have passed. 50 minutes are still borne
    // and 70 are not, so the patience ends somewhere between.
    for (const at of [0, minutes]) {
      passed = at
      looks = 0
      // A look that was under way may be the one that gives up.
      const hasLooked = () => looks > answers || statusOf(room, publication) === 'failed'
      await expect.poll(() => room.workflow.pump().then(hasLooked)).toBe(true)
    }
    room.keychain.get = get
    await expect.poll(() => room.workflow.pump().then(() => statusOf(room, publication))).toBe(becomes)
    // Even after giving up, the account stays 'connected', because a keychain that didn't answer
    // says nothing about the sign-in.
    expect(room.accounts.list().accounts).toMatchObject([{ connectionState: 'connected' }])
    expect(youtube.videos).toHaveLength(becomes === 'published' ? 1 : 0)
  },
)

test('a Short whose sign-in the keychain keeps to itself asks for a new one, as do the settings', async () => {
  let passed = 0
  const room = await openRoom({ now: () => new Date(Date.now() + passed * 60_000).toISOString() })
  const short = room.publication()
  await room.workflow.enqueue(short.id)
  const { get } = room.keychain
  // Unlike in the test before, the error carries a code, and the outcome differs: after 70 minutes
  // the channel counts as signed out.
  const refuse = vi.fn(() => {
    throw new KeychainError(-25_293)
  })
  room.keychain.get = refuse
  release(room, short)
  await expect.poll(() => room.workflow.pump().then(() => refuse.mock.calls.length)).toBeGreaterThan(0)
  passed = 70
  await expect.poll(() => room.workflow.pump().then(() => statusOf(room, short))).toBe('failed')
  const kind = () => channelIssue('youtube', room.workflow.history()[0])?.kind
  const isOut = () => room.accounts.isSignedOut('UCkaffee1234', 'main')
  expect([kind(), isOut()]).toEqual(['reconnect', true])
  room.keychain.get = get
  passed = 71
  room.connect()
  expect([kind(), isOut()]).toEqual(['retry-safe', false])
})

test('a locked keychain, which may ask its owner each time, is looked at once a minute', async () => {
  const room = await openRoom()
  const publication = room.publication()
  await room.workflow.enqueue(publication.id)
  let looks = 0
  room.keychain.get = () => {
    looks++
    throw new KeychainError()
  }
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  release(room, publication)
  // Moves the faked timers ten seconds at a time. `setImmediate` isn't faked, so the fifty turns
  // after each step give work that was started time to run before the next.
  async function pass(seconds: number, happens = () => {}) {
    for (let passed = 0; passed < seconds; passed += 10) {
      vi.advanceTimersByTime(10_000)
      happens()
      for (let turn = 0; turn < 50; turn++) await new Promise(setImmediate)
    }
  }
  // Other posts change meanwhile.
  await pass(50, () => void room.workflow.pump())
  // Counting begins after these fifty seconds, so reads from the release and the pumps are left
  // out. In the next sixty, one read is allowed although the timers advance six times.
  looks = 0
  await pass(60)
  expect(looks).toBe(1)
})

test.each([
  ['whose channel was disconnected', (room: YoutubeRoom) => room.keychain.clear()],
  ['that YouTube takes days for', () => {}],
])('a Short %s is unclear after a day, until YouTube tells what became of it', async (_name, happens) => {
  let days = 0
  const room = await openRoom({ now: () => new Date(Date.now() + days * 86_400_000).toISOString() })
  youtube.treatment.readsUntilProcessed = 99
  const publication = room.publication()
  await room.workflow.enqueue(publication.id)
  release(room, publication)
  await expect.poll(() => statusOf(room, publication)).toBe('processing')
  happens(room)
  await room.workflow.pump()
  expect(statusOf(room, publication)).toBe('processing')
  // Two days are past the limit, so what was 'processing' becomes unclear without word from
  // YouTube. By the third day the video is processed and the sign-in is there, and a further look
  // settles it.
  days = 2
  await expect
    .poll(() => room.workflow.pump().then(() => statusOf(room, publication)))
    .toBe('upload-ambiguous')
  for (const { status } of youtube.videos) status.uploadStatus = 'processed'
  room.connect()
  days = 3
  await expect.poll(() => room.workflow.pump().then(() => statusOf(room, publication))).toBe('published')
})

test('a service that comes back without a network knows that the Short is there, and confirms it later', async () => {
  const room = await openRoom()
  const publication = room.publication()
  await room.workflow.enqueue(publication.id)
  // Matches the look at the video after its upload. Dying there means that the upload is complete
  // while its confirmation is still open.
  const isLook = (name: string) => name === 'GET www.googleapis.com/youtube/v3/videos'
  youtube.treatment.mood = ({ name }) => (isLook(name) ? 'killed' : undefined)
  release(room, publication)
  await expect.poll(() => youtube.calls.some(isLook) && !youtube.isBusy()).toBe(true)
  room.kill()

  youtube.treatment.mood = () => 'cut-before'
  const next = await openRoom({ data: room.data, keychain: room.keychain })
  await next.workflow.recover()
  expect(next.workflow.status(publication.id)).toMatchObject({
    status: 'uploaded',
    videoUrl: `https://www.youtube.com/shorts/${youtube.videos[0]?.id}`,
  })
  youtube.treatment.mood = () => undefined
  await expect.poll(() => next.workflow.pump().then(() => statusOf(next, publication))).toBe('published')
})

/**
 * For 'bytes 0-99/100' the last byte is 99, and 99 + 1 equals the total of 100, so it is the last
 * part; 'bytes 0-99/300' is not. Without a header the first side is NaN, which equals nothing.
 */
const isLastPart = (range = '') => Number(range.split(/[-/]/)[1]) + 1 === Number(range.split('/')[1])

/** A Short that arrived just as the service was killed, ten days after it was prepared. */
async function killedOnArrival(now: () => string, tenDaysPass: () => void) {
  const room = await openRoom({ now })
  const publication = room.publication({ imageHashes: ['one', 'two'] })
  await room.workflow.enqueue(publication.id)
  // Between enqueue and release, so the upload happens long after the record was created.
  // `release` gets the same clock, or the approval would be dated ten days earlier.
  tenDaysPass()
  youtube.treatment.mood = ({ headers }) => (isLastPart(headers['content-range']) ? 'killed' : undefined)
  release(room, publication, now)
  await expect.poll(() => youtube.videos.length === 1 && !youtube.isBusy()).toBe(true)
  room.kill()
  return { publication, data: room.data, keychain: room.keychain }
}

test('a Short that arrived just as the service was killed is found on its channel, as soon as there is a network', async () => {
  let days = 0
  const now = () => new Date(Date.now() + days * 86_400_000).toISOString()
  const { publication, ...left } = await killedOnArrival(now, () => (days = 10))

  youtube.treatment.mood = () => 'cut-before'
  const next = await openRoom({ ...left, now })
  const callsBefore = youtube.calls.length
  await next.workflow.recover()
  await expect.poll(() => youtube.calls.length > callsBefore && !youtube.isBusy()).toBe(true)
  youtube.treatment.mood = () => undefined
  await expect.poll(() => next.workflow.pump().then(() => statusOf(next, publication))).toBe('published')
  expect(next.workflow.status(publication.id)).toMatchObject({
    videoUrl: `https://www.youtube.com/shorts/${youtube.videos[0]?.id}`,
  })
  expect(youtube.videos).toHaveLength(1)
})

test.each([
  { name: 'sent again', isRepeated: true },
  { name: 'sent again and found before that leaves', isRepeated: true, isFoundFirst: true },
  { name: 'posted with other texts', isRepeated: false },
  { name: 'posted anew while YouTube lists nothing', isRepeated: false, isLate: true },
  { name: 'posted anew meanwhile and again', isRepeated: false, isLate: true, isThird: true },
])('a Short that arrived unheard and is $name doesn’t appear twice', async (how) => {
  const { isRepeated, isFoundFirst, isLate, isThird } = how
  let days = 0
  const now = () => new Date(Date.now() + days * 86_400_000).toISOString()
  const { publication: first, ...left } = await killedOnArrival(now, () => (days = 10))
  // YouTube answers, but with an empty list, as if the Short weren't listed yet. That doesn't
  // prove that nothing arrived, so the record must stay unclear.
  const listsNothing = ({ name }: { name: string }) =>
    name.endsWith('/playlistItems') ? { status: 200, body: { items: [] } } : undefined
  youtube.treatment.mood = listsNothing
  const next = await openRoom({ ...left, now })
  await next.workflow.recover()
  await expect.poll(() => youtube.calls.at(-1)?.endsWith('/playlistItems') && !youtube.isBusy()).toBe(true)

  if (!isLate) youtube.treatment.mood = () => undefined
  const repeats = isRepeated ? { republishOf: first.id, republishRequestId: 'again' } : {}
  const second = next.publication({ imageHashes: ['one', 'two'], ...repeats })
  if (isFoundFirst) {
    days = 11
    await expect.poll(() => next.workflow.pump().then(() => statusOf(next, first))).toBe('published')
  }
  await next.workflow.enqueue(second.id)
  release(next, second, now)
  const both = () => [first, second].map((each) => statusOf(next, each))
  if (isLate) {
    // With the list still empty, the second post must not upload the same film on its own account;
    // it becomes unclear like the first.
    await expect.poll(both).toEqual(['upload-ambiguous', 'upload-ambiguous'])
    youtube.treatment.mood = () => undefined
    // With a third post the clock stays where it is: its own search finds the video and settles
    // the other two.
    if (!isThird) days = 11
  }
  if (isThird) {
    // It is found for all three.
    const again = { republishOf: second.id, republishRequestId: 'again' }
    const third = next.publication({ imageHashes: ['one', 'two'], ...again })
    await next.workflow.enqueue(third.id)
    release(next, third, now)
    await expect.poll(() => statusOf(next, third)).toBe('published')
  }
  await expect.poll(() => next.workflow.pump().then(both)).toEqual(['published', 'published'])
  expect(next.workflow.status(second.id)).toMatchObject({
    uploadedBefore: true,
    providerVideoId: youtube.videos[0]?.id,
  })
  expect(youtube.videos).toHaveLength(1)
})

test.each([
  { notes: 'a Short whose notes', isListed: true },
  { notes: 'a Short whose notes, from before it was prepared,', isListed: false },
])(
  '$notes a backup or a cloud folder brought back older is unclear, and not sent again, also without a sign-in',
  async ({ isListed }) => {
    const room = await openRoom()
    const first = room.publication()
    await room.workflow.enqueue(first.id)
    release(room, first)
    await expect.poll(() => statusOf(room, first)).toBe('published')
    const second = room.publication({ imageHashes: ['another'] })
    // Decides whether the older notes know the second Short: listed, they show it as waiting;
    // otherwise they have no record of it.
    if (isListed) await room.workflow.enqueue(second.id)
    const notes = ['youtube-workflow.json', 'dividaro-youtube-shorts.json'].map((name) =>
      join(room.data, name),
    )
    // Copied before the second Short is sent and put back after the kill, so the notes are silent
    // about an upload that did take place.
    for (const file of notes) await copyFile(file, `${file}.older`)
    await room.workflow.enqueue(second.id)
    release(room, second)
    await expect.poll(() => statusOf(room, second)).toBe('published')
    room.kill()

    for (const file of notes) await rename(`${file}.older`, file)
    // As on another computer: a try that fails there would count as nothing sent.
    room.keychain.clear()
    const next = await openRoom({ data: room.data, keychain: room.keychain })
    next.restoreNotes()
    await next.workflow.recover()
    expect(() => release(next, second)).toThrow('muss geprüft werden')
    expect(next.workflow.status(second.id)).toMatchObject({ status: 'upload-ambiguous', retry: false })
    expect(youtube.videos).toHaveLength(2)
  },
)

test('a rendered video that was changed while it waited is never uploaded', async () => {
  const room = await openRoom()
  const startedAt = new Date().toISOString()
  const publication = room.publication(
    beside({ status: 'publishing', startedAt, channels: { tiktok: channel('submitting') } }),
  )
  await room.workflow.enqueue(publication.id)
  // Makes the film wait while TikTok is being sent, as the upload would otherwise begin beside it.
  // It has to be set before the render is done.
  room.workflow.records.update(publication.id, { parallelUpload: false })
  await expect.poll(() => statusOf(room, publication)).toBe('rendered-waiting-social')
  // One added byte is enough. The restart notices that the file has changed and fails the record,
  // though TikTok is still being sent.
  await appendFile(String(room.workflow.records.find(publication.id)?.videoPath), 'x')
  room.kill()
  const next = await openRoom({ data: room.data, keychain: room.keychain })
  await next.workflow.recover()
  expect(next.workflow.status(publication.id)).toMatchObject({
    status: 'failed',
    error: 'Das vorbereitete YouTube-Video wurde verändert. Kein Upload.',
  })
})

test.runIf(canMount)(
  'a Short that arrived while nothing could be stored is known once that works',
  async () => {
    const room = await openRoom()
    const publication = room.publication()
    const files = ['youtube-workflow.json', 'dividaro-youtube-shorts.json'].map((name) =>
      join(room.data, name),
    )
    const { promise, resolve: unlock } = Promise.withResolvers<void>()
    let locked: Promise<unknown> | undefined
    // Locks both files at the first part and, through `??=`, not again at later ones. They stay
    // locked until `unlock` is called.
    youtube.treatment.mood = ({ name }) => {
      if (name.startsWith('PUT'))
        locked ??= Promise.all(files.map((file) => whileLocked(file, () => promise)))
      return undefined
    }
    await room.workflow.enqueue(publication.id)
    release(room, publication)
    await expect.poll(() => youtube.calls.at(-1)).toContain('GET')
    await expect.poll(() => youtube.videos.length).toBe(1)
    // Keeps the files locked for half a second after the video has arrived, so the service has to
    // hold on to the result and store it later.
    await new Promise((go) => setTimeout(go, 500))
    unlock()
    await locked
    await expect.poll(() => statusOf(room, publication)).toBe('published')
    expect(youtube.videos).toHaveLength(1)
  },
)

test.runIf(canMount)(
  'a Short that the disk refused before its upload reads as not sent, and its film goes out with the next post',
  async () => {
    const room = await openRoom()
    const publication = room.publication()
    const { promise, resolve: unlock } = Promise.withResolvers<void>()
    let locked: Promise<void> | undefined
    youtube.treatment.mood = ({ name }) => {
      const claims = join(room.data, 'dividaro-youtube-shorts.json')
      // Locks the notes once they exist, while the account is checked, so the attempt cannot be
      // written down and no upload may start.
      if (name.includes('channels') && existsSync(claims)) locked ??= whileLocked(claims, () => promise)
      return undefined
    }
    await room.workflow.enqueue(publication.id)
    release(room, publication)
    await expect.poll(() => statusOf(room, publication)).toBe('failed')
    expect(room.workflow.status(publication.id)).toMatchObject({
      failurePhase: 'before-upload',
      error: expect.stringContaining('schreibgeschützt'),
    })
    // Its claim can't even be settled.
    const second = room.publication()
    await room.workflow.enqueue(second.id)
    release(room, second)
    await expect.poll(() => statusOf(room, second)).toBe('failed')
    expect(room.workflow.status(second.id)).toMatchObject({ failurePhase: 'before-upload' })
    // The two failed Shorts left nothing at YouTube, so the third post with the same film uploads
    // it, and that is the one video in the list.
    unlock()
    await locked
    const third = room.publication()
    await room.workflow.enqueue(third.id)
    release(room, third)
    await expect.poll(() => statusOf(room, third)).toBe('published')
    expect(youtube.videos).toHaveLength(1)
  },
)

test('work is removed with its publications or not at all, and never while it goes on', async () => {
  const room = await openRoom()
  const [waiting, running] = [room.publication(), room.publication()]
  const { workflow } = room
  await workflow.enqueue(waiting.id)
  await workflow.enqueue(running.id)
  workflow.records.update(running.id, { status: 'uploaded' })
  await expect(workflow.purge([running.id], 'main')).rejects.toMatchObject({
    code: 'youtube-workflow-active',
  })
  const fails = { remove: () => Promise.reject(new Error('disk full')) }
  // The removal step that is passed in fails, and both records must still be there: work does not
  // vanish when its publications stay.
  await expect(workflow.purge([waiting.id], 'main', fails)).rejects.toThrow('disk full')
  expect(workflow.history()).toHaveLength(2)
  // Both show the same film.
  const videoSignature = 'a'.repeat(64)
  const film = join(room.data, 'youtube-videos', videoSignature)
  await mkdir(film, { recursive: true })
  for (const { id } of [waiting, running]) workflow.records.update(id, { videoSignature })
  // The padded id is the same one after trimming, so it is returned once. The film stays, because
  // the other record has the same `videoSignature`; it goes with the last record that uses it.
  expect(await workflow.purge([waiting.id, ` ${waiting.id}`], 'main')).toEqual([waiting.id])
  expect(workflow.history()).toMatchObject([{ publicationId: running.id }])
  expect(existsSync(film)).toBe(true)
  workflow.records.update(running.id, { status: 'published' })
  await workflow.purge([running.id], 'main')
  expect(existsSync(film)).toBe(false)

  // Made and stopped, it would never end by itself.
  const stopped = room.publication({ cancelledAt: new Date().toISOString() })
  await workflow.enqueue(stopped.id)
  // A cancelled Short with a finished video is not active work, so the purge accepts it.
  workflow.records.update(stopped.id, { status: 'rendered-waiting-social' })
  expect(hasActiveVideoWork(workflow.history(), stopped.id)).toBe(false)
  expect(await workflow.purge([stopped.id], 'main')).toEqual([stopped.id])
})

test('the longer YouTube takes, the less often it is asked', () => {
  const after = (minutes: number) =>
    reconcileDelay(
      [{ publicationId: 'x', status: 'processing', createdAt: '2026-12-01T10:00:00Z', updatedAt: '' }],
      new Date(Date.parse('2026-12-01T10:00:00Z') + minutes * 60_000).toISOString(),
    )
  // Age is counted from `createdAt`. The bounds belong to the longer wait: 4.9 minutes give 10 s,
  // exactly 5 give 30 s and exactly 30 give 60 s, which is still the wait after 600 minutes.
  expect([0, 4.9, 5, 29, 30, 600].map(after)).toEqual([10_000, 10_000, 30_000, 30_000, 60_000, 60_000])
})
