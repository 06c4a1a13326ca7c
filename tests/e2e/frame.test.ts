import type { Route } from 'playwright'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { closeBrowser, forgetFiles, type OpenOptions, openPage } from '../support/open-page.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService
const complaints: string[][] = []

beforeAll(async () => {
  service = await startService()
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})
afterEach(() => {
  expect(complaints.splice(0).flat()).toEqual([])
})

async function open(route = '', options?: OpenOptions) {
  const opened = await openPage(`${service.url}/${route}`, options)
  complaints.push(opened.complaints)
  return opened.page
}

async function saveDraft(title: string, workspace = 'main'): Promise<void> {
  const slides = [
    { title, body: '' },
    { title: 'And then', body: '' },
  ]
  const { status, body } = await service.request('/api/drafts', { body: { title, slides }, workspace })
  expect(status, JSON.stringify(body)).toBeLessThan(300)
}

async function makeBrand(name: string): Promise<string> {
  const { body } = await service.request('/api/workspaces', { body: { name } })
  return body.workspace.id
}

test('a person sees their slideshows, and at once those that another window saves', async () => {
  await saveDraft('Five quiet habits')
  const page = await open()
  await page.getByRole('button', { name: 'Five quiet habits' }).waitFor()

  const other = await open()
  await other.getByRole('button', { name: 'Five quiet habits' }).waitFor()
  await other.evaluate(async () => {
    const slides = [{ title: 'Cold water', body: '' }]
    await fetch('/api/drafts', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ title: 'Cold water', slides }),
    })
  })
  await page.getByRole('button', { name: 'Cold water' }).waitFor({ timeout: 10_000 })
})

test('two windows edit one slideshow in turns, and both edits stay', async () => {
  await saveDraft('Tea')
  const [first, second] = [await open(), await open()]
  for (const page of [first, second]) await page.getByRole('button', { name: 'Tea' }).click()
  await first.getByRole('textbox', { name: 'Heading' }).fill('Green tea')
  const heading = second.getByRole('textbox', { name: 'Heading' })
  await expect.poll(() => heading.textContent()).toBe('Green tea')

  await second.getByRole('textbox', { name: 'Text', exact: true }).fill('At dawn')
  await expect
    .poll(() => first.getByRole('textbox', { name: 'Text', exact: true }).textContent())
    .toBe('At dawn')
  expect(await first.getByRole('textbox', { name: 'Heading' }).textContent()).toBe('Green tea')

  // Undo takes back what was written here, not what came from there.
  await first.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(() => heading.textContent()).toBe('Tea')
  expect(await second.getByRole('textbox', { name: 'Text', exact: true }).textContent()).toBe('At dawn')
})

test('two windows type in one slideshow at the same time, and nobody loses a word', async () => {
  await saveDraft('Coffee')
  const [first, second] = [await open(), await open()]
  const field = (page: typeof first, name: string) => page.getByRole('textbox', { name, exact: true })
  for (const page of [first, second]) await page.getByRole('button', { name: 'Coffee' }).click()
  await Promise.all([field(first, 'Heading').fill('Black coffee'), field(second, 'Text').fill('At dawn')])
  const texts = (page: typeof first) =>
    Promise.all(['Heading', 'Text'].map((name) => field(page, name).textContent()))
  for (const page of [first, second]) {
    await expect.poll(() => texts(page)).toEqual(['Black coffee', 'At dawn'])
  }

  await Promise.all([
    field(first, 'Heading').fill('Iced coffee'),
    field(second, 'Heading').fill('Hot coffee'),
  ])
  const stored = async () => {
    const { body } = await service.request('/api/state')
    return body.drafts.map(({ slides }: { slides: { title: string }[] }) => slides[0]?.title)
  }
  await expect.poll(stored).toEqual(expect.arrayContaining(['Iced coffee', 'Hot coffee']))
  expect((await texts(first))[0]).toBe('Iced coffee')
  expect((await texts(second))[0]).toBe('Hot coffee')
  // The browser itself reports that the service refused to replace the other window's words.
  expect(complaints.splice(0).flat().join()).toMatch(/^(Failed to load .*409 \(Conflict\),?)+$/)
})

test('every page is reached by rail, keyboard and address, and the way back is kept', async () => {
  const page = await open()
  const current = page.getByRole('navigation', { name: 'Main navigation' }).locator('[aria-current=page]')
  const heading = page.getByRole('heading', { level: 1 })
  await page.getByRole('button', { name: 'Results' }).click()
  await expect.poll(() => heading.textContent()).toMatch(/^Results/)
  expect(await current.textContent()).toBe('Results')

  await page.keyboard.press('Control+5')
  await expect.poll(() => heading.textContent()).toMatch(/^Plan/)
  await page.keyboard.press('Control+,')
  await expect.poll(() => heading.textContent()).toBe('Settings')

  await page.getByRole('button', { name: 'Back' }).click()
  await expect.poll(() => heading.textContent()).toMatch(/^Plan/)
  await page.goBack()
  await expect.poll(() => heading.textContent()).toMatch(/^Results/)
  await page.goForward()
  await expect.poll(() => heading.textContent()).toMatch(/^Plan/)

  await page.reload()
  await expect.poll(() => heading.textContent()).toMatch(/^Plan/)
  expect(await page.getByRole('button', { name: 'Forward' }).isEnabled()).toBe(true)

  await page.evaluate(() => {
    location.hash = '#discover'
  })
  await expect.poll(() => current.textContent()).toBe('Discover')
  await expect.poll(() => page.getByRole('button', { name: 'Forward' }).isEnabled()).toBe(false)
})

test('a page asked for while the app still starts is the one that opens', async () => {
  const page = await open()
  await page.getByRole('navigation').first().waitFor()
  const { promise: asked, resolve: ask } = Promise.withResolvers<void>()
  await page.route('**/api/mobile-session', async (route) => {
    await asked
    await route.continue()
  })
  const starting = page.waitForRequest('**/api/mobile-session')
  await page.reload()
  await starting
  await page.evaluate(() => {
    location.hash = '#settings?section=about'
  })
  ask()
  await page.getByRole('heading', { name: 'Setup & tour' }).waitFor()
})

test('the language changes in place and is still there after a reload', async () => {
  const page = await open()
  await page.getByRole('button', { name: 'New slideshow' }).waitFor()
  await page.evaluate(() => Object.assign(window, { sameWindow: true }))

  await page.getByText('DE', { exact: true }).click()
  await page.getByRole('button', { name: 'Neue Slideshow' }).waitFor()
  expect(await page.evaluate(() => [document.documentElement.lang, 'sameWindow' in window])).toEqual([
    'de',
    true,
  ])
  const texts = await page.locator('#root').innerText()
  for (const english of ['Home', 'Discover', 'Posts', 'Settings', 'Search', 'Today'])
    expect(texts).not.toContain(english)

  await page.reload()
  await page.getByRole('button', { name: 'Planen', exact: true }).click()
  const monday = page.locator('.plan-day h3').first()
  await expect.poll(() => monday.innerText()).toMatch(/^Mo\s/)
  // The service may be away just then.
  await forgetFiles(page)
  await page.route(/\/assets\//, (route) => route.abort())
  const refused = page.waitForEvent('requestfailed')
  await page.getByText('EN', { exact: true }).click()
  await refused
  await page.unroute(/\/assets\//)
  await expect.poll(() => monday.innerText(), { timeout: 10_000 }).toMatch(/^Mon\s/)
  const others = complaints
    .splice(0)
    .flat()
    .filter((text) => !text.includes('ERR_FAILED'))
  expect(others).toEqual([])
})

test('another brand brings its own slideshows, and each brand keeps its page', async () => {
  await saveDraft('Five quiet habits')
  const page = await open('', { desktop: true })
  await page.getByRole('button', { name: 'Five quiet habits' }).first().waitFor()
  await page.getByRole('button', { name: 'Results' }).click()

  // It may be made on a phone meanwhile.
  const brands = page.getByRole('navigation', { name: 'Brands' }).getByRole('button')
  await saveDraft('Northern lights', await makeBrand('Nordlicht'))
  const isOffered = async () => {
    await brands.click()
    const count = await page.getByRole('menuitemradio', { name: 'Nordlicht' }).count()
    await page.keyboard.press('Escape')
    return count === 1
  }
  await expect.poll(isOffered, { timeout: 20_000 }).toBe(true)

  // By keyboard: open the menu, type the first letter, choose.
  await brands.focus()
  await page.keyboard.press('Enter')
  await page.getByRole('menuitemradio', { name: 'Nordlicht' }).waitFor()
  await page.keyboard.press('n')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Northern lights' }).waitFor()
  expect(await page.getByRole('button', { name: 'Five quiet habits' }).count()).toBe(0)

  // A window keeps its brand, whatever another one opens. A new one begins where somebody was last.
  const other = await open('', { desktop: true, profile: page.context() })
  await other.getByRole('button', { name: 'Northern lights' }).waitFor()
  await other.getByRole('navigation', { name: 'Brands' }).getByRole('button').click()
  await other.getByRole('menuitemradio', { name: 'My brand' }).click()
  await other.getByRole('button', { name: 'Five quiet habits' }).first().waitFor()
  await page.reload()
  await page.getByRole('button', { name: 'Northern lights' }).waitFor()
  await brands.click()
  await page.getByRole('menuitemradio', { name: 'My brand' }).click()
  await expect.poll(() => page.getByRole('heading', { level: 1 }).textContent()).toMatch(/^Results/)
})

test('a new brand is named, may connect its channels, and comes to the front', async () => {
  const page = await open('', { desktop: true })
  await page.getByRole('navigation', { name: 'Brands' }).getByRole('button').click()
  await page.getByRole('menuitem', { name: 'New brand' }).click()
  await page.getByRole('textbox', { name: 'Name' }).fill('Morgenrot')
  await page.getByRole('textbox', { name: 'Website' }).fill('www.morgenrot.example')
  // The page reads its brands anew now and then, too.
  const onCreating = (answer: (route: Route) => Promise<void>) => {
    let isAnswered = false
    return page.route('**/api/workspaces', (route) => {
      if (isAnswered || route.request().method() !== 'POST') return route.fallback()
      isAnswered = true
      return answer(route)
    })
  }
  // The service makes the brand, and its answer is lost.
  await onCreating((route) => route.fetch().then(() => route.abort()))
  await page.getByRole('button', { name: 'Create brand' }).click()
  await page.getByText('Can’t reach Radarez on your Mac').waitFor()
  expect(complaints.splice(0).flat()).toEqual(['Failed to load resource: net::ERR_FAILED'])
  await page.getByRole('button', { name: 'Create brand' }).click()
  await page.getByRole('dialog', { name: 'Connect channels' }).waitFor()
  const { workspaces } = (await service.request('/api/workspaces')).body
  expect(workspaces.filter(({ name }: { name: string }) => name === 'Morgenrot')).toHaveLength(1)
  await page.getByRole('button', { name: 'Done' }).click()
  await page.getByRole('button', { name: 'Morgenrot' }).waitFor()
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)

  // One that arrives after its dialog was closed opens none over what its person does now.
  const answer = Promise.withResolvers<void>()
  await onCreating((route) => answer.promise.then(() => route.continue()))
  const brands = page.getByRole('navigation', { name: 'Brands' }).getByRole('button')
  await brands.click()
  await page.getByRole('menuitem', { name: 'New brand' }).click()
  await page.getByRole('textbox', { name: 'Name' }).fill('Abendrot')
  await page.getByRole('button', { name: 'Create brand' }).click()
  await page.keyboard.press('Escape')
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
  answer.resolve()
  await brands.click()
  await page.getByRole('menuitemradio', { name: 'Abendrot' }).waitFor()
  expect(await page.getByRole('dialog').count()).toBe(0)

  // When the brands can't be read, there is nothing to close but the way on.
  const refusal = { status: 500, json: { error: 'The library is busy.' } }
  await page.route('**/api/workspaces', (route) => route.fulfill(refusal))
  await page.reload()
  await page.getByText('The library is busy.').waitFor()
  expect(await page.getByRole('button').allTextContents()).toEqual(['Try again'])
})

test('the palette finds slideshows and pages by keyboard, and gives the focus back', async () => {
  await saveDraft('Cold water at dawn')
  const page = await open()
  await page.getByRole('button', { name: 'Cold water at dawn' }).waitFor()
  const search = page.getByRole('button', { name: 'Search' })
  await search.focus()
  await page.keyboard.press('Control+k')
  await page.getByRole('combobox').fill('dawn')
  await page.getByRole('option', { name: 'Cold water at dawn' }).waitFor()
  await page.keyboard.press('Control+6')
  await page.keyboard.press('Escape')
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
  expect(await search.evaluate((element) => element === document.activeElement)).toBe(true)
  expect(new URL(page.url()).hash).toBe('#workspace')

  await page.keyboard.press('Control+k')
  await page.getByRole('combobox').fill('templ')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.getByRole('heading', { level: 1 }).textContent()).toBe('Templates')
})

test('what is typed while the palette still loads is searched for, and opens nothing that nobody has seen', async () => {
  await saveDraft('A walk at noon')
  const page = await open()
  const { promise: loaded, resolve: load } = Promise.withResolvers<void>()
  await forgetFiles(page)
  // It loads with the other small dialogs.
  await page.route('**/dialogs-*.js', (route) => loaded.then(() => route.continue()))
  await page.reload()
  await page.getByRole('button', { name: 'A walk at noon' }).waitFor()
  const isLoading = page.waitForRequest('**/dialogs-*.js')
  await page.keyboard.press('Control+k')
  await isLoading
  await page.keyboard.type('a walk at')
  await page.keyboard.press('Enter')
  load()
  await page.getByRole('combobox').waitFor()
  await page.keyboard.type(' noon')
  expect(await page.getByRole('combobox').inputValue()).toBe('a walk at noon')
  await page.keyboard.press('Enter')
  await page.locator('.editor-head').getByRole('button', { name: 'A walk at noon', exact: true }).waitFor()
})

test('keys pressed while the publishing panel still loads leave the slide as it is, and Escape takes the press back', async () => {
  await saveDraft('A walk in the rain')
  const page = await open()
  const { promise: loaded, resolve: load } = Promise.withResolvers<void>()
  await forgetFiles(page)
  await page.route('**/PublishingPanel*', (route) => loaded.then(() => route.continue()))
  await page.reload()
  await page.getByRole('button', { name: 'A walk in the rain' }).first().click()
  const publish = page.getByRole('button', { name: /^Publish(?!ed)/ }).last()
  await publish.click()
  await page.keyboard.type('text')
  await page.keyboard.press('Escape')
  load()
  await publish.click()
  await page.getByRole('dialog').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(await page.getByRole('button', { name: /^Undo/ }).isDisabled()).toBe(true)
})

test('on a phone the tabs lead to the pages and the sheet to the brands', async () => {
  await makeBrand('Seaside')
  const page = await open('', { desktop: true, width: 390, height: 844 })
  await page.getByRole('navigation', { name: 'Navigation' }).getByRole('button', { name: 'Plan' }).click()
  await expect.poll(() => page.getByRole('heading', { level: 1 }).textContent()).toMatch(/^Plan/)
  await page.getByRole('button', { name: /^Switch brand/ }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Seaside' }).click()
  await page.getByRole('button', { name: 'Switch brand: Seaside' }).waitFor()
  expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(390)
})

test('a page that fails every time keeps nobody from the others', async () => {
  const { page } = await openPage(`${service.url}/`)
  await page.route('**/api/formats', (route) => route.fulfill({ json: { formats: [{ id: 'sf-1' }] } }))
  await page
    .getByRole('navigation', { name: 'Navigation' })
    .getByRole('button', { name: 'Templates' })
    .click()
  await page.getByRole('button', { name: 'Reload app' }).click()
  await page.getByRole('textbox', { name: 'TikTok link, niche or idea' }).waitFor()
})
