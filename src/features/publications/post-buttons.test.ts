import { randomUUID } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { createYoutubeAccounts } from '../../../server/youtube/youtube-accounts.ts'
import { type Outcome, sendAsDesktop } from '../../../tests/support/desktop-in-page.ts'
import { makePost, newTitle, planPost } from '../../../tests/support/make-post.ts'
import { aReviewedRequest } from '../../../tests/support/publishing.ts'
import { type RunningService, startService } from '../../../tests/support/start-service.ts'
import { readPublicationHistory } from '../../clients/publication-history-client.ts'
import {
  dispatchRepublish,
  preselectedRepublishChannels,
  resumePublicationRequest,
  sendRequest,
  validateResumedPublication,
} from '../../clients/publication-recovery.ts'
import type { AccountPreflight } from '../../models/bridge/account-types.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import { CONFIRMATIONS } from '../../models/publishing/confirmations.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import {
  channelSteps,
  type PostState,
  type PostStep,
  postState,
  postSteps,
  renewal,
} from '../../models/publishing/post-steps.ts'
import { newsUntil } from '../../models/publishing/publication-evidence.ts'
import { openPostAccount } from '../channels/open-account-page.ts'
import { actOnPost, isPostAction, type PostAction } from './post-actions.ts'

interface State {
  state: string
  /** What TikTok and Instagram made of it; without that, it is only prepared. */
  sent?: readonly [Outcome, Outcome]
  /** What its owner has done since. */
  since?: (post: Made) => Promise<unknown>
  offers: readonly PostStep[]
  /** How it stands on both channels after each button. */
  after: Partial<Record<Button, readonly [PostState, PostState]>>
}
type Button = PostAction | keyof typeof choices
type Made = Awaited<ReturnType<typeof makePost>>

let service: RunningService
const ask = async (path: string, body?: object) => {
  const reply = await service.request(`/api/${path}`, { body })
  expect(reply.status, JSON.stringify(reply.body)).toBeLessThan(300)
  return reply.body
}
const plan = ({ post }: Made) => planPost(service, post)
async function edit({ draftId }: Made): Promise<void> {
  const draft = await ask(`drafts/${draftId}`)
  const [first, ...others] = draft.slides
  await ask('drafts', { ...draft, slides: [{ ...first, title: 'Neu' }, ...others] })
}

const rewrite = ({ draftId }: Made) =>
  ask(`drafts/${draftId}/publish-copy`, { edit: { tiktok: 'Frisch um sieben.' } })

/** The service's clock goes so far ahead as this file says. */
const clock = join(tmpdir(), `clock-${randomUUID()}`)
let aheadMs = 0
/** Its time passes while the computer sleeps. */
async function miss({ post }: Made): Promise<void> {
  const slotAt = new Date(Date.now() + aheadMs + 2 * 60_000).toISOString()
  const { id: publicationId, reviewToken } = post
  await ask('schedule/jobs', { publicationId, reviewToken, slotAt, idempotencyKey: randomUUID() })
  aheadMs += 20 * 60_000
  await writeFile(clock, String(aheadMs))
  await expect.poll(() => read(post.id)).toMatchObject({ planned: { state: 'missed' } })
}

const OWN = 'loma.mornings'
/** The accounts of the desktop program. */
let profiles = (['tiktok', 'instagram'] as const).map((platform) => ({
  id: `own-${platform}`,
  platform,
  workspaceId: 'main',
  expectedHandle: OWN,
}))
let tellPage = async (_news: AccountPreflight) => {}
/** Somebody else signs in to TikTok, or nobody is any more. */
async function signIn(handle: string | null): Promise<void> {
  const [tiktok, instagram] = profiles as [(typeof profiles)[0], (typeof profiles)[0]]
  const own = { ...tiktok, expectedHandle: handle ?? tiktok.expectedHandle }
  profiles = [own, instagram]
  const status = handle ? ('connected' as const) : ('login-required' as const)
  const check = { ...own, profileId: own.id, handle, status, checkedAt: new Date().toISOString() }
  await tellPage({ workspaceId: 'main', revision: 1, profiles: [check], pendingProfileIds: [] })
}

const publishPublication = (request: { publicationId: string }) =>
  sendAsDesktop(service, request, { tiktok: 'published', instagram: 'published' })
const start = ({ post }: Made) =>
  ask(`publications/${post.id}/desktop-start`, sendRequest(post as ListedPublication, 'main'))
const stop = async (made: Made) => {
  await start(made)
  await actOnPost(await read(made.post.id), 'stop')
}

/** For the accounts of now. */
function review(draftId: unknown, wish: JsonRecord): Promise<JsonRecord> {
  const byChannel = <Value>(of: (own: (typeof profiles)[0]) => Value) =>
    Object.fromEntries(profiles.map((own) => [own.platform, of(own)]))
  return aReviewedRequest({
    draftId,
    tiktokTitle: newTitle(),
    accountTargets: byChannel(({ id, expectedHandle }) => ({ profileId: id, expectedHandle })),
    connectedAccounts: byChannel(({ expectedHandle }) => [expectedHandle]),
    youtubeChannelId,
    ...wish,
  })
}

let youtubeChannelId: string | undefined
/** What is stored once somebody has signed in there. */
async function connectYoutube(channelId: string): Promise<void> {
  const registry = createYoutubeAccounts({ data: service.data })
  registry.connectVerified({ channelId, title: channelId, credentialId: `youtube-${randomUUID()}` })
  registry.select(channelId)
  youtubeChannelId = channelId
}

/** What is chosen on the way: as most people do. */
const choices = {
  /** One channel at a time. */
  async continue(post: ListedPublication) {
    const channel = ['tiktok', 'instagram'].find((one) => channelSteps(post, one).includes('continue'))!
    const path = `publications/${post.id}/desktop-resume`
    const answer = await ask(path, resumePublicationRequest(post, channel, 'main')!)
    const resumed = validateResumedPublication(answer, post, channel, 'main')
    await publishPublication(sendRequest(resumed, 'main') as { publicationId: string })
  },
  async again(source: ListedPublication) {
    const posts = await readPublicationHistory({ force: true })
    await dispatchRepublish({
      source,
      channels: preselectedRepublishChannels(source, posts),
      requestId: randomUUID(),
      knownUntil: newsUntil(posts),
      workspaceId: 'main',
      request: ask,
      publishNative: publishPublication as never,
      isCurrent: () => true,
    })
  },
  /** Reviews the slideshow as it is now, for the accounts of now, and plans it. */
  async renew(post: ListedPublication) {
    const { channels = [] } = renewal(post)
    const request = await review(post.draftId, {
      channels: channels.filter((channel) => channel !== 'youtube'),
      youtubeEnabled: channels.includes('youtube'),
    })
    await planPost(service, await ask('publications', request), 2)
  },
  /** The desktop program has read the post that its owner named. */
  async link({ id, fingerprint, startedAt, accountTargets }: ListedPublication) {
    const { profileId, expectedHandle: account } = accountTargets!.tiktok!
    const second = BigInt(Math.ceil(Date.parse(startedAt!) / 1000))
    // Two posts of the same second are still two.
    const number = (second << 32n) + BigInt(Number.parseInt(id.slice(0, 6), 16))
    const url = `https://www.tiktok.com/@${account}/photo/${number}`
    const verification = { source: 'linked-post-readback', accountMatched: true, captionMatched: true }
    const proof = { confirmed: true, contentMatched: true, signal: 'verified-post', verification }
    const receipt = { ...proof, account, profileId, url }
    await ask(`publications/${id}/link-post`, {
      ...{ workspaceId: 'main', platform: 'tiktok', fingerprint },
      ...{ source: 'pasted', url, receipt },
    })
  },
  reconnect: (post: ListedPublication) => openPostAccount(post, 'tiktok'),
}
const press = (post: ListedPublication, button: Button): Promise<unknown> =>
  isPostAction(button) ? actOnPost(post, button) : choices[button](post)

const postOnTikTok = ({ draftId }: Made) =>
  makePost(service, newTitle(), {
    draftId,
    channels: ['tiktok'],
    sent: { tiktok: 'published', instagram: 'published' },
  })

const states: State[] = [
  // The first, for all posts on this TikTok have one address, and a review takes none that is known.
  {
    state: 'under review',
    sent: ['review', 'refused'],
    offers: ['continue', 'plan', 'look', 'again', 'trash'],
    after: { continue: ['review', 'confirmed'] },
  },
  {
    state: 'prepared',
    offers: ['send', 'plan', 'again', 'trash'],
    after: {
      send: ['confirmed', 'confirmed'],
      plan: ['planned', 'planned'],
      trash: ['trashed', 'trashed'],
    },
  },
  {
    state: 'prepared, and edited since',
    since: edit,
    offers: ['renew', 'again', 'trash'],
    after: { trash: ['trashed', 'trashed'] },
  },
  {
    state: 'prepared, and its slideshow thrown away since',
    since: ({ draftId }) => ask('drafts/trash', { id: draftId, trashed: true }),
    offers: ['again', 'trash'],
    after: { trash: ['trashed', 'trashed'] },
  },
  {
    state: 'prepared, and posted on TikTok alone since',
    since: postOnTikTok,
    offers: ['send', 'plan', 'again', 'trash'],
    after: { send: ['inactive', 'confirmed'], plan: ['inactive', 'planned'] },
  },
  {
    state: 'planned',
    since: plan,
    offers: ['plan', 'cancel', 'again'],
    after: { cancel: ['waiting', 'waiting'] },
  },
  {
    state: 'planned, and edited since',
    since: (made) => plan(made).then(() => edit(made)),
    offers: ['renew', 'cancel', 'again'],
    after: { cancel: ['changed', 'changed'], renew: ['replaced', 'replaced'] },
  },
  {
    state: 'replaced by its new version',
    since: async (made) => {
      await edit(made)
      await choices.renew(await read(made.post.id))
    },
    offers: ['trash'],
    after: { trash: ['trashed', 'trashed'] },
  },
  {
    state: 'planned, and its texts rewritten since',
    since: (made) => plan(made).then(() => rewrite(made)),
    offers: ['plan', 'cancel', 'renew', 'again'],
    after: { cancel: ['waiting', 'waiting'] },
  },
  {
    state: 'planned, and its account signed out since',
    since: (made) => plan(made).then(() => signIn(null)),
    offers: ['reconnect', 'plan', 'cancel', 'again'],
    after: { reconnect: ['planned', 'planned'] },
  },
  {
    state: 'planned, and its account exchanged since',
    since: (made) => plan(made).then(() => signIn('loma.evenings')),
    offers: ['renew', 'cancel', 'again'],
    after: { renew: ['replaced', 'replaced'] },
  },
  {
    state: 'planned, and its YouTube channel exchanged since',
    since: async (made) => {
      await connectYoutube('UCmornings1234')
      const short = { youtubeEnabled: true, youtubeStartPolicy: 'after-social-attempts' }
      made.post = await ask('publications', await review(made.draftId, short))
      await plan(made)
      await ask('youtube-accounts', { action: 'unlink', channelId: 'UCmornings1234' })
      await connectYoutube('UCevenings1234')
    },
    offers: ['renew', 'cancel', 'plan', 'again'],
    after: { renew: ['replaced', 'replaced'] },
  },
  {
    state: 'missed',
    since: miss,
    offers: ['plan', 'send', 'cancel', 'again', 'trash'],
    after: { plan: ['planned', 'planned'], send: ['confirmed', 'confirmed'] },
  },
  {
    state: 'being sent',
    since: start,
    offers: ['stop'],
    after: { stop: ['cancelled', 'cancelled'] },
  },
  {
    state: 'stopped',
    since: stop,
    offers: ['continue', 'plan', 'again', 'trash'],
    after: { continue: ['confirmed', 'cancelled'] },
  },
  {
    state: 'refused',
    sent: ['refused', 'refused'],
    offers: ['continue', 'plan', 'look', 'again', 'trash'],
    after: { plan: ['planned', 'planned'], again: ['posted', 'posted'] },
  },
  // What another post has brought there never goes out twice.
  {
    state: 'refused, and already posted on TikTok since',
    sent: ['refused', 'refused'],
    since: postOnTikTok,
    offers: ['continue', 'plan', 'look', 'again', 'trash'],
    after: { plan: ['posted', 'planned'] },
  },
  {
    state: 'half live',
    sent: ['published', 'refused'],
    offers: ['continue', 'plan', 'look', 'again', 'trash'],
    after: { plan: ['confirmed', 'planned'], continue: ['confirmed', 'confirmed'] },
  },
  {
    state: 'live',
    sent: ['published', 'published'],
    offers: ['look', 'again', 'trash'],
    after: { trash: ['trashed', 'trashed'] },
  },
  // What may be out is never sent again with the rest.
  {
    state: 'unclear',
    sent: ['unclear', 'refused'],
    offers: ['continue', 'plan', 'look', 'link', 'again', 'trash'],
    after: {
      plan: ['unknown', 'planned'],
      link: ['confirmed', 'blocked'],
      continue: ['unknown', 'confirmed'],
      again: ['unknown', 'posted'],
    },
  },
  {
    state: 'unclear, and said to be posted by hand since',
    sent: ['unclear', 'refused'],
    async since({ post }) {
      const { fingerprint } = await read(post.id)
      const report = { platform: 'tiktok', fingerprint, confirm: CONFIRMATIONS.postedByHand }
      await ask(`publications/${post.id}/manual-report`, report)
    },
    offers: ['continue', 'plan', 'look', 'link', 'again', 'trash'],
    after: { plan: ['manual', 'planned'], link: ['confirmed', 'blocked'] },
  },
  {
    state: 'live, and deleted on both platforms since',
    sent: ['published', 'published'],
    async since({ post }) {
      const { fingerprint } = await read(post.id)
      await ask(`publications/${post.id}/report-deleted`, { fingerprint, confirm: CONFIRMATIONS.allDeleted })
    },
    offers: ['again', 'trash'],
    after: { trash: ['trashed', 'trashed'] },
  },
  {
    state: 'looked for',
    sent: ['sought', 'refused'],
    offers: ['continue', 'plan', 'look', 'link', 'cancel', 'again', 'trash'],
    after: {
      plan: ['checking', 'planned'],
      cancel: ['unknown', 'blocked'],
      continue: ['checking', 'confirmed'],
    },
  },
  {
    state: 'thrown away',
    since: ({ post }) => ask('publications/trash', { ids: [post.id], trashed: true }),
    offers: ['restore'],
    after: { restore: ['waiting', 'waiting'] },
  },
]

beforeAll(async () => {
  const movedClock = fileURLToPath(new URL('../../../scripts/live/moved-clock.ts', import.meta.url))
  service = await startService({ env: { NODE_OPTIONS: `--import=${movedClock}`, MOVED_CLOCK: clock } })
  const { fetch } = globalThis
  vi.stubGlobal('fetch', (address: string | URL, init?: RequestInit) => {
    const { pathname, search } = new URL(address, service.url)
    return fetch(service.url + pathname + search, init)
  })
  const vazuvedDesktop = {
    publishPublication,
    listAccountProfiles: async () => ({ profiles }),
    onAccountPreflight: (hear: typeof tellPage) => {
      tellPage = hear
    },
    openAccountProfile: async () => {
      await signIn(OWN)
      return { status: 'connected' }
    },
  }
  vi.stubGlobal('window', Object.assign(new EventTarget(), { vazuvedDesktop }))
  vi.stubGlobal('history', { state: null })
  vi.stubGlobal('location', new URL(`${service.url}/#published-library`))
  const times = { timezone: 'UTC', weekdays: [0, 1, 2, 3, 4, 5, 6], times: ['09:00', '12:00', '18:00'] }
  for (const channel of ['tiktok', 'instagram']) await ask('schedule/rhythm', { channel, ...times, cap: 20 })
  await readPublicationHistory()
})
beforeEach(() => signIn(OWN))
afterAll(async () => {
  vi.unstubAllGlobals()
  await service.stop()
  await rm(clock, { force: true })
})

/** As the pages have it, which also know its accounts. */
const read = async (id: string): Promise<ListedPublication> =>
  (await readPublicationHistory({ force: true })).find((post) => post.id === id)!

async function reach({ sent, since }: State): Promise<ListedPublication> {
  const [tiktok, instagram] = sent ?? []
  const made = await makePost(service, newTitle(), {
    sent: tiktok && instagram && { tiktok, instagram },
  })
  await since?.(made)
  return read(made.post.id)
}

const rows = states.flatMap((row) =>
  Object.entries(row.after).map(([button, stands]) => ({ ...row, button: button as Button, stands })),
)

test.each(rows)('a post that is $state: $button', async ({ button, stands, ...state }) => {
  const post = await reach(state)
  expect(postSteps(post)).toEqual(state.offers)

  await press(post, button)

  const now = await read(post.id)
  expect(['tiktok', 'instagram'].map((channel) => postState(now, channel))).toEqual(stands)
  expect(postSteps(now), 'offered next').not.toEqual(state.offers)
})

test('a post that was refused goes on, or out once more, with its own texts, and says when others were written since', async () => {
  const refused = { state: 'refused', sent: ['refused', 'refused'], offers: [], after: {} } as const
  expect(await reach(refused)).not.toHaveProperty('hasEarlierTexts')
  const post = await reach({ ...refused, since: rewrite })
  expect(post).toHaveProperty('hasEarlierTexts', true)
  await press(post, 'again')
  const posts = await readPublicationHistory({ force: true })
  const repeated = posts.find(({ republishOf }) => republishOf === post.id)
  expect(repeated).toMatchObject({ status: 'published', hasEarlierTexts: true })
})

test('a planned post lacks nothing that was written for another channel', async () => {
  const made = await makePost(service, newTitle(), { channels: ['tiktok'] })
  const write = (edit: object) => ask(`drafts/${made.draftId}/publish-copy`, { edit })
  await write({ instagram: 'Auf Instagram zeigen wir, wie er geröstet wird.' })
  expect(await read(made.post.id)).not.toHaveProperty('hasEarlierTexts')
  await write({ hashtags: '#kaffee #morgens' })
  expect(await read(made.post.id)).toHaveProperty('hasEarlierTexts', true)
})
