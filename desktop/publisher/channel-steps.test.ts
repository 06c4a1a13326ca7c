import { createHash } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { BaseWindow, WebContentsView } from 'electron'
import sharp from 'sharp'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { PhotoManifest } from '../../src/models/publishing/desktop-run.ts'
import { openStandin } from '../../tests/support/open-standin.ts'
import { type PlatformPages, startPlatformPages } from '../../tests/support/platform-pages.ts'
import { createTikTok, type FakeTikTok } from '../../tests/support/platforms/tiktok.ts'
import { inspectAccount } from '../accounts/account-inspection.ts'
import { program } from '../standin/program.ts'
import { loadUntilDomReady } from '../window/page-tools.ts'
import type { ChannelRun } from './channel-run.ts'
import { runChannel, type StepTimings } from './channel-steps.ts'
import type { ApprovedPhoto } from './manifest-check.ts'

openStandin()

const folder = mkdtempSync(join(tmpdir(), 'radarez-channel-'))
let platforms: PlatformPages
let tiktok: FakeTikTok
let files: ApprovedPhoto[]

beforeAll(async () => {
  platforms = await startPlatformPages(['www.tiktok.com'], (_host, path) => tiktok.page(path, 'my.shop'))
  program.switches.push(...platforms.switches)
  files = await Promise.all([1, 2].map(aSlide))
})
afterAll(() => {
  platforms.close()
  rmSync(folder, { recursive: true })
})
beforeEach(() => {
  tiktok = createTikTok()
})

async function aSlide(slide: number): Promise<ApprovedPhoto> {
  const background = { r: slide * 90, g: 40, b: 160 }
  const bytes = await sharp({ create: { width: 108, height: 192, channels: 3, background } })
    .png()
    .toBuffer()
  const fullPath = join(folder, `slide-${slide}.png`)
  writeFileSync(fullPath, bytes)
  const sha256 = createHash('sha256').update(bytes).digest('hex')
  return { fullPath, sha256, slide, width: 108, height: 192, format: 'png' }
}

const manifest: PhotoManifest = {
  publicationId: 'pub',
  platform: 'tiktok',
  target: 'my.shop',
  caption: 'Fünf Dinge über guten Kaffee ☕\n\nDas dritte überrascht.\n#kaffee',
  tiktokTitle: 'Guter Kaffee',
  mediaDisclosure: { generated: true, status: 'review-required' },
  images: [],
  sourceUrl: null,
  nativeOptions: { disclosureMode: 'label', musicQuery: '', instagramMusicOptional: false },
  musicPreference: {},
}

const timings: StepTimings = {
  receiptTimeoutMs: 8000,
  leftComposerGraceMs: 500,
  pollMs: 100,
  studioMs: 2000,
  readBackMs: 3000,
}

function post(changes: Partial<ChannelRun> = {}) {
  const window = new BaseWindow({ width: 1200, height: 900 })
  const view = new WebContentsView({
    webPreferences: { partition: 'persist:tiktok', focusOnNavigation: false },
  })
  view.setBounds({ x: 0, y: 0, width: 1200, height: 900 })
  window.contentView.addChildView(view)
  const phases: string[] = []
  const decisions: unknown[] = []
  const run: ChannelRun = {
    view,
    platform: 'tiktok',
    manifest,
    files,
    inspectAccount: () => inspectAccount('tiktok', view, 'my.shop'),
    load: loadUntilDomReady,
    progress: async (status, phase) => phases.push(`${status}: ${phase}`),
    withHiddenPage: (step) => step({ view: new WebContentsView(), load: loadUntilDomReady }),
    attention() {},
    attentionResolved() {},
    musicHandoffTimeoutMs: 0,
    log: (decision) => decisions.push(decision),
    musicVariety: null,
    ...changes,
  }
  const receipt = runChannel(timings)(run).finally(() => {
    view.webContents?.close()
    window.close()
  })
  return { receipt, phases, decisions, view }
}

test('a post reaches TikTok as approved, with a fitting sound and the AI label', async () => {
  const { receipt, phases } = post()
  const proof = await receipt
  const [sent] = tiktok.posts
  expect(sent).toMatchObject({
    title: 'Guter Kaffee',
    photos: 2,
    sound: 'Upbeat Acoustic Guitar',
    isAiLabelled: true,
  })
  expect(sent?.caption.replace(/\n+/g, '\n')).toBe(manifest.caption.replace(/\n+/g, '\n'))
  expect(proof).toMatchObject({
    signal: 'verified-post',
    account: 'my.shop',
    url: `https://www.tiktok.com/@my.shop/photo/${sent?.id}`,
    music: { title: 'Upbeat Acoustic Guitar', match: 'mood' },
  })
  expect(phases.filter((phase) => phase.startsWith('submitting'))).toHaveLength(1)
}, 60_000)
