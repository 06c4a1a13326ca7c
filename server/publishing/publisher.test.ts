import { readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { DesktopClaim, PhotoManifest } from '../../src/models/publishing/desktop-run.ts'
import type { ListedPublication } from '../../src/models/publishing/listed-publication.ts'
import { channelSteps, postState, postSteps } from '../../src/models/publishing/post-steps.ts'
import { newsUntil } from '../../src/models/publishing/publication-evidence.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { publicationChannelStatus } from '../../src/models/status/publication-status.ts'
import {
  accounts,
  aDraft,
  aReviewedRequest,
  aSlidePicture,
  openPublishingRoom,
  type PublishingRoom,
} from '../../tests/support/publishing.ts'
import { claimedChannels } from './desktop-claim.ts'
import { encode } from './media-optimization.ts'
import { openPostFacts } from './post-facts.ts'
import { withShorts } from './publication-glue.ts'
import { deliveryOf } from './publication-store.ts'
import { type VideoWorkRecord, withoutVideo } from './video-services.ts'

let room: PublishingRoom
beforeEach(async () => {
  room = await openPublishingRoom()
})
afterEach(() => room.close())

const prepare = async (request = {}) => room.publisher.prepare(await aReviewedRequest(request))
const addresses = {
  instagram: 'https://www.instagram.com/p/Cx1/',
  tiktok: 'https://www.tiktok.com/@my.shop/photo/7400000000000000000',
}

let events = 0
function report(claim: DesktopClaim, platform: SlideshowChannelId, status: string, more = {}) {
  const { publicationId, workspaceId, desktopToken } = claim
  const eventId = `event-${++events}`
  const event = { eventId, workspaceId, desktopToken, platform, status, ...more }
  return room.publisher.desktopProgress(publicationId, event)
}
const proof = (platform: SlideshowChannelId, more = {}) => ({
  receipt: {
    confirmed: true,
    account: 'my.shop',
    profileId: accounts[platform].profileId,
    signal: 'explicit-success',
    url: addresses[platform],
    ...more,
  },
})
function post(claim: DesktopClaim, platform: SlideshowChannelId) {
  report(claim, platform, 'preparing')
  report(claim, platform, 'submitting')
  return report(claim, platform, 'published', proof(platform))
}

test('a reviewed slideshow reaches both channels, Instagram first, and its older previews are taken back', async () => {
  const older = await prepare({ channels: ['tiktok'] })
  const publication = await prepare()
  const claim = room.claim(publication)
  expect(claim.channels).toEqual(['instagram', 'tiktok'])
  const manifest = (await room.publisher.desktopManifest(publication.id, {
    workspaceId: 'main',
    platform: 'instagram',
    accountProfileId: 'ig-1',
    desktopToken: claim.desktopToken,
  })) as PhotoManifest
  expect(manifest).toMatchObject({ target: 'my.shop', images: [{ width: 1080, height: 1350 }, {}] })
  expect(post(claim, 'instagram').status).toBe('publishing')
  expect(post(claim, 'tiktok')).toMatchObject({
    status: 'published',
    channels: { tiktok: { url: addresses.tiktok }, instagram: { url: addresses.instagram } },
  })
  expect(room.publisher.history().find(({ id }) => id === older.id)?.status).toBe('blocked')
  expect(room.publisher.availability().busy).toBe(false)
})

test('the same review gives the same publication, also after it went out', async () => {
  const [first, second] = await Promise.all([prepare(), prepare()])
  expect(second.id).toBe(first.id)
  const claim = room.claim(first)
  post(claim, 'instagram')
  post(claim, 'tiktok')
  expect(await prepare()).toMatchObject({ id: first.id, status: 'published' })
})

test('a post whose pictures are gone says so, and the same review makes it anew', async () => {
  const first = await prepare()
  await rm(join(room.data, 'publications', first.id), { recursive: true })
  const { desktopToken } = room.claim(first)
  const channel = { workspaceId: 'main', platform: 'tiktok', desktopToken }
  const manifest = room.publisher.desktopManifest(first.id, { ...channel, accountProfileId: 'tt-1' })
  await expect(manifest).rejects.toThrow('Die gespeicherten Bilder stimmen nicht mehr')
  room.publisher.abandonDesktop(first.id, { workspaceId: 'main' })
  const second = await prepare()
  expect(second).toMatchObject({ status: 'ready' })
  expect(room.claim(second).channels).toHaveLength(2)
})

const slides = aDraft().slides
test('whoever goes back to the slides of a post that had stopped can post them after their corrected version', async () => {
  const stopped = await prepare()
  room.claim(stopped)
  room.publisher.abandonDesktop(stopped.id, { workspaceId: 'main' })
  await setTimeout(2)
  room.store.put('draft', aDraft({ slides: slides.toReversed() }))
  const images = [await aSlidePicture(2), await aSlidePicture(1)]
  post(room.claim(await prepare({ images, channels: ['tiktok'] })), 'tiktok')
  room.store.put('draft', aDraft())
  const again = await prepare()
  expect(again).toMatchObject({ status: 'ready' })
  expect(room.claim(again).channels).toEqual(['instagram', 'tiktok'])
})

test.each([
  { channels: [], accountTargets: undefined },
  { channels: ['tiktok'], accountTargets: { tiktok: accounts.tiktok } },
])(
  'whoever goes back to the slides of a Short that they stopped can send it after its corrected version, also to $channels',
  async (where) => {
    const works: VideoWorkRecord[] = []
    const startWaiting = vi.fn()
    await room.close()
    room = await openPublishingRoom({ video: { ...withoutVideo, startWaiting, history: () => works } })
    const short = { youtubeEnabled: true, youtubeChannelId: 'UC1234567890' }
    const stopped = await prepare({ ...short, ...where })
    const isAlone = where.channels.length === 0
    if (!isAlone) room.claim(stopped)
    if (!isAlone) room.publisher.abandonDesktop(stopped.id, { workspaceId: 'main' })
    works.push({ publicationId: stopped.id, status: 'rendered-waiting-social', cancelled: true })
    await setTimeout(2)
    room.store.put('draft', aDraft({ slides: slides.toReversed() }))
    const images = [await aSlidePicture(2), await aSlidePicture(1)]
    const { id } = await prepare({ ...short, images, channels: [], accountTargets: undefined })
    const updatedAt = new Date().toISOString()
    const youtubeStartApproval = { approvedAt: updatedAt }
    works.push({ publicationId: id, status: 'published', updatedAt, youtubeStartApproval })
    await setTimeout(2)
    room.store.put('draft', aDraft())
    const again = await prepare({ ...short, ...where })
    if (isAlone) await room.publisher.startShort(again.id, {})
    else room.claim(again)
    expect(startWaiting).toHaveBeenCalledTimes(isAlone ? 1 : 0)
    expect(room.store.get('publication', again.id)).toMatchObject({ youtubeEnabled: true })
  },
)

test('a post that stopped again on the only channel it went on with can be sent anew to all of them', async () => {
  const stopped = await prepare()
  room.claim(stopped)
  const { fingerprint } = room.publisher.abandonDesktop(stopped.id, { workspaceId: 'main' })
  const wish = { workspaceId: 'main', fingerprint, confirm: CONFIRMATIONS.resume, channels: ['tiktok'] }
  room.claim(room.publisher.desktopResume(stopped.id, wish))
  room.publisher.abandonDesktop(stopped.id, { workspaceId: 'main' })
  expect(room.claim(await prepare({ retryBlocked: true })).channels).toEqual(['instagram', 'tiktok'])
})

test('a channel that was refused goes on while the Short of its post is still being made', async () => {
  const works: VideoWorkRecord[] = []
  await room.close()
  room = await openPublishingRoom({ video: { ...withoutVideo, history: () => works } })
  const refused = await prepare({ youtubeEnabled: true, youtubeChannelId: 'UC1234567890' })
  const claim = room.claim(refused)
  works.push({ publicationId: refused.id, status: 'rendering' })
  post(claim, 'instagram')
  const { fingerprint } = report(claim, 'tiktok', 'blocked', { error: 'login-required' })
  const wish = { workspaceId: 'main', fingerprint, confirm: CONFIRMATIONS.resume, channels: ['tiktok'] }
  expect(room.claim(room.publisher.desktopResume(refused.id, wish)).channels).toEqual(['tiktok'])
})

test('a post that goes out from another window while YouTube is asked for its Short is not prepared anew', async () => {
  await room.close()
  let stopped: Awaited<ReturnType<typeof prepare>> | undefined
  const isGone = async () => {
    const wish = { workspaceId: 'main', fingerprint: stopped?.fingerprint, confirm: CONFIRMATIONS.resume }
    const claim = room.claim(room.publisher.desktopResume(String(stopped?.id), wish))
    post(claim, 'instagram')
    post(claim, 'tiktok')
    return false
  }
  room = await openPublishingRoom({ video: { ...withoutVideo, isGone } })
  stopped = await prepare()
  room.claim(stopped)
  room.publisher.abandonDesktop(stopped.id, { workspaceId: 'main' })
  expect(await prepare({ retryBlocked: true })).toMatchObject({ id: stopped.id, status: 'published' })
})

test('a post that had stopped together with its Short brings a new one when it is prepared anew', async () => {
  const failed: string[] = []
  await room.close()
  room = await openPublishingRoom({ video: { ...withoutVideo, isGone: async (id) => failed.includes(id) } })
  const review = { youtubeEnabled: true, youtubeChannelId: 'UC1234567890', retryBlocked: true }
  const stopped = await prepare(review)
  room.claim(stopped)
  room.publisher.abandonDesktop(stopped.id, { workspaceId: 'main' })
  failed.push(stopped.id)
  const again = await prepare(review)
  expect(failed).not.toContain(again.id)
  expect(room.claim(again).channels).toEqual(['instagram', 'tiktok'])
})

test.each([
  { change: { musicMood: 'warm', source: { views: 1000 }, trashedAt: null }, isSent: true },
  { change: { slides: slides.map((slide) => ({ ...slide, sourceIndex: 0 })) }, isSent: true },
  { change: { slides: [...slides].reverse() }, isSent: false },
  { change: { trashedAt: '2026-12-01T10:00:00.000Z' }, isSent: false },
])('a prepared post is still what was reviewed after $change: $isSent', async ({ change, isSent }) => {
  const { id, reviewToken } = await prepare()
  room.store.put('draft', aDraft(change))
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  const plan = () => room.publisher.schedule(id, { reviewToken, scheduledAt })
  if (isSent) {
    plan()
    room.publisher.cancel(id)
    expect(room.claim({ id, reviewToken }).channels).toHaveLength(2)
  } else {
    expect(plan).toThrow('Der Entwurf')
    expect(() => room.claim({ id, reviewToken })).toThrow('Der Entwurf')
  }
})

test('while the disk takes nothing, posts are listed although one has come due, and none is sent as if it were ready', async () => {
  const { id } = await prepare()
  const stored = room.store.get<StoredPublication>('publication', id)!
  room.store.put('publication', { ...stored, status: 'scheduled', scheduledAt: '2020-01-01T09:00:00.000Z' })
  room.store.database.exec('PRAGMA query_only = 1')
  expect(room.publisher.history({ isLook: true })).toMatchObject([{ id, status: 'scheduled' }])
  expect(() => room.publisher.history()).toThrow('Es wurde nichts gespeichert.')
  room.store.database.exec('PRAGMA query_only = 0')
  expect(room.publisher.history({ isLook: true })).toMatchObject([{ id, status: 'ready' }])
})

test('a new version that is planned takes the place of the one that was edited', async () => {
  const first = await prepare()
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  const plan = ({ id, reviewToken }: typeof first) =>
    room.publisher.schedule(id, { reviewToken, scheduledAt })
  plan(first)
  room.store.put('draft', aDraft({ slides: [...slides].reverse() }))
  const second = await prepare({ images: [await aSlidePicture(3), await aSlidePicture(4)] })
  plan(second)
  expect(room.store.get('publication', first.id)).toMatchObject({
    replacedBy: second.id,
    scheduledAt: null,
    reviewToken: null,
  })
  expect(() => plan(first)).toThrow('durch einen neueren')
})

test('a post that had stopped takes the place of its planned correction once its owner goes back to it', async () => {
  const stopped = await prepare()
  room.claim(stopped)
  room.publisher.abandonDesktop(stopped.id, { workspaceId: 'main' })
  await setTimeout(2)
  room.store.put('draft', aDraft({ slides: slides.toReversed() }))
  const { id, reviewToken } = await prepare({ images: [await aSlidePicture(3), await aSlidePicture(4)] })
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  room.publisher.schedule(id, { reviewToken, scheduledAt })
  room.store.put('draft', aDraft())
  const claim = room.claim(await prepare({ retryBlocked: true }))
  post(claim, 'instagram')
  post(claim, 'tiktok')
  expect(room.store.get('publication', id)).toMatchObject({
    scheduledAt: null,
    replacedBy: claim.publicationId,
  })
})

test('a new version that is planned for one channel leaves the others to the plan before', async () => {
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  const planned = await prepare()
  room.publisher.schedule(planned.id, { reviewToken: planned.reviewToken, scheduledAt })
  room.store.put('draft', aDraft({ slides: aDraft().slides.toReversed() }))
  const images = [await aSlidePicture(3), await aSlidePicture(4)]
  const { id, reviewToken } = await prepare({ channels: ['tiktok'], images })
  room.publisher.schedule(id, { reviewToken, scheduledAt })
  const left = room.store.get<StoredPublication>('publication', planned.id)
  expect(left).toMatchObject({ status: 'scheduled', scheduledAt })
  expect(Object.keys(left?.channels ?? {})).toEqual(['instagram'])
})

test('once an edit is undone, the earlier version is planned only for where the newer one surely isn’t', async () => {
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  const planned = await prepare()
  room.publisher.schedule(planned.id, { reviewToken: planned.reviewToken, scheduledAt })
  room.store.put('draft', aDraft({ slides: aDraft().slides.toReversed() }))
  const claim = room.claim(await prepare({ images: [await aSlidePicture(3), await aSlidePicture(4)] }))
  report(claim, 'instagram', 'blocked', { error: 'Nicht alle Slides.' })
  report(claim, 'tiktok', 'submitting')
  report(claim, 'tiktok', 'uncertain', { error: 'Keine Antwort.' })
  room.store.put('draft', aDraft())
  const left = room.store.get<StoredPublication>('publication', planned.id)
  expect(left).toMatchObject({ status: 'scheduled', scheduledAt })
  expect(Object.keys(left?.channels ?? {})).toEqual(['instagram'])
})

test.each([
  { left: 'instagram', sent: 'tiktok' },
  { left: 'tiktok', sent: 'instagram' },
] as const)(
  'what is planned for $left stays when another account gets what the one before has on $sent',
  async ({ left, sent }) => {
    const stopped = await prepare()
    const claim = room.claim(stopped)
    report(claim, left, 'blocked', { error: 'Nicht alle Slides.' })
    post(claim, sent)
    const stored = () => room.store.get<StoredPublication>('publication', stopped.id) as StoredPublication
    const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
    room.publisher.schedule(stopped.id, { reviewToken: stored().reviewToken, scheduledAt })
    const { id, reviewToken } = await prepare({
      channels: [sent],
      accountTargets: { [sent]: { profileId: 'new-1', expectedHandle: 'other.shop' } },
      connectedAccounts: { [sent]: ['other.shop'] },
    })
    room.publisher.schedule(id, { reviewToken, scheduledAt })
    expect(stored()).toMatchObject({ status: 'scheduled', scheduledAt, resumeChannels: [left] })
    expect(stored().channels[sent]?.status).toBe('published')
  },
)

test('what is unclear on an earlier TikTok account holds up no post to the new one and Instagram', async () => {
  const claim = room.claim(await prepare())
  report(claim, 'tiktok', 'submitting')
  report(claim, 'tiktok', 'uncertain')
  report(claim, 'instagram', 'blocked', { error: 'Nicht alle Slides.' })
  await expect(prepare({ musicQuery: 'Jazz' })).rejects.toThrow()
  const tiktok = { profileId: 'new-1', expectedHandle: 'other.shop' }
  const { id, reviewToken } = await prepare({ accountTargets: { ...accounts, tiktok } })
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  expect(room.publisher.schedule(id, { reviewToken, scheduledAt })).toMatchObject({ status: 'scheduled' })
})

test('what repeats a prepared post on one channel takes no plan for another', async () => {
  const planned = await prepare()
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  room.publisher.schedule(planned.id, { reviewToken: planned.reviewToken, scheduledAt })
  const handle = 'other.shop'
  const accountTargets = {
    tiktok: { profileId: 'new-1', expectedHandle: handle },
    instagram: { profileId: 'new-2', expectedHandle: handle },
  }
  const connectedAccounts = { tiktok: [handle], instagram: [handle] }
  const { id, fingerprint } = await prepare({ accountTargets, connectedAccounts, wantedAt: scheduledAt })
  const again = await room.publisher.republish(id, {
    fingerprint,
    requestId: crypto.randomUUID(),
    channels: ['instagram'],
    confirm: 'REPUBLISH_SELECTED_CHANNELS',
    contentReviewed: true,
  })
  expect(again.wantedAt).toBeUndefined()
  room.publisher.schedule(again.id, { reviewToken: again.reviewToken, scheduledAt })
  const left = room.store.get<StoredPublication>('publication', planned.id)
  expect([left?.status, Object.keys(left?.channels ?? {})]).toEqual(['scheduled', ['tiktok']])
})

test.each([
  { plannedFor: ['old.shop'], left: [] },
  { plannedFor: ['old.shop'], isTimed: false, left: [] },
  { plannedFor: ['old.shop', 'my.shop'], left: ['old.shop'] },
])(
  'after an account has left the brand, what is planned for $plannedFor (timed: $isTimed) gives way to a new post, but $left',
  async ({ plannedFor, isTimed = true, left }) => {
    const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
    const planFor = async (handle: string, request: object, hasTime = true) => {
      const accountTargets = { tiktok: { profileId: `of-${handle.length}`, expectedHandle: handle } }
      const { id, reviewToken } = await prepare({ channels: ['tiktok'], accountTargets, ...request })
      if (hasTime) room.publisher.schedule(id, { reviewToken, scheduledAt })
      return id
    }
    const connectedAccounts = { tiktok: plannedFor }
    for (const handle of plannedFor) await planFor(handle, { connectedAccounts }, isTimed)
    room.store.put('draft', aDraft({ slides: aDraft().slides.toReversed() }))
    const images = [await aSlidePicture(3), await aSlidePicture(4)]
    const newest = await planFor('my.shop', { images, connectedAccounts: { tiktok: ['my.shop'] } })
    const planned = room.publisher
      .history()
      .filter(({ id, status }) => id !== newest && (status === 'scheduled' || status === 'ready'))
    expect(planned.map(({ accountTargets }) => accountTargets?.tiktok?.expectedHandle)).toEqual(left)
  },
)

test('a planned post waits for its owner while others take its slides to its channels, and is done after the last', async () => {
  const planned = await prepare()
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  room.publisher.schedule(planned.id, { reviewToken: planned.reviewToken, scheduledAt })
  const stored = () => room.store.get<StoredPublication>('publication', planned.id) as StoredPublication
  post(room.claim(await prepare({ channels: ['tiktok'] })), 'tiktok')
  expect(room.publisher.slideshowOf(stored())).toBe('posted')
  expect(stored().status).toBe('scheduled')
  const last = await prepare({ channels: ['instagram'] })
  post(room.claim(last), 'instagram')
  expect(stored()).toMatchObject({ replacedBy: last.id, scheduledAt: null })
})

test('once others have taken the slides of a planned post to its channels, its Short waits for its owner', async () => {
  const planned = await prepare()
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  room.publisher.schedule(planned.id, { reviewToken: planned.reviewToken, scheduledAt })
  const { id } = planned
  room.store.put('publication', { ...room.store.get('publication', id), id, youtubeEnabled: true })
  for (const channel of ['tiktok', 'instagram'] as const) {
    post(room.claim(await prepare({ channels: [channel] })), channel)
  }
  expect(room.store.get('publication', id)).toMatchObject({
    status: 'youtube-only',
    channels: {},
    scheduledAt: null,
    // However long ago it was planned, that it waits is news.
    updatedAt: expect.any(String),
  })
})

test('a planned post that its owner wants now after all keeps its time until it goes out', async () => {
  const { id, ...ready } = await prepare()
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  room.publisher.schedule(id, { reviewToken: ready.reviewToken, scheduledAt, mode: 'auto-at-slot' })
  const { reviewToken } = await prepare()
  room.store.put('draft', aDraft({ id: 'draft-2' }))
  const images = [await aSlidePicture(3), await aSlidePicture(4)]
  const other = room.claim(await prepare({ draftId: 'draft-2', images }))
  const wish = { workspaceId: 'main', reviewToken, confirm: CONFIRMATIONS.publish, accountTargets: accounts }
  const sendNow = () => room.publisher.desktopStart(id, { ...wish, isBeforeItsTime: true })
  expect(sendNow).toThrow('wird gerade veröffentlicht')
  expect(room.store.get('publication', id)).toMatchObject({ status: 'scheduled', scheduledAt, reviewToken })
  post(other, 'instagram')
  post(other, 'tiktok')
  // Whoever doesn't know of its time doesn't mean to give it up.
  expect(() => room.publisher.desktopStart(id, wish)).toThrow('schon geplant')
  const { put } = room.store
  const disk = vi.spyOn(room.store, 'put').mockImplementationOnce(put)
  disk.mockImplementation(() => {
    throw new Error('full')
  })
  expect(sendNow).toThrow('full')
  disk.mockRestore()
  expect(room.store.get('publication', id)).toMatchObject({ status: 'scheduled', scheduledAt, reviewToken })
  expect(sendNow().channels).toEqual(['instagram', 'tiktok'])
  expect(room.store.get('publication', id)).toMatchObject({ status: 'publishing', scheduledAt: null })
})

test('whoever wants a planned post now, and takes it off the plan before it is claimed, has it stay', async () => {
  const { id, ...ready } = await prepare()
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  room.publisher.schedule(id, { reviewToken: ready.reviewToken, scheduledAt, mode: 'auto-at-slot' })
  const { reviewToken } = await prepare()
  room.publisher.cancel(id)
  const wish = { workspaceId: 'main', reviewToken, confirm: CONFIRMATIONS.publish, accountTargets: accounts }
  expect(() => room.publisher.desktopStart(id, { ...wish, isBeforeItsTime: true })).toThrow(
    'nicht freigegeben',
  )
})

test('a new version that was reviewed waits on while an earlier one is sent again, and refused', async () => {
  const toTiktok = { channels: ['tiktok'], accountTargets: { tiktok: accounts.tiktok } }
  const first = await prepare(toTiktok)
  const refuse = ({ id, reviewToken }: { id: string; reviewToken?: string | null }) => {
    const wish = { workspaceId: 'main', reviewToken, confirm: 'XAEGTKV_HHSDAHNN_BAIU' }
    const claim = room.publisher.desktopStart(id, { ...wish, accountTargets: toTiktok.accountTargets })
    report(claim, 'tiktok', 'blocked', { error: 'Abgemeldet.' })
  }
  refuse(first)
  room.store.put('draft', aDraft({ slides: aDraft().slides.toReversed() }))
  const second = await prepare({ ...toTiktok, images: [await aSlidePicture(3), await aSlidePicture(4)] })
  const again = await room.publisher.republish(first.id, {
    fingerprint: first.fingerprint,
    requestId: crypto.randomUUID(),
    channels: ['tiktok'],
    confirm: 'REPUBLISH_SELECTED_CHANNELS',
    contentReviewed: true,
  })
  refuse(again)
  const left = room.publisher.history().find(({ id }) => id === second.id)
  expect(left?.status).toBe('ready')
})

test('a channel that stopped does not go on after another post took its place', async () => {
  const stopped = await prepare()
  const claim = room.claim(stopped)
  post(claim, 'instagram')
  report(claim, 'tiktok', 'blocked', { error: 'Nicht alle Slides.' })
  const goOn = () =>
    room.publisher.desktopResume(stopped.id, {
      fingerprint: stopped.fingerprint,
      confirm: 'RESUME_UNSENT_CHANNELS',
    })
  post(room.claim(await prepare({ channels: ['tiktok'] })), 'tiktok')
  expect(goOn).toThrow('Kein doppelter Versand')
  expect(room.store.get('publication', stopped.id)).toMatchObject({ status: 'blocked' })
})

test('a channel that was opened again stays open while a new version goes out to another one', async () => {
  const stopped = await prepare()
  const claim = room.claim(stopped)
  report(claim, 'instagram', 'blocked', { error: 'Nicht alle Slides.' })
  post(claim, 'tiktok')
  const { fingerprint } = stopped
  room.publisher.desktopResume(stopped.id, { fingerprint, confirm: 'RESUME_UNSENT_CHANNELS' })
  room.store.put('draft', aDraft({ slides: aDraft().slides.toReversed() }))
  const images = [await aSlidePicture(3), await aSlidePicture(4)]
  post(room.claim(await prepare({ channels: ['tiktok'], images })), 'tiktok')
  const [left] = room.publisher.history().filter(({ id }) => id === stopped.id)
  expect(room.claim(left!).channels).toEqual(['instagram'])
})

test('two windows let different channels go on: the second hears that it comes after the first', async () => {
  const stopped = await prepare()
  const claim = room.claim(stopped)
  for (const channel of ['instagram', 'tiktok'] as const)
    report(claim, channel, 'blocked', { error: 'Nicht alle Slides.' })
  const goOn = (channel: string) =>
    room.publisher.desktopResume(stopped.id, {
      fingerprint: stopped.fingerprint,
      confirm: 'RESUME_UNSENT_CHANNELS',
      channels: [channel],
    })
  const [before] = room.publisher.history()
  goOn('instagram')
  expect(() => goOn('tiktok')).toThrow('geht gerade auf einem anderen Kanal weiter')
  // Its owner thinks better of it: both stand as they had stopped.
  const calledOff = room.publisher.callOff(stopped.id, { workspaceId: 'main' })
  const [instagram, tiktok] = ['instagram', 'tiktok'].map((channel) => channelSteps(calledOff, channel))
  expect(instagram).toEqual(tiktok)
  expect(calledOff).toMatchObject({
    status: before?.status,
    channels: { instagram: { status: 'blocked', error: 'Nicht alle Slides.' } },
  })
  const run = room.claim(goOn('instagram'))
  expect(room.publisher.callOff(stopped.id, { workspaceId: 'main' }).status).toBe('publishing')
  expect(() => goOn('tiktok')).toThrow('geht gerade auf einem anderen Kanal weiter')
  post(run, 'instagram')
  expect(goOn('tiktok')).toMatchObject({ status: 'ready', resumeChannels: ['tiktok'] })
})

test('planned again, a stopped post goes only where no other has brought its slides', async () => {
  const stopped = await prepare()
  const claim = room.claim(stopped)
  report(claim, 'instagram', 'blocked', { error: 'Nicht alle Slides.' })
  report(claim, 'tiktok', 'blocked', { error: 'Nicht alle Slides.' })
  post(room.claim(await prepare({ channels: ['tiktok'] })), 'tiktok')
  const { reviewToken } = room.store.get<StoredPublication>('publication', stopped.id) as StoredPublication
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  const planned = room.publisher.schedule(stopped.id, { reviewToken, scheduledAt })
  expect(planned).toMatchObject({ status: 'scheduled', resumeChannels: ['instagram'] })
  expect(room.publisher.isStillReviewed(stopped.id)).toBe(true)
})

/** For good; only what keeps its slides from going out again stays. */
function removeSent(): void {
  const { publisher, store } = room
  const [sent] = publisher.history()
  store.put('publication-purge-tombstone', {
    id: String(sent?.id),
    workspaceId: 'main',
    sent: deliveryOf(store.get<StoredPublication>('publication', String(sent?.id)) as StoredPublication),
  })
  store.removeDoc('publication', String(sent?.id))
}

test('whoever has removed a sent post for good hears how its slideshow goes out once more', async () => {
  post(room.claim(await prepare({ channels: ['tiktok'] })), 'tiktok')
  removeSent()
  await expect(prepare({ channels: ['tiktok'] })).rejects.toThrow('Ändere eine Slide')
  room.store.put('draft', aDraft({ slides: aDraft().slides.toReversed() }))
  const images = [await aSlidePicture(3), await aSlidePicture(4)]
  expect(await prepare({ channels: ['tiktok'], images })).toMatchObject({ status: 'ready' })
})

test('whoever makes a posted slideshow once more is sent to no post that its panel lacks', async () => {
  post(room.claim(await prepare({ channels: ['tiktok'] })), 'tiktok')
  room.store.put('draft', { ...aDraft(), id: 'made-again' })
  await expect(prepare({ channels: ['tiktok'], draftId: 'made-again' })).rejects.toThrow('Ändere eine Slide')
})

/** Ways in which the same slides could come to the same account a second time. */
const disguises: [name: string, request: () => Promise<object> | object, before?: () => void][] = [
  ['another caption', () => ({ musicQuery: 'Jazz' })],
  [
    'a new sign-in to the account',
    () => ({ accountTargets: { ...accounts, tiktok: { ...accounts.tiktok, profileId: 'tt-2' } } }),
  ],
  [
    'other bytes of the same slides',
    async () => ({ images: [await aSlidePicture(3), await aSlidePicture(4)] }),
  ],
  ['a removed publication', () => ({ musicQuery: 'Jazz' }), removeSent],
]
for (const [name, request, before] of disguises) {
  for (const outcome of ['published', 'uncertain', 'pending-review']) {
    test(`${name} does not post twice what is ${outcome}`, async () => {
      const claim = room.claim(await prepare({ channels: ['tiktok'] }))
      report(claim, 'tiktok', 'submitting')
      const more = {
        published: proof('tiktok'),
        uncertain: { error: 'Keine Antwort.' },
        'pending-review': proof('tiktok', {
          signal: 'verified-pending-post',
          contentMatched: true,
          verification: { source: 'tiktok-studio-row', captionMatched: true, underReview: true },
        }),
      }[outcome]
      report(claim, 'tiktok', outcome, more)
      before?.()
      await expect(prepare({ channels: ['tiktok'], ...(await request()) })).rejects.toThrow(
        /bereits gesendet|ungeklärt|noch geprüft/,
      )
    })
  }
}

test('a preview that was prepared before the post went out cannot be claimed after it', async () => {
  const first = await prepare({ channels: ['tiktok'] })
  const second = await prepare({ channels: ['tiktok'], musicQuery: 'Jazz' })
  const claim = room.claim(first)
  expect(() => room.claim(second)).toThrow('wird gerade veröffentlicht')
  report(claim, 'tiktok', 'submitting')
  report(claim, 'tiktok', 'uncertain')
  room.publisher.reportManual(first.id, {
    platform: 'tiktok',
    fingerprint: first.fingerprint,
    confirm: 'ALREADY_POSTED_MANUALLY',
  })
  expect(() => room.claim(second)).toThrow('Diese Slides wurden bereits gesendet oder gemeldet.')
  // Neither is it offered, nor can it be given a time at which it would stay.
  const listed = { ...second, slideshow: room.publisher.slideshowOf(second as unknown as StoredPublication) }
  expect(postSteps(listed)).toEqual(['renew', 'again', 'trash'])
  const wish = { reviewToken: second.reviewToken, scheduledAt: '2999-01-01T00:00:00Z' }
  expect(() => room.publisher.schedule(second.id, wish)).toThrow('Kein doppelter Versand')
})

test('no preview is left over of a post that was still being prepared when its slides went out', async () => {
  const first = await prepare({ channels: ['tiktok'] })
  const folders = () => readdir(join(room.data, 'publications'))
  // Others have their pictures made.
  const wentOut = Promise.withResolvers<void>()
  for (let place = 1; place <= 4; place++) void encode(() => wentOut.promise)
  const second = prepare({ channels: ['tiktok'], musicQuery: 'Jazz' })
  const refusal = expect(second).rejects.toThrow('kein doppelter Versand')
  await expect.poll(folders).toHaveLength(2)
  post(room.claim(first), 'tiktok')
  wentOut.resolve()
  await refusal
  expect(room.publisher.history().map(({ id }) => id)).toEqual([first.id])
  expect(await folders()).toEqual([first.id])
})

test('a channel with a result is not opened again by its own run', async () => {
  const claim = room.claim(await prepare())
  report(claim, 'instagram', 'submitting')
  report(claim, 'instagram', 'uncertain')
  for (const status of ['preparing', 'submitting', 'blocked', 'published']) {
    expect(() => report(claim, 'instagram', status, proof('instagram'))).toThrow(
      expect.objectContaining({ code: 'result-known' }),
    )
  }
})

test('an event whose answer was lost is taken once', async () => {
  const { publicationId, desktopToken } = room.claim(await prepare({ channels: ['tiktok'] }))
  const event = {
    eventId: 'once',
    workspaceId: 'main',
    desktopToken,
    platform: 'tiktok',
    status: 'blocked',
    error: 'Slide-Anzahl',
  }
  const first = room.publisher.desktopProgress(publicationId, event)
  expect(first).toMatchObject({ status: 'blocked', retryablePreUpload: true })
  expect(room.publisher.desktopProgress(publicationId, event)).toEqual(first)
})

test('after a restart, late results count, but open nothing that may have been sent', async () => {
  const claim = room.claim(await prepare())
  report(claim, 'instagram', 'submitting')
  room.restart()
  const state = () => room.publisher.history()[0]
  expect(state()).toMatchObject({ status: 'uncertain', channels: { instagram: { status: 'uncertain' } } })
  expect(() => report(claim, 'instagram', 'blocked')).toThrow(
    expect.objectContaining({ code: 'result-known' }),
  )
  report(claim, 'instagram', 'published', { ...proof('instagram'), runEnded: true })
  expect(state()).toMatchObject({ status: 'blocked', channels: { tiktok: { status: 'ready' } } })
  // The person had the sound choice open and may have posted by hand.
  report(claim, 'tiktok', 'uncertain')
  expect(state()).toMatchObject({ status: 'uncertain', channels: { tiktok: { status: 'uncertain' } } })
})

test('a late result leaves the time of the other channel', async () => {
  const publication = await prepare()
  const { id } = publication
  const claim = room.claim(publication)
  report(claim, 'instagram', 'submitting')
  room.restart()
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  const { reviewToken } = room.store.get<StoredPublication>('publication', id)!
  const planned = room.publisher.schedule(id, { reviewToken, scheduledAt, mode: 'auto-at-slot' })
  expect([planned.status, planned.resumeChannels]).toEqual(['scheduled', ['tiktok']])
  expect(report(claim, 'instagram', 'published', proof('instagram'))).toMatchObject({
    status: 'scheduled',
    scheduledAt,
    channels: { instagram: { status: 'published' }, tiktok: { status: 'ready' } },
  })
})

test('a late result of a channel that goes on with another one stays, and that one can still be sent', async () => {
  const publication = await prepare()
  const { id, fingerprint } = publication
  const claim = room.claim(publication)
  report(claim, 'tiktok', 'preparing')
  room.restart()
  const both = { channels: ['instagram', 'tiktok'], confirm: CONFIRMATIONS.resume }
  room.publisher.desktopResume(id, { workspaceId: 'main', fingerprint, ...both })
  // Its person had posted it by hand.
  report(claim, 'tiktok', 'published', proof('tiktok'))
  const waiting = room.store.get<StoredPublication>('publication', id)!
  const isCalledOff = room.publisher.callOff(id, { workspaceId: 'main' })
  expect(isCalledOff.channels.tiktok?.status).toBe('published')
  room.store.put('publication', waiting)
  expect(room.claim(waiting).channels).toEqual(['instagram'])
})

test('a run that still goes on may send what it has left', async () => {
  const claim = room.claim(await prepare())
  report(claim, 'instagram', 'submitting')
  room.restart()
  expect(report(claim, 'instagram', 'published', proof('instagram')).status).toBe('publishing')
  expect(post(claim, 'tiktok').status).toBe('published')
})

test('a run that still goes on doesn’t send what its owner has corrected and planned anew meanwhile', async () => {
  const publication = await prepare()
  const claim = room.claim(publication)
  report(claim, 'instagram', 'submitting')
  room.restart()
  const plan = (id: string, minutes: number) => {
    const { reviewToken } = room.store.get<StoredPublication>('publication', id)!
    const scheduledAt = new Date(Date.now() + minutes * 60_000).toISOString()
    return room.publisher.schedule(id, { reviewToken, scheduledAt, mode: 'auto-at-slot' })
  }
  plan(publication.id, 60)
  room.store.put('draft', aDraft({ slides: aDraft().slides.toReversed() }))
  const images = [await aSlidePicture(3), await aSlidePicture(4)]
  plan((await prepare({ channels: ['tiktok'], images })).id, 90)
  expect(report(claim, 'instagram', 'published', proof('instagram')).status).toBe('blocked')
})

test('a claim whose answer was lost stops nothing for good: the Short still goes out with the others', async () => {
  const publication = await prepare()
  room.claim(publication)
  room.publisher.abandonDesktop(publication.id, { workspaceId: 'main', isUnclaimed: true })
  const stored = room.store.get<StoredPublication>('publication', publication.id)
  expect(stored).toMatchObject({ status: 'blocked', channels: { tiktok: { status: 'blocked' } } })
  expect(stored?.cancelledAt ?? stored?.channels.tiktok?.cancelled).toBeFalsy()
  expect(postSteps({ ...stored })).toContain('continue')
})

test('a post that had stopped says that it goes on with earlier slides, also when it stops once more', async () => {
  const publication = await prepare({ channels: ['tiktok'] })
  const facts = () =>
    room.publisher.factsOf(room.store.get<StoredPublication>('publication', publication.id)!)
  room.claim(publication)
  const { fingerprint } = room.publisher.abandonDesktop(publication.id, { workspaceId: 'main' })
  expect(facts()).toEqual({})
  room.store.put('draft', aDraft({ slides: [...slides].reverse() }))
  expect(facts()).toEqual({ isEarlierVersion: true })
  const wish = { workspaceId: 'main', fingerprint, confirm: CONFIRMATIONS.resume, channels: ['tiktok'] }
  room.claim(room.publisher.desktopResume(publication.id, wish))
  room.publisher.abandonDesktop(publication.id, { workspaceId: 'main' })
  expect(facts()).toEqual({ isEarlierVersion: true })
})

test('a run that the desktop program lost can be ended, and what it still reports counts', async () => {
  const publication = await prepare({ channels: ['tiktok'] })
  const claim = room.claim(publication)
  report(claim, 'tiktok', 'preparing')
  expect(room.publisher.abandonDesktop(publication.id, { workspaceId: 'main' })).toMatchObject({
    status: 'blocked',
    retryablePreUpload: true,
  })
  expect(report(claim, 'tiktok', 'uncertain').status).toBe('uncertain')
})

test.for(['restart', 'stop', 'cancel'])(
  'whoever was asked for a sound may have posted by hand: after a %s, that is unclear until the program says more',
  async (end) => {
    const publication = await prepare({ channels: ['tiktok'] })
    const claim = room.claim(publication)
    report(claim, 'tiktok', 'preparing', { attention: 'music' })
    if (end === 'cancel') {
      // Nobody is asked for it any more, while the program still looks at the account.
      const { channels } = report(claim, 'tiktok', 'preparing', { cancelled: true })
      expect(publicationChannelStatus(channels.tiktok, 'tiktok')).toMatchObject({ state: 'running' })
    }
    if (end === 'stop') room.publisher.abandonDesktop(publication.id, { workspaceId: 'main' })
    else room.restart()
    const stored = room.store.get<StoredPublication>('publication', publication.id)
    expect(stored).toMatchObject({ status: 'uncertain', channels: { tiktok: { status: 'uncertain' } } })
    expect(postSteps({ ...stored })).not.toContain('continue')
    expect(report(claim, 'tiktok', 'blocked', { runEnded: true })).toMatchObject({
      status: 'blocked',
      channels: { tiktok: { status: 'blocked', autoConfirm: null } },
    })
  },
)

test.for(['before', 'after'])(
  'an unclear post is settled by what the platform shows, %s the other goes on',
  async (when) => {
    const publication = await prepare()
    const claim = room.claim(publication)
    report(claim, 'instagram', 'blocked', { error: 'Das Hochformat 4:5 fehlt.' })
    report(claim, 'tiktok', 'submitting')
    report(claim, 'tiktok', 'uncertain', { autoConfirm: true })
    const { fingerprint, id } = publication
    const found = proof('tiktok', { signal: 'verified-post', contentMatched: true })
    const read = { platform: 'tiktok', fingerprint, workspaceId: 'main' }
    const goOn = () =>
      room.publisher.desktopResume(id, {
        workspaceId: 'main',
        fingerprint,
        confirm: 'RESUME_UNSENT_CHANNELS',
      })
    expect(() => room.publisher.reconcile(id, { ...read, ...proof('tiktok') })).toThrow('Konto und Inhalt')
    if (when === 'after') goOn()
    let resumed = room.publisher.reconcile(id, { ...read, ...found })
    expect(resumed.channels.tiktok).toMatchObject({ status: 'published' })
    if (when === 'before') {
      expect(resumed).toMatchObject({
        status: 'blocked',
        channels: { instagram: { issue: { code: 'format', kind: 'retry-safe' } } },
      })
      resumed = goOn()
    }
    // The draft may change meanwhile: what goes out is what was reviewed.
    room.store.put('draft', aDraft({ title: 'Anders' }))
    expect(room.claim(resumed).channels).toEqual(['instagram'])
  },
)

/** What goes out as it was reviewed, whatever its slideshow looks like. */
const fixed = {
  'the rest of a post': (id: string) => id,
  // Its accounts could not be checked, so it never started.
  'the rest of a post that was to go on at once': (id: string, fingerprint: string) =>
    room.publisher.desktopResume(id, { fingerprint, confirm: CONFIRMATIONS.resume }).id,
  'a repetition': async (id: string, fingerprint: string) => {
    const wish = { fingerprint, confirm: CONFIRMATIONS.republish, contentReviewed: true }
    const requestId = crypto.randomUUID()
    return (await room.publisher.republish(id, { ...wish, requestId, channels: ['tiktok'] })).id
  },
}

/** Gives it a time, after a first attempt that left one channel out. */
async function planFixed(what: keyof typeof fixed, draft = aDraft()): Promise<string> {
  const publication = await prepare()
  const claim = room.claim(publication)
  post(claim, 'instagram')
  report(claim, 'tiktok', 'blocked')
  room.store.put('draft', draft)
  const id = await fixed[what](publication.id, String(publication.fingerprint))
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  const { reviewToken } = room.store.get<StoredPublication>('publication', id) as StoredPublication
  room.publisher.schedule(id, { reviewToken, scheduledAt, mode: 'auto-at-slot' })
  return id
}
const trashedAt = '2026-03-01T00:00:00.000Z'

describe.each(Object.keys(fixed) as (keyof typeof fixed)[])('%s that was given a time', (what) => {
  test.each([
    { change: 'edited', changed: aDraft({ slides: [{ title: 'Anders' }, { title: 'Zweite' }] }) },
    // As while it waits for a sign-in.
    { change: 'thrown away', changed: aDraft({ trashedAt }) },
  ])(
    'waits for its owner once its slideshow is $change, and no longer when that is undone',
    async ({ changed }) => {
      const id = await planFixed(what)
      expect(room.publisher.isStillReviewed(id)).toBe(true)
      room.store.put('draft', changed)
      expect(room.publisher.isStillReviewed(id)).toBe(false)
      room.store.put('draft', aDraft())
      expect(room.publisher.isStillReviewed(id)).toBe(true)
    },
  )

  test('goes out if its slideshow was in the trash already', async () => {
    expect(room.publisher.isStillReviewed(await planFixed(what, aDraft({ trashedAt })))).toBe(true)
  })
})

test.each([
  { where: 'all is as usual', minutesAhead: 0, earlier: [9] },
  { where: 'the clock is an hour ahead', minutesAhead: 60, earlier: [9] },
  { where: 'the number of a planned post tells of its later time', minutesAhead: 0, earlier: [9, -600] },
  { where: 'no earlier post could be named', minutesAhead: 0, earlier: [] },
])('a linked post must be newer than the attempt where $where', async ({ minutesAhead, earlier }) => {
  const publication = await prepare({ channels: ['tiktok'] })
  const claim = room.claim(publication)
  const now = BigInt(Math.floor(Date.now() / 1000))
  const postFrom = (minutesAgo: number) =>
    `https://www.tiktok.com/@my.shop/photo/${(now - BigInt((minutesAhead + minutesAgo) * 60)) << 32n}`
  report(claim, 'tiktok', 'submitting', { earlierPosts: earlier.map(postFrom) })
  report(claim, 'tiktok', 'uncertain')
  // Another channel went on an hour later.
  const stored = room.store.get<StoredPublication>('publication', publication.id) as StoredPublication
  room.store.put('publication', { ...stored, startedAt: new Date(Date.now() + 3_600_000).toISOString() })
  const link = (minutesAgo: number) => {
    const url = postFrom(minutesAgo)
    const verification = { source: 'linked-post-readback', accountMatched: true, captionMatched: true }
    return room.publisher.linkPost(publication.id, {
      workspaceId: 'main',
      platform: 'tiktok',
      fingerprint: publication.fingerprint,
      source: 'pasted',
      url: `${url}?lang=de`,
      ...proof('tiktok', { signal: 'verified-post', contentMatched: true, url, verification }),
    })
  }
  expect(() => link(11)).toThrow('älter als der Sendeversuch')
  // They stood there before the last click.
  for (const minutesAgo of earlier) expect(() => link(minutesAgo)).toThrow('älter als der Sendeversuch')
  expect(link(8)).toMatchObject({
    status: 'published',
    channels: { tiktok: { linked: { source: 'pasted' } } },
  })
})

test('a deleted post goes out again from its approved files, and only on request', async () => {
  const publication = await prepare({ channels: ['tiktok'] })
  const claim = room.claim(publication)
  post(claim, 'tiktok')
  const { id, fingerprint } = publication
  const recreate = () =>
    room.publisher.prepareChannelVersion(id, {
      workspaceId: 'main',
      channel: 'tiktok',
      fingerprint,
      receiptId: addresses.tiktok,
      confirm: 'RECREATE_DELETED_CHANNEL_ONLY',
      deletedConfirmed: true,
    })
  const again = await recreate()
  expect((await recreate()).id).toBe(again.id)
  const second = room.publisher.desktopStart(again.id, {
    workspaceId: 'main',
    reviewToken: again.reviewToken,
    confirm: 'XAEGTKV_HHSDAHNN_BAIU',
    accountTargets: { tiktok: accounts.tiktok },
  })
  const manifest = await room.publisher.desktopManifest(again.id, {
    workspaceId: 'main',
    platform: 'tiktok',
    accountProfileId: 'tt-1',
    desktopToken: second.desktopToken,
  })
  expect(manifest).toMatchObject({ images: [{ width: 1080, height: 1920 }, {}] })
})

test('a post that its owner deleted on one channel goes there once more with other texts, and nowhere twice', async () => {
  const first = await prepare()
  const claim = room.claim(first)
  post(claim, 'instagram')
  const { id, fingerprint } = first
  const say = (wish = {}) =>
    room.publisher.reportChannel(id, {
      workspaceId: 'main',
      channel: 'instagram',
      fingerprint,
      confirm: 'POST_DELETED_ON_PLATFORM',
      ...wish,
    })
  expect(() => say(), 'TikTok is still being sent').toThrow()
  post(claim, 'tiktok')
  for (const wrong of [{ confirm: '' }, { fingerprint: 'other' }, { workspaceId: 'other' }]) {
    expect(() => say(wrong)).toThrow()
  }
  const correct = (musicQuery: string, channels = ['instagram']) => prepare({ channels, musicQuery })
  await expect(correct('Jazz')).rejects.toThrow('bereits gesendet')

  expect(say()).toMatchObject({ status: 'published', channels: { instagram: { status: 'published' } } })
  expect(say(), 'in a second window').toMatchObject({ id })
  await expect(correct('Jazz', ['tiktok'])).rejects.toThrow('bereits gesendet')
  await expect(prepare(), 'as it was').rejects.toThrow('bereits gesendet')
  const [second, beside] = [await correct('Jazz'), await correct('Soul')]
  room.publisher.recover()

  // It was there after all.
  say({ isThere: true })
  expect(() => room.claim(second)).toThrow('Kein doppelter Versand')
  say()
  post(room.claim(second), 'instagram')
  expect(() => room.claim(beside)).toThrow()
  await expect(correct('Funk')).rejects.toThrow('bereits gesendet')
})

test('a post that was called deleted everywhere may still be found on one channel, and goes there no second time', async () => {
  const { id, fingerprint, ...first } = await prepare()
  const claim = room.claim({ id, ...first })
  post(claim, 'instagram')
  post(claim, 'tiktok')
  const brand = { workspaceId: 'main', fingerprint }
  room.publisher.reportDeleted(id, { ...brand, confirm: 'ALL_PLATFORM_POSTS_DELETED' })
  const found = { ...brand, channel: 'tiktok', isThere: true, confirm: 'POST_DELETED_ON_PLATFORM' }
  expect(room.publisher.reportChannel(id, found)).not.toHaveProperty('deletionReport')
  const again = (channel: string) => prepare({ channels: [channel], musicQuery: 'Jazz' })
  await expect(again('tiktok')).rejects.toThrow('bereits gesendet')
  expect(await again('instagram')).toMatchObject({ status: 'ready' })
})

test('the post of an earlier attempt does not prove its repetition', async () => {
  const publication = await prepare({ channels: ['tiktok'] })
  // As in a copy of the library: what is out since is looked for, but a repetition is meant to go out again.
  room.publisher.holdBack()
  post(room.claim(publication), 'tiktok')
  const again = await room.publisher.republish(publication.id, {
    workspaceId: 'main',
    fingerprint: publication.fingerprint,
    requestId: '2f1b7c1e-6c1d-4a8e-9d57-0f6f5b1c2a3e',
    channels: ['tiktok'],
    confirm: 'REPUBLISH_SELECTED_CHANNELS',
    contentReviewed: true,
  })
  expect(again).not.toHaveProperty('isOfCopy')
  const claim = room.claim(again)
  report(claim, 'tiktok', 'submitting')
  const found = proof('tiktok', { signal: 'verified-post', contentMatched: true })
  expect(() => report(claim, 'tiktok', 'published', found)).toThrow('schon mit einer anderen')
  report(claim, 'tiktok', 'uncertain')
  const read = { platform: 'tiktok', fingerprint: again.fingerprint, workspaceId: 'main' }
  expect(() => room.publisher.reconcile(again.id, { ...read, ...found })).toThrow('schon mit einer anderen')
})

test.each([
  { how: 'repeated', clock: 'right' },
  { how: 'found', clock: 'right' },
  { how: 'repeated', clock: 'set back' },
  { how: 'found', clock: 'set back' },
])(
  'an unclear post that was $how meanwhile is repeated only by who knows of it, with a clock that is $clock',
  async ({ how, clock }) => {
    const first = await prepare({ channels: ['tiktok'] })
    const claim = room.claim(first)
    report(claim, 'tiktok', 'submitting')
    report(claim, 'tiktok', 'uncertain')
    const lastChange = () => newsUntil(room.publisher.history())
    const repeat = (knownUntil = lastChange()) =>
      room.publisher.republish(first.id, {
        workspaceId: 'main',
        fingerprint: first.fingerprint,
        requestId: crypto.randomUUID(),
        channels: ['tiktok'],
        confirm: 'REPUBLISH_SELECTED_CHANNELS',
        contentReviewed: true,
        knownUntil,
      })
    const bothKnow = lastChange()
    await setTimeout(5)
    if (clock === 'set back') vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 3_600_000 })
    onTestFinished(() => void vi.useRealTimers())
    const second = how === 'repeated' ? await repeat(bothKnow) : first
    if (second === first) {
      const found = proof('tiktok', { signal: 'verified-post', contentMatched: true })
      const { id, fingerprint } = first
      room.publisher.reconcile(id, { platform: 'tiktok', fingerprint, workspaceId: 'main', ...found })
    } else post(room.claim(second), 'tiktok')
    await expect(repeat(bothKnow)).rejects.toMatchObject({ details: { publicationId: second.id } })
    // Whoever has seen it may still want another one.
    expect(await repeat()).toMatchObject({ status: 'ready' })
  },
)

test('the corrected version of an unclear post that was found meanwhile is sent only by who knows of it', async () => {
  const unclear = await prepare({ channels: ['tiktok'] })
  const claim = room.claim(unclear)
  for (const status of ['submitting', 'uncertain']) report(claim, 'tiktok', status)
  const before = newsUntil(room.publisher.history())
  room.store.put('draft', aDraft({ slides: slides.toReversed() }))
  const images = [await aSlidePicture(2), await aSlidePicture(1)]
  const correct = (knownUntil: number) => prepare({ channels: ['tiktok'], images, knownUntil })
  await setTimeout(5)
  const found = proof('tiktok', { signal: 'verified-post', contentMatched: true })
  const { id, fingerprint } = unclear
  room.publisher.reconcile(id, { platform: 'tiktok', fingerprint, workspaceId: 'main', ...found })
  await expect(correct(before)).rejects.toThrow('bereits gesendet')
  expect(await correct(newsUntil(room.publisher.history()))).toMatchObject({ status: 'ready' })
})

test('what had stopped does not follow its corrected version, unless its owner knows of that and sends it again', async () => {
  const older = await prepare()
  const { id, fingerprint } = older
  room.claim(older)
  room.publisher.abandonDesktop(id, { workspaceId: 'main' })
  const onPhone = newsUntil(room.publisher.history())
  await setTimeout(5)
  room.store.put('draft', aDraft({ slides: [...slides].reverse() }))
  const images = [await aSlidePicture(2), await aSlidePicture(1)]
  const newer = await prepare({ channels: ['tiktok'], images })
  post(room.claim(newer), 'tiktok')

  const wish = { workspaceId: 'main', fingerprint, channels: ['tiktok'] }
  const goOn = (channel: string) =>
    room.publisher.desktopResume(id, { ...wish, channels: [channel], confirm: CONFIRMATIONS.resume })
  expect(() => goOn('tiktok')).toThrow('bereits gesendet')
  const repeat = (knownUntil: number) =>
    room.publisher.republish(id, {
      ...wish,
      requestId: crypto.randomUUID(),
      confirm: CONFIRMATIONS.republish,
      contentReviewed: true,
      knownUntil,
    })
  await expect(repeat(onPhone)).rejects.toMatchObject({ details: { publicationId: newer.id } })
  expect(await repeat(newsUntil(room.publisher.history()))).toMatchObject({ status: 'ready' })
  expect(goOn('instagram')).toMatchObject({ status: 'ready' })
})

test('an earlier version that was to go out again does not follow the corrected one, which another window has sent first', async () => {
  const older = await prepare({ channels: ['tiktok'] })
  post(room.claim(older), 'tiktok')
  room.store.put('draft', aDraft({ slides: [...slides].reverse() }))
  const stored = room.store.get<StoredPublication>('publication', older.id) as StoredPublication
  const sources = { plannedTimes: () => new Map(), isSignedOut: () => false, isExchanged: () => false }
  const aShort: StoredPublication = { ...stored, id: 'short', status: 'youtube-only', channels: {} }
  const unknown = { ...stored, id: 'unknown', drawnHash: undefined }
  const facts = openPostFacts([stored, aShort, unknown], { ...room.publisher, ...sources }, new Set())
  const isEarlierVersion = true
  expect(Object.fromEntries(facts)).toEqual({ [older.id]: { isEarlierVersion }, short: { isEarlierVersion } })

  const images = [await aSlidePicture(2), await aSlidePicture(1)]
  const newer = room.claim(await prepare({ channels: ['tiktok'], images }))
  const again = await room.publisher.republish(older.id, {
    workspaceId: 'main',
    fingerprint: older.fingerprint,
    requestId: crypto.randomUUID(),
    channels: ['tiktok'],
    confirm: CONFIRMATIONS.republish,
    contentReviewed: true,
  })
  report(newer, 'tiktok', 'submitting')
  report(newer, 'tiktok', 'uncertain')
  expect(() => room.claim(again)).toThrow('bereits gesendet')
})

test('a post whose stopped channel has the corrected version since still asks to look for its unclear one first', async () => {
  const claim = room.claim(await prepare())
  report(claim, 'instagram', 'submitting')
  report(claim, 'instagram', 'uncertain')
  report(claim, 'tiktok', 'blocked')
  room.store.put('draft', aDraft({ slides: [...slides].reverse() }))
  await setTimeout(5)
  const images = [await aSlidePicture(2), await aSlidePicture(1)]
  post(room.claim(await prepare({ channels: ['tiktok'], images })), 'tiktok')
  const stored = room.store.get<StoredPublication>('publication', claim.publicationId) as StoredPublication
  const listed = { ...stored, ...room.publisher.factsOf(stored) }
  expect(listed.takenChannels).toEqual(['tiktok'])
  expect(postSteps(listed)[0]).toBe('look')
})

test('what had stopped and was planned leaves out where its corrected version went, and gets no time once it is corrected', async () => {
  const { id } = await prepare()
  const stored = () => room.store.get<StoredPublication>('publication', id) as StoredPublication
  room.claim(stored())
  room.publisher.abandonDesktop(id, { workspaceId: 'main' })
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  const plan = () => room.publisher.schedule(id, { reviewToken: stored().reviewToken, scheduledAt })
  const correct = () => room.store.put('draft', aDraft({ slides: [...slides].reverse() }))
  correct()
  // As from a page that was open before.
  expect(plan).toThrow('Entwurf wurde geändert')
  room.store.put('draft', aDraft())
  plan()
  correct()
  await setTimeout(5)
  const images = [await aSlidePicture(2), await aSlidePicture(1)]
  post(room.claim(await prepare({ channels: ['tiktok'], images })), 'tiktok')
  room.publisher.recover()
  expect(stored().status).toBe('scheduled')
  expect(claimedChannels(stored())).toEqual(['instagram'])
})

test.each([
  { brings: 'no Short', youtubeEnabled: false, becomes: { status: 'youtube-only', channels: {} } },
  { brings: 'its own Short', youtubeEnabled: true, becomes: { status: 'blocked' } },
  {
    brings: 'one for another channel',
    youtubeEnabled: true,
    youtubeChannelId: 'UCreisen5678',
    becomes: { status: 'blocked' },
  },
])(
  'what had stopped and is planned leaves its Short to its owner, unless its corrected version has one: $brings',
  async ({ youtubeEnabled, youtubeChannelId = 'UCloma123456', becomes }) => {
    const works: VideoWorkRecord[] = []
    await room.close()
    room = await openPublishingRoom({ video: { ...withoutVideo, history: () => works } })
    const stored = (id: string) => room.store.get<StoredPublication>('publication', id) as StoredPublication
    const withShort = (id: string, short: Partial<StoredPublication>) =>
      room.store.put('publication', { ...stored(id), ...short })
    const { id } = await prepare({ channels: ['tiktok'] })
    room.claim(withShort(id, { youtubeEnabled: true, youtubeChannelId: 'UCloma123456' }))
    works.push({ publicationId: id, status: 'waiting-social' })
    room.publisher.abandonDesktop(id, { workspaceId: 'main' })
    const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
    room.publisher.schedule(id, { reviewToken: stored(id).reviewToken, scheduledAt })
    room.store.put('draft', aDraft({ slides: [...slides].reverse() }))
    await setTimeout(5)
    const images = [await aSlidePicture(2), await aSlidePicture(1)]
    const newer = await prepare({ channels: ['tiktok'], images })
    post(room.claim(withShort(newer.id, { youtubeEnabled, youtubeChannelId })), 'tiktok')
    expect(stored(id)).toMatchObject({ ...becomes, scheduledAt: null })
  },
)

test.each([
  { was: 'waits for its owner', sent: 'never', isStopped: true },
  { was: 'goes with it, sent once since', sent: 'since', isStopped: false },
  { was: 'waits for its owner, who sent it and then stopped it again', sent: 'before', isStopped: true },
])('the Short of a stopped post that is planned anew $was', async ({ sent, isStopped }) => {
  const works: VideoWorkRecord[] = []
  await room.close()
  room = await openPublishingRoom({ video: { ...withoutVideo, history: () => works } })
  const stored = (id: string) => room.store.get<StoredPublication>('publication', id) as StoredPublication
  const { id } = await prepare({ channels: ['tiktok'] })
  room.claim(room.store.put('publication', { ...stored(id), youtubeEnabled: true }))
  const { cancelledAt } = room.publisher.abandonDesktop(id, { workspaceId: 'main' })
  const takesBack = sent === 'since' ? cancelledAt : 'an earlier stop'
  const youtubeStartApproval = sent === 'never' ? undefined : { takesBack }
  works.push({ publicationId: id, status: 'waiting-social', youtubeStartApproval })
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  room.publisher.schedule(id, { reviewToken: stored(id).reviewToken, scheduledAt })
  expect(Boolean(stored(id).cancelledAt)).toBe(isStopped)
})

test.each([
  { was: 'blocked', short: { status: 'failed', failurePhase: 'before-upload' } },
  { was: 'cancelled', short: { status: 'rendered-waiting-social', cancelled: true } },
])(
  'a Short that is $was asks for nothing more once its corrected version has one',
  async ({ was, short: left }) => {
    const works: VideoWorkRecord[] = []
    await room.close()
    room = await openPublishingRoom({ video: { ...withoutVideo, history: () => works } })
    const { id } = await prepare()
    const short = { youtubeEnabled: true, youtubeChannelId: 'UCloma123456', channels: {} }
    const post = {
      ...room.store.get<StoredPublication>('publication', id)!,
      ...short,
      status: 'youtube-only',
    }
    const startedAt = new Date(Date.now() + 1000).toISOString()
    room.store.put('publication', post)
    room.store.put('publication', { ...post, id: 'corrected', startedAt })
    works.push({ publicationId: id, ...left }, { publicationId: 'corrected', ...left })
    const stateNow = () => {
      const sources = { plannedTimes: () => new Map(), isSignedOut: () => false, isExchanged: () => false }
      const posts = room.store.list<StoredPublication>('publication')
      const facts = openPostFacts(posts, { ...room.publisher, ...sources }, new Set([id])).get(id)
      return postState({ ...post, ...facts, youtube: left }, 'youtube')
    }
    expect(stateNow()).toBe(was)
    works[1] = { publicationId: 'corrected', status: 'published' }
    expect(stateNow()).toBe('posted')
  },
)

test('a post whose upload images a failing disk has ruined goes out with new ones of the approved slides', async () => {
  const { id, fingerprint } = await prepare()
  const uploads = join(room.data, 'publications', id, 'uploads')
  await writeFile(join(uploads, 'tiktok', 'slide-1.jpg'), '')
  await rm(join(uploads, 'instagram', 'slide-2.jpg'))
  const again = await room.publisher.republish(id, {
    workspaceId: 'main',
    fingerprint,
    requestId: crypto.randomUUID(),
    channels: ['tiktok', 'instagram'],
    confirm: 'REPUBLISH_SELECTED_CHANNELS',
    contentReviewed: true,
  })
  const { reviewToken } = again
  for (const platform of ['tiktok', 'instagram'] as const) {
    const accountProfileId = accounts[platform].profileId
    const asked = { workspaceId: 'main', platform, reviewToken, accountProfileId }
    expect(await room.publisher.desktopManifest(again.id, asked)).toMatchObject({ images: [{}, {}] })
  }
})

test('a reel that is sent again as a carousel goes out where Instagram offers no music for one', async () => {
  const { id, fingerprint, nativeOptions } = await prepare({ instagramMediaType: 'reel' })
  expect(nativeOptions?.instagramMusicOptional).toBe(false)
  const again = await room.publisher.republish(id, {
    workspaceId: 'main',
    fingerprint,
    requestId: crypto.randomUUID(),
    channels: ['instagram'],
    instagramMediaType: 'carousel',
    confirm: 'REPUBLISH_SELECTED_CHANNELS',
    contentReviewed: true,
  })
  expect(again.nativeOptions).toMatchObject({ disclosureMode: 'label', instagramMusicOptional: true })
})

test('what turns up while it is prepared to be sent again does not go out twice', async () => {
  const { id, fingerprint, ...reel } = await prepare({ channels: ['instagram'], instagramMediaType: 'reel' })
  const claim = room.claim({ id, ...reel })
  for (const status of ['submitting', 'uncertain']) report(claim, 'instagram', status)
  // Others have their pictures made.
  const areMade = Promise.withResolvers<void>()
  for (let place = 1; place <= 4; place++) void encode(() => areMade.promise)
  const asked = room.publisher.republish(id, {
    workspaceId: 'main',
    fingerprint,
    requestId: crypto.randomUUID(),
    channels: ['instagram'],
    instagramMediaType: 'carousel',
    confirm: 'REPUBLISH_SELECTED_CHANNELS',
    contentReviewed: true,
    knownUntil: newsUntil(room.publisher.history()),
  })
  await expect.poll(() => readdir(join(room.data, 'publications'))).toHaveLength(2)
  const found = proof('instagram', { signal: 'verified-post', contentMatched: true })
  room.publisher.reconcile(id, { platform: 'instagram', fingerprint, workspaceId: 'main', ...found })
  areMade.resolve()
  const again = await asked
  expect(() => room.claim(again)).toThrow('Kein doppelter Versand.')
})

test('a republish takes the approved files to the account that is chosen now', async () => {
  const publication = await prepare()
  const claim = room.claim(publication)
  post(claim, 'instagram')
  post(claim, 'tiktok')
  const other = { tiktok: { profileId: 'tt-9', expectedHandle: 'new.shop' } }
  const request = {
    workspaceId: 'main',
    fingerprint: publication.fingerprint,
    requestId: '2f1b7c1e-6c1d-4a8e-9d57-0f6f5b1c2a3d',
    channels: ['tiktok'],
    confirm: 'REPUBLISH_SELECTED_CHANNELS',
    contentReviewed: true,
    accountTargets: other,
  }
  const again = await room.publisher.republish(publication.id, request)
  expect(again).toMatchObject({ status: 'ready', republishReboundChannels: ['tiktok'] })
  expect((await room.publisher.republish(publication.id, request)).id).toBe(again.id)
  await expect(
    room.publisher.republish(publication.id, {
      ...request,
      channels: ['tiktok', 'instagram'],
      accountTargets: undefined,
    }),
  ).rejects.toThrow('mit einer anderen Kanalauswahl')
  const start = ({ id, reviewToken, accountTargets }: typeof again) =>
    room.publisher.desktopStart(id, {
      workspaceId: 'main',
      reviewToken,
      confirm: 'XAEGTKV_HHSDAHNN_BAIU',
      accountTargets,
    })
  const run = start(again)
  expect(run.channels).toEqual(['tiktok'])
  report(run, 'tiktok', 'submitting')
  const url = addresses.tiktok.replace('my.shop', 'new.shop')
  report(run, 'tiktok', 'published', proof('tiktok', { account: 'new.shop', profileId: 'tt-9', url }))

  // Earlier versions noted the account of that one channel alone.
  const stored = room.store.get<StoredPublication>('publication', again.id)!
  room.store.put('publication', { ...stored, accountTargets: other })
  // A phone names no accounts: the channel that was left out gets it where it went before.
  const elsewhere = await room.publisher.republish(again.id, {
    ...request,
    fingerprint: again.fingerprint,
    requestId: crypto.randomUUID(),
    channels: ['instagram'],
    accountTargets: undefined,
  })
  expect(start(elsewhere)).toMatchObject({
    channels: ['instagram'],
    accountTargets: { instagram: accounts.instagram },
  })

  await rm(join(room.data, 'publications', publication.id), { recursive: true })
  const later = {
    ...request,
    requestId: crypto.randomUUID(),
    channels: ['instagram'],
    accountTargets: accounts,
  }
  await expect(room.publisher.republish(publication.id, later)).rejects.toThrow('Öffne den Entwurf')
})

test('slides that may be in another account by now are repeated from their post there, not from the first one', async () => {
  const first = await prepare({ channels: ['tiktok'] })
  const accountTargets = { tiktok: { profileId: 'tt-9', expectedHandle: 'new.shop' } }
  const fail = (claim: ReturnType<PublishingRoom['claim']>) => {
    report(claim, 'tiktok', 'submitting')
    report(claim, 'tiktok', 'uncertain')
  }
  const repeat = ({ id, fingerprint }: { id: string; fingerprint: string }) =>
    room.publisher.republish(id, {
      workspaceId: 'main',
      fingerprint,
      requestId: crypto.randomUUID(),
      channels: ['tiktok'],
      confirm: 'REPUBLISH_SELECTED_CHANNELS',
      contentReviewed: true,
      accountTargets,
    })
  fail(room.claim(first))
  const second = await repeat(first)
  const { reviewToken } = second
  fail(
    room.publisher.desktopStart(second.id, {
      workspaceId: 'main',
      reviewToken,
      confirm: 'XAEGTKV_HHSDAHNN_BAIU',
      accountTargets,
    }),
  )
  await expect(repeat(first)).rejects.toMatchObject({ details: { publicationId: second.id } })
  await expect(repeat(second)).resolves.toMatchObject({ republishOf: second.id })
})

const shortAlone = {
  channels: {},
  status: 'youtube-only',
  youtubeEnabled: true,
  youtubeOnlyPreparation: true,
}
const unsent = { status: 'failed', failurePhase: 'before-upload' }

/** A Short that was to go out alone and never left, with what is known of the work on Shorts. */
async function anUnsentShort() {
  const works: VideoWorkRecord[] = []
  await room.close()
  room = await openPublishingRoom({ video: { ...withoutVideo, history: () => works } })
  const { id, fingerprint } = await prepare()
  room.store.put('publication', { ...room.store.get('publication', id), id, ...shortAlone })
  works.push({ publicationId: id, ...unsent })
  const sendAnew = async (knownUntil?: number, from = id) =>
    room.publisher.republish(from, {
      fingerprint,
      requestId: crypto.randomUUID(),
      channels: ['youtube'],
      confirm: 'REPUBLISH_SELECTED_CHANNELS',
      contentReviewed: true,
      knownUntil,
    })
  return { id, works, sendAnew }
}

test('two windows that send a Short anew at once make one attempt, and none once its corrected version is out', async () => {
  const { id, works, sendAnew } = await anUnsentShort()
  const [first, second] = await Promise.allSettled([sendAnew(), sendAnew()])
  expect(second).toMatchObject({ reason: { message: expect.stringContaining('läuft bereits') } })
  const publicationId = first.status === 'fulfilled' ? first.value.id : ''
  works[1] = { publicationId, status: 'waiting-social' }
  await expect(sendAnew()).rejects.toMatchObject({ details: { publicationId, isUnsent: true } })
  // The phone had sent the same slideshow, and failed as well.
  room.store.put('publication', { ...room.store.get('publication', id), id: 'phone' })
  await expect(sendAnew(undefined, 'phone')).rejects.toMatchObject({ details: { publicationId } })
  works[1] = { publicationId, ...unsent }
  // Another window has prepared it from its slides, and sent it.
  room.store.put('publication', { ...room.store.get('publication', id), ...shortAlone, id: 'beside' })
  works[2] = { publicationId: 'beside', status: 'queued' }
  await expect(sendAnew()).rejects.toMatchObject({ details: { publicationId: 'beside' } })
  const corrected = { ...room.store.get('publication', id), ...shortAlone, id: 'corrected' }
  room.store.put('publication', { ...corrected, startedAt: new Date(Date.now() + 1000).toISOString() })
  works[2] = { publicationId: 'corrected', status: 'published' }
  await expect(sendAnew(Date.now())).rejects.toMatchObject({ details: { publicationId: 'corrected' } })
  await expect(sendAnew()).resolves.toMatchObject({ republishOf: id })
})

test('a Short alone whose work is lost is unclear after a restart, and no longer stands in its owner’s way', async () => {
  const { works, sendAnew } = await anUnsentShort()
  await sendAnew()
  await expect(sendAnew()).rejects.toThrow('läuft bereits')
  room.restart()
  const [lost] = withShorts(room.publisher.history(), works)
  expect(postState(lost as ListedPublication, 'youtube')).toBe('unknown')
  const { id: publicationId } = await sendAnew()
  works.push({ publicationId, status: 'waiting-social' })
  room.restart()
  await expect(sendAnew()).rejects.toMatchObject({ details: { publicationId, isUnsent: true } })
})

test.each([
  {
    what: 'earlier slides',
    earlier: { drawnHash: 'earlier', imageHashes: ['earlier'], instagramHashes: ['earlier'] },
  },
  { what: 'another film', earlier: { videoProject: { planHash: 'another film' } } },
])(
  'a Short that failed goes out anew while an attempt with $what waits for its owner',
  async ({ earlier }) => {
    const works: VideoWorkRecord[] = []
    await room.close()
    room = await openPublishingRoom({ video: { ...withoutVideo, history: () => works } })
    const { id, fingerprint } = await prepare()
    const alone = { channels: {}, status: 'youtube-only', youtubeEnabled: true, youtubeOnlyPreparation: true }
    const failed = { ...room.store.get('publication', id), id, ...alone }
    room.store.put('publication', failed)
    room.store.put('publication', { ...failed, ...earlier, id: 'waiting', republishOf: 'first' })
    works.push({ publicationId: id, status: 'failed', failurePhase: 'before-upload' })
    works.push({ publicationId: 'waiting', status: 'waiting-social' })
    const anew = room.publisher.republish(id, {
      fingerprint,
      requestId: crypto.randomUUID(),
      channels: ['youtube'],
      confirm: 'REPUBLISH_SELECTED_CHANNELS',
      contentReviewed: true,
    })
    await expect(anew).resolves.toMatchObject({ republishOf: id })
  },
)

test.each([
  { begun: 'since', status: 'published', offset: 1 },
  { begun: 'before, with an unclear end', status: 'upload-ambiguous', offset: -1 },
])(
  'a repeated post that waited leaves out its Short once another one has brought it, begun $begun',
  async ({ status, offset }) => {
    const works: VideoWorkRecord[] = []
    await room.close()
    room = await openPublishingRoom({ video: { ...withoutVideo, history: () => works } })
    const { id, fingerprint } = await prepare()
    const source = { ...room.store.get<StoredPublication>('publication', id)!, youtubeEnabled: true }
    const channels = { tiktok: { status: 'blocked' }, instagram: { status: 'blocked' } } as const
    room.store.put('publication', { ...source, status: 'blocked', channels })
    const again = await room.publisher.republish(id, {
      fingerprint,
      requestId: crypto.randomUUID(),
      channels: ['tiktok', 'instagram', 'youtube'],
      confirm: 'REPUBLISH_SELECTED_CHANNELS',
      contentReviewed: true,
    })
    const at = (ms: number) => new Date(Date.parse(again.createdAt) + ms).toISOString()
    const startedAt = at(offset)
    room.store.put('publication', { ...source, id: 'alone', status: 'youtube-only', channels: {}, startedAt })
    works.push({ publicationId: again.id, status: 'waiting-social' })
    works.push({ publicationId: 'alone', status, updatedAt: at(1) })
    expect(room.claim(again).channels).toEqual(['instagram', 'tiktok'])
    expect(room.store.get('publication', again.id)).toMatchObject({ youtubeEnabled: false })
  },
)

test.each([
  { fate: 'is out', youtubeEnabled: false },
  // Its owner said so.
  {
    fate: 'was deleted',
    deletionReport: { reportedAt: '', source: 'user', channels: ['tiktok', 'youtube'] } as const,
    youtubeEnabled: true,
  },
])(
  'whoever goes on with a post after a crash sends no earlier Short while its corrected one $fate',
  async ({ deletionReport, youtubeEnabled }) => {
    const works: VideoWorkRecord[] = []
    await room.close()
    room = await openPublishingRoom({ video: { ...withoutVideo, history: () => works } })
    const { id, fingerprint } = await prepare()
    room.store.put('publication', {
      ...room.store.get<StoredPublication>('publication', id)!,
      youtubeEnabled: true,
    })
    works.push({ publicationId: id, status: 'waiting-social' })
    room.claim(room.publisher.history()[0]!)
    room.publisher.abandonDesktop(id, { workspaceId: 'main', isUnclaimed: true })
    const stopped = room.store.get<StoredPublication>('publication', id)!
    const startedAt = new Date(Date.parse(stopped.createdAt) + 1).toISOString()
    room.store.put('publication', {
      ...stopped,
      id: 'corrected',
      status: 'youtube-only',
      channels: {},
      startedAt,
      ...(deletionReport && { deletionReport }),
    })
    works.push({ publicationId: 'corrected', status: 'published', updatedAt: startedAt })
    const wish = { workspaceId: 'main', fingerprint, confirm: CONFIRMATIONS.resume, channels: ['instagram'] }
    room.claim(room.publisher.desktopResume(id, wish))
    expect(room.store.get('publication', id)).toMatchObject({ youtubeEnabled })
  },
)

test('a corrected post keeps its Short when the earlier one is sent again before it', async () => {
  const works: VideoWorkRecord[] = []
  await room.close()
  room = await openPublishingRoom({ video: { ...withoutVideo, history: () => works } })
  const short = { youtubeEnabled: true, youtubeChannelId: 'UC1234567890' }
  const earlier = await prepare({ ...short, channels: [], accountTargets: undefined })
  await setTimeout(2)
  room.store.put('draft', aDraft({ slides: slides.toReversed() }))
  const corrected = await prepare({ ...short, images: [await aSlidePicture(2), await aSlidePicture(1)] })
  await setTimeout(2)
  const createdAt = new Date().toISOString()
  const stored = room.store.get<StoredPublication>('publication', earlier.id)!
  room.store.put('publication', { ...stored, id: 'again', republishOf: earlier.id, createdAt })
  const youtubeStartApproval = { approvedAt: createdAt }
  works.push({ publicationId: 'again', status: 'published', updatedAt: createdAt, youtubeStartApproval })
  room.claim(corrected)
  expect(room.store.get('publication', corrected.id)).toMatchObject({ youtubeEnabled: true })
})

test('what was being sent when a copy was made may be out since, and is looked for', async () => {
  const post = await prepare()
  room.claim(post)
  room.publisher.holdBack()
  room.restart()
  const sought = { status: 'uncertain', autoConfirm: { status: 'checking' } }
  expect(room.store.get('publication', post.id)).toMatchObject({
    status: 'uncertain',
    channels: { tiktok: sought, instagram: sought },
  })
})

test('of the Shorts that have yet to go out, those whose turn comes by itself are held back', async () => {
  const works: VideoWorkRecord[] = []
  await room.close()
  room = await openPublishingRoom({ video: { ...withoutVideo, history: () => works } })
  const startedAt = new Date().toISOString()
  const cases = [
    { id: 'follows', startedAt, status: 'rendered-waiting-social', isHeld: true },
    { id: 'released', status: 'queued', youtubeStartApproval: {}, isHeld: true },
    {
      id: 'released after a stop',
      startedAt,
      cancelledAt: 'then',
      status: 'queued',
      youtubeStartApproval: { takesBack: 'then' },
      isHeld: true,
    },
    { id: 'stopped', startedAt, cancelledAt: 'then', status: 'queued', isHeld: false },
    { id: 'out', startedAt, status: 'published', isHeld: false },
    { id: 'not-sent-yet', status: 'waiting-social', isHeld: false },
  ]
  const post = room.store.get('publication', (await prepare()).id)
  for (const { id, status, youtubeStartApproval, startedAt: began, cancelledAt } of cases) {
    room.store.put('publication', { ...post, id, startedAt: began, cancelledAt })
    works.push({ publicationId: id, status, youtubeStartApproval })
  }
  expect(room.publisher.holdBack()).toBe(3)
  expect(room.publisher.holdBack()).toBe(0)
  for (const { id, cancelledAt, isHeld } of cases) {
    expect(room.store.get('publication', id)?.cancelledAt !== cancelledAt, id).toBe(isHeld)
  }
})

test.each([
  { short: 'is out', work: { status: 'published' }, goes: false },
  { short: 'is being made', work: { status: 'rendering' }, goes: false },
  { short: 'may have left', work: { status: 'failed', failurePhase: 'during-upload' }, goes: false },
  {
    short: 'is kept private',
    work: { status: 'failed', error: 'YouTube bestätigt private statt public Sichtbarkeit.' },
    goes: false,
  },
  { short: 'is on its way', work: { status: 'uploading' }, goes: false },
  { short: 'never left', work: { status: 'failed', failurePhase: 'before-upload' }, goes: true },
  { short: 'was stopped', work: { status: 'queued', cancelled: true }, goes: true },
  { short: 'was stopped early', work: { status: 'waiting-social' }, cancelledAt: 'then', goes: true },
  {
    short: 'was out before',
    work: { status: 'published' },
    startedAt: '2026-01-01T00:00:00.000Z',
    goes: true,
  },
  {
    short: 'was out before it went on elsewhere',
    work: { status: 'published', updatedAt: '2026-01-01T00:00:00.000Z' },
    goes: true,
  },
])(
  'a planned post keeps its Short, which may also be sent by itself: $goes, where that of a newer post $short',
  async ({ work, startedAt, cancelledAt, goes }) => {
    const works: VideoWorkRecord[] = []
    const startWaiting = vi.fn()
    await room.close()
    room = await openPublishingRoom({ video: { ...withoutVideo, startWaiting, history: () => works } })
    const { id } = await prepare()
    const planned = room.store.get('publication', id)
    const short = { youtubeEnabled: true, youtubeChannelId: 'UCloma123456' }
    room.store.put('publication', { ...planned, ...short, id, scheduledAt: planned?.createdAt })
    const later = new Date(Date.parse(String(planned?.createdAt)) + 1000).toISOString()
    room.store.put('publication', {
      ...planned,
      ...short,
      id: 'newer',
      status: 'published',
      startedAt: startedAt ?? later,
      cancelledAt,
      channels: { tiktok: { status: 'published' } },
    })
    works.push({ publicationId: 'newer', ...work })
    await room.publisher.startShort(id, {}).catch(() => {})
    expect(startWaiting).toHaveBeenCalledTimes(goes ? 1 : 0)
    room.publisher.leaveOutPosted(id)
    const left = room.store.get<StoredPublication>('publication', id) as StoredPublication
    // Until its time comes, the other one may still be stopped.
    const youtubeEnabled = goes || work.status === 'rendering' || work.status === 'uploading'
    expect(left).toMatchObject({ channels: { instagram: { status: 'ready' } }, youtubeEnabled })
    room.claim(left)
    expect(room.store.get('publication', id)).toMatchObject({ status: 'publishing', youtubeEnabled: goes })
  },
)
