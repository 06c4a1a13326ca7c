import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { AccountPlatform } from '../../src/models/bridge/account-types.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { DesktopClaim } from '../../src/models/publishing/desktop-run.ts'
import { channelSteps } from '../../src/models/publishing/post-steps.ts'
import { openStandin } from '../../tests/support/open-standin.ts'
import { type PlatformPages, startPlatformPages } from '../../tests/support/platform-pages.ts'
import { createInstagram } from '../../tests/support/platforms/instagram.ts'
import { createTikTok, type FakeTikTok } from '../../tests/support/platforms/tiktok.ts'
import {
  accounts,
  aDraft,
  aReviewedRequest,
  aSlidePicture,
  openPublishingRoom,
  type PublishingRoom,
} from '../../tests/support/publishing.ts'
import type { AccountController, Parts, ResearchEngine } from '../parts.ts'
import { program } from '../standin/program.ts'
import { type ConfirmationViews, createConfirmationViews } from './confirmation-views.ts'

openStandin()

let platforms: PlatformPages
let tiktok: FakeTikTok
let instagram: ReturnType<typeof createInstagram>
let room: PublishingRoom
let claim: DesktopClaim
let views: ConfirmationViews
/** The line breaks with the next page. */
let breaksOff = false
const replaceService = vi.fn()

beforeAll(async () => {
  platforms = await startPlatformPages(['www.tiktok.com', 'www.instagram.com'], (host, path) => {
    if (breaksOff) {
      breaksOff = false
      return { breaksOff: true }
    }
    return (host === 'www.tiktok.com' ? tiktok : instagram).page(path, 'my.shop') ?? 'Feed'
  })
  program.switches.push(...platforms.switches)
})
afterAll(() => platforms.close())

/** The service's own answers, without the way to them. */
const askRoom = (async (address: string, { body, headers }: { body?: string; headers: JsonRecord }) => {
  const [, id = '', request = ''] = /publications\/([\w-]+)\/([\w-]+)$/.exec(address) ?? []
  const { publisher } = room
  const operations: Record<string, (id: string, input: JsonRecord) => unknown> = {
    reconcile: publisher.reconcile,
    'auto-confirm': publisher.autoConfirmStatus,
    'manual-report': publisher.reportManual,
    'link-post': publisher.linkPost,
  }
  try {
    const run = operations[request]
    const publications = publisher
      .history()
      .filter(({ workspaceId }) => workspaceId === headers['X-Dividaro-Workspace'])
    return Response.json(run ? run(id, JSON.parse(body ?? '{}')) : { publications })
  } catch (error) {
    return Response.json({ error: String(error) }, { status: 400 })
  }
}) as unknown as typeof fetch

function start(timing = {}, others: Parts = {}): ConfirmationViews {
  const profileOn = (platform: AccountPlatform) => ({
    id: accounts[platform].profileId,
    workspaceId: 'main',
    platform,
    partition: 'persist:proof',
  })
  const controller = {
    getProfile: async ({ platform }: { platform: AccountPlatform }) => profileOn(platform),
    listAccountProfiles: async () => [profileOn('tiktok'), { ...profileOn('tiktok'), workspaceId: 'second' }],
    cancelAccountPreflight: () => ({ cancelled: true }),
  } as unknown as AccountController
  const parts: Parts = { accounts: controller, ...others }
  return createConfirmationViews({
    parts,
    localOrigin: 'http://127.0.0.1:1',
    fetchImpl: askRoom,
    replaceService,
    announce: () => {},
    finished: () => {},
    timing: {
      pendingReviewDelays: [50, 50, 50],
      readBackDelays: [50],
      deferralMs: 50,
      shortestResumedMs: 10,
      ...timing,
    },
  })
}

beforeEach(async () => {
  tiktok = createTikTok()
  instagram = createInstagram()
  room = await openPublishingRoom()
  claim = room.claim(await room.publisher.prepare(await aReviewedRequest({ channels: ['tiktok'] })))
  replaceService.mockClear()
})
afterEach(async () => {
  views.end()
  await room.close()
})

const state = () => room.publisher.history()[0]?.channels.tiktok

function report(status: string, more = {}): void {
  const { publicationId, workspaceId, desktopToken, channels } = claim
  const eventId = `${status}-${Math.random()}`
  const event = { eventId, workspaceId, desktopToken, platform: channels[0], status, ...more }
  room.publisher.desktopProgress(publicationId, event)
}

/** As if the composer had sent it. */
function postOnPlatform(
  afterPost: 'content' | 'review',
  caption = room.publisher.history()[0]?.captions.tiktok ?? '',
): string {
  tiktok.treatment.afterPost = afterPost
  tiktok.page(`/fake/post?${new URLSearchParams({ caption, photos: '2' })}`, 'my.shop')
  return `https://www.tiktok.com/@my.shop/photo/${tiktok.posts.at(-1)?.id}`
}

test('an unclear post is found on its account, also by the next start of the program', async () => {
  report('submitting')
  report('uncertain', { autoConfirm: true })
  const url = postOnPlatform('content')
  views = start()
  views.resumeReadBacks()
  await vi.waitFor(() => expect(state()).toMatchObject({ status: 'published', url }), 20_000)
}, 30_000)

test('an unclear post is still found after a search that has kept the program busy for an hour', async () => {
  report('submitting')
  report('uncertain', { autoConfirm: true })
  const url = postOnPlatform('content')
  let looks = 0
  const research = { isBusy: () => ++looks < 100 } as ResearchEngine
  views = start({ readBackDelays: [1, 1], deferralMs: 1 }, { research })
  views.resumeReadBacks()
  await vi.waitFor(() => expect(state()).toMatchObject({ status: 'published', url }), 20_000)
}, 30_000)

test('a post that is nowhere stays unclear, and its user is told that the search has ended', async () => {
  report('submitting')
  report('uncertain', { autoConfirm: true })
  views = start()
  const { publicationId, workspaceId } = claim
  const { captions, startedAt } = room.publisher.history()[0] ?? {}
  views.follow({
    pendingReviews: [],
    readBacks: [
      {
        publicationId,
        workspaceId,
        platform: 'tiktok',
        profileId: 'tt-1',
        account: '',
        caption: captions?.tiktok ?? '',
        createdAfter: Date.parse(startedAt ?? ''),
        isReel: false,
        expectedUrl: null,
      },
    ],
  })
  await vi.waitFor(() => expect(state()?.autoConfirm?.status).toBe('not-found'), 20_000)
  expect(state()?.status).toBe('uncertain')
}, 30_000)

const nextOnes: [what: string, sent: object, prefix: string, brand?: string][] = [
  ['with the same caption', { earlierPosts: [] }, ''],
  ['of another brand on the same account', { earlierPosts: [] }, '', 'second'],
  ['sent while the account could not be read', {}, ''],
  ['that says more before the same caption', { earlierPosts: [] }, 'Teil 2. '],
]
test.each(nextOnes)(
  'an unclear post is not taken for a next one %s, which the platform did not name',
  async (_what, sent, prefix, workspaceId = 'main') => {
    report('submitting', { earlierPosts: [] })
    report('uncertain', { autoConfirm: true })
    const { publicationId: lost } = claim
    room.store.put('draft', aDraft({ id: 'next', workspaceId }))
    const images = [await aSlidePicture(3), await aSlidePicture(4)]
    const captions = { tiktok: prefix + room.publisher.history()[0]?.captions.tiktok }
    const request = { draftId: 'next', workspaceId, channels: ['tiktok'], images, captions }
    claim = room.claim(await room.publisher.prepare(await aReviewedRequest(request)), workspaceId)
    report('submitting', sent)
    postOnPlatform('content')
    const receipt = { confirmed: true, account: 'my.shop', profileId: 'tt-1', signal: 'explicit-success' }
    report('published', { receipt })

    // The search takes its time.
    const now = performance.now.bind(performance)
    const since = now()
    const clock = vi.spyOn(performance, 'now').mockImplementation(() => since + (now() - since) * 6)
    onTestFinished(() => clock.mockRestore())
    views = start()
    views.resumeReadBacks()
    const lostState = () => room.publisher.history().find(({ id }) => id === lost)?.channels.tiktok
    await vi.waitFor(() => expect(lostState()?.autoConfirm?.status).not.toBe('checking'), 20_000)
    expect(lostState()).toMatchObject({ status: 'uncertain', autoConfirm: { status: 'not-found' } })
  },
  30_000,
)

const share = (caption: string) => {
  instagram.page(`/fake/post?${new URLSearchParams({ caption, photos: '1', reel: 'true' })}`, 'my.shop')
  return `https://www.instagram.com/reel/${instagram.posts.at(-1)?.code}/`
}

test('an unclear reel is found behind pinned ones, and behind its corrected version', async () => {
  report('blocked')
  const request = { channels: ['instagram'], images: [await aSlidePicture(5), await aSlidePicture(6)] }
  claim = room.claim(await room.publisher.prepare(await aReviewedRequest(request)))
  const { publicationId: first } = claim
  const caption = room.publisher.history().find(({ id }) => id === first)?.captions.instagram ?? ''
  const url = share(caption)
  // The last ones stand first.
  const pinned = ['One', 'Two', 'Three'].map(share)
  report('submitting', { earlierPosts: pinned })
  report('uncertain', { autoConfirm: true })
  instagram.posts.splice(1, 0, { ...instagram.posts[0], code: 'Cnext' } as (typeof instagram.posts)[0])
  room.store.put('draft', aDraft({ slides: [{ title: 'Riech daran!' }, { title: 'Schau ihn an' }] }))
  const corrected = { ...request, images: [await aSlidePicture(7), await aSlidePicture(6)] }
  claim = room.claim(await room.publisher.prepare(await aReviewedRequest(corrected)))
  report('submitting', { earlierPosts: [...pinned, url] })
  const receipt = { confirmed: true, account: 'my.shop', profileId: 'ig-1', signal: 'explicit-success' }
  report('published', { receipt })
  views = start()
  views.resumeReadBacks()
  const found = () => room.publisher.history().find(({ id }) => id === first)?.channels.instagram
  await vi.waitFor(() => expect(found()).toMatchObject({ status: 'published', url }), 20_000)
}, 30_000)

test.each([
  ['', [10, 500]],
  [', by the next start of the program', [10]],
])(
  'an unclear post that shows only after its search has ended is found all the same%s',
  async (next, readBackDelays) => {
    report('blocked')
    const images = [await aSlidePicture(5), await aSlidePicture(6)]
    claim = room.claim(
      await room.publisher.prepare(await aReviewedRequest({ channels: ['instagram'], images })),
    )
    report('submitting', { earlierPosts: [] })
    report('uncertain', { autoConfirm: true })
    const found = () => room.publisher.history().find(({ id }) => id === claim.publicationId)
    views = start({ readBackDelays, looksUntilTold: 1 })
    views.resumeReadBacks()
    const state = () => found()?.channels.instagram
    await vi.waitFor(() => expect(state()?.autoConfirm?.status).toBe('not-found'), 20_000)
    const url = share(found()?.captions.instagram ?? '')
    if (next) {
      views.end()
      views = start()
      views.resumeReadBacks()
    }
    await vi.waitFor(() => expect(state()).toMatchObject({ status: 'published', url }), 20_000)
  },
  40_000,
)

test('an unclear reel can be linked by its address', async () => {
  report('blocked')
  const images = [await aSlidePicture(5), await aSlidePicture(6)]
  claim = room.claim(
    await room.publisher.prepare(await aReviewedRequest({ channels: ['instagram'], images })),
  )
  report('submitting')
  report('uncertain')
  const { publicationId, workspaceId } = claim
  const found = () => room.publisher.history().find(({ id }) => id === publicationId)
  const url = share(found()?.captions.instagram ?? '')
  views = start()
  await views.linkPost({ publicationId, workspaceId, platform: 'instagram', url, source: 'pasted' })
  expect(found()?.channels.instagram).toMatchObject({ status: 'published', url })
}, 30_000)

test('an unclear post that shows only after another one was sent is found all the same', async () => {
  report('submitting', { earlierPosts: [] })
  report('uncertain', { autoConfirm: true })
  const { publicationId: late } = claim
  const url = postOnPlatform('content')
  room.store.put('draft', aDraft({ id: 'next' }))
  const request = {
    draftId: 'next',
    channels: ['tiktok'],
    images: [await aSlidePicture(3), await aSlidePicture(4)],
    captions: {
      tiktok: 'Tee wird bitter, wenn er länger als vier Minuten zieht. Nimm ihn rechtzeitig heraus.',
    },
  }
  claim = room.claim(await room.publisher.prepare(await aReviewedRequest(request)))
  report('submitting', { earlierPosts: [] })
  const receipt = { confirmed: true, account: 'my.shop', profileId: 'tt-1', signal: 'explicit-success' }
  report('published', { receipt })
  views = start()
  views.resumeReadBacks()
  const lateState = () => room.publisher.history().find(({ id }) => id === late)?.channels.tiktok
  await vi.waitFor(() => expect(lateState()).toMatchObject({ status: 'published', url }), 20_000)
}, 30_000)

/** TikTok's list holds only the rows that fit on the page, and begins with posts that are yet to go out. */
function planPosts(count: number): void {
  const { page } = tiktok
  for (let made = 0; made < count; made++) page(`/fake/post?caption=Planned+${made}`, 'my.shop')
  tiktok.page = (path, handle) =>
    `${page(path, handle)}<style>.row { height: 84px }</style><script>
      for (const row of document.querySelectorAll('.row')) if (row.getBoundingClientRect().top > innerHeight) row.remove()
    </script>`
}

test('a post under review counts as published once the platform shows it, also with another caption behind planned ones', async () => {
  const url = postOnPlatform('review')
  tiktok.treatment.afterPost = 'content'
  planPosts(12)
  report('submitting')
  const verification = { source: 'tiktok-studio-row', captionMatched: true, public: false, underReview: true }
  const receipt = { confirmed: true, account: 'my.shop', profileId: 'tt-1', signal: 'verified-pending-post' }
  report('pending-review', { receipt: { ...receipt, contentMatched: true, url, verification } })
  views = start({ pendingReviewDelays: [10, 500, 500, 500, 500, 500] })
  views.resumeReadBacks()
  await vi.waitFor(() => expect(views.isBusy()).toBe(true), 10_000)
  expect(state()?.status).toBe('pending-review')
  Object.assign(tiktok.posts[0] ?? {}, { underReview: false, caption: 'Corrected in the app' })
  await vi.waitFor(() => expect(state()).toMatchObject({ status: 'published', url }), 20_000)
}, 40_000)

test('after an end of the program at the last click, its next start closes the run and finds the post', async () => {
  report('submitting')
  const url = postOnPlatform('content')
  replaceService.mockImplementation(() => room.restart())
  views = start()
  views.resumeReadBacks()
  await vi.waitFor(() => expect(state()).toMatchObject({ status: 'published', url }), 20_000)
  expect(replaceService).toHaveBeenCalledOnce()
}, 30_000)

test('what its person has made of a left composer, and told nobody, is known before the post goes out again', async () => {
  const { publicationId, workspaceId } = claim
  views = start()
  const look = () => views.findPostedByHand({ publicationId, workspaceId }, 'tiktok')
  const goOn = () => {
    const confirm = CONFIRMATIONS.resume
    const { fingerprint } = room.publisher.history()[0] ?? {}
    claim = room.claim(room.publisher.desktopResume(publicationId, { workspaceId, confirm, fingerprint }))
    report('preparing')
  }
  const before = postOnPlatform('content')
  report('blocked', { earlierPosts: [before] })
  goOn()
  // The next part of a series begins the same.
  postOnPlatform('content', `${room.publisher.history()[0]?.captions.tiktok?.slice(0, 50)} Teil 2`)
  expect(await look()).toBeUndefined()
  const url = postOnPlatform('content')
  // Another run that could not read the account, and stopped, too.
  report('blocked', { earlierPosts: [before, url] })
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 24 * 3_600_000 })
  onTestFinished(() => void vi.useRealTimers())
  goOn()
  // As when a Mac has just woken.
  breaksOff = true
  expect(await look()).toMatchObject({ signal: 'verified-post', url })
}, 30_000)

test.each([
  'stopped before its composer opened',
  'missed its time, as for want of its account',
  'waited in a copy of the library',
])(
  'what %s, and was posted meanwhile, is known before it goes out',
  async (what) => {
    const { publisher } = room
    let { publicationId } = claim
    report('blocked')
    if (what.startsWith('stopped')) {
      const { fingerprint } = publisher.history()[0] ?? {}
      const resume = { workspaceId: 'main', confirm: CONFIRMATIONS.resume, fingerprint }
      claim = room.claim(publisher.desktopResume(publicationId, resume))
    } else {
      room.store.put('draft', aDraft({ id: 'next' }))
      const images = [await aSlidePicture(3), await aSlidePicture(4)]
      const request = await aReviewedRequest({ draftId: 'next', channels: ['tiktok', 'instagram'], images })
      const planned = await publisher.prepare(request)
      publicationId = planned.id
      const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
      publisher.schedule(publicationId, {
        reviewToken: planned.reviewToken,
        scheduledAt,
        mode: 'auto-at-slot',
      })
      if (what.startsWith('waited')) publisher.holdBack()
      // With the words that its person uses every day.
      else postOnPlatform('content', planned.captions.tiktok)
      const hours = what.startsWith('waited') ? 1 : 3
      vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + hours * 3_600_000 })
      onTestFinished(() => void vi.useRealTimers())
      claim = room.claim(publisher.history().find(({ id }) => id === publicationId)!)
    }
    views = start()
    const look = (platform: AccountPlatform) =>
      views.findPostedByHand({ publicationId, workspaceId: 'main' }, platform)
    if (what.startsWith('missed')) expect(await look('tiktok')).toBeUndefined()
    const url = postOnPlatform('content')
    const posted = publisher.history().find(({ id }) => id === publicationId)
    const reel = share(posted?.captions.instagram ?? '')
    // A backup may be a week old.
    for (const later of what.startsWith('waited') ? ['One', 'Two', 'Three', 'Four', 'Five'] : []) {
      postOnPlatform('content', later)
      share(later)
    }
    expect(await look('tiktok')).toMatchObject({ signal: 'verified-post', url })
    if (posted?.channels.instagram) expect(await look('instagram')).toMatchObject({ url: reel })
  },
  30_000,
)

test('another post with the same caption, which the platform did not name, is not taken for one made by hand', async () => {
  report('blocked', { earlierPosts: [] })
  const { id: publicationId, captions, fingerprint } = room.publisher.history()[0] ?? {}
  room.store.put('draft', aDraft({ id: 'next' }))
  const images = [await aSlidePicture(3), await aSlidePicture(4)]
  const next = { draftId: 'next', channels: ['tiktok'], images, captions: { tiktok: captions?.tiktok } }
  claim = room.claim(await room.publisher.prepare(await aReviewedRequest(next)))
  report('submitting', { earlierPosts: [] })
  postOnPlatform('content')
  const receipt = { confirmed: true, account: 'my.shop', profileId: 'tt-1', signal: 'explicit-success' }
  report('published', { receipt })
  const post = { publicationId: String(publicationId), workspaceId: 'main' }
  const resume = { ...post, confirm: CONFIRMATIONS.resume, fingerprint }
  room.claim(room.publisher.desktopResume(post.publicationId, resume))
  views = start()
  expect(await views.findPostedByHand(post, 'tiktok')).toBeUndefined()
  // Nor does it hide one that was.
  const url = postOnPlatform('content')
  expect(await views.findPostedByHand(post, 'tiktok')).toMatchObject({ signal: 'verified-post', url })
}, 30_000)

test.each([
  ['the same one from last week', 7, ''],
  ['the part before of a series', 0, ' Das ist Teil 2.'],
])(
  'what was posted by hand is found beside %s, which the platform did not name',
  async (_what, days, ending) => {
    report('submitting', { earlierPosts: [] })
    const before = postOnPlatform('content')
    const receipt = { confirmed: true, account: 'my.shop', profileId: 'tt-1', signal: 'explicit-success' }
    report('published', { receipt })
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + days * 86_400_000 })
    onTestFinished(() => void vi.useRealTimers())
    room.store.put('draft', aDraft({ id: 'next' }))
    const images = [await aSlidePicture(3), await aSlidePicture(4)]
    const captions = { tiktok: `${room.publisher.history()[0]?.captions.tiktok}${ending}` }
    const request = await aReviewedRequest({ draftId: 'next', channels: ['tiktok'], images, captions })
    const publication = await room.publisher.prepare(request)
    claim = room.claim(publication)
    report('blocked', { earlierPosts: [before] })
    const url = postOnPlatform('content', captions.tiktok)
    views = start()
    const post = { publicationId: publication.id, workspaceId: 'main' }
    expect(await views.findPostedByHand(post, 'tiktok')).toMatchObject({ signal: 'verified-post', url })
  },
  30_000,
)

test('what its person has posted by hand is stored, and its other channel may still go out', async () => {
  report('blocked')
  const { id: publicationId } = await room.publisher.prepare(await aReviewedRequest({ musicQuery: 'Jazz' }))
  const post = { publicationId, workspaceId: 'main' }
  views = start()
  expect(await views.unsentOn(post, ['tiktok'])).toEqual(['tiktok'])
  await views.reportPostedByHand(post, ['tiktok'])
  room.restart()
  expect(await views.unsentOn(post, ['tiktok', 'instagram'])).toEqual(['instagram'])
  const stored = room.publisher.history().find(({ id }) => id === publicationId)
  expect(channelSteps(stored as never, 'tiktok')).toEqual(['look', 'link', 'again', 'trash'])
  expect(channelSteps(stored as never, 'instagram')).toContain('continue')
})

test('in a copy of the library, the post before with the same caption is not taken for the next one', async () => {
  const { publisher } = room
  report('blocked')
  const ids: string[] = []
  for (const [n, id] of ['next', 'after'].entries()) {
    room.store.put('draft', aDraft({ id }))
    const images = [await aSlidePicture(3 + 2 * n), await aSlidePicture(4 + 2 * n)]
    const planned = await publisher.prepare(
      await aReviewedRequest({ draftId: id, channels: ['tiktok'], images }),
    )
    const scheduledAt = new Date(Date.now() + (n + 1) * 3_600_000).toISOString()
    publisher.schedule(planned.id, { reviewToken: planned.reviewToken, scheduledAt, mode: 'auto-at-slot' })
    ids.push(planned.id)
  }
  // Previews of their earlier versions may still be there.
  for (const id of ids) {
    const earlier = {
      id: `old-${id}`,
      status: 'ready',
      scheduledAt: null,
      createdAt: '2026-01-01T00:00:00.000Z',
    }
    room.store.put('publication', { ...room.store.get('publication', id), ...earlier })
  }
  publisher.holdBack()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * 3_600_000 })
  onTestFinished(() => void vi.useRealTimers())
  claim = room.claim(publisher.history().find(({ id }) => id === ids[1])!)
  postOnPlatform('content')
  views = start()
  const look = () => views.findPostedByHand({ publicationId: String(ids[1]), workspaceId: 'main' }, 'tiktok')
  expect(await look()).toBeUndefined()
  postOnPlatform('content')
  expect(await look()).toMatchObject({ signal: 'verified-post' })
}, 30_000)
