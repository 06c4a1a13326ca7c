import { createHash, randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { BaseWindow, WebContentsView } from 'electron'
import sharp from 'sharp'
import { afterAll, afterEach, beforeAll, beforeEach, onTestFinished, vi } from 'vitest'
import { inspectAccount } from '../../desktop/accounts/account-inspection.ts'
import type { ChannelRun } from '../../desktop/publisher/channel-run.ts'
import { runChannel, type StepTimings } from '../../desktop/publisher/channel-steps.ts'
import type { ApprovedPhoto } from '../../desktop/publisher/manifest-check.ts'
import { program } from '../../desktop/standin/program.ts'
import { loadUntilDomReady } from '../../desktop/window/page-tools.ts'
import type { AccountPlatform } from '../../src/models/bridge/account-types.ts'
import type { PhotoManifest } from '../../src/models/publishing/desktop-run.ts'
import { openStandin } from './open-standin.ts'
import { type PlatformPages, startPlatformPages } from './platform-pages.ts'
import { createInstagram, type FakeInstagram } from './platforms/instagram.ts'
import { createTikTok, type FakeTikTok } from './platforms/tiktok.ts'

const folder = mkdtempSync(join(tmpdir(), 'radarez-channel-'))
let slides: ApprovedPhoto[]
let portraits: ApprovedPhoto[]

/** The platforms as they are in the test that runs; each test gets new ones. */
export const room = { folder } as {
  folder: string
  tiktok: FakeTikTok
  instagram: FakeInstagram
  /** Who is signed in on both. */
  account: string
  /** Home pages name nobody. */
  isNameless: boolean
}

const SIGN_IN = '/fake/sign-in'
/** In another window of theirs. A page that is open already doesn't notice. */
export async function signIn(platform: AccountPlatform, account: string): Promise<void> {
  room.account = account
  await withPage(platform, SIGN_IN, async () => {})
}

async function withPage<Result>(
  platform: AccountPlatform,
  path: string,
  step: (view: WebContentsView) => Promise<Result>,
): Promise<Result> {
  const view = new WebContentsView({ webPreferences: { partition: `persist:${platform}` } })
  await loadUntilDomReady(view, `https://www.${platform}.com${path}`)
  return step(view).finally(() => view.webContents.close())
}

/** Two approved slides, and platforms that take them. */
export function openChannelRoom(): void {
  let platforms: PlatformPages
  openStandin()
  beforeAll(async () => {
    platforms = await startPlatformPages(['www.tiktok.com', 'www.instagram.com'], (host, path) => {
      const { account, isNameless } = room
      if (path === SIGN_IN) {
        const session = account && randomUUID()
        return { cookie: `sessionid=${session}; Path=/; Max-Age=${session ? 600 : 0}; Secure; HttpOnly` }
      }
      if (path === '/?home') {
        const profile = host === 'www.tiktok.com' ? `/@${account}` : `/${account}/`
        return isNameless ? 'Home' : `<nav><a href="${profile}" aria-label="Profile">You</a></nav>`
      }
      return (host === 'www.tiktok.com' ? room.tiktok : room.instagram).page(path, account)
    })
    program.switches.push(...platforms.switches)
    slides = await Promise.all([1, 2].map((slide) => aSlide(slide, 1920)))
    portraits = await Promise.all([1, 2].map((slide) => aSlide(slide, 1350)))
  })
  afterAll(() => {
    platforms.close()
    rmSync(folder, { recursive: true })
  })
  beforeEach(() => {
    room.tiktok = createTikTok()
    room.instagram = createInstagram()
    Object.assign(room, { account: 'my.shop', isNameless: false })
  })
  afterEach(() => vi.unstubAllEnvs())
}

async function aSlide(slide: number, height: number): Promise<ApprovedPhoto> {
  const background = { r: slide * 90, g: 40, b: 160 }
  const bytes = await sharp({ create: { width: 1080, height, channels: 3, background } })
    .png()
    .toBuffer()
  const fullPath = join(folder, `slide-${slide}-${height}.png`)
  writeFileSync(fullPath, bytes)
  const sha256 = createHash('sha256').update(bytes).digest('hex')
  return { fullPath, sha256, slide, width: 1080, height, format: 'png' }
}

export const manifest: PhotoManifest = {
  publicationId: 'pub',
  platform: 'tiktok',
  target: 'my.shop',
  caption: 'Fünf Dinge über guten Kaffee ☕\n\nDas dritte überrascht.\n#kaffee',
  tiktokTitle: 'Guter Kaffee',
  mediaDisclosure: { generated: true, status: 'review-required' },
  images: [],
  sourceUrl: null,
  nativeOptions: { disclosureMode: 'label', musicQuery: '', instagramMusicOptional: true },
  musicPreference: {},
}

const timings: StepTimings = {
  earlierPostsMs: 2000,
  receiptTimeoutMs: 8000,
  leftComposerGraceMs: 500,
  pollMs: 100,
  studioMs: 2000,
  readBackMs: 3000,
  uploadTimeoutMs: 6000,
  musicTiming: {
    searchTimeoutMs: 1500,
    suggestionAfterMs: 800,
    settleMs: 500,
    minSearchMs: 500,
    maxMoodQueries: 2,
    pollMs: 100,
    manualPollMs: 100,
  },
}

/** From here on, waits for what never comes end eight times sooner. What is there at the first look keeps its time. */
export function hurry(): void {
  const now = performance.now.bind(performance)
  const start = now()
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => start + (now() - start) * 8)
  onTestFinished(() => clock.mockRestore())
}

/** Sends the slides through a platform's own page. */
export function post(
  { platform = 'tiktok', ...changes }: Partial<ChannelRun> = {},
  shorter: Pick<StepTimings, 'uploadTimeoutMs' | 'receiptTimeoutMs'> = {},
) {
  const window = new BaseWindow({ width: 1200, height: 900 })
  const view = new WebContentsView({
    webPreferences: { partition: `persist:${platform}`, focusOnNavigation: false },
  })
  view.setBounds({ x: 0, y: 0, width: 1200, height: 900 })
  window.contentView.addChildView(view)
  const phases: string[] = []
  const decisions: unknown[] = []
  const run: ChannelRun = {
    view,
    platform,
    manifest: { ...manifest, platform },
    files: platform === 'tiktok' ? slides : portraits,
    inspectAccount: () => inspectAccount(platform, view, 'my.shop'),
    load: loadUntilDomReady,
    progress: async (status, phase) => phases.push(`${status}: ${phase}`),
    withHiddenPage: (step) =>
      withPage(platform, '/?home', (hidden) => step({ view: hidden, load: loadUntilDomReady })),
    wasInFront: () => false,
    attention() {},
    attentionResolved() {},
    musicHandoffTimeoutMs: 0,
    log: (decision) => decisions.push(decision),
    musicVariety: null,
    ...changes,
  }
  const receipt = runChannel({ ...timings, ...shorter })(run).finally(() => {
    view.webContents?.close()
    window.close()
  })
  return { receipt, phases, decisions, view }
}
