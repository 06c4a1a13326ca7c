import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createYoutubeSignIn } from '../../desktop/bridge/youtube-sign-in.ts'
import { saveDemoDrafts } from '../support/demo-drafts.ts'
import { addDesktop } from '../support/desktop-in-page.ts'
import { writeSound } from '../support/film.ts'
import { closeBrowser, newProfile, openPage } from '../support/open-page.ts'
import { type FakeYoutube, startYoutube } from '../support/platforms/youtube.ts'
import { freePort } from '../support/start-program.ts'
import { type RunningService, restarted, startService } from '../support/start-service.ts'

const reachYoutube = fileURLToPath(new URL('../support/reach-youtube.ts', import.meta.url))
const nonce = 'n'.repeat(43)
let youtube: FakeYoutube
let service: RunningService
let page: Page

beforeAll(async () => {
  youtube = await startYoutube()
  youtube.treatment.channels = [
    { id: 'UCloma123456', title: 'Loma Mornings' },
    { id: 'UCother12345', title: 'Second channel' },
  ]
  service = await startService({ env: { ...environment(), PORT: String(await freePort()) } })
  await saveDemoDrafts(service)
  page = (await openPage(service.url)).page
  page.setDefaultTimeout(30_000)
  await addDesktop(page, service, { tiktok: 'published', instagram: 'published' })
  await addSignIn()
  await page.reload()
  await page.getByRole('navigation').first().waitFor()
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
  await youtube.stop()
})

const environment = () => ({
  FAKE_PROVIDERS: youtube.origin,
  NODE_OPTIONS: `--import=${reachYoutube}`,
  RADAREZ_DESKTOP_NONCE: nonce,
})

/** The desktop program's own relay, which opens Google's page in the person's other browser. */
async function addSignIn(): Promise<void> {
  const signIn = createYoutubeSignIn({
    origin: service.url,
    nonce: () => nonce,
    async openExternal(address) {
      const browser = await newProfile()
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
  await page.exposeFunction('askYoutube', (name: string, request: Record<string, unknown>) => {
    if (name === 'start') return signIn.start(request)
    return signIn.continue(name as 'status', request)
  })
  await page.addInitScript(() => {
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
    })
  })
}

test('a channel is connected in the settings, with Google in another browser', async () => {
  await page.goto(`${service.url}/#settings?section=accounts`)
  const row = page.locator('[data-platform=youtube]')
  await row.getByRole('button', { name: 'Connect' }).click()
  await row.getByRole('button', { name: 'Loma Mornings' }).click()
  await expect.poll(() => row.innerText()).toContain('Connected')
  const brandChannel = async () =>
    (await service.request('/api/workspaces')).body.workspaces[0].channels.youtube
  await expect.poll(brandChannel).toBe('UCloma123456')
  const { body } = await service.request('/api/youtube-accounts')
  expect(body).toMatchObject({
    selectedChannelId: 'UCloma123456',
    accounts: [{ connectionState: 'connected' }],
  })
})

/** A track of the library and a recording, in the open video studio. */
async function addSound(): Promise<void> {
  const recording = await writeSound(service.data, 'Two sentences.wav', new Float32Array(96_000).fill(0.1))
  const studio = page.getByRole('region', { name: 'Video studio' })
  await studio.getByRole('tab', { name: 'Music' }).click()
  const track = studio.getByRole('listitem').filter({ hasText: 'Late Coffee' })
  await track.getByRole('button').last().click()
  await studio.locator('input[type=file]').setInputFiles(recording)
  await studio.getByText('Two sentences.wav').first().waitFor()
  await studio.getByText('Saved', { exact: true }).waitFor()
}

test('the draft’s own video goes out once, although the service is killed in the middle of it, and its proof is shown', async () => {
  const button = (name: string | RegExp) => page.getByRole('button', { name })
  const openDraft = async () => {
    await page.goto(`${service.url}/#library`)
    await button(/5 quiet habits/)
      .first()
      .click()
  }
  await openDraft()
  await button('Export').click()
  const isSaved = page.waitForResponse(
    (reply) => reply.url().includes('/video-studio/project/') && reply.request().method() === 'POST',
  )
  await page.getByRole('menuitem', { name: /^Create video/ }).click()
  await isSaved
  await addSound()
  await openDraft()
  await button(/^Publish/)
    .last()
    .click()
  await page.locator('[data-channel=youtube]').getByText('Ready').waitFor()
  await page.locator('[data-channel=youtube]').getByText('uses your video').waitFor()
  for (const channel of ['TikTok', 'Instagram']) {
    await page.getByRole('switch', { name: `Publish to ${channel}` }).uncheck({ force: true })
  }
  await page.getByRole('textbox', { name: 'Title', exact: true }).fill('Five quiet habits for mornings')
  await page
    .getByRole('textbox', { name: 'Description', exact: true })
    .fill('No 5 am club, no ice bath. Just five small things that I still do after a whole year.')
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
  youtube.treatment.mood = ({ name }) =>
    name.startsWith('GET www.googleapis.com/youtube/v3/videos') ? 'killed' : undefined
  await button('Send now').click()
  const looksAtIt = () => youtube.calls.includes('GET www.googleapis.com/youtube/v3/videos')
  await expect.poll(looksAtIt, { timeout: 120_000 }).toBe(true)

  youtube.treatment.mood = () => undefined
  const port = new URL(service.url).port
  service = await restarted(service, { ...environment(), PORT: port })
  await page.goto(`${service.url}/#published-library`)
  await page.reload()
  await page
    .locator('.sent-row')
    .first()
    .getByRole('button', { name: /Check result|View details|Details/ })
    .first()
    .click()
  const address = `https://www.youtube.com/shorts/${youtube.videos[0]?.id}`
  await page.locator(`a[href="${address}"]`, { hasText: 'Open post' }).waitFor()
  expect(youtube.videos).toHaveLength(1)
  const { body } = await service.request('/api/publications')
  expect(body.publications[0].videoProject.plan.audio).toMatchObject({
    music: { trackId: 'late-coffee' },
    voiceOver: { offsetMs: 0 },
  })
  expect(youtube.videos[0]?.snippet.description).toContain('Late Coffee – Radarez')
}, 240_000)
