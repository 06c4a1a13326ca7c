import { expect, test } from 'vitest'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { renewal } from '../../models/publishing/post-steps.ts'
import { choicesFor } from './kept-choices.ts'
import {
  type Begun,
  channelsBegun,
  editedPlans,
  isLeftAside,
  postAtHand,
  postInFront,
  shownNext,
} from './post-at-hand.ts'
import { accountsBegunWith, isTimeTaken } from './use-compose.ts'

const live = { status: 'published' } as const
const [noon, evening] = ['2027-01-05T12:00:00.000Z', '2027-01-05T18:00:00.000Z']
const begin = (posts: readonly ListedPublication[], begun: Begun | null = null, channels = ['tiktok']) =>
  postAtHand(posts, { draftId: 'deck', begun, channels })

test.each([
  { newer: 'slides', other: noon, first: { slideshow: 'edited' }, second: { slideshow: 'edited' } },
  { newer: 'texts', other: noon, first: { hasEarlierTexts: true }, second: { hasEarlierTexts: true } },
  { newer: 'texts, as the other account has', other: evening, first: {}, second: { hasEarlierTexts: true } },
  { newer: 'texts, typed back since', other: noon, first: {}, second: {} },
] as const)(
  'with newer $newer, a planned post goes to its own account, as what it was',
  ({ other, first, second }) => {
    const plannedFor = (expectedHandle: string, slotAt: string, facts: object) => ({
      id: expectedHandle,
      draftId: 'deck',
      status: 'scheduled' as const,
      scheduledAt: slotAt,
      planned: { id: 'job', state: 'scheduled' as const, slotAt, lastError: null },
      channels: { tiktok: { status: 'ready' }, instagram: { status: 'ready' } } as const,
      accountTargets: { tiktok: { profileId: expectedHandle, expectedHandle } },
      instagramMediaType: expectedHandle === 'second.shop' ? ('reel' as const) : ('carousel' as const),
      ...facts,
    })
    const posts = [plannedFor('my.shop', other, first), plannedFor('second.shop', evening, second)]
    const atHand = begin(posts, { post: posts[1]! })
    expect(atHand.accountTargets?.tiktok?.expectedHandle).toBe('second.shop')
    expect(atHand.instagramMediaType).toBe('reel')
  },
)

test.each([
  { time: 'that another post has got since is taken', sharing: [], isTaken: true },
  { time: 'that it shares with another post stays its own', sharing: ['deck'], isTaken: false },
])('for a new version, a time $time', ({ sharing, isTaken }) => {
  const posts = [...sharing, 'other'].map((draftId) => ({
    id: draftId,
    draftId,
    planned: { id: draftId, state: 'scheduled' as const, slotAt: noon, lastError: null },
    channels: { instagram: { status: 'ready' } } as const,
  }))
  expect(isTimeTaken(posts, { draftId: 'deck', time: noon, channels: ['instagram'] })).toBe(isTaken)
})

const isDeleted = { status: 'published', deletionReport: { reportedAt: noon, source: 'user' } } as const
test.each([
  {
    taken: 'its time, to correct it',
    post: { status: 'ready', slideshow: 'edited' },
    account: 'second.shop',
  },
  { taken: 'the post itself', post: isDeleted, account: 'second.shop' },
  { taken: 'nothing', post: { status: 'published' }, account: undefined },
] as const)('whoever takes back $taken begins the next post with account $account', ({ post, account }) => {
  const accountTargets = { tiktok: { profileId: 'second', expectedHandle: 'second.shop' } }
  const tiktok = { status: post.status === 'ready' ? 'ready' : 'published' }
  const last = { id: 'last', draftId: 'deck', channels: { tiktok }, accountTargets, ...post }
  // Its new version was refused its time a moment ago.
  const refused = { id: 'refused', draftId: 'deck', status: 'ready', wantedAt: evening }
  expect(begin([refused, last]).accountTargets?.tiktok?.expectedHandle).toBe(account)
})

const proof = { confirmation: 'verified-post', url: 'https://www.tiktok.com/@first.shop/photo/1' }

const edited: ListedPublication = {
  id: 'planned',
  draftId: 'deck',
  status: 'scheduled',
  slideshow: 'edited',
  scheduledAt: noon,
  planned: { id: 'job', state: 'scheduled', slotAt: noon, lastError: null },
  channels: { tiktok: { status: 'ready' } },
  accountTargets: { tiktok: { profileId: 'second', expectedHandle: 'second.shop' } },
}

test.each([
  { road: 'its own button', isNamed: true },
  { road: '“Publish”', isNamed: false },
])('what was chosen for another post isn’t taken for a planned one, reached by $road', ({ isNamed }) => {
  const reach = (post: ListedPublication) => begin([post], isNamed ? { post } : null)
  const choices = { accounts: { tiktok: 'first', instagram: 'other' }, instagramMediaType: 'reel' } as const
  const chosen = { ...choices, purpose: null }
  const forTiktok = reach(edited)
  expect(choicesFor(chosen, forTiktok)).toEqual({ ...choices, accounts: { instagram: 'other' } })
  expect(choicesFor({ ...chosen, purpose: forTiktok.purpose }, forTiktok)).toEqual(choices)
  const both = { ...edited, channels: { ...edited.channels, instagram: { status: 'ready' } } } as const
  expect(choicesFor(chosen, reach(both))).toEqual({ accounts: {} })
  expect(choicesFor(chosen, begin([]))).toEqual(choices)
})

test.each([
  { begun: 'beside a planned one', isBeside: true, before: {}, since: { hasEarlierTexts: true } },
  { begun: 'as its new version', isBeside: false, before: { hasEarlierTexts: true }, since: {} },
])('a post begun $begun stays a reel while its texts are typed', ({ isBeside, before, since }) => {
  const planned = { ...edited, slideshow: undefined, channels: { instagram: { status: 'ready' } } } as const
  const post = { ...planned, ...before }
  const { purpose } = begin([post], { post, isBeside })
  const typed = begin([{ ...planned, ...since }], { post, isBeside })
  expect(choicesFor({ instagramMediaType: 'reel', purpose }, typed).instagramMediaType).toBe('reel')
})

test.each([
  { state: 'live', waits: 'nothing', planned: [], deletedFrom: undefined, account: 'first.shop' },
  {
    state: 'live',
    waits: 'another account',
    planned: [edited],
    deletedFrom: undefined,
    account: 'second.shop',
    channels: ['tiktok'],
    time: noon,
  },
  {
    state: 'deleted',
    waits: 'another account',
    planned: [edited],
    deletedFrom: ['tiktok'],
    account: 'first.shop',
    channels: ['tiktok'],
  },
])(
  'begun anew from a post that is $state while $waits waits for its new version, one goes to $account',
  ({ planned, deletedFrom, account, channels = [], time = null }) => {
    const accountTargets = { tiktok: { profileId: 'first', expectedHandle: 'first.shop' } }
    const tiktok = { ...live, ...proof }
    const shown = { id: 'live', draftId: 'deck', ...live, channels: { tiktok }, accountTargets }
    const posts = [...planned, shown]
    const atHand = begin(posts, { post: shown, deletedFrom })
    expect(atHand).toMatchObject({ time, accountTargets: { tiktok: { expectedHandle: account } } })
    expect(channelsBegun({ post: shown, deletedFrom }, posts)).toEqual(channels)
  },
)

const refused = { status: 'blocked' } as const
const isLive = { ...live, ...proof } as const
const lost = { status: 'failed', failurePhase: 'before-upload' } as const
const short = { status: 'published', providerVideoId: 'v' } as const
test.each<{ since: string; first: object; again: object; lacks: string[] }>([
  {
    since: 'TikTok took it, and Instagram still lacks it',
    first: { status: 'blocked', channels: { tiktok: refused, instagram: refused } },
    again: { status: 'published', channels: { tiktok: isLive } },
    lacks: ['instagram'],
  },
  {
    since: 'TikTok refused it again',
    first: { status: 'blocked', channels: { tiktok: refused, instagram: refused } },
    again: { status: 'blocked', channels: { tiktok: refused } },
    lacks: ['tiktok', 'instagram'],
  },
  {
    since: 'TikTok took it, and the Short still failed',
    first: {
      ...{ status: 'blocked', channels: { tiktok: refused }, youtube: lost },
      ...{ slideshow: 'posted', takenChannels: ['tiktok'] },
    },
    again: { status: 'published', channels: { tiktok: isLive } },
    lacks: ['youtube'],
  },
  {
    since: 'its Short went out, the last that was missing',
    first: { ...live, channels: { tiktok: isLive }, youtube: lost, takenChannels: ['youtube'] },
    again: { status: 'youtube-only', channels: {}, youtube: short },
    lacks: [],
  },
])('a corrected slideshow goes where nothing of it is out, once it was sent again and $since', (sent) => {
  const facts = { draftId: 'deck', isEarlierVersion: true }
  const first: ListedPublication = { id: 'first', createdAt: noon, startedAt: noon, ...facts, ...sent.first }
  const times = { createdAt: evening, startedAt: evening }
  const again: ListedPublication = { id: 'again', republishOf: 'first', ...times, ...facts, ...sent.again }
  const posts = [again, first]
  for (const post of posts) expect(channelsBegun({ post }, posts).toSorted()).toEqual(sent.lacks.toSorted())
})

test('a corrected slideshow whose post was deleted and sent to another account has no second one there', () => {
  const on = (expectedHandle: string) => ({ tiktok: { profileId: expectedHandle, expectedHandle } })
  const facts = { draftId: 'deck', ...live, isEarlierVersion: true }
  const deleted = { ...isLive, deletedAt: noon }
  const first = {
    ...facts,
    id: 'first',
    createdAt: noon,
    channels: { tiktok: deleted },
    accountTargets: on('a'),
  }
  const again = {
    ...{ ...facts, id: 'again', createdAt: evening, republishOf: 'first' },
    ...{ channels: { tiktok: isLive }, accountTargets: on('b') },
  }
  expect(channelsBegun({ post: again }, [again, first])).toEqual([])
})

test('what was planned to be sent again on one channel gets its new version there alone', () => {
  const facts = { draftId: 'deck', isEarlierVersion: true }
  const channels = { tiktok: refused, instagram: refused }
  const first = {
    ...facts,
    id: 'first',
    status: 'blocked',
    createdAt: noon,
    startedAt: noon,
    channels,
  } as const
  const again = { ...edited, createdAt: evening, republishOf: 'first' }
  expect(channelsBegun({ post: again }, [again, first])).toEqual(['tiktok'])
})

const asked = { draftId: 'deck', planAt: null, renews: null, isAside: () => false }
const planned: ListedPublication = { ...edited, slideshow: undefined, createdAt: '2027-01-04T12:00:00.000Z' }
const waits = { ...planned, slideshow: 'edited' } as const
/** What became of a post that was sent once the other one was planned. */
const sent = (status: string, channel = 'instagram', startedAt = '2027-01-04T18:00:00.000Z') => ({
  ...{ id: status, draftId: 'deck', createdAt: startedAt, startedAt, status },
  channels: { [channel]: { status, ...(status === 'published' && proof) } },
})
const earlier = '2027-01-03T12:00:00.000Z'
const unplanned = { ...sent('ready'), startedAt: null, wantedAt: evening }
const form = 'the form'

test.each([
  { list: 'nothing', posts: [], publish: form },
  { list: 'a live post', posts: [sent('published')], publish: 'published' },
  { list: 'a deleted post', posts: [{ ...sent('published'), ...isDeleted }], publish: form },
  { list: 'one that was refused its time', posts: [unplanned], publish: form },
  { list: 'a planned post', posts: [planned], publish: 'planned' },
  { list: 'an edited plan', posts: [waits], publish: form, review: form },
  ...[
    { and: 'live elsewhere', post: sent('published'), publish: form },
    { and: 'live there before', post: sent('published', 'tiktok', earlier), publish: form },
    { and: 'live there since, for another account', post: sent('published', 'tiktok'), publish: 'published' },
    { and: 'planned there since, for another account', post: { ...planned, id: 'other' }, publish: 'other' },
    { and: 'refused since', post: sent('blocked'), publish: 'blocked' },
    { and: 'posted by hand, without a link', post: sent('reported'), publish: 'reported' },
    { and: 'unclear', post: sent('uncertain'), publish: 'uncertain' },
    { and: 'being sent', post: sent('publishing'), publish: 'publishing', review: 'publishing' },
  ].map(({ and, post, publish, review = form }) => ({
    ...{ list: `an edited plan, and one that is ${and}`, posts: [post, waits], publish, review },
  })),
])('of $list, “Publish…” opens $publish, and “Review new version” $review', ({ posts, publish, ...row }) => {
  const opens = (wish: object) => postInFront(posts, { ...asked, ...wish })?.id ?? form
  expect(opens({})).toBe(publish)
  if ('review' in row) expect(opens({ planAt: noon, renews: 'planned' })).toBe(row.review)
})

test.each([
  { looksAt: 'what it opened with', isAside: false, draftId: 'deck', next: form },
  { looksAt: 'an earlier post', isAside: true, draftId: 'deck', next: 'published' },
  { looksAt: 'another slideshow’s post', isAside: false, draftId: 'other', next: 'published' },
])('of an edit, the panel hears while its person looks at $looksAt: it shows $next', (row) => {
  const last = { ...sent('published'), draftId: row.draftId }
  const posts = [{ ...last, isEarlierVersion: true }, waits]
  const now = { ...asked, isAside: ({ id }: ListedPublication) => row.isAside && id === last.id }
  const own = postInFront(posts, now)
  expect(shownNext(last, posts, { asked: now, own, news: own })?.id ?? form).toBe(row.next)
})

test.each([
  { becomes: 'as it was', now: {}, isBack: false },
  { becomes: 'found to be live', now: sent('published'), isBack: true },
  { becomes: 'found on one of its channels', now: { channels: sent('published').channels }, isBack: true },
  {
    becomes: 'found where the next one doesn’t go',
    now: sent('published'),
    channels: ['tiktok'],
    isBack: false,
  },
  { becomes: 'refused after all', now: sent('blocked'), isBack: false },
  { becomes: 'sent by a phone', now: { status: 'publishing', startedAt: evening }, isBack: true },
] as const)(
  'a stopped post that its owner has left for its new version is $becomes',
  ({ now, isBack, ...row }) => {
    const { channels = ['instagram'] } = row as { channels?: string[] }
    const stopped = { ...sent('uncertain'), isEarlierVersion: true }
    const isAside = (post: ListedPublication) =>
      isLeftAside(post, [{ post: stopped, leftIn: 1 }], { opening: 1, channels })
    expect(postInFront([{ ...stopped, ...now, id: stopped.id }], { ...asked, isAside }) !== null).toBe(isBack)
  },
)

test('begun anew from a post of an earlier account, one that was refused its time keeps it', () => {
  const accountTargets = { tiktok: { profileId: 'old', expectedHandle: 'old.shop' } }
  const failed = {
    id: 'failed',
    draftId: 'deck',
    status: 'blocked',
    startedAt: noon,
    accountTargets,
  } as const
  const post = { ...failed, channels: { tiktok: { status: 'blocked' } } }
  const refused: ListedPublication = {
    ...{ id: 'refused', draftId: 'deck', status: 'ready', wantedAt: evening },
    channels: { tiktok: { status: 'ready' } },
    accountTargets: { tiktok: { profileId: 'new', expectedHandle: 'new.shop' } },
  }
  expect(begin([refused, post], { post }).time).toBe(evening)
})

test.each([
  { chosen: 'connected since', createdAt: evening, account: 'new' },
  { chosen: 'there before', createdAt: '2027-01-01T12:00:00.000Z', account: 'old' },
])(
  'after a deleted post, the brand’s account that was $chosen leads to $account',
  ({ createdAt, account }) => {
    const accountTargets = { tiktok: { profileId: 'old', expectedHandle: 'old.shop' } }
    const deleted = { id: 'last', draftId: 'deck', createdAt: noon, accountTargets, ...isDeleted }
    const profiles = ['old', 'new'].map((id) => ({
      ...{ id, workspaceId: 'main', platform: 'tiktok' as const, partition: '', legacy: false },
      expectedHandle: `${id}.shop`,
      createdAt: id === 'new' ? createdAt : '2026-12-01T12:00:00.000Z',
    }))
    expect(accountsBegunWith(begin([deleted]), profiles, { tiktok: 'new' }).tiktok).toBe(account)
  },
)

/** Same seed, same numbers. */
function randomFrom(seed: number): (below: number) => number {
  let state = seed
  return (below) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff
    return (state >> 8) % below
  }
}

test('whatever else was planned or sent, time, accounts and format are those of one and the same post', () => {
  const wrong: string[] = []
  for (let seed = 1; seed <= 500; seed += 1) {
    const random = randomFrom(seed)
    const pick = <Choice>(...choices: Choice[]) => choices[random(choices.length)] as Choice
    const posts = Array.from({ length: 2 + random(4) }, (_post, index): ListedPublication => {
      const state = pick('planned', 'planned', 'live', 'refused')
      const isWaiting = state !== 'live'
      const slotAt = pick(noon, evening)
      const channels = pick(['tiktok'], ['instagram'], ['tiktok', 'instagram'])
      const accounts = channels.map((channel) => [channel, pick('first', 'second', 'third')] as const)
      return {
        id: `${index}`,
        draftId: 'deck',
        createdAt: `2027-01-04T12:00:0${9 - index}.000Z`,
        status: state === 'planned' ? 'scheduled' : isWaiting ? 'ready' : 'published',
        ...(isWaiting ? pick({ slideshow: 'edited' }, { hasEarlierTexts: true }, {}) : { startedAt: noon }),
        ...(state === 'planned' && {
          scheduledAt: slotAt,
          planned: { id: `${index}`, state: 'scheduled', slotAt, lastError: null },
        }),
        ...(state === 'refused' && { wantedAt: slotAt }),
        channels: Object.fromEntries(
          channels.map((channel) => [channel, isWaiting ? { status: 'ready' } : { ...live, ...proof }]),
        ),
        accountTargets: Object.fromEntries(
          accounts.map(([channel, name]) => [channel, { profileId: name, expectedHandle: name }]),
        ),
        instagramMediaType: pick('reel', 'carousel'),
      }
    })
    const named = pick(...posts.filter(({ status }) => status !== 'published'), undefined)
    const renewed = named ?? editedPlans(posts, 'deck')[0]
    if (!renewed) continue
    const { channels = [] } = renewal(renewed)
    const atHand = begin(posts, named ? { post: named } : null, [...channels])
    const isOwn =
      channels.every((channel) => atHand.accountTargets?.[channel] === renewed.accountTargets?.[channel]) &&
      (!channels.includes('instagram') || atHand.instagramMediaType === renewed.instagramMediaType) &&
      // Whoever names one brings its time along.
      (named !== undefined || atHand.time === renewed.scheduledAt)
    if (!isOwn) wrong.push(`seed ${seed}: ${JSON.stringify({ renewed, atHand, posts })}`)
  }
  expect(wrong.slice(0, 1).join(), `${wrong.length} wrong`).toBe('')
})
