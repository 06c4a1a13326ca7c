import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type CoreStore, openDocumentStore } from '../../server/core/document-store.ts'
import { sendRequest } from '../../src/clients/publication-recovery.ts'
import type { ScheduleJob } from '../../src/models/planning/schedule-job.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { makeStatus } from '../../src/models/status/status.ts'
import { saveCapturedPosts } from '../support/captured-posts.ts'
import { addDesktop, sendAsDesktop } from '../support/desktop-in-page.ts'
import { makePost, planPost } from '../support/make-post.ts'
import { closeBrowser, newProfile, type OpenPage, openPage } from '../support/open-page.ts'
import { HOME_NETWORK, PHONE_SCREEN, type PhoneDoor, pairPhone } from '../support/phone-door.ts'
import { aSlidePicture } from '../support/publishing.ts'
import { type RunningService, startService } from '../support/start-service.ts'
import { mondayOf } from '../support/weeks.ts'

let service: RunningService
let store: CoreStore
let mac: Page
/** On a full minute, as people choose their times. */
const slotAt = new Date(Math.ceil(Date.now() / 60_000) * 60_000 + 7_200_000).toISOString()

beforeAll(async () => {
  service = await startService({ env: { NODE_OPTIONS: `--import=${HOME_NETWORK}` } })
  store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
  mac = await openMac()
  await saveAutomatedDraft('How to tell good tea')
})
afterAll(async () => {
  await closeBrowser()
  store.close()
  await service.stop()
})

/** The page of the desktop program, whose bridge knows the account and publishes when it is told to. */
async function openMac(): Promise<Page> {
  const { page } = await openPage(service.url)
  await addDesktop(page, service, { tiktok: 'published', instagram: 'published' })
  await page.reload()
  await page.evaluate(() => {
    const published = Promise.withResolvers<object>()
    Object.assign(window, { finishPublishing: () => published.resolve({ status: 'publishing' }) })
    Object.assign((window as unknown as { vazuvedDesktop: object }).vazuvedDesktop, {
      inspectAccount: async (platform: string) => ({ platform, handle: 'ida' }),
      publishPublication: () => published.promise,
    })
  })
  return page
}

const readAccess = async () => (await service.request('/api/mobile-access')).body

/** One pairing serves all phones: the door takes only eight a minute. */
let door: PhoneDoor | undefined

async function openPhone(): Promise<OpenPage> {
  const profile = await newProfile(PHONE_SCREEN)
  door ??= await pairPhone(profile, service)
  await profile.addCookies(door.cookies)
  const phone = await openPage(`${door.url}/#workspace`, { ...PHONE_SCREEN.viewport, profile })
  await phone.page.getByRole('navigation', { name: 'Navigation' }).waitFor()
  await expect.poll(async () => (await readAccess()).desktopConnected).toBe(true)
  return phone
}

/** Calls the bridge that the phone's page has been given. */
function askMac(phone: Page, method: string, argument: unknown): Promise<unknown> {
  return phone.evaluate(
    ([name, value]) => {
      const { vazuvedDesktop } = window as unknown as {
        vazuvedDesktop: Record<string, (argument: unknown) => Promise<unknown>>
      }
      return vazuvedDesktop[name]!(value)
    },
    [method, argument] as const,
  )
}

/** Texts that arrive late take the consent back. */
async function sendNow(phone: Page, trial = false): Promise<void> {
  const consent = phone.getByRole('checkbox', { name: /^Content, rights/ })
  const send = phone.getByRole('dialog').getByRole('button', { name: 'Send now' })
  // On a busy machine, the dialog alone may take as long as the poll waits.
  await consent.waitFor()
  await expect
    .poll(async () => {
      await consent.check()
      return send.click({ trial: true, timeout: 1500 }).then(
        () => true,
        () => false,
      )
    })
    .toBe(true)
  // Never cut short: a press that takes too long has happened all the same.
  if (!trial) await send.click()
}

/** Whoever breaks the connection sooner keeps the button from being pressed at all. */
const readyToSend = (phone: Page) => sendNow(phone, true)

/** What it takes from phones goes out from now on. */
async function letMacSend(): Promise<void> {
  await mac.evaluate(() => {
    const { vazuvedDesktop, sendPublication } = window as unknown as {
      vazuvedDesktop: object
      sendPublication: (request: object) => Promise<object>
    }
    Object.assign(vazuvedDesktop, { publishPublication: sendPublication })
  })
}

/** The request arrives, and the connection breaks before the phone hears of it. */
async function loseNextAnswer(phone: Page, path: string): Promise<void> {
  await phone.evaluate((lost) => {
    const { fetch } = window
    window.fetch = async (input, options) => {
      const answer = await fetch(input, options)
      if (options?.method !== 'POST' || !String(input).endsWith(lost)) return answer
      window.fetch = fetch
      throw new TypeError('Failed to fetch')
    }
  }, path)
}

test('what a phone asks for is done on the Mac, where one sees it run and end', async () => {
  const { page: phone, complaints } = await openPhone()

  expect(await askMac(phone, 'inspectAccount', 'tiktok')).toEqual({ platform: 'tiktok', handle: 'ida' })

  const release = { publicationId: 'p1', reviewToken: 'r', confirm: 'XAEGTKV_HHSDAHNN_BAIU' }
  const countPosts = () =>
    store.list('mobile-command').filter(({ method }) => method === 'publishPublication').length
  const earlier = countPosts()
  await loseNextAnswer(phone, '/api/mobile-commands')
  const published = askMac(phone, 'publishPublication', release)
  const running = mac.getByRole('button', { name: 'Running: From your phone' })
  await running.waitFor()
  await mac.evaluate(() => (window as unknown as { finishPublishing(): void }).finishPublishing())
  // The account that was asked for before may have been reported as done, too.
  await running.waitFor({ state: 'detached' })
  // This goes after some seconds, which a busy phone may need for its answer.
  await mac.getByRole('status').filter({ hasText: 'Done' }).waitFor()
  expect(await published).toMatchObject({ status: 'publishing' })
  expect(countPosts()).toBe(earlier + 1)
  expect(complaints).toEqual([])
})

/** As if an automation had just made it. */
async function saveAutomatedDraft(title: string): Promise<void> {
  const { body: draft } = await service.request('/api/drafts', {
    body: { title, brand: 'Loma', slides: [{ title }, { title: 'Try it tomorrow' }] },
  })
  const { body: automation } = await service.request('/api/automations', {
    body: {
      name: 'Every morning',
      channels: ['tiktok'],
      topics: { mode: 'list', list: [title] },
      images: 'ai',
      schedule: { source: 'own', times: ['09:00'], timezone: 'UTC' },
    },
  })
  // Else the service makes a draft of its own within half a minute, and two wait for their review.
  await service.request(`/api/automations/${automation.id}/pause`, { body: {} })
  store.put('automation-run', {
    id: `${automation.id}:${Date.parse(slotAt)}`,
    automationId: automation.id,
    workspaceId: 'main',
    slotAt,
    trigger: 'schedule',
    state: 'ready',
    reason: null,
    attempts: 1,
    draftId: draft.id,
    events: [],
    createdAt: slotAt,
    updatedAt: slotAt,
  })
}

test('what an automation made is looked at, described and planned on the phone', async () => {
  const { page: phone } = await openPhone()
  const button = (name: string) => phone.getByRole('button', { name, exact: true })
  await button('Plan').click()
  // Whoever has scrolled on touches the bar at the top, not what lies below it.
  const touched = await button('Review & schedule').evaluate((review) => {
    window.scrollBy(0, review.getBoundingClientRect().top - 10)
    const { left, top } = review.getBoundingClientRect()
    return document.elementFromPoint(left + 20, top + 20)?.closest('header, main')?.tagName
  })
  expect(touched).toBe('HEADER')
  // The connection breaks for a moment just then.
  await phone.route('**/PublishingPanel-*', (route) => route.abort(), { times: 1 })
  await button('Review & schedule').click()

  const description = phone.getByRole('textbox', { name: 'Description', exact: true })
  await description.fill('Smell it first. Good tea needs no sugar, and it forgives a minute too long.')
  await button('Close').click()
  await button('Discard').click()
  await button('Publish…').click()
  await expect.poll(() => description.inputValue()).toMatch(/^Smell it first/)

  // Who presses a second time after a moment meets what has come in there, and doesn't choose it.
  const consent = phone.getByRole('checkbox', { name: /^Content, rights/ })
  await consent.click({ trial: true })
  const { x, y } = (await consent.boundingBox())!
  await phone.touchscreen.tap(x + 10, y + 10)
  const remember = phone.getByRole('checkbox', { name: 'Remember for this brand' })
  await remember.waitFor()
  await phone.waitForTimeout(450)
  await phone.touchscreen.tap(x + 10, y + 10)
  await phone.getByRole('button', { name: /^Schedule · / }).waitFor()
  expect(await remember.isChecked()).toBe(false)
  const times = phone.getByTestId('publish-plan-panel')
  await button('Other time').click()
  const time = times.getByLabel('Date and time')
  const suggested = await time.inputValue()
  await time.fill('2026-01-05T09:00')
  await times.getByText('must be 1 minute to 30 days in the future').waitFor()
  await time.fill(suggested)
  await times.getByRole('button', { name: 'Cancel' }).click()
  // Without a connection, the reason comes into sight.
  for (const isOffline of [true, false]) {
    await button('Other time').click()
    const confirm = times.getByRole('button', { name: 'Schedule' })
    await confirm.click({ trial: true })
    await phone.context().setOffline(isOffline)
    await confirm.click()
    await times.waitFor({ state: 'detached' })
    await phone.context().setOffline(false)
  }
  await phone.getByText('Goes out automatically').waitFor()
  const { jobs } = (await service.request('/api/schedule?tz=UTC')).body
  expect(jobs).toMatchObject([{ title: 'How to tell good tea', slotAt, state: 'scheduled' }])

  // A button that only appeared under a finger would be pressed by it.
  await phone.goto(`${new URL(phone.url()).origin}/?planned#plan`)
  // Late on a Sunday, two hours ahead is next week.
  if (mondayOf(slotAt) > mondayOf(Date.now())) await button('Next week').click()
  await button('Unschedule').waitFor()
  await button('Waiting: Scheduled · How to tell good tea').waitFor()
  // It may be moved to a day on which nothing is planned.
  await phone.locator('.plan-card').getByRole('button', { name: 'How to tell good tea' }).click()
  await button('Next week').click()
  await button('Pick a time').last().click()
  await phone.getByLabel('Time', { exact: true }).waitFor()

  await button('Previous week').click()
  await loseNextAnswer(phone, '/cancel')
  await button('Unschedule').click()
  await phone.getByText('Slot removed.').waitFor()
})

test('a phone has a language of its own', async () => {
  const { page: phone } = await openPhone()
  await phone.getByRole('button', { name: /^Switch brand/ }).click()
  await phone.getByRole('dialog').getByText('DE', { exact: true }).click()
  await phone.getByRole('dialog', { name: 'Marken' }).waitFor()
  await phone.reload()
  await phone.getByRole('button', { name: 'Planen', exact: true }).waitFor()
})

test('a finger that flicks through the slideshows opens the one it taps right after', async () => {
  for (let part = 1; part <= 8; part++) {
    const title = `Tea, part ${part}`
    await service.request('/api/drafts', { body: { title, brand: 'Loma', slides: [{ title }, { title }] } })
  }
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#library`)
  await phone.getByRole('button', { name: 'Tea, part 1' }).first().waitFor()
  const screen = await phone.context().newCDPSession(phone)
  // The screen's own times: a busy computer passes them on later, and would make a long press of the tap.
  const start = Date.now() / 1000
  const touch = (atMs: number, type: 'touchStart' | 'touchMove' | 'touchEnd', ...ys: number[]) =>
    screen.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: ys.map((y) => ({ x: 100, y })),
      timestamp: start + atMs / 1000,
    })
  await touch(0, 'touchStart', 600)
  for (const [index, y] of [570, 500, 420, 340].entries()) await touch(16 * (index + 1), 'touchMove', y)
  // A list that still rolls would only be stopped by the next tap.
  await touch(200, 'touchEnd')
  await Promise.all([touch(260, 'touchStart', 600), touch(300, 'touchEnd')])
  await phone.getByRole('button', { name: 'Publish…' }).waitFor()
})

test('what a press opens in the tools of a slide is in sight, below the tips for it as well', async () => {
  await service.request('/api/starter-templates/use', { body: { id: 'skin-check-promo', language: 'en' } })
  const { page: phone } = await openPhone()
  // As much as the browser's own bars leave.
  await phone.setViewportSize({ width: 375, height: 667 })
  await phone.goto(`${new URL(phone.url()).origin}/#library`)
  await phone.getByRole('button', { name: 'What does your skin need?' }).first().click()
  const isInSight = (part: Locator) =>
    part.evaluate((element) => {
      const { left, top, width, height } = element.getBoundingClientRect()
      return element.contains(document.elementFromPoint(left + width / 2, top + height / 2))
    })
  await phone.getByRole('button', { name: 'Replace image' }).click()
  await phone.getByText('Shorten the hook').waitFor({ state: 'attached' })
  await expect.poll(() => isInSight(phone.getByRole('button', { name: 'Upload' }))).toBe(true)

  await phone.getByRole('button', { name: 'Edit text' }).click()
  await phone.getByRole('button', { name: /^I own six creams.*Heading$/ }).click()
  const heading = phone.getByRole('textbox', { name: 'Heading' })
  await expect.poll(() => isInSight(heading)).toBe(true)

  // What is found meanwhile doesn't push away what somebody writes on.
  await heading.tap()
  await heading.press('ControlOrMeta+A')
  await phone.keyboard.type('Six creams')
  await phone.getByText('Shorten the hook').waitFor({ state: 'detached' })
  await heading.tap()
  const placeOf = async () => (await heading.boundingBox())?.y
  const place = await placeOf()
  await phone.keyboard.type(' and a serum that all promise me the very same skin by the end of the week')
  await phone.getByText('Shorten the hook').waitFor({ state: 'attached' })
  expect(await placeOf()).toBe(place)
})

test('an automation is changed on the phone, which offers it no photos that only the computer may keep', async () => {
  const { body: collection } = await service.request('/api/collections', { body: { name: 'My tea' } })
  const { body: photo } = await service.request('/api/vault', {
    body: { data: await aSlidePicture(1), name: 'Tea' },
  })
  const items = [{ url: photo.url, source: 'upload' }]
  await service.request(`/api/collections/${collection.id}/add`, { body: { items } })
  const [automation] = (await service.request('/api/automations')).body.automations
  const photos = { images: 'collection', collections: { hook: collection.id, body: collection.id } }
  const look = { look: { templateIds: ['money-habits'], formatIds: [] } }
  await service.request(`/api/automations/${automation.id}/update`, {
    body: { ...automation, ...photos, ...look },
  })
  const { page: phone } = await openPhone()
  await phone.getByRole('button', { name: 'Plan', exact: true }).click()
  const automations = phone.getByRole('region', { name: 'Automations' })
  const edit = automations.getByRole('button', { name: 'Edit', exact: true })
  await edit.click()
  const editor = phone.getByRole('dialog', { name: 'Edit automation' })
  await editor.getByRole('button', { name: 'Topic' }).click()
  const topics = editor.getByRole('textbox', { name: 'Your topics' })
  await topics.fill('How to tell good tea\nTea in the snow')
  // Phones load a page anew after a call.
  await phone.reload()
  await edit.click()
  expect(await topics.inputValue()).toBe('How to tell good tea\nTea in the snow')
  await editor.getByRole('button', { name: 'Look' }).click()
  await editor.getByRole('radio', { name: 'My tea', checked: true }).waitFor()
  await editor.getByRole('button', { name: 'Continue' }).click()
  await editor.getByRole('textbox', { name: 'Name' }).fill('Every evening')
  await editor.getByRole('button', { name: 'Save' }).click()
  await automations.getByRole('heading', { name: 'Every evening' }).waitFor()
  const [saved] = (await service.request('/api/automations')).body.automations
  expect(saved.topics.list).toContain('Tea in the snow')
})

test('an idea from the way waits on the computer, with all that was chosen for it', async () => {
  const { page: phone } = await openPhone()
  await phone.getByRole('button', { name: 'New slideshow' }).click()
  await phone.getByText('Create in Radarez on your computer.').waitFor()
  const idea = (page: Page) => page.getByRole('textbox', { name: 'What is your slideshow about?' })
  await idea(phone).fill('Five bird calls')
  await phone.getByRole('button', { name: 'Send idea to your computer' }).click()
  await phone.getByText('Your idea is waiting on your computer now.').waitFor()
  expect(await idea(phone).inputValue()).toBe('')

  const { page } = await openPage(service.url)
  await page.route('**/api/studio/ideas?*', (route) =>
    route.fulfill({ json: { ideas: [{ title: 'Owls' }] } }),
  )
  const begin = () => page.getByRole('button', { name: 'New slideshow' }).first().click()
  await begin()
  await idea(page).fill('My own words')
  await page.getByRole('button', { name: 'Owls' }).click()
  expect(await idea(page).inputValue()).toBe('Owls')
  await page.getByRole('button', { name: 'Remove idea' }).click()
  const removed = page.locator('.toast', { hasText: 'Idea “Five bird calls” removed.' })
  await removed.getByRole('button', { name: 'Undo', exact: true }).click()
  await page.getByRole('region', { name: 'Ideas from your phone' }).getByText('Five bird calls').click()
  expect(await idea(page).inputValue()).toBe('Five bird calls')
  await page.getByRole('region', { name: 'Ideas from your phone' }).waitFor({ state: 'detached' })
  // What they took the place of is the next one.
  await idea(page).fill('')
  await begin()
  await expect.poll(() => idea(page).inputValue()).toBe('My own words')
})

test('a version of a captured post is made on the phone, and what follows its long storyboard opens at the top', async () => {
  await saveCapturedPosts({ store, data: service.data }, 4)
  const { page: phone } = await openPhone()
  await phone.getByRole('button', { name: 'Discover', exact: true }).click()
  const card = phone.getByRole('article').filter({ hasText: 'Daily reminder' })
  await card.getByRole('button', { name: 'Make my version' }).click()
  await phone.getByRole('dialog').getByRole('button', { name: 'Make my version' }).click()
  await phone.getByRole('button', { name: 'Plan the storyboard' }).click()
  await phone.getByRole('textbox').last().scrollIntoViewIfNeeded()
  expect(await phone.evaluate(() => scrollY)).toBeGreaterThan(0)
  await phone.getByRole('button', { name: 'Approve and build' }).click()
  const stop = phone.getByRole('button', { name: 'Stop', exact: true })
  await stop.waitFor()
  expect(await phone.evaluate(() => scrollY)).toBe(0)
  await stop.click()
  await stop.waitFor({ state: 'detached' })
})

test('an earlier attempt of a post is opened on the phone', async () => {
  const title = 'How to tell good honey'
  const sent = { tiktok: 'refused', instagram: 'published' } as const
  const { draftId } = await makePost(service, title, { channels: ['tiktok'], sent })
  await makePost(service, title, { draftId, channels: ['instagram'], sent })
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#published-library`)
  await phone.getByRole('button', { name: '2 attempts' }).click()
  await phone
    .getByRole('list', { name: 'Post history' })
    .getByRole('button', { name: 'Details' })
    .last()
    .click()
  await phone.getByRole('heading', { name: 'Stopped before sending' }).waitFor()
  await phone.getByRole('listitem', { name: /^TikTok: Stopped/ }).waitFor()
})

test('a post that is planned anew on the phone stays planned on the screen of the computer', async () => {
  const title = 'How to tell good bread'
  const { draftId, post } = await makePost(service, title)
  const first = await planPost(service, post)
  const { page } = await openPage(`${service.url}/#library`)
  await page.getByRole('main').getByText(title).first().click()
  await page.getByRole('button', { name: 'Publish…' }).click()
  const time = page.getByText(/^Goes out automatically/)
  const before = await time.innerText()
  const { post: newer } = await makePost(service, title, { draftId })
  const second = await planPost(service, newer, 2)
  await expect.poll(() => time.innerText()).not.toBe(before)
  for (const { id } of [first, second]) await service.request(`/api/schedule/jobs/${id}/cancel`, { body: {} })
})

test('whoever unschedules a post without a connection and goes on hears that it is still planned', async () => {
  const title = 'How to tell good salt'
  const { post } = await makePost(service, title)
  await planPost(service, post)
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#library`)
  await phone.getByRole('main').getByRole('button', { name: title }).first().click()
  await phone.getByRole('button', { name: 'Publish…' }).click()
  const lift = phone.getByRole('button', { name: 'Unschedule' })
  await lift.waitFor()
  await phone.context().setOffline(true)
  await lift.click()
  await phone.getByRole('dialog').getByRole('button', { name: 'Close' }).last().click()
  const notice = phone.getByText('couldn’t be unscheduled')
  await notice.waitFor()
  await phone.context().setOffline(false)
  await phone.getByRole('button', { name: 'Publish…' }).click()
  await lift.click()
  await phone.getByRole('button', { name: 'Back to editing' }).waitFor()
  expect(await notice.count()).toBe(0)
})

test('a post that computer and phone continue at once goes out once, and neither says that it failed', async () => {
  const outcomes = { tiktok: 'refused', instagram: 'published' } as const
  const { draftId } = await makePost(service, 'How to tell good cheese', {
    channels: ['tiktok'],
    sent: outcomes,
  })
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#published-library`)
  await phone.getByRole('button', { name: 'Details' }).first().click()
  const goOn = phone.getByRole('button', { name: 'Continue on TikTok' })
  await goOn.waitFor()

  // The phone's wish arrives only once the computer has begun, and until then nothing tells the phone of that.
  const begun = Promise.withResolvers<void>()
  await phone.route(/\/api\/(publications|mobile-)/, async (route) => {
    await begun.promise
    await route.continue()
  })
  await goOn.click()
  const post = store.list<StoredPublication>('publication').find((one) => one.draftId === draftId)
  const confirm = CONFIRMATIONS.resume
  const wish = { fingerprint: post!.fingerprint, channels: ['tiktok'], confirm }
  const resumed = (await service.request(`/api/publications/${post!.id}/desktop-resume`, { body: wish })).body
  // By the time the computer gets to the phone's wish, its own window has sent the post.
  const sendFirst = `sendFirst${Date.now()}`
  await mac.exposeFunction(sendFirst, () =>
    sendAsDesktop(
      service,
      { ...sendRequest(resumed, 'main'), publicationId: post!.id },
      { ...outcomes, tiktok: 'published' },
    ),
  )
  await mac.evaluate((name) => {
    const page = window as unknown as Record<string, object & (() => Promise<object>)>
    Object.assign(page.vazuvedDesktop!, {
      publishPublication: async () => {
        await page[name]!()
        return { status: 'refused', code: null, error: 'Dieser Versuch läuft bereits.' }
      },
    })
  }, sendFirst)
  begun.resolve()
  await phone.getByRole('heading', { name: 'All channels confirmed' }).waitFor()
  await expect
    // The page that stands for the Mac doesn't know everything that the phone asks it.
    .poll(() =>
      store
        .list('mobile-command')
        .filter(({ method }) => method === 'publishPublication')
        .map(({ status }) => status),
    )
    .not.toContainEqual(expect.stringMatching(/queued|running|failed/))
  expect(await phone.getByText('cannot be continued').count()).toBe(0)
})

test('whoever sends a post from the phone and goes on hears that the computer could not take it', async () => {
  await makePost(service, 'How to tell good bread', {
    channels: ['tiktok'],
    sent: { tiktok: 'refused', instagram: 'published' },
  })
  await mac.evaluate(() => {
    const refusal = {
      status: 'refused',
      code: null,
      error: 'Die App war geschlossen. Nichts wurde gesendet.',
    }
    const { vazuvedDesktop } = window as unknown as { vazuvedDesktop: object }
    Object.assign(vazuvedDesktop, { publishPublication: async () => refusal })
  })
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#published-library`)
  await phone.getByRole('button', { name: 'Details' }).first().click()
  await phone.getByRole('button', { name: 'Continue on TikTok' }).click()
  await phone.getByRole('button', { name: 'Send now' }).waitFor()
  await phone.getByRole('button', { name: 'Plan', exact: true }).click()
  const notice = phone.getByRole('alert').filter({ hasText: 'The app was closed. Nothing was sent.' })
  await notice.getByText('How to tell good bread').waitFor()
})

test('the computer gets no post from a phone whose owner is asked whether to discard it', async () => {
  const title = 'How to tell good jam'
  await service.request('/api/drafts', {
    // It has a film, whose times its slides carry.
    body: {
      title,
      brand: 'Loma',
      slides: [title, 'Turn the jar'].map((text) => ({ title: text, videoDurationSeconds: 3 })),
    },
  })
  const { page: phone } = await openPhone()
  const button = (name: string) => phone.getByRole('button', { name, exact: true })
  await phone.goto(`${new URL(phone.url()).origin}/#library`)
  await phone.getByRole('button', { name: title }).first().click()
  await button('Publish…').click()
  await phone.getByText('Reel', { exact: true }).click()
  await phone.getByText(/^From the phone, the video is made anew/).waitFor()
  await phone.getByText('Carousel', { exact: true }).click()
  await readyToSend(phone)
  const asked = Promise.withResolvers<void>()
  const held = Promise.withResolvers<void>()
  // The page reads them now and then, too.
  await phone.route('**/api/publications*', async (route) => {
    asked.resolve()
    await held.promise
    await route.continue()
  })
  let sent = 0
  await phone.route('**/api/mobile-publications', (route) => {
    sent += 1
    return route.abort()
  })
  await sendNow(phone)
  await asked.promise
  await button('Close').click()
  await button('Discard').waitFor()
  held.resolve()
  // Long enough for a post to leave.
  await phone.waitForTimeout(2500)
  await button('Discard').click()
  await phone.getByRole('dialog').waitFor({ state: 'detached' })
  expect(sent).toBe(0)
})

test.for([
  { phoneIs: 'connected', title: 'How to tell good pepper' },
  { phoneIs: 'cut off, and closed', title: 'How to tell good paprika' },
])(
  'a post that its owner discards while the computer takes it in is not sent by a phone that is $phoneIs',
  async ({ phoneIs, title }) => {
    await service.request('/api/drafts', {
      body: { title, brand: 'Loma', slides: [{ title }, { title: 'Grind it, and smell your fingers' }] },
    })
    const { page: other } = await openPhone()
    const phone = await other.context().newPage()
    const button = (name: string) => phone.getByRole('button', { name, exact: true })
    await phone.goto(`${new URL(other.url()).origin}/#library`)
    await phone.getByRole('button', { name: title }).first().click()
    await button('Publish…').click()
    await readyToSend(phone)
    // The computer's program is busy, and its answer still on its way to the phone.
    await mac.route('**/api/mobile-commands/claim', (route) => route.fulfill({ json: { command: null } }))
    await phone.evaluate(() => {
      const { fetch } = window
      window.fetch = async (input, options) => {
        const answer = await fetch(input, options)
        return String(input).endsWith('/api/mobile-publications') ? new Promise(() => {}) : answer
      }
    })
    await sendNow(phone)
    const states = () => {
      const post = store.list<StoredPublication>('publication').find((one) => one.title === title)
      const commands = store.list<{ payload: { publicationId?: string }; status: string }>('mobile-command')
      return commands
        .filter(({ payload }) => post && payload.publicationId === post.id)
        .map((one) => one.status)
    }
    await expect.poll(states).toEqual(['queued'])
    const isCutOff = phoneIs !== 'connected'
    await phone.context().setOffline(isCutOff)
    await button('Close').click()
    await button('Discard').click()
    await phone.getByRole('dialog').waitFor({ state: 'detached' })
    if (isCutOff) {
      // It can't promise what it can't tell the computer.
      await phone.getByText('If it already has the discarded post, that may still be sent.').waitFor()
      await phone.close()
      await other.context().setOffline(false)
      await other.reload()
    }
    await expect.poll(states).toEqual(['cancelled'])
    await mac.unroute('**/api/mobile-commands/claim')
  },
)

test('a post that is stopped on the computer is not sent by its phone, whose connection is back later', async () => {
  // At a second try, the first one's post is still there.
  const title = `How to tell good cumin, part ${Date.now()}`
  await service.request('/api/drafts', {
    body: { title, brand: 'Loma', slides: [{ title }, { title: 'Roast it, and wait for the smell' }] },
  })
  await letMacSend()
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#library`)
  await phone.getByRole('button', { name: title }).first().click()
  await phone.getByRole('button', { name: 'Publish…' }).click()
  await readyToSend(phone)
  await mac.route('**/api/mobile-commands/claim', (route) => route.fulfill({ json: { command: null } }))
  // For longer than anybody asks again.
  await phone.evaluate(() => {
    const { fetch } = window
    let isAway = false
    window.fetch = async (input, options) => {
      const answer = isAway ? null : await fetch(input, options)
      if (String(input).endsWith('/api/mobile-publications') && !isAway) {
        isAway = true
        setTimeout(() => {
          window.fetch = fetch
        }, 12_000)
      }
      if (isAway || !answer) throw new TypeError('Failed to fetch')
      return answer
    }
  })
  await sendNow(phone)
  const findPost = () => store.list<StoredPublication>('publication').find((post) => post.title === title)
  const findCommand = () =>
    store
      .list<{ id: string; method: string; status: string }>('mobile-command')
      .find(({ method, status }) => status === 'queued' && method === 'publishPublication')
  await expect.poll(findCommand).toBeDefined()
  const stop = { kind: 'mobile-command', id: findCommand()!.id }
  await service.request('/api/activity/stop', { body: stop })
  await mac.unroute('**/api/mobile-commands/claim')
  await phone.getByRole('button', { name: 'Publish to TikTok + Instagram now' }).waitFor({ timeout: 60_000 })
  // Long enough for a post to leave.
  await phone.waitForTimeout(2500)
  expect(findPost()?.status).toBe('ready')
})

test('a post whose phone slept before it left is not sent hours later without a word', async () => {
  const title = 'How to tell good thyme'
  await service.request('/api/drafts', {
    body: { title, brand: 'Loma', slides: [{ title }, { title: 'Rub it, and close your eyes' }] },
  })
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#library`)
  await phone.getByRole('button', { name: title }).first().click()
  await phone.getByRole('button', { name: 'Publish…' }).click()
  await readyToSend(phone)
  await phone.evaluate(() => {
    const { fetch } = window
    window.fetch = async (input, options) => {
      if (!String(input).endsWith('/api/mobile-publications')) return fetch(input, options)
      window.fetch = fetch
      const morning = Date.now() + 9 * 3_600_000
      Date.now = () => morning
      throw new TypeError('Failed to fetch')
    }
  })
  await sendNow(phone)
  await phone.getByRole('alert').getByText('expired before your').waitFor()
  expect(store.list<StoredPublication>('publication').filter((post) => post.title === title)).toEqual([])
})

test('nor is one that waited, while its phone slept, for a plan that its owner had dropped', async () => {
  const title = 'How to tell good limes'
  await service.request('/api/drafts', {
    body: { title, brand: 'Loma', slides: [{ title }, { title: 'Roll them on the table first' }] },
  })
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#library`)
  await phone.getByRole('button', { name: title }).first().click()
  await phone.getByRole('button', { name: 'Publish…' }).click()
  await readyToSend(phone)
  const planned = Promise.withResolvers<void>()
  const awake = Promise.withResolvers<void>()
  await phone.route('**/api/publications', async (route) => {
    if (route.request().method() === 'POST') {
      planned.resolve()
      await awake.promise
    }
    await route.continue()
  })
  await phone.getByRole('button', { name: 'Schedule', exact: true }).click()
  const times = phone.getByTestId('publish-plan-panel')
  await times.getByRole('button', { name: 'Schedule' }).click()
  await planned.promise
  await phone.goBack()
  await times.waitFor({ state: 'detached' })
  await phone.goBack()
  await phone.getByRole('button', { name: 'Discard' }).click()
  await phone.getByRole('button', { name: 'Publish…' }).click()
  await sendNow(phone)
  await phone.getByText('Still preparing').waitFor()
  await phone.evaluate(() => {
    const morning = Date.now() + 9 * 3_600_000
    Date.now = () => morning
  })
  awake.resolve()
  await phone.getByText('expired before your').waitFor()
  const posts = store.list<StoredPublication>('publication').filter((post) => post.title === title)
  expect(posts.map(({ status }) => status)).toEqual(['ready'])
})

test('a post that one tab of the phone prepares counts as unsent once that tab has gone, also after a second press', async () => {
  const title = 'How to tell good salt'
  await service.request('/api/drafts', {
    body: { title, brand: 'Loma', slides: [{ title }, { title: 'Taste it twice' }] },
  })
  const { page: phone } = await openPhone()
  const { origin } = new URL(phone.url())
  await phone.goto(`${origin}/#library`)
  await phone.getByRole('button', { name: title }).first().click()
  await phone.getByRole('button', { name: 'Publish…' }).click()
  await readyToSend(phone)
  await phone.route('**/api/publications*', (route) => route.fulfill({ status: 500, json: {} }))
  await sendNow(phone)
  await phone.getByText('load publishing status').waitFor()
  // The list may have been read anew just then, too: without it, nothing can be sent.
  await phone.unroute('**/api/publications*')
  await readyToSend(phone)
  // This press gets no answer, and never gives up: a busy machine may take longer for the rest.
  await phone.evaluate(() => {
    const { fetch } = window
    window.fetch = (input, options) =>
      String(input).includes('/api/publications') ? new Promise(() => {}) : fetch(input, options)
  })
  await sendNow(phone)
  // By then, the first press is forgotten.
  await phone.waitForTimeout(3500)

  const other = await phone.context().newPage()
  const notice = other.getByText('Not sent, because you closed the window before')
  await other.goto(`${origin}/?other#workspace`)
  await other.getByRole('button', { name: title }).first().waitFor()
  await other.waitForTimeout(1500)
  expect(await notice.count()).toBe(0)
  await phone.close()
  await other.reload()
  await notice.waitFor()
})

test('of two posts whose pages closed while they left the phone, only the one that never arrived is called unsent', async () => {
  await letMacSend()
  const { page: other } = await openPhone()
  const titles = { arrived: 'How to tell good vinegar', cut: 'How to tell good mustard' }
  for (const [fate, title] of Object.entries(titles)) {
    const { body: draft } = await service.request('/api/drafts', {
      body: { title, brand: 'Loma', slides: [{ title }, { title: 'Taste it twice, with some bread' }] },
    })
    const phone = await other.context().newPage()
    await phone.goto(`${new URL(other.url()).origin}/#library`)
    await phone.getByRole('button', { name: title }).first().click()
    await phone.getByRole('button', { name: 'Publish…' }).click()
    await phone.evaluate((isArriving) => {
      const { fetch } = window
      window.fetch = async (input, options) => {
        if (!String(input).endsWith('/api/mobile-publications')) return fetch(input, options)
        if (isArriving) await fetch(input, options)
        document.title = 'Left'
        return new Promise(() => {})
      }
    }, fate === 'arrived')
    await sendNow(phone)
    await expect.poll(() => phone.title()).toBe('Left')
    await phone.close()
    if (fate === 'arrived') continue
    // What the computer's own window sends to one of its channels is another post.
    const sent = { tiktok: 'published', instagram: 'published' } as const
    await makePost(service, title, { draftId: draft.id, channels: ['tiktok'], sent })
  }
  await other.reload()
  const notice = other.getByRole('status').getByText('Not sent, because you closed the window before')
  await notice.filter({ hasText: titles.cut }).first().waitFor()
  expect(await notice.filter({ hasText: titles.arrived }).count()).toBe(0)
})

test('a phone that loses its connection while it publishes shows by itself what became of the post', async () => {
  // At a second try, the same slides would be posted already.
  const title = `How to tell good butter, part ${Date.now()}`
  await service.request('/api/drafts', {
    body: { title, brand: 'Loma', slides: [{ title }, { title: 'Try it tomorrow' }] },
  })
  await letMacSend()
  const work = { id: 'post', kind: 'mobile-command', title, unified: makeStatus('waiting') }
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#library`)
  await phone.getByRole('button', { name: title }).first().click()
  await phone.getByRole('button', { name: 'Publish…' }).click()
  // The request arrives. Then nothing does, for longer than anybody asks again, and the computer is still at it.
  await phone.evaluate((work) => {
    const { fetch } = window
    const early: Record<string, object> = { activity: { items: [work] }, publications: { publications: [] } }
    let phase: 'here' | 'away' | 'early' = 'here'
    window.fetch = async (input, options) => {
      const answer = phase === 'away' ? null : await fetch(input, options)
      if (String(input).endsWith('/api/mobile-publications') && phase === 'here') {
        phase = 'away'
        setTimeout(() => {
          phase = 'early'
        }, 12_000)
        setTimeout(() => {
          window.fetch = fetch
        }, 18_000)
      }
      if (phase === 'away' || !answer) throw new TypeError('Failed to fetch')
      const reply = phase === 'early' && early[/api\/(\w+)$/.exec(String(input))?.[1] ?? '']
      return reply ? Response.json(reply) : answer
    }
  }, work)
  await sendNow(phone)
  await phone.getByText(/^Your .* can't be reached right now\. What became of the post/).waitFor()
  await phone.getByRole('heading', { name: 'All channels confirmed' }).waitFor({ timeout: 60_000 })
  const posts = store.list<StoredPublication>('publication').filter((post) => post.title === title)
  expect(posts.map(({ status }) => status)).toEqual(['published'])
})

test('the photos of a collection are seen on the phone, which offers no change that only the Mac may make', async () => {
  const picture = await readFile(new URL('../../public/ui/starter/food-1.jpg', import.meta.url), 'base64')
  const photo = await service.request('/api/vault', { body: { data: `data:image/jpeg;base64,${picture}` } })
  const { body: collection } = await service.request('/api/collections', { body: { name: 'Tea houses' } })
  const items = [{ url: photo.body.url, source: 'upload' }]
  await service.request(`/api/collections/${collection.id}/add`, { body: { items } })
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#resources`)
  await phone.getByRole('tab', { name: 'Image collections' }).click()
  await phone.getByRole('button', { name: 'Tea houses 1 image' }).first().click()
  const sheet = phone.getByRole('dialog', { name: 'Tea houses' })
  await sheet.getByText('Uploaded').waitFor()
  const buttons = sheet.getByRole('button')
  expect(await buttons.evaluateAll((all) => all.map((one) => one.ariaLabel || one.textContent))).toEqual([
    'Close',
    'Done',
  ])

  await sheet.getByRole('button', { name: 'Done' }).click()
  await phone.getByRole('tab', { name: 'Templates' }).click()
  await phone.getByRole('button', { name: /^Gym cheat sheets/ }).click()
  await phone.getByRole('button', { name: 'Use in automation' }).click()
  await phone.getByRole('textbox').first().fill('Five stretches')
  await phone.getByRole('button', { name: 'Continue' }).click()
  const sources = phone.getByRole('radiogroup', { name: 'Images' }).getByRole('radio')
  await sources.first().waitFor()
  expect(await sources.evaluateAll((all) => all.map((one) => one.closest('label')?.textContent))).toEqual([
    'Template photos',
    'My collection',
  ])
})

test('a phone whose first question got no answer knows that it is one; “Back” leads from its settings to their list', async () => {
  const profile = await newProfile(PHONE_SCREEN)
  const { url } = await pairPhone(profile, service)
  // The early question, and the one in its place.
  await profile.route('**/api/mobile-session', (route) => route.abort(), { times: 2 })
  const { page } = await openPage(`${url}/#settings?section=mobile`, { ...PHONE_SCREEN.viewport, profile })
  await page.getByText('Connected to your computer').waitFor()

  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  const channels = page.getByRole('tab', { name: 'Channels' })
  await channels.click()
  await channels.waitFor({ state: 'detached' })
  await page.goBack()
  await channels.waitFor()
})

test('a phone whose pairing has ended is told how to pair, and may do so however often it was reloaded', async () => {
  const profile = await newProfile(PHONE_SCREEN)
  const { url } = await pairPhone(profile, service)
  // The English of what comes as data follows the page, and is on its way still.
  await profile.route('**/english-of-data*', () => {})
  const open = await openPage(`${url}/#workspace`, { ...PHONE_SCREEN.viewport, profile })
  await open.page.getByRole('navigation', { name: 'Navigation' }).waitFor()
  await service.request('/api/mobile-access', { body: { action: 'disable' } })
  door = undefined
  const { body } = await service.request('/api/mobile-access', { body: { action: 'enable' } })
  await open.page.evaluate(() => dispatchEvent(new Event('online')))
  await open.page.getByText('Pair your phone again with the QR code').waitFor()

  const phone = await profile.newPage()
  for (let visit = 0; visit < 9; visit++) {
    await phone.goto(`${url}/?${visit}#workspace`)
    await phone.getByText('scan the QR code').waitFor()
  }
  await phone.goto(body.pairingUrl)
  await phone.waitForURL(`${url}/#workspace`)
})

test('after a reload, too, Back on the first page closes what lies over it, and Forward leads on', async () => {
  const { page: phone } = await openPhone()
  const assistant = phone.getByRole('dialog', { name: 'Assistant' })
  const atPlan = phone.getByRole('heading', { name: /^Plan/, level: 1 })
  await phone.getByRole('button', { name: 'Plan', exact: true }).click()
  await atPlan.waitFor()
  await phone.goBack()
  await atPlan.waitFor({ state: 'detached' })
  // The second reload happens while the assistant is open.
  for (let visit = 0; visit < 2; visit++) {
    await phone.reload()
    await phone.getByRole('button', { name: 'Open assistant' }).click()
    await assistant.waitFor()
  }
  // Nobody presses faster than the window turns back from the reload.
  await expect.poll(() => phone.evaluate(() => history.state.catchesBack)).toBe(true)
  await phone.evaluate(() => history.back())
  await assistant.waitFor({ state: 'detached' })
  await expect.poll(() => phone.evaluate(() => history.state.index)).toBe(0)
  await phone.evaluate(() => history.forward())
  await atPlan.waitFor()
})

test('an address that is opened anew shows its page, whatever this tab showed before; a reload stays', async () => {
  const { page: phone } = await openPhone()
  const { origin } = new URL(phone.url())
  const atPlan = phone.getByRole('heading', { name: /^Plan/, level: 1 })
  await phone.goto(`${origin}/?again#plan`)
  await atPlan.waitFor()
  await phone.reload()
  await atPlan.waitFor()
})

test('whoever sends a missed post from the phone hears at once that the computer has to be opened for it', async () => {
  const { page: phone } = await openPhone()
  await makePost(service, 'How to tell good rice', { channels: ['instagram'] })
  const posts = store.list<StoredPublication>('publication')
  const { id, reviewToken } = posts.find(({ tiktokTitle }) => tiktokTitle === 'How to tell good rice')!
  const ownSlot = new Date(Date.parse(slotAt) + 3_600_000).toISOString()
  const wish = { publicationId: id, reviewToken, slotAt: ownSlot, idempotencyKey: 'plan-good-rice' }
  const { job } = (await service.request('/api/schedule/jobs', { body: wish })).body
  const missedAt = new Date(Date.now() - 7_200_000).toISOString()
  const planned = store.get<ScheduleJob>('schedule-job', job.id)!
  store.put<ScheduleJob>('schedule-job', { ...planned, slotAt: missedAt })
  const post = store.get<StoredPublication>('publication', id)!
  store.put<StoredPublication>('publication', { ...post, scheduledAt: missedAt })
  // As half a minute after its program was closed.
  const session = { mobile: true, workspaceId: 'main', desktopConnected: false }
  await phone.route('**/api/mobile-session', (route) => route.fulfill({ json: session }))
  await phone.reload()
  await phone.getByRole('button', { name: 'Plan', exact: true }).click()
  const row = phone.locator('.plan-row', { hasText: 'How to tell good rice' })
  await row.getByRole('button', { name: 'Send now' }).click()
  await phone.getByText(/^Open Radarez on your .* Then the post is sent\.$/).waitFor()
})

// Last, for the draft is being made from then on.
test('a draft that an automation could not make, even when asked for again, is asked for once more on the phone', async () => {
  const run = store.list('automation-run').find(({ state }) => state === 'ready')!
  const failed = { ...run, id: `${run.automationId}:${Date.parse(slotAt) + 60_000}`, draftId: null }
  store.put('automation-run', {
    ...failed,
    attempts: 6,
    state: 'failed',
    reason: 'creation-failed',
    updatedAt: new Date().toISOString(),
  })
  const { page: phone } = await openPhone()
  await phone.getByRole('button', { name: 'Plan', exact: true }).click()
  const automations = phone.getByRole('region', { name: 'Automations' })
  await automations.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => store.get<{ state: string }>('automation-run', failed.id)?.state).not.toBe('failed')
})
