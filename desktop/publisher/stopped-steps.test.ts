/*
 * Drives whole publishing runs against a fake TikTok and a fake Instagram and checks how they end
 * when something goes wrong: with which error, with how many posts on the platform, and with how
 * many clicks on the last button. A test sets the treatment of the fake platform in room before it
 * calls post(), whose receipt settles with the outcome of the run. Tables hold the cases that need
 * nothing but a treatment; the others step in while the run is under way, by passing a check,
 * crashing the page or cancelling.
 */
import { expect, test, vi } from 'vitest'
import { openChannelRoom, post, room } from '../../tests/support/channel-room.ts'
import type { FakeTikTok } from '../../tests/support/platforms/tiktok.ts'
import { loadUntilDomReady, reloadAfterCrash } from '../window/page-tools.ts'
import type { ChannelRun } from './channel-run.ts'
import { withCancelCheck } from './driver/steps.ts'
import { CANCELLED } from './publisher-settings.ts'

openChannelRoom()

/** Where the page of the run was led last. */
let shown = ''
/**
 * Notes the address before it loads, so a load that fails or hangs is recorded too. The variable
 * isn't reset between tests; those that read it hand this function to post(), so their own run
 * overwrites it.
 */
const load: ChannelRun['load'] = (view, address) => {
  shown = address
  return loadUntilDomReady(view, address)
}

/**
 * The posts are what the platform holds at the end. The clicks are given only where they differ
 * from that: a security check or a lost session after the click means 0 posts but 1 click.
 */
type Stop = [
  name: string,
  treatment: Partial<FakeTikTok['treatment']>,
  stop: object,
  posts: number,
  clicks?: number,
]
const stops: Stop[] = [
  [
    'a platform that says nothing after the click, and shows the post to its owner alone,',
    { afterPost: 'nothing', isPrivate: true },
    { message: expect.stringContaining('Only you'), details: { autoConfirm: false } },
    1,
  ],
  [
    'one that leads elsewhere then, and shows the post to its owner alone,',
    { afterPost: 'away', isPrivate: true },
    { message: expect.stringContaining('Only you') },
    1,
  ],
  [
    'a security check after the click, which only its owner can pass,',
    { afterPost: 'check' },
    { message: expect.stringContaining('bleibt offen'), details: { composerOpen: true } },
    0,
    1,
  ],
  ['no sound to choose', { isSilent: true }, { message: expect.stringContaining('auswählbarer Sound') }, 0],
  ['a session that has ended', { isSignedOut: true }, { message: expect.stringContaining('Anmeldung') }, 0],
  [
    'a session that ends with the last click',
    { afterPost: 'login' },
    { message: expect.stringContaining('neue Anmeldung'), details: { autoConfirm: false } },
    0,
    1,
  ],
  [
    'a photo that got lost',
    { losesPhoto: true },
    { message: expect.stringContaining('"count":1'), details: { composerOpen: true, earlierPosts: [] } },
    0,
  ],
]
for (const [name, treatment, stop, posts, clicks = posts] of stops) {
  test(`${name} ends the channel, and nothing is pressed again`, async () => {
    Object.assign(room.tiktok.treatment, treatment)
    // Both limits lie far below the 60 seconds of the test, so a silent platform ends in the run's
    // own error and not in a timeout of the test runner.
    const { receipt, phases } = post({ load }, { uploadTimeoutMs: 3000, receiptTimeoutMs: 4000 })
    await expect(receipt).rejects.toMatchObject(stop)
    // Whoever looks for it in their account must not find the button that sends it.
    if (posts > 0) expect(shown).not.toContain('/upload')
    expect(room.tiktok.posts).toHaveLength(posts)
    // Each press is announced by a phase that begins this way, so a second one would show up here
    // even if the platform had ignored it.
    expect(phases.filter((phase) => phase.startsWith('submitting'))).toHaveLength(clicks)
  }, 60_000)
}
test('a security check after the click comes before its owner at once, and the post goes out as soon as they have passed it', async () => {
  room.tiktok.treatment.afterPost = 'check'
  // Plays the owner who solves the check. It reads the view that post() returns further down,
  // which works only because it is called after post() has returned; an earlier call would throw.
  const pass = vi.fn(
    () => void view.webContents.executeJavaScript("document.getElementById('captcha').click()"),
  )
  const { receipt, view } = post({ attention: pass })
  await expect(receipt).resolves.toMatchObject({ signal: 'verified-post' })
  expect(pass).toHaveBeenCalledOnce()
  expect(room.tiktok.posts).toHaveLength(1)
}, 60_000)
for (const [name, afterShare, stop] of [
  [
    'an Instagram session that ends with the last click leaves the post unclear until somebody has looked',
    'login',
    { message: expect.stringContaining('neue Anmeldung'), details: { autoConfirm: false } },
  ],
  [
    'what Instagram asks after the last click is left to its owner, who finds that page before them',
    'question',
    { message: expect.stringContaining('Keine eindeutige'), details: { composerOpen: true } },
  ],
] as const) {
  test(`${name}`, async () => {
    room.instagram.treatment.afterShare = afterShare
    const { receipt } = post({ platform: 'instagram' }, { receiptTimeoutMs: 4000 })
    await expect(receipt).rejects.toMatchObject(stop)
    // The platform holds nothing here, but the run can't know that after its click, so it reports
    // an unclear end instead of a plain failure.
    expect(room.instagram.posts).toEqual([])
  }, 60_000)
}
test('a post that TikTok has taken without a word is not left to its owner, whose button would post it once more', async () => {
  room.tiktok.treatment.afterPost = 'nothing'
  // The same silence as in the first row of the table above, but without isPrivate: the run finds
  // the post by itself, so the receipt resolves instead of handing the question to the owner.
  const { receipt } = post({ load }, { receiptTimeoutMs: 4000 })
  expect(await receipt).toMatchObject({ signal: 'verified-post' })
  expect(shown).not.toContain('/upload')
}, 60_000)
test('a page that crashes right after the click gets no second post: the first one is found', async () => {
  room.tiktok.treatment.afterPost = 'nothing'
  const { receipt, view } = post()
  reloadAfterCrash(view.webContents)
  // The expectation is attached before the crash and awaited after it, so a receipt that rejects
  // in between already has a handler.
  const found = expect(receipt).resolves.toMatchObject({ signal: 'verified-post' })
  // Waiting for the post to arrive puts the crash after the click; an earlier crash would test a
  // different case.
  await expect.poll(() => room.tiktok.posts.length, { timeout: 30_000 }).toBe(1)
  // The crashing page may never answer this command properly, so its result is not awaited and its
  // failure is swallowed.
  view.webContents.debugger.sendCommand('Page.crash').catch(() => {})
  await found
  expect(room.tiktok.posts).toHaveLength(1)
}, 60_000)

test('a security check that comes while photos are still on their way ends the channel at once', async () => {
  // The upload would outlast the 25 seconds of this test, so it passes only if the run stops
  // without waiting for the photos.
  room.tiktok.treatment.uploadMs = 60_000
  const { receipt, view } = post()
  const stopped = expect(receipt).rejects.toThrow('Sicherheitsprüfung')
  // Gives false until the page has acknowledged something. Then it inserts the check;
  // insertAdjacentHTML returns undefined, which becomes true, so the poll ends and the check is
  // inserted just once. While the page is still loading the script may throw, which counts as
  // false.
  const show = `document.getElementById('acknowledged').textContent !== '' &&
    Boolean(document.body.insertAdjacentHTML('beforeend', '<div id="captcha">Drag the slider</div>') ?? true)`
  await expect
    .poll(() => view.webContents.executeJavaScript(show).catch(() => false), { timeout: 15_000 })
    .toBe(true)
  await stopped
}, 25_000)

test('whoever cancels while the platform’s page hangs does not have to wait for it', async () => {
  const cancelled = new Error(CANCELLED)
  let isCancelled = false
  // Throws the same error object each time, because the test compares by identity: a wrapped or
  // copied error would fail it.
  const check = () => {
    if (isCancelled) throw cancelled
  }
  // The load never settles, so nothing but the check can end this run. The flag turns after half a
  // second, when the run has already begun.
  const receipt = withCancelCheck(check, () => post({ load: () => new Promise<never>(() => {}) }).receipt)
  setTimeout(() => {
    isCancelled = true
  }, 500)
  await expect(receipt).rejects.toBe(cancelled)
}, 10_000)
