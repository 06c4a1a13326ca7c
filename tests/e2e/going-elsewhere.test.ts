import { join } from 'node:path'
import type { Page } from 'playwright'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { openDocumentStore } from '../../server/core/document-store.ts'
import { saveCapturedPosts } from '../support/captured-posts.ts'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { fillWithResults } from '../support/posted-results.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService

beforeAll(async () => {
  service = await startService()
  const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
  await saveCapturedPosts({ store, data: service.data }, 20)
  fillWithResults(store, { posts: 12 })
  store.close()
  const slides = ['Tea first', 'And then', 'Last'].map((title) => ({ title, body: '' }))
  await service.request('/api/drafts', { body: { title: 'Tea first', slides } })
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})
beforeEach(endSearches)

async function endSearches(): Promise<void> {
  const { body } = await service.request('/api/activity')
  for (const { kind, objectId } of body.items) {
    if (kind === 'job') await service.request(`/api/jobs/${objectId}/cancel`, { body: {} })
  }
}

/** Has the assistant do this, whatever it is told. */
async function ask(page: Page, type: string, args: object = {}, after?: Promise<void>): Promise<void> {
  const actions = [{ type, args, label: 'Done so' }]
  await page.route('**/api/agent/turn', async (route) => {
    await after
    await route.fulfill({ json: { reply: 'Yes.', status: '', ask: null, actions } })
  })
  await page.getByRole('button', { name: 'Open assistant' }).click()
  await page.getByRole('dialog', { name: 'Assistant' }).getByRole('textbox').fill('Do it')
  await page.keyboard.press('Enter')
}

const topic = (page: Page) => page.getByRole('textbox', { name: 'Niche, topic or TikTok link' })
const searching = (page: Page, text = 'Searching TikTok for') =>
  page.getByRole('status').filter({ hasText: text })
const publishing = (page: Page) => page.getByRole('dialog').filter({ hasText: 'Channels' })

/** What an open page is asked for, by whom, and the sign that it is done. */
const wishes: {
  name: string
  from: string
  wish: (page: Page) => Promise<unknown>
  sign: (page: Page) => ReturnType<Page['locator']>
}[] = [
  {
    name: 'the palette looks into a topic on Discover',
    from: '#discover',
    async wish(page) {
      await topic(page).waitFor()
      await page.keyboard.press('Control+K')
      await page.getByRole('dialog').getByRole('combobox').fill('morning routine')
      await page.getByRole('option', { name: '“morning routine”' }).click()
    },
    sign: (page) => page.getByText('20 slideshows for “morning routine”'),
  },
  {
    name: 'a niche on the start page counts, although the last search has ended meanwhile',
    from: '#discover',
    async wish(page) {
      await topic(page).fill('slow living')
      await page.keyboard.press('Enter')
      await searching(page).waitFor()
      await page.getByRole('button', { name: 'Home' }).click()
      await endSearches()
      await page.getByRole('textbox', { name: 'TikTok link, niche or idea' }).fill('morning routine')
      await page.keyboard.press('Enter')
    },
    sign: (page) => page.getByText('20 slideshows for “morning routine”'),
  },
  {
    name: 'the assistant looks for more like the strongest post on Discover',
    from: '#discover',
    wish: (page) => ask(page, 'discover.fromWinner'),
    sign: (page) => searching(page),
  },
  {
    name: 'the assistant searches on Discover while another search runs',
    from: '#discover',
    async wish(page) {
      await topic(page).fill('cold water')
      await page.keyboard.press('Enter')
      await searching(page).waitFor()
      await ask(page, 'discover.search', { query: 'slow living' })
    },
    sign: (page) => searching(page, 'Searching TikTok for “slow living”'),
  },
  {
    name: 'the assistant looks for more like the strongest post while another search runs',
    from: '#discover',
    async wish(page) {
      await topic(page).fill('cold water')
      await page.keyboard.press('Enter')
      await searching(page, 'Searching TikTok for “cold water”').waitFor()
      await ask(page, 'discover.fromWinner')
    },
    sign: (page) => searching(page).filter({ hasNotText: 'cold water' }),
  },
  {
    name: 'the assistant has a link read on Discover',
    from: '#discover',
    wish: (page) =>
      ask(page, 'discover.search', {
        query: 'https://www.tiktok.com/@slowdesk/photo/7301234567890123999',
      }),
    sign: (page) => searching(page, 'Reading link from @slowdesk'),
  },
  {
    name: 'the assistant shows the automations on the plan',
    from: '#plan',
    wish: (page) => ask(page, 'navigate', { page: 'automations' }),
    sign: (page) => page.getByRole('heading', { name: 'Automations' }),
  },
]
for (const { name, from, wish, sign } of wishes) {
  test(name, async () => {
    const { page } = await openPage(`${service.url}/${from}`, { height: 500 })
    await wish(page)
    await sign(page).waitFor()
    const isInView = (element: Element) => element.getBoundingClientRect().top < innerHeight
    await expect.poll(() => sign(page).evaluate(isInView)).toBe(true)
  })
}

test('the assistant publishes the open slideshow, and nothing does so again by itself', async () => {
  const { page } = await openPage(service.url)
  await page.getByRole('button', { name: 'Tea first' }).first().click()
  await page.getByRole('button', { name: 'Publish' }).waitFor()
  await ask(page, 'publish.open')
  await publishing(page).waitFor()
  await page.keyboard.press('Escape')
  await publishing(page).waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Close assistant' }).click()

  await page.goBack()
  await expect.poll(() => new URL(page.url()).hash).toBe('#workspace')
  await page.goForward()
  await page.getByRole('button', { name: 'Publish' }).waitFor()
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))))
  expect(await publishing(page).count()).toBe(0)
})

test('a very long message is answered, and the second click on a yes agrees to nothing that nobody has read', async () => {
  const { page } = await openPage(service.url)
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await page.getByRole('button', { name: 'Open assistant' }).click()
  const chat = page.getByRole('dialog', { name: 'Assistant' })
  await chat.getByRole('textbox').fill('Tea and toast. '.repeat(10_000))
  await page.keyboard.press('Enter')
  await chat.locator('.chat-assistant').waitFor()
  expect(await chat.locator('.chat-error').count()).toBe(0)

  const actions = ['One', 'Two'].map((cta) => ({ type: 'brand.update', args: { cta }, label: cta }))
  await page.route('**/api/agent/turn', (route) =>
    route.fulfill({ json: { reply: '', status: '', ask: null, actions } }),
  )
  await chat.getByRole('textbox').fill('Both')
  await page.keyboard.press('Enter')
  const yes = chat.getByRole('button', { name: 'Yes, apply' })
  await yes.click({ trial: true })
  const { x, y } = (await yes.boundingBox())!
  await page.mouse.click(x + 5, y + 5)
  await chat.getByText('Confirmed').waitFor()
  await yes.waitFor()
  await page.mouse.click(x + 5, y + 5)
  await yes.click({ trial: true })
  expect((await service.request('/api/workspaces')).body.workspaces[0].cta).toBe('One')
})

const typed = (page: Page) => page.getByRole('textbox', { name: 'Your topics' })
const question = (page: Page) => page.getByRole('alertdialog', { name: 'Discard changes?' })

/** The plan, come to from the start page, with a form in which somebody types. */
async function typeInDialog(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Create automation' }).click()
  await typed(page).fill('Five bird calls')
}

function putSticker(status: string): void {
  const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
  const now = new Date().toISOString()
  const job = { id: 'bird', workspaceId: 'main', prompt: 'A bird', createdAt: now, updatedAt: now }
  store.put('sticker-job', { ...job, status })
  store.close()
}

/** Has the assistant work until the returned function is called. */
async function keepAssistantBusy(page: Page, type: string, args: object): Promise<() => void> {
  const asked = Promise.withResolvers<void>()
  await ask(page, type, args, asked.promise)
  return asked.resolve
}

/** Every way out of a dialog that its own buttons don't offer. */
const ways: {
  name: string
  width?: number
  desktop?: boolean
  prepare?: (page: Page) => Promise<() => unknown>
  leave?: (page: Page) => Promise<unknown>
  /** The page that shows once the typed text was given up: “Back” has closed the dialog, and no more. */
  leadsTo?: string
}[] = [
  { name: 'Back' },
  { name: 'the back gesture of a phone', width: 390 },
  {
    name: 'a link on a phone',
    width: 390,
    leave: (page) => page.evaluate(() => location.assign('#settings')),
    leadsTo: '#settings',
  },
  {
    name: 'a notice',
    async prepare(page) {
      putSticker('running')
      await page.getByRole('button', { name: 'Running: Sticker · A bird' }).waitFor()
      return async () => {
        putSticker('completed')
        await page.locator('.toast').getByText('View', { exact: true }).click()
      }
    },
  },
  { name: 'the assistant', prepare: (page) => keepAssistantBusy(page, 'navigate', { page: 'results' }) },
  {
    name: 'a change of brand',
    desktop: true,
    async prepare(page) {
      const { body } = await service.request('/api/workspaces', { body: { name: 'Other' } })
      await page.reload()
      return keepAssistantBusy(page, 'brand.switch', { workspaceId: body.workspace.id })
    },
  },
]
const back = (page: Page) => page.goBack()
for (const { name, width = 1440, desktop, prepare, leave = back, leadsTo = '#plan' } of ways) {
  test(`what is typed in a dialog goes by ${name} only after a question`, async () => {
    // On a phone it is the first page: there, the gesture would leave the app.
    const { page } = await openPage(`${service.url}/${width < 600 ? '#plan' : ''}`, { width, desktop })
    await page.getByRole('button', { name: 'Plan', exact: true }).click()
    const go = (await prepare?.(page)) ?? (() => leave(page))
    await typeInDialog(page)
    await go()
    await question(page).getByRole('button', { name: 'Keep editing' }).click()
    expect(await typed(page).inputValue()).toBe('Five bird calls')
    await expect.poll(() => new URL(page.url()).hash).toBe('#plan')

    await leave(page)
    await question(page).getByRole('button', { name: 'Discard' }).click()
    await typed(page).waitFor({ state: 'detached' })
    await expect.poll(() => new URL(page.url()).hash).toBe(leadsTo)
  })
}

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).first()

/** What lies over the page on which a window was opened. */
const layers: {
  name: string
  width: number
  open: (page: Page) => Promise<unknown>
  sign: (page: Page) => ReturnType<Page['locator']>
}[] = [
  ...[390, 1440].map((width) => ({
    name: 'the assistant',
    width,
    async open(page: Page) {
      await button(page, 'Open assistant').click()
      await page.getByRole('dialog', { name: 'Assistant' }).getByRole('textbox').fill('Five bird calls')
    },
    sign: (page: Page) => page.getByRole('dialog', { name: 'Assistant' }),
  })),
  {
    name: 'a sheet',
    width: 390,
    open: (page) => button(page, 'Activity').click(),
    sign: (page) => page.getByRole('dialog', { name: 'Activity' }),
  },
  {
    name: 'a dialog',
    width: 390,
    open: (page) => button(page, 'Create automation').click(),
    sign: typed,
  },
]
for (const { name, width, open, sign } of layers) {
  test(`at ${width} pixels, “Back” closes ${name} on the first page, and the next one leaves the app`, async () => {
    const { page } = await openPage(`${service.url}/#plan`, { width })
    await open(page)
    await sign(page).waitFor()
    await page.goBack()
    await sign(page).waitFor({ state: 'hidden' })
    await expect.poll(() => page.evaluate(() => history.state.index)).toBe(0)
    await page.goBack()
    expect(page.url()).toBe('about:blank')
  })
}

test('“Back” closes one layer after the other; then “Forward” leads where it led before', async () => {
  const { page } = await openPage(`${service.url}/#library`, { width: 390 })
  const hash = () => new URL(page.url()).hash
  await button(page, 'Tea first').click()
  await button(page, 'Edit Text').click()
  await button(page, 'Open assistant').click()
  const chat = page.getByRole('dialog', { name: 'Assistant' })
  await chat.getByRole('textbox').fill('Five bird calls')
  await page.goBack()
  await chat.waitFor({ state: 'hidden' })
  await button(page, 'Close tools').waitFor()
  await page.goBack()
  await button(page, 'Close tools').waitFor({ state: 'hidden' })
  await expect.poll(hash).toBe('#studio')

  await page.goBack()
  await button(page, 'Activity').click()
  await page.keyboard.press('Escape')
  await expect.poll(() => page.evaluate(() => history.state.index)).toBe(0)
  await page.goForward()
  await expect.poll(hash).toBe('#studio')
  await page.reload()
  await button(page, 'Open assistant').click()
  expect(await chat.getByRole('textbox').inputValue()).toBe('Five bird calls')
})

test('help beside a field opens over its dialog, which stays as it is', async () => {
  const { page } = await openPage(`${service.url}/#plan`)
  await typeInDialog(page)
  await page
    .getByRole('button', { name: /^Info: / })
    .first()
    .click()
  await page.getByRole('link', { name: 'Learn more' }).click()
  await page.getByRole('dialog', { name: 'Help' }).getByRole('heading', { level: 1 }).waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog', { name: 'Help' }).waitFor({ state: 'detached' })
  expect(await typed(page).inputValue()).toBe('Five bird calls')
})

test('a text about the program leads back to where it was opened, and what was found out there stays', async () => {
  const { page } = await openPage(service.url)
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('tab', { name: 'About' }).click()
  await page.getByRole('button', { name: 'Check now' }).click()
  const result = page.getByText('You can check for updates on the computer.')
  await result.waitFor()
  for (const leave of [() => page.goBack(), () => page.getByRole('article').getByRole('button').click()]) {
    await page.getByRole('button', { name: 'Privacy' }).click()
    await result.waitFor({ state: 'hidden' })
    await leave()
    await result.waitFor()
  }
  await page.goBack()
  await page.getByRole('textbox', { name: 'TikTok link, niche or idea' }).waitFor()
})

/** Lists with posts that open, and a choice that such a list has to keep. */
const lists: { from: string; choose: string; chosen: string; post: string }[] = [
  {
    from: '#published-library',
    choose: '.sent-filter:has-text("Live")',
    chosen: '.sent-filter:has-text("Live")[aria-pressed=true]',
    post: '.sent-row h3 button',
  },
  {
    from: '#results',
    choose: 'th button:has-text("Views")',
    chosen: 'th[aria-sort=descending]:has-text("Views")',
    post: 'button.result-post-title',
  },
]
test.each(lists)(
  '“Back” leads to a post again, and then to $from as it was left; “Forward” and a reload keep the post',
  async ({ from, choose, chosen, post }) => {
    const { page } = await openPage(`${service.url}/${from}`, { height: 400 })
    const result = page.getByRole('heading', { name: 'All channels confirmed' })
    const scrolled = () => page.evaluate(() => scrollY)
    await page.locator(choose).click()
    await page.locator(chosen).waitFor()
    await page.locator(post).nth(5).scrollIntoViewIfNeeded()
    const left = await scrolled()
    expect(left).toBeGreaterThan(0)
    await page.locator(post).nth(5).click()
    await result.waitFor()
    await page.keyboard.press('Control+,')
    await result.waitFor({ state: 'detached' })
    await page.goBack()
    await result.waitFor()
    await page.goBack()
    await page.locator(chosen).waitFor()
    await expect.poll(scrolled).toBe(left)
    await page.goForward()
    await result.waitFor()
    await page.reload()
    await result.waitFor()
  },
)

test.each([1440, 900])('“Back” clicked twice in an editor %i px wide leads back once', async (width) => {
  const { page } = await openPage(service.url, { width })
  await page.getByRole('button', { name: 'Posts', exact: true }).click()
  await page.getByRole('button', { name: 'Tea first' }).first().click()
  const editor = page.locator('.editor')
  await editor.getByRole('button', { name: 'Back', exact: true }).dblclick()
  await editor.waitFor({ state: 'detached' })
  // What has taken its place there would lead home.
  await page.getByRole('heading', { name: 'Posts', exact: true }).waitFor()
  expect(page.url()).toContain('#library')
})

test('“Back” from another page leads to the video again', async () => {
  const { page } = await openPage(`${service.url}/#library`)
  await button(page, 'Tea first').click()
  await button(page, 'Export').click()
  await page.getByRole('menuitem', { name: /^Create video/ }).click()
  const timeline = page.getByRole('region', { name: 'Timeline' })
  await timeline.waitFor()
  await button(page, 'Settings').click()
  await timeline.waitFor({ state: 'detached' })
  await page.goBack()
  await timeline.waitFor()
  // Many people click twice.
  await button(page, 'Back to editor').dblclick()
  await timeline.waitFor({ state: 'detached' })
  await button(page, 'Export').click()
  await page.getByRole('menuitem', { name: /^Create video/ }).waitFor()
})

test('an address typed in a used window opens its page, and “Back” leads to the one before', async () => {
  const { page } = await openPage(service.url)
  const heading = (name: RegExp) => page.getByRole('heading', { name, level: 1 })
  await button(page, 'Plan').click()
  await heading(/^Plan/).waitFor()
  await page.goto(`${service.url}/?again#settings`)
  await page.getByRole('tab', { name: 'AI providers' }).click()
  await page.reload()
  await page.getByRole('tab', { name: 'AI providers', selected: true }).waitFor()
  await page.goBack()
  await heading(/^Plan/).waitFor()
})
