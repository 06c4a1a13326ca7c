/*
 * Checks the way of a post onto TikTok on two levels. Whole runs go through post() against the
 * fake platform, whose treatment is changed beforehand, and are judged by the proof in the receipt
 * and by the posts the platform holds. Single steps get hand-made drivers or views instead, with
 * prepared answers, a load that fails once or a clock that moves by hand, so that waits and
 * retries can be counted without a real page. Two of these steps also touch on Instagram or on
 * page loading in general.
 */
import type { WebContentsView } from 'electron'
import { expect, onTestFinished, test, vi } from 'vitest'
import { hurry, manifest, openChannelRoom, post, room } from '../../tests/support/channel-room.ts'
import type { FakeTikTok } from '../../tests/support/platforms/tiktok.ts'
import { openInstagramComposer } from './channel-steps.ts'
import { type PageDriver, verifyIdentity } from './driver/page-driver.ts'
import { loadPlatformPage } from './driver/page-loading.ts'
import { withPolls } from './driver/steps.ts'
import { disclosure, submitAfterReadiness } from './guarded-submit.ts'

openChannelRoom()

test('a post reaches TikTok as approved, with a fitting sound and the AI label', async () => {
  const { receipt, phases } = post()
  const proof = await receipt
  const [sent] = room.tiktok.posts
  expect(sent).toMatchObject({
    title: 'Guter Kaffee',
    links: ['#kaffee'],
    photos: 2,
    sound: 'Upbeat Acoustic Guitar',
    isAiLabelled: true,
  })
  // Runs of line breaks are reduced to one on both sides, so a blank line more or less doesn't
  // matter, while the words and their order must match exactly.
  expect(sent?.caption.replace(/\n+/g, '\n')).toBe(manifest.caption.replace(/\n+/g, '\n'))
  // The address is built from the id of the stored post, so the proof must point at this very post
  // and not merely at some post of the account.
  expect(proof).toMatchObject({
    signal: 'verified-post',
    account: 'my.shop',
    url: `https://www.tiktok.com/@my.shop/video/${sent?.id}`,
    music: { title: 'Upbeat Acoustic Guitar', match: 'mood' },
  })
  expect(phases.filter((phase) => phase.startsWith('submitting'))).toHaveLength(1)
}, 60_000)
test('the AI label waits for its options to open', async () => {
  // One answer is used up per question: the control isn't there yet, then it is there but off,
  // then it is on. A step that gave up at the first answer could not report it as on.
  const answers = [{ found: false }, { found: true, checked: false }, { found: true, checked: true }]
  const page = async (command: string) => command === 'ai-control' && answers.shift()
  const driver = { page } as unknown as PageDriver
  expect(await disclosure(driver, 'label')).toMatchObject({ control: 'on' })
})
/**
 * The account lookup answers at once with the handle that is expected, so in the TikTok case only
 * the wait for the page can take time.
 */
const openers: [name: string, open: (driver: PageDriver) => Promise<unknown>][] = [
  ['TikTok', (driver) => verifyIdentity(driver, async () => ({ status: 'connected', handle: 'me' }), 'me')],
  ['Instagram', (driver) => openInstagramComposer(driver, false)],
]
for (const [name, open] of openers) {
  test(`on a slow line, ${name} gets half a minute to build its page`, async () => {
    // Time stands still except when the page is asked whether it is ready; each such question
    // costs 10 seconds. The page is ready at the third one, at 30,000 ms, so a shorter limit would
    // give up after 10 or 20 seconds.
    let elapsed = 0
    const clock = vi.spyOn(performance, 'now').mockImplementation(() => elapsed)
    // Registered at once, so the real clock returns even if the test fails and later tests don't
    // run on a frozen one.
    onTestFinished(() => clock.mockRestore())
    const page = async (command: string) => {
      // Answered before the clock moves, so this question doesn't eat into the half minute.
      if (command === 'instagram-entry') return { direct: true }
      elapsed += 10_000
      return elapsed >= 30_000
    }
    const check = async () => ({ url: 'https://www.tiktok.com/tiktokstudio/upload' })
    await withPolls(1, () => open({ platform: name.toLowerCase(), page, check } as unknown as PageDriver))
  })
}
test('a network that changes while the page loads stops no post', async () => {
  const load = vi.fn(async () => {})
  // Only the first load fails; the next one resolves. Two calls therefore mean one failure and one
  // successful retry.
  load.mockRejectedValueOnce(new Error("ERR_NETWORK_CHANGED (-21) loading 'https://www.tiktok.com/'"))
  const view = {} as WebContentsView
  await loadPlatformPage({ view, platform: 'tiktok', url: 'https://www.tiktok.com/', load, retryDelayMs: 1 })
  expect(load).toHaveBeenCalledTimes(2)
})
test('where a load hangs, the page before it is not taken for the one that was asked for', async () => {
  const load = vi.fn(async () => {})
  load.mockRejectedValueOnce(new Error('Platform navigation timed out'))
  // The view still shows the start page, while the shop's page was asked for. Both share an
  // origin, so comparing origins alone would wrongly accept the old page; the second load proves
  // that it wasn't.
  const webContents = { isDestroyed: () => false, getURL: () => 'https://www.tiktok.com/', stop() {} }
  const view = { webContents } as unknown as WebContentsView
  const url = 'https://www.tiktok.com/@my.shop'
  await loadPlatformPage({ view, platform: 'tiktok', url, load, retryDelayMs: 1 })
  expect(load).toHaveBeenCalledTimes(2)
})
test('a last button that TikTok replaces right before its click is pressed once it is back', async () => {
  // The first click finds no button, the second one succeeds. The third answer must be left over:
  // were it gone, the button would have been pressed again after a click that worked.
  const answers = [{ clicked: false, count: 0 }, { clicked: true }, { clicked: true }]
  const driver = { probe: async () => 1, click: async () => answers.shift() } as unknown as PageDriver
  await submitAfterReadiness({ driver, labels: ['Post'], progress: async () => {} })
  expect(answers).toHaveLength(1)
})
// Without rewriting, #Tee arrives as the link #tee. With it, the caption keeps its capital letter
// and carries no links at all.
for (const [name, rewritesTags, sent, links] of [
  ['become links, in small letters', false, 'Guter #tee und\n#kaffee', ['#tee', '#kaffee']],
  ['stay as they were approved where the page would rewrite them', true, 'Guter #Tee und\n#kaffee', []],
] as const) {
  test(`hashtags ${name}`, async () => {
    room.tiktok.treatment.rewritesTags = rewritesTags
    await post({ manifest: { ...manifest, caption: 'Guter #Tee und\n#kaffee' } }).receipt
    // Matching against a list also compares its length, so this demands exactly one post, and an
    // empty list of links means none.
    expect(room.tiktok.posts).toMatchObject([{ caption: sent, links }])
  }, 60_000)
}

/**
 * Each row bends the page in its own way, yet all must end in a proof. Only the named fields of
 * the proof are compared, so a row lists just what its case is about.
 */
const outcomes: [name: string, treatment: Partial<FakeTikTok['treatment']>, proof: object][] = [
  [
    'a picker that wants the pointer, below a question and a tour for new accounts',
    { picker: 'hover', isNewAccount: true },
    { music: { title: 'Upbeat Acoustic Guitar' } },
  ],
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
  [
    'a question after the click, below one that nobody has answered, and a notice after that',
    { afterPost: 'question', isNewAccount: true, saysSo: true },
    { signal: 'verified-post' },
  ],
  [
    'a composer that leads elsewhere',
    { afterPost: 'away' },
    { signal: 'verified-post', verification: { source: 'tiktok-studio-row' } },
  ],
  [
    'a page that takes no text yet, has another counter that never moves, and asks whether to turn on something else',
    { takesTextAfterMs: 1500, hasIdleCounter: true, isNewAccount: true },
    { signal: 'verified-post' },
  ],
  ['a caption that holds a text already', { hasOwnText: true }, { signal: 'verified-post' }],
  [
    'a page that never loads to its end, and shows photos that are still on their way',
    { hasLatePicture: true, uploadMs: 2000 },
    { signal: 'verified-post' },
  ],
]
for (const [name, treatment, proof] of outcomes) {
  test(`${name}: one post, and its proof`, async () => {
    Object.assign(room.tiktok.treatment, treatment)
    expect(await post().receipt).toMatchObject(proof)
    expect(room.tiktok.posts).toHaveLength(1)
  }, 60_000)
}
test('a post that only its owner sees says so, also where TikTok calls it published', async () => {
  Object.assign(room.tiktok.treatment, { isPrivate: true, saysSo: true })
  await expect(post().receipt).rejects.toThrow('Sichtbarkeit: Only you')
  // The post exists although the receipt was rejected: this error speaks of who can see it, and
  // doesn't mean that nothing was sent.
  expect(room.tiktok.posts).toHaveLength(1)
}, 60_000)
test('a page that never takes the texts gets no post without them', async () => {
  // The page would take text only after 60 seconds, which is also the limit of this test, so the
  // run has to give up by itself after its two attempts.
  room.tiktok.treatment.takesTextAfterMs = 60_000
  const { receipt } = post({
    async progress(_status, phase) {
      if (phase.includes('Beschreibung wird eingefügt')) hurry()
    },
  })
  await expect(receipt).rejects.toThrow('Die Beschriftung stimmt nach zwei Einfügeversuchen nicht')
  expect(room.tiktok.posts).toEqual([])
}, 60_000)
test('a test run goes all the way to the last button and leaves it alone', async () => {
  vi.stubEnv('RADAREZ_PUBLISH_DRY_RUN', '1')
  const { receipt, phases } = post()
  await expect(receipt).rejects.toThrow('Testlauf')
  // The last phase is still the confirmation of the uploads, so no press of the button was
  // announced after it. The receipt rejects because there is no post to prove.
  expect(phases.at(-1)).toContain('Upload aller 2 Bilder wird bestätigt')
  expect(room.tiktok.posts).toEqual([])
}, 60_000)
