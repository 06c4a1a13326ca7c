/*
 * Drives phone-sized browser pages, and a page on the Mac's side, against one running service to
 * check what a paired phone can do. The room opened before the first test supplies the service,
 * its store and the Mac's page, and the tests share all three. A test puts its data in through the
 * service or straight into the store, acts on the phone as a finger would, and then reads the
 * result from the page, the service or the store. The order of the tests matters: the automation,
 * draft and run saved at the start are planned, edited and copied by later ones, and what one test
 * leaves behind is there for the next.
 */
import { readFile } from 'node:fs/promises'
import type { Locator, Page } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CoreStore } from '../../server/core/document-store.ts'
import type { ScheduleJob } from '../../src/models/planning/schedule-job.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { saveCapturedPosts } from '../support/captured-posts.ts'
import { makePost } from '../support/make-post.ts'
import { forgetFiles, newProfile, openPage } from '../support/open-page.ts'
import { PHONE_SCREEN } from '../support/phone-door.ts'
import { openPhoneRoom, type PhoneRoom } from '../support/phone-room.ts'
import { aSlidePicture } from '../support/publishing.ts'
import { slowClock } from '../support/slow-clock.ts'
import type { RunningService } from '../support/start-service.ts'
import { mondayOf } from '../support/weeks.ts'

/**
 * These four are filled in beforeAll, so nothing may read them while the module is being loaded.
 * The helpers below touch them only when they are called.
 */
let room: PhoneRoom
let service: RunningService
let store: CoreStore
let mac: Page
/** On a full minute, as people choose their times. */
const slotAt = new Date(Math.ceil(Date.now() / 60_000) * 60_000 + 7_200_000).toISOString()

beforeAll(async () => {
  // The next line begins with a semicolon because this one ends without it: the opening bracket
  // would otherwise be read as a call of what the await yields. The brackets themselves are needed
  // so that the braces count as an assignment to the existing variables and not as a block.
  room = await openPhoneRoom()
  ;({ service, store, mac } = room)
  // Saved once for several tests: one plans this draft on the phone, one edits its automation, and
  // the last one copies its run into a failed one. Another title here would break the places that
  // look for these words.
  await saveAutomatedDraft('How to tell good tea')
})
afterAll(() => room.close())

/**
 * Wrapped in a function so that `room` is read when a test calls it. At the time this line runs,
 * it is still unset.
 */
const openPhone = () => room.openPhone()

/** Calls the bridge that the phone's page has been given. */
function askMac(phone: Page, method: string, argument: unknown): Promise<unknown> {
  // The inner function runs in the page and can't see variables of this file, and evaluate passes
  // on just one argument. So name and value travel together as a pair. The promise of the bridge
  // is awaited by evaluate, which hands its result, or its failure, back to the test.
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

/** The request arrives, and the connection breaks before the phone hears of it. */
async function loseNextAnswer(phone: Page, path: string): Promise<void> {
  // The path goes in as an argument, since the function is executed in the page. A reload of the
  // page removes the replaced fetch, so this has to be called on the page that will send the
  // request.
  await phone.evaluate((lost) => {
    // The real fetch is kept before it is replaced: the replacement needs it to send the request,
    // and later to put it back.
    const { fetch } = window
    window.fetch = async (input, options) => {
      // The request is sent and answered first, and only then is the answer thrown away. Aborting
      // it in a route would be another case, as the service would then never have received it.
      const answer = await fetch(input, options)
      // Only a POST whose address ends with the given path loses its answer; everything else gets
      // its own. With '/cancel', a POST to an address ending in '/cancel' counts, while a GET of
      // the same address passes. The address must be given as a string or URL, since a Request
      // object turns into '[object Request]' here.
      if (options?.method !== 'POST' || !String(input).endsWith(lost)) return answer
      // Put back before the error is thrown, so exactly one answer is lost and a second attempt
      // gets through. The TypeError is what a browser's fetch rejects with when the network fails.
      window.fetch = fetch
      throw new TypeError('Failed to fetch')
    }
  }, path)
}

test('what a phone asks for is done on the Mac, where one sees it run and end', async () => {
  const { page: phone, complaints } = await openPhone()

  expect(await askMac(phone, 'inspectAccount', 'tiktok')).toEqual({ platform: 'tiktok', handle: 'ida' })

  const release = { publicationId: 'p1', reviewToken: 'r', confirm: 'XAEGTKV_HHSDAHNN_BAIU' }
  // Reads the store, so it counts the commands that arrived, whatever the phone believes about
  // them.
  const countPosts = () =>
    store.list('mobile-command').filter(({ method }) => method === 'publishPublication').length
  // Taken before the request, so that commands which were there already don't matter to the check
  // at the end.
  const earlier = countPosts()
  await loseNextAnswer(phone, '/api/mobile-commands')
  // Kept as a promise, because the test has to see the run on the Mac and end it there before it
  // looks at the answer.
  const published = askMac(phone, 'publishPublication', release)
  const running = mac.getByRole('button', { name: 'Running: From your phone' })
  await running.waitFor()
  await mac.evaluate(() => (window as unknown as { finishPublishing(): void }).finishPublishing())
  // The account that was asked for before may have been reported as done, too.
  await running.waitFor({ state: 'detached' })
  // This goes after some seconds, which a busy phone may need for its answer.
  await mac.getByRole('status').filter({ hasText: 'Done' }).waitFor()
  expect(await published).toMatchObject({ status: 'publishing' })
  // The lost answer makes this the important check. Had the phone simply sent its wish anew as a
  // new command, the count would be two higher, and the post might go out twice.
  expect(countPosts()).toBe(earlier + 1)
  expect(complaints).toEqual([])
})

/** As if an automation had just made it. */
async function saveAutomatedDraft(title: string): Promise<void> {
  // Draft and automation are made through the service, which gives them their ids. Only the run
  // that joins the two is written straight into the store, as no automation really ran.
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
      // Else the service may make a draft of its own at any moment, and two wait for their review.
      paused: true,
    },
  })
  // The id is made of the automation and its slot in milliseconds, so another slot gives another
  // run. The last test relies on that when it adds a run one minute later, and it finds this one
  // by its state 'ready'.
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
  // Without `exact`, Playwright also accepts a name that merely contains the words, in capitals or
  // not: 'Plan' would match any button with those letters in it.
  const button = (name: string) => phone.getByRole('button', { name, exact: true })
  await button('Plan').click()
  // Whoever has scrolled on touches the bar at the top, not what lies below it.
  const touched = await button('Review & schedule').evaluate((review) => {
    // Scrolls until the button's top would be 10 pixels below the upper edge, where the bar lies.
    // With the button at 610, the page scrolls by 600, and the point looked at is 30 pixels down.
    // The nearest header or main around whatever is on top there tells which of the two a finger
    // would meet.
    window.scrollBy(0, review.getBoundingClientRect().top - 10)
    const { left, top } = review.getBoundingClientRect()
    return document.elementFromPoint(left + 20, top + 20)?.closest('header, main')?.tagName
  })
  expect(touched).toBe('HEADER')
  // The connection breaks for a moment just then.
  await phone.route('**/PublishingPanel-*', (route) => route.abort(), { times: 1 })
  // One request for the panel's files fails on this press, so the text box below can appear only
  // if the page copes with that by itself.
  await button('Review & schedule').click()

  const description = phone.getByRole('textbox', { name: 'Description', exact: true })
  await description.fill('Smell it first. Good tea needs no sugar, and it forgives a minute too long.')
  await button('Close').click()
  await button('Discard').click()
  await button('Publish…').click()
  // The words must be there again after the panel was closed, 'Discard' was pressed and the panel
  // was opened anew. inputValue reads just once and the text may come in after the field, hence
  // the polling.
  await expect.poll(() => description.inputValue()).toMatch(/^Smell it first/)

  // What comes late would move what follows.
  const panel = phone.getByRole('dialog')
  await panel.getByText('Written automatically').waitFor()
  await panel.getByText('Ready', { exact: true }).first().waitFor()
  // Who presses a second time after a moment meets what has come in there, and doesn't choose it.
  const consent = phone.getByRole('checkbox', { name: /^Content, rights/ })
  const schedule = phone.getByRole('button', { name: /^Schedule · / })
  // More comes in there once the accounts have been looked at.
  await consent.check()
  // The button for the planned time exists only while the consent is given. This first round of
  // checking and unchecking lets everything that comes in with it load, so the taps below meet a
  // page that has settled.
  await schedule.waitFor()
  await consent.uncheck()
  await schedule.waitFor({ state: 'detached' })
  // A trial click does all the waiting and scrolling of a real one, but doesn't press. After it
  // the box is in view and at rest, and its position can be measured for the raw taps, which don't
  // scroll or wait.
  await consent.click({ trial: true })
  const { x, y } = (await consent.boundingBox())!
  await phone.evaluate(slowClock, 4)
  await phone.touchscreen.tap(x + 10, y + 10)
  const remember = phone.getByRole('checkbox', { name: 'Remember for this brand' })
  await remember.waitFor()
  // The wait is multiplied by the same 4 that was given to the slowed clock: 4 × 450 makes 1800
  // milliseconds here.
  await phone.waitForTimeout(4 * 450)
  const { y: top, height } = (await remember.boundingBox())!
  // The second tap keeps the finger's x and aims at the middle of the row that has come in.
  await phone.touchscreen.tap(x + 10, top + height / 2)
  // That the button is there shows the first tap did give the consent. The unticked box in the
  // next line shows that the second tap had no effect on what came in under it.
  await schedule.waitFor()
  expect(await remember.isChecked()).toBe(false)
  await phone.evaluate(() => dispatchEvent(new Event('repaired')))
  const times = phone.getByTestId('publish-plan-panel')
  await button('Other time').click()
  const time = times.getByLabel('Date and time')
  // Kept so that the refused time can be replaced by the suggested one before the dialog is
  // cancelled.
  const suggested = await time.inputValue()
  await time.fill('2026-01-05T09:00')
  await times.getByText('must be 1 minute to 30 days in the future').waitFor()
  await time.fill(suggested)
  await times.getByRole('button', { name: 'Cancel' }).click()
  // Without a connection, the reason comes into sight.
  for (const isOffline of [true, false]) {
    // Both rounds press the same button and wait for the panel to go. The first does so without a
    // connection and must plan nothing, the second with one. The list of jobs read after the loop
    // shows whether just one came of it.
    await button('Other time').click()
    const confirm = times.getByRole('button', { name: 'Schedule' })
    // The trial makes sure that the button can be pressed before the connection is cut, so that
    // only the press itself happens offline.
    await confirm.click({ trial: true })
    await phone.context().setOffline(isOffline)
    await confirm.click()
    await times.waitFor({ state: 'detached' })
    await phone.context().setOffline(false)
  }
  await phone.getByText('Goes out automatically').waitFor()
  const { jobs } = (await service.request('/api/schedule?tz=UTC')).body
  // toMatchObject compares arrays by length as well, so a second job from the offline round would
  // fail here. The slot matches to the letter because it lies on a full minute: loaded at
  // 10:00:20, this file sets it to 12:01:00.
  expect(jobs).toMatchObject([{ title: 'How to tell good tea', slotAt, state: 'scheduled' }])

  // A button that only appeared under a finger would be pressed by it.
  await phone.goto(`${new URL(phone.url()).origin}/?planned#plan`)
  // Late on a Sunday, two hours ahead is next week.
  if (mondayOf(slotAt) > mondayOf(Date.now())) await button('Next week').click()
  // The address opened above has a query of its own, which makes the browser load the page anew.
  // If only the part after the # differed, it would stay in the loaded page.
  await button('Unschedule').waitFor()
  await button('Waiting: Scheduled · How to tell good tea').waitFor()
  // It may be moved to a day on which nothing is planned.
  await phone.locator('.plan-card').getByRole('button', { name: 'How to tell good tea' }).click()
  await button('Next week').click()
  await button('Pick a time').last().click()
  await phone.getByLabel('Time', { exact: true }).waitFor()

  await button('Previous week').click()
  // The service receives the cancellation, but the phone sees a failure. The message below must
  // appear all the same, after a single press.
  await loseNextAnswer(phone, '/cancel')
  await button('Unschedule').click()
  await phone.getByText('Slot removed.').waitFor()
})

test('a phone has a language of its own', async () => {
  const { page: phone } = await openPhone()
  await phone.getByRole('button', { name: /^Switch brand/ }).click()
  await phone.getByRole('dialog').getByText('DE', { exact: true }).click()
  await phone.getByRole('dialog', { name: 'Marken' }).waitFor()
  // The reload shows that the choice outlives the page. The tests after this one look for English
  // names again on their phones, so it must not spread to other devices.
  await phone.reload()
  await phone.getByRole('button', { name: 'Planen', exact: true }).waitFor()
})

test('a finger that flicks through the slideshows opens the one it taps right after', async () => {
  // Eight slideshows make the list long enough to be scrolled by the flick below.
  for (let part = 1; part <= 8; part++) {
    const title = `Tea, part ${part}`
    await service.request('/api/drafts', { body: { title, brand: 'Loma', slides: [{ title }, { title }] } })
  }
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#library`)
  await phone.getByRole('button', { name: 'Tea, part 1' }).first().waitFor()
  // Playwright's touchscreen can only tap. Moves and a choice of time need the DevTools protocol,
  // which exists in Chromium alone.
  const screen = await phone.context().newCDPSession(phone)
  // The screen's own times: a busy computer passes them on later, and would make a long press of the tap.
  const start = Date.now() / 1000
  // Each y is one finger at x 100; without one the list of points is empty, as the protocol
  // demands for 'touchEnd'. Its timestamps are in seconds, so 260 milliseconds become start +
  // 0.26.
  const touch = (atMs: number, type: 'touchStart' | 'touchMove' | 'touchEnd', ...ys: number[]) =>
    screen.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: ys.map((y) => ({ x: 100, y })),
      timestamp: start + atMs / 1000,
    })
  await touch(0, 'touchStart', 600)
  // The finger goes from 600 up to 340 in four steps, at 16, 32, 48 and 64 milliseconds. It then
  // rests until 200, and these 136 milliseconds of stillness keep the list from rolling on after
  // the finger has left.
  for (const [index, y] of [570, 500, 420, 340].entries()) await touch(16 * (index + 1), 'touchMove', y)
  // A list that still rolls would only be stopped by the next tap.
  await touch(200, 'touchEnd')
  // The tap begins 60 milliseconds after the flick ended and lasts 40. Both events are sent
  // without waiting for the first one's answer, so a slow round trip can't come between them.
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
  // Asks which element is on top at the middle of the given one. It counts as in sight if that is
  // the element itself or something inside it. When it is covered, the answer is another element,
  // and outside the window it is null; both give false.
  const isInSight = (part: Locator) =>
    part.evaluate((element) => {
      const { left, top, width, height } = element.getBoundingClientRect()
      return element.contains(document.elementFromPoint(left + width / 2, top + height / 2))
    })
  await phone.getByRole('button', { name: 'Replace image' }).click()
  // The tip only has to be in the document, not in view. It takes up room above or below the
  // tools, so the position is checked once it has come.
  await phone.getByText('Shorten the hook').waitFor({ state: 'attached' })
  await expect.poll(() => isInSight(phone.getByRole('button', { name: 'Upload' }))).toBe(true)

  await phone.getByRole('button', { name: 'Edit text' }).click()
  await phone.getByRole('button', { name: /^I own six creams.*Heading$/ }).click()
  const heading = phone.getByRole('textbox', { name: 'Heading' })
  await expect.poll(() => isInSight(heading)).toBe(true)
  // For a field with smaller letters, an iPhone enlarges the whole page, and leaves it so.
  for (const field of [heading, phone.getByLabel('Font size'), phone.getByLabel('Color (Hex)')]) {
    expect(await field.last().evaluate((element) => getComputedStyle(element).fontSize)).toBe('16px')
  }

  // What is found meanwhile doesn't push away what somebody writes on.
  await heading.tap()
  await heading.press('ControlOrMeta+A')
  // These short words replace the long heading, which takes the tip away. The longer text typed
  // further down brings it back, and this change is what the comparison of positions needs.
  await phone.keyboard.type('Six creams')
  await phone.getByText('Shorten the hook').waitFor({ state: 'detached' })
  await heading.tap()
  const placeOf = async () => (await heading.boundingBox())?.y
  // Measured while the tip is gone. The last check measures again once it has returned, and the
  // field must not have moved in between.
  const place = await placeOf()
  await phone.keyboard.type(' and a serum that all promise me the very same skin by the end of the week')
  await phone.getByText('Shorten the hook').waitFor({ state: 'attached' })
  expect(await placeOf()).toBe(place)
})

test('an iPhone whose system is some years old shows the start page, and words are written on a slide', async () => {
  // A profile of its own is needed, because the script below has to be in place before the first
  // page of it is opened.
  const profile = await newProfile(PHONE_SCREEN)
  // Newer than iOS 16.4, some also than 26.1.
  await profile.addInitScript(() => {
    // The names are split at the spaces further down. These belong to the prototype that all
    // built-in iterators share. It is reached from an array's iterator in two steps: first the
    // prototype of array iterators, then the shared one above it.
    const iterated = 'map filter take drop flatMap reduce toArray forEach some every find'
    const united = 'union intersection difference symmetricDifference isSubsetOf isSupersetOf isDisjointFrom'
    const missing: [object, string][] = [
      [window, 'requestIdleCallback navigation scheduler'],
      [Promise, 'withResolvers try'],
      [Object, 'groupBy'],
      [Map, 'groupBy'],
      [Array, 'fromAsync'],
      [RegExp, 'escape'],
      [URL, 'parse canParse'],
      [AbortSignal, 'any'],
      [Response, 'json'],
      [Response.prototype, 'bytes'],
      [Blob.prototype, 'bytes'],
      [Set.prototype, united],
      [Object.getPrototypeOf(Object.getPrototypeOf([].values())), iterated],
      [Element.prototype, 'checkVisibility moveBefore'],
      [HTMLElement.prototype, 'showPopover hidePopover togglePopover'],
      [Document.prototype, 'caretPositionFromPoint startViewTransition'],
      [CanvasRenderingContext2D.prototype, 'reset filter'],
      [OffscreenCanvasRenderingContext2D.prototype, 'reset filter'],
    ]
    for (const [owner, names] of missing) {
      // Removes a property only from the object that holds it itself, which is why prototypes are
      // listed for methods of instances. Reflect.deleteProperty returns false where `delete` would
      // throw in strict code, and a name that isn't there does no harm.
      for (const name of names.split(' ')) Reflect.deleteProperty(owner, name)
    }
  })
  const design = { background: '#2f6f8a', ink: '#ffffff', layout: 'centered' }
  const heart = {
    id: 'heart',
    type: 'icon',
    name: 'heart',
    color: '#ffffff',
    x: 0.45,
    y: 0.08,
    width: 0.1,
    height: 0.08,
  }
  const slides = [{ title: 'Tea for one', body: '', design, layers: [heart] }]
  const draft = { title: 'Tea at home', brand: 'Loma', slides }
  const { id } = (await service.request('/api/drafts', { body: draft })).body
  const url = await room.pair(profile)
  const { page: phone, complaints } = await openPage(`${url}/#workspace`, {
    ...PHONE_SCREEN.viewport,
    profile,
  })
  await phone.getByRole('button', { name: 'Open draft: Tea at home' }).click()
  // The place is measured once and both taps go to its middle without a pause. If the element were
  // looked up again for the second, tools opened by the first could have moved it.
  const tapTwice = async (id: string) => {
    const { x, y, width, height } = (await phone.locator(`[data-sel-id="${id}"]`).boundingBox())!
    const tap = () => phone.touchscreen.tap(x + width / 2, y + height / 2)
    await Promise.all([tap(), tap()])
  }
  // The tools that a tap opens would move the slide away from under the next one.
  await tapTwice('title')
  await phone.locator('[data-sel-id="title"]').getByRole('textbox').waitFor()
  await phone.keyboard.press('ControlOrMeta+A')
  await phone.keyboard.type('Tea for two')
  // A swipe back that begins on a sticker moves it until the phone takes the finger over.
  const screen = await phone.context().newCDPSession(phone)
  const sticker = (await phone.locator('[data-sel-id="heart"]').boundingBox())!
  // The shifts count from a point 10 pixels inside the sticker. 0, 20 and 50 draw it to the right;
  // 'touchCancel' has no shift and so sends no finger, as happens when the system takes the
  // gesture over.
  const swipe = (type: 'touchStart' | 'touchMove' | 'touchCancel', ...shifts: number[]) =>
    screen.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: shifts.map((shift) => ({ x: sticker.x + 10 + shift, y: sticker.y + 10 })),
    })
  await swipe('touchStart', 0)
  for (const shift of [20, 50]) await swipe('touchMove', shift)
  await swipe('touchCancel')
  // Those of a sticker do so at once. The second tap adds no text where it lands.
  await tapTwice('heart')
  await phone.getByRole('button', { name: 'Close tools' }).waitFor()
  await phone.getByRole('button', { name: 'Back', exact: true }).click()
  await phone.getByRole('button', { name: 'Open draft: Tea at home' }).waitFor()
  // Read from the service, not from the page, so this also shows that the words were saved on the
  // way back.
  const [slide] = (await service.request(`/api/drafts/${id}`)).body.slides
  expect(slide.title).toBe('Tea for two')
  // The sticker has to be back at the place it was given above, although the swipe had pulled it
  // 50 pixels along. As the lengths must agree too, a text added by the second tap would be
  // noticed.
  expect(slide.layers).toMatchObject([{ id: 'heart', x: 0.45, y: 0.08 }])
  expect(complaints).toEqual([])
})

test('an automation is changed on the phone, which offers it no photos that only the computer may keep', async () => {
  const { body: collection } = await service.request('/api/collections', { body: { name: 'My tea' } })
  const { body: photo } = await service.request('/api/vault', {
    body: { data: await aSlidePicture(1), name: 'Tea' },
  })
  const items = [{ url: photo.url, source: 'upload' }]
  await service.request(`/api/collections/${collection.id}/add`, { body: { items } })
  // The first automation is the one that was saved before all tests; this file adds no other
  // through the service.
  const [automation] = (await service.request('/api/automations')).body.automations
  const photos = { images: 'collection', collections: { hook: collection.id, body: collection.id } }
  const look = { look: { templateIds: ['money-habits'], formatIds: [] } }
  // The order of the spreads matters: the automation comes first, so that the later parts
  // overwrite its 'ai' for the images and its look, while name, topics and schedule stay.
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
  // 'Save' was not pressed before the reload, so the phone itself must have kept the unfinished
  // text.
  expect(await topics.inputValue()).toBe('How to tell good tea\nTea in the snow')
  await editor.getByRole('button', { name: 'Look' }).click()
  await editor.getByRole('radio', { name: 'My tea', checked: true }).waitFor()
  await editor.getByRole('button', { name: 'Continue' }).click()
  await editor.getByRole('textbox', { name: 'Name' }).fill('Every evening')
  await editor.getByRole('button', { name: 'Save' }).click()
  await automations.getByRole('heading', { name: 'Every evening' }).waitFor()
  const [saved] = (await service.request('/api/automations')).body.automations
  // The two lines of the text box have become separate entries of the list, and the second is
  // found as a whole entry.
  expect(saved.topics.list).toContain('Tea in the snow')
})

test('an idea from the way waits on the computer, with all that was chosen for it', async () => {
  const { page: phone } = await openPhone()
  await phone.getByRole('button', { name: 'New slideshow' }).click()
  await phone.getByText('Create in Radarez on your computer.').waitFor()
  // Takes the page as an argument, because phone and computer have a field of the same name and
  // the test goes back and forth between them.
  const idea = (page: Page) => page.getByRole('textbox', { name: 'What is your slideshow about?' })
  await idea(phone).fill('Five bird calls')
  await phone.getByRole('button', { name: 'Send idea to your computer' }).click()
  await phone.getByText('Your idea is waiting on your computer now.').waitFor()
  expect(await idea(phone).inputValue()).toBe('')

  const { page } = await openPage(service.url)
  // Fixed ideas make sure that 'Owls' is there to be chosen.
  await page.route('**/api/studio/ideas?*', (route) =>
    route.fulfill({ json: { ideas: [{ title: 'Owls' }] } }),
  )
  const begin = () => page.getByRole('button', { name: 'New slideshow' }).first().click()
  await begin()
  await idea(page).fill('My own words')
  await page.getByRole('button', { name: 'Owls' }).click()
  expect(await idea(page).inputValue()).toBe('Owls')
  // Removing and undoing must leave the idea as it was: the same text is then chosen from the list
  // and has to fill the field.
  await page.getByRole('button', { name: 'Remove idea' }).click()
  const removed = page.locator('.toast', { hasText: 'Idea “Five bird calls” removed.' })
  await removed.getByRole('button', { name: 'Undo', exact: true }).click()
  const waiting = page.getByRole('region', { name: 'Ideas from your phone' }).getByText('Five bird calls')
  await waiting.click()
  expect(await idea(page).inputValue()).toBe('Five bird calls')
  // What they took the place of is the next one.
  await idea(page).fill('')
  await begin()
  await expect.poll(() => idea(page).inputValue()).toBe('My own words')
  // Whoever only looks at it finds it there again, until its slideshow is made.
  await waiting.click()
  await page.getByRole('button', { name: /^Adjust/ }).click()
  const create = page.getByRole('button', { name: /^Create .*without AI/ })
  // Asks the service which ideas still wait, so it doesn't depend on what the page shows at the
  // moment.
  const left = async () => (await service.request('/api/waiting-ideas')).body.ideas
  // The first attempt at the slideshow is made to fail. An idea may leave the list only when
  // something came of it, so one must still be waiting afterwards.
  await page.route('**/api/studio/generate', (route) =>
    route.fulfill({ status: 400, json: { error: 'Nothing came of it.' } }),
  )
  await create.click()
  await page.getByText('Nothing came of it.').first().waitFor()
  expect(await left()).toHaveLength(1)
  await page.unroute('**/api/studio/generate')
  // Other words may be those of the next one.
  await idea(page).fill('Five bird songs')
  await create.click()
  await idea(page).waitFor({ state: 'detached' })
  await begin()
  await waiting.waitFor()
  // The slideshow was made from 'Five bird songs', while 'Five bird calls' is what waits. Since
  // the words differ, the waiting idea has to stay.
  expect(await left()).toHaveLength(1)
  await idea(page).fill('Five bird nests')
  await waiting.click()
  const kept = page.locator('.toast', { hasText: 'Your own idea is waiting' })
  await kept.getByRole('button', { name: 'Undo', exact: true }).click()
  await expect.poll(() => idea(page).inputValue()).toBe('Five bird nests')
  await waiting.click()
  // This time the words are exactly those of the waiting idea and the attempt succeeds, so the
  // list must become empty.
  await create.click()
  await expect.poll(left).toEqual([])
})

test('an idea that a phone looks at still waits on the computer, and once when it is sent anew', async () => {
  const { page: phone } = await openPhone()
  const waiting = async () => {
    const { ideas } = (await service.request('/api/waiting-ideas')).body
    return ideas.map(({ topic, format }: { topic: string; format: string }) => `${topic}: ${format}`)
  }
  const send = () => phone.getByRole('button', { name: 'Send idea to your computer' }).click()
  const idea = phone.getByRole('textbox', { name: 'What is your slideshow about?' })
  await phone.getByRole('button', { name: 'New slideshow' }).click()
  await idea.fill('Six owl feathers')
  await send()
  const sent = phone.getByRole('region', { name: 'Ideas from your phone' }).getByText('Six owl feathers')
  await sent.click()
  await expect.poll(() => idea.inputValue()).toBe('Six owl feathers')
  await phone.getByRole('button', { name: 'Back', exact: true }).click()
  await idea.waitFor({ state: 'detached' })
  // Looking at the idea and going back must neither use it up nor add another: the array has to
  // hold exactly one entry.
  expect(await waiting()).toEqual([expect.stringContaining('Six owl feathers')])

  await phone.getByRole('button', { name: 'New slideshow' }).click()
  await sent.click()
  await phone.getByRole('radio', { name: 'Quote' }).click()
  await send()
  // Sending the same words with another format replaces the idea that waits. The list still has
  // one entry, now with the format chosen last.
  await expect.poll(waiting).toEqual(['Six owl feathers: Zitat-Stack'])
  await expect.poll(() => sent.count()).toBe(1)

  // The next one of a series begins with the same words. What follows while it is on its way isn't sent yet.
  await sent.click()
  await idea.fill('Six owl feathers, part 2')
  // A gate for the request: the route below holds it until the test resolves this promise, which
  // gives time to type while the idea is on its way.
  const arrives = Promise.withResolvers<void>()
  await phone.route('**/api/waiting-ideas', async (route) => {
    await arrives.promise
    await route.continue()
  })
  await send()
  await idea.fill('Owls in the snow')
  arrives.resolve()
  await expect.poll(() => sent.count()).toBe(2)
  // The second part counts as an idea of its own, though it begins with the same words, and the
  // later one comes first. 'Owls in the snow', typed before the answer, must appear in neither.
  expect(await waiting()).toEqual([expect.stringMatching(/part 2/), 'Six owl feathers: Zitat-Stack'])
  await phone.getByText('Your idea is waiting on your computer now.').waitFor()
  expect(await idea.inputValue()).toBe('Owls in the snow')

  // Whoever looks through what was sent isn't given it again as something left.
  await idea.fill('')
  // all() fixes the list before the first click. The last one clicked is the older idea, which is
  // why the field is expected to end with 'Six owl feathers'.
  for (const one of await sent.all()) await one.click()
  await expect.poll(() => idea.inputValue()).toBe('Six owl feathers')
  await idea.fill('')
  await phone.getByRole('button', { name: 'Back', exact: true }).click()
  await phone.getByRole('button', { name: 'New slideshow' }).click()
  await idea.waitFor()
  expect(await idea.inputValue()).toBe('')
})

test('an idea sent over a bad connection arrives in its brand, though its writer has gone on with another one', async () => {
  await service.request('/api/workspaces', { body: { id: 'garden', name: 'Garden' } })
  const { page: phone } = await openPhone()
  await phone.getByRole('button', { name: 'New slideshow' }).click()
  await phone.getByRole('textbox', { name: 'What is your slideshow about?' }).fill('Seven quiet ponds')
  let tries = 0
  // The counter rises only for a POST, because the second half of the condition isn't evaluated
  // for other methods. So reading the list can't use up the one failure, and every POST after the
  // first goes through.
  await phone.route('**/api/waiting-ideas', (route) =>
    route.request().method() === 'POST' && ++tries === 1 ? route.abort() : route.continue(),
  )
  await phone.getByRole('button', { name: 'Send idea to your computer' }).click()
  // The writer leaves only after the first attempt was made, so what arrives later is a repetition
  // sent while the other brand is open.
  await expect.poll(() => tries).toBeGreaterThan(0)
  await phone.getByRole('button', { name: 'Back', exact: true }).click()
  await phone.getByRole('button', { name: /^Switch brand/ }).click()
  await phone.getByRole('dialog').getByText('Garden', { exact: true }).click()
  const topics = async (workspace: string) =>
    (await service.request('/api/waiting-ideas', { workspace })).body.ideas.map(
      ({ topic }: { topic: string }) => topic,
    )
  // The longer limit leaves time for the repetition. Only after the idea has arrived in 'main'
  // does the empty list of 'garden' say anything.
  await expect.poll(() => topics('main'), { timeout: 10_000 }).toContain('Seven quiet ponds')
  expect(await topics('garden')).toEqual([])
})

test('an idea that could not be sent waits for the next new slideshow if another one was typed in its place', async () => {
  const { page: phone } = await openPhone()
  const begin = () => phone.getByRole('button', { name: 'New slideshow' }).click()
  const idea = phone.getByRole('textbox', { name: 'What is your slideshow about?' })
  const send = () => phone.getByRole('button', { name: 'Send idea to your computer' }).click()
  const fails = Promise.withResolvers<void>()
  // Holds the sending back until the next idea has been typed, then answers with an error. Reading
  // the list isn't held up.
  await phone.route('**/api/waiting-ideas', async (route) => {
    if (route.request().method() !== 'POST') return route.continue()
    await fails.promise
    await route.fulfill({ status: 507, json: { error: 'The disk is full.' } })
  })
  await begin()
  await idea.fill('Eight slow trains')
  await send()
  await idea.fill('Nine night trains')
  fails.resolve()
  await phone.getByText('Idea not sent').waitFor()
  // The failed idea must not overwrite what was typed meanwhile. It comes back only after the
  // second one was sent and a new slideshow is begun, as the last line checks.
  expect(await idea.inputValue()).toBe('Nine night trains')
  await phone.unroute('**/api/waiting-ideas')
  await send()
  await phone.getByText('Your idea is waiting on your computer now.').waitFor()
  await phone.getByRole('button', { name: 'Back', exact: true }).click()
  await begin()
  await expect.poll(() => idea.inputValue()).toBe('Eight slow trains')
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
  // Makes sure that the page really is scrolled down. Otherwise the 0 expected after the next
  // press would prove nothing.
  expect(await phone.evaluate(() => scrollY)).toBeGreaterThan(0)
  await phone.getByRole('button', { name: 'Approve and build' }).click()
  const stop = phone.getByRole('button', { name: 'Stop', exact: true })
  await stop.waitFor()
  expect(await phone.evaluate(() => scrollY)).toBe(0)
  // Ends the building that was begun, so that it doesn't go on beneath the tests that follow.
  await stop.click()
  await stop.waitFor({ state: 'detached' })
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
  // Reads all buttons in one go, by their label or else by their text. The comparison with the
  // whole list fails as soon as any further button, such as one for a change, is offered.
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

test('a template that is opened in a tunnel shows its slides once the connection is back', async () => {
  const { page: phone } = await openPhone()
  await forgetFiles(phone)
  let tries = 0
  // Only the first request for the file is aborted. The count of 2 at the end means that it was
  // asked for once more and not over and over.
  await phone.route('**/starter-templates-*.js', (route) =>
    ++tries === 1 ? route.abort() : route.continue(),
  )
  await phone.goto(`${new URL(phone.url()).origin}/#resources`)
  await phone.getByRole('button', { name: /^Gym cheat sheets/ }).click()
  await phone.getByRole('dialog', { name: 'Gym cheat sheets' }).getByRole('listitem').first().waitFor()
  expect(tries).toBe(2)
})

test('a phone whose first question got no answer knows that it is one; “Back” and the menu lead from its settings to their list', async () => {
  // The failing route is set on the profile and before the page is opened, since the questions
  // concerned are asked while it loads.
  const profile = await newProfile(PHONE_SCREEN)
  const url = await room.pair(profile)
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

  await channels.click()
  await channels.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: /My brand/ }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Settings' }).click()
  await channels.waitFor()
})

test('a phone that its computer has left, or whose pairing has ended, is told how to pair, however often it was reloaded', async () => {
  const profile = await newProfile(PHONE_SCREEN)
  const url = await room.pair(profile)
  // The English of what comes as data follows the page, and is on its way still.
  await profile.route('**/english-of-data*', () => {})
  const open = await openPage(`${url}/#workspace`, { ...PHONE_SCREEN.viewport, profile })
  await open.page.getByRole('navigation', { name: 'Navigation' }).waitFor()
  // In another network, its computer has another address.
  await profile.setOffline(true)
  // The event is sent by hand while the profile is offline. The page is thus told of a connection
  // but doesn't reach its computer, as in a foreign network.
  await open.page.evaluate(() => dispatchEvent(new Event('online')))
  const notice = open.page.getByText('scan a new QR code')
  await notice.first().waitFor()
  await profile.setOffline(false)
  await notice.first().waitFor({ state: 'detached' })
  // A computer that loses its power ends no connection: once it is back, the page listens anew.
  let hasPower = false
  await open.page.route('**/api/mobile-session*', (route) => (hasPower ? route.continue() : route.abort()))
  await open.page.evaluate(() => dispatchEvent(new Event('offline')))
  await notice.first().waitFor()
  // The waiting starts before the power returns. Started afterwards, it could miss a request that
  // was already sent.
  const listensAnew = open.page.waitForRequest('**/api/events*')
  hasPower = true
  await listensAnew
  await service.request('/api/mobile-access', { body: { action: 'disable' } })
  // The pairing is ended in the service, and the room has to drop its own as well. Enabling access
  // again gives the new address that is used at the end of this test.
  room.forgetPairing()
  const { body } = await service.request('/api/mobile-access', { body: { action: 'enable' } })
  await open.page.evaluate(() => dispatchEvent(new Event('online')))
  await open.page.getByText('Pair your phone again with the QR code').waitFor()

  const phone = await profile.newPage()
  // The changing query makes each visit a full load instead of a mere change after the #. The
  // advice must be the same on the ninth visit as on the first, and the new address must still
  // work after them.
  for (let visit = 0; visit < 9; visit++) {
    await phone.goto(`${url}/?${visit}#workspace`)
    await phone.getByText('scan the QR code').waitFor()
  }
  await phone.goto(body.pairingUrl)
  await phone.waitForURL(`${url}/#workspace`)
})

test('a paired phone that comes from another app, or by the address of an earlier code, is led on to its page', async () => {
  const profile = await newProfile(PHONE_SCREEN)
  const url = await room.pair(profile)
  const phone = await profile.newPage()
  // Browsers keep the pairing from a page that others lead to, and from one that an error's page loads anew.
  await phone.route('http://chat.example/', (route) => {
    const earlierCode = `${url}/mobile#${'a'.repeat(43)}`
    const body = `<a href="${url}/#plan">Plan</a> <a href="${earlierCode}">Radarez</a>`
    return route.fulfill({ contentType: 'text/html', body })
  })
  await phone.goto('http://chat.example/')
  await phone.getByRole('link', { name: 'Plan' }).click()
  await phone.getByRole('heading', { name: /^Plan/, level: 1 }).waitFor()
  await phone.goto('http://chat.example/')
  await phone.getByRole('link', { name: 'Radarez' }).click()
  await phone.waitForURL(`${url}/#workspace`)
  // An icon on its home screen has its name from there.
  const { data } = await (await profile.newCDPSession(phone)).send('Page.getAppManifest')
  expect(data).toContain('"short_name": "Radarez"')
})

test("an icon on an iPhone's home screen, which shares nothing with its browser, is paired with the pasted address", async () => {
  const profile = await newProfile(PHONE_SCREEN)
  // Safari sets this property for pages started from the home screen. The script runs before those
  // of the page, which can therefore read it from the start.
  await profile.addInitScript(() => Object.assign(navigator, { standalone: true }))
  const { body } = await service.request('/api/mobile-access', { body: { action: 'enable' } })
  const { origin } = new URL(body.pairingUrl)
  const icon = await profile.newPage()
  let asked = 0
  // Counts the attempts to pair and holds each back for half a second, so that the second press of
  // the double click falls while the first is still on its way.
  await icon.route('**/mobile/pair', async (route) => {
    asked += 1
    await icon.waitForTimeout(500)
    await route.continue()
  })
  await icon.goto(origin)
  const connect = async (pairingUrl: string) => {
    // The space at the end is like one picked up in copying; the address has to be accepted with
    // it.
    await icon.getByRole('textbox', { name: 'Address' }).fill(`${pairingUrl} `)
    await icon.getByRole('button', { name: 'Connect' }).dblclick({ delay: 100 })
    await icon.waitForURL(`${origin}/#workspace`)
  }
  await connect(body.pairingUrl)
  await icon.getByRole('navigation', { name: 'Navigation' }).waitFor()

  // Its page stays open when the pairing ends.
  await service.request('/api/mobile-access', { body: { action: 'disable' } })
  room.forgetPairing()
  const { body: anew } = await service.request('/api/mobile-access', { body: { action: 'enable' } })
  await icon.evaluate(() => dispatchEvent(new Event('online')))
  await icon.getByRole('button', { name: 'Connect', exact: true }).click()
  await connect(anew.pairingUrl)
  // Two pairings with a double press each make four presses, but only one request may come of each
  // pair.
  expect(asked).toBe(2)
})

test('after a reload, too, Back on the first page closes what lies over it, and Forward leads on', async () => {
  const { page: phone } = await openPhone()
  const assistant = phone.getByRole('dialog', { name: 'Assistant' })
  const atPlan = phone.getByRole('heading', { name: /^Plan/, level: 1 })
  await phone.getByRole('button', { name: 'Plan', exact: true }).click()
  await atPlan.waitFor()
  // Leads back to the first page and leaves the plan as the entry ahead in the history, which
  // Forward has to find at the end.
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
  // Back has closed the assistant, and the history stands at its first entry and not before it.
  // The plan is still ahead.
  await expect.poll(() => phone.evaluate(() => history.state.index)).toBe(0)
  await phone.evaluate(() => history.forward())
  await atPlan.waitFor()
})

test('an address that is opened anew shows its page, whatever this tab showed before; a reload stays', async () => {
  const { page: phone } = await openPhone()
  const { origin } = new URL(phone.url())
  const atPlan = phone.getByRole('heading', { name: /^Plan/, level: 1 })
  // The query forces a real load. With the hash alone changed, the tab would keep its running
  // page, and this wouldn't be an address opened anew.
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
  // An hour after the shared slot: where that is 12:01, this is 13:01.
  const ownSlot = new Date(Date.parse(slotAt) + 3_600_000).toISOString()
  const wish = { publicationId: id, reviewToken, slotAt: ownSlot, idempotencyKey: 'plan-good-rice' }
  const { job } = (await service.request('/api/schedule/jobs', { body: wish })).body
  const missedAt = new Date(Date.now() - 7_200_000).toISOString()
  // The post is planned for a time to come and then moved two hours into the past in the store,
  // since a time gone by isn't accepted when planning. Job and publication both carry the time, so
  // both are changed, with their other fields kept.
  const planned = store.get<ScheduleJob>('schedule-job', job.id)!
  store.put<ScheduleJob>('schedule-job', { ...planned, slotAt: missedAt })
  const post = store.get<StoredPublication>('publication', id)!
  store.put<StoredPublication>('publication', { ...post, scheduledAt: missedAt })
  // As half a minute after its program was closed.
  const session = { mobile: true, workspaceId: 'main', desktopConnected: false }
  await phone.route('**/api/mobile-session', (route) => route.fulfill({ json: session }))
  // The page has to ask for its session again to learn from the answer set above that the computer
  // isn't connected.
  await phone.reload()
  await phone.getByRole('button', { name: 'Plan', exact: true }).click()
  const row = phone.locator('.plan-row', { hasText: 'How to tell good rice' })
  await row.getByRole('button', { name: 'Send now' }).click()
  await phone.getByText(/^Open Radarez on your .* Then the post is sent\.$/).waitFor()
})

// Last, for the draft is being made from then on.
test('a draft that an automation could not make, even when asked for again, is asked for once more on the phone', async () => {
  const run = store.list('automation-run').find(({ state }) => state === 'ready')!
  // Copies the finished run under a slot one minute later, which gives it an id of its own. The
  // ready run stays as it is, and the copy has no draft.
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
  // The store is asked until the press has taken the run out of 'failed'. What becomes of the
  // draft isn't waited for.
  await expect.poll(() => store.get<{ state: string }>('automation-run', failed.id)?.state).not.toBe('failed')
})
