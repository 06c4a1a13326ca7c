/*
 * Drives the app in a real browser page against a running service and a fake YouTube, from
 * connecting a channel to planning, posting, correcting and deleting Shorts. The fake, the service
 * and the page are shared by the whole run, and so is what they store: connected channels, drafts,
 * publications and planned jobs carry over from test to test. The tests therefore depend on their
 * order, and several undo their plans at the end. Most steps pair an action in the page with a
 * change through the service's API, which plays the part of another window. How the fake answers
 * is steered through its `treatment`, and what reached it is read from its `videos` and `calls`.
 */
import { createHash } from 'node:crypto'
import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createYoutubeSignIn } from '../../desktop/bridge/youtube-sign-in.ts'
import { sendRequest } from '../../src/clients/publication-recovery.ts'
import type { EditorState } from '../../src/models/bridge/desktop-bridge.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import { saveDemoDrafts } from '../support/demo-drafts.ts'
import { addDesktop, sendAsDesktop } from '../support/desktop-in-page.ts'
import { readFrames, writeSound } from '../support/film.ts'
import { freePort } from '../support/free-port.ts'
import { makePost, planPost } from '../support/make-post.ts'
import { openDraft } from '../support/open-draft.ts'
import { closeBrowser, newProfile, openPage } from '../support/open-page.ts'
import { type FakeYoutube, startYoutube } from '../support/platforms/youtube.ts'
import { aReviewedRequest, aSlidePicture } from '../support/publishing.ts'
import { type RunningService, restarted, startService } from '../support/start-service.ts'

/**
 * Node loads this module ahead of the service's own code, through `--import` in NODE_OPTIONS
 * below. `--import` needs a path or URL, hence the conversion from this module's address.
 */
const reachYoutube = fileURLToPath(new URL('../support/reach-youtube.ts', import.meta.url))
/**
 * The service gets this value in its environment and the sign-in relay gets it as its `nonce`, so
 * both sides have to hold the same one.
 */
const nonce = 'n'.repeat(43)
/**
 * These three are assigned in `beforeAll` and read by every helper below. `service` is replaced
 * when a test restarts it, so helpers read the variable anew at each call and don't keep a copy.
 */
let youtube: FakeYoutube
let service: RunningService
let page: Page

beforeAll(async () => {
  // The fake has to run first, because `environment()` reads its origin for the service that
  // starts next.
  youtube = await startYoutube()
  // The order matters later: `slice(1)` leaves the second channel alone, and one test reverses the
  // list.
  youtube.treatment.channels = [
    { id: 'UCloma123456', title: 'Loma Mornings' },
    { id: 'UCother12345', title: 'Second channel' },
  ]
  service = await startService({ env: { ...environment(), PORT: String(await freePort()) } })
  await saveDemoDrafts(service)
  page = (await openPage(service.url)).page
  page.setDefaultTimeout(30_000)
  // The desktop object has to be there before `addSignIn`, whose script adds its functions to
  // `vazuvedDesktop`.
  await addDesktop(page, service, { tiktok: 'published', instagram: 'published' })
  await addSignIn()
  // Init scripts run when a document loads, so the page that is already open gets the desktop
  // functions only with this reload.
  await page.reload()
  await page.getByRole('navigation').first().waitFor()
})
afterAll(async () => {
  // Taken down in the reverse order of use: the page calls the service and the service calls the
  // fake. `service` is by now the restarted one if the test that kills it got that far.
  await closeBrowser()
  await service.stop()
  await youtube.stop()
})

/**
 * A function and not an object, since `youtube` is still unset when this module loads. The restart
 * calls it again, so that the new process gets the same values.
 */
const environment = () => ({
  FAKE_PROVIDERS: youtube.origin,
  NODE_OPTIONS: `--import=${reachYoutube}`,
  RADAREZ_DESKTOP_NONCE: nonce,
})

/** The desktop program's own relay, which opens Google's page in the person's other browser. */
async function addSignIn(): Promise<void> {
  // The origin is read once here. That holds for the whole run because the restarted service is
  // given the same port.
  const signIn = createYoutubeSignIn({
    origin: service.url,
    nonce: () => nonce,
    // Resolves only after the whole sign-in has gone through in a profile of its own, up to the
    // page that sends the person back. Nothing of it happens in the page under test, which learns
    // the outcome by asking for the status.
    async openExternal(address) {
      const browser = await newProfile()
      // Only Google's sign-in address is answered from the fake. The way back to the service is a
      // normal request, so the service's own handling of it is tested.
      await browser.route('https://accounts.google.com/**', async (route) => {
        const answer = await fetch(youtube.local(route.request().url()))
        await route.fulfill({ contentType: 'text/html', body: await answer.text() })
      })
      const google = await browser.newPage()
      await google.goto(address)
      await google.getByRole('link', { name: 'Continue' }).click()
      await google.getByText('You can return to Radarez.').waitFor()
    },
  })
  // Runs in the test's process and is called from the page. `start` has its own method, while
  // `status`, `confirm` and `cancel` are passed on by name; the cast to 'status' only satisfies
  // the type.
  await page.exposeFunction('askYoutube', (name: string, request: Record<string, unknown>) => {
    if (name === 'start') return signIn.start(request)
    return signIn.continue(name as 'status', request)
  })
  await page.addInitScript(() => {
    // Makes one desktop function for each step: `ask('confirm')` gives a function that takes a
    // request and calls `askYoutube('confirm', request)`. It is defined inside the script since
    // nothing of this module's scope exists in the page.
    const ask = (name: string) => (request: object) =>
      (window as unknown as { askYoutube: (name: string, request: object) => Promise<object> }).askYoutube(
        name,
        request,
      )
    Object.assign((window as unknown as { vazuvedDesktop: object }).vazuvedDesktop, {
      startYouTubeLogin: ask('start'),
      getYouTubeOAuthStatus: ask('status'),
      confirmYouTubeOAuth: ask('confirm'),
      cancelYouTubeOAuth: ask('cancel'),
      // Keeps the last state that the page reported on `window`, where a later test reads `busy`
      // and `sends` from it.
      setEditorState: async (state: object) => Object.assign(window, { editorState: state }),
    })
  })
}

test('a channel is connected in the settings, with Google in another browser', async () => {
  await page.goto(`${service.url}/#settings?section=accounts`)
  const row = page.locator('[data-platform=youtube]')
  // Both originals are kept, because the next steps replace them on the fake and put them back.
  const { granted, channels } = youtube.treatment
  // Google grants just the first of the permissions, as when somebody leaves a box unticked. The
  // sign-in has to stop there and ask for all of them.
  youtube.treatment.granted = granted.slice(0, 1)
  await row.getByRole('button', { name: 'Connect' }).click()
  await row.getByText('Allow all requested permissions').waitFor()
  youtube.treatment.granted = granted
  // All permissions are back, but the Google account has no channel. This is a failure of its own,
  // with a hint at which account to use.
  youtube.treatment.channels = []
  await row.getByRole('button', { name: 'Try again' }).click()
  await row.getByRole('button', { name: 'Connect' }).click()
  await row.getByText("Couldn't complete YouTube OAuth.").waitFor()
  await row.getByText('Google account that your YouTube channel belongs to').waitFor()
  youtube.treatment.channels = channels
  await row.getByRole('button', { name: 'Try again' }).click()
  await row.getByRole('button', { name: 'Connect' }).click()
  await row.getByRole('button', { name: 'Loma Mornings' }).click()
  await expect.poll(() => row.innerText()).toContain('Connected')
  // Asks the service for the channel that the first workspace posts to. The page saying
  // "Connected" wouldn't prove that the brand follows.
  const brandChannel = async () =>
    (await service.request('/api/workspaces')).body.workspaces[0].channels.youtube
  // Polled, since the page can show the connection before the workspace has been updated.
  await expect.poll(brandChannel).toBe('UCloma123456')
  const { body } = await service.request('/api/youtube-accounts')
  expect(body).toMatchObject({
    selectedChannelId: 'UCloma123456',
    accounts: [{ connectionState: 'connected' }],
  })

  const choose = async (item: string) => {
    await row.getByRole('button', { name: 'More actions for YouTube' }).click()
    await page.getByRole('menuitem', { name: item }).click()
  }
  // A second channel is chosen as soon as it is added, and removing it gives the brand back to the
  // first one, which is still connected.
  await choose('Add another channel')
  await row.getByRole('button', { name: 'Second channel' }).click()
  await expect.poll(brandChannel).toBe('UCother12345')
  await choose('Remove channel')
  await page.getByRole('dialog').getByRole('button', { name: 'Remove' }).click()
  await expect.poll(brandChannel).toBe('UCloma123456')

  // The permission is withdrawn on YouTube's side alone. The service has to find that out by
  // itself and ask for a new sign-in, which the reloaded page then shows.
  youtube.revoke()
  await page.reload()
  await row.getByText('Sign in again').waitFor()
  // Whoever is signed in to Google as somebody else doesn't post there unasked.
  youtube.treatment.channels = channels.slice(1)
  // `exact` matters here: names are otherwise matched by substring and without regard to case.
  await row.getByRole('button', { name: 'Sign in', exact: true }).click()
  await row.getByRole('button', { name: 'Second channel' }).waitFor()
  await row.getByRole('button', { name: 'Cancel' }).click()
  // The sign-in offered another channel and was cancelled, so the brand must still point to the
  // one it had.
  expect(await brandChannel()).toBe('UCloma123456')
  youtube.treatment.channels = channels
  await row.getByRole('button', { name: 'Sign in', exact: true }).click()
  await row.getByRole('button', { name: 'Loma Mornings' }).click()
  await row.getByText('Connected', { exact: true }).waitFor()
})

test('the new version of a planned post keeps its YouTube channel, also once the brand posts with another one', async () => {
  const title = 'What the tide brings back'
  // The default channel of `prepareWithShort` is the first one, which is what the new version has
  // to keep.
  const { id: publicationId, reviewToken, draftId } = await prepareWithShort(title, 60)
  // Two days ahead: 2 × 86,400,000 ms, far enough that the job doesn't come due during the run.
  const slotAt = new Date(Date.now() + 2 * 86_400_000).toISOString()
  const wish = { publicationId, reviewToken, slotAt, idempotencyKey: 'plan-tide' }
  const { job } = (await service.request('/api/schedule/jobs', { body: wish })).body

  await page.goto(`${service.url}/#settings?section=accounts`)
  const account = page.locator('[data-platform=youtube]')
  await account.getByRole('button', { name: 'More actions for YouTube' }).click()
  await page.getByRole('menuitem', { name: 'Add another channel' }).click()
  await account.getByRole('button', { name: 'Second channel' }).click()
  const accounts = async () => (await service.request('/api/youtube-accounts')).body
  // From here on the brand posts with the second channel, while the planned post still belongs to
  // the first. The rest of the test rests on this difference.
  await expect.poll(async () => (await accounts()).selectedChannelId).toBe('UCother12345')

  // Whoever leaves out its Short in a newer post, or sends that one elsewhere, hears that it still goes out, with a
  // channel that is left out, too.
  await openDraft(page, title)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await button('Prepare a new post with the current draft').click()
  const rowOf = (channel: string) => page.locator(`[data-channel=${channel}]`)
  await rowOf('tiktok').getByRole('switch').uncheck()
  await rowOf('youtube').getByRole('combobox').selectOption('Second channel')
  // The row now names the second channel for the new post, yet the older Short remains planned for
  // the first, and the notice has to name that one.
  await rowOf('youtube').getByText('Stays scheduled: Loma Mornings').waitFor()
  await rowOf('youtube').getByRole('switch').uncheck()
  await rowOf('youtube').getByText('Stays scheduled:').waitFor()
  // The next posts would go without them, too.
  for (const channel of ['youtube', 'tiktok']) await rowOf(channel).getByRole('switch').check()
  await page.reload()

  const { body: draft } = await service.request(`/api/drafts/${draftId}`)
  const slides = [{ ...draft.slides[0], title: 'What the sea brings back' }, draft.slides[1]]
  // Changing one slide is what makes a new version. `basedOn` names the state of the draft that
  // this edit started from, and the draft's own title stays, so it can still be found by it.
  await service.request('/api/drafts', { body: { ...draft, slides, basedOn: draft.updatedAt } })

  await openDraft(page, /What the tide brings back/)
  await button('Review new version').click()
  const channel = page.getByRole('combobox', { name: 'YouTube account' })
  await channel.waitFor()
  // The brand's choice is the second channel by now, so the first one here can only come from the
  // planned post.
  await expect.poll(() => channel.inputValue()).toBe('UCloma123456')
  await channel.selectOption('Second channel')
  await expect.poll(() => channel.inputValue()).toBe('UCother12345')

  const words = 'No 5 am club, no ice bath. Just five small things that I still do after a whole year.'
  // Another window gives the brand's Shorts to the first one again, which nobody has confirmed for this post.
  await openDraft(page, /5 quiet habits/)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  // A draft without a planned post begins with the brand's channel, unlike the new version above.
  await expect.poll(() => channel.inputValue()).toBe('UCother12345')
  // Texts that come later would have to be confirmed, too.
  for (const [name, text] of Object.entries({
    Title: 'Quiet mornings',
    Description: words,
    Hashtags: '#calm',
  }))
    await page.getByRole('textbox', { name, exact: true }).fill(text)
  const consent = page.getByRole('checkbox', { name: /^Content, rights/ })
  // Confirmed while the second channel is chosen. The change that follows must take this
  // confirmation back, since it was given for another channel.
  await consent.check()
  await service.request('/api/youtube-accounts', { body: { action: 'select', channelId: 'UCloma123456' } })
  // Its automations follow, whatever becomes of that window.
  const { body: brands } = await service.request('/api/workspaces')
  expect(brands.workspaces[0].channels.youtube).toBe('UCloma123456')
  await expect.poll(() => channel.inputValue()).toBe('UCloma123456')
  await expect.poll(() => consent.isChecked()).toBe(false)
  await page.reload()

  // The next ones begin without it.
  const steps = {
    [`schedule/jobs/${job.id}/cancel`]: {},
    'publications/trash': { ids: [publicationId], trashed: true },
    'youtube-accounts': { action: 'unlink', channelId: 'UCother12345' },
  }
  for (const [path, body] of Object.entries(steps)) {
    expect((await service.request(`/api/${path}`, { body })).status).toBe(200)
  }
})

test('a Short that was left behind doesn’t stand before the new version of the post that took its time', async () => {
  const title = 'What the moon pulls'
  const short = await prepareWithShort(title, 70)
  await planPost(service, short, 2)
  const { draftId } = short
  // Made from the same draft but for TikTok alone, so the draft now has a planned post with a
  // Short and another one without.
  const { post } = await makePost(service, title, { draftId, channels: ['tiktok'] })
  const job = await planPost(service, post, 3)
  const { body: draft } = await service.request(`/api/drafts/${draftId}`)
  const slides = [{ ...draft.slides[0], title: 'What the moon moves' }, draft.slides[1]]
  await service.request('/api/drafts', { body: { ...draft, slides, basedOn: draft.updatedAt } })

  await openDraft(page, /What the moon pulls/)
  await button('Review new version').click()
  await page.getByRole('checkbox', { name: /^Content, rights/ }).waitFor()
  // TikTok switched on shows that the dialog opened for the version to be corrected with its
  // channel, and the Short left behind didn't take its place.
  expect(await page.getByRole('switch', { name: 'Publish to TikTok' }).isChecked()).toBe(true)
  await service.request(`/api/schedule/jobs/${job.id}/cancel`, { body: {} })
  await service.request('/api/publications/trash', { body: { ids: [short.id, post.id], trashed: true } })
  await page.reload()
})

/** A track of the library and a recording, in the open video studio. */
async function addSound(): Promise<void> {
  // A constant level of 0.1 and not zero, so that the recording isn't plain silence.
  const recording = await writeSound(service.data, 'Two sentences.wav', new Float32Array(96_000).fill(0.1))
  const studio = page.getByRole('region', { name: 'Video studio' })
  await studio.getByRole('tab', { name: 'Music' }).click()
  const track = studio.getByRole('listitem').filter({ hasText: 'Late Coffee' })
  await track.getByRole('button').last().click()
  await studio.locator('input[type=file]').setInputFiles(recording)
  await studio.getByText('Two sentences.wav').first().waitFor()
  // Callers read the stored project or leave the studio right after this, so the sound has to be
  // saved before this function returns.
  await studio.getByText('Saved', { exact: true }).waitFor()
}

const button = (name: string | RegExp) => page.getByRole('button', { name })

/** Posts the open slideshow as a Short alone. */
async function postShort(title: string, description: string): Promise<void> {
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  const ready = page.locator('[data-channel=youtube]').getByText('Ready')
  const anew = button('Prepare a new post with the current draft')
  // The dialog opens in one of two ways: ready for a first post, or with an older post and the
  // offer to prepare a new one. `isVisible` below doesn't wait, so one of the two has to be there
  // first, and `first()` covers the case that both are.
  await ready.or(anew).first().waitFor()
  if (await anew.isVisible()) await anew.click()
  await page.locator('[data-channel=youtube]').getByText('uses your video').waitFor()
  for (const channel of ['TikTok', 'Instagram']) {
    await page.getByRole('switch', { name: `Publish to ${channel}` }).uncheck()
  }
  // The draft's video needs the library track by now, so `addSound` has to come before this
  // function.
  await page.getByText('Your video’s music · Late Coffee').waitFor()
  await page.getByRole('textbox', { name: 'Title', exact: true }).fill(title)
  await page.getByRole('textbox', { name: 'Description', exact: true }).fill(description)
  // Comes after the texts, because changing them would call for a new confirmation.
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
  await button('Send now').click()
}

test('the draft’s own video goes out once, although the service is killed in the middle of it, and its proof is shown', async () => {
  await openDraft(page, /5 quiet habits/)
  await button('Export').click()
  // Waiting begins before the click, otherwise a quick reply could be missed. The address of this
  // saved project ends in the draft's id, which is used again further down.
  const isSaved = page.waitForResponse(
    (reply) => reply.url().includes('/video-studio/project/') && reply.request().method() === 'POST',
  )
  await page.getByRole('menuitem', { name: /^Create video/ }).click()
  const filmAddress = (await isSaved).url()
  await addSound()
  const { body: film } = await service.request(new URL(filmAddress).pathname)
  // Deletes the recording's file while the project still refers to it. The path in the project
  // continues the data folder's, so the two are simply joined.
  await rm(service.data + film.project.audio.voiceOver.media)
  await openDraft(page, /5 quiet habits/)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  const lost = page.getByRole('listitem').filter({ hasText: 'The file of your recording is gone.' })
  await lost.getByRole('button', { name: 'Change it in the video studio' }).click()
  // Uploads the recording anew, and so gives the project a file that exists again.
  await addSound()
  await page.getByText('The file of your recording is gone.').waitFor({ state: 'detached' })
  await openDraft(page, /5 quiet habits/)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  // What is told of the lost recording may still be there for a moment, with the same button.
  const music = page.getByRole('region', { name: 'Your video’s music' })
  await music.getByRole('button', { name: 'Change it in the video studio' }).click()
  await page.getByRole('tab', { name: 'Music', selected: true }).waitFor()
  await openDraft(page, /5 quiet habits/)
  // Reads what the page last told the desktop through `setEditorState`.
  const editorState = () =>
    page.evaluate(() => (window as unknown as { editorState: EditorState }).editorState)
  let isBusy = false
  // Another window changes the film while it is drawn for the post.
  await page.route(
    '**/video-studio/export/**',
    async (route) => {
      // Noted while the export request is held back, so it shows the state in the middle of
      // drawing. It is checked later, as the handler has no view of how the test goes on.
      isBusy = (await editorState()).busy
      const [draftId] = new URL(filmAddress).pathname.split('/').slice(-1)
      const path = `/api/video-studio/project/${draftId}`
      const { project } = (await service.request(path)).body
      // `with` copies the list and replaces the first shot, whose 1200 ms serve as a mark: the
      // plan of the post that goes out in the end must show the same number.
      const shots = project.shots.with(0, { ...project.shots[0], durationMs: 1200 })
      const body = { project: { ...project, shots }, baseRevision: project.revision }
      expect((await service.request(path, { body })).body.project.shots[0].durationMs).toBe(1200)
      // The request goes on only after the change is stored, so the film is already another one
      // than its owner approved. With `times: 1`, the second attempt is left alone and can
      // succeed.
      await route.continue()
    },
    { times: 1 },
  )
  // Applies to looking the video up, which comes after the upload. The service ends at the point
  // where YouTube has the Short and nobody has noted how it went.
  youtube.treatment.mood = ({ name }) =>
    name.startsWith('GET www.googleapis.com/youtube/v3/videos') ? 'killed' : undefined
  await postShort(
    'Five quiet habits for mornings',
    'No 5 am club, no ice bath. Just five small things that I still do after a whole year.',
  )
  // Nobody has confirmed that film yet.
  await page.getByText('The draft was changed after its text was approved.').waitFor({ timeout: 60_000 })
  // The changed film was refused before anything was uploaded, and the confirmation is unchecked
  // again below.
  expect(youtube.videos).toEqual([])
  expect(isBusy, 'closing the program would end it').toBe(true)
  await page.getByRole('checkbox', { name: /^Content, rights/, checked: false }).check()
  await button('Send now').click()
  const looksAtIt = () => youtube.calls.includes('GET www.googleapis.com/youtube/v3/videos')
  await expect.poll(looksAtIt, { timeout: 120_000 }).toBe(true)
  // The page reports `sends` for as long as something is on its way, so it has to be set before
  // the restart and gone after it.
  const sends = async () => (await editorState()).sends !== undefined
  await expect.poll(sends).toBe(true)

  // Lifted before the restart, or the lookup by the new process would meet the same end.
  youtube.treatment.mood = () => undefined
  // The same port keeps the open page's address and the origin of the sign-in relay valid.
  const port = new URL(service.url).port
  service = await restarted(service, { ...environment(), PORT: port })
  await page.goto(`${service.url}/#published-library`)
  // Going to an address that differs only after the `#` doesn't load the page again. The reload
  // does, and the page then reads everything from the service anew.
  await page.reload()
  await expect.poll(sends).toBe(false)
  await page
    .locator('.sent-row')
    .first()
    .getByRole('button', { name: /Check on platform|View details|Details/ })
    .first()
    .click()
  const address = `https://www.youtube.com/shorts/${youtube.videos[0]?.id}`
  await page.locator(`a[href="${address}"]`, { hasText: 'Open post' }).waitFor()
  // One video in all: the restarted service found the earlier upload and didn't send a second one.
  expect(youtube.videos).toHaveLength(1)
  const { body } = await service.request('/api/publications')
  expect(body.publications[0].videoProject.plan).toMatchObject({
    shots: [{ durationMs: 1200 }, ...Array(body.publications[0].videoProject.plan.shots.length - 1).fill({})],
    audio: { music: { trackId: 'late-coffee' }, voiceOver: { offsetMs: 0 } },
  })
  expect(youtube.videos[0]?.snippet.description).toContain('Late Coffee – Radarez')
}, 240_000)

/** How far the pictures of two films lie apart on average, of 255. */
async function difference(one: string, other: string): Promise<number> {
  const [a, b] = await Promise.all([readFrames(one), readFrames(other)])
  // Frames are compared by number, which makes sense only for films of equal length.
  expect(a.count).toBe(b.count)
  let [sum, points] = [0, 0]
  for (let frame = 0; frame < a.count; frame += 10) {
    // A grid of 27 × 48 points, 40 pixels apart, so 1296 for each tenth frame. Point 28 gives x =
    // (28 % 27) × 40 = 40 and y = 1 × 40 = 40; the last one, 1295, lies at 1040 and 1880.
    for (let at = 0; at < 27 * 48; at++) {
      const place = [(at % 27) * 40, Math.floor(at / 27) * 40] as const
      // One of the color values is enough to tell the slides apart, and so each point adds between
      // 0 and 255.
      const colors = [a, b].map((film) => film.colorAt(frame, ...place)[1]) as [number, number]
      sum += Math.abs(colors[0] - colors[1])
      points += 1
    }
  }
  return sum / points
}

test('each time, the film that was last seen in the studio is posted', async () => {
  // Each slide has a background of its own, so a film with slides missing or in another order
  // differs clearly when it is compared. The misspelt second text is the one that is corrected
  // later on.
  const colors = ['#8a2f2f', '#2f6f8a', '#3d7a4a', '#7a5a2f', '#5a3d8a']
  const texts = [
    'Open the window',
    'Drink a glas of water',
    'Read ten pages',
    'Stretch your back',
    'Lights out',
  ]
  const slides = texts.map((title, index) => ({
    title,
    body: '',
    design: { background: colors[index], ink: '#ffffff', layout: 'centered' },
  }))
  const { body: draft } = await service.request('/api/drafts', { body: { title: 'Slow evenings', slides } })
  const readDraft = async () => (await service.request(`/api/drafts/${draft.id}`)).body
  const studio = page.getByRole('region', { name: 'Video studio' })
  const clips = studio.getByRole('list', { name: 'Slides' }).getByRole('listitem')
  const openStudio = async () => {
    await openDraft(page, /Slow evenings/)
    await button('Export').click()
    await page.getByRole('menuitem', { name: /^Create video/ }).click()
    await clips.first().waitFor()
  }

  await openStudio()
  await addSound()
  // Another window makes its slides shorter: this film is rendered four times.
  const path = `/api/video-studio/project/${draft.id}`
  const { project } = (await service.request(path)).body
  // Each shot lasts a second, and the label of the fifth slide below shows when the open studio
  // has taken that over.
  const shots = project.shots.map((shot: object) => ({ ...shot, durationMs: 1000 }))
  await service.request(path, { body: { project: { ...project, shots }, baseRevision: project.revision } })
  await studio.getByRole('button', { name: 'Slide 5 · 1 s' }).waitFor()
  await studio.getByRole('tab', { name: 'Captions' }).click()
  await studio.getByRole('button', { name: 'Captions from slide text' }).click()
  // Index 3 is the fourth slide. It is deleted as a clip in the studio, while the third is deleted
  // from the slideshow further down: of five clips, three remain.
  await clips.nth(3).click({ position: { x: 12, y: 10 } })
  await page.keyboard.press('Delete')
  await expect.poll(() => clips.count()).toBe(4)
  await studio.getByText('Saved', { exact: true }).waitFor()
  // The draft has to have caught up with the studio, since it is read next and sent back as a
  // whole.
  await expect.poll(async () => (await readDraft()).slides[0].videoDurationSeconds).toBe(2)

  // Another window corrects the second slide and deletes the third.
  const stored = await readDraft()
  // `toSpliced` leaves the stored list alone and returns a copy without the third slide, whose
  // second entry is then replaced.
  const edited = stored.slides.toSpliced(2, 1)
  edited[1] = { ...edited[1], title: 'Drink a glass of water' }
  await service.request('/api/drafts', { body: { ...stored, slides: edited } })
  await page.goto(`${service.url}/#library`)
  await page.reload()
  await openStudio()
  await expect.poll(() => clips.count()).toBe(3)
  await studio.getByRole('button', { name: 'Drink a glass of water' }).waitFor()
  await button('Export video').click()
  await button('Start export').click()
  await page.getByText('Video ready').waitFor({ timeout: 180_000 })
  // Listens before the click, so that the download can't start unseen.
  const download = page.waitForEvent('download')
  await page.getByRole('link', { name: 'Save video' }).click()
  // This is the film that its owner has seen. Both posts below are measured against it.
  const seen = join(service.data, 'seen.mp4')
  await (await download).saveAs(seen)

  // The film keeps its order when slides change places in the slideshow: whoever reviews it reads so, and sees it.
  const { slides: order, ...last } = await readDraft()
  await service.request('/api/drafts', { body: { ...last, slides: order.toReversed() } })
  // The draft was changed behind the page's back, so the page is loaded anew before the draft is
  // opened.
  const reopen = async () => {
    await page.goto(`${service.url}/#library`)
    await page.reload()
    await openDraft(page, /Slow evenings/)
  }
  await reopen()
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await page.getByText('Your video shows the slides in another order').waitFor()

  const post = async () => {
    await reopen()
    await postShort(
      'Slow evenings at home',
      'Five small things that make an evening longer, without a screen.',
    )
  }
  const newest = async () => {
    const { body } = await service.request('/api/publications')
    // Takes the first match, so it relies on the service listing newer publications first.
    return body.publications.find(({ draftId }: { draftId: string }) => draftId === draft.id)
  }
  // Finds the file that YouTube received last by comparing hashes with the films in the service's
  // folder. No match means that something else was uploaded, and this throws rather than returning
  // a wrong path.
  const posted = async () => {
    const folder = join(service.data, 'youtube-videos')
    for (const name of await readdir(folder)) {
      const path = join(folder, name, 'slideshow.mp4')
      const sha256 = createHash('sha256')
        .update(await readFile(path))
        .digest('hex')
      if (sha256 === youtube.videos.at(-1)?.sha256) return path
    }
    throw new Error('Another film was posted.')
  }

  // Empties the fake's own list in place, so that the counts below start at zero.
  youtube.videos.length = 0
  // Only the request that opens an upload fails. The post is thus marked as failed without a video
  // on YouTube.
  youtube.treatment.mood = ({ name }) =>
    name.startsWith('POST www.googleapis.com/upload') ? 'cut-before' : undefined
  await post()
  await expect.poll(async () => (await newest())?.youtube?.status, { timeout: 60_000 }).toBe('failed')
  youtube.treatment.mood = () => undefined
  // What asks for its owner leads to where it can be sent again, not to the trash.
  await page.goto(`${service.url}/#library`)
  await page.locator('.activity-trigger').first().click()
  const notice = page.locator('.activity-panel .activity-row', { hasText: 'Slow evenings at home' })
  await notice.getByRole('button', { name: 'View details' }).click()
  await button(/^Send again/).waitFor()
  // The second time, its owner has deleted the first one on YouTube.
  for (const count of [1, 2]) {
    await post()
    // The count goes on to 2 although the first video was removed in between, since the fake's
    // list keeps it.
    await expect.poll(() => youtube.videos.length, { timeout: 60_000 }).toBe(count)
    await expect.poll(async () => (await newest())?.youtube?.status, { timeout: 60_000 }).toBe('published')
    // An average below 2 of 255 leaves room for encoding, but not for another slide, order or text
    // color. Equal hashes would ask too much of two separate exports.
    expect(await difference(seen, await posted())).toBeLessThan(2)
    const { music, voiceOver } = (await newest()).videoProject.plan.audio
    expect([music?.trackId, voiceOver?.offsetMs]).toEqual(['late-coffee', 0])
    // Without this, YouTube would still have the same slides when the second round posts them.
    youtube.remove(String(youtube.videos.at(-1)?.id))
  }
}, 300_000)

/** A post to TikTok with its Short, as its owner has reviewed it. */
async function prepareWithShort(title: string, picture: number, youtubeChannelId = 'UCloma123456') {
  // Each second of a Short takes one to render.
  const slides = [title, 'Try it tomorrow'].map((text) => ({ title: text, videoDurationSeconds: 2 }))
  const { body: draft } = await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })
  const request = await aReviewedRequest({
    draftId: draft.id,
    tiktokTitle: title,
    channels: ['tiktok'],
    images: [await aSlidePicture(picture), await aSlidePicture(picture + 1)],
    accountTargets: { tiktok: { profileId: 'own-tiktok', expectedHandle: 'loma.mornings' } },
    youtubeEnabled: true,
    youtubeChannelId,
    youtubeMusicTrackId: 'late-coffee',
    youtubeStartPolicy: 'after-social-attempts',
  })
  return (await service.request('/api/publications', { body: request })).body
}

test('what a post answers to its page says how its Short stands: planned, taken back and continued', async () => {
  const title = 'What drifting snow builds'
  const { id, fingerprint, reviewToken } = await prepareWithShort(title, 60)
  // Returns the state of the post and that of its Short side by side, as this very answer gives
  // them, without asking for the publication again.
  const ask = async (step: string, body: object) => {
    const answer = (await service.request(`/api/publications/${id}/${step}`, { body })).body
    return [answer.status, answer.youtube?.status]
  }
  const scheduledAt = new Date(Date.now() + 86_400_000).toISOString()
  expect(await ask('schedule', { reviewToken, scheduledAt })).toEqual(['scheduled', 'waiting-social'])
  // Taking the plan back makes the post ready again and leaves its Short waiting, neither sent nor
  // dropped.
  expect(await ask('cancel', {})).toEqual(['ready', 'waiting-social'])

  const find = async () =>
    (await service.request('/api/publications')).body.publications.find(
      (post: { id: string }) => post.id === id,
    )
  // TikTok refuses, and the Short goes out all the same: its policy waits for the attempt, not for
  // its success.
  const outcomes = { tiktok: 'refused', instagram: 'published' } as const
  await sendAsDesktop(service, { ...sendRequest(await find(), 'main'), publicationId: id }, outcomes)
  await expect.poll(async () => (await find()).youtube.status, { timeout: 60_000 }).toBe('published')

  // Deleted in YouTube Studio, as to correct its title, it no longer keeps the same slides away from there.
  youtube.remove((await find()).youtube.providerVideoId)
  await openDraft(page, title)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await button('Prepare a new post with the current draft').click()
  await page.locator('[data-channel=youtube]').getByRole('switch').check()
  // The service has to notice the deletion first. Waiting for 'hidden' is also satisfied by a text
  // that isn't there yet, so that check alone would prove little.
  await expect.poll(async () => (await find()).youtubeDeletionReport?.source).toBe('youtube')
  await page.getByText('YouTube already has these slides').waitFor({ state: 'hidden' })
  await page.reload()

  // TikTok was refused above, so it is the one to continue. The Short stays 'published' in the
  // answer and isn't sent again.
  const wish = { fingerprint, channels: ['tiktok'], confirm: CONFIRMATIONS.resume }
  expect(await ask('desktop-resume', wish)).toEqual(['ready', 'published'])
}, 120_000)

test('once another channel is connected in its place, a Short goes there, planned or left behind, as soon as its owner says so', async () => {
  const [tide, ebb] = ['What high tide takes', 'What low tide leaves'] as const
  // This one is never planned. It is the Short left behind, while the next one gets a job for its
  // time.
  const left = await prepareWithShort(ebb, 40)
  // Its page opens with this answer.
  expect(left.youtube).toMatchObject({ status: 'waiting-social' })
  const { id: publicationId, reviewToken } = await prepareWithShort(tide, 50)
  const slotAt = new Date(Date.now() + 2 * 86_400_000).toISOString()
  const wish = { publicationId, reviewToken, slotAt, idempotencyKey: 'plan-high-tide' }
  expect((await service.request('/api/schedule/jobs', { body: wish })).status).toBe(201)

  // The earlier test has unlinked the second channel, so no channel is left and the settings offer
  // "Connect" again.
  await service.request('/api/youtube-accounts', { body: { action: 'unlink', channelId: 'UCloma123456' } })
  // Reverses the list in place, so Google now names the second channel first.
  youtube.treatment.channels.reverse()
  await page.goto(`${service.url}/#settings?section=accounts`)
  await page.reload()
  const account = page.locator('[data-platform=youtube]')
  await account.getByRole('button', { name: 'Connect' }).click()
  await account.getByRole('button', { name: 'Second channel' }).click()
  await account.getByText('Connected', { exact: true }).waitFor()

  const outcomes = { tiktok: 'published', instagram: 'published' } as const
  const posts = async () => (await service.request('/api/publications')).body.publications
  const find = async (id: string) => (await posts()).find((post: { id: string }) => post.id === id)
  // The attempt at the other platforms brings the Short's turn. Its channel is gone, so it has to
  // fail rather than go to the new one unasked.
  await sendAsDesktop(service, { ...sendRequest(left, 'main'), publicationId: left.id }, outcomes)
  await expect.poll(async () => (await find(left.id)).youtube.status, { timeout: 60_000 }).toBe('failed')
  youtube.videos.length = 0
  await page.goto(`${service.url}/#published-library`)
  const sent = page.locator('.sent-row', { hasText: ebb })
  const details = sent.getByRole('button', { name: /details/i })
  await details.first().click()
  await page.getByText('The Short goes to the channel that is connected now: Second channel').waitFor()
  await button('Republish to YouTube').click()
  await page.getByRole('heading', { name: 'All channels confirmed' }).waitFor({ timeout: 90_000 })
  // One video, on the new channel, and only after its owner pressed the button that names it.
  expect(youtube.videos.map(({ channelId }) => channelId)).toEqual(['UCother12345'])

  await page.goto(`${service.url}/#plan`)
  await page
    .locator('.plan-row', { hasText: tide })
    .getByRole('button', { name: /^Review with/ })
    .click()
  await page.locator('[data-channel=youtube]').getByText('Second channel').waitFor()
  const texts = {
    Title: tide,
    Description:
      'The sea takes back what it left here, and a little more of the beach each time it comes by.',
    Hashtags: '#tides #beach',
  }
  for (const [name, text] of Object.entries(texts)) {
    await page.getByRole('textbox', { name, exact: true }).fill(text)
  }
  const atItsTime = button(/^Schedule · /)
  // Repeated by the poll until the post can be planned. The offer to reuse a text may turn up
  // late, and the confirmation can be taken back by changes, so both are dealt with in each round;
  // checking a checked box does nothing.
  const tick = async () => {
    if (await button('Same as above').isVisible()) await button('Same as above').click()
    await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
    return atItsTime.isEnabled()
  }
  await expect.poll(tick).toBe(true)
  await atItsTime.click()
  // Gives time and accounts of each job that is still open. The whole list is compared, so an open
  // job left by an earlier test would fail this one too.
  const planned = async () => {
    const { jobs } = (await service.request('/api/schedule?tz=UTC')).body
    const open = jobs.filter(({ state }: { state: string }) => state === 'scheduled')
    return open.map(({ accountKeys, slotAt: at }: { accountKeys: object; slotAt: string }) => [
      at,
      accountKeys,
    ])
  }
  // The new version keeps the exact time of the first plan and replaces its job: one entry, with
  // the second channel.
  await expect
    .poll(planned, { timeout: 60_000 })
    .toEqual([[slotAt, expect.objectContaining({ youtube: 'youtube:UCother12345' })]])
  // No Short is left over for the channel before.
  expect(await find(publicationId)).toMatchObject({ replacedBy: expect.any(String), scheduledAt: null })
}, 300_000)

// The last one, since its upload never ends.
test('a corrected version waits until the Short of the first is out, so that no second one goes beside it', async () => {
  // Matches the request that carries the film, not the POST before it. The upload therefore begins
  // and then gets no answer, which holds the Short at 'uploading'.
  const isUpload = ({ name }: { name: string }) => name.startsWith('PUT www.googleapis.com/upload')
  youtube.treatment.mood = (call) => (isUpload(call) ? 'silent' : undefined)
  const posts = [
    { title: 'Rye bread today for 5.40', picture: 70, tiktok: 'sought', state: 'uploading' },
    // Its turn comes after the other one.
    { title: 'Spelt rolls today for 1.90', picture: 80, tiktok: 'published', state: 'queued' },
  ] as const
  // Gives the states in the order of `posts`, so an index into one fits the other. A title that
  // isn't listed yet gives undefined, and the poll goes on.
  const shorts = async () => {
    const { publications } = (await service.request('/api/publications')).body
    return posts.map(({ title }) => {
      const post = publications.find(({ tiktokTitle }: { tiktokTitle: string }) => tiktokTitle === title)
      return post?.youtube.status
    })
  }
  // The order counts: the first upload has to be stuck before the second Short is sent, or that
  // one would be uploading and not queued.
  for (const [index, { title, picture, tiktok, state }] of posts.entries()) {
    // The first channel was unlinked in the test before, so the one that is connected now is named
    // here.
    const post = await prepareWithShort(title, picture, 'UCother12345')
    const request = { ...sendRequest(post, 'main'), publicationId: post.id }
    await sendAsDesktop(service, request, { tiktok, instagram: 'published' })
    await expect.poll(async () => (await shorts())[index], { timeout: 60_000 }).toBe(state)
    const { body: draft } = await service.request(`/api/drafts/${post.draftId}`)
    const slides = [{ ...draft.slides[0], title: 'Today for less' }, draft.slides[1]]
    await service.request('/api/drafts', { body: { ...draft, slides, basedOn: draft.updatedAt } })
    await page.goto(`${service.url}/#library`)
    await page.reload()
    await openDraft(page, new RegExp(title))
    await button(/^Publish(?!ed)/)
      .last()
      .click()
    const dialog = page.getByRole('dialog')
    // `count()` answers at once. Without waiting for the dialog's content, zero would also be the
    // result of a dialog that is still loading.
    await dialog.getByText('YouTube').first().waitFor()
    expect(await button('Prepare a new post with the current draft').count()).toBe(0)
    await dialog.getByRole('button', { name: 'Close' }).last().click()
  }
}, 300_000)
