import { expect, test } from 'vitest'
import type { ListedPublication } from './listed-publication.ts'
import {
  channelSteps,
  channelsAnew,
  isOutdated,
  isSeenTo,
  isSettledSince,
  postState,
  postSteps,
  renewal,
  stillWaits,
  whyNot,
} from './post-steps.ts'

const live = {
  status: 'published',
  url: 'https://www.tiktok.com/@me/photo/74',
  confirmation: 'verified-post',
}
const aPost = (fields: Partial<ListedPublication> = {}): ListedPublication => ({
  id: 'p1',
  fingerprint: 'f1',
  transport: 'desktop',
  status: 'ready',
  channels: { tiktok: { status: 'ready' } },
  ...fields,
})
const stopped = { status: 'blocked', startedAt: '2026-12-01T10:00:00Z' }
const at = '2026-12-02T10:00:00Z'
const planned = (state: 'scheduled' | 'missed') => ({
  planned: { id: 'j', state, slotAt: at },
  scheduledAt: at,
  scheduleMode: 'auto-at-slot',
})

const aShort = { youtubeEnabled: true, youtube: { status: 'waiting-social' } }

test.each<[string, Partial<ListedPublication>, string, string[]]>([
  ['prepared', {}, 'waiting', ['send', 'plan', 'again', 'trash']],
  ['planned', { status: 'scheduled', ...planned('scheduled') }, 'planned', ['plan', 'cancel', 'again']],
  [
    'planned, with nobody signed in to its account',
    { status: 'scheduled', ...planned('scheduled'), signedOut: ['tiktok'] },
    'signed-out',
    ['reconnect', 'plan', 'cancel', 'again'],
  ],
  [
    'planned with a Short whose channel was exchanged',
    { status: 'scheduled', ...planned('scheduled'), ...aShort, signedOut: ['youtube'], shortExchanged: true },
    'planned',
    ['renew', 'cancel', 'plan', 'again'],
  ],
  ['not sent at its time', { ...planned('missed') }, 'missed', ['plan', 'send', 'cancel', 'again', 'trash']],
  [
    'not sent at its time, with other texts written since',
    { ...planned('missed'), hasEarlierTexts: true },
    'missed',
    ['renew', 'plan', 'send', 'cancel', 'again', 'trash'],
  ],
  ['edited since', { slideshow: 'edited' }, 'changed', ['renew', 'again', 'trash']],
  ['with slides that a channel has already', { slideshow: 'posted' }, 'posted', ['renew', 'again', 'trash']],
  [
    'edited since, and planned',
    { slideshow: 'edited', ...planned('scheduled') },
    'changed',
    ['renew', 'cancel', 'again', 'trash'],
  ],
  [
    'planned for an account that has another name now',
    { slideshow: 'renamed', ...planned('scheduled') },
    'changed',
    ['renew', 'cancel', 'again', 'trash'],
  ],
  [
    'stopped for the same reason',
    { ...stopped, channels: { tiktok: { status: 'blocked', issue: { code: 'account-renamed' } } } },
    'blocked',
    ['look', 'again', 'trash'],
  ],
  [
    'stopped because its pictures are gone',
    { ...stopped, channels: { tiktok: { status: 'blocked', issue: { code: 'slides-missing' } } } },
    'blocked',
    ['look', 'again', 'trash'],
  ],
  [
    'refused by the platform',
    { ...stopped, channels: { tiktok: { status: 'blocked' } } },
    'blocked',
    ['continue', 'plan', 'look', 'again', 'trash'],
  ],
  [
    'stopped before another channel had its turn, for want of an account',
    {
      ...stopped,
      channels: {
        tiktok: { status: 'ready' },
        instagram: { status: 'blocked', issue: { code: 'login', kind: 'reconnect', message: '' } },
      },
    },
    'blocked',
    ['reconnect', 'continue', 'plan', 'look', 'again', 'trash'],
  ],
  [
    'stopped by its owner',
    { ...stopped, channels: { tiktok: { status: 'blocked', cancelled: true } } },
    'cancelled',
    ['continue', 'plan', 'again', 'trash'],
  ],
  [
    'stopped, and brought there by another post since',
    {
      ...stopped,
      takenChannels: ['tiktok'],
      channels: { tiktok: { status: 'blocked' }, instagram: { status: 'blocked' } },
    },
    'posted',
    ['continue', 'plan', 'look', 'again', 'trash'],
  ],
  [
    'about to go on, with a Short that waits for it',
    { startedAt: at, youtubeEnabled: true, youtube: { status: 'rendered-waiting-social' } },
    'waiting',
    ['send', 'plan'],
  ],
  ['replaced', { status: 'blocked', replacedBy: 'p2' }, 'replaced', ['trash']],
  ['replaced in an earlier version', { status: 'blocked' }, 'replaced', ['trash']],
  ['in the trash', { trashedAt: '2026-12-01T10:00:00Z' }, 'trashed', ['restore']],
  ['on its way', { status: 'publishing' }, 'preparing', ['stop']],
  ['live', { status: 'published', channels: { tiktok: live } }, 'confirmed', ['look', 'again', 'trash']],
  [
    'unclear',
    { status: 'uncertain', channels: { tiktok: { status: 'uncertain' } } },
    'unknown',
    ['look', 'link', 'again', 'trash'],
  ],
])('a post that is %s', (_name, fields, state, steps) => {
  const post = aPost(fields)
  expect([postState(post, 'tiktok'), postSteps(post)]).toEqual([state, steps])
})

test('the new version of a post that is out on one channel is for the other', () => {
  const channels = { tiktok: live, instagram: { status: 'ready' } }
  expect(renewal(aPost({ status: 'scheduled', slideshow: 'edited', channels })).channels).toEqual([
    'instagram',
  ])
})

test.each(['uploading', 'processing', 'uploaded', 'upload-ambiguous'])(
  'the new version of a post whose Short is %s is not for YouTube alone',
  (status) => {
    const youtube = { status, providerVideoId: 'v' }
    const post = aPost({ status: 'published', channels: { tiktok: live }, youtubeEnabled: true, youtube })
    expect(renewal(post).channels).toEqual([])
  },
)

test('beside an unclear channel, the one whose turn never came goes on', () => {
  const channels = { tiktok: { status: 'uncertain' }, instagram: { status: 'ready' } }
  const post = aPost({ ...stopped, status: 'uncertain', channels })
  expect(channelSteps(post, 'instagram')).toContain('continue')
  expect(channelSteps(post, 'tiktok')).not.toContain('continue')
  expect(whyNot(post, 'continue')).toBeNull()
})

test('whoever sends a post that another device has just planned reads so, and not that it may be out', () => {
  const post = aPost({ status: 'scheduled', ...planned('scheduled') })
  expect(whyNot(post, 'send')?.message).toBe('Dieser Post ist schon geplant.')
})

test('a channel that was refused goes on while the Short beside it is being made', () => {
  const youtube = { status: 'rendering' }
  const post = aPost({
    ...stopped,
    channels: { tiktok: { status: 'blocked' } },
    youtubeEnabled: true,
    youtube,
  })
  expect(channelSteps(post, 'tiktok')).toContain('continue')
  expect(whyNot(post, 'continue', ['tiktok'])).toBeNull()
})

const alone = { status: 'youtube-only', startedAt: null, channels: {}, youtubeStartPolicy: null }
test.each([
  ['made after the others are out', { status: 'rendering' }, {}, true],
  ['that waits for its turn', { status: 'rendered-waiting-social' }, {}, true],
  ['sent alone, while another one is made', { status: 'queued' }, alone, true],
  ['released again after a stop', { status: 'queued' }, { ...alone, cancelledAt: at }, true],
  ['released so once it was made', { status: 'rendered-waiting-social' }, { cancelledAt: at }, true],
  ['released so, and sent alone', { status: 'rendered-waiting-social' }, { ...alone, cancelledAt: at }, true],
  ['on its way', { status: 'uploading' }, {}, true],
  ['that is being stopped', { status: 'uploading', stopping: true }, {}, false],
  ['that waits for a word', { status: 'waiting-social' }, { youtubeStartPolicy: null }, false],
  ['that is out', { status: 'processing' }, {}, false],
])('a Short %s can be stopped by itself', (_name, youtube, more, isOffered) => {
  const sent = { status: 'published', startedAt: at, channels: { tiktok: live } }
  const post = aPost({
    ...sent,
    youtubeEnabled: true,
    youtubeStartPolicy: 'after-social-attempts',
    youtube,
    ...more,
  })
  expect([postSteps(post).includes('stop'), whyNot(post, 'stop') === null]).toEqual([isOffered, isOffered])
})

test('a Short that failed after its owner had released it again says so, and one in line is not sent twice', () => {
  const post = aPost({ ...alone, youtubeOnlyPreparation: true, youtubeEnabled: true, cancelledAt: at })
  const failed = { status: 'failed', failurePhase: 'before-upload' }
  expect(postState({ ...post, youtube: failed }, 'youtube')).toBe('blocked')
  expect(postState({ ...post, youtube: { ...failed, cancelled: true } }, 'youtube')).toBe('cancelled')
  const made = { status: 'rendered-waiting-social' }
  expect(postSteps({ ...post, youtube: made })).not.toContain('send')
  expect(postSteps({ ...post, youtube: { ...made, cancelled: true } })).toContain('send')
  const besideTikTok = { ...stopped, status: 'uncertain', channels: { tiktok: { status: 'uncertain' } } }
  expect(channelSteps(aPost({ ...besideTikTok, youtubeEnabled: true, youtube: made }), 'youtube')).toEqual([
    'stop',
    'again',
    'trash',
  ])
})

test.each([
  ['prepared and never sent', {}, true],
  ['that shows the present slides', { isEarlierFilm: false }, false],
  ['stopped', { youtube: { status: 'rendered-waiting-social', cancelled: true } }, true],
  ['in line', { youtube: { status: 'queued' } }, false],
  ['that is to be sent again', { youtubeOnlyRepublish: true }, false],
  ['that missed the time of its post', { scheduleMode: 'auto-at-slot' }, false],
])('whether a Short alone, %s, gives way to the changed film', (_name, more, givesWay) => {
  const prepared = { ...alone, ...aShort, youtubeOnlyPreparation: true, isEarlierFilm: true }
  expect(isOutdated(aPost({ ...prepared, ...more }))).toBe(givesWay)
})

test('a Short that was stopped with the others goes out by itself', () => {
  const post = aPost({
    ...stopped,
    cancelledAt: '2026-12-01T10:01:00Z',
    youtubeEnabled: true,
    channels: { tiktok: { status: 'blocked', cancelled: true } },
    youtube: { status: 'waiting-social' },
  })
  expect(channelSteps(post, 'youtube')).toContain('send')
  const made = { ...post, youtube: { status: 'rendered-waiting-social', cancelled: true } }
  expect(postSteps(made)).toContain('trash')
  expect(channelSteps(made, 'youtube')).toContain('send')
  // Its owner has said so, and it waits for its turn.
  const released = { ...post, youtube: { status: 'rendered-waiting-social' } }
  expect(channelSteps(released, 'youtube')).not.toContain('send')
  // The post's own button would send the others.
  expect(postSteps(post)).not.toContain('send')
})

test('a post waits for the account of a channel that it has not reached, until a newer one has', () => {
  const channels = { tiktok: live, instagram: { status: 'blocked' } }
  const post = aPost({ ...stopped, draftId: 'd', createdAt: at, channels })
  const newer = aPost({
    id: 'p2',
    draftId: 'd',
    createdAt: '2026-12-03T10:00:00Z',
    status: 'published',
    channels: { instagram: { ...live, url: 'https://www.instagram.com/p/Cabc123/' } },
  })
  const waits = (channel: string, posts: ListedPublication[]) => stillWaits(post, channel, posts)
  expect([waits('tiktok', [post]), waits('instagram', [post]), waits('instagram', [newer, post])]).toEqual([
    false,
    true,
    false,
  ])
})

test.each([
  { newer: 'went to the same account', to: 'my.shop', isSettled: true },
  { newer: 'went to the second account', to: 'second.shop', isSettled: false },
  {
    newer: 'took it to another account',
    to: 'second.shop',
    more: { republishSourceFingerprint: 'f1' },
    isSettled: true,
  },
  {
    newer: 'went to the account that replaced its own',
    to: 'second.shop',
    issue: { code: 'account-replaced' },
    isSettled: true,
  },
])('what was refused is settled once a post $newer: $isSettled', ({ to, more, issue, isSettled }) => {
  const toAccount = (expectedHandle: string) => ({ accountTargets: { tiktok: { expectedHandle } } })
  const channels = { tiktok: { status: 'blocked', ...(issue && { issue }) } }
  const refused = aPost({ ...stopped, ...toAccount('my.shop'), draftId: 'd', createdAt: at, channels })
  const newer = aPost({
    ...toAccount(to),
    ...more,
    id: 'p2',
    draftId: 'd',
    createdAt: '2026-12-03T10:00:00Z',
    status: 'published',
    channels: { tiktok: live },
  })
  expect(isSettledSince(refused, [newer, refused])).toBe(isSettled)
  expect(stillWaits(refused, 'tiktok', [newer, refused])).toBe(!isSettled)
})

test.each([
  { left: 'refused', status: 'blocked', newer: 'scheduled' as const, isSeen: true },
  { left: 'refused', status: 'blocked', newer: 'missed' as const, isSeen: false },
  { left: 'perhaps sent', status: 'uncertain', newer: 'scheduled' as const, isSeen: false },
])('what was $left needs nobody once it is planned anew and $newer: $isSeen', ({ status, newer, isSeen }) => {
  const post = aPost({ ...stopped, draftId: 'd', createdAt: at, channels: { tiktok: { status } } })
  const next = aPost({
    id: 'p2',
    draftId: 'd',
    createdAt: '2026-12-03T10:00:00Z',
    status: 'scheduled',
    ...planned(newer),
  })
  expect([isSeenTo(post, [next, post]), isSettledSince(post, [next, post])]).toEqual([isSeen, false])
})

test('a Short that is refused each time it is tried asks for its owner once', () => {
  const failed = { status: 'failed', failurePhase: 'before-upload' }
  const fields = { ...aShort, draftId: 'd', youtube: failed }
  const post = aPost({ ...fields, status: 'published', createdAt: at, channels: { tiktok: live } })
  const again = aPost({
    ...fields,
    id: 'p2',
    status: 'youtube-only',
    createdAt: '2026-12-03T10:00:00Z',
    channels: {},
  })
  expect([post, again].map((each) => isSeenTo(each, [again, post]))).toEqual([true, false])
})

test('a post that was deleted on one channel is made anew for that one, until a newer one may be there', () => {
  const deleted = { ...live, deletedAt: at }
  const post = aPost({
    ...{ status: 'published', draftId: 'd', createdAt: at },
    channels: { tiktok: live, instagram: deleted },
  })
  expect(channelSteps(post, 'tiktok')).toContain('deleted')
  expect(channelSteps(post, 'instagram')).toContain('found')
  const next = (status: string) =>
    aPost({ id: 'p2', draftId: 'd', createdAt: '2026-12-03T10:00:00Z', channels: { instagram: { status } } })
  expect(channelsAnew(post, [post])).toEqual(['instagram'])
  expect(channelsAnew(post, [next('ready'), post])).toEqual(['instagram'])
  expect(channelsAnew(post, [next('uncertain'), post])).toEqual([])
  expect(channelsAnew(post, [next('uncertain'), post], ['tiktok', 'instagram'])).toEqual(['tiktok'])
})

test('a post that TikTok took down while it reviewed it can be said to be gone, and is corrected there alone', () => {
  const url = 'https://www.tiktok.com/@my.shop/photo/7'
  const verification = { source: 'tiktok-studio-row', captionMatched: true, underReview: true, url }
  const accepted = {
    status: 'pending-review',
    confirmation: 'verified-pending-post',
    contentMatched: true,
    url,
  }
  const postWith = (tiktok: object) =>
    aPost({ status: 'uncertain', draftId: 'd', createdAt: at, channels: { tiktok, instagram: live } })
  expect(channelSteps(postWith({ ...accepted, verification }), 'tiktok')).toContain('deleted')
  expect(channelSteps(postWith(accepted), 'tiktok')).not.toContain('deleted')
  const gone = postWith({ ...accepted, verification, deletedAt: at })
  expect([channelSteps(gone, 'tiktok')[0], channelsAnew(gone, [gone])]).toEqual(['found', ['tiktok']])
})

test('what goes out on time by itself never comes before a channel that may have its post already', () => {
  const channels = { tiktok: { status: 'ready' }, instagram: { status: 'uncertain' } }
  const post = aPost({ ...stopped, status: 'scheduled', channels, ...planned('scheduled') })
  expect(postSteps(post)[0]).toBe('look')
})
