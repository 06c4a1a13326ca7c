/*
 * Drives the app through a browser page and checks what its person sees, from a typed niche or
 * link to saved posts, searches and a draft. The tests mostly share one service that holds 60
 * stored posts, so its searches outlast the test that began them and the order of tests matters.
 * Where a search needs an outcome, a test plays the research worker: it claims the waiting job,
 * hands in posts and reports a status, and the page is then watched for the result. Other tests
 * write to the service's database or the page's localStorage before a load. Those that need other
 * contents or an untouched list of searches start a service of their own.
 */
import { join } from 'node:path'
import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openDocumentStore } from '../../server/core/document-store.ts'
import { saveCapturedPosts } from '../support/captured-posts.ts'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { connectWorker, readPost } from '../support/research-worker.ts'
import { type RunningService, startService } from '../support/start-service.ts'

/**
 * Set once before the first test and shared by those that don't start their own. Searches left
 * here stay visible to later tests, so a test that leaves one running can make the next link be
 * refused with “A search is already running.”
 */
let service: RunningService

// The 60 is tied to the first test, which waits for “60 slideshows for “morning routine”” and then
// for 6 once one filter is on. Another number of stored posts breaks those texts.
beforeAll(async () => {
  service = await startService()
  const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
  await saveCapturedPosts({ store, data: service.data }, 60)
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})

/**
 * A locator is looked up anew at each use, so polling its count follows the page as cards come and
 * go.
 */
const cards = (page: Page) => page.getByRole('article')

test('from a niche on the start page to a version of one’s own', async () => {
  const { page, complaints } = await openPage(service.url)
  const start = page.getByRole('textbox', { name: 'TikTok link, niche or idea' })
  // Declared up here because it is used twice: it shows that the first idea has reached the plan
  // step, and after the reload further down it is what gets clicked.
  const plan = page.getByRole('button', { name: 'Plan the storyboard' })
  // An idea that waits is in nobody's way.
  await start.fill('Three mistakes I made when I brewed my own coffee')
  await page.keyboard.press('Enter')
  await plan.waitFor()
  await page.goBack()
  await start.fill('morning routine')
  await page.keyboard.press('Enter')

  // The text proves that the second entry was taken as a niche, although an idea was left half
  // planned one step back in the history.
  await page.getByText('60 slideshows for “morning routine”').waitFor()
  await page.getByRole('checkbox', { name: /^Quote & reflection/ }).click()
  await page.getByText('6 slideshows for “morning routine”').waitFor()

  const card = cards(page).filter({ hasText: 'Daily reminder' }).first()
  // Bookmarked on the card, then looked for as “Saved” in the dialog: both have to draw on the
  // same state.
  await card.getByRole('button', { name: 'Bookmark' }).click()
  await card.getByRole('button', { name: 'Next slide' }).click()
  // The slide's button is named by its position, so it matches only once “Next slide” has moved
  // the card from slide 1 to slide 2.
  await card.getByRole('button', { name: /Slide 2 of/ }).click()
  const post = page.getByRole('dialog')
  await post.getByText(/^@paperbirds · Median/).waitFor()
  await post.getByRole('button', { name: 'Saved' }).waitFor()
  await page.keyboard.press('Escape')

  await card.getByRole('button', { name: 'Make my version' }).click()
  // The same button name occurs on the card and in the dialog that it opens, so the second click
  // is limited to the dialog.
  await page.getByRole('dialog').getByRole('button', { name: 'Make my version' }).click()
  // Whoever reloads finds the plan as it was left, begun or written.
  const version = page.getByRole('heading', { name: 'Plan your version' })
  await version.waitFor()
  await page.reload()
  await version.waitFor()
  await plan.click()
  await page.getByRole('listitem', { name: 'Slide 1' }).waitFor()
  // The second reload comes after slide 1 of the plan has appeared. “Approve and build” can only
  // be clicked afterwards if the written plan was kept.
  await page.reload()
  await page.getByRole('button', { name: 'Approve and build' }).click()
  const openInEditor = page.getByRole('button', { name: 'Open in editor' })
  // The button appears when the build is through, hence the wait of up to a minute.
  await openInEditor.click({ timeout: 60_000 })
  const editor = page.locator('.editor-head')
  await editor.waitFor()
  // Back and forward must lead to the finished build and to the editor again, without a second
  // build.
  await page.goBack()
  await openInEditor.waitFor()
  await page.goForward()
  await editor.waitFor()
  const { body } = await service.request('/api/state')
  // An array in toMatchObject has to match in length as well, so this also proves that the reloads
  // and the steps through the history left exactly one draft.
  expect(body.drafts).toMatchObject([{ source: { handle: 'paperbirds' } }])
  expect(complaints).toEqual([])
})

test('whoever saved more than a thousand slideshows finds the oldest of them, too', async () => {
  const { page } = await openPage(`${service.url}/#discover`)
  const { items } = (await service.request('/api/posts?scope=all&minPreset=all')).body
  await page.evaluate((oldest) => {
    // Makes 1001 bookmarks: one real id in front and the invented '90' to '9999' behind it. Only
    // the first belongs to a stored post, which is why a single card is expected at the end.
    const ids = [oldest, ...Array.from({ length: 1000 }, (_, n) => `9${n}`)]
    localStorage.setItem('vazuved-research:bookmarks', JSON.stringify(ids))
    // Searches are narrowed to what this post is not.
    localStorage.setItem('radarez:vorlagen-view:v1', '{"facets":{"slides":"unknown","promotes":"shop"}}')
  }, items[0].id)
  // The storage was written behind the running page's back; the reload makes it start from those
  // values.
  await page.reload()
  await page.getByRole('tab', { name: /^Saved/ }).click()
  await page.getByRole('button', { name: 'Show other saved slideshows' }).click()
  await expect.poll(() => cards(page).count()).toBe(1)
})

test('a double click saves a slideshow or takes it off, and one that was taken off by mistake comes back', async () => {
  const { page } = await openPage(`${service.url}/#discover`)
  // If each click simply toggled, the second would undo the first and the Saved tab would stay
  // empty. The count of 1 shows that a double click counts as one.
  await cards(page).first().getByRole('button', { name: 'Bookmark' }).dblclick()
  await page.getByRole('tab', { name: /^Saved/ }).click()
  await expect.poll(() => cards(page).count()).toBe(1)
  // The card may vanish at the first click, so the second must neither bring it back nor do
  // anything else. Undo then has exactly one removal to take back.
  await cards(page).getByRole('button', { name: 'Remove bookmark' }).dblclick()
  await expect.poll(() => cards(page).count()).toBe(0)
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(() => cards(page).count()).toBe(1)
})

test('a link is read once, and Enter that is held too long searches for no earlier topic', async () => {
  const { page } = await openPage(`${service.url}/#discover`)
  const field = page.getByRole('textbox', { name: 'Niche, topic or TikTok link' })
  await field.fill('rainy evening')
  await page.keyboard.press('Enter')
  // Ended first, because a running search would keep the link from being read.
  await page.getByRole('status').getByRole('button', { name: 'Stop' }).click()
  await page.getByText('Search stopped').waitFor()

  const asked: string[] = []
  // Attached only after the first search was started, so that its request isn't in the list. From
  // here on the path of each POST is noted.
  page.on('request', (request) => request.method() === 'POST' && asked.push(new URL(request.url()).pathname))
  await field.fill('https://www.tiktok.com/@slowdesk/photo/7301234567890123477')
  await page.keyboard.down('Enter')
  // Once the link is taken, the field goes back to the earlier topic. That is the risky moment: a
  // further Enter would now search for “rainy evening”.
  await expect.poll(() => field.inputValue()).toBe('rainy evening')
  // A second down without an up in between reaches the page as a repeat, as from a key that is
  // held. It must send nothing, so the list below holds the one link request.
  await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  await page.getByText('Reading link from @slowdesk').waitFor()
  expect(asked).toEqual(['/api/research/link'])
  await page.getByRole('status').getByRole('button', { name: 'Stop' }).click()
})

test('whoever saved more slideshows than are shown at once sees the others, too', async () => {
  // Has its own service because 250 stored posts would upset the counts that other tests expect
  // from the shared one.
  const own = await startService()
  try {
    const store = openDocumentStore({ file: join(own.data, 'library.sqlite') })
    const saved = await saveCapturedPosts({ store, data: own.data }, 250)
    const { page } = await openPage(`${own.url}/#discover`)
    const bookmarks = JSON.stringify(saved)
    await page.evaluate((ids) => localStorage.setItem('vazuved-research:bookmarks', ids), bookmarks)
    await page.reload()
    await page.getByRole('tab', { name: /^Saved/ }).click()
    await page.getByRole('button', { name: 'Show other saved slideshows' }).click()
    // Of 250 saved posts 10 are left, so 240 were shown before. The button swaps them for the rest
    // and doesn't add to them; otherwise the count would be 250.
    await expect.poll(() => cards(page).count()).toBe(10)
  } finally {
    // Stands in finally so that the extra service also ends when an expectation above fails.
    await own.stop()
  }
})

test('a link on the start page is read, and Discover shows its post, whatever searches are narrowed to', async () => {
  const { page } = await openPage(service.url)
  // Leaves a narrowed concept in the storage. The post from the link has to show in spite of it.
  await page.evaluate(() => localStorage.setItem('radarez:discover-concepts', '{"concept":"tips"}'))
  const id = '7301234567890123999'
  await page
    .getByRole('textbox', { name: 'TikTok link, niche or idea' })
    .fill(`https://www.tiktok.com/@slowdesk/photo/${id}`)
  await page.keyboard.press('Enter')
  await page.getByText('Reading the original', { exact: true }).waitFor()

  const worker = await connectWorker(service)
  const { job } = (await worker.ask('claim', {})).body
  // The post takes its niche from the claimed job, and the capture below names the same job, which
  // ties the post to this link.
  const post = readPost(id, { handle: 'slowdesk', niche: job.keyword, slides: [] })
  await worker.ask('capture', { researchJobId: job.id, accounts: [], posts: [post], mediaMode: 'none' })
  // Capturing alone doesn't end a job. Only this report lets the page go from “Reading the
  // original” to “Original read”.
  await worker.ask('progress', { id: job.id, status: 'done', message: 'Fertig.' })
  await page.getByText('Original read', { exact: true }).waitFor()
  await page.getByText('1 slideshow from your link').waitFor()
  // What is typed next narrows everything that is stored, and not this post.
  const topic = page.getByRole('textbox', { name: 'Niche, topic or TikTok link' })
  await topic.fill('study')
  await page.getByText(/slideshows for “study”/).waitFor()
  // Emptying the field takes the topic away again, and the one post from the link has to come back
  // without being read a second time.
  await topic.fill('')
  await page.getByText('1 slideshow from your link').waitFor()

  // One that can't be read is tried again from there.
  await page.goto(`${service.url}/#workspace`)
  const field = page.getByRole('textbox', { name: 'TikTok link, niche or idea' })
  // A different id from the one above, since that post is stored by now.
  await field.fill('https://www.tiktok.com/@slowdesk/photo/7301234567890123998')
  await page.keyboard.press('Enter')
  await page.getByText('Reading the original', { exact: true }).waitFor()
  const { job: failing } = (await worker.ask('claim', {})).body
  // Reported as done without any capture before it: this is how a link that yielded no post comes
  // about, and “Try again” is offered.
  await worker.ask('progress', { id: failing.id, status: 'done', message: 'Fertig.' })
  // Must be in place before the click. It breaks one request only, so the first try fails with the
  // message about the computer and the second gets through to the service.
  await page.route('**/api/research/link', (route) => route.abort(), { times: 1 })
  const again = page.getByRole('button', { name: 'Try again' })
  await again.click()
  const away = page.getByText("Your computer can't be reached right now.")
  await away.waitFor()
  await again.click()
  await page.getByText('Reading link from @slowdesk').waitFor()
  // count() doesn't wait, so it is read after the new attempt has shown. The message of the failed
  // try must be gone by then.
  expect(await away.count()).toBe(0)
  await page.getByRole('button', { name: 'Stop' }).click()
})

test('a link in the place of an idea is read, and no slideshow made about it', async () => {
  const { page } = await openPage(service.url)
  // Opens the dialog for a new slideshow, enters a link where an idea belongs, and then presses
  // the given buttons. Both ways out of the dialog are tried with it: straight to the storyboard,
  // and through “Adjust” without AI.
  const start = async (...buttons: RegExp[]) => {
    await page.getByRole('button', { name: 'New slideshow' }).click()
    await page
      .getByRole('textbox', { name: 'What is your slideshow about?' })
      .fill('https://www.tiktok.com/@slowdesk/photo/7301234567890123997')
    // One after the other, as a later button may only be there once the earlier one was pressed.
    for (const name of buttons) await page.getByRole('button', { name }).click()
  }
  await start(/^Plan the storyboard/)
  await page.getByText('Reading link from @slowdesk').waitFor()
  await page.getByRole('button', { name: 'Stop' }).click()
  await page.getByText("Couldn't read the link right now.").waitFor()

  // Where it has to wait, that is said.
  await page.getByRole('textbox', { name: 'Niche, topic or TikTok link' }).fill('quiet desks')
  await page.keyboard.press('Enter')
  // The search has to be running before the link is entered, or there would be nothing for the
  // link to wait for.
  await page.getByText('Searching TikTok for “quiet desks”').waitFor()
  await start(/^Adjust/, /^Create without AI/)
  await page.getByText('A search is already running.').waitFor()
  await page.getByRole('button', { name: 'Stop' }).click()
  await page.getByRole('button', { name: 'Read link' }).waitFor()
})

test('a search on the platform is followed, stopped and found again; a narrowed one is kept under a name', async () => {
  const { page, complaints } = await openPage(`${service.url}/#discover`)
  const field = page.getByRole('textbox', { name: 'Niche, topic or TikTok link' })
  await field.fill('night routine')
  await page.keyboard.press('Enter')
  // Bound to the topic as well as the role, so that the status of some other search can't pass for
  // this one.
  const progress = page.getByRole('status').filter({ hasText: 'Searching TikTok for “night routine”' })
  await progress.waitFor()
  // Pressed once too often, it ends nothing.
  await page.keyboard.press('Enter')
  // Until it has found something, what is stored on the topic shows.
  await page.getByText(/^\d+ slideshows found/).waitFor()
  await progress.getByRole('button', { name: 'Stop' }).click()
  await page.getByText('Search stopped').waitFor()

  await page.getByRole('button', { name: /^Filters/ }).click()
  await page.getByRole('button', { name: 'Show all captured topics' }).click()
  await page.keyboard.press('Escape')
  await page.getByText(/slideshows from all topics/).waitFor()
  await field.fill('morning routine')
  await page.getByText(/slideshows for “morning routine”/).waitFor()
  await page.getByRole('button', { name: /^Filters/ }).click()
  const panel = page.getByRole('dialog', { name: 'Filters' })
  await panel.getByText('100K').click()
  const name = panel.getByRole('textbox', { name: 'Saved search name' })
  // Both names are saved with the same topic and filter, so that only the name can tell them apart
  // when one is removed.
  for (const text of ['Small mornings', 'Big mornings']) {
    await name.fill(text)
    await panel.getByRole('button', { name: 'Save search' }).click()
    // The button changes its label once the search is saved under the typed name. Waiting for it
    // keeps the next name from being typed before that.
    await panel.getByRole('button', { name: 'Update search' }).waitFor()
  }
  // The one that is named goes, whichever was saved last.
  await name.fill('Small mornings')
  await panel.getByRole('button', { name: 'Remove' }).click()
  await page.keyboard.press('Escape')
  // Taken off so that its return after the reload can only come from the saved search “Big
  // mornings”.
  await page.getByRole('button', { name: 'Remove filter: 100K+ views' }).click()

  // The window steps back by itself once the filters have closed, which would end the reload.
  await expect.poll(() => page.evaluate(() => history.state.catchesBack)).toBeFalsy()
  await page.reload()
  await page.getByRole('tab', { name: 'night routine' }).waitFor()
  await page.getByRole('button', { name: 'Big mornings' }).click()
  await page.getByRole('button', { name: 'Remove filter: 100K+ views' }).waitFor()
  // A closed search stays closed, though it was the last one.
  await page.getByRole('button', { name: 'Close search “night routine”' }).click()
  expect(await field.inputValue()).toBe('morning routine')
  await page.reload()
  // Waited for first, because the count below is read at once and would also be 0 on a page that
  // hasn't loaded yet.
  await page.getByRole('button', { name: 'Remove filter: 100K+ views' }).waitFor()
  expect(await page.getByRole('tab', { name: 'night routine' }).count()).toBe(0)

  // The link sits among other words and carries a query, and still has to be recognised: the
  // button reads “Read link”.
  await field.fill('look https://www.tiktok.com/@slowdesk/photo/7301234567890123456?lang=en')
  await page.getByRole('button', { name: 'Read link' }).click()
  await page.getByText('Reading link from').waitFor()

  const worker = await connectWorker(service)
  const { job } = (await worker.ask('claim', {})).body
  // Here the worker reports an error, not an empty success, and the page has to offer another try
  // all the same.
  await worker.ask('progress', { id: job.id, status: 'error', message: 'Suche beendet' })
  await page.getByText("Couldn't read the link right now.").waitFor()
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByText('Reading link from').waitFor()
  expect(complaints).toEqual([])
})

test('the activity list leads to the very search that needs its person, though the page shows another one', async () => {
  const { page } = await openPage(`${service.url}/#discover`)
  await page.getByRole('textbox', { name: 'Niche, topic or TikTok link' }).fill('evening routine')
  await page.keyboard.press('Enter')
  await page.getByRole('status').getByRole('button', { name: 'Stop' }).click()
  await page.getByText('Search stopped').waitFor()

  // Begun and held up while no window was open.
  await page.goto('about:blank')
  const { body: job } = await service.request('/api/jobs', { body: { keyword: 'morning light' } })
  const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
  // Written straight into the service's database: the job keeps its contents and only becomes
  // paused, as if it had been held up while the page was away.
  store.put('job', { ...job, status: 'paused', pauseReason: 'captcha' })
  store.close()
  await page.goto(`${service.url}/#discover`)
  // Shows that the page came back to “evening routine”, the stopped search. The paused one is
  // therefore out of view when the activity list is opened.
  await page.getByText('Search stopped').waitFor()
  // What somebody began to write is over once they choose a search.
  const field = page.getByRole('textbox', { name: 'Niche, topic or TikTok link' })
  await field.fill('evening')
  await page.getByRole('tab', { name: 'evening routine' }).click()
  await page.locator('.activity-trigger').first().click()
  const panel = page.locator('.activity-panel')
  await panel.getByRole('button', { name: 'Resume search' }).waitFor()
  await panel.getByRole('button', { name: /morning light/ }).click()
  await page.getByText('TikTok wants a quick check').waitFor()
  expect(await field.inputValue()).toBe('morning light')
  await page.getByRole('status').getByRole('button', { name: 'Stop' }).click()
})

test('whoever changes over to another topic gets its search, though a further one waits', async () => {
  const topics = ['rainy days', 'window plants']
  // Awaited one by one, so that “window plants” is the later of the two and the one the page opens
  // with.
  for (const keyword of topics) await service.request('/api/jobs', { body: { keyword } })
  const { page } = await openPage(`${service.url}/#discover`)
  const searching = (topic: string) => page.getByRole('status').filter({ hasText: `“${topic}”` })
  await searching('window plants').waitFor()
  await page.getByRole('textbox', { name: 'Niche, topic or TikTok link' }).fill('paper birds')
  await page.keyboard.press('Enter')
  await searching('paper birds').waitFor()
  const { searches } = (await service.request('/api/research/searches')).body
  // The newest comes first, and only three are compared because earlier tests left searches
  // behind. The one in view gave way to the new topic, while “rainy days”, which nobody was
  // looking at, still waits.
  expect(searches.slice(0, 3)).toMatchObject([
    { query: 'paper birds', status: 'pending' },
    { query: 'window plants', status: 'cancelled' },
    { query: 'rainy days', status: 'pending' },
  ])
  // Cancels whatever is left, so that the following tests don't find a search in their way.
  for (const { id } of searches) await service.request(`/api/jobs/${id}/cancel`, { body: {} })
})

test('what the page learns late neither joins what its person writes nor takes the place of their search', async () => {
  const own = await startService()
  for (const keyword of ['old lamps', 'blue doors']) await own.request('/api/jobs', { body: { keyword } })
  const { searches } = (await own.request('/api/research/searches')).body
  // The list is newest first, so paused is “blue doors” and ended is “old lamps”.
  const [paused, ended] = searches
  await own.request(`/api/jobs/${ended.id}/cancel`, { body: {} })
  const store = openDocumentStore({ file: join(own.data, 'library.sqlite') })
  const job = { ...store.get('job', paused.id), id: paused.id, status: 'paused', pauseReason: 'captcha' }
  store.put('job', job)
  store.close()

  const { page } = await openPage('about:blank')
  const release: Record<string, () => void> = {}
  // Holds back requests to an address until its release function is called, which lets the test
  // choose the order in which answers arrive. The promise runs its callback at once, so the
  // function is in the record before the route is set.
  const held = async (name: string, address: string) => {
    const released = new Promise<void>((resolve) => {
      release[name] = resolve
    })
    await page.route(address, (route) => released.then(() => route.continue()))
  }
  await held('searches', '**/api/research/searches')
  await held('paused', `**/api/public-research?jobId=${paused.id}`)
  await held('start', '**/api/public-research')
  // Set up before the page is opened, since the request may go out while it loads. The same holds
  // for the wait for the response further down.
  const isAsked = page.waitForRequest((request) => request.url().includes(paused.id))
  await page.goto(`${own.url}/#discover`)
  const field = page.getByRole('textbox', { name: 'Niche, topic or TikTok link' })
  await field.click()
  // The list of searches arrives while the field already has the focus. The keys typed next must
  // give exactly “green tiles”, with no earlier topic in front. Filling the field would hide such
  // a mix, as it replaces the contents.
  release.searches?.()
  await page.getByRole('tab', { name: 'blue doors' }).waitFor()
  await page.keyboard.type('green tiles')
  expect(await field.inputValue()).toBe('green tiles')

  await isAsked
  await page.keyboard.press('Enter')
  const isAnswered = page.waitForResponse((response) => response.url().includes(paused.id))
  // The late answer about the paused search is let in first and read to its end, while the new
  // search is still being started. Only then may the start go through, and the page must still
  // follow “green tiles”.
  release.paused?.()
  await (await isAnswered).finished()
  release.start?.()
  const progress = page.getByRole('status').filter({ hasText: 'Searching TikTok for “green tiles”' })
  await progress.getByRole('button', { name: 'Stop' }).click()
  await page.getByText('Search stopped').waitFor()
  // The newest search was the one stopped, so “Stop” didn't hit the paused “blue doors”.
  expect((await own.request('/api/research/searches')).body.searches[0]).toMatchObject({
    query: 'green tiles',
    status: 'cancelled',
  })

  // One that was begun elsewhere meanwhile comes into view, instead of the one that the page showed last.
  await page.goto('about:blank')
  await own.request('/api/jobs', { body: { keyword: 'tall grass' } })
  await page.goto(`${own.url}/#discover`)
  await page.getByRole('tab', { name: 'tall grass', selected: true }).waitFor()
  await own.stop()
})

test('a link that leads to no post is refused, until something else is typed', async () => {
  const { page } = await openPage(`${service.url}/#discover`)
  const field = page.getByRole('textbox', { name: 'Niche, topic or TikTok link' })
  await field.fill('https://www.tiktok.com/not/a/post')
  await page.getByRole('button', { name: 'Read link' }).click()
  const refusal = page.getByText("That's not a TikTok post link.")
  await refusal.waitFor()
  await field.fill('morning routine')
  await refusal.waitFor({ state: 'detached' })
})

test('a search that waits out of view shows, and can be stopped, where it keeps a link from being read', async () => {
  // Completes the id with two digits, so '01' and '02' give two different posts of the same
  // account.
  const link = (id: string) => `https://www.tiktok.com/@paperbirds/photo/73012345678901239${id}`
  // Refused where an earlier test has left one.
  await service.request('/api/research/link', { body: { url: link('01') } })
  const { page } = await openPage(`${service.url}/#discover`)
  await page.getByRole('textbox', { name: 'Niche, topic or TikTok link' }).fill(link('02'))
  await page.getByRole('button', { name: 'Read link' }).click()
  const refusal = page.getByText('A search is already running.')
  await refusal.waitFor()
  // Stops the search that was in the way, though it isn't the one shown. The refusal has to go
  // with it, and the same link can then be read.
  await page.getByRole('button', { name: 'Stop' }).click()
  await refusal.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Read link' }).click()
  await page.getByText('Reading link from @paperbirds').waitFor()
  await page.getByRole('button', { name: 'Stop' }).click()
  await page.getByRole('button', { name: 'Try again' }).waitFor()
})

test('a post that is read anew shows so while its person looks at it', async () => {
  const { page } = await openPage(`${service.url}/#discover`)
  await cards(page)
    .first()
    .getByRole('button', { name: /^View slideshow/ })
    .click()
  const post = page.getByRole('dialog')
  await post.getByRole('button', { name: 'Refresh images' }).click()

  const worker = await connectWorker(service)
  // Asks for the job anew each time. The poll below may already have claimed it, and the next call
  // relies on getting the same one again.
  const claim = async () => (await worker.ask('claim', {})).body.job
  await expect.poll(claim).toMatchObject({ postUrls: [expect.any(String)] })
  const { id, keyword, postUrls } = await claim()
  const posts = [
    { url: postUrls[0], type: 'photo', niche: keyword, caption: 'Six calm things before the inbox' },
  ]
  await worker.ask('capture', { researchJobId: id, accounts: [], posts, mediaMode: 'none' })
  // The new caption has to reach the open dialog on the capture alone; the job is reported as done
  // only afterwards.
  await post.getByRole('heading', { name: 'Six calm things' }).waitFor()
  await worker.ask('progress', { id, status: 'done', message: 'Fertig.' })

  // Where the platform doesn't let anybody in, its pictures never come by themselves.
  await page.setViewportSize({ width: 390, height: 700 })
  await post.getByRole('button', { name: 'Refresh images' }).click()
  // The same address as before, but in a new job, whose id is fetched separately below.
  await expect.poll(claim).toMatchObject({ postUrls })
  const message = 'TikTok-Login nötig. Bitte selbst im sichtbaren Tab anmelden.'
  const stuck = { id: (await claim()).id, status: 'paused', pauseReason: 'login', message }
  await worker.ask('progress', stuck)
  const reason = post.getByRole('alert').filter({ hasText: 'Continue in the research browser' })
  // Measured again and again because the banner may still be moving into view. Its lower edge must
  // end above 700, the height of the window set before, so the whole text can be read without
  // scrolling down.
  await expect
    .poll(() => reason.evaluate((banner) => banner.getBoundingClientRect().bottom, null, { timeout: 60_000 }))
    .toBeLessThan(700)
  await service.request(`/api/jobs/${stuck.id}/cancel`, { body: {} })
})

test('an extension that is too old for a search is named as the reason, also after another try', async () => {
  const own = await startService()
  // Registers a worker with a low protocol number first. The later call without these values
  // stands for the updated one, after which the same search can be tried again.
  await connectWorker(own, { transport: 'chrome', workerProtocol: 1 })
  const { page } = await openPage(`${own.url}/#discover`, { locale: 'de' })
  await page.getByRole('textbox', { name: 'Nische, Thema oder TikTok-Link' }).fill('Regentage')
  await page.keyboard.press('Enter')
  const problem = page.getByRole('alert').filter({ hasText: 'Die Recherche-Verbindung braucht ein Update.' })
  await problem.getByText('Bei der Suche ist ein Problem aufgetreten.').waitFor()
  await connectWorker(own)
  await problem.getByRole('button', { name: 'Erneut versuchen' }).click()
  await page.getByText('TikTok wird nach „Regentage“ durchsucht').waitFor()
  await own.stop()
})

test('whoever presses "Stop" twice and once more ends the search, and begins no other', async () => {
  const { page } = await openPage(`${service.url}/#discover`)
  const form = page.getByRole('search')
  await form.getByRole('textbox').fill('slow tea')
  await page.keyboard.press('Enter')
  await page.getByRole('status').getByRole('button', { name: 'Stop' }).click()
  await form.getByRole('button', { name: 'Search' }).click()
  // Waits until the second search for the same topic runs. There are now two of that name, hence
  // the first() on the closing button below.
  await page.getByRole('status').getByRole('button', { name: 'Stop' }).waitFor()
  // Out of view, it is stopped where the next one would begin.
  await page.getByRole('button', { name: 'Close search “slow tea”' }).first().click()
  // “Stop” and “Search” take turns in the same place, so the second click of the pair, and the
  // single one after it, could begin a new search.
  await form.getByRole('button', { name: 'Stop' }).dblclick()
  await form.getByRole('button', { name: 'Search' }).click()
  await page.getByText(/^The second click/).waitFor()
  const { searches } = (await service.request('/api/research/searches')).body
  // A search begun by mistake would stand first here and be pending.
  expect(searches[0]).toMatchObject({ query: 'slow tea', status: 'cancelled' })
})

test('whoever looks at earlier results and types the topic of the running search comes to it, and ends nothing', async () => {
  const { page } = await openPage(`${service.url}/#discover`)
  const field = page.getByRole('textbox', { name: 'Niche, topic or TikTok link' })
  const progress = page.getByRole('status').filter({ hasText: 'Searching TikTok for “paper boats”' })
  await field.fill('paper boats')
  await page.keyboard.press('Enter')
  await progress.waitFor()
  // This tab comes from the test before, which searched for “slow tea”; without it there would be
  // no earlier results to switch to.
  await page.getByRole('tab', { name: 'slow tea' }).first().click()
  await progress.waitFor({ state: 'detached' })
  await field.fill('paper boats')
  await page.keyboard.press('Enter')
  // The progress is back with a “Stop” button, so the search had gone on running while other
  // results were shown.
  await progress.getByRole('button', { name: 'Stop' }).click()
  await page.getByText('Search stopped').waitFor()
})

test('a search whose posts all lie below the asked reach says that it has found them', async () => {
  const { page } = await openPage(`${service.url}/#discover`)
  // A page that is left keeps its own filters.
  await page.addInitScript(() => localStorage.setItem('radarez:vorlagen-view:v1', '{"minPreset":"1m"}'))
  await page.reload()
  await page.getByRole('textbox', { name: 'Niche, topic or TikTok link' }).fill('tiny cakes')
  await page.keyboard.press('Enter')
  await page.getByRole('status').getByRole('button', { name: 'Stop' }).waitFor()
  const worker = await connectWorker(service)
  const { job } = (await worker.ask('claim', {})).body
  // 900 views lie far below the stored minimum of '1m'. The post is therefore found but filtered
  // out, and the page has to say both: nothing above the limit, and one result.
  const post = readPost('7300000000000009901', { caption: 'Tiny cakes', views: 900, niche: job.keyword })
  await worker.ask('capture', { posts: [post], mediaMode: 'none', researchJobId: job.id })
  await worker.ask('progress', { id: job.id, status: 'done', message: 'Fertig', measured: 1 })
  await page.getByText('Nothing above your view limit yet').waitFor()
  await page.getByText('1 result found').waitFor()
})
