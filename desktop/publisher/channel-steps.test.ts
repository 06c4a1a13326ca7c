import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { BaseWindow, WebContentsView } from 'electron'
import sharp from 'sharp'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { PhotoManifest, ReelManifest } from '../../src/models/publishing/desktop-run.ts'
import { openStandin } from '../../tests/support/open-standin.ts'
import { type PlatformPages, startPlatformPages } from '../../tests/support/platform-pages.ts'
import { createInstagram, type FakeInstagram } from '../../tests/support/platforms/instagram.ts'
import { createTikTok, type FakeTikTok } from '../../tests/support/platforms/tiktok.ts'
import { inspectAccount } from '../accounts/account-inspection.ts'
import { program } from '../standin/program.ts'
import { loadUntilDomReady, reloadAfterCrash } from '../window/page-tools.ts'
import type { ChannelRun } from './channel-run.ts'
import { runChannel, type StepTimings } from './channel-steps.ts'
import { type ApprovedPhoto, type ApprovedReel, verifyFiles } from './manifest-check.ts'

openStandin()

const folder = mkdtempSync(join(tmpdir(), 'radarez-channel-'))
let platforms: PlatformPages
let tiktok: FakeTikTok
let instagram: FakeInstagram
let slides: ApprovedPhoto[]
let portraits: ApprovedPhoto[]

beforeAll(async () => {
  platforms = await startPlatformPages(['www.tiktok.com', 'www.instagram.com'], (host, path) =>
    (host === 'www.tiktok.com' ? tiktok : instagram).page(path, 'my.shop'),
  )
  program.switches.push(...platforms.switches)
  slides = await Promise.all([1, 2].map((slide) => aSlide(slide, 1920)))
  portraits = await Promise.all([1, 2].map((slide) => aSlide(slide, 1350)))
})
afterAll(() => {
  platforms.close()
  rmSync(folder, { recursive: true })
})
beforeEach(() => {
  tiktok = createTikTok()
  instagram = createInstagram()
})

afterEach(() => vi.unstubAllEnvs())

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

const manifest: PhotoManifest = {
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
    manualPollMs: 100,
  },
}

function post({ platform = 'tiktok', ...changes }: Partial<ChannelRun> = {}) {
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

const outcomes: [name: string, treatment: Partial<FakeTikTok['treatment']>, proof: object][] = [
  ['a picker that wants the pointer', { picker: 'hover' }, { music: { title: 'Upbeat Acoustic Guitar' } }],
  [
    'a picker that wants its suggestion clicked',
    { picker: 'suggestion' },
    { music: { match: 'mood', query: 'upbeat acoustic' } },
  ],
  [
    'a post under review',
    { afterPost: 'review' },
    { signal: 'verified-pending-post', verification: { underReview: true } },
  ],
  ['a question after the click', { afterPost: 'question' }, { signal: 'verified-post' }],
  [
    'a composer that leads elsewhere',
    { afterPost: 'away' },
    { signal: 'verified-post', verification: { source: 'tiktok-studio-row' } },
  ],
  [
    'a page that never loads to its end',
    { hasLatePicture: true, uploadMs: 2000 },
    { signal: 'verified-post' },
  ],
]
for (const [name, treatment, proof] of outcomes) {
  test(`${name}: one post, and its proof`, async () => {
    Object.assign(tiktok.treatment, treatment)
    expect(await post().receipt).toMatchObject(proof)
    expect(tiktok.posts).toHaveLength(1)
  }, 60_000)
}

const stops: [name: string, treatment: Partial<FakeTikTok['treatment']>, stop: object, posts: number][] = [
  [
    'a platform that says nothing after the click',
    { afterPost: 'nothing' },
    { message: expect.stringContaining('bleibt offen'), details: { composerOpen: true } },
    1,
  ],
  ['no sound to choose', { isSilent: true }, { message: expect.stringContaining('auswählbarer Sound') }, 0],
  ['a session that has ended', { isSignedOut: true }, { message: expect.stringContaining('Anmeldung') }, 0],
  ['a photo that got lost', { losesPhoto: true }, { message: expect.stringContaining('"count":1') }, 0],
]
for (const [name, treatment, stop, posts] of stops) {
  test(`${name} ends the channel, and nothing is pressed again`, async () => {
    Object.assign(tiktok.treatment, treatment)
    const { receipt, phases } = post()
    await expect(receipt).rejects.toMatchObject(stop)
    expect(tiktok.posts).toHaveLength(posts)
    expect(phases.filter((phase) => phase.startsWith('submitting'))).toHaveLength(posts)
  }, 60_000)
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

const shares: [treatment: Partial<FakeInstagram['treatment']>, proof: object][] = [
  [{ afterShare: 'notice' }, { signal: 'explicit-success', url: null }],
  [{ afterShare: 'link' }, { signal: 'verified-post', url: 'https://www.instagram.com/p/Cpost1/' }],
  [{ afterShare: 'strange-link' }, { signal: 'verified-post', url: 'https://www.instagram.com/p/Cpost1/' }],
  [{ afterShare: 'closed' }, { signal: 'verified-post', url: 'https://www.instagram.com/p/Cpost1/' }],
]
for (const [treatment, proof] of shares) {
  test(`a carousel reaches Instagram whole and nowhere else, and is proven after: ${treatment.afterShare}`, async () => {
    Object.assign(instagram.treatment, treatment)
    expect(await post({ platform: 'instagram' }).receipt).toMatchObject({
      ...proof,
      music: { omitted: true },
    })
    expect(instagram.posts).toMatchObject([{ photos: 2, isAiLabelled: true, toFacebook: false }])
  }, 60_000)
}

test('a reel keeps its shape and its sound on the way to Instagram', async () => {
  const fullPath = join(folder, 'video.mp4')
  const length = ['-t', '2', '-pix_fmt', 'yuv420p', '-c:v', 'libx264', '-c:a', 'aac', '-y', fullPath]
  const picture = ['-f', 'lavfi', '-i', 'testsrc=size=1080x1920:rate=30']
  execFileSync('ffmpeg', ['-loglevel', 'error', ...picture, '-f', 'lavfi', '-i', 'sine', ...length])
  const bytes = readFileSync(fullPath)
  const reel: ApprovedReel = {
    fullPath,
    sha256: createHash('sha256').update(bytes).digest('hex'),
    slide: 1,
    format: 'mp4',
    width: 1080,
    height: 1920,
    fps: 30,
    duration: 2,
    bytes: bytes.length,
    hasAudio: true,
  }
  vi.stubEnv('DIVIDARO_FFPROBE', 'ffprobe')
  expect(await verifyFiles([reel])).toBeUndefined()
  expect(await verifyFiles([{ ...reel, duration: 3 }])).toMatchObject({ status: 'blocked' })
  const { images, sourceUrl, musicPreference, ...texts } = manifest
  const video = { ...reel, path: fullPath }
  const reelManifest = {
    ...texts,
    platform: 'instagram',
    mediaType: 'reel',
    video,
  } as unknown as ReelManifest
  const sent = post({ platform: 'instagram', files: [reel], manifest: reelManifest })
  expect(await sent.receipt).toMatchObject({ signal: 'explicit-success' })
  expect(instagram.posts).toMatchObject([{ photos: 1, toFacebook: false }])
}, 60_000)

test('a test run goes all the way to the last button and leaves it alone', async () => {
  vi.stubEnv('RADAREZ_PUBLISH_DRY_RUN', '1')
  const { receipt, phases } = post()
  await expect(receipt).rejects.toThrow('Testlauf')
  expect(phases.at(-1)).toContain('Upload aller 2 Bilder wird bestätigt')
  expect(tiktok.posts).toEqual([])
}, 60_000)

test('where Instagram offers music, a carousel gets what its user asked for', async () => {
  instagram.treatment.hasMusic = true
  const nativeOptions = {
    disclosureMode: 'label',
    musicQuery: 'Coffee Jazz',
    instagramMusicOptional: false,
  } as const
  const { receipt } = post({
    platform: 'instagram',
    manifest: { ...manifest, platform: 'instagram', nativeOptions },
  })
  expect(await receipt).toMatchObject({
    music: { title: 'Coffee Jazz First', match: 'requested-search', query: 'Coffee Jazz' },
  })
  expect(instagram.posts).toHaveLength(1)
}, 60_000)

test('Instagram gets nothing that it would show with a slide too many', async () => {
  instagram.treatment.addsSlide = true
  await expect(post({ platform: 'instagram' }).receipt).rejects.toThrow('mehr Slides als freigegeben')
  expect(instagram.posts).toEqual([])
}, 60_000)

test('a page that crashes right after the click leaves the post unclear, and gets no second one', async () => {
  tiktok.treatment.afterPost = 'nothing'
  const { receipt, view } = post()
  reloadAfterCrash(view.webContents)
  const stopped = expect(receipt).rejects.toThrow()
  await expect.poll(() => tiktok.posts.length, { timeout: 30_000 }).toBe(1)
  view.webContents.debugger.sendCommand('Page.crash').catch(() => {})
  await stopped
  expect(tiktok.posts).toHaveLength(1)
}, 60_000)

/** The person has the composer, because no sound could be chosen for them. */
function handOver(act: (view: WebContentsView) => unknown, limits: Partial<ChannelRun> = {}) {
  tiktok.treatment.isSilent = true
  const { receipt, phases, view } = post({
    musicHandoffTimeoutMs: 20_000,
    attention: () => void act(view),
    ...limits,
  })
  return { receipt, phases }
}

/** A real click, as only people make them. */
async function press({ webContents }: WebContentsView, element: string): Promise<void> {
  const code = `(() => { const { x, y, width, height } = ${element}.getBoundingClientRect(); return [x + width / 2, y + height / 2] })()`
  const [x, y] = await webContents.executeJavaScript(code)
  for (const type of ['mousePressed', 'mouseReleased']) {
    const click = { type, x, y, button: 'left', clickCount: 1 }
    await webContents.debugger.sendCommand('Input.dispatchMouseEvent', click)
  }
}

test('a sound that the person chooses is taken over, and the same upload goes on', async () => {
  const { receipt, phases } = handOver(async (view) => {
    await view.webContents.executeJavaScript('treatment.isSilent = false; pick(); 0')
    await expect
      .poll(() => view.webContents.executeJavaScript('document.querySelectorAll(".sound").length'))
      .toBe(4)
    await press(view, 'document.querySelectorAll(".sound button")[1]')
  })
  expect(await receipt).toMatchObject({ music: { title: 'Upbeat Acoustic Guitar', match: 'manual' } })
  expect(phases.join()).toContain('„Upbeat Acoustic Guitar“ übernommen')
  expect(tiktok.posts).toHaveLength(1)
}, 60_000)

test('a person who posts by hand instead has posted: nothing is sent after them', async () => {
  const { receipt } = handOver((view) => press(view, 'document.getElementById("post")'))
  const proof = await receipt
  expect(proof).toMatchObject({ signal: 'verified-post', music: { match: 'manual' } })
  expect(tiktok.posts).toHaveLength(1)
  expect(proof.url).toContain(tiktok.posts[0]?.id)
}, 60_000)

test('when the time for a sound is up, the account says whether anything was sent', async () => {
  // An account without any post proves nothing by an empty list.
  tiktok.page(`/fake/post?caption=old`, 'my.shop')
  Object.assign(tiktok.posts[0] ?? {}, { id: String(1_600_000_000n << 32n) })
  const short = { musicHandoffTimeoutMs: 1500 }
  await expect(handOver(() => {}, short).receipt).rejects.toThrow('Nichts wurde gesendet')
  const { receipt } = handOver(
    // In another window of theirs.
    () => tiktok.page(`/fake/post?${new URLSearchParams({ caption: manifest.caption })}`, 'my.shop'),
    short,
  )
  expect(await receipt).toMatchObject({ signal: 'verified-post' })
  expect(tiktok.posts).toHaveLength(2)
}, 60_000)
