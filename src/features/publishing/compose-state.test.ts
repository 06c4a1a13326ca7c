import { expect, test } from 'vitest'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { captionLayout } from './compose-state.ts'
import { choicesFor } from './kept-choices.ts'
import { accountsBegunWith, accountsHandedOn, begunAnew, isTimeTaken } from './use-compose.ts'

const live = { status: 'published' } as const
const onInstagram = { channels: { instagram: live } }
const onBoth = { channels: { tiktok: live, instagram: live } }
const short = { channels: {}, youtubeEnabled: true }
const alone = [
  { after: 'no post', posts: [], main: 'tiktok' },
  { after: 'a post on Instagram alone', posts: [onInstagram], main: 'instagram' },
  // There, Instagram may have had a description of its own.
  { after: 'one that went to TikTok, too', posts: [onInstagram, onBoth], main: 'tiktok' },
  { after: 'one with a Short', posts: [short], main: 'tiktok' },
]
for (const { after, posts, main } of alone) {
  test(`further channels alone get the text of ${main} after ${after}`, () => {
    const layout = captionLayout({ channels: [], youtubeEnabled: false, hasTiktok: true, posts })
    expect(layout.main).toBe(main)
  })
}

const [noon, evening] = ['2027-01-05T12:00:00.000Z', '2027-01-05T18:00:00.000Z']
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
    const handedOn = accountsHandedOn(posts, { draftId: 'deck', planAt: evening })
    expect(handedOn.accountTargets?.tiktok?.expectedHandle).toBe('second.shop')
    expect(handedOn.instagramMediaType).toBe('reel')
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
  const handedOn = accountsHandedOn([refused, last], { draftId: 'deck', planAt: null })
  expect(handedOn.accountTargets?.tiktok?.expectedHandle).toBe(account)
})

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
  { road: 'its own button', planAt: noon },
  { road: '“Publish”', planAt: null },
])('what was chosen for another post isn’t taken for a planned one, reached by $road', ({ planAt }) => {
  const choices = { accounts: { tiktok: 'first', instagram: 'other' }, instagramMediaType: 'reel' } as const
  const chosen = { ...choices, chosenAt: null }
  const forTiktok = accountsHandedOn([edited], { draftId: 'deck', planAt })
  expect(choicesFor(chosen, forTiktok)).toEqual({ ...choices, accounts: { instagram: 'other' } })
  expect(choicesFor({ ...chosen, chosenAt: noon }, forTiktok)).toEqual(choices)
  const both = { ...edited, channels: { ...edited.channels, instagram: { status: 'ready' } } } as const
  expect(choicesFor(chosen, accountsHandedOn([both], { draftId: 'deck', planAt }))).toEqual({ accounts: {} })
  // An automation's draft has a time, and no post yet.
  expect(choicesFor(chosen, accountsHandedOn([], { draftId: 'deck', planAt }))).toEqual(choices)
})

test.each([
  { state: 'live', waits: 'nothing', planned: [], deletedFrom: undefined, account: 'first.shop' },
  { state: 'live', waits: 'another account', planned: [edited], deletedFrom: undefined, account: undefined },
  {
    state: 'deleted',
    waits: 'another account',
    planned: [edited],
    deletedFrom: ['tiktok'],
    account: 'first.shop',
  },
])(
  'begun anew from a post that is $state while $waits waits for its new version, one goes to $account',
  ({ planned, deletedFrom, account }) => {
    const accountTargets = { tiktok: { profileId: 'first', expectedHandle: 'first.shop' } }
    const tiktok = {
      ...live,
      confirmation: 'verified-post',
      url: 'https://www.tiktok.com/@first.shop/photo/1',
    }
    const shown = { id: 'live', draftId: 'deck', ...live, channels: { tiktok }, accountTargets }
    const posts = [...planned, shown]
    const { renewed } = accountsHandedOn(posts, { draftId: 'deck', planAt: null })
    const { accountTargets: own } = begunAnew(shown, posts, { deletedFrom, renewed })
    expect(own.tiktok?.expectedHandle).toBe(account)
  },
)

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
    const handedOn = accountsHandedOn([deleted], { draftId: 'deck', planAt: null })
    expect(accountsBegunWith(handedOn, profiles, { tiktok: 'new' }).tiktok).toBe(account)
  },
)
