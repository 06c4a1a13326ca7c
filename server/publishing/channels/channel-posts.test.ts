import { randomUUID } from 'node:crypto'
import { mkdir, mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type JsonRecord, recordOf } from '../../../src/models/core/json.ts'
import { drawnContentHash } from '../../../src/models/drafts/drawn-content.ts'
import { HAS_SLEPT } from '../../../src/models/publishing/asked-hours-ago.ts'
import { APP_PASSWORD, type Disturbance, startApiPlatforms } from '../../../tests/support/api-platforms.ts'
import { canMount, whileReadOnly } from '../../../tests/support/read-only-disk.ts'
import { activityFeed } from '../../core/activity-feed.ts'
import { openDocumentStore } from '../../core/document-store.ts'
import { createMemoryKeychain } from './api-channel-stub.ts'
import { createApiChannelConnections } from './channel-connections.ts'
import { createApiChannelPosts } from './channel-posts.ts'

let folder: string
let store: ReturnType<typeof openDocumentStore>
let platforms: Awaited<ReturnType<typeof startApiPlatforms>>
/**
 * Made anew for each test. `service` reads this variable when it is called, so a test that puts
 * other connections here has to do so before it builds its service.
 */
let connections: ReturnType<typeof createApiChannelConnections>
let keychain: ReturnType<typeof createMemoryKeychain>

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'radarez-channel-posts-'))
  store = openDocumentStore({ file: join(folder, 'library.db') })
  platforms = await startApiPlatforms()
  keychain = createMemoryKeychain()
  connections = createApiChannelConnections({ store, keychain, fetchImpl: platforms.fetchImpl })
  // One after the other, and after the assignment above, because `connect` works on the shared
  // variables.
  for (const workspaceId of ['main', 'acme']) await connect(workspaceId)
})
afterEach(async () => {
  // One test moves the clock by eight hours and leaves it there.
  vi.useRealTimers()
  store.close()
  await platforms.stop()
  await rm(folder, { recursive: true })
})

/**
 * Bluesky goes through its real sign-in. For the other two the outcome of a sign-in is written
 * straight into the keychain and the store, which spares the browser part of OAuth.
 */
async function connect(workspaceId: string) {
  await connections.connectBluesky({
    workspaceId,
    identifier: '@Anna.bsky.social',
    appPassword: APP_PASSWORD,
  })
  const tokens = { pinterest: 'pin-1', linkedin: 'li-token' }
  // These must be the accounts that the platforms report for the tokens, or a send is blocked with
  // 'wrong-account', as a test further down shows.
  const accounts = { pinterest: '77', linkedin: 'member-1' }
  for (const channel of ['pinterest', 'linkedin'] as const) {
    const credentialId = `${channel}-${workspaceId}`
    // Neither an end nor a refresh token: `access` takes such a token as good and offers no way to
    // renew it. The test about renewal writes a fuller credential over this one.
    await keychain(credentialId).set(JSON.stringify({ access_token: tokens[channel] }))
    // Has to be the kind and the id that the connections themselves use, or `access` finds
    // nothing. The board goes to LinkedIn as well, where `access` leaves it out.
    store.put('api-channel-connection', {
      id: `${workspaceId}:${channel}`,
      workspaceId,
      channel,
      status: 'connected',
      accountId: accounts[channel],
      handle: channel === 'pinterest' ? 'Shop' : '',
      credentialId,
      boardId: '5',
    })
  }
}

/**
 * Each call builds a service with an empty memory of its own. `now` lets a test move the clock,
 * and `disk` lets it pass a store whose `put` fails.
 */
const service = (now?: () => Date, disk: Pick<typeof store, 'get' | 'list' | 'put'> = store) =>
  createApiChannelPosts({
    store: disk,
    now,
    connections,
    dataRoot: folder,
    fetchImpl: platforms.fetchImpl,
    // Waits between tries take no time here.
    sleep: async () => {},
  })

/**
 * One plain colour in the upright format of 1080 by 1920, as the data address in which a page
 * hands over its slides.
 */
async function slide(color: string): Promise<string> {
  const png = await sharp({ create: { width: 1080, height: 1920, channels: 3, background: color } })
    .png()
    .toBuffer()
  return `data:image/png;base64,${png.toString('base64')}`
}
/**
 * Drawn once, when the file loads, and shared by the tests, which don't change them.
 */
const slides = await Promise.all(['#b3372c', '#cfc4b2'].map(slide))
/**
 * For a second post that mustn't look like the first one.
 */
const others = await Promise.all(['#123456', '#654321'].map(slide))

/**
 * A fresh `requestId` per call makes each result a new request with the same content. To ask again
 * for the same request, a test keeps the object and passes it twice.
 */
const aPost = (fields: object = {}) => ({
  workspaceId: 'main',
  channel: 'bluesky',
  images: slides,
  caption: 'Grüße #herbst',
  confirm: 'XAEGTKV_HHSDAHNN_BAIU',
  rightsConfirmed: true,
  requestId: randomUUID(),
  ...fields,
})

/**
 * `final` is a piece of the address of the request that creates the post, the one after which a
 * repeat could double it. `url` is the form of the public link in the receipt.
 */
const channels = [
  {
    channel: 'bluesky',
    final: 'createRecord',
    url: /^https:\/\/bsky\.app\/profile\/did:plc:\w+\/post\/\w{13}$/,
  },
  { channel: 'pinterest', final: '/pins', url: /^https:\/\/www\.pinterest\.com\/pin\/\d+\/$/ },
  {
    channel: 'linkedin',
    final: '/rest/posts',
    url: /^https:\/\/www\.linkedin\.com\/feed\/update\/urn:li:share:\d+\/$/,
  },
]

for (const { channel, final, url } of channels) {
  test(`${channel}: a post goes out once, whoever asks again`, async () => {
    const posts = service()
    const input = aPost({ channel })
    const sent = await posts.start(input)
    expect(sent).toMatchObject({
      status: 'published',
      sent: true,
      receipt: { url: expect.stringMatching(url) },
    })
    // The same request once more gets the stored answer, not an error.
    expect(await posts.start(input)).toEqual(sent)
    // A new request with the same content is refused instead, and told which post is in its way.
    const duplicate = { code: 'duplicate', details: { existingId: sent.id } }
    await expect(posts.start(aPost({ channel }))).rejects.toMatchObject(duplicate)
    // Another brand on the same account.
    await expect(posts.start(aPost({ channel, workspaceId: 'acme' }))).rejects.toMatchObject(duplicate)
    expect(platforms.posts).toHaveLength(1)

    // Once the owner has said that the post is gone, the same content may go out again: the second
    // post on the platform.
    await posts.reportDeleted(sent.id, { workspaceId: 'main', confirm: 'POST_DELETED_ON_PLATFORM' })
    expect((await posts.start(aPost({ channel }))).status).toBe('published')
    expect(platforms.posts).toHaveLength(2)
  })

  // `out` counts the posts that arrive in spite of the trouble. A clear refusal (400, 401, 429)
  // means that nothing is out, so the post is 'blocked'. After a 408, a 502, a redirect or a cut
  // line nobody can tell, so it is 'uncertain'. With 'cut-after' the platform has taken the post
  // and just the answer is lost, hence the 1.
  const troubles: { name: string; trouble: Disturbance; status: string; out: number }[] = [
    {
      name: 'a refusal',
      trouble: { status: 400, body: { code: 1, message: 'no' } },
      status: 'blocked',
      out: 0,
    },
    { name: 'an expired sign-in', trouble: { status: 401 }, status: 'blocked', out: 0 },
    { name: 'a rate limit', trouble: { status: 429 }, status: 'blocked', out: 0 },
    { name: 'a timeout of the platform', trouble: { status: 408 }, status: 'uncertain', out: 0 },
    { name: 'a broken server', trouble: { status: 502, body: '<html>' }, status: 'uncertain', out: 0 },
    {
      name: 'a redirect',
      trouble: { status: 302, headers: { location: '/x' } },
      status: 'uncertain',
      out: 0,
    },
    { name: 'a line cut before the answer', trouble: 'cut-after', status: 'uncertain', out: 1 },
  ]
  // A lost answer settles itself where the post can be looked up.
  const open = troubles.filter(({ trouble }) => channel !== 'bluesky' || trouble !== 'cut-after')
  test.for(open)(`${channel}: after $name the post is $status`, async ({ trouble, status, out }) => {
    platforms.disturb(final, trouble)
    const posts = service()
    const input = aPost({ channel })
    const first = await posts.start(input)
    // `sent` is true for an unclear post, too: it tells that the post may be out, not that it is.
    expect(first).toMatchObject({ status, sent: status !== 'blocked' })
    platforms.calm()
    // The platform works again, but the same request still gets its first outcome and sets off no
    // new send.
    expect((await posts.start(input)).status).toBe(status)
    const again = posts.start(aPost({ channel }))
    if (status === 'blocked') expect((await again).status).toBe('published')
    else await expect(again).rejects.toMatchObject({ code: 'duplicate' })
    // Blocked: none from the first try and one from the second make 1. Unclear: the second try was
    // refused, so it stays at what got through at first, 0 or 1.
    expect(platforms.posts).toHaveLength(status === 'blocked' ? 1 : out)
    if (status === 'blocked') return
    // The person has looked, and it isn't there.
    await posts.reportDeleted(first.id, { workspaceId: 'main', confirm: 'POST_DELETED_ON_PLATFORM' })
    expect((await posts.start(aPost({ channel }))).status).toBe('published')
  })

  test.for([200, 403])(
    `${channel}: a page with status %i in place of an answer ends no sign-in, and the next try gets through`,
    async (code) => {
      // Each channel asks one of these who is signed in before it posts. All three are disturbed,
      // so that the test needn't know which.
      for (const path of ['Session', 'user_account', 'userinfo']) {
        platforms.disturb(path, { status: code, body: '<html>' })
      }
      const posts = service()
      const { status, error } = await posts.start(aPost({ channel }))
      // A web page in place of JSON says nothing about the sign-in, not even with a 403, so the
      // person is told to try again and not to connect anew.
      expect([status, recordOf(error).kind]).toEqual(['blocked', 'retry-safe'])
      expect((await connections.access('main', channel)).account).toBeTruthy()
      platforms.calm()
      expect((await posts.start(aPost({ channel }))).status).toBe('published')
    },
  )

  test(`${channel}: a test run writes down every request and sends no post`, async () => {
    // The sign-ins of `beforeEach` have already made requests, so the count is compared with this
    // one and not with zero.
    const before = platforms.calls.length
    const post = await service().start(aPost({ channel, dryRun: true, confirm: '' }))
    expect(post).toMatchObject({ status: 'dry-run' })
    expect((post.plan as object[]).at(-1)).toMatchObject({
      final: true,
      headers: { Authorization: 'Bearer ***' },
    })
    // The plan is kept and shown, so neither the password nor a token may turn up anywhere in the
    // post.
    expect(JSON.stringify(post)).not.toMatch(/abcd-efgh|li-token|pin-1/)
    expect(platforms.calls).toHaveLength(before)
  })
}

test('a Bluesky post whose answer is lost is found by the name that we gave it', async () => {
  // The record arrives and its answer doesn't. As the service chose the record's key itself, it
  // can ask for that key and learn that the post is out.
  platforms.disturb('createRecord', 'cut-after')
  const { status, receipt } = await service().start(aPost())
  expect(status).toBe('published')
  expect(receipt?.url).toContain(platforms.posts[0]?.body.rkey)
  expect(platforms.posts).toHaveLength(1)
})

test('an unclear Bluesky post that has shown up since its owner looked for it does not go out again', async () => {
  platforms.disturb('createRecord', 'cut-after')
  // The lookup fails as well, so the service can't settle the matter and has to leave the post
  // unclear.
  platforms.disturb('getRecord', 'cut-before')
  const posts = service()
  const { id, status } = await posts.start(aPost())
  expect(status).toBe('uncertain')
  platforms.calm()
  // The second time, the page still shows what it did before.
  for (const _ of ['not found yet', 'found meanwhile']) {
    // `seen` is the status that the page showed when its owner answered. In the second round the
    // post is already known as published, and an answer to the older state mustn't turn it into a
    // deleted one.
    const answer = { workspaceId: 'main', confirm: 'POST_DELETED_ON_PLATFORM', seen: 'uncertain' }
    expect(await posts.reportDeleted(id, answer)).toMatchObject({ status: 'published' })
    await expect(posts.start(aPost())).rejects.toThrow('bereits veröffentlicht')
  }
  expect(platforms.posts).toHaveLength(1)
})

test('a Bluesky post that went out while the service was killed is found after its next start', async () => {
  // The post arrives, but its answer doesn't come, so the first service hangs in the middle of the
  // send, much like one that was killed.
  platforms.disturb('createRecord', 'silent-after')
  const input = aPost()
  // Not awaited, as it may not end before the test does. The empty catch keeps a late failure from
  // counting as an unhandled one.
  service()
    .start(input)
    .catch(() => {})
  await expect.poll(() => platforms.posts).toHaveLength(1)
  // Keeps the lookup of the restarted service from succeeding, so that the unclear state can be
  // seen first.
  platforms.disturb('getRecord', 'cut-before')
  let clock = Date.now()
  const after = service(() => new Date(clock))
  after.recover()
  // Whoever had asked for it asks again.
  expect(await after.start(input)).toMatchObject({ status: 'uncertain' })
  const [unclear] = after.history('main')
  platforms.calm()
  // A minute passes on the service's own clock without anybody waiting for it. The history then
  // has to settle without another call of `start`.
  clock += 60_000
  const found = {
    status: 'published',
    receipt: { url: expect.stringContaining(platforms.posts[0]?.body.rkey) },
  }
  await expect.poll(() => after.history('main')[0]).toMatchObject(found)
  expect(after.history('main')[0]).not.toHaveProperty('error')
  await expect(after.start(aPost())).rejects.toThrow('bereits veröffentlicht')
  // Puts the unclear record back. This time it is the repeated request, not the history, that has
  // to find the post.
  store.put('channel-post', { ...unclear, id: unclear?.id ?? '' })
  expect(await after.start(input)).toMatchObject(found)
})

test('a computer that falls asleep over the pictures of a post sends none when it wakes, hours later', async () => {
  // The first look at the clock gives the present, the second one eight hours later, and once the
  // list is empty the later ones stay at eight. So the first post sees a jump, while the second
  // starts and ends at the same late hour and goes out.
  const hours = [0, 8]
  const posts = service(() => new Date(Date.now() + (hours.shift() ?? 8) * 3_600_000))
  const error = { message: HAS_SLEPT }
  expect(await posts.start(aPost())).toMatchObject({ status: 'blocked', error })
  expect(platforms.posts).toEqual([])
  expect(await posts.start(aPost())).toMatchObject({ status: 'published' })
})

test.for(channels)(
  '$channel: a computer that falls asleep while a post is uploaded sends none when it wakes, hours later',
  async ({ channel }) => {
    const { fetchImpl } = platforms
    // Each answer of the platform is followed by a jump of eight hours. Just `Date` is faked, so
    // timers and network go on as usual.
    platforms.fetchImpl = async (...request) => {
      const answer = await fetchImpl(...request)
      vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 8 * 3_600_000 })
      return answer
    }
    // Built after the exchange above, because `service` takes over the `fetchImpl` that it finds
    // at that moment.
    const asleep = service()
    const error = { message: HAS_SLEPT }
    expect(await asleep.start(aPost({ channel }))).toMatchObject({ status: 'blocked', sent: false, error })
    expect(platforms.posts).toEqual([])
    platforms.fetchImpl = fetchImpl
    // The clock is still ahead, but it jumps no more, so this post goes out: the gap within a send
    // matters, not the hour.
    expect(await service().start(aPost({ channel }))).toMatchObject({ status: 'published' })
  },
)

test('two clicks at once make one post', async () => {
  const posts = service()
  const results = await Promise.allSettled([
    posts.start(aPost()),
    posts.start(aPost({ workspaceId: 'acme' })),
  ])
  // Sorted, because either of the two may win. They come from two brands, but with the same
  // pictures for the same account.
  expect(results.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  expect(platforms.posts).toHaveLength(1)
})

test('whoever asks again while a post is being sent hears how it ends', async () => {
  const posts = service()
  const input = aPost()
  // A promise as a disturbance holds the request up until the test resolves it.
  const { promise, resolve } = Promise.withResolvers<void>()
  platforms.disturb('createRecord', promise)
  const first = posts.start(input)
  // Makes sure that the second call meets a post that is really on its way, and not one that
  // hasn't begun.
  await expect.poll(() => posts.history('main')[0]?.status).toBe('sending')
  const second = posts.start(input)
  resolve()
  expect((await second).status).toBe('published')
  expect(await first).toEqual(await second)
  expect(platforms.posts).toHaveLength(1)
})

test('the same draft, drawn with other bytes, is not sent again until it shows something else', async () => {
  const posts = service()
  const draft = { id: 'walk', workspaceId: 'main', slides: [{ text: 'Eins' }] }
  store.put('draft', draft)
  await posts.start(aPost({ draftId: 'walk' }))
  // Other pictures of the same draft. Compared by their bytes they would pass as a new post, so
  // the content of the draft has to decide.
  const redrawn = () => posts.start(aPost({ draftId: 'walk', images: others }))
  await expect(redrawn()).rejects.toMatchObject({ code: 'duplicate' })
  store.put('draft', { ...draft, slides: [{ text: 'Zwei' }] })
  expect((await redrawn()).status).toBe('published')
})

test('slides that were corrected while the earlier ones were on their way go out, too', async () => {
  const posts = service()
  const draft = { id: 'walk', workspaceId: 'main', slides: [{ text: 'Eins' }] }
  const corrected = { ...draft, slides: [{ text: 'Zwei' }] }
  store.put('draft', corrected)
  // `drawnHash` tells from which state of the draft the pictures were drawn. The store already
  // holds 'Zwei' while these slides show 'Eins', so the first post has to count for 'Eins', or the
  // corrected slides would be refused as its duplicate.
  await posts.start(aPost({ draftId: 'walk', drawnHash: drawnContentHash(draft) }))
  const drawnHash = drawnContentHash(corrected)
  const { status } = await posts.start(aPost({ draftId: 'walk', images: others, drawnHash }))
  expect(status).toBe('published')
})

test('a post that was being sent when the service ended is unclear and never sent again', async () => {
  // Sends a real post and then sets its record back to 'sending', the state that a program leaves
  // behind when it ends in the middle.
  const { id } = await service().start(aPost())
  // Most platforms can't be asked for it.
  store.put('channel-post', { ...store.get('channel-post', id), id, status: 'sending', ownPostId: undefined })
  const posts = service()
  posts.recover()
  // `recover` can't know whether the request got through, so it doesn't choose between published
  // and failed.
  expect(posts.history('main')).toMatchObject([{ status: 'uncertain', error: { code: 'interrupted' } }])
  await expect(posts.start(aPost())).rejects.toMatchObject({ code: 'duplicate' })

  // Its owner has looked, and changes their mind about what they saw.
  const brand = { workspaceId: 'main' }
  // Takes the id from the history and not from the first send, as a page would.
  const isThere = () => posts.reportFound(posts.history('main')[0]!.id, brand)
  const isGone = () => posts.reportDeleted(id, { ...brand, confirm: 'POST_DELETED_ON_PLATFORM' })
  await isGone()
  isThere()
  // Reporting the same thing twice changes nothing. After that the last word counts: found blocks
  // a new post, gone lets it out.
  expect(isThere()).toMatchObject({ status: 'published', foundReport: { source: 'user' } })
  await isGone()
  isThere()
  await expect(posts.start(aPost())).rejects.toMatchObject({ code: 'duplicate' })
  await isGone()
  expect(await posts.start(aPost())).toMatchObject({ status: 'published' })
})

test('whoever opens the program only days after it ended over a post is told that nobody knows whether it is out', async () => {
  const { id } = await service().start(aPost({ channel: 'linkedin' }))
  const daysLater = Date.now() + 3 * 86_400_000
  // The record still bears the times of the send, while the service recovers three days later.
  store.put('channel-post', { ...store.get('channel-post', id), id, status: 'sending' })
  service(() => new Date(daysLater)).recover()
  // The feed also reads other kinds of jobs. There are none here, so these readers do as little as
  // they can.
  const readers = {
    ideas: (job: JsonRecord) => job,
    isWritingCopy: () => false,
    creation: (job: JsonRecord) => job,
    lacksTimes: () => false,
    heldUp: () => null,
  }
  const list = (kind: string) => store.list(kind)
  // The time is that of the discovery, not of the send. With the old one, the news would be three
  // days old when it first appears.
  expect(activityFeed({ workspaceId: 'main', list, readers, now: daysLater })).toMatchObject([
    { objectId: id, status: 'failed', updatedAt: new Date(daysLater).toISOString() },
  ])
})

// Runs just where a disk can be mounted. The folder for the pictures has to exist first, because
// the read-only disk goes on top of it.
test.runIf(canMount)('a disk that refuses the pictures reads as a refusal: nothing was sent', async () => {
  const disk = join(folder, 'channel-posts')
  await mkdir(disk)
  const input = aPost()
  await whileReadOnly(disk, () =>
    expect(service().start(input)).rejects.toMatchObject({
      code: 'invalid',
      status: undefined,
      message: expect.stringContaining('Es wurde nichts gespeichert.'),
    }),
  )
  expect(platforms.posts).toHaveLength(0)
  // The same input with the same `requestId`: the failed try left no record that would answer in
  // its place.
  expect(await service().start(input)).toMatchObject({ status: 'published' })
})

test('a post that went out while the disk ran full is known to be out, and stored once there is room', async () => {
  let isFull = true
  const put: typeof store.put = (kind, post) => {
    // Lets the record from before the send through and refuses the one with the outcome, so the
    // disk fills up exactly while the post is out.
    if (isFull && 'finishedAt' in post) throw Object.assign(new Error('full'), { code: 'ENOSPC' })
    return store.put(kind, post)
  }
  const posts = service(undefined, { ...store, put })
  const input = aPost()
  const published = await posts.start(input)
  expect(published).toMatchObject({ status: 'published', receipt: { postId: expect.any(String) } })
  // The store can't know the outcome yet, so this answer and the next one come from the service's
  // memory.
  expect(posts.history('main')).toEqual([published])
  expect(await posts.start(input)).toEqual(published)
  isFull = false
  // Polled, since the service stores the outcome by itself some time after there is room.
  await expect.poll(() => store.get('channel-post', published.id)).toEqual(published)
  expect(platforms.posts).toHaveLength(1)
})

test('a post whose sign-in was revoked is over on a full disk, too, and its channel says so once there is room', async () => {
  let isFull = true
  const put: typeof store.put = (kind, record) => {
    // Marks the record that is written before a send. Everything else fails on this disk, the
    // state of the connection included.
    const isIntent = 'sendStartedAt' in record && !('finishedAt' in record)
    if (isFull && !isIntent) throw Object.assign(new Error('full'), { code: 'ENOSPC' })
    return store.put(kind, record)
  }
  const disk = { ...store, put }
  // Rebuilt on the full disk, so that `noteSignIn` is held up, too. It must happen before
  // `service` below picks the connections up.
  connections = createApiChannelConnections({ store: disk, keychain, fetchImpl: platforms.fetchImpl })
  platforms.revoke('pinterest')
  const posts = service(undefined, disk)
  const input = aPost({ channel: 'pinterest' })
  expect(await posts.start(input)).toMatchObject({ status: 'blocked', error: { kind: 'reconnect' } })
  expect(posts.history('main')).toMatchObject([{ status: 'blocked' }])
  isFull = false
  // No further call is needed: what `noteSignIn` couldn't store is stored later.
  await expect.poll(() => store.get('api-channel-connection', 'main:pinterest')?.status).toBe('reauth')
})

test('a sign-in that ends in the middle of a send says nothing of the one that took its place', async () => {
  const { promise, resolve } = Promise.withResolvers<void>()
  // Stops the send at the question whose account it is, which leaves time to exchange the
  // connection.
  platforms.disturb('/user_account', promise)
  const sending = service().start(aPost({ channel: 'pinterest' }))
  await expect.poll(() => platforms.calls.at(-1)).toContain('/user_account')
  platforms.revoke('pinterest')
  const earlier = store.get('api-channel-connection', 'main:pinterest')
  // Another `credentialId` is what a new sign-in amounts to. The refusal belongs to the old one,
  // so `noteSignIn` finds a different id and leaves the new connection 'connected'.
  const anew = { ...earlier, id: 'main:pinterest', credentialId: 'pinterest-new' }
  store.put('api-channel-connection', anew)
  resolve()
  expect(await sending).toMatchObject({ status: 'blocked', error: { kind: 'reconnect' } })
  expect(store.get('api-channel-connection', 'main:pinterest')).toMatchObject({ status: 'connected' })
})

test('another account behind the same sign-in gets nothing', async () => {
  // The tokens still work, but the platforms now name other accounts than those that were stored
  // when the brand connected.
  platforms.state.did = 'did:plc:zzzzzzzzzzzzzzzzzzzzzzzz'
  platforms.state.pinterestId = '78'
  platforms.state.member = 'member-2'
  for (const { channel } of channels) {
    const post = await service().start(aPost({ channel }))
    expect(post).toMatchObject({ status: 'blocked', sent: false, error: { code: 'wrong-account' } })
  }
  expect(platforms.posts).toEqual([])
})

test('a platform that has had enough in the middle of a post gets it later', async () => {
  for (const { channel } of channels) {
    const posts = service()
    const { left } = platforms.state
    // How many requests each platform still takes. They run out after the send has begun and
    // before the post is made, so a refusal at this stage leaves nothing behind and the same
    // content may go out later.
    Object.assign(left, { bluesky: 2, pinterest: 1, linkedin: 2 })
    const refused = await posts.start(aPost({ channel }))
    expect(refused).toMatchObject({ status: 'blocked', sent: false, error: { code: 'rate-limit' } })
    Object.assign(left, { bluesky: 99, pinterest: 99, linkedin: 99 })
    expect(await posts.start(aPost({ channel }))).toMatchObject({ status: 'published' })
  }
  expect(platforms.posts).toHaveLength(3)
})

test('Bluesky, which takes ten sign-ins a day, takes any number of posts', async () => {
  const posts = service()
  const { id } = await posts.start(aPost())
  // Clears the way for the same content, so that just the sign-in could hold up the second post.
  await posts.reportDeleted(id, { workspaceId: 'main', confirm: 'POST_DELETED_ON_PLATFORM' })
  // New sessions are refused from here on, so the second post has to do with the session of the
  // first.
  platforms.disturb('createSession', { status: 429, body: { error: 'RateLimitExceeded' } })
  expect(await posts.start(aPost())).toMatchObject({ status: 'published' })
})

test('access to Pinterest that ends before its time is renewed, and the post goes out', async () => {
  const app = { clientId: 'app-1234', clientSecret: 'secret-1' }
  // By its own date the token is good for another hour, far beyond the margin of 60 seconds.
  // `access` therefore hands it out, and just the refusal by the platform sets off `renewToken`.
  const tokens = { access_token: 'pin-1', refresh_token: 'renew-1', expires_at: Date.now() + 3_600_000 }
  await keychain('pinterest-main').set(JSON.stringify({ ...app, ...tokens }))
  platforms.endAccess()
  // Neither a lost line nor a 503 refuses the refresh token. The post can be tried again, and the
  // connection mustn't ask for a new sign-in.
  for (const trouble of ['cut-before', { status: 503 }] as const) {
    platforms.disturb('/oauth/token', trouble)
    const stopped = await service().start(aPost({ channel: 'pinterest' }))
    expect(stopped).toMatchObject({ status: 'blocked', error: { kind: 'retry-safe' } })
  }
  expect(store.get('api-channel-connection', 'main:pinterest')).toMatchObject({ status: 'connected' })
  platforms.calm()
  expect(await service().start(aPost({ channel: 'pinterest' }))).toMatchObject({ status: 'published' })
  platforms.revoke('pinterest')
  // The first pictures are published by now and would be refused as a duplicate before the sign-in
  // is tried.
  const refused = await service().start(aPost({ channel: 'pinterest', images: others }))
  expect(refused).toMatchObject({ status: 'blocked', error: { kind: 'reconnect' } })
  expect(store.get('api-channel-connection', 'main:pinterest')).toMatchObject({ status: 'reauth' })
})

test('an account that was connected after the person chose theirs gets nothing', async () => {
  // The account that the page showed was 76, the connected one is 77. This rejects at once and
  // doesn't become a blocked post.
  const chosen = service().start(aPost({ channel: 'pinterest', accountId: '76' }))
  await expect(chosen).rejects.toThrow('Inzwischen ist ein anderes Konto verbunden.')
  expect(platforms.posts).toEqual([])
  expect(await service().start(aPost({ channel: 'pinterest', accountId: '77' }))).toMatchObject({
    sent: true,
  })
})

test('a Bluesky account that has another handle since gets its post, and needs no new sign-in', async () => {
  // The account's permanent id, its DID, stays the same. That is what has to be compared, as
  // people may rename themselves.
  platforms.state.handle = 'anna.example.org'
  expect(await service().start(aPost({ channel: 'bluesky' }))).toMatchObject({ status: 'published' })
  expect(store.get('api-channel-connection', 'main:bluesky')).toMatchObject({ status: 'connected' })
})

test('a Pinterest account that has another name since gets its post, and the post counts', async () => {
  const connection = store.get('api-channel-connection', 'main:pinterest')
  store.put('api-channel-connection', { ...connection, id: 'main:pinterest', handle: 'earlier-name' })
  expect(await service().start(aPost({ channel: 'pinterest' }))).toMatchObject({ status: 'published' })
})

test('a pin on a board that somebody else shares counts, and ends no sign-in', async () => {
  // The pin names a friend as the owner of the board. Read as the owner of the pin, that would
  // look like a wrong account after the post is already out.
  const body = { id: '901', board_owner: { username: 'friend' }, is_owner: true }
  platforms.disturb('/pins', { status: 201, body })
  expect(await service().start(aPost({ channel: 'pinterest' }))).toMatchObject({ status: 'published' })
  expect(store.get('api-channel-connection', 'main:pinterest')).toMatchObject({ status: 'connected' })
})

test('every channel shows a text to its end', async () => {
  // The first text is full of characters that a platform could read as markup, a link with
  // brackets and a lone '#'. In the second, 60 family emojis are 60 signs to a reader but 660
  // units of a JavaScript string, 11 apiece, so a limit counted in the wrong unit would cut or
  // refuse it.
  const texts = [
    '3 * 4 = [12], #1 of (all) <b>_tricks_</b> ~ {a|b} \\ @home # #herbst\n\nhttps://example.com/a_(b)?c=d#e. Ende',
    `${'👩‍👩‍👧‍👦'.repeat(60)} #größer #日本語 #don't #a_b`,
  ]
  for (const [index, caption] of texts.entries()) {
    for (const { channel } of channels) {
      const images = [slides, others][index]
      expect(await service().start(aPost({ channel, caption, images }))).toMatchObject({
        status: 'published',
      })
    }
  }
  // Each platform keeps the text under a name of its own: `record.text` for Bluesky, `description`
  // for Pinterest, and `shown` for LinkedIn.
  const shown = platforms.posts.map(({ body }) => body.record?.text ?? body.description ?? body.shown)
  // Posts arrive text by text and, within a text, channel by channel, so each text stands here
  // three times in a row.
  expect(shown).toEqual(texts.flatMap((text) => [text, text, text]))
})

test('LinkedIn gets the slides as one PDF, kept with the post and its title', async () => {
  const texts = { title: 'Sale', caption: 'Sale (50%) #deal #' }
  const { id, title, files } = await service().start(aPost({ channel: 'linkedin', ...texts }))
  const [{ body } = { body: null }] = platforms.posts
  // Brackets and the lone '#' get a backslash, as LinkedIn would otherwise read them as markup.
  // '#deal' has none, or it would stop being a hashtag.
  expect(body).toMatchObject({
    commentary: 'Sale \\(50%\\) #deal \\#',
    content: { media: { title: 'Sale' } },
  })
  expect(title).toBe('Sale')
  const kept = join(folder, 'channel-posts', id)
  expect(await readdir(kept)).toEqual(['slide-1.jpg', 'slide-2.jpg', 'slides.pdf'])
  // The very bytes that were uploaded are kept, not a second drawing of the PDF.
  expect(await readFile(join(kept, 'slides.pdf'))).toEqual(platforms.upload(body.content.media.id))
  expect(files).toHaveLength(3)
})

test('only a post that the platform does not know counts as deleted', async () => {
  const posts = service()
  const { id } = await posts.start(aPost())
  // Two ways of saying that a record doesn't exist, and a cut line, which says nothing. Taking the
  // last one for 'missing' would free the content for a second post.
  const answers = [
    { trouble: { status: 400, body: { error: 'RecordNotFound' } }, state: 'missing' },
    { trouble: { status: 404 }, state: 'missing' },
    { trouble: 'cut-before' as const, state: 'unknown' },
  ]
  for (const { trouble, state } of answers) {
    platforms.disturb('getRecord', trouble)
    expect(await posts.check(id, 'main')).toEqual({ id, state })
  }
})

test('a deactivated Bluesky account gets no upload, and its posts are not gone', async () => {
  const posts = service()
  const { id } = await posts.start(aPost())
  platforms.state.isBlueskyActive = false
  // A deactivated account hides its posts without deleting them, so a failed lookup proves
  // nothing.
  expect(await posts.check(id, 'main')).toEqual({ id, state: 'unknown' })
  // Emptied so that the count below covers the refused post alone: one request, and no upload
  // after it.
  platforms.calls.length = 0
  const refused = await posts.start(aPost({ images: others }))
  expect(refused).toMatchObject({ status: 'blocked', error: { code: 'account-blocked', kind: 'reconnect' } })
  expect(platforms.calls).toHaveLength(1)
  await expect(connect('kiln')).rejects.toThrow('gesperrt oder deaktiviert')
})

test.each([403, 404])(
  'a LinkedIn that shows nobody what they uploaded (%i) still gets the post',
  async (status) => {
    // The encoded id of the uploaded document, so this disturbs the question about its state and
    // not the upload itself. No answer to that question is no reason to hold the post back.
    platforms.disturb('urn%3Ali%3Adocument%3A1', { status })
    expect(await service().start(aPost({ channel: 'linkedin' }))).toMatchObject({ status: 'published' })
  },
)

test('a LinkedIn that has ended our version asks for an update, not for other slides', async () => {
  platforms.disturb('/rest/documents', { status: 426, body: { code: 'NONEXISTENT_VERSION' } })
  const { status, error } = await service().start(aPost({ channel: 'linkedin' }))
  expect([status, error]).toMatchObject(['blocked', { code: 'version' }])
})

test.each([
  ['duplicate', { message: 'BadRequestResponseException: Content is a duplicate of urn:li:share:701' }],
  ['text-too-long', { code: 'FIELD_LENGTH_TOO_LONG', message: 'ShareCommentary exceeded 3000' }],
])('what LinkedIn says of a post that it refuses is told: %s', async (code, body) => {
  // Both refusals come with a 422, so the cause has to be read from the body: once from the
  // message, once from the code.
  platforms.disturb('/rest/posts', { status: 422, body: { status: 422, ...body } })
  const { status, error } = await service().start(aPost({ channel: 'linkedin' }))
  expect([status, error]).toMatchObject(['blocked', { code }])
})

test.each([
  ['trial-access', { code: 29, message: 'Apps with Trial access may not create Pins in production.' }],
  // Of a board, a picture or an account that Pinterest has blocked for a while.
  ['pin-refused', { code: 7, message: 'You are not permitted to access that resource.' }],
])('a Pinterest that takes no pin says why, and its sign-in stays good: %s', async (code, body) => {
  // A 403 can also mean a sign-in that is no longer good. Here the body tells otherwise, so the
  // connection must stay as it is.
  platforms.disturb('/pins', { status: 403, body })
  const { status, error } = await service().start(aPost({ channel: 'pinterest' }))
  expect([status, error]).toMatchObject(['blocked', { code }])
  expect(store.get('api-channel-connection', 'main:pinterest')).toMatchObject({ status: 'connected' })
})

test('each platform tells the numbers of what was posted there', async () => {
  const posts = service()
  for (const channel of ['bluesky', 'pinterest']) await posts.start(aPost({ channel }))
  // Drops the ids of the posts, which differ from run to run, and keeps the numbers.
  const countsOf = async (channel: string) =>
    Object.values(recordOf((await posts.metrics('main', channel)).posts))
  expect(await countsOf('bluesky')).toEqual([{ likes: 7, reposts: 2, replies: 1, quotes: 0 }])
  expect(await countsOf('pinterest')).toEqual([
    { impressions: 90, saves: 4, pinClicks: 3, outboundClicks: 1 },
  ])
})

test('whoever posts every day sees the numbers of all posts', async () => {
  const posts = service()
  for (const channel of ['bluesky', 'pinterest']) {
    // The one real post serves as a pattern for the others, with its id left out because each copy
    // gets its own.
    const { id: _, ...post } = await posts.start(aPost({ channel }))
    // From 1 to 29, which makes 30 with the real post. That is more than the 25 that Bluesky's
    // `getPosts` takes at once, so the numbers have to be fetched in several requests.
    for (let count = 1; count < 30; count += 1) {
      // Builds a distinct key of 13 letters, the length of a Bluesky record key: 5 is 101 in
      // binary, padded to 0000000000101, and becomes 'aaaaaaaaaabab'.
      const rkey = count.toString(2).padStart(13, '0').replaceAll('0', 'a').replaceAll('1', 'b')
      // The platform has to know the copy as well, or it would have no numbers for it.
      platforms.posts.push({ channel, body: { rkey } })
      const postId = channel === 'bluesky' ? `at://${post.accountId}/app.bsky.feed.post/${rkey}` : `${count}`
      store.put('channel-post', { ...post, id: randomUUID(), receipt: { ...post.receipt, postId } })
    }
    const { posts: counts } = await posts.metrics('main', channel)
    expect(Object.keys(recordOf(counts)), channel).toHaveLength(30)
  }
})

test('numbers that a platform keeps to itself are said to be missing, in words for people', async () => {
  const posts = service()
  await posts.start(aPost())
  // No answer, too many requests and a web page in place of JSON: three causes, and the person
  // reads the same opening sentence in place of a technical error.
  for (const disturbance of ['cut-before', { status: 429 }, { status: 200, body: '<html>' }] as const) {
    platforms.disturb('getPosts', disturbance)
    platforms.disturb('getProfile', 'cut-before')
    await expect(posts.metrics('main', 'bluesky')).rejects.toThrow(/^Ergebnisse konnten nicht geladen/)
  }
})
