import type { Page, Route } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService
beforeAll(async () => {
  service = await startService()
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})

/** The service does what it is asked for; its answer waits, or is lost until `found`. */
async function answersOf(page: Page, path: string) {
  const names: (string | undefined)[] = []
  const held = Promise.withResolvers<void>()
  const answers = { names, isLost: true, arrive: held.resolve }
  await page.route(`**/api/${path}`, async (route) => {
    names.push(route.request().headers()['x-radarez-request'])
    const response = await route.fetch()
    if (answers.isLost) return route.abort('connectionreset')
    await held.promise
    await route.fulfill({ response })
  })
  return answers
}

const drafts = async () =>
  (await service.request('/api/state')).body.drafts.map(({ title }: { title: string }) => title)

test('whoever asks the assistant again after a lost answer gets the same one, and one slideshow', async () => {
  await service.request('/api/drafts', { body: { title: 'Abend', slides: [{ title: 'Abend' }] } })
  const { page } = await openPage(service.url, { locale: 'de' })
  const chat = page.getByRole('dialog', { name: 'Assistent' })
  const again = chat.getByRole('button', { name: 'Erneut versuchen' })
  const say = async (text: string) => {
    await chat.getByRole('textbox').fill(text)
    await page.keyboard.press('Enter')
  }
  await page.getByRole('button', { name: 'Assistent öffnen' }).click()

  const turns = await answersOf(page, 'agent/turn')
  await say('Was kannst du für mich tun?')
  await again.waitFor()
  turns.isLost = false
  turns.arrive()
  // Also for a page that is loaded anew in between.
  await page.reload()
  await page.getByRole('button', { name: 'Assistent öffnen' }).click()
  await again.click()
  await chat.getByText('Was soll ich für dich erledigen?').waitFor()
  expect(new Set(turns.names).size).toBe(1)

  await page.unroute('**/api/agent/turn')
  const args = { idea: 'Fünf ruhige Gewohnheiten am Morgen', templateId: 'money-habits' }
  const actions = [{ type: 'slideshow.create', label: 'Anlegen', args }]
  await page.route('**/api/agent/turn', (route) => route.fulfill({ json: { reply: 'Gern.', actions } }))
  const made = await answersOf(page, 'templates/apply')
  await say('Mach eine Slideshow')
  await again.waitFor()
  made.isLost = false
  const lost = made.names.length
  await again.click()
  // Whoever has turned to another slideshow by then is not called back from it.
  await expect.poll(() => made.names.length).toBeGreaterThan(lost)
  await page.getByRole('button', { name: 'Beiträge', exact: true }).click()
  await page.getByRole('button', { name: /Abend/ }).first().click()
  await page.locator('.editor-head').getByRole('button', { name: 'Abend', exact: true }).waitFor()
  made.arrive()
  await chat.getByText('unter Entwürfe gespeichert').waitFor()
  await page.locator('.editor-head').getByRole('button', { name: 'Abend', exact: true }).waitFor()
  expect(new Set(made.names).size).toBe(1)
  expect(await drafts()).toHaveLength(2)
})

test('the assistant means the slides that it was shown, though another window removed one while it looked', async () => {
  const slides = ['Eins', 'Zwei', 'Drei'].map((title) => ({ title }))
  const { body: draft } = await service.request('/api/drafts', { body: { title: 'Mittag', slides } })
  const titles = async () =>
    (await service.request(`/api/drafts/${draft.id}`)).body.slides.map(
      ({ title }: { title: string }) => title,
    )
  const { page } = await openPage(`${service.url}/#studio?draft=${draft.id}`, { locale: 'de' })
  const second = page.getByRole('button', { name: 'Slide 2', exact: false }).first()
  await second.waitFor()
  const looked = Promise.withResolvers<void>()
  const isLooking = page.waitForRequest('**/api/automations')
  await page.route('**/api/automations', async (route) => {
    await looked.promise
    await route.continue()
  })
  const changes = [{ slide: 1, title: 'Neu' }]
  const actions = [{ type: 'editor.setTexts', label: 'Texte', args: { changes } }]
  await page.route('**/api/agent/turn', (route) => route.fulfill({ json: { reply: 'Gern.', actions } }))
  await page.getByRole('button', { name: 'Assistent öffnen' }).click()
  await page.getByRole('dialog', { name: 'Assistent' }).getByRole('textbox').fill('Ändere die erste')
  await page.keyboard.press('Enter')
  await isLooking
  const fewer = { ...draft, basedOn: draft.updatedAt, slides: draft.slides.slice(1) }
  expect((await service.request('/api/drafts', { body: fewer })).status).toBe(200)
  await page.getByRole('button', { name: 'Slide 3 bearbeiten' }).waitFor({ state: 'detached' })
  looked.resolve()
  await expect.poll(titles).toEqual(['Neu', 'Drei'])
  // What it proposes goes with the page, too.
  await page.getByRole('button', { name: 'Neu', exact: true }).click()
  await page.getByRole('button', { name: 'Formuliere die Texte stärker und kürzer' }).waitFor()
  await page.getByRole('button', { name: 'Start', exact: true }).click()
  await page.getByRole('button', { name: 'Finde virale Ideen für meine Nische' }).waitFor()
})

test('whoever writes on while the assistant opens pages goes on writing to it', async () => {
  const { page } = await openPage(service.url)
  const idea = { idea: 'Five bike locks that hold' }
  const opened = [
    [{ type: 'navigate', args: { page: 'plan' } }, page.locator('[data-page=plan]')],
    [{ type: 'slideshow.create', args: idea }, page.getByLabel('What is your slideshow about?')],
    [
      { type: 'slideshow.create', args: { ...idea, templateId: 'money-habits' } },
      page.locator('.editor-head'),
    ],
  ] as const
  await page.getByRole('button', { name: 'Open assistant' }).click()
  const field = page.getByRole('dialog', { name: 'Assistant' }).getByRole('textbox')
  for (const [action, shown] of opened) {
    const actions = [{ label: 'Open', ...action }]
    await page.route('**/api/agent/turn', (route) => route.fulfill({ json: { reply: 'Sure.', actions } }))
    await field.fill('Go on')
    await page.keyboard.press('Enter')
    await page.keyboard.type('and ')
    await shown.waitFor()
    await page.getByRole('button', { name: 'New', exact: true }).waitFor()
    await page.keyboard.type('more')
    expect(await field.inputValue()).toBe('and more')
  }
  // A page that its person calls by keyboard takes the keys.
  await page.keyboard.press('ControlOrMeta+1')
  await page.locator('main:focus[data-page=workspace]').waitFor()
})

test('a half filled form of the assistant waits for whoever comes back to a page that was loaded anew', async () => {
  const { page } = await openPage(service.url, { locale: 'de' })
  const field = { id: 'a', label: 'Name des Salons', type: 'text', options: [], value: '', placeholder: '' }
  const ask = { id: 'ask', title: 'Dein Salon', submit: '', fields: [field] }
  await page.route('**/api/agent/turn', (route) => route.fulfill({ json: { reply: 'Gern.', ask } }))
  await page.getByRole('button', { name: 'Assistent öffnen' }).click()
  await page.getByRole('dialog', { name: 'Assistent' }).getByRole('textbox').fill('Richte alles ein')
  await page.keyboard.press('Enter')
  await page.getByLabel('Name des Salons').fill('Mira')
  await page.reload()
  await page.getByRole('button', { name: 'Assistent öffnen' }).click()
  expect(await page.getByLabel('Name des Salons').inputValue()).toBe('Mira')
})

test('variants of two ideas that are being written go on after a reload, each written once', async () => {
  const before = await drafts()
  const { page } = await openPage(service.url, { locale: 'de' })
  const texts: (string | undefined)[] = []
  const isLate = (route: Route) => route.request().postDataJSON().hookStyle === 'statement'
  let late = 0
  await page.route('**/api/studio/generate', async (route) => {
    texts.push(route.request().headers()['x-radarez-request'])
    if (!isLate(route) || late === 2) return route.continue()
    await route.fetch()
    late++
  })
  for (const time of ['Morgen', 'Abend']) {
    await page.getByRole('button', { name: 'Start', exact: true }).click()
    await page
      .getByRole('textbox', { name: 'TikTok-Link, Nische oder Idee' })
      .fill(`Fünf ruhige Gewohnheiten am ${time}`)
    await page.keyboard.press('Enter')
    // Phones put a space after each word.
    await page.getByRole('textbox', { name: /^Worum geht es/ }).press('End')
    await page.keyboard.type(' ')
    const adjust = page.getByRole('button', { name: /Anpassen/ })
    if ((await adjust.getAttribute('aria-expanded')) === 'false') await adjust.click()
    await page.getByRole('switch', { name: /3 Varianten/ }).check()
    await page.getByRole('radio', { name: 'Nur Text' }).click()
    await page.getByRole('button', { name: '3 Varianten erstellen' }).click()
  }
  await expect.poll(() => late).toBe(2)
  await page.reload()
  await expect.poll(async () => (await drafts()).length - before.length).toBe(6)
  expect(texts.length).toBeGreaterThan(6)
  expect(new Set(texts).size).toBe(6)
})
