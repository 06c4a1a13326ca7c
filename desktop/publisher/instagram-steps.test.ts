import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { channelIssue } from '../../server/publishing/channels/registry.ts'
import { messageOf } from '../../src/models/core/app-error.ts'
import type { ReelManifest } from '../../src/models/publishing/desktop-run.ts'
import { FILM_PROBLEMS } from '../../src/models/video/film-problems.ts'
import { hurry, manifest, openChannelRoom, post, room, signIn } from '../../tests/support/channel-room.ts'
import type { FakeInstagram } from '../../tests/support/platforms/instagram.ts'
import { loadUntilDomReady } from '../window/page-tools.ts'
import type { ChannelRun } from './channel-run.ts'
import { type ApprovedReel, verifyFiles } from './manifest-check.ts'

openChannelRoom()

const shares: [treatment: Partial<FakeInstagram['treatment']>, proof: object][] = [
  [{ afterShare: 'notice' }, { signal: 'explicit-success', url: null }],
  [{ afterShare: 'link' }, { signal: 'verified-post', url: 'https://www.instagram.com/p/Cpost1/' }],
  [{ afterShare: 'strange-link' }, { signal: 'verified-post', url: 'https://www.instagram.com/p/Cpost1/' }],
  [{ afterShare: 'closed' }, { signal: 'verified-post', url: 'https://www.instagram.com/p/Cpost1/' }],
  [{ afterShare: 'unsaid' }, { signal: 'verified-post', url: 'https://www.instagram.com/p/Cpost1/' }],
]
for (const [treatment, proof] of shares) {
  test(`a carousel reaches Instagram whole and nowhere else, and is proven after: ${treatment.afterShare}`, async () => {
    Object.assign(room.instagram.treatment, treatment)
    const loads: string[] = []
    const load: ChannelRun['load'] = (view, address) => {
      if (room.instagram.posts.length === 0) loads.push(address)
      return loadUntilDomReady(view, address)
    }
    expect(await post({ platform: 'instagram', load }).receipt).toMatchObject({
      ...proof,
      music: { omitted: true },
    })
    // Leaving its page would cancel a post that is still uploading.
    expect(loads).toHaveLength(1)
    const caption = expect.stringContaining('#kaffee')
    expect(room.instagram.posts).toMatchObject([
      { caption, photos: 2, isAiLabelled: true, toFacebook: false },
    ])
  }, 60_000)
}

const pages: [name: string, treatment: Partial<FakeInstagram['treatment']>][] = [
  ['that still asks whether it may send notifications', { asksToNotify: true }],
  ['whose menus have no buttons, and open to a mouse alone', { hasPlainMenus: true, needsMouse: true }],
  [
    'with its shapes in sight and another name for its arrow',
    { opensShapes: 'nothing', arrowName: 'Weiter' },
  ],
  ['that knows no Facebook of its account', { hasPlainMenus: true, isAlone: true }],
  ['whose open list of other places gets Facebook late', { hasPlainMenus: true, hasLateFacebook: true }],
  ['in German', { isGerman: true, hasPlainMenus: true, asksToNotify: true }],
]
// Its hashtags fill two lines.
const longest = `${'Guter Kaffee. '.repeat(200)}\n\n#kaffee\n#espresso`.slice(-2200)
for (const [name, treatment] of pages) {
  test(`a carousel with the longest caption reaches an Instagram ${name}`, async () => {
    Object.assign(room.instagram.treatment, treatment)
    const full = { ...manifest, platform: 'instagram', caption: longest } as const
    expect(await post({ platform: 'instagram', manifest: full }).receipt).toMatchObject({ confirmed: true })
    const caption = expect.stringContaining('#kaffee')
    expect(room.instagram.posts).toMatchObject([{ caption, photos: 2, toFacebook: false }])
  }, 60_000)
}

const lists: [name: string, treatment: Partial<FakeInstagram['treatment']>, caption: string][] = [
  ['that is closed and has another name', { placesName: 'Also share here' }, 'Guter Kaffee'],
  [
    'of another name, beside a caption that speaks of Facebook',
    { placesName: 'Teilen mit' },
    'Auch auf Facebook',
  ],
  ['that was open, with two switches for Facebook', { hasTwoFacebooks: true }, 'Guter Kaffee'],
  ['that is closed, and whose name is a line of the caption, too', {}, 'Guter Kaffee\nShare to'],
]
for (const [name, treatment, caption] of lists) {
  test(`no post reaches Facebook through a list ${name}`, async () => {
    Object.assign(room.instagram.treatment, { hasPlainMenus: true, ...treatment })
    const sent = post({ platform: 'instagram', manifest: { ...manifest, platform: 'instagram', caption } })
    await sent.receipt.catch(() => {})
    expect(room.instagram.posts.filter(({ toFacebook }) => toFacebook)).toEqual([])
  }, 60_000)
}

test('a reel keeps its shape and its sound on the way to Instagram, which tells of reels first and uploads for long', async () => {
  Object.assign(room.instagram.treatment, {
    explainsReels: true,
    hasPlainMenus: true,
    opensShapes: 'hover',
    sharesForMs: 2000,
  })
  const fullPath = join(room.folder, 'video.mp4')
  const length = ['-t', '2', '-pix_fmt', 'yuv420p', '-preset', 'ultrafast', '-y', fullPath]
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
  expect(await verifyFiles([reel])).toBeUndefined()
  expect(await verifyFiles([{ ...reel, duration: 3 }])).toMatchObject({ status: 'blocked' })
  vi.stubEnv('DIVIDARO_FFPROBE', '/gone/ffprobe')
  expect(await verifyFiles([reel])).toMatchObject({ detail: FILM_PROBLEMS.noProgram })
  // Homebrew's programs end like this once another one took a newer library along.
  vi.stubEnv('DIVIDARO_FFPROBE', '/bin/false')
  expect(await verifyFiles([reel])).toMatchObject({ detail: FILM_PROBLEMS.unfitProgram })
  vi.unstubAllEnvs()
  const { images, sourceUrl, musicPreference, ...texts } = manifest
  const video = { ...reel, path: fullPath }
  const reelManifest = {
    ...texts,
    platform: 'instagram',
    mediaType: 'reel',
    video,
  } as unknown as ReelManifest
  const now = performance.now.bind(performance)
  let sharedAt = Number.POSITIVE_INFINITY
  const clock = vi
    .spyOn(performance, 'now')
    .mockImplementation(() => now() + 9 * Math.max(0, now() - sharedAt))
  onTestFinished(() => clock.mockRestore())
  const sent = post({
    platform: 'instagram',
    files: [reel],
    manifest: reelManifest,
    async progress(status) {
      if (status === 'submitting') sharedAt = now()
    },
  })
  expect(await sent.receipt).toMatchObject({ signal: 'explicit-success' })
  expect(room.instagram.posts).toMatchObject([{ photos: 1, toFacebook: false }])
}, 60_000)
test('where Instagram offers music, a carousel gets what its user asked for', async () => {
  room.instagram.treatment.hasMusic = true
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
  expect(room.instagram.posts).toHaveLength(1)
}, 60_000)

test('Instagram gets nothing that it would show with a slide too many', async () => {
  room.instagram.treatment.addsSlide = true
  await expect(post({ platform: 'instagram' }).receipt).rejects.toThrow('mehr Slides als freigegeben')
  expect(room.instagram.posts).toEqual([])
}, 60_000)

const keptSignIn = `<script type="application/json">["PolarisViewer", [], { "data": null }]</script>
my.shop <div role="button">Continue</div>`
const strangers: [who: string, code: string, prepare: () => unknown][] = [
  ['somebody else is signed in', 'wrong-account', () => signIn('instagram', 'someone.else')],
  [
    'Instagram only remembers who was signed in',
    'security-check',
    () => Object.assign(room.instagram, { page: () => keptSignIn }),
  ],
]
for (const [who, code, prepare] of strangers) {
  test(`where ${who}, a post stays at home and asks for the right account`, async () => {
    await prepare()
    // The page gets its time to name the right one.
    hurry()
    const error = await post({ platform: 'instagram' }).receipt.then(String, messageOf)
    expect(channelIssue('instagram', { status: 'blocked', error })).toMatchObject({ code, kind: 'reconnect' })
    expect(room.instagram.posts).toEqual([])
  }, 60_000)
}

test('an Instagram that takes its user for a machine gets nothing, and the post says who has to look', async () => {
  room.instagram.treatment.suspects = true
  const error = await post({ platform: 'instagram' }).receipt.then(String, messageOf)
  expect(channelIssue('instagram', { status: 'blocked', error })).toMatchObject({ code: 'security-check' })
}, 60_000)
