import { readFile } from 'node:fs/promises'
import { unzipSync } from 'fflate'
import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { saveDemoDrafts } from '../support/demo-drafts.ts'
import { closeBrowser, forgetFiles, loadedAhead, newProfile, openPage } from '../support/open-page.ts'
import { chooseText } from '../support/slide-fields.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService
beforeAll(async () => {
  service = await startService()
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})

async function savedTitles(from: RunningService): Promise<string[]> {
  const { body } = await from.request('/api/state')
  return body.drafts.map(({ slides }: { slides: { title: string }[] }) => slides[0]?.title)
}
const heading = (page: Page) => page.getByRole('textbox', { name: 'Heading' })
const isSaved = (page: Page) => page.getByText('Saved', { exact: true }).waitFor()

test('a slideshow is opened, edited and taken along as pictures', async () => {
  await saveDemoDrafts(service, 5)
  const { page, complaints } = await openPage(service.url)
  await page.getByRole('button', { name: '5 quiet habits' }).click()
  await (await chooseText(page, 'Heading')).fill('Five quiet habits')
  await page.getByRole('button', { name: 'More draft actions' }).click()
  await page.getByRole('menuitem', { name: 'Post & design check' }).click()
  await page.getByRole('button', { name: 'Description for the download' }).click()
  await page.getByRole('textbox', { name: 'Description' }).fill('Save this for tomorrow.')
  await isSaved(page)
  await expect.poll(() => savedTitles(service)).toContain('Five quiet habits')

  const download = page.waitForEvent('download')
  await page.getByRole('button', { name: 'Export' }).click()
  await page.getByRole('menuitem', { name: 'Download all slides' }).click()
  const archive = unzipSync(await readFile(await (await download).path()))
  expect(Object.keys(archive)).toEqual([
    'slide-01.png',
    'slide-02.png',
    'slide-03.png',
    'slide-04.png',
    'caption.txt',
    'draft.json',
  ])
  const picture = Buffer.from(archive['slide-01.png']!)
  expect([picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([1080, 1350])
  // A photo with its text, not an empty slide.
  expect(picture.length).toBeGreaterThan(300_000)
  expect(new TextDecoder().decode(archive['caption.txt'])).toBe('Save this for tomorrow.')

  await page.getByRole('button', { name: 'Back' }).click()
  await page.getByRole('button', { name: 'Five quiet habits' }).waitFor()
  expect(complaints).toEqual([])
})

test('a slideshow with a great many words is taken along, too, with what was written for its post', async () => {
  const layer = { type: 'text', text: '€'.repeat(500), x: 0, y: 0, width: 0.5, height: 0.1, visible: false }
  const layers = Array.from({ length: 20 }, (_, at) => ({ ...layer, id: `layer-${at}` }))
  const slides = Array.from({ length: 6 }, (_, at) => ({ title: `Price ${at + 1}`, body: '', layers }))
  const { body: draft } = await service.request('/api/drafts', {
    body: { title: 'All prices', brand: 'My shop', slides },
  })
  // The draft itself gets it later.
  const edit = { instagram: 'What it costs, and why.', hashtags: ['#prices'] }
  await service.request(`/api/drafts/${draft.id}/publish-copy`, { body: { edit } })
  const { page } = await openPage(service.url)
  await page.getByRole('button', { name: 'All prices' }).first().click()
  const download = page.waitForEvent('download')
  await page.getByRole('button', { name: 'Export' }).click()
  await page.getByRole('menuitem', { name: 'Download all slides' }).click()
  const archive = unzipSync(await readFile(await (await download).path()))
  expect(JSON.parse(new TextDecoder().decode(archive['draft.json'])).slides[5].layers).toHaveLength(20)
  expect(new TextDecoder().decode(archive['caption.txt'])).toBe('What it costs, and why.\n\n#prices')
})

test('what was written, replaced or removed shows at once and can be undone', async () => {
  const { page } = await openPage(service.url)
  const slides = page.getByRole('button', { name: /^Edit slide \d/ })
  const design = async () => {
    const { body } = await service.request('/api/state')
    return body.drafts.find(({ title }: { title: string }) => title === 'Gym cheat sheets')?.slides
  }
  await page.getByRole('button', { name: 'Open Gym cheat sheets' }).click()

  // The template hides this text on its first slide, and the photo on its second.
  await (await chooseText(page, 'Text')).fill('A plan for the first week')
  await slides.nth(1).click()
  await page.getByRole('button', { name: 'Image', exact: true }).last().click()
  await page.getByRole('button', { name: 'Replace', exact: true }).click()
  await page.locator('input[type=file]').setInputFiles('public/ui/starter/food-1.jpg')
  await page.getByText('Image saved').waitFor()
  await expect.poll(async () => (await design())?.[0].design.bodyVisible).toBe(true)
  await expect.poll(async () => (await design())?.[1].design.imagePlacement).toBe('full')

  // Many people click twice.
  await page.getByRole('button', { name: 'Remove slide' }).dblclick()
  await expect.poll(() => slides.count()).toBe(8)
  await page.keyboard.press('Control+z')
  await expect.poll(() => slides.count()).toBe(9)
  const title = await chooseText(page, 'Heading')
  await expect.poll(() => title.textContent()).toBe('Leg press: your feet')

  // Undone is what was typed last, on the slide where it was typed.
  await title.fill('Feet')
  await slides.nth(2).click()
  await page.keyboard.press('Control+z')
  await expect.poll(() => title.textContent()).toBe('Leg press: your feet')
})

test('a slideshow begun while the service is away is still there after a reload, and saved once', async () => {
  const first = await startService()
  const again = { data: first.data, env: { PORT: new URL(first.url).port } }
  const profile = await newProfile()
  const { page } = await openPage(first.url, { profile })
  await page.getByRole('button', { name: 'New slideshow' }).click()
  const about = page.getByRole('textbox', { name: 'What is your slideshow about?' })
  await about.waitFor()
  await loadedAhead(page)
  await first.kill()
  await about.fill('Bird calls')
  await page.getByRole('button', { name: /^Adjust/ }).click()
  await page.getByRole('button', { name: /^Create without AI/ }).click()
  await (await chooseText(page, 'Heading')).fill('Five bird calls')
  await page.getByRole('button', { name: 'Offline – will save' }).waitFor()

  const second = await startService(again)
  await page.reload()
  const title = await chooseText(page, 'Heading')
  await expect.poll(() => title.textContent()).toBe('Five bird calls')
  await isSaved(page)
  await title.fill('Six bird calls')
  await expect.poll(() => savedTitles(second)).toEqual(['Six bird calls'])
  const { body } = await second.request('/api/state')
  for (const { image } of body.drafts[0].slides) expect(image).toMatch(/^\/media\/starter-/)
  // The service has it a moment before the page hears so.
  await expect.poll(() => page.evaluate(() => localStorage.getItem('radarez:unsaved-drafts:v1'))).toBe('[]')
  await second.stop()
})

test('a full browser asks before it closes on edits that are saved nowhere; screen readers hear of trouble only', async () => {
  const own = await startService()
  await own.request('/api/drafts', { body: { title: 'Tea', slides: [{ title: 'Tea', body: '' }] } })
  const { page } = await openPage(own.url)
  await page.getByRole('button', { name: 'Tea' }).click()
  await heading(page).fill('Green tea')
  await isSaved(page)
  const news = page.locator('.editor-head').getByRole('status').first()
  expect(await news.textContent()).toBe('')

  await page.evaluate(() => {
    Storage.prototype.setItem = () => {
      throw new DOMException('full', 'QuotaExceededError')
    }
  })
  await own.kill()
  await heading(page).fill('Green tea at dawn')
  await expect.poll(() => news.textContent()).toBe('Offline – will save')
  const question = page.waitForEvent('dialog')
  await page.close({ runBeforeUnload: true })
  expect((await question).type()).toBe('beforeunload')
  await (await question).dismiss()
  expect(await heading(page).textContent()).toBe('Green tea at dawn')
})

test('whoever edits is told that the disk is full, for as long as it is', async () => {
  await service.request('/api/drafts', { body: { title: 'Mint', slides: [{ title: 'Mint', body: '' }] } })
  const { page } = await openPage(service.url)
  await page.getByRole('button', { name: 'Mint' }).click()
  await heading(page).waitFor()
  const error = 'Auf diesem Computer ist kein Speicherplatz mehr frei. Es wurde nichts gespeichert.'
  await page.route('**/api/drafts', (route) => route.fulfill({ status: 507, json: { error } }))
  await heading(page).fill('Fresh mint')
  const alert = page.getByRole('alert').filter({ hasText: 'Nothing was saved' })
  await alert.waitFor()

  await page.unroute('**/api/drafts')
  await page.getByRole('button', { name: 'Offline – will save' }).click()
  await expect.poll(() => savedTitles(service)).toContain('Fresh mint')
  await alert.waitFor({ state: 'detached' })
})

test('the search still opens while the service is away; pictures that could not load come when it is back', async () => {
  const first = await startService()
  const again = { data: first.data, env: { PORT: new URL(first.url).port } }
  await saveDemoDrafts(first, 5)
  const { page } = await openPage(first.url)
  await forgetFiles(page)
  await page.route('**/media/**', (route) => route.abort())
  await page.getByRole('button', { name: 'Nobody tells you' }).click()
  const slides = page.getByRole('navigation', { name: 'Your slides' })
  await slides.getByText('Preview unavailable').nth(2).waitFor({ state: 'attached' })
  await loadedAhead(page)
  await first.kill()
  await page.keyboard.press('Control+k')
  await page.getByRole('combobox').waitFor()
  await page.keyboard.press('Escape')
  await page.unroute('**/media/**')
  const second = await startService(again)
  await slides.locator('canvas[data-shown]').nth(3).waitFor()
  await second.stop()
})

test('whoever edits a slideshow that was thrown away elsewhere is told, and loses nothing', async () => {
  const { body: draft } = await service.request('/api/drafts', {
    body: { title: 'Tea', slides: [{ title: 'Tea', body: '' }] },
  })
  const { page } = await openPage(service.url)
  await page.getByRole('button', { name: 'Tea' }).click()
  await chooseText(page, 'Heading')
  await service.request('/api/drafts/trash', { body: { id: draft.id, trashed: true } })
  await heading(page).fill('Green tea')
  await page.getByRole('alert').filter({ hasText: 'in the trash' }).waitFor()

  await page.getByRole('button', { name: 'Not saved' }).waitFor()
  await service.request('/api/drafts/trash', { body: { id: draft.id, trashed: false } })
  await expect.poll(() => savedTitles(service)).toContain('Green tea')
})
