/*
 * Drives a browser page against one running service and checks how posts are planned, moved,
 * missed, reviewed again and sent, by hand or by automations. Starting states come from requests
 * to the service, from helpers that make posts, or from records written straight into its SQLite
 * library; the steps under test go through the page, and the outcome is read from the page or the
 * service. Most tests share that service, page and library, so posts and posting times left by one
 * are there for the next, and distinct titles keep them apart. A few tests need the order they
 * stand in, because they build on what earlier ones left.
 */
import { join } from 'node:path'
import type { Locator, Page, Route } from 'playwright'
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFailed, test } from 'vitest'
import { presenceScript } from '../../desktop/standin/presence.ts'
import { openDocumentStore } from '../../server/core/document-store.ts'
import type { ScheduleJob } from '../../src/models/planning/schedule-job.ts'
import { saveDemoDrafts } from '../support/demo-drafts.ts'
import { addDesktop } from '../support/desktop-in-page.ts'
import { makePost, newTitle, planPost } from '../support/make-post.ts'
import { openDraft } from '../support/open-draft.ts'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { aReviewedRequest } from '../support/publishing.ts'
import { chooseText } from '../support/slide-fields.ts'
import { slowClock } from '../support/slow-clock.ts'
import { type RunningService, startService } from '../support/start-service.ts'
import { mondayOf } from '../support/weeks.ts'

/**
 * Both are filled in beforeAll and then shared. A test that opens a page of its own must use that
 * one for its locators, because the helpers below, such as button, look at this shared page.
 */
let service: RunningService
let page: Page

// The service comes first, since the drafts and the page need it running. The reload comes last,
// so that the app starts again with what addDesktop has set up.
beforeAll(async () => {
  service = await startService({ env: { RADAREZ_AUTOMATION_TICK_MS: '2000' } })
  await saveDemoDrafts(service)
  page = (await openPage(service.url, { width: 900, height: 600 })).page
  // This limit of 30 seconds holds for actions and waits on this one page. It doesn't reach
  // expect.poll, which takes its limit from vitest, and that is why slow steps below hand a
  // timeout to it themselves.
  page.setDefaultTimeout(30_000)
  await addDesktop(page, service, { tiktok: 'published', instagram: 'published' })
  await page.reload()
})
// A second try doesn't begin with the dialog that the first one left open.
beforeEach(() =>
  onTestFailed(async () => {
    // A reload clears what the page holds in memory. Routes and init scripts that the failed
    // attempt added stay registered on the page, and its posts stay in the library, so a second
    // try doesn't start from nothing.
    await page.reload()
  }),
)
afterEach(async () => {
  // Left to the next test, one would make drafts there, and be told of.
  const { automations } = (await service.request('/api/automations')).body
  // Deleting happens one by one, through the service and not the page, so it works whatever the
  // page shows at the end of a test. This also runs after a failed test, which is why tests that
  // create automations don't delete them at their end. An empty list sends no request here.
  for (const { id } of automations) await service.request(`/api/automations/${id}/delete`, { body: {} })
})
afterAll(async () => {
  // The browser goes before the service, so that no open page is still asking a service that has
  // stopped.
  await closeBrowser()
  await service.stop()
})

/**
 * The shared page is looked up on each call, so this can be declared before beforeAll has opened
 * it. With a text, the whole name must match: "Schedule" doesn't find "Schedule a post". With a
 * pattern, "exact" has no effect and the pattern alone decides.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * Goes from the post to its day: the day column that contains a button with this title, then the
 * heading of that column, whose text begins with the weekday. A title that stood on two days at
 * once would match two headings, and reading the text would then fail.
 */
const dayOf = (title: string) => page.locator('.plan-day', { has: button(title) }).locator('h3')

/**
 * Asks the service anew on each call, so it can be polled until a change has arrived. What it
 * returns is a snapshot: a job kept from it doesn't follow later changes.
 */
async function jobs(): Promise<ScheduleJob[]> {
  return (await service.request('/api/schedule?tz=UTC')).body.jobs
}

/** The first slide says something else than what was reviewed. */
async function rewrite(draftId: string, title: string): Promise<void> {
  const { body: draft } = await service.request(`/api/drafts/${draftId}`)
  // Writes back exactly two slides, so it suits drafts of two; a third one would be dropped. The
  // title of the draft itself stays as it was, which is why tests go on finding the slideshow
  // under its old title after this.
  const slides = [{ ...draft.slides[0], title }, draft.slides[1]]
  // The draft is read just before, so that basedOn names the version that is current now. Its id
  // comes along with the spread, so the same draft is changed and no second one is made.
  await service.request('/api/drafts', { body: { ...draft, slides, basedOn: draft.updatedAt } })
}

/** As if the computer had been off at its time. */
function sleepOver(job: ScheduleJob): void {
  // Opens the library file beside the running service and closes it again after three records are
  // written. They have to agree on one moment, an hour ago: at 12:00, the job, its publication and
  // the heartbeat all say 11:00. The page isn't told by this function, so the tests load it again
  // afterwards.
  const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
  const slotAt = new Date(Date.now() - 3_600_000).toISOString()
  store.put('schedule-job', { ...job, slotAt })
  // What is stored comes first in the spread, so that the new time wins over the old one and the
  // other fields are carried over.
  store.put('publication', {
    ...store.get('publication', job.publicationId),
    id: job.publicationId,
    scheduledAt: slotAt,
  })
  // With a heartbeat as old as the missed time, the records say that the scheduler last ran then,
  // not that it was running and let the post pass. The message that the app was closed is checked
  // on this ground in the first test.
  store.put('scheduler-heartbeat', { id: 'main', at: slotAt })
  store.close()
}

/** A free time of next week: none of them has passed. */
const freeTime = (day: number): Locator => page.locator('.plan-day').nth(day).locator('.plan-free').first()

/**
 * Takes fractions of a day too: 0.125 × 86,400,000 ms is 10,800,000 ms, or three hours. The result
 * is in UTC, so the date cut from it is the UTC date.
 */
const inDays = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString()

/** No automation makes a draft for them during a test, which would move the page under its pointer. */
const laterDays = () => [3, 4, 5, 6].map((days) => new Date(inDays(days)).getUTCDay()).sort()
/**
 * Replaces the times of one channel and gives it four weekdays. On a Wednesday, three to six days
 * ahead are Saturday, Sunday, Monday and Tuesday, so laterDays gives [0, 1, 2, 6]. Today and the
 * next two days are left out, and a message that lists the days can be expected to name four.
 */
const setTimes = (channel: string, times: string[]) =>
  service.request('/api/schedule/rhythm', {
    body: { channel, times, weekdays: laterDays(), timezone: 'UTC', cap: 20 },
  })

// One post goes through its whole life here: ready, planned, moved twice, held up by a missing
// sign-in, missed, sent and live. Each part needs the state that the one before it left, so the
// steps can't be swapped.
test('a post is planned, moved by mouse and by keyboard, and caught up on', async () => {
  // This is the time zone of the machine that runs the test, so 09:00 and 18:00 are local times
  // there. With all seven weekdays, each day of the next week has places to drop a post on.
  const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone
  const everyDay = { times: ['09:00', '18:00'], weekdays: [0, 1, 2, 3, 4, 5, 6], timezone }
  // Early in the day, most of what is planned below is for the same one.
  await service.request('/api/schedule/rhythm', { body: { channel: 'tiktok', ...everyDay, cap: 20 } })
  const draft = await service.request('/api/drafts', {
    body: {
      title: 'How to tell good coffee',
      brand: 'Loma',
      slides: [{ title: 'Smell it' }, { title: 'Taste it' }],
    },
  })
  // The same profile id and handle are used again further down, where the account is made to look
  // signed out. If they differed, that check would be about some other account than the one this
  // post goes to.
  const accountTargets = {
    tiktok: { profileId: 'own-tiktok', expectedHandle: 'loma.mornings' },
    instagram: { profileId: 'own-instagram', expectedHandle: 'loma.mornings' },
  }
  const request = await aReviewedRequest({
    draftId: draft.body.id,
    accountTargets,
    tiktokTitle: 'How to tell good coffee',
  })
  // The rest of the test starts from the row of a ready post, so a post with another status would
  // fail here, close to the cause, and not later in a wait for that row.
  expect((await service.request('/api/publications', { body: request })).body).toMatchObject({
    status: 'ready',
  })

  await page.goto(`${service.url}/#plan`)
  await page.locator('.plan-ready-row').waitFor()
  // Choosing a time is begun and cancelled, and the post must still be there as ready: the drag
  // that follows takes hold of the same row.
  await button('Schedule a post').click()
  await page.getByText('Choose a time for “How to tell good coffee”').waitFor()
  await button('Cancel').click()
  await button('Next week').click()
  // Days are counted from zero and the week begins on Monday, so 1 is Tuesday and the 3 used below
  // is Thursday. In the next week, none of the days has begun yet.
  await page.locator('.plan-ready-row').dragTo(freeTime(1))
  await expect.poll(() => dayOf('How to tell good coffee').innerText()).toMatch(/^Tue/)

  // No title is given here, so this works while the shown week has a single card. Playwright
  // refuses to drag when a locator matches several elements.
  await page.locator('.plan-card').dragTo(freeTime(3))
  await expect.poll(() => dayOf('How to tell good coffee').innerText()).toMatch(/^Thu/)

  // The first Enter picks the post up, the arrow carries it one day to the right, and the second
  // Enter puts it down: from Thursday to Friday. The keys go to whatever has the focus, so the
  // focus has to be set first.
  await button('How to tell good coffee').focus()
  await page.keyboard.press('Enter')
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Enter')
  await expect.poll(() => dayOf('How to tell good coffee').innerText()).toMatch(/^Fri/)
  // The next key would otherwise be meant for another post.
  const inUse = page.locator('.plan-day', { has: page.locator(':focus') }).locator('h3')
  await expect.poll(() => inUse.innerText()).toMatch(/^Fri/)
  // Takes the first job of the list, which is the right one because no other test has planned
  // anything before this one. It is kept for later, when its time is moved into the past.
  const [planned] = await jobs()
  expect(planned).toMatchObject({ state: 'scheduled', title: 'How to tell good coffee' })

  // Somebody signs out on the platform, days before.
  await page.addInitScript(() => {
    // An init script runs at each load of this page and stays registered, so a flag in
    // sessionStorage decides whether it does anything. The flag survives a reload in the same tab.
    // Once it is cleared, the script returns at once, and later tests get the accounts as they
    // were.
    if (!sessionStorage.getItem('signed out')) return
    const desktop = (window as unknown as { vazuvedDesktop: Record<string, unknown> }).vazuvedDesktop
    const check = {
      profileId: 'own-tiktok',
      platform: 'tiktok',
      status: 'login-required',
      expectedHandle: 'loma.mornings',
    }
    const known = { workspaceId: 'main', profiles: [check], pendingProfileIds: [] }
    // Just the answers about accounts are replaced. The rest of the desktop object stays as it is,
    // so the post can really be sent later in this test.
    desktop.getAccountPreflight = async () => known
    // The page of the accounts looks for itself. One that it finds signed in becomes the brand's own.
    desktop.inspectAccountProfile = async ({ profileId }: { profileId: string }) => ({
      ...check,
      profileId,
      workspaceId: 'main',
      handle: null,
      checkedAt: new Date().toISOString(),
    })
  })
  // The flag has to be set before the reload, because the script looks at it while the page loads.
  await page.evaluate(() => sessionStorage.setItem('signed out', 'yes'))
  await page.reload()
  const waiting = page.locator('.plan-row', { hasText: 'Sign in to the account, and the post goes out.' })
  await page.locator('.plan-status', { hasText: /^Needs you: / }).waitFor()
  await waiting.getByRole('button', { name: 'Reconnect' }).click()
  await expect.poll(() => page.url()).toContain('#settings')
  const ticket = page.getByRole('button', { name: /^Needs you: .*How to tell good coffee/ })
  // The attribute is first absent and then "page", so the press is shown to have changed the
  // place, not merely to have found a button that was marked already.
  expect(await ticket.getAttribute('aria-current')).toBeNull()
  await ticket.click()
  // It leads nowhere else any more.
  await expect.poll(() => ticket.getAttribute('aria-current')).toBe('page')
  // The same trouble must be told of in several places: in the plan, beside the settings, on the
  // card of the draft, and in the list of activity. Each of them is looked at before the account
  // counts as signed in again.
  await page.goto(`${service.url}/#workspace`)
  const card = page.locator('.draft-grid > li', { hasText: 'How to tell good coffee' })
  await card.getByRole('button', { name: 'Reconnect' }).waitFor()
  await page.locator('.activity-trigger').first().click()
  const notice = page.locator('.activity-row', { hasText: 'How to tell good coffee' })
  await notice.getByRole('button', { name: 'Reconnect' }).waitFor()
  await page.keyboard.press('Escape')
  // Clearing the flag changes nothing yet, and neither does going to #plan: an address that
  // differs only after the "#" doesn't load the page again. The reload that follows sleepOver
  // brings back the signed-in accounts and shows the missed time as well.
  await page.evaluate(() => sessionStorage.clear())
  await page.goto(`${service.url}/#plan`)

  sleepOver(planned!)
  await page.reload()
  await page.getByText('The app was closed. Nothing was sent.').waitFor()
  await button('Send now').click()
  await page.getByRole('status').getByText('Sending now.').waitFor()
  // Sending goes on after the message has appeared, so the state is asked of the service until it
  // says "sent", for up to a minute. The reload comes only after that, so as not to interrupt it.
  await expect.poll(async () => (await jobs())[0]?.state, { timeout: 60_000 }).toBe('sent')
  await page.reload()
  await page.locator('.plan-card', { hasText: 'How to tell good coffee' }).getByText('Live').waitFor()
})

// Uses a page of its own, because the clock is changed on it. That page has the same name as the
// shared one and hides it here, so the button helper, which would look at the other page, isn't
// used.
test('the week that was turned to still shows when it begins', async () => {
  const { page } = await openPage(service.url, { width: 900, height: 600 })
  const firstDay = () => page.locator('.plan-day h3').first().innerText()
  // Months count from zero, so this is Sunday, 1 March 2026, at 23:00, and the next week begins on
  // Monday the 2nd. A fixed time changes what the page reads as the date, while its timers go on
  // running.
  await page.clock.setFixedTime(new Date(2026, 2, 1, 23))
  await page.goto(`${service.url}/#plan`)
  await page.getByRole('button', { name: 'Next week' }).click()
  await expect.poll(firstDay).toMatch(/^Mon\s+2$/)

  // Nine hours later it is Monday, and the week that was "next" has become the current one. If the
  // page remembered "one week ahead" instead of the week itself, it would show Monday the 9th now.
  // Leaving the plan and coming back makes it decide again which week to show.
  await page.clock.setFixedTime(new Date(2026, 2, 2, 8))
  await page.getByRole('button', { name: 'Posts', exact: true }).click()
  await page.getByRole('button', { name: 'Plan', exact: true }).click()
  await page.getByRole('heading', { name: 'This week' }).waitFor()
  expect(await firstDay()).toMatch(/^Mon\s+2$/)
  await page.close()
})

// "Reschedule" is pressed twice with different results. The first time, the channel has no posting
// times, so it leads to where they can be set; the second time, it has some, and the same press
// plans the post. No test before this one may have saved times for Instagram.
test('a missed post of a channel without posting times leads from home to times that suit it, and gets one', async () => {
  const title = 'What the tide brings'
  const { post } = await makePost(service, title, { channels: ['instagram'] })
  sleepOver(await planPost(service, post))

  await page.goto(`${service.url}/#workspace`)
  await page.reload()
  const card = page.locator('.draft-grid > li', { hasText: title })
  await card.getByRole('button', { name: 'Reschedule' }).click()
  await button('Posting times').click()
  // The dialog has to open on the channel of the missed post. Saving would otherwise give times to
  // another one, and the second press would again find none for this post.
  await page.getByRole('radio', { name: 'Instagram', checked: true }).waitFor()
  await button('Save times').click()
  await page.getByRole('status').getByText('Posting times saved for Instagram.').waitFor()
  await button('Close').last().click()
  await button('Home').first().click()
  await card.getByRole('button', { name: 'Reschedule' }).click()
  // The card doesn't show the time that was found for it.
  await page
    .getByRole('status')
    .getByText(/^Scheduled for /)
    .waitFor()
  // The job is looked up by its title, since the library holds jobs of other tests too. If there
  // is none, the result is undefined, and the poll goes on.
  const isPlanned = async () => (await jobs()).find((job) => job.title === title)?.state
  await expect.poll(isPlanned).toBe('scheduled')
})

// Works only while YouTube has no times yet, because the row is picked by the text "No times".
// Tests that set times for YouTube therefore have to come after it.
test('the times that a channel without any is shown can be saved as they are', async () => {
  await page.goto(`${service.url}/#plan`)
  const row = page.locator('.posting-times').getByRole('button', { name: /^YouTube/ })
  await row.filter({ hasText: 'No times' }).click()
  await button('Save times').click()
  await page.getByRole('status').getByText('Posting times saved for YouTube.').waitFor()
  await button('Close').last().click()
  // The service is asked, not the dialog, because the dialog would show the suggested times
  // whether or not they had been stored.
  expect(await timesOf('youtube')).toEqual(['09:00', '18:00'])
})

/** Sets one more time for TikTok and for YouTube, and presses "Save". */
async function saveTimes(tiktok: string, youtube: string): Promise<void> {
  // Leaves both channels changed in the dialog and saves them with one press. It returns without
  // waiting for the service, so that a caller can act while the times are still on their way;
  // whoever needs the result has to wait for it.
  await page.goto(`${service.url}/#plan`)
  // A dialog of the test before may still be fading out.
  await page.locator('.modal').waitFor({ state: 'detached' })
  await page
    .locator('.posting-times')
    .getByRole('button', { name: /^TikTok/ })
    .click()
  // Typing alone and typing followed by "Add" are different paths. This one presses the button
  // each time, so the field is free again for the other channel.
  const addTime = async (time: string) => {
    await page.getByLabel('Add time').fill(time)
    await button('Add').click()
  }
  await addTime(tiktok)
  // Goes to the other channel without saving the first. What was added for TikTok has to be kept
  // by the dialog until the press on "Save times".
  await page.getByRole('radio', { name: 'YouTube' }).check()
  await addTime(youtube)
  await button('Save times').click()
}
/**
 * Gives undefined when the service lists no times for the channel. It asks afresh on each call, so
 * it can be polled, and it doesn't depend on which brand the page has open.
 */
async function timesOf(channel: string): Promise<string[] | undefined> {
  const { rhythms } = (await service.request('/api/schedule?tz=UTC')).body
  return rhythms.find((one: { channel: string }) => one.channel === channel)?.times
}

test('posting times that were set for one channel are saved with those of the next', async () => {
  await saveTimes('07:10', '07:20')
  await page.getByRole('status').getByText('Posting times saved for TikTok, YouTube.').waitFor()
  await button('Close').last().click()
  // The new time has to be among the others, not alone: both channels had times before, and those
  // are kept.
  expect(await timesOf('tiktok')).toContain('07:10')
  expect(await timesOf('youtube')).toContain('07:20')
})

test('posting times that are still being saved reach no other brand that is opened meanwhile', async () => {
  await service.request('/api/workspaces', { body: { name: 'Seaside' } })
  await page.reload()
  // A gate made of a promise: each request of the page to save times waits until leave() is
  // called. This holds the saving open for exactly as long as the switch to another brand takes,
  // which no fixed delay could promise.
  const { promise: isLeft, resolve: leave } = Promise.withResolvers<void>()
  await page.route('**/api/schedule/rhythm', (route) => isLeft.then(() => route.continue()))
  await saveTimes('07:30', '07:40')
  // Closing asks for a confirmation, because the times aren't saved as far as the page knows.
  // "Discard" gives up the dialog, not the requests that have been sent.
  await button('Close').last().click()
  await button('Discard').click()
  const brands = page.getByRole('navigation', { name: 'Brands' }).getByRole('button')
  const open = async (name: RegExp) => {
    await brands.click()
    await page.getByRole('menuitemradio', { name }).click()
  }
  await open(/^Seaside/)
  // The gate may open only once the other brand is really open. Opened earlier, the times could be
  // saved before the switch, and the test would pass without having tried anything.
  await expect.poll(() => brands.getAttribute('aria-label')).toBe('Seaside')
  leave()
  await expect.poll(() => timesOf('youtube')).toContain('07:40')
  await page.unroute('**/api/schedule/rhythm')
  // The pattern takes the brand whose name doesn't begin with "Seaside". With two brands, that is
  // the first one, and the tests that follow expect to find it open.
  await open(/^(?!Seaside)/)
})

test('whoever presses twice sends one missed post, not the next in its place, too', async () => {
  // Two posts are missed, so that one is left to move into the place of the other. They have only
  // TikTok as their channel, and each is planned and put into the past before the next one is
  // made.
  const titles = ['What the ebb uncovers', 'What the flood covers']
  for (const title of titles) {
    const { post } = await makePost(service, title, { channels: ['tiktok'] })
    sleepOver(await planPost(service, post))
  }
  await page.goto(`${service.url}/#plan`)
  await page.reload()
  const rows = page.locator('.plan-row', { has: button('Send now') })
  await expect.poll(() => rows.count()).toBe(2)
  const left = await rows.last().locator('.plan-title').innerText()
  // The place is measured once and kept. After the first row has gone, the same point on the
  // screen lies on the button of the second, and that is what the later presses are aimed at.
  const place = (await rows.first().getByRole('button', { name: 'Send now' }).boundingBox())!
  // Uses the bare mouse instead of click(), which would look for the button again and wait until
  // it can be pressed. A count of 2 tells the browser that this press is the second of a double
  // click.
  const press = async (clickCount: number) => {
    await page.mouse.move(place.x + 9, place.y + 9)
    await page.mouse.down({ clickCount })
    await page.mouse.up({ clickCount })
  }
  // However long the service takes, the next one has only just come there.
  const { promise: isTaken, resolve: take } = Promise.withResolvers<void>()
  await page.route('**/api/schedule/jobs/*/confirm', (route) => isTaken.then(() => route.continue()))
  // The request to send is held back for 1.6 seconds after the press, and only then let through.
  // So the first press is long past when the second row moves up, and a pause counted from that
  // press would be over. What has to count is how recently the row arrived.
  await press(1)
  await page.waitForTimeout(1600)
  await page.evaluate(slowClock, 50)
  take()
  await expect.poll(() => rows.count()).toBe(1)
  // The button must be enabled before it is pressed again. On a disabled one, the presses would do
  // nothing anyway, and the test would prove nothing.
  await expect.poll(() => rows.getByRole('button', { name: 'Send now' }).isEnabled()).toBe(true)
  await press(2)
  // Nor does whoever presses again because nothing seemed to happen.
  await press(1)
  // A reload would interrupt the one that is sent, and nothing else could go out for a while.
  const posts = async (): Promise<{ title: string; status: string }[]> =>
    (await service.request('/api/publications')).body.publications
  // Matches just the post that was meant to go: one of the two titles, not the one that was left,
  // and published. The list also holds posts of other tests, which the titles keep out.
  const isOut = ({ title, status }: { title: string; status: string }) =>
    titles.includes(title) && title !== left && status === 'published'
  await expect.poll(async () => (await posts()).some(isOut)).toBe(true)
  await page.reload()
  // That the other post still offers "Reschedule" shows that it wasn't sent. It also clears the
  // list for the tests to come, in which a missed post would get in the way.
  await rows.filter({ hasText: left }).getByRole('button', { name: 'Reschedule' }).click()
  await expect.poll(() => rows.count()).toBe(0)

  // Another window throws a post away while its time is chosen.
  await makePost(service, 'What the tide took', { channels: ['tiktok'] })
  // Takes the first publication of the list, and so relies on the newest standing at the top. The
  // post was made just before, with nothing else made in between.
  const [{ id }] = (await service.request('/api/publications')).body.publications
  const taken = page.locator('.plan-ready-row', { hasText: 'What the tide took' })
  await taken.locator('.plan-title').click()
  await service.request('/api/publications/trash', { body: { ids: [id], trashed: true } })
  await taken.waitFor({ state: 'hidden' })
  // Late in the day, this week may have none left.
  await button('Next week').click()
  // The time is chosen for a post that was thrown away after the choice had begun. The page still
  // knows which post was meant, and has to say that it is gone instead of planning the next best
  // one.
  await freeTime(1).click()
  await page.getByText('This preview is no longer ready to send.').waitFor()
})

test('a day without posting times gets the post that it named, whatever comes first until its time is chosen', async () => {
  // Three posts with different parts: the one that the day names, one that was changed after its
  // review, and one that is made at the last moment. Their titles come from a helper, and the test
  // tells them apart by these alone.
  const [planned, edited, newest] = [newTitle(), newTitle(), newTitle()]
  await makePost(service, planned)
  // It can't be planned as it is.
  await rewrite((await makePost(service, edited)).draftId, 'Corrected')
  const { page: phone } = await openPage(service.url, { width: 390, height: 800 })
  // The real answer is fetched and passed on with its list of posting times emptied. The page
  // believes that no channel has any, while the times in the service, which other tests need, stay
  // as they are.
  await phone.route('**/api/schedule?*', async (route) => {
    const response = await route.fetch()
    await route.fulfill({ response, json: { ...(await response.json()), rhythms: [] } })
  })
  await phone.goto(`${service.url}/#plan`)
  await phone.getByRole('button', { name: 'Next week' }).click()
  const day = phone.locator('.plan-strip button:not([data-busy])').last()
  await day.click()
  await phone.getByRole('button', { name: `Schedule ${planned} here` }).click()
  // The newest post is made only after the day has been chosen, and the test waits until it stands
  // first in the list. A page that simply took the first ready post on "Plan" would now take the
  // wrong one.
  await makePost(service, newest)
  await phone.locator('.plan-ready-row').first().filter({ hasText: newest }).waitFor()
  await phone.locator('.plan-time-form').getByRole('button', { name: 'Plan' }).click()
  const titles = async () => (await jobs()).map(({ title }) => title)
  await expect.poll(titles).toContain(planned)
  // The order of these two checks matters: until the planned title has appeared, the absence of
  // the newest one would say nothing.
  expect(await titles()).not.toContain(newest)
  // Answers may still be on their way through the route when the page closes. Their errors are
  // ignored, so that they don't fail a test that is already over.
  await phone.unrouteAll({ behavior: 'ignoreErrors' })
  await phone.close()
})

test('a double click or a held key presses one control, not what takes its place; a new press counts again', async () => {
  // The size is kept and put back at the end, since the page is shared and other tests are written
  // for the smaller window.
  const small = page.viewportSize()!
  await page.setViewportSize({ width: 1280, height: 800 })
  // Four times give four "Remove" buttons, and the test counts them down: 4 at first, 3 after the
  // held key, 2 after a new press, 1 after a double click. One step too many anywhere shows in the
  // next number.
  const times = ['09:00', '12:00', '15:00', '18:00']
  const everyDay = { times, weekdays: [0, 1, 2, 3, 4, 5, 6], timezone: 'UTC' }
  await service.request('/api/schedule/rhythm', { body: { channel: 'youtube', ...everyDay } })
  await page.goto(`${service.url}/#plan`)
  await page.reload()
  // The dialog that it opens lies under the pointer, and would close.
  await button(/^YouTube/).dblclick()
  const removes = page.getByRole('dialog').getByRole('button', { name: /^Remove / })
  await expect.poll(() => removes.count()).toBe(4)

  await removes.first().focus()
  // A second keyboard.down without an "up" between them is what a held key does: the browser
  // reports it as a repeat. The repeat is sent only after the focus is back in the list, where it
  // would hit the next "Remove" button.
  await page.keyboard.down('Enter')
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.closest('.posting-times-list')))
    .toBeTruthy()
  await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  expect(await removes.count()).toBe(3)
  // Right after the last one, it would be the press of a hand that shakes.
  await page.keyboard.press('Shift')
  // This is a press of its own, because the key was let go before, so it has to count: 3 becomes
  // 2.
  await page.keyboard.press('Enter')
  await expect.poll(() => removes.count()).toBe(2)
  await removes.first().dblclick()
  await expect.poll(() => removes.count()).toBe(1)
  await page.keyboard.press('Escape')
  // The times were removed only in the dialog. Discarding leaves the four of them in the service.
  await button('Discard').click()
  await page.setViewportSize(small)
})

test('of a planned post that was sent to one channel, the history says that it has yet to go to the other', async () => {
  const title = 'What low tide leaves'
  const { draftId, post } = await makePost(service, title)
  await planPost(service, post)
  // Says for each channel how the sending ends. The post made with it names only TikTok in its
  // channels, so the entry for Instagram sends nothing to it there.
  const sent = { tiktok: 'published', instagram: 'published' } as const
  // Handing over the draftId makes a second post of the same slideshow. The first is still planned
  // for both channels, so the history has to put the two together: live on one, scheduled on the
  // other.
  await makePost(service, title, { draftId, channels: ['tiktok'], sent })

  const small = page.viewportSize()!
  await page.setViewportSize({ width: 1280, height: 800 })
  await page.goto(`${service.url}/#published-library`)
  const row = page.locator('.sent-row', { hasText: title }).first()
  await row.getByRole('listitem', { name: 'TikTok: Live' }).waitFor()
  await row.getByRole('listitem', { name: 'Instagram: Scheduled' }).waitFor()

  // Nor does it forget where an earlier one may stand.
  const unclear = await makePost(service, 'What high tide hides', {
    channels: ['instagram'],
    sent: { ...sent, instagram: 'unclear' },
  })
  // The spread carries over the draft of the unclear post, and the fields after it replace its
  // channels. Both posts then belong to one slideshow, and the newer one, which is live on TikTok,
  // mustn't hide what is still unclear on Instagram.
  await makePost(service, 'What high tide hides', { ...unclear, channels: ['tiktok'], sent })
  const other = page.locator('.sent-row', { hasText: 'What high tide hides' }).first()
  await other.getByRole('listitem', { name: 'TikTok: Live' }).waitFor()
  await other.getByRole('listitem', { name: 'Instagram: Check on Instagram' }).waitFor()
  await page.setViewportSize(small)
})

test('one press plans no stopped post whose slides have been corrected since', async () => {
  const title = 'What the cheese costs'
  const sent = { tiktok: 'published', instagram: 'refused' } as const
  const { draftId, post } = await makePost(service, title, { sent })
  const { post: other } = await makePost(service, 'What the milk costs')
  const job = await planPost(service, other, 7)
  const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
  // A stopped job is written by hand, with a real one as its pattern: the fields that don't matter
  // here come from the job of the other post, while the id, title, publication and state are its
  // own. Without an id of its own, it would take the place of the job that it was copied from.
  store.put('schedule-job', { ...job, id: 'sj-cheese', title, publicationId: post.id, state: 'failed' })
  store.close()
  // Collects the texts of all buttons in the row, in their order, and the title is one of them.
  // Comparing the whole list also notices a button that shouldn't be there, which waiting for a
  // single one couldn't.
  const buttons = () => page.locator('.plan-row', { hasText: title }).getByRole('button').allInnerTexts()
  await page.goto(`${service.url}/#plan`)
  await page.reload()
  await expect.poll(buttons).toEqual([title, 'Reschedule', 'View details'])
  const card = page.locator('.plan-card', { hasText: title })
  const movable = card.locator('.plan-carry')
  await button('Next week').click()
  await movable.waitFor()
  await rewrite(draftId, 'What the cheese costs now')
  await page.reload()
  await expect.poll(buttons).toEqual([title, 'View details'])
  await button('Next week').click()
  // The card has to be there before the part for moving it is counted. Zero on a page that is
  // still loading would prove nothing.
  await card.waitFor()
  expect(await movable.count()).toBe(0)
})

test('a post that is planned for one channel and unclear on another asks to look there, not for another time', async () => {
  const title = 'What the gull may have posted'
  const { post } = await makePost(service, title, { sent: { tiktok: 'refused', instagram: 'unclear' } })
  await planPost(service, post, 2)
  await page.goto(`${service.url}/#plan`)
  await page.reload()
  const row = page.locator('.plan-row', { hasText: title })
  await row.getByText('Instagram: Check the result on the platform').waitFor()
  // The text of the whole group of actions is compared, so a second button beside it, such as one
  // for another time, would fail the test.
  expect(await row.locator('.plan-row-actions').innerText()).toBe('Check on platform')
})

test('where a planned post goes is no choice for the next slideshow', async () => {
  const title = 'What the gulls leave'
  const { post } = await makePost(service, title, { channels: ['tiktok'] })
  await planPost(service, post, 2)
  const instagram = page.getByRole('switch', { name: 'Publish to Instagram' })
  await page.goto(`${service.url}/#library`)
  await page.reload()
  await button(title).click()
  await button('Publish…').click()
  // The new post begins with the channels of the planned one, which was for TikTok alone, and so
  // Instagram is off. Nothing was switched by hand up to here.
  await button('Prepare a new post with the current draft').click()
  await instagram.waitFor()
  expect(await instagram.isChecked()).toBe(false)
  // Nor is what is switched there.
  const tiktok = page.getByRole('switch', { name: 'Publish to TikTok' })
  await tiktok.setChecked(false)
  await page.keyboard.press('Escape')
  await page.goto(`${service.url}/#library`)
  // Another slideshow is opened to see whether anything stuck. Instagram was off because of the
  // planned post and TikTok because of the press; here both have to be on again.
  await button('5 quiet habits that fixed my mornings').click()
  await button('Publish…').click()
  await instagram.waitFor()
  expect(await instagram.isChecked()).toBe(true)
  expect(await tiktok.isChecked()).toBe(true)

  // The keyboard passes no part of the panel.
  await button('Connect').last().focus()
  // One press of Tab from the last "Connect" must land in the part about music and disclosure. If
  // the focus went past it, people who use the keyboard would never get to it.
  await page.keyboard.press('Tab')
  expect(await page.evaluate(() => document.activeElement?.textContent)).toContain('Music & disclosure')
  await page.keyboard.press('Escape')
})

test('a channel that was switched right away stays so when the list of earlier posts comes late', async () => {
  const title = 'What the dunes keep'
  const wantedAt = new Date(Date.now() + 4 * 86_400_000).toISOString()
  await makePost(service, title, { channels: ['instagram'], wantedAt })
  const list = Promise.withResolvers<void>()
  // Holds the requests of the page for the list of posts until the promise is resolved, so the
  // switch can be pressed while the page doesn't yet know of the post for Instagram.
  await page.route('**/api/publications', async (route) => {
    await list.promise
    await route.continue()
  })
  await page.goto(`${service.url}/#library`)
  await page.reload()
  await button(title).click()
  await button('Publish…').click()
  const instagram = page.getByRole('switch', { name: 'Publish to Instagram' })
  await instagram.press('Space')
  expect(await instagram.isChecked()).toBe(false)
  // Shows that the list is still missing at this moment. If it had come already, the press
  // wouldn't have been an early one.
  await page.getByText('Loading status…').waitFor()
  list.resolve()
  await page.getByText('Loading status…').waitFor({ state: 'detached' })
  // Something that must not happen can't be waited for, and a poll would be content with its first
  // look. So the page gets half a second in which the late list could turn the switch back on.
  await page.waitForTimeout(500)
  expect(await instagram.isChecked()).toBe(false)
  await page.unroute('**/api/publications')
  // Puts the switch back on, as it was when the panel opened, so that this choice isn't carried
  // on.
  await instagram.press('Space')
  await page.keyboard.press('Escape')
})

test('the new version of a planned post keeps its time, whatever is ticked first', async () => {
  const title = 'What high tide takes'
  // Another account has been connected in its place since.
  const accounts = {
    tiktok: { profileId: 'old-tiktok', expectedHandle: 'old.shop' },
    instagram: { profileId: 'own-instagram', expectedHandle: 'loma.mornings' },
  }
  // The old TikTok account isn't the one in use any more, whereas the one for Instagram is. The
  // new version has to keep the time of a post although one of its accounts has changed.
  const { draftId, post } = await makePost(service, title, { accounts })
  const { slotAt } = await planPost(service, post, 2)
  await rewrite(draftId, 'What spring tide takes')

  await page.goto(`${service.url}/#library`)
  await button(title).click()
  await button('Review new version').click()
  const texts = {
    Title: 'What spring tide takes',
    Description:
      'The sea takes back what it left here, and a little more of the beach each time it comes by.',
    Hashtags: '#tides #beach',
  }
  for (const [name, text] of Object.entries(texts)) {
    await page.getByRole('textbox', { name, exact: true }).fill(text)
  }
  const atItsTime = button(/^Schedule · /)
  // A caption that is written meanwhile takes the tick away, or is too short.
  const tick = async () => {
    // Each try repeats both steps, because a caption that arrives between two looks undoes the
    // tick. It reports success only when the button with the time is shown. Ticking a box that is
    // ticked already changes nothing, so repeating it is harmless.
    if (await button('Same as above').isVisible()) await button('Same as above').click()
    await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
    return atItsTime.isVisible()
  }
  await expect.poll(tick, { timeout: 30_000 }).toBe(true)
  await page.getByTestId('publish-plan-panel').waitFor({ state: 'hidden' })
  // A time that is refused leads to another one, not to sending.
  const full = { status: 400, json: { error: 'That day is full.' } }
  // Only one request is refused. The next press on the same button goes through to the real
  // service, so the test can go on from the refusal to the planned post.
  await page.route('**/api/schedule/jobs', (route) => route.fulfill(full), { times: 1 })
  await atItsTime.click()
  await page.getByText('That day is full.').first().waitFor({ timeout: 60_000 })
  expect(await button(/^Publish to .* now$/).count()).toBe(0)
  // Also for whoever leaves and comes back.
  await button('Close').click()
  await button('Discard').click()
  await button('Publish…').click()
  await page.getByRole('textbox', { name: 'Hashtags', exact: true }).fill('#tides')
  await expect.poll(tick, { timeout: 30_000 }).toBe(true)
  // The list that knows of this other post comes later than its owner's next press.
  const list = Promise.withResolvers<void>()
  // Requests pass freely until the new post has been sent to the service. From then on, reading
  // the list waits for the gate, so the page has to get along with a list that doesn't know the
  // new post.
  let isPrepared = false
  await page.route('**/api/publications', async (route) => {
    if (route.request().method() === 'POST') isPrepared = true
    else if (isPrepared) await list.promise
    await route.fallback()
  })
  await atItsTime.click()
  await page.getByText('Goes out automatically').waitFor({ timeout: 60_000 })
  // Counts what is planned for this slideshow now. Exactly one job may be left, with the time of
  // the old one and another publication: the new version has taken its place, and doesn't go out
  // beside it.
  const ownJobs = async () =>
    (await jobs()).filter((job) => job.draftId === draftId && job.state === 'scheduled')
  await expect.poll(async () => (await ownJobs()).length).toBe(1)
  const planned = await ownJobs()
  expect(planned).toMatchObject([{ slotAt }])
  expect(planned[0]?.publicationId).not.toBe(post.id)

  // Whoever leaves out a channel in a newer one hears that this one still goes there.
  const prepareNew = button('Prepare a new post with the current draft')
  const instagram = page.getByRole('switch', { name: 'Publish to Instagram' })
  await prepareNew.click()
  // The wait for the answer is set up before the gate opens, and awaited only afterwards. Set up
  // later, it could miss an answer that had already come.
  const listed = page.waitForResponse('**/api/publications')
  list.resolve()
  await listed
  await instagram.uncheck()
  await page.getByText('Stays scheduled:').waitFor()
  // The next one begins with the channels of the post that it replaces again.
  await page.keyboard.press('Escape')
  await button('Discard').click()
  await button('Publish…').click()
  await prepareNew.click()
  // Instagram was switched off a moment ago and is on again, so the choice went away with the
  // discarded panel, and the channels come from the planned post once more.
  await expect.poll(() => instagram.isChecked()).toBe(true)

  // Also for whoever edits it and publishes as usual, whatever else was prepared. They can still send it at once.
  await page.keyboard.press('Escape')
  // A further post of the same slideshow, ready but without a time. It is the newest, yet the
  // editor still has to offer the time of the planned one, which a page that looked only at the
  // latest post would lose.
  await makePost(service, title, { draftId })
  await page.reload()
  await page.goto(`${service.url}/#library`)
  await button(title).click()
  await (await chooseText(page, 'Heading')).fill('What a storm tide takes')
  await button('Publish…').click()
  await expect.poll(() => instagram.isChecked()).toBe(true)
  await expect.poll(tick, { timeout: 30_000 }).toBe(true)
  // By keyboard: it comes in where the mouse has just given the consent, and counts as pressed by mistake at first.
  await button('Send now instead').press('Enter')
  // Pressing "Send now instead" only brings up the button that sends. The test stops there and
  // closes the panel, so the post stays planned, and its job can be put into the past further
  // down.
  await button('Send now').waitFor()
  await page.keyboard.press('Escape')
  await button('Discard').click()
  // What they choose instead stays chosen when they come back.
  await button('Publish…').click()
  await instagram.uncheck()
  await page.keyboard.press('Escape')
  await button('Publish…').click()
  await page.getByRole('checkbox', { name: /^Content, rights/ }).waitFor()
  expect(await instagram.isChecked()).toBe(false)
  await page.keyboard.press('Escape')

  // Once its time has passed, whoever reviews it chooses another one, and is never a step from sending.
  sleepOver(planned[0]!)
  // The draft is read again, because the editor has changed it since. With the old state, basedOn
  // would name a version that is no longer current, and the heading that was typed in the editor
  // would be lost.
  const { body: present } = await service.request(`/api/drafts/${draftId}`)
  const edited = [{ ...present.slides[0], title: 'What neap tide leaves' }, present.slides[1]]
  await service.request('/api/drafts', { body: { ...present, slides: edited, basedOn: present.updatedAt } })
  await page.goto(`${service.url}/#plan`)
  await page.reload()
  await page
    .locator('.plan-row', { hasText: title })
    .getByRole('button', { name: 'Review new version' })
    .click()
  const choice = page.getByTestId('publish-plan-panel')
  // It can't be planned yet, and says why.
  await choice.getByText('Confirm the rights to the content').waitFor()
  await page.keyboard.press('Escape')
  await choice.waitFor({ state: 'hidden' })
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
  // The tick is set and the time has passed, so nothing stands in the way but the choice of a
  // time. At this very point, "Send now" mustn't be within reach; it appears only after "No set
  // time" has been chosen.
  expect(await button('Send now').count()).toBe(0)
  await button('Schedule').dblclick()
  await choice.getByRole('button', { name: 'No set time' }).press('Enter')
  await button('Send now').waitFor()
  // Pressed twice, slowly, the same key doesn't send.
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('Schedule')
  await page.keyboard.press('Escape')
  await button('Discard').click()
})

test('whoever chose a time that was refused finds it again, also after a reload, and never a button that sends', async () => {
  const title = 'What the ebb shows'
  // Only a draft is made here, not a post, so the first post of this slideshow is prepared by the
  // page itself when a time is chosen.
  const slides = [{ title }, { title: 'Shells' }]
  await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })
  await page.goto(`${service.url}/#library`)
  await page.reload()
  await button(title).click()
  await button('Publish…').click()
  const texts = {
    Title: title,
    Description: 'The sea draws back twice a day, and shows for an hour what it keeps to itself.',
    Hashtags: '#tides #beach',
  }
  for (const [name, text] of Object.entries(texts)) {
    await page.getByRole('textbox', { name, exact: true }).fill(text)
  }
  // The last choice may have left it out.
  const instagram = page.getByRole('switch', { name: 'Publish to Instagram' })
  await instagram.check()
  const plan = page.locator('.modal').getByRole('button', { name: /^Schedule/ })
  const tick = async () => {
    if (await button('Same as above').isVisible()) await button('Same as above').click()
    await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
    return plan.first().isEnabled()
  }
  await expect.poll(tick, { timeout: 30_000 }).toBe(true)
  await button('Schedule').click()
  const choice = page.getByTestId('publish-plan-panel')
  // Whoever picks a time and then sees a slip in the text finds it picked when they are back.
  const ownTime = choice.getByLabel('Date and time')
  await choice.getByText('Pick a time').click()
  // The field wants a date and a time without a zone. The first ten characters of inDays(2) give
  // the date, so on 4 March it becomes "2026-03-06T17:20". Two days ahead, the time can't have
  // passed in any zone.
  await ownTime.fill(`${inDays(2).slice(0, 10)}T17:20`)
  await page.getByRole('textbox', { name: 'Description', exact: true }).click()
  await choice.waitFor({ state: 'hidden' })
  await button('Schedule').click()
  expect(await ownTime.inputValue()).toMatch(/T17:20$/)
  const full = { status: 400, json: { error: 'That day is full.' } }
  await page.route('**/api/schedule/jobs', (route) => route.fulfill(full), { times: 1 })
  // What seems to take the time back would change nothing while it is on its way.
  let areLocked: boolean[] = []
  // The page waits for its answer as long as this handler runs, so the buttons are looked at
  // exactly while the post is on its way. The result is kept in areLocked and compared later,
  // because the refusal of the time comes only after this.
  await page.route('**/api/publications', async (route) => {
    if (route.request().method() === 'POST') {
      const locks = ['Cancel', 'No set time'].map((name) => choice.getByRole('button', { name }).isDisabled())
      areLocked = await Promise.all(locks)
    }
    await route.continue()
  })
  await choice.getByRole('button', { name: 'Schedule' }).click()
  await page.getByText('That day is full.').first().waitFor({ timeout: 60_000 })
  expect(areLocked).toEqual([true, true])
  await page.unroute('**/api/publications')
  await instagram.uncheck()
  await button('Close').click()
  await button('Discard').click()
  // Two ways of coming back: first with what the page still remembers, then after a reload, with
  // only what the service has stored. Instagram was switched off after the refusal, so it is off
  // in the first round and on in the second, where the post still names it. The second round
  // leaves the panel open for the steps below.
  for (const isReloaded of [false, true]) {
    if (isReloaded) await page.reload()
    await button('Publish…').click()
    // Texts that come later take back what was ticked for others.
    const description = page.getByRole('textbox', { name: 'Description', exact: true })
    await expect.poll(() => description.inputValue()).toBe(texts.Description)
    // What was switched after the refusal counts, until only the post tells where it was to go.
    await expect.poll(() => instagram.isChecked()).toBe(isReloaded)
    await expect.poll(tick, { timeout: 30_000 }).toBe(true)
    await button(/^Schedule · /).waitFor()
    expect(await button(/^(Publish to .*|Send) now$/).count()).toBe(0)
    if (isReloaded) break
    await page.keyboard.press('Escape')
    await button('Discard').click()
  }
  // Also where the very same post had a time already, and missed it.
  await page.route('**/api/publications', async (route) => {
    // The request is carried out once here, and the post that comes back is planned and put into
    // the past before the page hears anything. Then the page's own request goes on. So by the time
    // the page wants to plan this post, it already has a job that missed its time.
    if (route.request().method() === 'POST') {
      sleepOver(await planPost(service, await (await route.fetch()).json()))
      await jobs()
    }
    await route.continue()
  })
  await button(/^Schedule · /).click()
  await page.getByText('Goes out automatically').waitFor({ timeout: 60_000 })
  await page.unroute('**/api/publications')

  // It is taken back although the answer got lost.
  const loseAnswer = async (route: Route) => {
    // The service gets the request and acts on it, but the page sees a broken connection. This
    // differs from aborting at once, where nothing would have been taken back.
    await route.fetch()
    await route.abort()
  }
  await page.route('**/api/publications/*/cancel', loseAnswer, { times: 1 })
  await button('Unschedule').click()
  await button(/^Publish to .* now$/).waitFor()
  // An alert may stand in the dialog without a text, so the texts are joined and have to be empty,
  // instead of asking for no alert at all.
  expect((await page.getByRole('dialog').getByRole('alert').allInnerTexts()).join('')).toBe('')
})

test('whose chosen posting times are gone says so on every page, and leads to the automation', async () => {
  // The automation below picks 09:00 out of these times. Changing them afterwards to 18:00, 20:00
  // and 22:00 takes away the one that it uses, and that is the trouble the page has to tell of.
  await setTimes('youtube', ['09:00', '18:00'])
  const automation = {
    name: 'Late suppers',
    channels: ['youtube'],
    topics: { mode: 'list', list: ['Soup after ten'] },
    look: { templateIds: ['money-habits'] },
    schedule: { source: 'rhythm', times: ['09:00'], timezone: 'UTC' },
  }
  await service.request('/api/automations', { body: automation })
  // This goes straight to the service, not through the dialog, so no warning about the automation
  // has been shown before. The page has to find out by itself.
  await setTimes('youtube', ['18:00', '20:00', '22:00'])
  await page.goto(`${service.url}/#workspace`)
  await page.reload()
  await page.locator('.activity-trigger').first().click()
  const notice = page.locator('.activity-row', { hasText: 'Late suppers' })
  await notice.getByText('The chosen posting times no longer exist.').waitFor()
  await notice.getByRole('button', { name: /Late suppers/ }).click()
  const card = page.locator('.automation-card', { hasText: 'Late suppers' })
  const edit = card.getByRole('button', { name: 'Edit', exact: true })
  await edit.click()
  const evening = page.getByRole('checkbox', { name: '20:00' })
  await evening.check()
  // Whoever opens it again at once goes on from what they saved, however late the list comes.
  const list = Promise.withResolvers<void>()
  // Set up just before saving, so the fresh list of automations is late. The editor is opened
  // again meanwhile and must show 20:00 as chosen, though the list that the page has still knows
  // the old choice.
  await page.route('**/api/automations', async (route) => {
    await list.promise
    await route.fallback()
  })
  await button('Save').click()
  await edit.click()
  expect(await evening.isChecked()).toBe(true)
  list.resolve()

  // Nor does it fall silent at one of its times unsaid.
  await page.getByRole('checkbox', { name: '22:00' }).check()
  await button('Save').click()
  await card.getByText('At your posting times: 20:00, 22:00', { exact: true }).waitFor()
  await button(/^YouTube/).click()
  await button('Remove 20:00').click()
  await button('Save times').click()
  // The choice goes from 09:00 to 20:00, then to 20:00 and 22:00, and after 20:00 is removed for
  // the channel, 22:00 alone is left. Saving has to say so, because the automation makes fewer
  // posts than its owner had set.
  await page.getByRole('status').getByText('Saved. “Late suppers” now uses only 22:00').waitFor()
  await button('Close').last().click()
})

test('whoever changes the times of one channel hears when an automation for several makes its posts', async () => {
  await setTimes('tiktok', ['09:00'])
  await setTimes('youtube', ['09:00'])
  // The schedule follows the posting times without naming any of them. What the messages below say
  // must therefore come from the times of both channels: 09:00, which they share, and 21:00, which
  // TikTok alone gets.
  const automation = {
    name: 'Everywhere',
    channels: ['tiktok', 'youtube'],
    topics: { mode: 'list', list: ['Soup for two'] },
    look: { templateIds: ['money-habits'] },
    schedule: { source: 'rhythm', times: [], timezone: 'UTC' },
  }
  const { body } = await service.request('/api/automations', { body: automation })
  await page.goto(`${service.url}/#plan`)
  // The dialog of the times that were changed last may still be closing.
  await page.reload()
  await button(/^TikTok/).click()
  // "Add" isn't pressed here. Saving has to take in the time that still stands in the field, as
  // the 21:00 in the message shows.
  await page.getByLabel('Add time').fill('21:00')
  await button('Save times').click()
  const notice = page.getByRole('status').getByText('Saved. “Everywhere” makes posts for all its channels at')
  expect(await notice.innerText()).toContain('9:00, 21:00')
  await button('Close').last().click()

  // Nor does it leave out a channel on a day that the other one has.
  await button(/^TikTok/).click()
  // One of TikTok's four weekdays is switched off, while YouTube keeps all four. The automation
  // posts to both, so its days remain the four of YouTube, and the pattern below expects four
  // words. Three would mean that a day had been dropped because one channel lacks it.
  await page.getByRole('dialog').getByRole('checkbox', { checked: true }).first().click()
  // What is saved isn't asked about again, though the plan is read anew only later.
  const plan = Promise.withResolvers<void>()
  // Reading the plan again is held back, so the dialog has to know by itself that its times are
  // saved. If it waited for the new plan, closing it would ask whether to discard them.
  await page.route('**/api/schedule?*', async (route) => {
    await plan.promise
    await route.fallback()
  })
  await button('Save times').click()
  await page
    .getByRole('status')
    .getByText(/on these days: \w+, \w+, \w+, \w+\.$/)
    .waitFor()
  await button('Close').last().click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  plan.resolve()

  // Also of one that doesn't follow them, as after a word to the assistant.
  const schedule = { source: 'own', times: ['07:00'], weekdays: laterDays(), timezone: 'UTC' }
  // The new schedule comes after the spread and replaces the one that followed the posting times.
  // From here on, the automation has 07:00 as its own time, and removing 21:00 from TikTok doesn't
  // move it.
  await service.request(`/api/automations/${body.id}/update`, { body: { ...automation, schedule } })
  await button(/^TikTok/).click()
  await button('Remove 21:00').click()
  await button('Save times').click()
  await page.getByRole('status').getByText('Saved. “Everywhere” keeps its own times: 7:00.').waitFor()
  await button('Close').last().click()
})

test('an automation whose topics are used up promises no further draft', async () => {
  // A single topic is on the list, so one run uses it up. After that, the card can name no time
  // for a next draft, although the schedule itself goes on.
  const automation = {
    name: 'Only once',
    channels: ['tiktok'],
    topics: { mode: 'list', list: ['Why soup is better the day after'] },
    look: { templateIds: ['money-habits'] },
    schedule: { source: 'own', times: ['09:00'], timezone: 'UTC' },
  }
  const { body } = await service.request('/api/automations', { body: automation })
  await page.goto(`${service.url}/#plan`)
  const card = page.locator('.automation-card', { hasText: 'Only once' })
  await service.request(`/api/automations/${body.id}/run`, { body: {} })
  await card.getByText('All topics are used').waitFor()
  await card.getByText('Next draft: —').waitFor()

  // On a slow connection, the page asks again before it has an answer. The first one that knows of a change shows it.
  const answers: (() => void)[] = []
  // Each request of the page to this address waits for a release of its own, kept in the order of
  // asking. So the test can decide which answers come and which are still missing.
  await page.route('**/api/automations', async (route) => {
    await new Promise<void>((answer) => answers.push(answer))
    await route.fallback()
  })
  await card.getByRole('button', { name: 'More actions for Only once' }).click()
  await page.getByRole('menuitem', { name: 'Delete automation' }).click()
  await card.getByRole('button', { name: 'Delete', exact: true }).click()
  const other = { ...automation, name: 'From another device', paused: true }
  await service.request('/api/automations', { body: other })
  // Releases all waiting requests except the newest and then counts the cards. With three waiting,
  // two go and one stays; with one or none, nothing is released. As a poll calls it again and
  // again, requests that arrive later push earlier ones out, until an answer from after the
  // deletion has removed the card.
  const cardsAfterAllButNewest = () => {
    for (const answer of answers.splice(0, answers.length - 1)) answer()
    return card.count()
  }
  await expect.poll(cardsAfterAllButNewest).toBe(0)
  // The last one held is let go before the route is removed, so no request of the page is left
  // hanging for the next test.
  for (const answer of answers) answer()
  await page.unroute('**/api/automations')
})

test('an automation is built and tried; its draft is approved for a time, and it pauses', async () => {
  await page.goto(`${service.url}/#plan`)
  await page.reload()
  await button('Create automation').click()
  const topics = page.getByRole('textbox', { name: 'Your topics' })
  await topics.fill('Five bird calls\nA walk in the rain')
  // They are long work, and a window may be closed before it is done.
  await page.reload()
  // The editor is opened a second time after the reload, and must bring back both lines, though
  // the automation was never saved.
  await button('Create automation').click()
  expect(await topics.inputValue()).toBe('Five bird calls\nA walk in the rain')
  // A double click takes one step alone, and starts nothing: here the next step has its button in the same place.
  const small = page.viewportSize()!
  await page.setViewportSize({ width: 1440, height: 900 })
  await button('Continue').dblclick()
  // Each slide is drawn and checked later on.
  for (let slides = 6; slides > 3; slides--) await button('Fewer slides').click()
  // The loop before this presses "Fewer slides" at 6, 5 and 4, three times in all. The double
  // click must move on by one step and not start the test run, whose button comes up where
  // "Continue" was.
  await button('Continue').dblclick()
  await page.setViewportSize(small)
  // What is missing is a press away, also on the step that shows.
  const dialog = page.getByRole('dialog')
  const toTikTok = dialog.getByRole('checkbox', { name: 'TikTok' })
  await toTikTok.uncheck()
  // The button names what is missing and leads to it. Space is then sent to whatever has the
  // focus, so the box gets ticked only if the press has really put the focus on it.
  await dialog.getByRole('button', { name: 'Choose at least one channel' }).click()
  await page.keyboard.press('Space')
  expect(await toTikTok.isChecked()).toBe(true)
  let isLost = false
  // The first request reaches the service, but its answer is thrown away; later ones pass. The
  // page has to find the running test by itself or ask again, and a single run in the list shows
  // that no second draft was made.
  await page.route('**/api/automations/*/run', async (route) => {
    if (isLost) return route.continue()
    isLost = true
    await route.fetch()
    await route.abort()
  })
  await button('Start test run').click()
  await page.getByText('Done. This is your draft.').waitFor()
  // Whoever only tries it has started nothing, and one draft is made, though the answer got lost.
  expect((await service.request('/api/automations')).body.automations).toMatchObject([
    { status: 'paused', runs: [{ state: 'ready' }] },
  ])
  // What is changed since isn't saved yet, so whoever goes to look at the draft is asked first.
  const name = dialog.getByRole('textbox', { name: 'Name', exact: true })
  await name.fill('Birds of the week')
  await dialog.getByRole('button', { name: 'Open in editor' }).last().click()
  await button('Keep editing').click()
  // The new name must still be there after "Keep editing". It isn't saved yet, so it would be lost
  // if the question had closed the editor.
  expect(await name.inputValue()).toBe('Birds of the week')
  await button('Start automation').click()
  await page.getByRole('switch', { name: 'Active' }).click()
  await page.getByRole('switch', { name: 'Paused' }).waitFor()
  // What is only tried is saved with its test run, also when that can't begin, and the editor then closes unasked.
  await page.route('**/api/automations/*/run', (route) => route.fulfill({ status: 409, json: {} }))
  // The route just set answers each run that the page asks for with 409, and it comes before the
  // earlier one, as routes added last are asked first. It stays on the shared page, so a later
  // test starts its run through the service, which routes of the page don't touch.
  await page.getByRole('listitem').getByRole('button', { name: 'Edit', exact: true }).click()
  await name.fill('Birds')
  await button('Start test run').click()
  await page.getByRole('status').getByText('Saved.', { exact: true }).waitFor()
  await button('Try again').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('heading', { name: 'Birds', exact: true }).waitFor()

  // Its draft goes where the automation posts, from whichever page it is opened.
  await openDraft(page, /Five bird calls/)
  // Until its owner chooses, a post goes everywhere.
  await page.evaluate(() => localStorage.removeItem('dividaro:publish-channels'))
  const { promise: isAnswered, resolve: answer } = Promise.withResolvers<void>()
  // The answer about the channels is held until after the tick. Instagram is still on when consent
  // is given, and goes off once the answer is there; consent for two channels isn't consent for
  // one, so the tick has to go as well.
  await page.route('**/api/automations/channels*', (route) => isAnswered.then(() => route.continue()))
  await button(/^Publish…/).click()
  await page.getByText('Written automatically').waitFor()
  const consent = page.getByRole('checkbox', { name: /^Content, rights/ })
  await consent.check()
  answer()
  const goesTo = (channel: string) => page.getByRole('switch', { name: `Publish to ${channel}` }).isChecked()
  await expect.poll(() => goesTo('Instagram')).toBe(false)
  // Nobody has confirmed this.
  await expect.poll(() => consent.isChecked()).toBe(false)
  expect(await goesTo('TikTok')).toBe(true)
  await page.keyboard.press('Escape')
  await button('Discard').click()
  await page.goto(`${service.url}/#plan`)

  await button('Review & schedule').first().click()
  // Texts that arrive after the tick would take it away.
  await page.getByText('Written automatically').waitFor()
  const choice = page.getByTestId('publish-plan-panel')
  // The tick is still missing, so the time can't be confirmed yet.
  await choice.getByText('Pick a time').click()
  // Writes the date of two days ahead with 15:30. The time is looked for again on the button
  // outside the panel, which shows that closing the panel by clicking elsewhere keeps it. The
  // second round does the same with 16:45.
  await choice.getByLabel('Date and time').fill(`${inDays(2).slice(0, 10)}T15:30`)
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
  // A click beside it closes it.
  await choice.waitFor({ state: 'hidden' })
  await button(/^Schedule · .*15:30$/).waitFor()
  // Also once all is ready, as for whoever sees a slip in the text below.
  await button('Other time').click()
  await choice.getByLabel('Date and time').fill(`${inDays(2).slice(0, 10)}T16:45`)
  await page.getByRole('textbox', { name: 'Description', exact: true }).click()
  await button(/^Schedule · .*16:45$/).waitFor()
  await button('Other time').click()
  // Another window plans the very same post first, for a time far ahead.
  let isFirst = true
  // The first request to make the post is carried out here, and the post gets a time 25 days
  // ahead, as from another window, before the page goes on. The page then finds a job it didn't
  // make, and has to move it to the chosen time, not add one. Later requests pass untouched.
  await page.route('**/api/publications', async (route) => {
    if (isFirst && route.request().method() === 'POST') {
      isFirst = false
      const { id: publicationId, reviewToken } = await (await route.fetch()).json()
      const wish = { publicationId, reviewToken, slotAt: inDays(25), idempotencyKey: 'other-window' }
      expect((await service.request('/api/schedule/jobs', { body: wish })).status).toBe(201)
    }
    await route.continue()
  })
  await choice.getByRole('button', { name: 'Schedule' }).click()
  // Every slide is drawn first.
  await page.getByText('Goes out automatically').waitFor({ timeout: 60_000 })
  // Leaves out the job that stands 25 days ahead and keeps one within 20 days. These times are
  // written alike in UTC, so comparing them as text gives their order in time. The result is empty
  // until the post has been moved to the chosen time.
  const soon = async () =>
    (await jobs()).filter(
      ({ title, state, slotAt }) =>
        title === 'Five bird calls' && state === 'scheduled' && slotAt < inDays(20),
    )
  // The automation is for TikTok alone.
  await expect.poll(soon).toMatchObject([{ channels: ['tiktok'] }])
  const [planned] = await soon()
  // Nobody is asked again before it goes out.
  await page.getByText(/^History · /).click()
  await page.getByRole('button', { name: 'Five bird calls · Scheduled', exact: true }).first().waitFor()
  await page.goto(`${service.url}/#plan`)
  // Late on a Sunday, this week has no free time left.
  if (mondayOf(planned!.slotAt) > mondayOf(Date.now())) await button('Next week').click()
  await page.locator('.plan-card', { hasText: 'Five bird calls' }).getByText('Scheduled').waitFor()
})

test('an automation’s draft is not offered the time that another post has got since', async () => {
  const { post } = await makePost(service, newTitle(), { channels: ['tiktok'] })
  // Three hours ahead, cut to the whole minute: 12:34:56 becomes 12:34:00. The automation below
  // gets "12:34" from the same text, so both want the very same minute, and the post that is
  // planned first has it.
  const slotAt = `${inDays(0.125).slice(0, 16)}:00.000Z`
  const wish = { publicationId: post.id, reviewToken: post.reviewToken, slotAt, idempotencyKey: 'own-post' }
  expect((await service.request('/api/schedule/jobs', { body: wish })).status).toBe(201)
  const title = 'Bread on the second day'
  const automation = {
    name: 'Slow noons',
    channels: ['tiktok'],
    topics: { mode: 'list', list: [title] },
    look: { templateIds: ['money-habits'] },
    slideCount: 3,
    language: 'en',
    schedule: { source: 'own', times: [slotAt.slice(11, 16)], timezone: 'UTC' },
  }
  await service.request('/api/automations', { body: automation })
  await page.goto(`${service.url}/#plan`)
  await page.reload()
  await page
    .locator('.plan-row', { hasText: title })
    .getByRole('button', { name: 'Review & schedule' })
    .click()
  await page.getByText('Written automatically').waitFor()
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
  // The button says just "Schedule", without a time. If the page still offered the time of the
  // automation, the name would go on with it, and the exact match wouldn't find it.
  await page.getByRole('contentinfo').getByRole('button', { name: 'Schedule', exact: true }).waitFor()
  await page.keyboard.press('Escape')
  await button('Discard').click()
})

test('a channel that is taken from an automation while it prepares a post gets none', async () => {
  // Gives the hour and minute in UTC, such as "14:05" at 11:05. There is no date in it, so past
  // midnight it means the next day.
  const inHours = (hours: number) => new Date(Date.now() + hours * 3_600_000).toISOString().slice(11, 16)
  const automation = {
    name: 'Slow mornings',
    channels: ['tiktok', 'instagram'],
    topics: { mode: 'list', list: ['Grind your own beans'] },
    look: { templateIds: ['money-habits'] },
    slideCount: 3,
    language: 'en',
    schedule: { source: 'own', times: [inHours(3)], timezone: 'UTC' },
    delivery: 'autopilot',
  }
  // Consent is given only here and isn't part of the automation above, because the same object is
  // used again for the update and to find the card.
  const { body } = await service.request('/api/automations', {
    body: { ...automation, autopilotConsent: true },
  })
  // Looks up this automation among all and takes the draft of its first run. It is undefined as
  // long as there is no run or no draft yet, so the poll can wait for it.
  const made = async () => {
    const { automations } = (await service.request('/api/automations')).body
    return automations.find(({ id }: { id: string }) => id === body.id).runs[0]?.draftId
  }
  await expect.poll(made, { timeout: 60_000, interval: 100 }).toBeTruthy()
  // Somebody opens its publishing panel before the texts are there, and leaves it open.
  await service.request(`/api/drafts/${await made()}/publish-copy?panel=1`)
  let changes = 0
  // The channel is taken away in the narrowest gap: the page has decided to plan for both
  // channels, and its request hasn't arrived yet. The count makes this happen once, and the
  // request with the old channels then goes on. Two requests in all are expected: that one, and
  // one more for TikTok alone.
  await page.route('**/api/schedule/jobs', async (route) => {
    if (changes++ === 0) {
      const fewer = { ...automation, channels: ['tiktok'] }
      await service.request(`/api/automations/${body.id}/update`, { body: fewer })
    }
    await route.continue()
  })
  // Each look first sends the event that makes the page check for work of the autopilot, so the
  // test doesn't depend on when the page would do so by itself. What comes back is one list of
  // channels for each job with this title.
  const planned = async () => {
    await page.evaluate(() => window.dispatchEvent(new CustomEvent('radarez:autopilot-check')))
    return (await jobs())
      .filter(({ title }) => title === 'Grind your own beans')
      .map(({ channels }) => channels)
  }
  // The outer list must have one entry: a single job, for TikTok. A second job, or Instagram in
  // the first, fails it.
  await expect.poll(planned, { timeout: 100_000, interval: 2000 }).toEqual([['tiktok']])
  expect(changes).toBe(2)

  // From now on it waits for its owner.
  await rewrite((await made())!, 'Grind them right before')
  await page.goto(`${service.url}/#plan`)
  const card = page.locator('.automation-card', { hasText: automation.name })
  await card.getByText('Needs you').waitFor()
})

test('a post that an automation could not plan is named on every page, and leads to what helps', async () => {
  const title = 'Tea before the news'
  await page.goto(`${service.url}/#workspace`)
  await page.reload()
  // Somebody has signed out on the platform.
  await page.evaluate(() => {
    const desktop = (window as unknown as { vazuvedDesktop: Record<string, unknown> }).vazuvedDesktop
    // Replaces the check of accounts in the page as it is now, and a reload would bring back the
    // old one. That is why this comes after the reload, and why nothing below loads the page
    // again.
    desktop.inspectAccountProfile = async () => ({ status: 'login-required', handle: null })
  })
  const automation = {
    name: 'Slow evenings',
    channels: ['tiktok'],
    topics: { mode: 'list', list: [title] },
    look: { templateIds: ['money-habits'] },
    slideCount: 3,
    language: 'en',
    schedule: {
      source: 'own',
      times: [new Date(Date.now() + 10_800_000).toISOString().slice(11, 16)],
      timezone: 'UTC',
    },
    delivery: 'autopilot',
    autopilotConsent: true,
  }
  await service.request('/api/automations', { body: automation })
  const card = page.locator('.draft-grid > li', { hasText: title })
  // Asks the page to check for work of the autopilot, then looks for the mark on the card. The
  // draft has to be made before it can fail for want of a sign-in, so this is repeated every two
  // seconds for up to 100 seconds.
  const needsOwner = async () => {
    await page.evaluate(() => window.dispatchEvent(new CustomEvent('radarez:autopilot-check')))
    return card.getByText('Needs you').isVisible()
  }
  await expect.poll(needsOwner, { timeout: 100_000, interval: 2000 }).toBe(true)
  await page.locator('.activity-trigger').first().click()
  const notice = page.locator('.activity-row', { hasText: title })
  await notice.getByText('Autopilot paused: TikTok – please sign in again').waitFor()
  await page.keyboard.press('Escape')
  await card.getByRole('button', { name: 'View details' }).click()
  await page.locator('.plan-row', { hasText: title }).getByRole('button', { name: 'Reconnect' }).waitFor()
})

test('of a slideshow that each channel gets at a time of its own, each new version is for one channel', async () => {
  const title = 'What the herons know'
  const { draftId, post } = await makePost(service, title, { channels: ['tiktok'] })
  await planPost(service, post, 2)
  const { post: later } = await makePost(service, title, { draftId, channels: ['instagram'] })
  await planPost(service, later, 3)
  await rewrite(draftId, 'What the herons hide')
  // Waits for the box of the consent first, so that the panel is there before its switches are
  // read. It returns the names that are on, in a fixed order, so the result can be compared with a
  // plain list.
  const shownChannels = async () => {
    await page.getByRole('checkbox', { name: /^Content, rights/ }).waitFor()
    const names = ['TikTok', 'Instagram']
    const isOn = await Promise.all(
      names.map((name) => page.getByRole('switch', { name: `Publish to ${name}` }).isChecked()),
    )
    return names.filter((_name, index) => isOn[index])
  }
  // The rows stand in the order of their times, TikTok before Instagram, so the index of the
  // channel is also that of its row. The second round leaves the panel for Instagram open, and the
  // part below goes on with it.
  for (const [index, channel] of ['TikTok', 'Instagram'].entries()) {
    await page.goto(`${service.url}/#plan`)
    await page.reload()
    const row = page.locator('.plan-row', { hasText: title }).nth(index)
    await row.getByRole('button', { name: 'Review new version' }).click()
    expect(await shownChannels()).toEqual([channel])
  }

  // Also for whoever closes the window too early, and tries again.
  const asked = Promise.withResolvers<void>()
  // A request to make a post is noted and never answered, as if the service were still at work.
  // The reload cuts it off. Other requests go on as usual, since the page needs the list of posts.
  await page.route('**/api/publications', (route) =>
    route.request().method() === 'POST' ? asked.resolve() : route.fallback(),
  )
  const atItsTime = button(/^Schedule · /)
  const tick = async () => {
    await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
    return atItsTime.isVisible()
  }
  await expect.poll(tick, { timeout: 30_000 }).toBe(true)
  await atItsTime.click()
  // Reloading before the request has left would test something else: nothing would have been begun
  // that could be tried again.
  await asked.promise
  await page.reload()
  await button('Try again').click()
  expect(await shownChannels()).toEqual(['Instagram'])
})

// Runs twice, once for each order in which the two new versions can be made. The post for TikTok
// is the earlier one in both runs, so the editor offers it first, whichever channel is to be done
// first.
test.each([
  { done: 'TikTok', left: 'Instagram' },
  // Its owner began with the later one.
  { done: 'Instagram', left: 'TikTok' },
])('once $done has its new version, the editor’s button means the one for $left', async ({ done, left }) => {
  // The name of the channel is part of the title, so that the second run doesn't find the
  // slideshow of the first.
  const title = `What the herons share on ${left}`
  const { draftId, post } = await makePost(service, title, { channels: ['tiktok'] })
  await planPost(service, post, 2)
  const { post: later } = await makePost(service, title, { draftId, channels: ['instagram'] })
  await planPost(service, later, 3)
  await rewrite(draftId, `What the herons spare ${left}`)
  await page.goto(`${service.url}/#library`)
  await page.reload()
  await button(title).click()
  let isDone = false
  for (const channel of ['TikTok', left]) {
    // Matches "Publish" and what may follow it, but not "Published", which would be another
    // button. More than one may match, so the last is taken.
    await button(/^Publish(?!ed)/)
      .last()
      .click()
    const confirmed = page.getByRole('checkbox', { name: /^Content, rights/ })
    await confirmed.waitFor()
    for (const name of ['TikTok', 'Instagram']) {
      const isOn = () => page.getByRole('switch', { name: `Publish to ${name}` }).isChecked()
      await expect.poll(isOn).toBe(name === channel)
    }
    // The second round only checks that the editor now means the channel that is left, and goes no
    // further. The first round always begins with TikTok, and does the whole work of making one
    // new version.
    if (isDone) break
    isDone = true
    // In the second run, the owner wants to begin with the later post, so both switches are turned
    // over: TikTok off and Instagram on.
    if (done === 'Instagram') {
      for (const name of [done, left]) await page.getByRole('switch', { name: `Publish to ${name}` }).click()
    }
    const texts = {
      Title: 'What the herons spare',
      Description: 'Herons leave the smallest fish, and come back to the same pond for years.',
      Hashtags: '#herons #pond',
    }
    for (const [name, text] of Object.entries(texts)) {
      const field = page.getByRole('textbox', { name, exact: true })
      // Instagram has no title.
      if (name !== 'Title' || done === 'TikTok') await field.fill(text)
    }
    // The tick is set again in each try, as texts that are still arriving may take it back. The
    // result is whether the button with the time can be pressed.
    const tick = async () => {
      await confirmed.check()
      return button(/^Schedule · /).isEnabled()
    }
    await expect.poll(tick, { timeout: 30_000 }).toBe(true)
    await button(/^Schedule · /).click()
    await page.getByText('Goes out automatically').waitFor({ timeout: 60_000 })
    // Its person reads that, and the list of posts arrives.
    await page.waitForTimeout(2000)
    await page.keyboard.press('Escape')
  }
  await page.keyboard.press('Escape')
})

test('what is live or planned on one channel doesn’t stand before the new version for the other', async () => {
  const title = 'What the otters share'
  const { draftId, post } = await makePost(service, title, { channels: ['tiktok'] })
  await planPost(service, post, 2)
  const sent = { tiktok: 'published', instagram: 'published' } as const
  await makePost(service, title, { draftId, channels: ['instagram'], sent })
  // The consent box stands for a panel that has loaded. TikTok is the channel whose planned post
  // is out of date, so its switch tells whether the page has picked the right one of several
  // posts.
  const isForTiktok = async () => {
    await page.getByRole('checkbox', { name: /^Content, rights/ }).waitFor()
    return page.getByRole('switch', { name: 'Publish to TikTok' }).isChecked()
  }
  // Whoever has looked at what is live, and edits the slideshow after that, is led on.
  await page.goto(`${service.url}/#library`)
  await page.reload()
  await button(title).click()
  await button('Publish…').click()
  // This button shows that the panel has opened on the post that is live on Instagram. From there,
  // the page has to go over to the planned one once the slides have changed.
  await button('Deleted there').waitFor()
  await page.keyboard.press('Escape')
  await rewrite(draftId, 'What the otters keep')
  await button('Publish…').click()
  expect(await isForTiktok()).toBe(true)

  // One that was refused since needs its owner, too, but nobody asked for it.
  const refused = { tiktok: 'refused', instagram: 'refused' } as const
  const { post: failed } = await makePost(service, title, { draftId, channels: ['instagram'], sent: refused })
  await page.goto(`${service.url}/#plan`)
  await page.reload()
  const row = page.locator('.plan-row', { hasText: title })
  await row.getByRole('button', { name: 'Review new version' }).click()
  expect(await isForTiktok()).toBe(true)
  // The refused post is thrown away again, so that it has no part in the checks below, which are
  // about the editor's own button.
  await service.request('/api/publications/trash', { body: { ids: [failed.id], trashed: true } })
  // The editor's own button means the same, also once the other one has its new version.
  for (const isPlanned of [false, true]) {
    // The second round adds a current version for Instagram. It is newer and planned, and still
    // mustn't be taken for the one that waits, which is the post for TikTok.
    if (isPlanned) {
      const { post: other } = await makePost(service, title, { draftId, channels: ['instagram'] })
      await planPost(service, other, 3)
    }
    await page.reload()
    await button(/^Publish(?!ed)/)
      .last()
      .click()
    expect(await isForTiktok()).toBe(true)
  }
})

// The accounts of this one stay on the page.
test('whatever takes the place of a post for the second account goes there, too', async () => {
  const title = 'What the second tide brings'
  // Gives the page two TikTok accounts, "first-tiktok" with the handle first.shop and
  // "second-tiktok" with second.shop. An init script can't be taken off this page again, and the
  // next test makes use of that.
  await page.addInitScript(() => {
    const { vazuvedDesktop } = window as unknown as { vazuvedDesktop: Record<string, unknown> }
    const profiles = ['first', 'second'].map((name) => ({
      id: `${name}-tiktok`,
      platform: 'tiktok',
      workspaceId: 'main',
      expectedHandle: `${name}.shop`,
    }))
    vazuvedDesktop.listAccountProfiles = async () => ({ profiles })
  })
  await service.request('/api/workspaces', { body: { id: 'main', channels: { tiktok: 'first-tiktok' } } })
  // It was removed and connected again since.
  const tiktok = { profileId: 'earlier-tiktok', expectedHandle: 'second.shop' }
  // The profile of this post isn't in the list of accounts, but its handle is that of the second
  // one. So the second has to be found by its handle, even though the brand has chosen the first.
  const { draftId, post } = await makePost(service, title, { channels: ['tiktok'], accounts: { tiktok } })
  const account = page.getByRole('combobox', { name: 'TikTok account' })
  await page.goto(`${service.url}/#library`)
  await page.reload()
  await button(title).click()
  await button('Publish…').click()
  await button('Back to editing').click()
  await expect.poll(() => account.inputValue()).toBe('second-tiktok')

  await planPost(service, post, 3)
  await page.goto(`${service.url}/#library`)
  await page.reload()
  await button(title).click()
  await button('Publish…').click()
  // The first account may get the same slides at another time.
  await button('Prepare a new post with the current draft').click()
  // Going over to the first account leaves the planned post alone, since that one belongs to the
  // second. The page has to say so by naming the handle, as the channel alone wouldn't tell the
  // two apart.
  await account.selectOption('first-tiktok')
  await page.getByText('Stays scheduled: @second.shop').waitFor()

  await rewrite(draftId, 'What it takes')
  // What is planned for the first already doesn't stand in the way.
  const first = { tiktok: { profileId: 'first-tiktok', expectedHandle: 'first.shop' } }
  // The first account gets a version with the changed slides, planned for an earlier day than the
  // outdated one. Both are for TikTok, so only the account shows that the outdated post is still
  // waiting for its new version.
  const other = await makePost(service, title, { draftId, channels: ['tiktok'], accounts: first })
  await planPost(service, other.post, 2)
  await page.goto(`${service.url}/#plan`)
  await page.reload()
  await page
    .locator('.plan-row', { hasText: title })
    .getByRole('button', { name: 'Review new version' })
    .click()
  // The account has to come from the post under review. The choice of the brand and the post that
  // was planned last both say "first-tiktok".
  await expect.poll(() => account.inputValue()).toBe('second-tiktok')

  // The editor's own button means the next one, whatever was planned last.
  const next = await makePost(service, 'What it brings back', { channels: ['tiktok'], accounts: { tiktok } })
  await planPost(service, next.post, 2)
  // The spread hands over the draft, so this is a second post of the same slideshow, for
  // Instagram. It is made later and goes out later than the one for TikTok, so the newest and the
  // next to go are different posts here.
  const last = await makePost(service, 'What it brings back', { ...next, channels: ['instagram'] })
  await planPost(service, last.post, 4)
  await rewrite(next.draftId, 'What it keeps')
  await page.goto(`${service.url}/#library`)
  await page.reload()
  await button('What it brings back').click()
  await button('Publish…').click()
  await expect.poll(() => account.inputValue()).toBe('second-tiktok')

  // Of a post of another slideshow, among the earlier ones, the new version is made there.
  const calm = await makePost(service, 'What stays calm', { channels: ['tiktok'], accounts: first })
  // Another slideshow is open when the history is used. The review that starts from there has to
  // load the slides of the older post, and the heading "What it keeps" proves it, since that is
  // its changed first slide.
  await planPost(service, calm.post, 5)
  await page.goto(`${service.url}/#library`)
  await page.reload()
  await button('What stays calm').click()
  await button('Publish…').click()
  const dialog = page.getByRole('dialog')
  await dialog.getByText(/^History/).click()
  await button(/^What it brings back · Draft changed/)
    .first()
    .click()
  await dialog.getByRole('button', { name: 'Review new version' }).click()
  await dialog
    .getByText(/^What it keeps/)
    .first()
    .waitFor()
})

test('a slideshow goes to the account that its brand has chosen since it was opened, but to no other one than stands there', async () => {
  // Changes the account of the brand from outside and returns when the page has asked for the
  // brands again. The wait is set up before the change, as the answer could come before the next
  // line. Without it, a check right after could still see the old choice.
  const choose = async (tiktok: string) => {
    const heard = page.waitForResponse((answer) => answer.url().endsWith('/api/workspaces'))
    await service.request('/api/workspaces', { body: { id: 'main', channels: { tiktok } } })
    await heard
  }
  await choose('first-tiktok')
  const title = 'What the new account shows'
  const slides = [{ title }, { title: 'Try it tomorrow' }]
  await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })
  await page.reload()
  await openDraft(page, title)
  const account = page.getByRole('combobox', { name: 'TikTok account' })
  const consent = page.getByRole('checkbox', { name: /^Content, rights/ })
  // The choice changes three times, with different effects: made before the panel is opened, it
  // counts; made while the panel is open, it doesn't move the account that stands there; after
  // closing and opening again, it counts once more.
  await choose('second-tiktok')
  await button('Publish…').click()
  await expect.poll(() => account.inputValue()).toBe('second-tiktok')
  await choose('first-tiktok')
  await consent.check()
  // Ticked consent was given for the account that was shown. If the panel had followed the brand,
  // the same consent would now cover an account that nobody had looked at.
  expect(await account.inputValue()).toBe('second-tiktok')
  await consent.uncheck()
  await page.keyboard.press('Escape')
  await button('Publish…').click()
  await expect.poll(() => account.inputValue()).toBe('first-tiktok')
  await page.keyboard.press('Escape')
})

// Both brands have something that waits: a missed post in the first, a blocked slideshow in the
// second. The button for the brands names only the one that isn't open, so its description changes
// from one to the other with each switch.
test('a missed post and a slideshow that stopped are told of while another brand is open, and found from there', async () => {
  const { post } = await makePost(service, 'What the tide forgot', { channels: ['tiktok'] })
  sleepOver(await planPost(service, post))
  const { body: kiln } = await service.request('/api/workspaces', { body: { name: 'Kiln' } })
  const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
  const now = new Date().toISOString()
  const stopped = { creationKind: 'idea', idea: 'Cups without handles', status: 'blocked' }
  // The blocked job is written straight into the library, for no step in this test would make a
  // slideshow stop. Its brand is the one just created, whose id comes from the answer of the
  // service.
  store.put('adaptation-job', {
    ...{ id: 'without-credit', workspaceId: kiln.workspace.id, ...stopped },
    ...{ createdAt: now, updatedAt: now },
  })
  store.close()
  const { page: window } = await openPage(service.url, { desktop: true })
  const brands = window.getByRole('navigation', { name: 'Brands' }).getByRole('button')
  await expect.poll(() => brands.getAttribute('aria-description')).toBe('Needs you: Kiln')
  await brands.click()
  await window.getByRole('menuitemradio', { name: 'Kiln Needs you' }).click()
  await expect.poll(() => brands.getAttribute('aria-description')).toBe('Needs you: My brand')
  await brands.click()
  await window.getByRole('menuitemradio', { name: 'My brand Needs you' }).click()
  await window.getByRole('button', { name: /^Activity · needs you/i }).click()
  await window.getByRole('dialog', { name: 'Activity' }).getByText('What the tide forgot').waitFor()
  // Opening the list of activity in one brand doesn't settle what waits in the other, so its
  // description has to be the same as before.
  expect(await brands.getAttribute('aria-description')).toBe('Needs you: Kiln')
  await window.close()
})

test('what is planned goes out though nobody has seen the window since it opened, or the service was away just then', async () => {
  // All this is set up in "prepare", so that the page counts as unseen and can't get its state
  // from the very first load. On a page that was already open, it would come too late.
  const { page: window } = await openPage(service.url, {
    async prepare(unseen) {
      await addDesktop(unseen, service, { tiktok: 'published', instagram: 'published' })
      await unseen.addInitScript(presenceScript({ visible: false, focused: false }))
      await unseen.route('**/api/state?*', (route) => route.abort())
    },
  })
  await window.getByText('Can’t reach Radarez').first().waitFor()
  // The page has said that it can't reach the service, and only now is it let through. Nobody
  // reloads or touches it, so it has to recover by itself.
  await window.unroute('**/api/state?*')
  // Listening begins before the post is made, so that a quick request isn't missed. The request to
  // claim what is due is proof enough that the page is at work again; nothing is sent in this
  // test.
  const looks = window.waitForRequest('**/api/schedule/claim')
  // The service tells of it.
  await makePost(service, newTitle())
  await looks
  await window.close()
})
