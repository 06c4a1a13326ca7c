import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { MetricsMood, MetricsPlatform } from '../../../tests/support/platforms/metrics.ts'
import { type ResultsWorld, startResultsWorld } from '../../../tests/support/results-world.ts'
import {
  cancelMetricsFlow,
  connectMetrics,
  disconnectMetrics,
  readResults,
  refreshResults,
  syncResults,
} from '../../clients/results-client.ts'
import { activeWorkspaceId, setActiveWorkspace } from '../../clients/workspace-scope.ts'
import { CONFIRMATIONS } from '../../models/publishing/confirmations.ts'
import { channelSteps } from '../../models/publishing/post-steps.ts'
import { metricOf } from '../../models/results/result-types.ts'
import { filterPosts, isForeignAccount, type ResultsFilters } from '../../models/results/results-model.ts'
import { CHANNEL_STATUS, channelIssues, wayToNumbers } from '../../models/results/sync-status.ts'

let world: ResultsWorld
beforeAll(async () => {
  const { fetch } = globalThis
  vi.stubGlobal('fetch', (address: URL | string, init: RequestInit = {}) => {
    const { port, pathname, search } = new URL(address)
    return fetch(port === '4318' ? world.service.url + pathname + search : address, init)
  })
  world = await startResultsWorld()
})
afterAll(async () => {
  vi.unstubAllGlobals()
  await world.end()
})

type Event =
  | 'connect'
  | 'begin to connect'
  | 'disconnect'
  | 'open the page'
  | 'sync'
  /** The account posts, by hand or through the program. */
  | 'post'
  | 'publish'
  | 'publish as somebody else'
  | 'publish from another brand'
  | 'publish with an unclear end'
  | 'publish anew'
  /** Instagram says that it is out, but not where. */
  | 'publish without an address'
  /** From before the account was a professional one: Instagram has no numbers of it, and refuses the question. */
  | 'have an early post'
  /** On the platform. */
  | 'delete'
  | 'report deleted'
  | 'trash'
  /** The platform no longer answers as it should. */
  | Exclude<MetricsMood, undefined | 'silent'>

type Button = 'connect' | 'sync' | 'settings' | 'retry' | 'include' | 'check'

interface State {
  since: readonly Event[]
  /** Only there. */
  on?: readonly MetricsPlatform[]
  /** The views of each post. */
  shows?: readonly (number | undefined)[]
  /** Beside "Refresh". */
  offers?: readonly Button[]
  /** Why there are no newer ones. */
  says?: string
  /** What it shows once the platform is well and has counted on, and everything offered was pressed. */
  becomes: readonly (number | undefined)[]
}

const ours = ['tiktok', 'instagram'] as const
const measured = ['connect', 'post', 'sync'] as const
const states: State[] = [
  // No numbers yet.
  { since: ['post'], offers: ['connect'], becomes: [1100] },
  { since: ['post', 'begin to connect'], on: ours, offers: ['connect'], becomes: [1100] },
  { since: ['post', 'connect'], offers: ['sync'], becomes: [1100] },
  { since: ['connect', 'sync'], becomes: [] },
  { since: ['publish'], on: ours, shows: [undefined], offers: ['connect'], becomes: [1100] },
  { since: ['publish', 'connect'], on: ours, shows: [1000], becomes: [1100] },
  // First ones, and older ones.
  { since: measured, shows: [1000], becomes: [1100] },
  {
    since: [...measured, 'garbled', 'sync'],
    shows: [1000],
    says: 'http',
    offers: ['retry'],
    becomes: [1100],
  },
  {
    since: [...measured, 'beside-the-point', 'sync'],
    shows: [1000],
    says: 'provider-error',
    offers: ['retry'],
    becomes: [1100],
  },
  {
    since: [...measured, 'busy', 'sync'],
    on: ['instagram'],
    shows: [1000],
    says: 'rate-limited',
    becomes: [1100],
  },
  {
    since: ['connect', 'publish without an address', 'sync'],
    on: ['instagram'],
    shows: [1000],
    becomes: [1100],
  },
  {
    since: ['connect', 'publish', 'have an early post', 'sync'],
    on: ['instagram'],
    shows: [1000, undefined],
    becomes: [1100, undefined],
  },
  {
    since: [...measured, 'made-private', 'sync'],
    on: ['instagram'],
    shows: [1000],
    says: 'personal-account',
    offers: ['retry'],
    becomes: [1100],
  },
  // The account is gone.
  {
    since: [...measured, 'signed-out', 'sync'],
    shows: [1000],
    says: 'reauth',
    offers: ['settings'],
    becomes: [1100],
  },
  { since: [...measured, 'disconnect'], on: ours, offers: ['connect'], becomes: [1100] },
  {
    since: ['connect', 'publish', 'open the page', 'disconnect'],
    on: ours,
    shows: [1000],
    offers: ['settings'],
    becomes: [1100],
  },
  {
    since: ['publish as somebody else', 'connect'],
    on: ['instagram'],
    shows: [undefined],
    offers: ['sync', 'settings'],
    becomes: [undefined],
  },
  // The post is gone.
  { since: [...measured, 'delete', 'sync'], becomes: [] },
  { since: [...measured, 'delete', 'sync', 'post', 'sync'], shows: [1000], becomes: [1100] },
  { since: ['connect', 'publish', 'sync', 'report deleted'], on: ours, becomes: [1100] },
  // It belongs to another brand.
  {
    since: ['publish from another brand', 'connect', 'sync'],
    on: ours,
    offers: ['include'],
    becomes: [1100],
  },
  // Nobody knows whether it is out.
  { since: ['publish with an unclear end'], on: ours, offers: ['connect', 'check'], becomes: [] },
  { since: ['publish with an unclear end', 'trash'], on: ours, offers: ['connect'], becomes: [] },
  {
    since: ['publish with an unclear end', 'publish anew'],
    on: ours,
    shows: [undefined],
    offers: ['connect'],
    becomes: [undefined],
  },
]

let lastId = 100
let id: string
const addressOf = {
  tiktok: 'https://www.tiktok.com/@loma/photo/',
  instagram: 'https://www.instagram.com/p/',
  youtube: '',
}

/** One of a brand's own posts, as it lies in the library. */
function publish(platform: MetricsPlatform, fields: object = {}, workspaceId = activeWorkspaceId()): void {
  const at = new Date(Date.now() - 5 * 86_400_000).toISOString()
  world.store.put('publication', {
    id: `post-${id}`,
    workspaceId,
    draftId: `draft-${id}`,
    title: 'Quiet mornings',
    fingerprint: `print-${id}`,
    createdAt: at,
    completedAt: at,
    status: 'published',
    captions: {},
    images: [],
    imageHashes: [],
    imagePaths: [],
    accountTargets: { [platform]: { profileId: 'p', expectedHandle: 'loma' } },
    channels: {
      [platform]: {
        status: 'published',
        confirmation: 'verified-post',
        url: addressOf[platform] + id,
        completedAt: at,
      },
    },
    manifest: { slides: [{ title: 'Quiet mornings' }] },
    ...fields,
  })
}

function post(platform: MetricsPlatform): void {
  const publishedAt = new Date(Math.floor(Date.now() / 1000) * 1000 - 5 * 86_400_000).toISOString()
  const more = platform === 'instagram' ? { shares: 8, saves: 7 } : {}
  world.platforms.posts.push({
    id,
    platform,
    title: 'Quiet mornings',
    publishedAt,
    views: 1000,
    likes: 70,
    comments: 5,
    ...more,
  })
}

async function happen(event: Event, platform: MetricsPlatform): Promise<unknown> {
  const brand = activeWorkspaceId()
  switch (event) {
    case 'connect':
      return world.connect(platform, brand)
    case 'begin to connect':
      return cancelMetricsFlow((await connectMetrics(platform)).id)
    case 'disconnect':
      return disconnectMetrics(platform)
    case 'open the page':
      return refreshResults()
    case 'sync':
      return syncResults([platform])
    case 'post':
      return post(platform)
    case 'publish':
      post(platform)
      return publish(platform)
    case 'publish as somebody else':
      return publish(platform, {
        accountTargets: { [platform]: { profileId: 'p', expectedHandle: 'somebody' } },
      })
    case 'publish from another brand':
      post(platform)
      return publish(platform, {}, 'main')
    case 'publish with an unclear end':
      return publish(platform, { status: 'uncertain', channels: { [platform]: { status: 'uncertain' } } })
    case 'delete':
      return world.platforms.remove(id)
    case 'report deleted':
      return world.ask(
        `/api/publications/post-${id}/report-deleted`,
        { fingerprint: `print-${id}`, confirm: CONFIRMATIONS.allDeleted },
        brand,
      )
    case 'trash':
      return world.ask('/api/publications/trash', { ids: [`post-${id}`], trashed: true }, brand)
    case 'publish without an address': {
      post(platform)
      const { title, publishedAt: completedAt } = world.platforms.posts[0]!
      const state = { status: 'published', confirmation: 'explicit-success', completedAt }
      return publish(platform, {
        captions: { [platform]: `${title}\n\n#calm` },
        channels: { [platform]: state },
      })
    }
    case 'have an early post': {
      const early = { ...world.platforms.posts[0]!, id: `${id}_early`, isEarly: true }
      world.platforms.posts.push(early)
      return publish(platform, {
        id: `early-${id}`,
        channels: {
          [platform]: {
            status: 'published',
            confirmation: 'verified-post',
            url: `${addressOf[platform]}${id}_early`,
            completedAt: early.publishedAt,
          },
        },
      })
    }
    case 'publish anew':
      return publish(platform, { id: `anew-${id}`, createdAt: new Date().toISOString() })
    default:
      world.platforms.moods[platform] = event
  }
}

/** What the page shows once it is open, and what it offers there. */
async function look(platform: MetricsPlatform, accounts: ResultsFilters['accounts'] = 'brand') {
  const { results } = await refreshResults()
  const { posts, platforms, attempted } = await readResults()
  const shown = filterPosts(posts, { period: 'all', accounts })
  const views = shown.map((post) => metricOf(post, 'views'))
  const isMeasured = views.some((value) => value !== undefined)
  const issue = channelIssues(platforms).find(({ channel }) => channel === platform)
  const isOfOthers = results[platform]?.status === 'account-mismatch'
  const offers: (Button | false | null | undefined)[] = [
    isMeasured ? issue && CHANNEL_STATUS[issue.status].action : wayToNumbers(platforms),
    isOfOthers && 'settings',
    posts.some(isForeignAccount) && accounts === 'brand' && 'include',
    attempted.some(({ status }) => status !== 'blocked') && 'check',
  ]
  // It still says of when they are.
  const says = platforms[platform]?.lastOkAt ? issue?.code : undefined
  return { views, says: says ?? undefined, offers: offers.filter(Boolean) }
}

/** What is pressed there leads to. */
async function press(button: Button, platform: MetricsPlatform): Promise<void> {
  if (button === 'check') {
    const { publications } = await world.ask('/api/publications', undefined, activeWorkspaceId())
    const post = publications.find((one: { id: string }) => one.id === `post-${id}`)
    expect(channelSteps(post, platform)).toContain('look')
  }
  if (button === 'connect' || button === 'settings') await happen('connect', platform)
}

for (const { since, on = [...ours, 'youtube' as const], shows = [], says, offers = [], becomes } of states) {
  test.each(on)(`%s: ${since.join(', ')}`, async (platform) => {
    const { posts, moods } = world.platforms
    posts.length = 0
    moods[platform] = undefined
    // Whose posts an account has tells which brand it belongs to.
    for (const { id: earlier } of world.store.list<{ id: string }>('publication'))
      world.store.removeDoc('publication', earlier)
    lastId += 1
    id = { tiktok: `7300000000000000${lastId}`, instagram: `Cabc_${lastId}`, youtube: `dQw4w9Wg${lastId}` }[
      platform
    ]
    setActiveWorkspace((await world.ask('/api/workspaces', { name: `Brand ${lastId}` })).workspace)
    for (const event of since) await happen(event, platform)
    expect(await look(platform)).toEqual({ views: shows, says, offers })

    moods[platform] = undefined
    for (const post of posts) post.views = 1100
    for (const button of offers) await press(button, platform)
    // "Refresh", and whatever asks the platform anew.
    await syncResults([platform])
    expect((await look(platform, offers.includes('include') ? 'all' : 'brand')).views).toEqual(becomes)
  })
}
