import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { AccountProfile } from '../../src/models/bridge/account-types.ts'
import { openStandin } from '../../tests/support/open-standin.ts'
import { type PlatformPages, startPlatformPages } from '../../tests/support/platform-pages.ts'
import { createTikTok, type FakeTikTok } from '../../tests/support/platforms/tiktok.ts'
import { program } from '../standin/program.ts'
import { createStudioMetricsView } from './index.ts'
import { createStudioMetricsSync, type StudioPayload, studioDate, studioRows } from './studio-metrics.ts'

openStandin()

const folder = mkdtempSync(join(tmpdir(), 'radarez-studio-'))
const file = join(folder, 'tiktok-studio-sync.json')
const now = new Date(2026, 9, 27, 12).getTime()
let platforms: PlatformPages
let tiktok: FakeTikTok
let sent: StudioPayload[]
let isBusy: boolean
/** What stands there instead of the list. */
let shown: string | undefined
let listed: readonly AccountProfile[]

beforeAll(async () => {
  platforms = await startPlatformPages(
    ['www.tiktok.com'],
    (_host, path) => shown ?? tiktok.page(path, 'my.shop') ?? 'TikTok',
  )
  program.switches.push(...platforms.switches)
})
afterAll(() => {
  platforms.close()
  rmSync(folder, { recursive: true, force: true })
})
beforeEach(() => {
  tiktok = createTikTok()
  sent = []
  isBusy = false
  shown = undefined
  rmSync(file, { force: true })
})

const profiles = ['tt-1', 'tt-2'].map((id) => ({
  id,
  workspaceId: 'main',
  platform: 'tiktok',
  expectedHandle: 'my.shop',
  partition: `persist:${id}`,
})) as AccountProfile[]

const start = (accounts = profiles.slice(0, 1), at = now, whileReading = () => {}) => {
  listed = accounts
  return createStudioMetricsSync({
    listProfiles: async () => listed,
    createView(...account) {
      whileReading()
      return createStudioMetricsView(...account)
    },
    async post(payload) {
      sent.push(payload)
      return { saved: payload.rows.length, matched: 1 }
    },
    busy: () => isBusy,
    file,
    now: () => at,
    pollMs: 20,
  })
}

function addPost(id: string, handle: string, views: string): void {
  tiktok.posts.push({
    id,
    handle,
    caption: `Post ${id.slice(-1)}: 5 quiet habits`,
    title: '',
    links: [],
    photos: 3,
    sound: '',
    isAiLabelled: true,
    underReview: false,
    numbers: { date: 'Oct 26, 8:59 PM', views, likes: '1,234', comments: '12' },
  })
}

test('the statistics page gives the numbers of the account that is signed in, once a day', async () => {
  addPost('7300000000000000001', 'my.shop', '1.2K')
  addPost('7300000000000000002', 'my.shop', '3M')
  const profileId = 'tt-1'
  expect(await start().run()).toEqual([{ profileId, status: 'ok', saved: 2, matched: 1 }])
  expect(sent[0]?.rows.map(({ views }) => views)).toEqual([3_000_000, 1200])
  expect(sent[0]).toMatchObject({ workspaceId: 'main', handle: 'my.shop' })
  expect(sent[0]?.rows[1]).toMatchObject({
    url: 'https://www.tiktok.com/@my.shop/video/7300000000000000001',
    caption: 'Post 1: 5 quiet habits',
    publishedAt: new Date(2026, 9, 26, 20, 59).toISOString(),
    likes: 1234,
    comments: 12,
  })

  const hours = (count: number) => now + count * 3_600_000
  expect(await start(undefined, hours(19)).run()).toEqual([{ profileId, status: 'fresh' }])
  expect(await start(undefined, hours(19)).run({ force: true })).toMatchObject([{ status: 'ok' }])
  expect(JSON.parse(readFileSync(file, 'utf8'))[profileId]).toMatchObject({ status: 'ok', okAt: hours(19) })
})

test('a post with few words or none is not named after who may see it, and "Day 3" is no date', async () => {
  for (const [place, caption] of ['', '🧼🫧', 'Day 3'].entries()) {
    addPost(`730000000000000000${place}`, 'my.shop', '12')
    Object.assign(tiktok.posts.at(-1)!, { caption, underReview: caption === 'Day 3' })
  }
  // What is under review is listed from the second time on.
  tiktok.page('/tiktokstudio/content', 'my.shop')
  await start().run()
  expect(sent[0]?.rows.map(({ caption }) => caption)).toEqual(['Day 3', '🧼🫧', ''])
  expect(sent[0]?.rows.map(({ publishedAt }) => publishedAt)).not.toContain(null)
})

for (const [what, other] of [
  ['without a description has no link, and lends its numbers to no other one', '<div>No description</div>'],
  [
    'that TikTok has yet to publish is no post that nobody has seen',
    '<a href="/@my.shop/video/7300000000000000002">Soon</a><i data-icon="Alarm"></i><p>Nov 3, 9:30 PM</p>',
  ],
] as const) {
  test(`a post ${what}`, async () => {
    const row = (post: string, ...numbers: number[]) =>
      `<div data-tt="components_PostTable_Absolute">${post}${numbers.map((count) => `<p>${count}</p>`).join('')}</div>`
    const described = '<a href="/@my.shop/video/7300000000000000001">5 quiet habits</a>'
    shown = `<h1>Posts 2</h1><div data-tt="components_PostTable_Container">
      ${row(described, 1200, 34, 5)}${row(other, 0, 0, 0)}</div>`
    await start().run()
    expect(sent[0]?.rows).toMatchObject([{ caption: '5 quiet habits', views: 1200, likes: 34, comments: 5 }])
  })
}

test('a renamed account is told from one without posts, and gives no numbers', async () => {
  addPost('7300000000000000001', 'my.shop', '1.2K')
  const renamed = { ...profiles[0]!, expectedHandle: 'old.name' }
  expect(await start([renamed]).run()).toEqual([{ profileId: 'tt-1', status: 'other-account' }])
  expect(sent).toEqual([])
})

test('a security check needs its person as a login that has ended does', async () => {
  shown = '<div id="captcha-box">Slide to verify</div>'
  expect(await start().run()).toMatchObject([{ status: 'login-required' }])
})

test('nothing is sent for a login that has ended, and nothing is read while the accounts are needed', async () => {
  tiktok.treatment.isSignedOut = true
  const [result] = await start().run()
  expect(result?.status).toBe('login-required')
  isBusy = true
  expect(await start(profiles).run({ force: true })).toEqual([{ profileId: 'tt-1', status: 'busy' }])
  expect(sent).toEqual([])
})

test('an account that is removed while its numbers are read is no source of them again', async () => {
  addPost('7300000000000000001', 'my.shop', '1.2K')
  const remove = () => {
    listed = []
  }
  expect(await start(undefined, now, remove).run()).toEqual([{ profileId: 'tt-1', status: 'removed' }])
  expect(sent).toEqual([])
})

test('a post of last year, of which the page shows only the day, keeps its hour', () => {
  const at = new Date(2025, 11, 3, 21, 7).getTime()
  const url = `https://www.tiktok.com/@my.shop/photo/${BigInt(at / 1000) << 32n}`
  const row = { url, caption: 'Quiet habits', publishedText: 'Dec 3, 2025', views: 1, likes: 1, comments: 1 }
  expect(studioRows([row], 'my.shop', now)).toMatchObject([{ publishedAt: new Date(at).toISOString() }])
})

for (const [text, gives] of [
  ['Oct 26, 12:05 AM', new Date(2026, 9, 26, 0, 5)],
  ['Dec 3', new Date(2025, 11, 3, 12)],
  ['Sep 3, 2025', new Date(2025, 8, 3, 12)],
  ['Feb 31', null],
  ['Okt 3', null],
] as const) {
  test(`"${text}" is ${gives?.toDateString() ?? 'no date'}`, () => {
    expect(studioDate(text, now)).toBe(gives?.toISOString() ?? null)
  })
}
