/*
 * Runs the reading and reporting of post numbers end to end, over HTTP and through the results
 * service, against imitated platforms. A fresh room per test holds the shared state: a clock that
 * tests move by hand, the posts and moods of the platforms, the record store and the secrets. A
 * test usually connects a platform, pushes posts, reads them by sync, refresh, background snapshot
 * or rows of TikTok's statistics page, and then checks the state that the results route gives.
 * Order matters: numbers are stored with the clock's time at the moment of reading, so the clock
 * has to be moved between two readings that should count as different days.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { ResultPost } from '../../src/models/results/result-types.ts'
import {
  type MeasuredPost,
  type MetricsPlatform,
  YOUTUBE_CHANNEL,
} from '../../tests/support/platforms/metrics.ts'
import { openResultsRoom } from '../../tests/support/results-room.ts'
import { KeychainError } from '../core/secure-credentials.ts'
import { createPublicationLibrary } from '../publishing/publication-library.ts'
import { withoutVideo } from '../publishing/video-services.ts'
import type { DailyHistory, RefreshRecord } from './result-records.ts'

/**
 * The helpers below look this up when they are called, so they work inside a test but not while
 * the file is being loaded, when no room is open yet.
 */
let room: Awaited<ReturnType<typeof openResultsRoom>>
beforeEach(async () => {
  room = await openResultsRoom()
})
afterEach(() => room.close())

const DAY_MS = 86_400_000
/**
 * These are the default ids. Two posts of one platform in the same test need an id of their own
 * through the fields, or they would count as the same post.
 */
const ids: Record<MetricsPlatform, string> = {
  tiktok: '7300000000000000001',
  instagram: 'Cabc_1',
  youtube: 'dQw4w9WgXcQ',
}

/**
 * The fields are spread last, so they win over the defaults, and an explicit undefined takes a
 * number away instead of keeping it. The publishing time is worked out once, five days before the
 * clock of that moment, and doesn't follow when the clock moves. Tests keep the returned object
 * and change it after pushing it, which is how a platform comes to report new numbers.
 */
const aPost = (platform: MetricsPlatform, fields: Partial<MeasuredPost> = {}): MeasuredPost => ({
  id: ids[platform],
  platform,
  title: 'Quiet mornings',
  publishedAt: new Date(room.clock.now - 5 * DAY_MS).toISOString(),
  views: 1000,
  likes: 70,
  comments: 5,
  ...(platform === 'instagram' ? { shares: 8, saves: 7 } : {}),
  ...fields,
})

/**
 * Without channels the body is empty, and the server decides what to read. The answer carries the
 * results per channel as well as the whole new state, so many tests need no second request.
 */
const sync = async (...channels: MetricsPlatform[]) =>
  (await room.ask('/api/results/sync', channels.length > 0 ? { channels } : {})).body
const postsNow = async () => (await room.ask('/api/results')).body.posts

test('each platform gives what it has, and nothing is made up for the rest', async () => {
  for (const platform of ['tiktok', 'instagram', 'youtube'] as const) room.connect(platform)
  // Four posts go in and three come out: the private video must not be listed. The YouTube post
  // has its likes taken away, to tell a missing number from a zero.
  room.platforms.posts.push(
    aPost('tiktok', { shares: 9 }),
    aPost('instagram'),
    aPost('youtube', { likes: undefined, seconds: 181 }),
    aPost('youtube', { id: 'notYetOut_1', views: 0, isPrivate: true }),
  )
  const { status, state } = await sync()
  expect(status).toBe('ok')
  expect(state.posts).toHaveLength(3)
  // Object.values follows the order in which the metrics are built: views, likes, comments,
  // shares, saves. Another order in the server's answer would break this check and the similar
  // ones below, even with right numbers.
  const numbers = Object.fromEntries(
    state.posts.map((post: { channel: string; metrics: object }) => [
      post.channel,
      Object.values(post.metrics),
    ]),
  )
  expect(numbers).toEqual({
    tiktok: [1000, 70, 5, 9, null],
    instagram: [1000, 70, 5, 8, 7],
    youtube: [1000, null, 5, null, null],
  })
  const byChannel = (channel: string) =>
    state.posts.find((post: { channel: string }) => post.channel === channel)
  // At 181 seconds the video lies one second beyond three minutes, so it isn't a Short. The
  // thumbnail is an address of this server with the post's id encoded in it, not the platform's
  // own.
  expect(byChannel('youtube')).toMatchObject({
    isShort: false,
    url: `https://www.youtube.com/watch?v=${ids.youtube}`,
    thumbnail: expect.stringMatching(/^\/api\/results\/thumbnail\?id=main%3Ayoutube/),
  })
  expect(byChannel('instagram')).toMatchObject({ title: 'Quiet mornings', mediaType: 'CAROUSEL_ALBUM' })
})

test('a restated number replaces the old one and the days keep theirs', async () => {
  room.connect('tiktok')
  const post = aPost('tiktok')
  room.platforms.posts.push(post, aPost('tiktok', { id: '7300000000000000002' }))
  await sync('tiktok')
  room.clock.now += DAY_MS
  // The new number is lower on purpose: the latest reading counts, not the highest. With one
  // reading on each of two days the series becomes 1000, 900.
  post.views = 900
  await sync('tiktok')
  const known = (await postsNow()).find(({ platformId }: { platformId: string }) => platformId === post.id)
  expect(known.metrics.views).toBe(900)
  expect(known.series.map(({ views }: { views: number }) => views)).toEqual([1000, 900])
})

test.each(['earlier', 'for the first time'])(
  'what Instagram’s list, read %s, leaves out of an older post keeps the numbers that were measured since',
  async (when) => {
    room.connect('instagram')
    const post = aPost('instagram')
    room.platforms.posts.push(post)
    // The publication makes the post one of the app's own, and so one that a refresh measures by
    // itself, whether or not the list has been read before.
    publish()
    if (when === 'earlier') await sync('instagram')
    room.clock.now += DAY_MS
    Object.assign(post, { views: 4000, likes: 100 })
    const newer = (index: number) => aPost('instagram', { id: `Cnew_${index}` })
    // Thirty newer posts crowd the old one, so that the list no longer tells all about it.
    room.platforms.posts.push(...Array.from({ length: 30 }, (_, index) => newer(index)))
    await room.ask('/api/results/refresh', { trigger: 'manual' })
    // The list is read a minute after the refresh. Going by the later reading alone would
    // therefore put the list's poorer answer over the 4000 views just measured.
    room.clock.now += 60_000
    await sync('instagram')
    const known = (await postsNow()).find(({ platformId }: ResultPost) => platformId === post.id)
    expect(known.metrics).toMatchObject({ views: 4000, likes: 100 })
    // The key is made of workspace, platform, account id and post id. The points run from old to
    // new, so the last one is the present day, which must hold the 4000 as well.
    const days = room.store.get<DailyHistory>('metric-daily', `main:instagram:178414:${post.id}`)
    expect(days?.points.at(-1)).toMatchObject({ views: 4000 })
  },
)

test('a post that is about to leave the present period has its number for the comparison ready', async () => {
  room.connect('tiktok')
  room.platforms.posts.push(aPost('tiktok', { publishedAt: new Date(room.clock.now).toISOString() }))
  await sync('tiktok')
  // The post is now one minute short of seven days old. Its baseline for the 7-day period must
  // already be there, or the comparison would have nothing to subtract once that minute is over.
  room.clock.now += 7 * DAY_MS - 60_000
  expect((await postsNow())[0].periodBaseline).toMatchObject({ 7: { views: 1000 } })
})

test('TikTok by itself answers what it brought, and throws what went wrong', async () => {
  const { syncTikTok } = room.results
  // A missing connection is an ordinary answer with nothing saved, while a refused sign-in further
  // down rejects with a code. Callers have to handle both ways.
  expect(await syncTikTok({ workspaceId: 'main' })).toMatchObject({ status: 'not-connected', saved: 0 })
  room.connect('tiktok')
  room.platforms.posts.push(aPost('tiktok'))
  expect(await syncTikTok({ workspaceId: 'main' })).toMatchObject({ status: 'ok', saved: 1, complete: true })
  room.platforms.moods.tiktok = 'signed-out'
  await expect(syncTikTok({ workspaceId: 'main' })).rejects.toMatchObject({ code: 'reauth' })
})

test('an open page hears of a change, and until then that there is none', async () => {
  room.connect('tiktok')
  room.platforms.posts.push(aPost('tiktok'))
  await sync('tiktok')
  // This goes around room.ask because the test needs the etag header of the answer, and a 304 has
  // no body to parse.
  const ask = (etag = '') => fetch(`${room.url}/api/results?brief=1`, { headers: { 'If-None-Match': etag } })
  const views = async (answer: Response) =>
    ((await answer.json()) as { posts: { metrics: { views: number } }[] }).posts.map(
      ({ metrics }) => metrics.views,
    )
  const first = await ask()
  expect(await views(first)).toEqual([1000])
  const etag = first.headers.get('etag') ?? ''
  expect((await ask(etag)).status).toBe(304)
  room.platforms.posts[0]!.views = 1100
  await sync('tiktok')
  // The tag is still the one from the first answer. It no longer fits after the views went from
  // 1000 to 1100, so the full body comes back instead of a 304.
  expect(await views(await ask(etag))).toEqual([1100])
})

test('whoever signs in anew is not asked to once more, and has the numbers fetched soon', async () => {
  room.connect('instagram')
  room.platforms.posts.push(aPost('instagram'))
  room.platforms.moods.instagram = 'signed-out'
  const stateNow = async () => (await room.ask('/api/results')).body.platforms.instagram.status
  await sync('instagram')
  expect(await stateNow()).toBe('reauth')
  // The settings say the same, and offer it.
  expect((await room.ask('/api/channels')).body.instagram.metrics.status).toBe('reauth')

  room.platforms.moods.instagram = undefined
  // The secret stays the same and gets a second name. What changes is the connection's record,
  // with a new credentialId and status, and that must be enough to let go of the earlier refusal.
  room.secrets.set('anew', room.secrets.get('main-instagram')!)
  const connection = { id: 'main:instagram', ...room.store.get('metric-connection', 'main:instagram') }
  room.store.put(
    'metric-connection',
    Object.assign(connection, { credentialId: 'anew', status: 'connected' }),
  )
  expect(await stateNow()).toBe('never-synced')
  // The clock hasn't been moved since the failed reading, so that failure must not make the new
  // sign-in wait for its turn.
  await room.results.backgroundSnapshot(['main'])
  expect(await stateNow()).toBe('ok')
})

test('a keychain that is not ready asks nobody to sign in again, and the next look brings the numbers', async () => {
  room.connect('instagram')
  room.platforms.posts.push(aPost('instagram'))
  // The real getter is kept so that it can be put back between the two failures. The good reading
  // in the middle shows that the first error left no lasting mark on the connection.
  const { get } = room.secrets
  room.secrets.get = () => {
    throw new KeychainError()
  }
  expect((await sync('instagram')).results).toMatchObject([{ status: 'error' }])
  room.secrets.get = get
  expect((await sync('instagram')).results).toMatchObject([{ status: 'ok', saved: 1 }])
  // The same error class now carries a code, and the outcome changes from 'error' to 'reauth': the
  // code decides whether a person has to act, not the class.
  room.secrets.get = () => {
    throw new KeychainError(-25308)
  }
  expect((await sync('instagram')).results).toMatchObject([{ status: 'reauth' }])
})

// All three cases end with the same numbers and differ in what is told. The first two report
// partial insights, the third reports no code, though in each of them the status stays 'ok'.
for (const { name, change, told } of [
  {
    name: 'run out in the middle',
    change: { isEarly: true },
    told: { code: 'insights-partial', partial: true },
  },
  {
    name: 'are kept back because hardly anybody has seen the post',
    change: { isUnseen: true },
    told: { code: 'insights-partial', partial: true },
  },
  { name: 'are left out for now', change: { isDelayed: true }, told: { code: null } },
]) {
  test(`Instagram numbers that ${name} keep what was known before`, async () => {
    room.connect('instagram')
    room.platforms.posts.push(aPost('instagram', { reach: 800 }))
    await sync('instagram')
    // The change comes after a first complete reading, since otherwise there would be no earlier
    // numbers to keep.
    Object.assign(room.platforms.posts[0]!, { views: 2000, likes: 90, ...change })
    const { results, state } = await sync('instagram')
    expect(results[0]).toMatchObject({ status: 'ok', ...told })
    // Views stay at 1000 although the post now has 2000, because that number wasn't delivered.
    // Likes do arrive and go from 70 to 90. Old and new numbers are thus merged one by one, not as
    // a whole set.
    expect(Object.values(state.posts[0].metrics)).toEqual([1000, 90, 5, 8, 7])
  })
}

test('a number that Instagram lacks of one kind of post costs it none of the others', async () => {
  room.connect('instagram')
  room.platforms.posts.push(aPost('instagram', { shares: undefined }))
  publish()
  // Both ways of reading are tried, first the refresh of the app's own posts and then the list. In
  // neither may the missing shares turn the reading into a partial one; they become null and the
  // other four numbers stand.
  const { results } = (await room.ask('/api/results/refresh', { trigger: 'open' })).body
  expect(results.instagram).toEqual({ status: 'ok', saved: 1 })
  expect((await sync('instagram')).results[0]).toMatchObject({ status: 'ok', code: null })
  expect(Object.values((await postsNow())[0].metrics)).toEqual([1000, 70, 5, null, 7])
})

test('one sign-in is renewed once, however many ask, and a refused renewal asks for a new one', async () => {
  // The sign-in is still good for half a minute, yet one renewal is expected: it is renewed ahead
  // of its end, so that it can't run out during a reading.
  room.connect('tiktok', { expiresInMs: 30_000 })
  room.platforms.posts.push(aPost('tiktok'))
  const renewals = () => room.platforms.calls.filter((call) => call.endsWith('/refresh')).length
  // Both syncs start together and need the same renewal. The second has to wait for the first
  // one's result, because a renewal of its own would raise the count to 2. TikTok's result comes
  // first, in the order in which the channels were asked for.
  const answers = await Promise.all([sync('tiktok'), sync('tiktok', 'instagram')])
  expect(answers.map(({ results }) => results[0].status)).toEqual(['ok', 'ok'])
  expect(renewals()).toBe(1)

  // This sign-in has already run out, so nothing can be read without a renewal.
  room.connect('tiktok', { expiresInMs: -1 })
  // The page of a network that blocks it refuses nothing.
  room.platforms.moods.relay = 'garbled'
  expect((await sync('tiktok')).results[0]).toMatchObject({ status: 'error', code: 'http' })
  room.platforms.moods.relay = undefined
  // Now the relay answers properly and the renewal is turned down. This alone leads to 'reauth',
  // which is also written to the connection, so that it outlasts this one answer.
  expect((await sync('tiktok')).results[0]).toMatchObject({ status: 'reauth' })
  expect(room.store.get('metric-connection', 'main:tiktok')?.status).toBe('reauth')
})

test('a person signs in on the platform; a stranger’s callback touches nothing', async () => {
  // Starts a sign-in and takes apart the address to which a browser would be sent. The id is for
  // asking about this attempt, the state for proving that a callback belongs to it.
  const begin = async (platform: MetricsPlatform) => {
    const { body } = await room.ask('/api/channels/metrics/connect', { platform })
    const query = new URL(body.authorizationUrl).searchParams
    return { id: body.id, query, state: query.get('state') ?? '' }
  }
  const status = async (id: string) => (await room.ask(`/api/channels/metrics/status?id=${id}`)).body

  const tiktok = await begin('tiktok')
  // The challenge is expected as 64 hex digits, which is a SHA-256 digest in hex, and not in the
  // base64url form that PKCE commonly uses.
  expect(tiktok.query.get('code_challenge')).toMatch(/^[0-9a-f]{64}$/)
  // The browser may be signed in to another brand's account: people choose one.
  expect(tiktok.query.get('disable_auto_auth')).toBe('1')
  const back = tiktok.query.get('redirect_uri')
  // A wrong state is refused without ending the attempt: it goes on waiting for the real callback,
  // and no secret has been stored.
  expect((await fetch(`${back}?state=wrong&code=1`)).status).toBe(400)
  expect(await status(tiktok.id)).toMatchObject({ status: 'awaiting-callback' })
  expect(room.secrets.size).toBe(0)

  const second = await begin('tiktok')
  await fetch(
    `${second.query.get('redirect_uri')}?${new URLSearchParams({ state: second.state, code: 'c' })}`,
  )
  // The status is polled, so the test doesn't depend on the sign-in being complete by the time the
  // callback has answered.
  await expect.poll(() => status(second.id)).toMatchObject({ status: 'connected' })

  // The relay sends the browser on to the port that the state names.
  const instagram = await begin('instagram')
  const [port] = instagram.state.split('.')
  expect(instagram.query.get('force_reauth')).toBe('true')
  await fetch(
    `http://127.0.0.1:${port}/metrics-callback?${new URLSearchParams({ state: instagram.state, code: 'c' })}`,
  )
  await expect.poll(() => status(instagram.id)).toMatchObject({ status: 'connected' })

  // TikTok's login has no handle; the account's posts do.
  room.platforms.posts.push(aPost('tiktok'))
  await sync('tiktok')
  const { body } = await room.ask('/api/channels')
  expect(body.instagram.metrics).toMatchObject({ status: 'connected', handle: 'loma' })
  expect(body.tiktok.metrics).toMatchObject({ displayName: 'Loma', handle: 'loma' })
  expect(body.tiktok).toMatchObject({ configured: true, today: [{ channel: 'tiktok' }] })
  // The records are searched as one text, so the string would be found in whatever field it had
  // slipped into.
  expect(JSON.stringify(room.store.list('metric-connection'))).not.toContain('tt-1')
  await room.ask('/api/channels/metrics/disconnect', { platform: 'tiktok' })
  // One secret remains, because disconnecting TikTok must leave the other platform's sign-in
  // alone.
  expect(room.secrets.size).toBe(1)
})

function publish(fields: object = {}): void {
  const completedAt = new Date(room.clock.now - 5 * DAY_MS).toISOString()
  const url = `https://www.instagram.com/p/${ids.instagram}/`
  room.store.put('publication', {
    id: 'pub-1',
    workspaceId: 'main',
    title: 'Quiet mornings',
    completedAt,
    accountTargets: { instagram: { profileId: 'p', expectedHandle: '@Loma' } },
    channels: { instagram: { status: 'published', confirmation: 'verified-post', url, completedAt } },
    manifest: { format: 'Liste', slides: [{ title: 'Is your morning too loud?' }] },
    ...fields,
  })
}

/** As its person empties the trash. */
async function removeForGood(id: string): Promise<void> {
  const options = {
    store: room.store,
    video: withoutVideo,
    now: () => new Date(room.clock.now).toISOString(),
  }
  // Just the options needed here are given, and the cast silences the compiler about the rest. If
  // the library comes to need another option, this shows when the test runs and not when it is
  // type-checked.
  const { trash, purge } = createPublicationLibrary(options as never)
  // The post goes through the library's own trash and purge instead of being dropped from the
  // store, since the test below relies on what a real purge leaves behind: the post must stay
  // hidden afterwards.
  trash({ ids: [id], trashed: true }, 'main')
  await purge({ ids: [id], confirm: CONFIRMATIONS.purge }, 'main')
}

test('posts made here are measured when the page opens, now and then, and never through a strange account', async () => {
  room.connect('instagram')
  room.platforms.posts.push(aPost('instagram'))
  // The question stands in a text layer of the slide, and the hook has to be recognised from
  // there.
  const layers = [{ type: 'text', text: 'Is your morning too loud?' }]
  publish({ manifest: { format: 'Liste', slides: [{ title: '', layers }] } })
  const refresh = async (trigger = 'open') => (await room.ask('/api/results/refresh', { trigger })).body
  const { results, state } = await refresh()
  expect(results.instagram).toEqual({ status: 'ok', saved: 1 })
  expect(state.posts).toMatchObject([
    { publicationId: 'pub-1', hookKind: 'question', format: 'Liste', metrics: { views: 1000, saves: 7 } },
  ])
  // Eleven minutes after a reading an opened page still gets 'fresh' and causes no new one. A
  // manual refresh at the same moment is carried out all the same.
  room.clock.now += 11 * 60_000
  expect((await refresh()).results.instagram.status).toBe('fresh')
  // A page that has just read everything isn't sent it again.
  expect((await room.ask('/api/results/refresh', { brief: true })).body).not.toHaveProperty('state')
  expect((await refresh('manual')).results.instagram.status).toBe('ok')
  // The clock was ahead, and is set back.
  room.clock.now -= 9 * DAY_MS
  // The last reading now lies nine days in the future. It must not count as fresh, or nothing
  // would be read until the clock had caught up. The platform stumbles at the same time, and the
  // reading still has to end well.
  room.platforms.moods.instagram = 'stumbling'
  expect((await refresh()).results.instagram.status).toBe('ok')

  publish({ accountTargets: { instagram: { profileId: 'p', expectedHandle: 'somebody' } } })
  // The count of calls is kept to show that the mismatch is noticed before the platform is asked,
  // not after.
  const asked = room.platforms.calls.length
  // A day passes, so that a recent reading can't be the reason why nobody is asked.
  room.clock.now += DAY_MS
  expect((await refresh()).results.instagram).toMatchObject({ status: 'account-mismatch', skipped: 1 })
  expect(room.platforms.calls).toHaveLength(asked)

  // The account lists the post: it only had another name.
  await sync('instagram')
  expect((await refresh()).results.instagram).toEqual({ status: 'ok', saved: 1 })
})

test.each(['everywhere', 'there alone'])(
  'a post whose person has deleted it %s doesn’t come back as one from elsewhere, unless the platform still has it',
  async (where) => {
    room.connect('instagram')
    room.platforms.posts.push(aPost('instagram'))
    publish()
    await sync('instagram')
    expect(await postsNow()).toMatchObject([{ publicationId: 'pub-1' }])
    // The deletion is dated one second after the reading, so that what was read before doesn't
    // pass for proof that the post still exists.
    const reportedAt = new Date(room.clock.now + 1000).toISOString()
    const { channels } = room.store.get('publication', 'pub-1') as { channels: { instagram: object } }
    // The two cases mark the deletion in different places: on the publication as a whole, or on
    // its Instagram channel. The channel's old fields are spread in because publish replaces all
    // of channels.
    publish(
      where === 'everywhere'
        ? { deletionReport: { reportedAt, source: 'user', channels: ['instagram'] } }
        : { channels: { instagram: { ...channels.instagram, deletedAt: reportedAt } } },
    )
    expect(await postsNow()).toEqual([])
    await removeForGood('pub-1')
    // The publication is gone by now, but its stored numbers must not turn into a post from
    // elsewhere. Only the later sync, in which the platform still lists it, brings it back as
    // 'imported'.
    expect(await postsNow()).toEqual([])
    room.clock.now += DAY_MS
    await sync('instagram')
    expect(await postsNow()).toMatchObject([{ platformId: ids.instagram, origin: 'imported' }])
  },
)

test('a post that was confirmed days later, on an account that was still private, counts from when it went out', async () => {
  room.connect('instagram')
  const post = aPost('instagram')
  room.platforms.posts.push(post)
  // The address has more characters after the post's id. The id contains an underscore itself, so
  // cutting at the first one would give 'Cabc' instead of 'Cabc_1' and find nothing.
  const url = `https://www.instagram.com/p/${ids.instagram}_9BGEO8qRUEqmSFtVVPv1CnX_7E0/`
  const completedAt = new Date(room.clock.now - DAY_MS).toISOString()
  publish({
    channels: { instagram: { status: 'published', confirmation: 'verified-post', url, completedAt } },
  })
  await sync('instagram')
  // The publication was completed one day ago and the post went out five days ago. The platform's
  // time must win, or its age would be four days too low.
  expect(await postsNow()).toMatchObject([{ publicationId: 'pub-1', publishedAt: post.publishedAt }])
})

test('of two posts with the same words whose addresses Instagram didn’t name, each has its own numbers', async () => {
  room.connect('instagram')
  const at = (minutes: number) => new Date(room.clock.now - DAY_MS + minutes * 60_000).toISOString()
  for (const [views, minutes] of [
    [100, 0],
    [200, 20],
    [300, 40],
  ] as const) {
    // The ids run against the time: 100 views get Cabc_800, 200 get Cabc_700 and 300 get Cabc_600.
    // Pairing by the order of ids would therefore give the first and last post each other's
    // numbers.
    room.platforms.posts.push(
      aPost('instagram', { id: `Cabc_${900 - views}`, publishedAt: at(minutes), views }),
    )
    // The completion follows one minute after the post went out, while the posts are twenty
    // minutes apart. With equal words, this nearness in time is what tells them apart.
    const instagram = { status: 'published', confirmation: 'explicit-success', completedAt: at(minutes + 1) }
    // The account had another name at first.
    const accountTargets = { instagram: { profileId: 'p', expectedHandle: minutes ? 'loma' : 'garden' } }
    publish({
      id: `pub-${views}`,
      captions: { instagram: 'Quiet mornings' },
      accountTargets,
      channels: { instagram },
    })
  }
  // Every call reads the list anew, so each check below also tests whether the pairs found earlier
  // hold. The newest post comes first.
  const numbers = async () =>
    (await sync('instagram')).state.posts.map(({ publicationId, metrics }: ResultPost) => [
      publicationId,
      metrics?.views,
    ])
  const own = [
    ['pub-300', 300],
    ['pub-200', 200],
    ['pub-100', 100],
  ]
  expect(await numbers()).toEqual(own)

  // The words of one are corrected there.
  room.platforms.posts[1]!.title = 'Quieter mornings'
  expect(await numbers()).toEqual(own)

  // One is deleted on Instagram.
  room.platforms.posts.splice(1, 1)
  expect(await numbers()).toEqual(own)
})

test('a post that was deleted on Instagram leaves the next one its numbers, however soon that followed', async () => {
  room.connect('instagram')
  const at = (seconds: number) => new Date(room.clock.now - DAY_MS + seconds * 1000).toISOString()
  const accountTargets = { instagram: { profileId: 'p', expectedHandle: 'loma' } }
  for (const [id, completedAt] of [
    ['first', at(30)],
    ['second', at(110)],
  ] as const) {
    const instagram = { status: 'published', confirmation: 'explicit-success', completedAt }
    publish({ id, captions: { instagram: `With @${id}` }, accountTargets, channels: { instagram } })
  }
  // The listed post went out 30 seconds after the first was completed and 50 seconds before the
  // second was. By distance alone it would go to the first, but a post can't go out after its own
  // completion, and its words name the second.
  room.platforms.posts.push(aPost('instagram', { title: 'With @second', publishedAt: at(60) }))
  const { state } = await sync('instagram')
  expect(
    state.posts.map(({ publicationId, metrics }: ResultPost) => [publicationId, metrics?.views]),
  ).toEqual([
    ['second', 1000],
    ['first', undefined],
  ])
})

test('a post that TikTok confirmed without its address is listed once, beside one by hand', async () => {
  const minutesAgo = (minutes: number) => room.clock.now - minutes * 60_000
  // The description is cut where its row ends, and TikTok writes hashtags in its own way.
  const rows = [
    { at: minutesAgo(21), caption: 'Quiet mornings Five things that help. #Ca…', views: 1200 },
    { at: minutesAgo(20), caption: 'By hand', views: 50 },
  ].map(({ at, ...row }) => {
    // The id carries the time in seconds above its lower 32 bits, and the rows give no other date.
    // BigInt is needed because the result is far beyond what a number holds exactly.
    const platformId = String(BigInt(Math.floor(at / 1000)) << 32n)
    return { ...row, platformId, url: `https://www.tiktok.com/@loma/video/${platformId}` }
  })
  // The completion falls on the very minute of the post made by hand, while the right row is a
  // minute older. The words have to decide: title and caption joined, compared up to the cut and
  // without regard to capitals in the hashtag.
  const completedAt = new Date(minutesAgo(20)).toISOString()
  publish({
    tiktokTitle: 'Quiet mornings',
    captions: { tiktok: 'Five things that help.\n\n#calm' },
    accountTargets: { tiktok: { profileId: 'p', expectedHandle: 'loma' } },
    channels: { tiktok: { status: 'published', confirmation: 'explicit-success', url: null, completedAt } },
  })
  await room.ask('/api/results/tiktok-studio', { handle: 'loma', profileId: 'p', rows })
  const numbers = async () =>
    (await postsNow()).map(({ publicationId, metrics }: ResultPost) => [publicationId, metrics?.views])
  expect(await numbers()).toEqual([
    ['pub-1', 1200],
    [null, 50],
  ])

  // The account gets another name.
  const renamed = rows.map((row) => ({ ...row, url: row.url.replace('@loma', '@loma.mornings') }))
  // The handle and the addresses change while the profile id stays. The same two posts must come
  // out, not four.
  await room.ask('/api/results/tiktok-studio', { handle: 'loma.mornings', profileId: 'p', rows: renamed })
  expect(await numbers()).toEqual([
    ['pub-1', 1200],
    [null, 50],
  ])

  // The brand has a second account, and the one read last names the source.
  await room.ask('/api/results/tiktok-studio', { handle: 'loma.two', profileId: 'p2', rows: [] })
  // The post made by hand belongs to the first account and drops out while the second one is the
  // source. The app's own publication stays listed with its numbers whichever account was read
  // last.
  expect(await numbers()).toEqual([['pub-1', 1200]])
  await room.ask('/api/results/tiktok-studio', { handle: 'loma', profileId: 'p', rows })

  const reportedAt = new Date(room.clock.now + 1000).toISOString()
  const deletionReport = { reportedAt, source: 'user', channels: ['tiktok'] }
  // The stored record is spread first, since put replaces it as a whole and the channels and
  // captions have to survive.
  const deleted = { ...room.store.get('publication', 'pub-1'), id: 'pub-1', deletionReport }
  room.store.put('publication', deleted)
  expect(await numbers()).toEqual([[null, 50]])
})

test('a post that was never given a name of its own is known by its first words', async () => {
  // This title counts as one that nobody chose, so the title of the first slide is shown instead.
  // No platform is connected, which also shows that a publication is listed without any numbers.
  publish({ title: 'Eigene Version' })
  expect(await postsNow()).toMatchObject([{ title: 'Is your morning too loud?' }])
})

test('each Short names the channel that it went to, not the one that its brand has chosen since', async () => {
  room.connect('youtube')
  const youtube = { status: 'published', providerVideoId: ids.youtube }
  for (const [youtubeChannelId, accountName] of [
    [YOUTUBE_CHANNEL, 'Loma'],
    ['UCother', 'Loma Garden'],
    ['UCremoved', 'YouTube'],
  ]) {
    // Each round overwrites pub-1 with another channel, and the empty channels keep the default
    // Instagram post out of the list. Where no name is known for a channel, as in the last case,
    // the platform's own name is used.
    publish({ channels: {}, youtube, youtubeChannelId })
    expect(await postsNow()).toMatchObject([{ channel: 'youtube', accountName }])
  }
})

test('a Short that is gone from YouTube has no results any more', async () => {
  const youtube = { status: 'published', providerVideoId: ids.youtube }
  publish({ channels: {}, youtube })
  expect(await postsNow()).toMatchObject([{ channel: 'youtube' }])
  // The report names the same video id as the publication, which ties the deletion to this video.
  const deletionReport = { reportedAt: new Date(room.clock.now).toISOString(), providerVideoId: ids.youtube }
  publish({ channels: {}, youtube: { ...youtube, deletionReport } })
  expect(await postsNow()).toEqual([])
})

test('a computer that wakes up without a network reads the numbers of the day once it has one', async () => {
  room.connect('instagram')
  room.platforms.posts.push(aPost('instagram'))
  room.platforms.moods.instagram = 'unreachable'
  // Just the timeouts are faked, so that the wait for the next attempt can be skipped. They also
  // move on with real time, because otherwise the requests and the polling of this test could
  // stand still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  // The snapshot isn't awaited here: it waits for its next attempt, and that can't succeed before
  // the network is back.
  const reading = room.results.backgroundSnapshot(['main'])
  // The first attempt has to have failed before the network returns. Otherwise it could succeed
  // right away, and the second attempt would go untested.
  await expect.poll(async () => (await room.ask('/api/results')).body.sync.instagram?.status).toBe('error')
  room.platforms.moods.instagram = undefined
  await vi.advanceTimersByTimeAsync(60_000)
  await reading
  vi.useRealTimers()
  expect(await postsNow()).toHaveLength(1)
})

test('another account that takes the place of the first is read soon, not after the first one’s day', async () => {
  room.connect('instagram')
  room.platforms.posts.push(aPost('instagram'))
  publish()
  await room.results.backgroundSnapshot(['main'])
  expect(await postsNow()).toHaveLength(1)
  const connection = room.store.get('metric-connection', 'main:instagram')!
  room.secrets.set('second', room.secrets.get('main-instagram')!)
  // The account id, handle and credential all change, while the connection keeps its id. What was
  // read under the old account id must not count for the new one.
  const second = { accountId: '999', handle: 'second', credentialId: 'second' }
  room.store.put('metric-connection', { ...connection, id: 'main:instagram', ...second })
  publish({ accountTargets: { instagram: { profileId: 'q', expectedHandle: 'second' } } })
  // Eleven minutes are far less than the day after which the first account would be due again, so
  // a reading now can only come from the change of account.
  room.clock.now += 11 * 60_000
  await room.results.backgroundSnapshot(['main'])
  const { sync: known } = (await room.ask('/api/results')).body
  expect(known.instagram).toMatchObject({ status: 'ok', accountId: '999' })
})

test('a post that suddenly does well is told once, and none that already did', async () => {
  room.connect('tiktok')
  // Seven posts, of which the first has 5000 views and the others 1000. The first stands out from
  // the beginning, so it serves as the one that must not be told as news.
  const old = (platform: 'tiktok' | 'instagram') =>
    [0, 1, 2, 3, 4, 5, 6].map((index) =>
      aPost(platform, {
        id: `730000000000000000${index}`,
        views: index === 0 ? 5000 : 1000,
        title: `Post ${index}`,
      }),
    )
  room.platforms.posts.push(...old('tiktok'))
  const told = async () =>
    (await room.ask('/api/results/breakouts')).body.breakouts.map(({ title }: { title: string }) => title)
  await sync('tiktok')
  expect(await told()).toEqual([])
  // Post 1 jumps from 1000 to 4000 between two readings, against 1000 for most others. The sync
  // that follows twice shows that it is told once.
  room.platforms.posts[1]!.views = 4000
  await sync('tiktok')
  await sync('tiktok')
  expect(await told()).toEqual(['Post 1'])
  // It was sent from here, which is known only now.
  const url = `https://www.tiktok.com/@loma/photo/${room.platforms.posts[1]!.id}`
  publish({ channels: { tiktok: { status: 'published', confirmation: 'verified-post', url } } })
  await sync('tiktok')
  expect(await told()).toEqual(['Post 1'])
  room.connect('instagram')
  room.platforms.posts.push(...old('instagram'))
  // This is the first reading of Instagram, and its post with 5000 views was already there. It
  // must be taken as known, just as on TikTok.
  await sync('instagram')
  expect(await told()).toEqual(['Post 1'])
  // Eight days later the news is too old to be told.
  room.clock.now += 8 * DAY_MS
  expect(await told()).toEqual([])
})

test('a post that has long done well is not told as new once thousands of others have, too', async () => {
  room.connect('tiktok')
  for (let index = 0; index < 7; index++) {
    const views = index === 0 ? 5000 : 1000
    room.platforms.posts.push(aPost('tiktok', { id: `730000000000000000${index}`, views }))
  }
  await sync('tiktok')
  const record = room.store.get<RefreshRecord>('metric-refresh', 'main')!
  const others = Array.from({ length: 2000 }, (_, index) => [`other-${index}`, '2026-10-28T12:00:00.000Z'])
  // The post already known stands before 2000 others in the object. A limit that drops the
  // earliest entries would hit it first, although it still does well.
  const seen = { ...record.breakouts!.seen, ...Object.fromEntries(others) }
  room.store.put('metric-refresh', { ...record, breakouts: { ...record.breakouts!, seen } })
  await sync('tiktok')
  // A second sync is needed: if the first one dropped the entry, the post would look new in the
  // next.
  await sync('tiktok')
  expect((await room.ask('/api/results/breakouts')).body.breakouts).toEqual([])
})

test('numbers from the statistics page count as the account, and only for its own posts', async () => {
  const row = (id: string, handle: string) => ({
    platformId: id,
    url: `https://www.tiktok.com/@${handle}/video/${id}`,
    caption: 'Quiet mornings',
    views: 1200,
    likes: 3,
    comments: 1,
  })
  const rows = [row(ids.tiktok, 'loma'), row('7300000000000000009', 'other')]
  const { body } = await room.ask('/api/results/tiktok-studio', { handle: '@Loma', profileId: 'p', rows })
  expect(body).toMatchObject({ status: 'ok', saved: 1, accountId: 'studio:loma' })
  const { body: state } = await room.ask('/api/results')
  expect(state.posts).toMatchObject([{ platformId: ids.tiktok, metrics: { views: 1200, shares: null } }])
  expect(state.platforms.tiktok).toMatchObject({ source: 'tiktok-studio', status: 'ok' })

  const refused = await room.ask('/api/results/tiktok-studio', { handle: 'a b', rows: [] })
  expect(refused).toMatchObject({ status: 400, body: { code: 'invalid-handle' } })
  // The number of rows sent is what counts here: 301 are refused although they all name the same
  // post.
  const tooMany = { handle: 'loma', rows: Array.from({ length: 301 }, () => row(ids.tiktok, 'loma')) }
  expect((await room.ask('/api/results/tiktok-studio', tooMany)).body.code).toBe('invalid-rows')
})

test('of two TikTok accounts, results are those of the one that the brand posts to, while it can be read', async () => {
  room.brand.channels = { tiktok: 'usual', instagram: null, youtube: null }
  const accounts = { usual: ids.tiktok, second: '7300000000000000002' }
  const read = async (profileId: keyof typeof accounts) => {
    const platformId = accounts[profileId]
    const url = `https://www.tiktok.com/@${profileId}/photo/${platformId}`
    const rows = [{ platformId, url, caption: 'Quiet mornings', views: 1200 }]
    await room.ask('/api/results/tiktok-studio', { handle: profileId, profileId, rows })
    return (await postsNow()).map((post: ResultPost) => post.expectedHandle)
  }
  // The second account is shown first although the brand posts to the other, since nothing has
  // been read of that one yet.
  expect(await read('second')).toEqual(['second'])
  expect(await read('usual')).toEqual(['usual'])
  const { connectedAt } = (await room.ask('/api/results')).body.platforms.tiktok
  room.clock.now += DAY_MS
  // A newer reading of the second account doesn't push out the usual one, whose numbers are a day
  // old and still good enough.
  expect(await read('second')).toEqual(['usual'])
  await read('usual')
  // Changing back and forth between the accounts must not make the usual one look newly connected.
  expect((await room.ask('/api/results')).body.platforms.tiktok).toMatchObject({ connectedAt, status: 'ok' })
  // After three days without a reading the usual account no longer counts as readable, and the
  // second takes its place.
  room.clock.now += 3 * DAY_MS
  expect(await read('second')).toEqual(['second'])
})

test.each([
  ['before it was renamed', 'loma'],
  ['under its new name', 'garden'],
])('a post without an address that an account on Instagram made %s has its numbers', async (_when, name) => {
  room.connect('instagram')
  const post = aPost('instagram')
  room.platforms.posts.push(post)
  const completedAt = post.publishedAt
  publish({
    accountTargets: { instagram: { profileId: 'p', expectedHandle: name } },
    captions: { instagram: post.title },
    channels: { instagram: { status: 'published', confirmation: 'explicit-success', completedAt } },
  })
  await sync('instagram')
  // The account is renamed between two syncs. In one case the publication fits the old name, in
  // the other the new one, and both must be paired in the end, while the connection takes over the
  // new name.
  room.platforms.account.username = 'garden'
  expect((await sync('instagram')).state).toMatchObject({
    posts: [{ publicationId: 'pub-1', metrics: { views: 1000 } }],
    platforms: { instagram: { handle: 'garden', displayName: 'garden' } },
  })
})

test('a renamed account keeps its posts, and their numbers of earlier days', async () => {
  // The page lists the latest posts alone.
  const latest = ['7300000000000000003', '7300000000000000002', ids.tiktok]
  // The three readings share a profile id under three handles. As the list moves on, the first
  // covers posts 2 and 1, the second posts 3 and 2, the third post 3 alone.
  for (const [views, handle, listed] of [
    [1000, 'loma', latest.slice(1)],
    [1200, 'loma.mornings', latest.slice(0, 2)],
    [1300, 'loma.evenings', latest.slice(0, 1)],
  ] as const) {
    const rows = listed.map((platformId) => {
      const url = `https://www.tiktok.com/@${handle}/photo/${platformId}`
      return { platformId, url, caption: 'Quiet mornings', views }
    })
    await room.ask('/api/results/tiktok-studio', { handle, profileId: 'p', rows })
    room.clock.now += DAY_MS
  }
  const series = (await postsNow()).map((post: ResultPost) => [
    post.platformId,
    post.series?.map(({ views }) => views),
  ])
  // Post 3 was seen in the last two readings, so its series is 1200, 1300. Post 1 fell out of the
  // list after the first and keeps its single 1000.
  expect(Object.fromEntries(series)).toEqual({
    [latest[0]!]: [1200, 1300],
    [latest[1]!]: [1000, 1200],
    [latest[2]!]: [1000],
  })
})

test('a post without an address is shown once, also where its account had another name until it was first read', async () => {
  room.connect('instagram')
  const sent = ['Quiet mornings', 'Loud evenings'].map((title, index) => {
    const publishedAt = new Date(room.clock.now - (index + 1) * DAY_MS).toISOString()
    return aPost('instagram', { id: `Cpost_${index}`, title, publishedAt })
  })
  room.platforms.posts.push(...sent)
  for (const { id, title, publishedAt: completedAt } of sent) {
    // One publication has its address and the other must be found by words and time, under a
    // handle that its record doesn't know. If that failed, it would appear twice and the list
    // would hold three entries.
    const url = title === 'Quiet mornings' ? `https://www.instagram.com/p/${id}/` : undefined
    const channels = {
      instagram: { status: 'published', confirmation: 'explicit-success', url, completedAt },
    }
    publish({ id, title, completedAt, captions: { instagram: title }, channels })
  }
  room.platforms.account.username = 'loma.evenings'
  await sync('instagram')
  expect(await postsNow()).toHaveLength(2)
})

test('whoever has TikTok’s numbers from its statistics page alone hears of a post that suddenly does well', async () => {
  const read = async (views: number) => {
    const rows = [0, 1, 2, 3, 4, 5, 6].map((index) => ({
      platformId: `730000000000000000${index}`,
      url: `https://www.tiktok.com/@loma/photo/730000000000000000${index}`,
      caption: `Post ${index}`,
      publishedAt: '2026-10-20T12:00:00.000Z',
      views: index === 1 ? views : 1000,
    }))
    await room.ask('/api/results/tiktok-studio', { handle: 'loma', profileId: 'p', rows })
    // No sign-in exists here, so the snapshot has only the rows just stored to work with. It must
    // look for sudden successes all the same.
    await room.results.backgroundSnapshot(['main'])
    // The program reads it again before a day is over.
    room.clock.now += 21 * 3_600_000
  }
  // Post 1 goes from 1000 to 1100 and then to 4000, while the other six stay at 1000. The readings
  // lie 21 hours apart.
  for (const views of [1000, 1100, 4000]) await read(views)
  await expect
    .poll(async () => (await room.ask('/api/results/breakouts')).body.breakouts)
    .toMatchObject([{ title: 'Post 1' }])
})

const picture = (bytes: number, type = 'image/jpeg') =>
  new Response(new Uint8Array(bytes), { headers: { 'content-type': type } })
/**
 * The cases without an answer of their own are about the address: a host that merely begins with a
 * known name, a port, and plain http. The others use the default address and test the limit of 2 ×
 * 1024 × 1024 = 2,097,152 bytes and the content type.
 */
const covers: { name: string; url?: string; answer?: () => Response; status: number }[] = [
  { name: 'of exactly 2 MiB', answer: () => picture(2_097_152), status: 200 },
  { name: 'one byte longer', answer: () => picture(2_097_153), status: 404 },
  { name: 'that is a page', answer: () => picture(10, 'text/html'), status: 404 },
  { name: 'from a strange host', url: 'https://tiktokcdn.com.example.org/a.jpg', status: 404 },
  { name: 'behind a port', url: 'https://p16.tiktokcdn.com:8443/a.jpg', status: 404 },
  { name: 'without encryption', url: 'http://p16.tiktokcdn.com/a.jpg', status: 404 },
]
for (const { name, url = 'https://p16-sign.tiktokcdn-us.com/a.jpg', answer, status } of covers) {
  test(`a cover ${name} is answered with ${status}`, async () => {
    room.store.put('metric-observation', { id: 'main:tiktok:a:1', workspaceId: 'main', thumbnailUrl: url })
    const asked: string[] = []
    room.platforms.pictures = (address) => {
      asked.push(address)
      // Where a case brings no answer, a good small picture would be served. A 404 then can't be
      // due to the picture and must come from refusing the address.
      return answer?.() ?? picture(10)
    }
    const address = `${room.url}/api/results/thumbnail?id=main:tiktok:a:1`
    const response = await fetch(address)
    expect(response.status).toBe(status)
    await fetch(address)
    // The cover has been asked for twice by now. A good one is fetched once and then kept, a bad
    // one is fetched again each time, and a refused address is not requested at all.
    expect(asked).toHaveLength(answer ? (status === 200 ? 1 : 2) : 0)
    // The cover belongs to the workspace 'main', and another workspace must not get it, even if it
    // has been kept from before.
    expect((await fetch(`${address}&workspace=other`)).status).toBe(404)
  })
}

test('a post made with a saved template names it, also once it is called something else', async () => {
  const format = { id: 'sf-morning1', workspaceId: 'main', name: 'Morning list' }
  room.store.put('slide-format', format)
  // The name is found in steps: the publication points to the draft, the draft's template to the
  // saved format by its id, and the format has the name.
  room.store.put('draft', {
    id: 'd1',
    workspaceId: 'main',
    slides: [],
    template: { kind: 'format', id: format.id },
  })
  const at = new Date(room.clock.now - DAY_MS).toISOString()
  const url = `https://www.tiktok.com/@loma/photo/${ids.tiktok}`
  const published = { status: 'published', completedAt: at, url }
  room.store.put('publication', {
    id: 'p1',
    workspaceId: 'main',
    draftId: 'd1',
    status: 'published',
    channels: { tiktok: published },
  })
  expect(await postsNow()).toMatchObject([{ template: { name: 'Morning list' } }])
  // Only the saved format is written again. That the new name appears shows that it is looked up
  // on reading and not copied into the publication.
  room.store.put('slide-format', { ...format, name: 'Early list' })
  expect(await postsNow()).toMatchObject([{ template: { name: 'Early list' } }])
})
