import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { presenceScript } from '../../desktop/standin/presence.ts'
import { sendRequest } from '../../src/clients/publication-recovery.ts'
import { makePost } from '../support/make-post.ts'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService
let library: DatabaseSync
beforeAll(async () => {
  service = await startService({ env: { RADAREZ_REMIX_STUB_DELAY_MS: '60000' } })
  library = new DatabaseSync(join(service.data, 'library.sqlite'))
})
afterAll(async () => {
  await closeBrowser()
  library.close()
  await service.stop()
})

/** Work as the service stores it, written by another program. */
function putWork(kind: string, id: string, fields: object): void {
  const now = new Date().toISOString()
  const value = JSON.stringify({ id, workspaceId: 'main', createdAt: now, updatedAt: now, ...fields })
  library.prepare('INSERT OR REPLACE INTO docs (kind, id, value) VALUES (?, ?, ?)').run(kind, id, value)
}

test('running work shows wherever one looks, can be stopped there, and tells when it has ended', async () => {
  const createdAt = new Date(Date.now() - 4 * 86_400_000).toISOString()
  const cutOffThen = { status: 'blocked', idea: 'A long walk', createdAt, updatedAt: createdAt }
  putWork('adaptation-job', 'cut off', cutOffThen)
  const { page, complaints } = await openPage(service.url)
  const activity = page.getByRole('button', { name: 'Activity' })
  await activity.waitFor()

  putWork('mobile-command', 'post', { status: 'queued', method: 'publishPublication' })
  putWork('sticker-job', 'sticker', { status: 'running', prompt: 'A small bird' })
  await page.getByRole('button', { name: 'Running: Sticker · A small bird' }).waitFor()
  await page.getByRole('button', { name: 'Waiting: From your phone' }).waitFor()
  expect(await activity.getAttribute('aria-label')).toBe('Activity · 2 active')

  const failure = page.getByRole('alert').filter({ hasText: 'Failed · A small bird' })
  putWork('sticker-job', 'sticker', { status: 'failed', prompt: 'A small bird' })
  // While somebody points at it, a notice doesn't go by itself.
  await failure.hover()
  // Once it goes on, that is no news any more.
  putWork('sticker-job', 'sticker', { status: 'running', prompt: 'A small bird' })
  await failure.waitFor({ state: 'detached' })
  putWork('sticker-job', 'sticker', { status: 'failed', prompt: 'A small bird' })
  await failure.waitFor()
  await activity.click()
  const panel = page.getByRole('dialog', { name: 'Activity' })
  await panel.getByText("The sticker couldn't be created.").waitFor()
  await panel.getByRole('button', { name: 'Hide notice' }).click()
  await panel.getByRole('button', { name: 'Hidden notices (2)' }).click()
  // What went there by itself can go on, but not come back.
  const cutOff = panel.getByRole('article').filter({ hasText: 'A long walk' })
  await cutOff.getByRole('button', { name: 'Continue creation' }).waitFor()
  expect(await panel.getByRole('button', { name: 'Restore' }).count()).toBe(1)

  await panel.getByRole('button', { name: 'Cancel' }).click()
  await panel.getByText('Stopped by you').waitFor()
  await expect.poll(() => page.getByRole('button', { name: /^(Running|Waiting)/ }).count()).toBe(0)
  await page.keyboard.press('Escape')
  await expect.poll(() => activity.evaluate((button) => button === document.activeElement)).toBe(true)
  expect(complaints).toEqual([])
})

test('finished ideas lead to the brief, and a sticker to the stickers beside its slideshow', async () => {
  for (const title of ['Tea', 'Edited last']) {
    const slides = [title, 'And then'].map((text) => ({ title: text, body: '' }))
    await service.request('/api/drafts', { body: { title, slides } })
  }
  putWork('creator-ideas', 'ideas', { status: 'completed', brand: 'Loma' })

  const { page } = await openPage(service.url)
  const openRow = async (name: RegExp) => {
    await page.getByRole('button', { name: 'Activity' }).click()
    await page.getByRole('dialog', { name: 'Activity' }).getByRole('button', { name }).click()
  }
  await page.getByRole('button', { name: 'Tea' }).first().click()
  await page.getByRole('button', { name: 'Sticker', exact: true }).last().click()
  await page.getByRole('button', { name: /^AI sticker/ }).click()
  await page.getByRole('textbox', { name: 'Describe the sticker' }).fill('A cup')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Home' }).click()
  await page.getByRole('button', { name: 'Edited last' }).first().click()
  await page.getByRole('button', { name: 'Plan', exact: true }).click()
  await openRow(/^Sticker: A cup/)
  await page.getByRole('region', { name: 'Sticker' }).getByText('My stickers').waitFor()
  await page.getByRole('button', { name: 'Tea' }).first().waitFor()
  await page.goBack()
  await openRow(/^Ideas: Loma/)
  await page.getByRole('button', { name: 'Ideas for my brand' }).waitFor()
})

test('a row leads to its very own thing, or says where that has gone', async () => {
  const make = async (title: string): Promise<string> => {
    const slides = [title, 'And then'].map((text) => ({ title: text, body: '' }))
    return (await service.request('/api/drafts', { body: { title, slides } })).body.id
  }
  const [gone, sky] = [await make('Thrown away'), await make('Clear sky')]
  putWork('copy-job', gone, { status: 'failed', title: 'Thrown away' })
  putWork('automation-run', 'every-morning:1', { state: 'ready', draftId: gone, topic: 'Mornings' })
  putWork('channel-post', 'sky', { status: 'uncertain', channel: 'bluesky', draftId: sky })
  await service.request('/api/drafts/trash', { body: { id: gone, trashed: true } })
  await makePost(service, 'A letter from the phone')
  const { publications } = (await service.request('/api/publications')).body
  const payload = { publicationId: publications[0].id }
  putWork('mobile-command', 'letter', { status: 'failed', method: 'publishPublication', payload })

  const { page } = await openPage(`${service.url}/#published-library`)
  await page.getByRole('button', { name: /^Live/ }).click()
  await page.getByRole('button', { name: 'Home' }).click()
  for (const name of [/^Post copy: Thrown away/, /^Automation: Mornings/]) {
    await page.getByRole('button', { name: /^Activity/ }).click()
    await page.getByRole('dialog', { name: 'Activity' }).getByRole('button', { name }).click()
    const notice = page.getByText('This draft is in the trash. Restore it to open it.')
    await notice.waitFor()
    await page.getByRole('heading', { name: 'Continue' }).waitFor()
    await page.getByRole('button', { name: 'Dismiss notice' }).click()
    await notice.waitFor({ state: 'detached' })
  }
  await page.getByRole('button', { name: /^Activity/ }).click()
  const letter = page
    .getByRole('dialog', { name: 'Activity' })
    .getByRole('button', { name: /^From your phone: A letter/ })
  await letter.click()
  await page.locator('main').getByRole('paragraph').filter({ hasText: 'A letter from the phone' }).waitFor()
  await page.getByRole('button', { name: 'Home' }).click()
  // What the page was narrowed to gives way.
  await page
    .getByRole('main')
    .getByRole('listitem')
    .filter({ hasText: 'Clear sky' })
    .getByText('Open post')
    .click()
  await page.getByRole('heading', { name: 'Clear sky' }).waitFor()
})

test('the program may close once its slideshow is no longer made, though nobody has seen the window since', async () => {
  const ask = (body: object) =>
    service.request('/api/public-adapt', { body, headers: { Origin: service.url } })
  const { job } = (await ask({ idea: 'Quiet harbours', generateImages: true })).body
  const { page } = await openPage(service.url, {
    prepare: (window) =>
      window.addInitScript(() => {
        const setEditorState = async (state: object) => Object.assign(window, { editorState: state })
        Object.assign(window, { vazuvedDesktop: { setEditorState } })
      }),
  })
  const isBusy = () => page.evaluate('editorState?.busy')
  await expect.poll(isBusy).toBe(true)
  await page.evaluate(presenceScript({ visible: false, focused: false }))
  await ask({ action: 'cancel', jobId: job.id })
  await expect.poll(isBusy).toBe(false)
})

test('of two slideshows in the making, one that is stopped without a connection stops once it is back', async () => {
  const headers = { Origin: service.url }
  const begin = async (idea: string) => {
    const body = { idea, generateImages: true }
    return (await service.request('/api/public-adapt', { body, headers })).body.job.id
  }
  const [boats, water] = [await begin('Paper boats'), await begin('Cold water')]
  const statusOf = async (id: string) =>
    (await service.request(`/api/public-adapt?jobId=${id}`, { headers })).body.job.status
  const { page } = await openPage(service.url)
  await page.route('**/api/public-adapt', (route) => route.abort())
  await page.getByRole('button', { name: 'Activity' }).click()
  const panel = page.getByRole('dialog', { name: 'Activity' })
  const row = panel.getByRole('listitem').filter({ hasText: 'Paper boats', hasNotText: 'Cold water' })
  await row.getByRole('button', { name: 'Cancel' }).click()
  await panel.getByText('Connection lost. It will be stopped once it is back.').waitFor()
  await page.unroute('**/api/public-adapt')
  await page.reload()
  await expect.poll(() => statusOf(boats)).toBe('cancelled')
  expect(await statusOf(water)).not.toBe('cancelled')
})

test('a stop whose answer is lost is asked for again, and nothing says that it failed', async () => {
  const headers = { Origin: service.url }
  await service.request('/api/public-research', { body: { keyword: 'slow evenings' }, headers })
  putWork('mobile-command', 'second', { status: 'queued', method: 'publishPublication' })
  putWork('sticker-job', 'drawn', { status: 'running', prompt: 'A small boat' })
  const { page } = await openPage(service.url)
  // Refused beside the pages, where no list is open to say so.
  const refusal = { status: 500, json: { error: 'The sticker goes on.' } }
  await page.route('**/api/stickers', (route) => route.fulfill(refusal), { times: 1 })
  await page.getByRole('button', { name: 'Cancel: A small boat' }).click()
  await page.getByRole('alert').filter({ hasText: 'The sticker goes on.' }).waitFor()
  // A post that is stopped there goes out of sight, as a notice does that somebody has read.
  const { post } = await makePost(service, 'Bread on its way')
  const claim = { ...sendRequest(post, 'main'), publicationId: post.id }
  await service.request(`/api/publications/${post.id}/desktop-start`, { body: claim })
  await page.evaluate(() => {
    const cancelPublication = async () => ({ cancelling: false, reason: 'not-running' })
    Object.assign(window, { vazuvedDesktop: { cancelPublication } })
  })
  // Each next one comes in where the last press was: a pointer would first have to rest.
  await page.getByRole('button', { name: 'Cancel: Bread on its way' }).press('Enter')
  const stopped = page.getByRole('status').filter({ hasText: 'Stopped by you · Bread on its way' })
  await stopped.getByRole('button', { name: 'View' }).waitFor()
  await page.getByRole('button', { name: 'Activity' }).click()
  const panel = page.getByRole('dialog', { name: 'Activity' })
  const stops = [
    { path: 'activity/stop', title: 'From your phone', expected: [200, 200] },
    { path: 'public-research', title: 'slow evenings', expected: [200, 409] },
  ]
  for (const { path, title, expected } of stops) {
    const answers: number[] = []
    await page.route(`**/api/${path}`, async (route) => {
      const response = await route.fetch()
      answers.push(response.status())
      return answers.length === 1 ? route.abort() : route.fulfill({ response })
    })
    const row = panel.getByRole('listitem').filter({ hasText: title }).first()
    await row.getByRole('button', { name: 'Cancel' }).press('Enter')
    await expect.poll(() => answers).toEqual(expected)
    await row.getByRole('button', { name: 'Cancel' }).waitFor({ state: 'detached' })
    expect(await panel.getByRole('alert').count()).toBe(0)
  }
})

test('on a small screen, too, what an automation could not make leads to the automation, which says why', async () => {
  const { body: automation } = await service.request('/api/automations', {
    body: {
      name: 'Every morning',
      channels: ['tiktok'],
      topics: { mode: 'list', list: ['Tea'] },
      images: 'ai',
      schedule: { source: 'own', times: ['09:00'], timezone: 'UTC' },
    },
  })
  await service.request(`/api/automations/${automation.id}/pause`, { body: {} })
  putWork('automation-run', `${automation.id}:1`, {
    automationId: automation.id,
    slotAt: new Date().toISOString(),
    state: 'failed',
    topic: 'Tea',
    attempts: 1,
    error: { code: 'ai-key', message: '' },
    events: [],
  })
  const { page } = await openPage(service.url, { width: 390, height: 844 })
  await page.getByRole('button', { name: /^Activity/ }).click()
  const panel = page.getByRole('dialog', { name: 'Activity' })
  await panel.getByText('Check AI key').waitFor()
  await panel.getByRole('button', { name: /^Automation: Tea/ }).click()
  const reason = page.getByText('Last run failed: Check your AI provider')
  await expect.poll(async () => (await reason.boundingBox())?.y).toBeLessThan(800)
})

test('on the first page, too, a post leads to its slideshow, however old that is', async () => {
  const title = 'A letter from last spring'
  await makePost(service, title, { sent: { tiktok: 'unclear', instagram: 'published' } })
  for (let n = 0; n < 24; n++) {
    await service.request('/api/drafts', {
      body: { title: `Newer ${n}`, slides: [{ title: 'x', body: '' }] },
    })
  }
  const { page } = await openPage(service.url)
  await page.getByRole('button', { name: /^Activity/ }).click()
  await page.getByRole('dialog', { name: 'Activity' }).getByText(title).first().click()
  await page.getByRole('button', { name: 'Open draft', exact: true }).click()
  await page.getByText('Slide 1 of 2').waitFor()
})
