import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Route } from 'playwright'
import { afterAll, afterEach, expect, test } from 'vitest'
import { installFakeCodex, storyboardAnswer } from '../support/fake-codex.ts'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService | undefined
afterEach(() => service?.stop())
afterAll(closeBrowser)

test('an approved storyboard is built as it reads, though the service dies and the window is reloaded', async () => {
  const slowPictures = { RADAREZ_REMIX_STUB_DELAY_MS: '3000' }
  service = await startService({ env: slowPictures })
  const { url, data } = service
  const { page } = await openPage(url, { locale: 'de', width: 900, height: 600 })

  const idea = `Fünf ruhige Gewohnheiten am Morgen. ${'Jede beginnt mit einer Frage. '.repeat(10)}Und kein Kaffee!`
  await page.getByRole('textbox', { name: 'TikTok-Link, Nische oder Idee' }).fill(idea)
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Storyboard planen' }).click()
  // Longer than any text that an AI may write.
  const words =
    'Das Handy bleibt über Nacht im Flur, damit ich morgens zuerst ans Fenster gehe und nicht an die Nachrichten'
  const text = page.getByRole('textbox', { name: 'Text auf Slide 2' })
  await text.click()
  await text.fill(words)
  // Loaded anew before it hears that its slideshow was begun.
  const begun = Promise.withResolvers<void>()
  const beginUnheard = (route: Route) => route.fetch().then(() => begun.resolve())
  await page.route('**/api/public-adapt', beginUnheard, { times: 1 })
  await page.getByRole('button', { name: 'Freigeben und bauen' }).click()
  await begun.promise
  await page.reload()
  await page.getByRole('heading', { name: /Bilder/ }).waitFor()

  await service.kill()
  service = await startService({ data, env: { PORT: new URL(url).port } })
  await page.reload()
  // What was being drawn may have been paid for.
  await page.getByText('Unklar · bitte prüfen').first().waitFor()
  await page
    .getByText(/werden vielleicht noch einmal berechnet/)
    .first()
    .waitFor()
  await page.getByRole('button', { name: 'Bilder weiter erstellen' }).click()
  await page.getByRole('button', { name: 'Slide 2' }).first().waitFor()

  const draft = async () => (await service?.request('/api/state'))?.body.drafts[0]
  await expect
    .poll(async () => (await draft())?.slides?.every(({ image }: { image?: string }) => image))
    .toBe(true)
  const { id, slides, ...made } = await draft()
  expect(slides[1].title).toBe(words)
  expect(made.idea).toBe(idea)

  // Thrown away, it is no longer offered as ready to open.
  await page.getByRole('button', { name: 'Beiträge', exact: true }).click()
  expect((await service.request('/api/drafts/trash', { body: { id, trashed: true } })).status).toBe(200)
  await page.getByRole('button', { name: /^Aktivität/ }).click()
  await page.getByRole('dialog').getByText('Dieser Entwurf liegt im Papierkorb.').waitFor()
  await page
    .getByRole('button', { name: /Fertig/ })
    .first()
    .click()
  await page.getByText('Dieser Entwurf liegt im Papierkorb.').first().waitFor()
  await page.getByRole('main').getByRole('button', { name: 'Erstellung fortsetzen' }).waitFor()
})

test('when the plan’s allowance ends in the middle, one’s pictures stay and photos fill the rest', async () => {
  const titles = [
    'Fünf ruhige Gewohnheiten',
    'Das Handy bleibt im Flur',
    'Erst trinken',
    'Ein Fenster öffnen',
    'Eine Zeile schreiben',
    'Dann erst los',
  ]
  const folder = await mkdtemp(join(tmpdir(), 'codex-program-'))
  const codex = await installFakeCodex(folder, {
    login: 'at-once',
    appServer: [{ answer: storyboardAnswer(titles) }],
  })
  service = await startService({ env: { RADAREZ_CODEX_BIN: codex.binary, RADAREZ_AI_STUB: '' } })
  const { request, url } = service
  await request('/api/ai/chatgpt', { body: { action: 'login' } })
  await expect
    .poll(async () => (await request('/api/ai/chatgpt')).body.login.status, { timeout: 30_000 })
    .toBe('signed-in')

  const { page } = await openPage(url, { locale: 'de', width: 900, height: 600 })
  page.setDefaultTimeout(20_000)
  await page
    .getByRole('textbox', { name: 'TikTok-Link, Nische oder Idee' })
    .fill('Fünf ruhige Gewohnheiten am Morgen')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Storyboard planen' }).click()
  const build = page.getByRole('button', { name: 'Freigeben und bauen' })
  await expect.poll(() => build.isEnabled(), { timeout: 15_000 }).toBe(true)
  // The post's texts are asked for twice, as their answer has another form.
  await codex.behave({ appServer: [{}, {}, {}, {}, { error: 'usage limit, try again in 2 hours' }] })
  await page.getByRole('textbox', { name: 'Text auf Slide 2' }).click()
  await build.click()
  await page.getByText('Das Bild-Limit deines ChatGPT-Abos ist für heute erreicht.').waitFor()
  const pictures = async () => {
    const [draft] = (await request('/api/state')).body.drafts
    return draft.slides.map(({ image }: { image?: string }) => image || '')
  }
  const [own] = (await pictures()).filter(Boolean)
  await codex.behave({ appServer: [{ error: 'usage limit, try again in 2 hours' }] })
  // Another try from the panel of running work leads back here, and the panel makes room.
  await page.getByRole('button', { name: /^Aktivität · braucht dich/ }).click()
  await page.getByRole('button', { name: 'Erstellung fortsetzen' }).click()
  await page.getByRole('dialog', { name: 'Aktivität' }).waitFor({ state: 'detached' })
  await page.getByText('Das Bild-Limit deines ChatGPT-Abos ist für heute erreicht.').waitFor()
  // Whoever turned to the slideshow finds back to the missing pictures.
  await page.getByRole('button', { name: 'Entwurf ansehen' }).click()
  await page.getByRole('button', { name: 'Fehlende Bilder ersetzen' }).press('Enter')
  await expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe('main-content')
  const pin = { id: 'p1', pinUrl: 'https://www.pinterest.com/pin/1/', thumbUrl: '', imageUrl: '', alt: 'Tea' }
  await page.route('**/api/collections/pinterest-stub?*', (route) =>
    route.fulfill({ json: { pins: [pin], more: false } }),
  )
  await page.route('**/api/collections/*/import', (route) =>
    route.fulfill({
      json: {
        collection: { id: 'c1', name: 'Tea', items: [] },
        added: 0,
        photos: [],
        failed: [{ pinUrl: pin.pinUrl }],
      },
    }),
  )
  await page.getByRole('button', { name: 'Pinterest-Bilder' }).click()
  await page.getByRole('textbox', { name: 'Suchbegriff' }).fill('tea')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Tea', exact: true }).click()
  await page.getByRole('button', { name: '1 Bild hinzufügen' }).click()
  await page.getByText('1 Bild konnte nicht geladen werden.').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Fotos der Vorlage' }).click()
  await expect.poll(async () => (await pictures()).every(Boolean), { timeout: 60_000 }).toBe(true)
  expect(own).toBeTruthy()
  expect(await pictures()).toContain(own)
  await rm(folder, { recursive: true, force: true })
}, 240_000)
