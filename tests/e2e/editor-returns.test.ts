import { readFile } from 'node:fs/promises'
import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { closeBrowser, forgetFiles, newProfile, openPage } from '../support/open-page.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService
beforeAll(async () => {
  service = await startService()
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})

async function saveShow(title: string): Promise<string> {
  const slides = ['one', 'two'].map((number) => ({
    title: `${title} ${number}`,
    body: 'A glass of water before the day begins.',
    design: { background: '#2f6f8a', ink: '#ffffff', layout: 'centered' },
  }))
  return (await service.request('/api/drafts', { body: { title, slides } })).body.id
}

const slidesOf = async (id: string) => (await service.request(`/api/drafts/${id}`)).body.slides
const titlesOf = async (id: string): Promise<string[]> =>
  (await slidesOf(id)).map(({ title }: { title: string }) => title)

const onSlide = (page: Page, id: string) => page.locator(`[data-sel-id="${id}"]`)

/** Through the slideshows of the whole brand, as from any page. */
async function open(page: Page, title: string) {
  await page.keyboard.press('Control+k')
  await page.getByRole('combobox', { name: 'Search for a section or draft' }).fill(title)
  await page.getByRole('option', { name: title }).first().click()
  await page.locator('.editor-head').getByRole('button', { name: title, exact: true }).waitFor()
  await onSlide(page, 'title').waitFor()
}

async function retitle(page: Page, text: string) {
  await onSlide(page, 'title').dblclick()
  await page.keyboard.press('Control+a')
  await page.keyboard.type(text)
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
}

test('whoever leaves the editor and comes back goes on as if nothing had happened', async () => {
  const [morning, evening] = [await saveShow('Morning'), await saveShow('Evening')]
  const profile = await newProfile()
  const { page } = await openPage(`${service.url}/#library`, { profile })
  const undo = page.locator('.editor-head').getByRole('button', { name: /^Undo/ })
  const versions = page.getByRole('button', { name: 'Restore version' })
  const slide = (window: Page, number: number) => window.locator('.film-thumb').nth(number - 1)
  await page
    .getByRole('button', { name: /Morning/ })
    .first()
    .waitFor()
  await open(page, 'Morning')
  await retitle(page, 'Early')
  await expect.poll(() => titlesOf(morning)).toEqual(['Early', 'Morning two'])

  // The idea page, where AI writes all texts anew: one step, and the one before it is still there.
  await page.getByRole('button', { name: 'More draft actions' }).click()
  await page.getByRole('menuitem', { name: 'Edit idea' }).click()
  const texts = ['New one', 'New two'].map((title) => ({ title, body: 'New' }))
  await page.route('**/api/studio/generate', (route) => route.fulfill({ json: { slides: texts } }))
  await page.getByRole('button', { name: 'Rewrite text' }).click()
  await expect.poll(() => titlesOf(morning)).toEqual(['New one', 'New two'])
  await undo.click()
  await expect.poll(() => titlesOf(morning)).toEqual(['Early', 'Morning two'])

  // Another page, while another window writes on the other slide: its words stay when this window's are undone.
  await page.getByRole('button', { name: 'Results', exact: true }).click()
  const other = (await openPage(`${service.url}/#library`, { profile })).page
  await other
    .getByRole('button', { name: /Morning/ })
    .first()
    .click()
  await slide(other, 2).click()
  await retitle(other, 'From there')
  await expect.poll(() => titlesOf(morning)).toEqual(['Early', 'From there'])
  await open(page, 'Morning')
  await undo.click()
  await expect.poll(() => titlesOf(morning)).toEqual(['Morning one', 'From there'])
  await other.close()

  // A slide is added, for which the versions after the next return are looked at.
  await page.locator('.film-add button').last().click()
  await expect.poll(() => titlesOf(morning)).toEqual(['Morning one', '', 'From there'])

  // What the menu copied last is pasted in the other slideshow, not what the keyboard copied before.
  await slide(page, 3).click()
  await onSlide(page, 'title').click()
  await page.keyboard.press('Control+c')
  await onSlide(page, 'body').click({ button: 'right' })
  await page.getByRole('menuitem', { name: /^Copy(?! style)/ }).click()
  // Quick hands paste while the menu is still fading.
  await page.keyboard.press('Control+v')
  await open(page, 'Evening')
  await page.keyboard.press('Control+v')
  for (const [id, index] of [
    [morning, 2],
    [evening, 0],
  ] as const) {
    await expect
      .poll(async () => (await slidesOf(id))[index].layers)
      .toMatchObject([{ text: /glass of water/ }])
  }

  // An answer that comes while its slideshow is left arrives there.
  const { promise: answered, resolve: answer } = Promise.withResolvers<void>()
  await page.route('**/api/studio/text-assist', async (route) => {
    await answered
    await route.fulfill({ json: { options: ['Short'] } })
  })
  await slide(page, 2).click()
  await onSlide(page, 'title').click()
  await page.getByRole('button', { name: 'Shorter' }).click()
  await open(page, 'Morning')
  answer()
  await expect.poll(() => titlesOf(evening)).toEqual(['Evening one', 'Short'])

  // A picture in the making is known by its slide. Whoever looks elsewhere when it is refused hears of it.
  const { promise: refused, resolve: refuse } = Promise.withResolvers<void>()
  await page.route('**/api/agent/slide-image', async (route) => {
    await refused
    await route.fulfill({ status: 422, json: { error: 'No such picture.' } })
  })
  const makePicture = page.getByRole('region', { name: 'New image' }).locator('.button-primary')
  await slide(page, 2).click()
  await page.locator('.inspector').getByRole('button', { name: 'Image', exact: true }).click()
  await page.getByRole('button', { name: 'Create new' }).click()
  await makePicture.click()
  await slide(page, 1).click()
  await expect.poll(() => makePicture.isEnabled()).toBe(true)
  await slide(page, 2).click()
  await expect.poll(() => makePicture.isEnabled()).toBe(false)
  await slide(page, 1).click()
  refuse()
  await page.getByText('No such picture.').first().waitFor()

  // Each slide has its own earlier forms, and none its neighbour's.
  await slide(page, 2).click()
  await page.keyboard.press('Escape')
  expect(await versions.count()).toBe(0)
  await slide(page, 3).click()
  await page.keyboard.press('Escape')
  await versions.click()
  await page.getByTitle('Restore this version').last().click()
  await expect.poll(() => titlesOf(morning)).toEqual(['Morning one', '', 'New two'])

  // A phone loads the page anew by itself: a picture that was ordered before still finds its slide, and is made once.
  await page.unroute('**/api/agent/slide-image')
  const names: (string | undefined)[] = []
  const { promise: made, resolve: make } = Promise.withResolvers<void>()
  await page.route('**/api/agent/slide-image', async (route) => {
    if (names.push(route.request().headers()['x-radarez-request']) > 1) return route.continue()
    await route.fetch()
    make()
  })
  await slide(page, 1).click()
  await page.locator('.inspector').getByRole('button', { name: 'Image', exact: true }).click()
  await makePicture.click()
  await made
  // Also after it was written on.
  await onSlide(page, 'title').dblclick()
  await page.keyboard.press('Control+End')
  await page.keyboard.type(' more')
  await expect.poll(() => titlesOf(morning)).toEqual(['Morning one more', '', 'New two'])
  await page.reload()
  await onSlide(page, 'title').waitFor()
  await expect.poll(async () => (await slidesOf(morning))[0].image).toMatch(/^\/media\//)
  expect(new Set(names).size).toBe(1)
  await expect.poll(() => titlesOf(morning)).toEqual(['Morning one more', '', 'New two'])
})

test('what was begun on a slide stays with it while another window moves and deletes slides', async () => {
  const id = await saveShow('Noon')
  const elsewhere = async (change: (slides: object[]) => object[]) => {
    const { body: draft } = await service.request(`/api/drafts/${id}`)
    const edited = { ...draft, slides: change(draft.slides), basedOn: draft.updatedAt }
    await service.request('/api/drafts', { body: edited })
  }
  const called = (title: string) => ({ title, body: '', design: { background: '#2f6f8a', ink: '#ffffff' } })
  await elsewhere(() => ['A', 'B', 'C', 'D'].map(called))
  const { page } = await openPage(`${service.url}/#library`)
  await page.getByRole('button', { name: /Noon/ }).first().waitFor()
  await open(page, 'Noon')
  const strip = page.locator('.film-item')
  const see = (count: number) => expect.poll(() => strip.count()).toBe(count)

  await strip.nth(2).click({ button: 'right' })
  await elsewhere((slides) => slides.slice(1))
  await see(3)
  await page.getByRole('menuitem', { name: 'Delete slide' }).click()
  await expect.poll(() => titlesOf(id)).toEqual(['B', 'D'])

  await strip.nth(1).hover()
  await page.mouse.down()
  await page.mouse.move(100, 400, { steps: 3 })
  await elsewhere((slides) => [called('New'), ...slides])
  await see(3)
  const first = (await strip.first().boundingBox())!
  await page.mouse.move(first.x + 40, first.y + 2, { steps: 3 })
  await page.mouse.up()
  await expect.poll(() => titlesOf(id)).toEqual(['D', 'New', 'B'])

  // Typing goes on in its slide, and never in the one that takes its place.
  // By keyboard: on a fast machine, the editor has only just opened, and a click where D was grabbed counts as a slip.
  await strip.nth(1).locator('.film-thumb').press('Enter')
  await onSlide(page, 'title').dblclick()
  await page.keyboard.press('End')
  await elsewhere((slides) => [called('First'), ...slides])
  await see(4)
  await page.keyboard.type('er')
  await expect.poll(() => titlesOf(id)).toEqual(['First', 'D', 'Newer', 'B'])
  await elsewhere((slides) => slides.toSpliced(2, 1))
  await see(3)
  await page.keyboard.type('!')
  await strip.first().click()
  await page.keyboard.press('Delete')
  await expect.poll(() => titlesOf(id)).toEqual(['D', 'B'])
  // Nor in the panel, which has the texts of slides without a design.
  await elsewhere((slides) => [...slides, { title: 'Plain', body: '' }, { title: 'Next', body: '' }])
  await see(4)
  await strip.nth(2).click()
  const heading = page.getByRole('textbox', { name: 'Heading' })
  await heading.click()
  await elsewhere((slides) => slides.toSpliced(2, 1))
  await see(3)
  await page.keyboard.press('Backspace')
  expect(await heading.innerText()).toBe('Next')
  await elsewhere((slides) => slides.slice(0, 2))
  await see(2)

  // Another slide in the place of a deleted one keeps its words when what was typed on that one is undone.
  await strip.nth(1).click()
  await retitle(page, 'Mine')
  await expect.poll(() => titlesOf(id)).toEqual(['D', 'Mine'])
  await onSlide(page, 'title').click()
  await elsewhere(([first]) => [first!, called('Fresh')])
  await expect.poll(() => page.locator('[data-sel-id][data-selected]').count()).toBe(0)
  await page.locator('.editor-head').getByRole('button', { name: /^Undo/ }).click()
  await strip.first().click()
  await retitle(page, 'Last')
  await expect.poll(() => titlesOf(id)).toEqual(['Last', 'Fresh'])

  // What its field takes back is no step of its own, though the slide has another place by then.
  await onSlide(page, 'title').dblclick()
  await page.keyboard.press('End')
  await page.keyboard.type('ing')
  await expect.poll(() => titlesOf(id)).toEqual(['Lasting', 'Fresh'])
  await elsewhere((slides) => slides.toReversed())
  await strip.nth(1).locator('[aria-current]').waitFor()
  await page.keyboard.press('Control+z')
  await expect.poll(() => titlesOf(id)).toEqual(['Fresh', 'Last'])
  await page.locator('.editor-head').getByRole('button', { name: /^Redo/ }).click()
  await expect.poll(() => titlesOf(id)).toEqual(['Fresh', 'Lasting'])
  await elsewhere((slides) => slides.toReversed())
  await strip.first().locator('[aria-current]').waitFor()

  // A picture on its way to a slide that is deleted meanwhile waits among the brand's own, and brings no slide back.
  const { promise: sent, resolve: send } = Promise.withResolvers<void>()
  await page.route('**/api/vault', async (route) => {
    await sent
    await route.continue()
  })
  const tools = page.locator('.inspector')
  await tools.getByRole('button', { name: 'Image', exact: true }).click()
  await tools.getByRole('button', { name: 'Replace', exact: true }).click()
  await tools.locator('input[type=file]').setInputFiles('public/ui/starter/home-1.jpg')
  await elsewhere((slides) => slides.slice(1))
  await see(1)
  send()
  await page.getByText('Image saved to your image collection.').waitFor()

  // One that is picked meanwhile is the newer wish, whoever writes on its slide.
  const { promise: sentLate, resolve: sendLate } = Promise.withResolvers<void>()
  await page.route('**/api/vault', async (route) => {
    await sentLate
    await route.continue()
  })
  await tools.locator('input[type=file]').setInputFiles('public/ui/starter/dusk-01.jpg')
  await tools.getByTitle('home-1.jpg').click()
  const pictureOf = async () => (await slidesOf(id))[0].image
  await expect.poll(pictureOf).toMatch(/media/)
  const picked = await pictureOf()
  await elsewhere(([slide]) => [{ ...slide, title: 'Elsewhere' }])
  await page.getByRole('img', { name: 'Slide 1: Elsewhere' }).first().waitFor()
  sendLate()
  await tools.getByTitle('dusk-01.jpg').waitFor()
  await retitle(page, 'Left')
  await expect.poll(() => titlesOf(id)).toEqual(['Left'])
  expect(await pictureOf()).toBe(picked)

  // Undo shows the slide that it changes, wherever that is by now.
  const shown = page.locator('.film-thumb[aria-current=true]')
  await elsewhere((slides) => [called('One'), called('Two'), ...slides])
  await see(3)
  await page
    .locator('.editor-head')
    .getByRole('button', { name: /^Undo: / })
    .click()
  await expect.poll(() => shown.getAttribute('aria-label')).toBe('Edit slide 3')
  await expect.poll(async () => (await titlesOf(id)).slice(0, 2)).toEqual(['One', 'Two'])

  // A font that loads slowly isn't given to the slide that took the place of a deleted one.
  const { promise: loaded, resolve: load } = Promise.withResolvers<void>()
  await forgetFiles(page)
  await page.route('**/fonts/oswald-*', async (route) => {
    await loaded
    await route.continue()
  })
  const fonts = async () =>
    (await slidesOf(id)).map(({ design }: { design: { titleFontStyle?: string } }) => design.titleFontStyle)
  await strip.first().click()
  await onSlide(page, 'title').click()
  await tools.locator('button.font-picker').click()
  await page.getByRole('option', { name: 'Oswald' }).first().click()
  await page.locator('.film-thumb').first().click()
  await page.keyboard.press('Delete')
  await see(2)
  load()
  await onSlide(page, 'title').click()
  await tools.locator('button.font-picker').click()
  await page.getByRole('option', { name: 'Manrope' }).first().click()
  await expect.poll(fonts).toEqual(['manrope', undefined])

  // A slide comes back only where there is room: a slideshow with more of them couldn't be saved.
  await page.locator('.film-thumb').last().click()
  await page.keyboard.press('Delete')
  await expect.poll(async () => (await titlesOf(id)).length).toBe(1)
  await elsewhere((slides) => [
    ...slides,
    ...Array.from({ length: 34 }, (_, index) => called(`More ${index}`)),
  ])
  await see(35)
  await page
    .locator('.editor-head')
    .getByRole('button', { name: /^Undo: / })
    .click()
  await page.getByText('No more than 35 slides.').first().waitFor()
  expect(await strip.count()).toBe(35)
})

test('a crop is taken back on its own slide only', async () => {
  const photo = await readFile(new URL('../../public/ui/starter/dusk-01.jpg', import.meta.url))
  const data = `data:image/jpeg;base64,${photo.toString('base64')}`
  const { url: image } = (await service.request('/api/vault', { body: { data, name: 'Dusk' } })).body
  const slides = ['left', 'right'].map((imageFocal) => ({ title: imageFocal, image, design: { imageFocal } }))
  const { id } = (await service.request('/api/drafts', { body: { title: 'Dusk', slides } })).body
  const other = 'Elsewhere'
  await saveShow(other)
  const { page } = await openPage(`${service.url}/#library`)
  await page.getByRole('button', { name: /Dusk/ }).first().waitFor()
  await open(page, 'Dusk')
  const panel = page.locator('.inspector')
  await panel.getByRole('button', { name: 'Image', exact: true }).click()
  await panel.getByRole('button', { name: 'Crop', exact: true }).click()
  await panel.getByRole('radio', { name: 'Top' }).first().check()
  const focals = async () =>
    (await slidesOf(id)).map(({ design }: { design: { imageFocal: string } }) => design.imageFocal)
  await expect.poll(focals).toEqual(['top', 'right'])
  // Whoever looks at a text meanwhile can still take it back.
  await onSlide(page, 'title').click()
  await page.keyboard.press('Control+c')
  await panel.getByRole('button', { name: 'Image', exact: true }).click()
  await panel.getByRole('button', { name: 'Cancel' }).click()
  await expect.poll(focals).toEqual(['left', 'right'])
  await panel.getByRole('button', { name: 'Crop', exact: true }).click()
  await panel.getByRole('radio', { name: 'Top' }).first().check()
  await expect.poll(focals).toEqual(['top', 'right'])
  await page.locator('.film-thumb').nth(1).click()
  await panel.getByRole('button', { name: 'Cancel' }).click()

  // A crop on the slide goes out as it shows, and a key in the dialog before it is not the crop's.
  const zooms = async () =>
    (await slidesOf(id)).map(({ design }: { design: { imageCrop?: object } }) => Boolean(design.imageCrop))
  await page.keyboard.press('Escape')
  await page.locator('.selection-toolbar').getByRole('button', { name: 'Crop' }).click()
  await page.locator('.selection-toolbar').getByRole('slider').press('ArrowRight')
  await page.getByRole('button', { name: 'Publish…' }).click()
  await page.getByRole('dialog').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await expect.poll(zooms).toEqual([false, true])
  await page.locator('.film-thumb').first().click()
  await page.keyboard.press('Delete')
  await expect.poll(focals).toEqual(['right'])

  // What was copied on a slide is words elsewhere.
  await page.getByRole('button', { name: 'New slideshow' }).first().click()
  const idea = page.getByRole('textbox').first()
  await idea.click()
  await page.keyboard.press('Control+v')
  await expect.poll(() => idea.inputValue()).toBe('left')

  // An open crop stays whichever way its person goes on, and undo takes back nothing else.
  await open(page, 'Dusk')
  const zoom = async () => (await slidesOf(id))[0].design.imageCrop.zoom
  const crop = async () => {
    const before = await zoom()
    await page.locator('.selection-toolbar').getByRole('button', { name: 'Crop' }).click()
    await page.locator('.selection-toolbar').getByRole('slider').press('ArrowRight')
    return before
  }
  const undo = page.locator('.editor-head').getByRole('button', { name: /^Undo/ })
  const first = await crop()
  await page.locator('.film-add button').last().click()
  await expect.poll(zoom).toBeGreaterThan(first)
  const second = await zoom()
  await undo.click()
  await expect.poll(() => titlesOf(id)).toEqual(['right'])
  await crop()
  await undo.click()
  await page.locator('.crop-overlay').waitFor({ state: 'detached' })
  await crop()
  await open(page, other)
  await expect.poll(zoom).toBeGreaterThan(second)
  await open(page, 'Dusk')
  const third = await crop()
  await page.reload()
  await expect.poll(zoom).toBeGreaterThan(third)

  // A photo that comes meanwhile, here from another window, doesn't lie as the one before.
  await crop()
  const [slide] = await slidesOf(id)
  const { imageCrop, ...design } = slide.design
  const changed = [{ ...slide, image: '/ui/starter/food-1.jpg', design }]
  await service.request('/api/drafts', { body: { id, title: 'Dusk', slides: changed } })
  await page.locator('.crop-photo[src*="food-1"]').first().waitFor()
  await page.locator('.selection-toolbar').getByRole('button', { name: 'Done' }).click()
  await page.locator('.crop-overlay').waitFor({ state: 'detached' })
  await page.locator('.editor-head').getByText('Saved', { exact: true }).waitFor()
  expect((await slidesOf(id))[0].design.imageCrop).toBeUndefined()
})
