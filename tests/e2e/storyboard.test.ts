import { join } from 'node:path'
import { afterAll, afterEach, expect, test } from 'vitest'
import { openDocumentStore } from '../../server/core/document-store.ts'
import type { Storyboard } from '../../src/models/storyboard/storyboard-cards.ts'
import { freePort } from '../support/free-port.ts'
import { closeBrowser, newProfile, openPage } from '../support/open-page.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService | undefined
afterEach(() => service?.stop())
afterAll(closeBrowser)

/** One after the other, at one address: on another port, the window reads all of the interface's code anew. */
const PORT = String(await freePort())
const startHere = () => startService({ env: { PORT } })

test('a storyboard in two windows keeps the words of both, though the service goes and a window closes', async () => {
  service = await startHere()
  const { url, data } = service
  const { body } = await service.request('/api/storyboards', {
    body: { brief: { topic: 'Fünf ruhige Gewohnheiten am Morgen', language: 'de' } },
  })
  const path = `/api/storyboards/${body.storyboard.id}`
  const titles = async () =>
    (await service?.request(path))?.body.storyboard.slides.map(({ title }: { title: string }) => title)

  const profile = await newProfile()
  const open = async () => {
    const { page } = await openPage(url, { locale: 'de', width: 1100, height: 800, profile })
    await page
      .getByRole('textbox', { name: 'TikTok-Link, Nische oder Idee' })
      .fill('Drei Fehler beim Kaffeekochen, die ich gemacht habe')
    await page.keyboard.press('Enter')
    await page.getByRole('button', { name: 'Weiter planen' }).click()
    return { page, title: (n: number) => page.getByRole('textbox', { name: `Text auf Slide ${n}` }) }
  }
  const [one, other] = [await open(), await open()]
  await one.title(1).fill('Vom ersten Fenster')
  await other.title(2).fill('Vom zweiten Fenster')
  for (const { title } of [one, other]) {
    await expect.poll(() => title(1).inputValue()).toBe('Vom ersten Fenster')
    await expect.poll(() => title(2).inputValue()).toBe('Vom zweiten Fenster')
  }

  await service.kill()
  await one.title(3).fill('Ohne Dienst')
  await other.title(4).fill('Ohne Dienst und Fenster')
  for (const { page } of [one, other]) await page.getByText('Offline – wird gespeichert').waitFor()
  await other.page.close()
  service = await startService({ data, env: { PORT: new URL(url).port } })
  await expect
    .poll(async () => (await titles())?.slice(0, 4), { timeout: 30_000 })
    .toEqual([
      ...['Vom ersten Fenster', 'Vom zweiten Fenster'],
      ...['Ohne Dienst', 'Ohne Dienst und Fenster'],
    ])

  // Removed by mistake, slides come back with their words, one after the other.
  const all = await titles()
  for (const left of [all.toSpliced(1, 1), all.toSpliced(1, 2)]) {
    await one.page.getByRole('button', { name: 'Mehr zu Slide 2' }).click()
    await one.page.getByRole('menuitem', { name: 'Entfernen' }).click()
    await expect.poll(titles).toEqual(left)
  }
  for (const back of [all.toSpliced(1, 1), all]) {
    await one.page.getByRole('button', { name: 'Rückgängig' }).click()
    await expect.poll(titles).toEqual(back)
  }

  // So do own words that the AI replaced: those of several slides, and whole storyboards that were planned anew.
  for (const n of [2, 3]) {
    await one.page.getByRole('button', { name: `Slide ${n} neu schreiben` }).click()
    await expect.poll(async () => (await titles())?.[n - 1]).not.toBe(all[n - 1])
  }
  for (const back of [all.toSpliced(1, 1, expect.any(String)), all]) {
    await one.page.getByRole('button', { name: 'Rückgängig' }).click()
    await expect.poll(titles).toEqual(back)
  }
  for (const audience of ['Menschen mit alten Kannen', 'Menschen mit neuen Kannen']) {
    const before = await one.title(2).inputValue()
    await one.page.getByRole('button', { name: 'Anpassen' }).click()
    await one.page.getByRole('textbox', { name: 'Für wen?' }).fill(audience)
    await one.page.keyboard.press('Escape')
    await one.page.getByRole('button', { name: 'Storyboard neu planen' }).click()
    await expect.poll(() => one.title(2).inputValue()).not.toBe(before)
    await one.title(2).fill(audience)
  }
  for (const back of ['Menschen mit alten Kannen', all[1]]) {
    await one.page.getByRole('button', { name: 'Rückgängig' }).click()
    await expect.poll(() => one.title(2).inputValue()).toBe(back)
  }
  expect((await service.request(path)).body.storyboard.status).toBe('draft')

  await service.request(`${path}/approve`, { body: {} })
  await service.request('/api/public-adapt', {
    body: { storyboardId: body.storyboard.id, idea: 'Gebaut', generateImages: true, language: 'de' },
    headers: { Origin: url },
  })
  await one.page.getByRole('button', { name: 'Entwurf ansehen' }).waitFor()
  expect(await one.page.getByRole('button', { name: 'Freigeben und bauen' }).count()).toBe(0)

  await service.request(`${path}/discard`, { body: {} })
  await one.page.getByRole('button', { name: 'Storyboard neu planen' }).waitFor()
  expect(await one.page.getByRole('button', { name: 'Freigeben und bauen' }).isDisabled()).toBe(true)
})

test('whoever takes back a slide that was written anew keeps what they wrote in its other text variant', async () => {
  service = await startHere()
  const { body } = await service.request('/api/storyboards', {
    body: { brief: { topic: 'Fünf ruhige Gewohnheiten am Morgen', language: 'de' } },
  })
  const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
  const planned = store.get<Storyboard>('storyboard', body.storyboard.id)!
  const other = { title: 'Zweite Fassung', body: '', imageIdea: '', variant: 1 as const }
  store.put('storyboard', { ...planned, slides: planned.slides.map((card) => ({ ...card, other })) })
  store.close()

  const { page } = await openPage(service.url, { locale: 'de', width: 1100, height: 800 })
  await page
    .getByRole('textbox', { name: 'TikTok-Link, Nische oder Idee' })
    .fill('Drei Fehler beim Kaffeekochen, die ich gemacht habe')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Weiter planen' }).click()
  const title = page.getByRole('textbox', { name: 'Text auf Slide 2' })
  const before = await title.inputValue()
  await page.getByRole('button', { name: 'Slide 2 neu schreiben' }).click()
  await expect.poll(() => title.inputValue()).not.toBe(before)
  await page.getByText('Variante 2', { exact: true }).click()
  await title.fill('Von mir')
  await page.getByRole('button', { name: 'Rückgängig' }).click()
  await page.getByText('Variante 1', { exact: true }).click()
  await expect.poll(() => title.inputValue()).toBe(before)
  await page.getByText('Variante 2', { exact: true }).click()
  expect(await title.inputValue()).toBe('Von mir')
})

test('whoever goes a step back finds the wishes and the plan again, and pays for one', async () => {
  service = await startHere()
  const { page } = await openPage(service.url, { locale: 'de', width: 1100, height: 800 })
  // A page asks again for what takes long, under the same name.
  const plans = new Map<string | undefined, { brief: { audience: string } }>()
  await page.route('**/api/storyboards', (route) => {
    const request = route.request()
    plans.set(request.headers()['x-radarez-request'], request.postDataJSON())
    const refusal = { status: 503, json: { error: 'Gerade nicht.' } }
    return plans.size === 1 ? route.fulfill(refusal) : route.continue()
  })
  const back = page.getByRole('button', { name: 'Zurück' })
  const plan = page.getByRole('button', { name: 'Storyboard planen' })
  await page
    .getByRole('textbox', { name: 'TikTok-Link, Nische oder Idee' })
    .fill('Drei Fehler beim Kaffeekochen, die ich gemacht habe')
  await page.keyboard.press('Enter')
  await plan.click()
  await page.getByRole('alert').waitFor()
  await page.getByRole('button', { name: 'Anpassen' }).click()
  await page.getByRole('textbox', { name: 'Für wen?' }).fill('Menschen mit alten Kannen')
  await page.keyboard.press('Escape')
  await back.click()
  await plan.click()

  const title = page.getByRole('textbox', { name: 'Text auf Slide 2' })
  await title.fill('Von mir')
  await back.click()
  await plan.click()
  expect(await title.inputValue()).toBe('Von mir')
  expect([...plans.values()].slice(1)).toMatchObject([{ brief: { audience: 'Menschen mit alten Kannen' } }])

  // Whoever goes a step back while another plan is written is led to it.
  const { promise: written, resolve: write } = Promise.withResolvers<void>()
  await page.route('**/api/storyboards', async (route) => {
    await written
    await route.fallback()
  })
  const planAnew = page.getByRole('button', { name: 'Storyboard neu planen' })
  await page.getByRole('button', { name: 'Anpassen' }).click()
  await page.getByRole('textbox', { name: 'Tonfall' }).fill('locker')
  await page.keyboard.press('Escape')
  await planAnew.click()
  await page.getByText('Das Storyboard wird gerade geschrieben.').waitFor()
  await page.getByRole('button', { name: 'Zurück', exact: true }).click()
  await page.getByRole('button', { name: 'Ansehen' }).click()
  await page.getByText('Storyboard wird geschrieben …').waitFor()
  write()
  await planAnew.waitFor({ state: 'detached' })
  expect(plans.size).toBe(3)
  await title.fill('Von mir')

  // Also after another idea, whose plan is newer.
  const topic = page.getByRole('textbox', { name: 'Worum geht es in deiner Slideshow?' })
  for (const idea of [
    'Fünf ruhige Gewohnheiten am Morgen',
    'Drei Fehler beim Kaffeekochen, die ich gemacht habe',
  ]) {
    await back.click()
    await topic.fill(idea)
    await plan.click()
    await title.waitFor()
  }
  expect(await title.inputValue()).toBe('Von mir')
  expect(plans.size).toBe(4)

  // Far down on a phone, a refusal is told where its person looks.
  await page.setViewportSize({ width: 390, height: 700 })
  await page.route('**/card', (route) => route.fulfill({ status: 503, json: { error: 'Gerade nicht.' } }))
  await page.getByRole('button', { name: 'Slide 6 neu schreiben' }).click()
  await expect
    .poll(() => page.getByRole('alert').evaluate((banner) => banner.getBoundingClientRect().top))
    .toBeGreaterThanOrEqual(0)
})

test('whoever looks elsewhere or reloads while AI writes a storyboard comes back to it, and pays once', async () => {
  service = await startHere()
  const { page } = await openPage(service.url, { locale: 'de', width: 1100, height: 800 })
  let { promise: written, resolve: write } = Promise.withResolvers<void>()
  const paid = new Set<string | undefined>()
  await page.route(/api\/storyboards(\/[\w-]+\/card)?$/, async (route) => {
    paid.add(route.request().headers()['x-radarez-request'])
    const answer = async () => {
      const response = await route.fetch()
      await written
      await route.fulfill({ response })
    }
    // Whoever asked may have gone, and at the end the service, too.
    await answer().catch(() => {})
  })
  const elsewhereAndBack = async () => {
    await page
      .getByRole('navigation', { name: 'Navigation' })
      .getByRole('button', { name: 'Entdecken' })
      .click()
    await page.waitForURL(/discover/)
    await page.goBack()
  }
  await page
    .getByRole('textbox', { name: 'TikTok-Link, Nische oder Idee' })
    .fill('Drei Fehler beim Kaffeekochen, die ich gemacht habe')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Storyboard planen' }).click()
  await page.getByText('Das Storyboard wird gerade geschrieben.').waitFor()
  // What is added meanwhile is for the next plan, and asks for none.
  await page.getByRole('button', { name: 'Anpassen' }).click()
  await page.getByRole('textbox', { name: 'Für wen?' }).fill('Menschen mit alten Kannen')
  await page.keyboard.press('Escape')
  await elsewhereAndBack()
  const rail = page.getByRole('navigation', { name: 'Navigation' })
  await rail.getByRole('button', { name: 'Neue Slideshow' }).click()
  await page.getByRole('button', { name: 'Ansehen' }).click()
  await page.getByRole('button', { name: 'Freigeben und bauen' }).waitFor()
  await page.reload()
  await page.getByText('Das Storyboard wird gerade geschrieben.').waitFor()
  write()
  const title = page.getByRole('textbox', { name: 'Text auf Slide 2' })
  await title.fill('Von mir')
  await elsewhereAndBack()
  expect(await title.inputValue()).toBe('Von mir')
  await page.getByText('Brief geändert').waitFor()
  expect(paid.size).toBe(1)

  written = new Promise((resolve) => {
    write = resolve
  })
  await page.getByRole('button', { name: 'Slide 3 neu schreiben' }).click()
  await expect.poll(() => paid.size).toBe(2)
  await page.reload()
  await page.getByRole('button', { name: 'Verwerfen' }).click()
  await page.getByRole('button', { name: 'Rückgängig' }).click()
  await page.getByRole('button', { name: 'Weiter planen' }).click()
  const card = page.getByRole('listitem', { name: 'Slide 3' })
  await expect.poll(() => card.getAttribute('aria-busy')).toBe('true')
  write()
  await expect
    .poll(() => card.getByRole('textbox', { name: 'Text auf Slide' }).inputValue())
    .toMatch(/^Neu: /)
  expect(paid.size).toBe(2)
})

test('earlier storyboards that wait behind the last one are reached without discarding it, and by doing so', async () => {
  service = await startHere()
  const ids: string[] = []
  // The same idea, in other numbers.
  for (const slideCount of [5, 7]) {
    const brief = { topic: 'Übungen für den Nacken', language: 'de', slideCount }
    const { body } = await service.request('/api/storyboards', { body: { brief } })
    ids.push(body.storyboard.id)
  }
  const { page } = await openPage(service.url, { locale: 'de', width: 900, height: 600 })
  await page.getByRole('button', { name: 'Neue Slideshow' }).first().click()
  const last = page.locator('.storyboard-resume', { hasText: '7 Slides' })
  const earlier = page.locator('.storyboard-resume', { hasText: '5 Slides' })
  for (const shown of [earlier, last]) {
    await page.getByRole('button', { name: 'Anderes Storyboard' }).click()
    await shown.waitFor()
  }
  await page.getByRole('button', { name: 'Verwerfen' }).click()
  await earlier.waitFor()
  // Another window has had enough of that one, too.
  await service.request(`/api/storyboards/${ids[0]}/discard`, { body: {} })
  await earlier.waitFor({ state: 'detached' })
})

test('a storyboard that could not be discarded is still offered, and not called discarded', async () => {
  service = await startHere()
  await service.request('/api/storyboards', {
    body: { brief: { topic: 'Drei Fehler beim Dehnen', language: 'de' } },
  })
  const { page } = await openPage(service.url, { locale: 'de', width: 900, height: 600 })
  await page.route('**/discard', (route) => route.fulfill({ status: 507, json: { error: 'Kein Platz.' } }))
  await page.getByRole('button', { name: 'Neue Slideshow' }).first().click()
  await page.getByRole('button', { name: 'Verwerfen' }).click()
  await page.getByText('Kein Platz.').first().waitFor()
  await page.getByText(/„Drei Fehler beim Dehnen“ wartet/).waitFor()
  expect(await page.getByText(/ verworfen/).count()).toBe(0)
})

test('an idea that is planned in two languages at a time gets both storyboards, also after a reload', async () => {
  service = await startHere()
  const { page } = await openPage(service.url, { locale: 'de', width: 1100, height: 800 })
  const { promise: written, resolve: write } = Promise.withResolvers<void>()
  const paid = new Set<string | undefined>()
  await page.route('**/api/storyboards', async (route) => {
    paid.add(route.request().headers()['x-radarez-request'])
    await written
    await route.continue().catch(() => {})
  })
  await page
    .getByRole('textbox', { name: 'TikTok-Link, Nische oder Idee' })
    .fill('Drei Fehler beim Kaffeekochen, die ich gemacht habe')
  await page.keyboard.press('Enter')
  const plan = page.getByRole('button', { name: 'Storyboard planen' })
  const facts = page.getByText('Passend · 6 Slides · Englisch')
  await plan.click()
  await page.getByText('Das Storyboard wird gerade geschrieben.').waitFor()
  await page.getByRole('button', { name: 'Zurück' }).click()
  await page.getByRole('button', { name: /^Sprache für diesen Beitrag/ }).click()
  await page.getByRole('option', { name: 'English' }).click()
  await plan.click()
  await facts.waitFor()
  await expect.poll(() => paid.size).toBe(2)
  await page.reload()
  await facts.waitFor()
  write()
  await page.getByRole('textbox', { name: 'Text auf Slide 2' }).waitFor()
  await page.getByRole('button', { name: 'Zurück' }).click()
  for (const _ of ['en', 'de']) {
    await page.getByText(/wartet auf deine Freigabe/).waitFor()
    await page.getByRole('button', { name: 'Verwerfen' }).click()
  }
  expect(paid.size).toBe(2)
})

test('whoever tries one suggested idea after the other keeps their template and photos, and gets their own one back', async () => {
  service = await startHere()
  const { page } = await openPage(service.url, { locale: 'de', width: 1100, height: 800 })
  const ideas = ['Erste', 'Zweite', 'Dritte'].map((title) => ({
    title,
    hook: 'Vom Regal',
    format: 'Tipp-Liste',
  }))
  await page.route('**/api/studio/ideas?*', (route) =>
    route.fulfill({ json: { status: 'completed', ideas } }),
  )
  await page.getByRole('button', { name: 'Neue Slideshow' }).first().click()
  const topic = page.getByRole('textbox', { name: /^Worum geht es/ })
  const undo = page.getByRole('button', { name: 'Rückgängig' })
  await topic.fill('Warum alte Bücher so riechen')
  await page.getByRole('button', { name: 'Mit einer Vorlage starten …' }).click()
  await page.getByText('Was ich zu spät gelernt habe').click()
  for (const title of ['Erste', 'Zweite']) {
    await page.getByRole('button', { name: title, exact: true }).click()
    await page.getByRole('button', { name: 'Vorlage entfernen' }).waitFor()
    await undo.waitFor()
    await page.getByRole('button', { name: 'Hinweis schließen' }).click()
    await undo.waitFor({ state: 'detached' })
  }
  // Who looked at another page meanwhile still has the same own idea.
  await page.getByRole('button', { name: 'Start', exact: true }).click()
  await page.getByRole('button', { name: 'Neue Slideshow' }).first().click()
  await page.getByRole('button', { name: 'Vorlage entfernen' }).click()
  await page.getByRole('button', { name: /^Anpassen/ }).click()
  await page.getByRole('radio', { name: 'Nur Text' }).click()
  await page.getByRole('button', { name: 'Dritte', exact: true }).click()
  await page.getByText('Liste · Kontur · Nur Text').waitFor()
  await undo.click()
  await expect.poll(() => topic.inputValue()).toBe('Warum alte Bücher so riechen')

  await topic.fill('')
  await page.getByRole('button', { name: 'Neue Slideshow' }).first().click()
  await page.waitForTimeout(500)
  expect(await topic.inputValue()).toBe('')
})
