import { copyFile, mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createCanvas, loadImage } from '@napi-rs/canvas'
import { unzipSync } from 'fflate'
import type { Locator, Page } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ImageCollection } from '../../src/models/collections/image-collection.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { EDITOR_HISTORY_DEFAULTS } from '../../src/models/editor/editor-history.ts'
import type { Slide, SlideDesign, SlideLayer } from '../../src/models/slide/slide-types.ts'
import { closeBrowser, forgetFiles, newProfile, type OpenOptions, openPage } from '../support/open-page.ts'
import { type Picture, pictureDifference } from '../support/picture-difference.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService
beforeAll(async () => {
  service = await startService({ env: { RADAREZ_PINTEREST_STUB: '1' } })
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})

const photo = (name: string) => `public/ui/starter/${name}.jpg`

const design: SlideDesign = {
  titleFontStyle: 'inter',
  titleColor: '#ffffff',
  titleAlign: 'center',
  titleFontSize: 80,
  ...{ titleX: 0.1, titleY: 0.1, titleWidth: 0.6, titleHeight: 0.14 },
  bodyColor: '#ffffff',
  overlay: 'none',
}

function price(id: string, text: string, x: number, y: number): SlideLayer {
  return {
    ...{ id, type: 'text', text, x, y, width: 0.22, height: 0.05 },
    ...{ visible: true, opacity: 1, rotation: 0 },
    ...{ font: 'inter', weight: 700, size: 36, color: '#ffffff', align: 'center', shadow: false },
  }
}

/** A slideshow of two slides, opened as a person would. */
async function openShow(title: string, options?: OpenOptions): Promise<{ page: Page; complaints: string[] }> {
  const data = `data:image/jpeg;base64,${await readFile(photo('home-1'), 'base64')}`
  const { body: asset } = await service.request('/api/vault', { body: { data, name: 'Sofa' } })
  const layers = [
    price('lamp', 'Lamp $18', 0.08, 0.7),
    price('chair', 'Chair $35', 0.36, 0.76),
    price('plant', 'Plant $10', 0.7, 0.73),
  ]
  const slides = [
    { title: 'Water first', body: '', image: asset.url, design, layers },
    { title: 'Coffee second', body: '', image: asset.url, design },
  ]
  const { status } = await service.request('/api/drafts', { body: { title, slides } })
  expect(status).toBeLessThan(300)
  const opened = await openPage(service.url, options)
  // A test that is tried again finds the slideshow of its first try below its own.
  await opened.page.getByRole('button', { name: title }).first().click()
  await onSlide(opened.page, 'title').waitFor()
  return opened
}

const onSlide = (page: Page, id: string) => page.locator(`[data-sel-id="${id}"]`)
const toolbar = (page: Page) => page.locator('.selection-toolbar')
const undo = (page: Page) => page.locator('.editor-head').getByRole('button', { name: /^Undo/ })
const redo = (page: Page) => page.locator('.editor-head').getByRole('button', { name: /^Redo/ })

async function storedSlides(title: string): Promise<Slide[]> {
  const { body } = await service.request('/api/state')
  return body.drafts.find((draft: { title: string }) => draft.title === title).slides
}

/** Waits until the service has what is asked for. */
function stored<Value>(title: string, read: (slides: Slide[]) => Value) {
  return expect.poll(async () => read(await storedSlides(title)))
}

const layerOf = (slides: Slide[], id: string) => slides[0]!.layers.find((layer) => layer.id === id)!
const cornerOf = async (element: Locator) => (await element.boundingBox())!

async function drag(page: Page, element: Locator, by: { x: number; y: number }, modifier?: string) {
  const box = await cornerOf(element)
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
  await page.mouse.move(x, y)
  await page.mouse.down()
  if (modifier) await page.keyboard.down(modifier)
  await page.mouse.move(x + by.x / 2, y + by.y / 2, { steps: 4 })
  await page.mouse.move(x + by.x, y + by.y, { steps: 4 })
  const guides = await page.locator('.guide').count()
  await page.mouse.up()
  if (modifier) await page.keyboard.up(modifier)
  return guides
}

// Bars and messages lie over the slide's edges.
const SLIDE_ALONE = `
  html { opacity: 1 !important }
  body * { visibility: hidden !important }
  .slide-stage, .slide-stage canvas { visibility: visible !important }
`

/** What the slide looks like, without anything around it. */
async function pictureOf(page: Page): Promise<string> {
  return (await page.locator('.slide-stage').screenshot({ style: SLIDE_ALONE })).toString('base64')
}

/** Undoes all there is and redoes it: slides and pixels are those from before. */
async function travelBackAndForth(page: Page, title: string, before: Slide[]): Promise<void> {
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  let end = ''
  // Pictures arrive after the slide.
  const isSettled = async () => {
    const before = end
    end = await pictureOf(page)
    return end === before
  }
  await expect.poll(isSettled).toBe(true)
  await page.getByText('Saved', { exact: true }).waitFor()
  const after = await storedSlides(title)
  while (await undo(page).isEnabled()) await page.keyboard.press('Control+z')
  await stored(title, (slides) => slides).toEqual(before)
  while (await redo(page).isEnabled()) await page.keyboard.press('Control+Shift+z')
  await stored(title, (slides) => slides).toEqual(after)
  await expect.poll(async () => (await pictureOf(page)) === end).toBe(true)
}

test('a slide also shows photos that were collected elsewhere, as those from Pinterest', async () => {
  const url = '/media/pin-1.jpg'
  await mkdir(join(service.data, 'media'), { recursive: true })
  await copyFile(photo('food-1'), join(service.data, url))
  const { body: collection } = await service.request('/api/collections', { body: { name: 'Balconies' } })
  const items = [{ url, alt: 'A balcony' }]
  await service.request(`/api/collections/${collection.id}/add`, { body: { items } })
  const { page } = await openShow('Quiet corners')
  await page.locator('.inspector-tabs').getByRole('button', { name: 'Image', exact: true }).click()
  await page.getByRole('button', { name: 'Replace', exact: true }).click()
  await page.getByRole('radio', { name: 'A balcony' }).check({ force: true })
  await stored('Quiet corners', ([slide]) => slide?.image).toBe(url)
})

test('a photo from Pinterest arrives on the slide that it was chosen for, also if it was collected before', async () => {
  const title = 'Tea at noon'
  const { page } = await openShow(title)
  // Others pinned the same photo.
  const pins = ['Tea', 'Matcha', 'Kettle'].map((alt, index) => {
    const photo = alt === 'Kettle' ? 'home-1' : 'food-1'
    return {
      ...{ id: alt, alt, pinUrl: `https://www.pinterest.com/pin/9000${index}/` },
      ...{ thumbUrl: `/ui/starter/thumbs/${photo}.jpg`, imageUrl: `https://i.pinimg.com/736x/${photo}.jpg` },
    }
  })
  let beforeAnswer = async () => {}
  await page.route('**/api/collections/pinterest-stub?*', (route) =>
    route.fulfill({ json: { pins, more: false } }),
  )
  await page.route('**/api/collections/*/import', async (route) => {
    await beforeAnswer()
    await route.continue()
  })
  const bring = async (alt: string) => {
    await page.getByRole('button', { name: 'Images from Pinterest' }).click()
    await page.getByRole('textbox', { name: 'Search term' }).fill('tea')
    await page.keyboard.press('Enter')
    await page.getByRole('button', { name: alt, exact: true }).click()
    await page.getByRole('button', { name: 'Add 1 image' }).click()
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  }
  await page.locator('.inspector-tabs').getByRole('button', { name: 'Image', exact: true }).click()
  await page.getByRole('button', { name: 'Replace', exact: true }).click()
  await bring('Tea')
  await stored(title, ([slide]) => slide?.image).toContain('/pin-')
  await page.getByRole('radio', { name: 'Sofa' }).first().check({ force: true })
  await stored(title, ([slide]) => slide?.image).not.toContain('/pin-')
  await bring('Matcha')
  await stored(title, ([slide]) => slide?.image).toContain('/pin-')
  const { collections } = (await service.request('/api/collections')).body
  const found = collections.filter(({ items }: ImageCollection) => items.some(({ sourceUrl }) => sourceUrl))
  expect(found).toMatchObject([{ name: 'Pinterest', items: [{ alt: 'Tea' }] }])

  // Another window removes that slide meanwhile.
  beforeAnswer = async () => {
    const { body } = await service.request('/api/state')
    const { id, slides } = body.drafts.find((draft: { title: string }) => draft.title === title)
    await service.request('/api/drafts', { body: { id, title, slides: slides.slice(1) } })
    await page.getByText('Slide 1 of 1').waitFor()
  }
  await bring('Tea')
  await page.getByRole('radio', { name: 'Sofa' }).first().waitFor()
  expect(await page.getByRole('radio', { name: 'Sofa' }).first().isChecked()).toBe(true)

  // After some months, their collection is full.
  beforeAnswer = async () => {}
  const urls = Array.from({ length: 599 }, (_, index) => `/media/pin-old-${index}.jpg`)
  for (let start = 0; start < urls.length; start += 60) {
    const items = urls.slice(start, start + 60).map((url) => ({ url }))
    await service.request(`/api/collections/${found[0].id}/add`, { body: { items } })
  }
  await page.getByRole('button', { name: /^Show all 6\d\d images$/ }).waitFor()
  await bring('Kettle')
  await stored(title, ([slide]) => slide?.image).toContain('/pin-')
  await service.request(`/api/collections/${found[0].id}/delete`, { body: {} })
})

test('a day of designing with the mouse, undone and redone to the same pixels', async () => {
  const title = 'A day by mouse'
  const { page, complaints } = await openShow(title)
  const before = await storedSlides(title)
  const heading = onSlide(page, 'title')

  // Typing on the slide, and colouring the last word.
  await heading.dblclick()
  await page.keyboard.press('Control+a')
  await page.keyboard.type('Water first, coffee later')
  await page.keyboard.press('Control+Shift+ArrowLeft')
  await toolbar(page).getByRole('button', { name: 'Color' }).click()
  await page.locator('.span-color-swatches button').nth(3).click()
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await stored(title, ([slide]) => slide?.title).toMatch(/^Water first, coffee \[\[#\w{6}\|later\]\]$/)

  // A drag that ends near the middle snaps to it.
  const stage = await cornerOf(page.locator('.slide-stage'))
  expect(await drag(page, heading, { x: 0.1 * stage.width + 2, y: 40 })).toBeGreaterThan(0)
  await stored(title, ([slide]) => slide?.design?.titleX).toBeCloseTo(0.2, 4)

  // Aligned, spread and grouped.
  await onSlide(page, 'lamp').click()
  for (const id of ['chair', 'plant']) await onSlide(page, id).click({ modifiers: ['Shift'] })
  await toolbar(page).getByRole('button', { name: 'Align top' }).click()
  await toolbar(page).getByRole('button', { name: 'Distribute horizontally' }).click()
  await toolbar(page).getByRole('button', { name: 'Group' }).click()
  await stored(title, (slides) =>
    ['lamp', 'chair', 'plant']
      .map((id) => layerOf(slides, id))
      .map(({ x, y, groupId }) => [x, y, Boolean(groupId)]),
  ).toEqual([
    [0.08, 0.7, true],
    [0.39, 0.7, true],
    [0.7, 0.7, true],
  ])
  // The group moves as one, whichever of it is taken.
  await page.keyboard.press('Escape')
  await drag(page, onSlide(page, 'chair'), { x: 0, y: 0.05 * stage.height })
  await stored(title, (slides) => layerOf(slides, 'lamp').y).toBeCloseTo(0.75, 2)
  for (let press = 0; press < 3; press++) await page.keyboard.press('Shift+ArrowDown')
  await stored(title, (slides) =>
    ['lamp', 'chair', 'plant'].map((id) => layerOf(slides, id).y.toFixed(3)),
  ).toEqual(['0.772', '0.772', '0.772'])

  // A sticker, turned in steps.
  await page.keyboard.press('Escape')
  await page.getByRole('group', { name: 'Editing tools' }).getByRole('button', { name: 'Sticker' }).click()
  // Many people click everything twice.
  await page.getByRole('button', { name: 'Insert Heart' }).first().dblclick()
  const heart = page.locator('[data-type="icon"]')
  const handle = page.getByRole('button', { name: 'Rotate Icon' })
  const [around, from] = [await cornerOf(heart), await cornerOf(handle)]
  const reach = from.y + from.height / 2 - (around.y + around.height / 2)
  // An eighth of a turn, whatever the size of the stage.
  await drag(page, handle, { x: 0.71 * reach, y: -0.29 * reach }, 'Shift')
  await stored(title, ([slide]) => slide?.layers.find(({ type }) => type === 'icon')?.rotation).toBe(-45)
  await heart.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Duplicate' }).click()
  await expect.poll(() => heart.count()).toBe(2)

  // The photo: cropped on the slide, then replaced by one from the computer.
  await page.keyboard.press('Escape')
  await toolbar(page).getByRole('button', { name: 'Crop' }).click()
  await page.mouse.move(stage.x + stage.width / 2, stage.y + stage.height / 2)
  await page.mouse.wheel(0, -300)
  await drag(page, page.locator('.crop-frame'), { x: 60, y: 0 })
  await toolbar(page).getByRole('button', { name: 'Done' }).click()
  await stored(title, ([slide]) => slide?.design?.imageCrop?.zoom).toBeGreaterThan(1.5)
  await page.getByRole('group', { name: 'Editing tools' }).getByRole('button', { name: 'Image' }).click()
  await page.getByRole('button', { name: 'Replace', exact: true }).click()
  // Saved under the name of another kind, as many from the web are.
  const food = { name: 'food.png', mimeType: 'image/png', buffer: await readFile(photo('food-1')) }
  await page.locator('input[type=file]').setInputFiles(food)
  await page.getByText('Image saved').waitFor()
  await stored(title, ([slide]) => slide?.image).not.toBe(before[0]!.image)
  // The next one is pasted, with its address, as some browsers copy it.
  const chosen = (await storedSlides(title))[0]!.image
  await page.evaluate(async (source) => {
    const picture = await (await fetch(source)).blob()
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([picture], 'image.png', { type: picture.type }))
    clipboardData.setData('text/plain', 'https://example.com/bread.jpg?size=large')
    document.body.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    )
  }, before[0]!.image)
  await stored(title, ([slide]) => slide?.image).not.toBe(chosen)

  // One that is dropped on the strip goes to the slide below the hand, which shows then.
  await page.getByRole('button', { name: 'Edit slide 2' }).evaluate(async (slide, source) => {
    const dataTransfer = new DataTransfer()
    const picture = await (await fetch(source)).blob()
    dataTransfer.items.add(new File([picture], 'image.png', { type: picture.type }))
    for (const type of ['dragover', 'drop'])
      slide.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }))
  }, before[0]!.image)
  await stored(title, ([, slide]) => slide?.image).not.toBe(before[1]!.image)
  await page.getByRole('button', { name: 'Edit slide 1' }).click()

  // The heading's style for a price.
  await heading.click()
  await toolbar(page).getByRole('button', { name: 'More actions' }).click()
  await page.getByRole('menuitem', { name: 'Copy style' }).click()
  await page.keyboard.press('Escape')
  await onSlide(page, 'plant').click()
  await page.keyboard.press('Escape')
  await page.getByRole('group', { name: 'Editing tools' }).getByRole('button', { name: 'Layers' }).click()
  await page.getByRole('button', { name: 'Plant $10' }).click()
  await page.keyboard.press('Control+Alt+v')
  await stored(title, (slides) => layerOf(slides, 'plant')).toMatchObject({ size: 80 })

  // What the design check finds is mended with a click.
  const check = page.getByRole('region', { name: 'Design check' })
  await check.getByRole('button', { name: 'Fix all' }).click()
  await expect.poll(() => check.getByRole('button', { name: 'Fix all' }).count()).toBe(0)

  await travelBackAndForth(page, title, before)
  expect(complaints).toEqual([])
})

/** Goes on with Tab until a control with this name has the focus; Escape leads out of the slide. */
async function tabTo(page: Page, name: string | RegExp, key = 'Tab'): Promise<void> {
  for (let presses = 0; presses < 150; presses++) {
    await page.keyboard.press(key)
    const { label, isOnSlide } = await page.evaluate(() => {
      const focused = document.activeElement
      const label = focused?.getAttribute('aria-label') ?? focused?.textContent ?? ''
      return { label, isOnSlide: focused?.matches('.stage-element') }
    })
    if (typeof name === 'string' ? label === name : name.test(label)) return
    if (isOnSlide) await page.keyboard.press('Escape')
  }
  throw new Error(`Tab never reaches ${name}.`)
}

/** Opens the focused element's menu and chooses from it, with arrow keys. */
async function chooseFromMenu(page: Page, ...names: string[]): Promise<void> {
  await page.keyboard.press('Shift+F10')
  for (const [level, name] of names.entries()) {
    const item = page.getByRole('menuitem', { name }).first()
    await item.waitFor()
    for (let presses = 0; presses < 20; presses++) {
      if (await item.evaluate((element) => element === document.activeElement)) break
      await page.keyboard.press('ArrowDown')
    }
    await page.keyboard.press(level < names.length - 1 ? 'ArrowRight' : 'Enter')
  }
}

test('by keyboard, the way to what a button opens leads past the slide, and Delete on one slide or layer takes no other', async () => {
  const { page, complaints } = await openShow('Tools by keyboard')
  await tabTo(page, 'Add sticker')
  await page.keyboard.press('Enter')
  // Nobody presses Tab before they see what has opened.
  await page.locator('aside.inspector:focus').getByRole('textbox', { name: 'Search stickers' }).waitFor()
  await tabTo(page, 'Search stickers')

  await onSlide(page, 'title').click()
  await page.getByRole('button', { name: 'Layers' }).click()
  const others = [
    page.getByRole('button', { name: 'Actions for slide 2' }),
    page.getByRole('button', { name: 'Chair $35', pressed: false }),
  ]
  for (const other of others) {
    await other.focus()
    await page.keyboard.press('Delete')
    await page.keyboard.press('ArrowLeft')
    expect(await undo(page).isEnabled()).toBe(false)
  }

  // What is selected from there is meant.
  await others[0]!.focus()
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Delete')
  await onSlide(page, 'lamp').waitFor({ state: 'detached' })

  await undo(page).click()
  await page.locator('.film-thumb').first().click()
  for (const id of ['lamp', 'chair']) await onSlide(page, id).click({ modifiers: ['Shift'] })
  await page.keyboard.press('Delete')
  await onSlide(page, 'chair').waitFor({ state: 'detached' })
  expect(await page.locator('.film-thumb').count()).toBe(2)

  // A copied slide has its heading selected.
  await page.locator('.film-thumb').first().click()
  await page.keyboard.press('Control+d')
  await drag(page, page.locator('.stage-handle[data-handle="e"]'), { x: -30, y: 0 })
  await page.keyboard.press('Delete')
  await onSlide(page, 'title').waitFor({ state: 'detached' })
  expect(await page.locator('.film-thumb').count()).toBe(3)

  // Whoever deletes a slide with the mouse goes on with the next one by keyboard, and empties no heading.
  await page.locator('.film-item').first().hover()
  await page.getByRole('button', { name: 'Actions for slide 1' }).click()
  await page.getByRole('menuitem', { name: 'Delete slide' }).click()
  await expect.poll(() => page.locator('.film-thumb:focus').count()).toBe(1)
  await page.waitForTimeout(300)
  await page.keyboard.press('Delete')
  await expect.poll(() => page.locator('.film-thumb').count()).toBe(1)
  expect(complaints).toEqual([])
})

/** At a size at which pictures of two resolutions can be compared, without the edge that a window rounds. */
async function comparable(png: Uint8Array): Promise<Picture> {
  const [width, height, edge] = [532, 667, 4]
  const ctx = createCanvas(width, height).getContext('2d')
  ctx.drawImage(await loadImage(Buffer.from(png)), -edge, -edge, 540, 675)
  return { width, height, data: new Uint8ClampedArray(ctx.getImageData(0, 0, width, height).data) }
}

// As long as nobody has named the brand, no slide shows a name.
test.each(['Frühstück bei Loma', 'My brand'])(
  'the slide on the stage is the picture that leaves, whatever lies over what: %s',
  async (brand) => {
    const data = `data:image/png;base64,${await readFile('public/ui/starter/stickers/snack-row-toast-peanut-butter-banana.png', 'base64')}`
    const { body: sticker } = await service.request('/api/vault', { body: { data, name: 'Toast' } })
    const look: SlideDesign = {
      ...design,
      ...{ background: '#204040', ink: '#ffffff', imagePlacement: 'none' },
      ...{ brandPlacement: 'bottom-left', progressStyle: 'dots' },
      ...{ bodyX: 0.4, bodyY: 0.9, bodyWidth: 0.5, bodyHeight: 0.06, bodyHighlight: 'dark' },
    }
    const onBrand = { ...price('toast', '', 0.02, 0.85), type: 'image', src: sticker.url, behindText: true }
    const slides = [
      {
        title: 'Over the brand',
        body: 'Over the dots',
        design: look,
        layers: [{ ...onBrand, width: 0.6, height: 0.14 }],
      },
      {
        title: 'Last',
        body: '',
        design: look,
        layers: [{ ...onBrand, id: 'crumb', x: 0.5, y: 0.12, width: 0.1, height: 0.08 }],
      },
    ]
    const title = `One above the other: ${brand}`
    await service.request('/api/drafts', { body: { title, brand, slides } })
    const profile = await newProfile({ deviceScaleFactor: 2 })
    const { page } = await openPage(service.url, { profile })
    await page.getByRole('button', { name: title }).click()
    await onSlide(page, 'toast').waitFor()
    const download = page.waitForEvent('download')
    await page.getByRole('button', { name: 'Export' }).click()
    await page.getByRole('menuitem', { name: 'Download all slides' }).click()
    const archive = unzipSync(await readFile(await (await download).path()))
    const taken = await comparable(archive['slide-01.png']!)
    await expect
      .poll(async () =>
        pictureDifference(await comparable(Buffer.from(await pictureOf(page), 'base64')), taken),
      )
      .toBeLessThan(150)

    // Hands find a text that lies over a sticker, and a small sticker beside the words in their frame.
    await onSlide(page, 'toast').click({ position: { x: 9, y: 9 } })
    await onSlide(page, 'body').click({ position: { x: 9, y: 9 } })
    await page.getByRole('button', { name: 'Edit slide 2' }).click()
    await onSlide(page, 'crumb').click()
  },
)

test('whoever places the name of a renamed brand gets its new one, and the earlier one with an undo', async () => {
  const rename = (name: string) => service.request('/api/workspaces', { body: { id: 'main', name } })
  const title = 'Made before the change'
  const slides = [{ title: 'Beans', body: '', design }]
  await service.request('/api/drafts', { body: { title, brand: 'Blue Cafe', slides } })
  await rename('Café Azul')
  const { page } = await openPage(service.url)
  await page.getByRole('button', { name: title }).click()
  await page.getByRole('group', { name: 'Editing tools' }).getByRole('button', { name: 'Look' }).click()
  await page.getByRole('button', { name: 'App name & slide indicator' }).press('Enter')
  await page.getByText('Top left', { exact: true }).click()
  const names = async () => (await service.request('/api/state')).body.drafts.map(({ brand }: Draft) => brand)
  await expect.poll(names).toContain('Café Azul')
  // Else a planned post would wait for its owner.
  await undo(page).click()
  await expect.poll(names).toContain('Blue Cafe')
  await rename('My brand')
})

test('new first lines for a slideshow that was translated are in its new language', async () => {
  const title = 'Vijf routes voor jou en je hond'
  const slides = [
    { title, body: 'Het pad is niet ver van het meer', design },
    { title: 'De hut', body: '', design },
  ]
  await service.request('/api/drafts', { body: { title, language: 'de', slides } })
  const { page } = await openPage(service.url)
  await page.getByRole('button', { name: title }).click()
  const asked = page.waitForRequest('**/api/studio/hooks')
  await page.getByRole('button', { name: 'Hook lab' }).press('Enter')
  await page.getByRole('button', { name: 'Suggestions' }).click()
  expect((await asked).postDataJSON().language).toBe('nl')
})

test('the same by keyboard alone', async () => {
  const title = 'A day by keyboard'
  const { page, complaints } = await openShow(title)
  const before = await storedSlides(title)

  // To the heading on the slide: typed, then its last word coloured beside it.
  await tabTo(page, /^Heading/)
  await page.keyboard.press('Enter')
  await page.keyboard.press('Control+a')
  await page.keyboard.type('Tea first')
  // Whoever looks for something meanwhile goes on where they were.
  await page.keyboard.press('Control+k')
  await page.getByRole('combobox', { name: 'Search for a section or draft' }).waitFor()
  await page.keyboard.press('Escape')
  await page.keyboard.type(', coffee later')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Shift+ArrowDown')
  await stored(title, ([slide]) => slide?.design?.titleY).toBeCloseTo(0.1 + 10 / 1350, 3)
  await page.keyboard.press('Escape')
  await tabTo(page, /^Tea first/)
  await page.keyboard.press('Enter')
  await tabTo(page, 'Heading')
  await page.keyboard.press('Control+End')
  await page.keyboard.press('Control+Shift+ArrowLeft')
  await page.getByRole('button', { name: 'Color', exact: true }).last().waitFor()
  await tabTo(page, 'Color')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await stored(title, ([slide]) => slide?.title).toMatch(/^Tea first, coffee \[\[#\w{6}\|later\]\]$/)
  // Its alignment changes with the arrows, which otherwise move what is selected.
  const at = (await storedSlides(title))[0]?.design?.titleX
  await tabTo(page, 'Centered')
  await page.keyboard.press('ArrowLeft')
  await stored(title, ([slide]) => [slide?.design?.titleAlign, slide?.design?.titleX]).toEqual(['left', at])

  // Back on the slide: turned, everything aligned, spread and grouped.
  await tabTo(page, /^Heading, selected/, 'Shift+Tab')
  await chooseFromMenu(page, 'Rotate Heading')
  await page.locator('.stage-chrome-button:focus').waitFor()
  await page.keyboard.press('Shift+ArrowRight')
  await stored(title, ([slide]) => slide?.design?.titleRotation).toBe(15)
  await page.keyboard.press('Tab')
  await page.keyboard.press('Control+a')
  await chooseFromMenu(page, 'Align', 'Align left')
  while ((await page.getByRole('menu').count()) > 0) await page.keyboard.press('Escape')
  await stored(title, ([slide]) => new Set(slide?.layers.map(({ x }) => x)).size).toBe(1)

  // A new text, typed right away though its letters are shortcuts, a copy of it, and a sticker.
  await page.keyboard.press('Escape')
  await page.keyboard.press('t')
  await page.keyboard.type('test')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Control+d')
  await stored(title, ([slide]) =>
    slide?.layers.slice(3).map((layer) => 'text' in layer && layer.text),
  ).toEqual(['test', 'test'])
  await page.keyboard.press('Escape')
  await page.keyboard.press('s')
  await page.getByRole('button', { name: 'Insert Heart' }).first().waitFor()
  await tabTo(page, 'Insert Heart')
  await page.keyboard.press('Enter')
  await stored(title, ([slide]) => slide?.layers.some(({ type }) => type === 'icon')).toBe(true)

  // The photo, nearer.
  await page.keyboard.press('Escape')
  await tabTo(page, 'Crop', 'Shift+Tab')
  await page.keyboard.press('Enter')
  await tabTo(page, 'Zoom')
  for (let step = 0; step < 4; step++) await page.keyboard.press('ArrowRight')
  await tabTo(page, 'Done')
  await page.keyboard.press('Enter')
  await stored(title, ([slide]) => slide?.design?.imageCrop?.zoom).toBeCloseTo(1.2, 4)

  await travelBackAndForth(page, title, before)
  expect(complaints).toEqual([])
})

test('on a phone, Tab to a text brings up its tools, Escape puts them away, and those of the slide cover none of it', async () => {
  const { page } = await openShow('On the way', { width: 390, height: 844 })
  const tools = page.getByRole('button', { name: 'Close tools' })
  await page.getByRole('button', { name: 'Remove slide' }).focus()
  await page.keyboard.press('Tab')
  await tools.waitFor()
  expect(await onSlide(page, 'title').getAttribute('aria-label')).toBe('Heading, selected')
  await page.keyboard.press('Escape')
  await tools.waitFor({ state: 'hidden' })

  for (const platform of ['TikTok', 'Instagram', 'Shorts', 'Off']) {
    await page.getByRole('button', { name: /^Safe zones/ }).click()
    await page.getByRole('button', { name: `Safe zones: ${platform}`, exact: true }).waitFor()
  }

  // The bars of a phone's browser leave no more.
  await page.setViewportSize({ width: 390, height: 664 })
  const boxOf = async (part: string) => (await page.locator(part).boundingBox())!
  await expect
    .poll(async () => {
      const bar = await boxOf('.selection-toolbar')
      return (await boxOf('.canvas-fit')).y - bar.y - bar.height
    })
    .toBeGreaterThanOrEqual(0)

  // In the smallest window at 150 %, and on a laptop at 200 %, the menu of exports has no room of its own.
  for (const [width, height] of [
    [600, 400],
    [683, 384],
  ] as const) {
    await page.setViewportSize({ width, height })
    await page.getByRole('button', { name: 'More draft actions' }).click()
    await page.getByRole('menuitem', { name: 'Download all slides' }).waitFor()
    await page.keyboard.press('Escape')
  }
  // The tools that a click opens move the slide away from under the next one.
  await onSlide(page, 'title').dblclick()
  await page.getByRole('textbox', { name: 'Heading directly on the slide' }).waitFor()
})

test('two fingers zoom the photo that is being cropped, and not the slide; one that rests on a slide orders it', async () => {
  const title = 'Closer'
  const { page } = await openShow(title, { width: 390, height: 844 })
  await page.getByRole('button', { name: 'Crop' }).click()
  await page.locator('.crop-thirds').waitFor()
  const before = await cornerOf(page.locator('.slide-stage'))
  const [x, y] = [before.x + before.width / 2, before.y + before.height / 2]
  const screen = await page.context().newCDPSession(page)
  const start = Date.now() / 1000
  const touch = (
    atMs: number,
    type: 'touchStart' | 'touchMove' | 'touchEnd',
    ...fingers: { x: number; y: number }[]
  ) =>
    screen.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: fingers.map((finger, id) => ({ ...finger, id })),
      timestamp: start + atMs / 1000,
    })
  const apart = (by: number) => [
    { x: x - by / 2, y },
    { x: x + by / 2, y },
  ]
  await touch(0, 'touchStart', ...apart(80))
  for (const by of [100, 130, 160]) await touch(by, 'touchMove', ...apart(by))
  await touch(200, 'touchEnd')
  await page.getByRole('button', { name: 'Done' }).click()
  await stored(title, ([slide]) => slide?.design?.imageCrop?.zoom).toBeCloseTo(2, 1)
  expect(await cornerOf(page.locator('.slide-stage'))).toEqual(before)

  const { x: left, y: top } = await cornerOf(page.getByRole('button', { name: 'Edit slide 1' }))
  const finger = (by: number) => ({ x: left + 20 + by, y: top + 20 })
  await touch(1000, 'touchStart', finger(0))
  for (const by of [20, 40, 60, 80]) await touch(1400 + by, 'touchMove', finger(by))
  await touch(1500, 'touchEnd')
  await stored(title, (slides) => slides[0]?.title).toBe('Coffee second')

  // A finger that has drawn the tools up makes them smaller again with its next tap.
  await page.getByRole('button', { name: 'Edit Text' }).click()
  const grip = await cornerOf(page.getByRole('button', { name: 'Expand tools' }))
  const drawn = (by: number) => ({ x: grip.x + grip.width / 2, y: grip.y + grip.height / 2 - by })
  await touch(3000, 'touchStart', drawn(0))
  for (const by of [30, 60, 90]) await touch(3000 + by, 'touchMove', drawn(by))
  await touch(3100, 'touchEnd')
  await page.getByRole('button', { name: 'Collapse tools' }).click()
  await page.getByRole('button', { name: 'Expand tools' }).waitFor()
})

test('wrong input changes nothing, and what is made while the service is away is saved later', async () => {
  const title = 'Trouble'
  const { page } = await openShow(title)
  const before = await storedSlides(title)

  // A file that is no picture, numbers and colours that are none, and a clipboard full of nonsense.
  await page.getByRole('group', { name: 'Editing tools' }).getByRole('button', { name: 'Image' }).click()
  await page.getByRole('button', { name: 'Replace', exact: true }).click()
  await page
    .locator('input[type=file]')
    .setInputFiles({ name: 'photo.png', mimeType: 'image/png', buffer: Buffer.from('no picture') })
  await page.getByText("Couldn't read your image.").waitFor()
  await onSlide(page, 'title').click()
  const size = page.getByRole('textbox', { name: 'Font size' }).last()
  for (const text of ['abc', '', '80']) {
    await size.fill(text)
    await size.press('Enter')
  }
  await page.keyboard.press('Escape')
  await page.evaluate(() => {
    const clipboardData = new DataTransfer()
    const items = [null, 7, { type: 'text', x: 'left', width: -3 }, { type: 'nothing' }]
    clipboardData.setData('text/plain', JSON.stringify({ marker: 'radarez/elements@1', items }))
    document.body.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    )
  })
  while (await undo(page).isEnabled()) await page.keyboard.press('Control+z')
  await page.getByText('Saved', { exact: true }).waitFor()
  expect(await storedSlides(title)).toEqual(before)

  await service.kill()
  await onSlide(page, 'title').dblclick()
  await page.keyboard.press('Control+a')
  await page.keyboard.type('x'.repeat(160))
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Offline – will save' }).waitFor()
  await drag(page, onSlide(page, 'lamp'), { x: 0, y: -60 })
  service = await startService({ data: service.data, env: { PORT: new URL(service.url).port } })
  // No more than a heading may hold.
  await stored(title, ([slide]) => slide?.title).toBe('x'.repeat(150))
  expect(layerOf(await storedSlides(title), 'lamp').y).toBeLessThan(0.69)
})

test('a long text that is pasted into a new heading reads as it is stored; of several pictures, the slide gets the first that fits', async () => {
  const title = 'From elsewhere'
  const { page } = await openShow(title)
  await page.getByRole('button', { name: 'Add new slide' }).first().click()
  await onSlide(page, 'title').waitFor()
  await page.evaluate(() => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', `First line\r\n${'and many more words '.repeat(20)}`)
    document.body.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    )
  })
  await stored(title, ([, slide]) => slide?.title).toMatch(/^First line\nand many/)
  const shown = await page.getByRole('textbox', { name: 'Heading' }).first().innerText()
  expect(shown.trim()).toBe((await storedSlides(title))[1]?.title.trim())

  await page.locator('.slide-stage').evaluate(async (slide) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File([new Uint8Array(13_000_000)], 'painting.png', { type: 'image/png' }))
    const canvas = new OffscreenCanvas(40, 50)
    canvas.getContext('2d')!.fillRect(0, 0, 40, 50)
    dataTransfer.items.add(new File([await canvas.convertToBlob()], 'sketch.png', { type: 'image/png' }))
    for (const type of ['dragover', 'drop'])
      slide.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }))
  })
  await stored(title, ([, slide]) => slide?.image).not.toBe('')
  await page.getByText('up to 12 MB').first().waitFor()
})

test('a frame that was measured before its font was there is fitted again, in the same step', async () => {
  const title = 'Late letters'
  const { page } = await openShow(title)
  const font = Promise.withResolvers<void>()
  await forgetFiles(page)
  await page.route('**/fonts/playfair-display-*', async (route) => {
    await font.promise
    await route.continue()
  })
  await onSlide(page, 'title').click()
  await page.keyboard.press('Enter')
  await page.keyboard.press('Control+a')
  await page.keyboard.type('that fixed all of my winter mornings')
  await page.keyboard.press('Escape')
  const height = async () => (await cornerOf(onSlide(page, 'title'))).height
  const before = await height()
  await page.getByRole('button', { name: 'Text style Editorial' }).click()
  await expect.poll(height).not.toBe(before)
  const early = await height()
  font.resolve()
  // A line more than with the letters that stood in for it.
  await expect.poll(height).toBeGreaterThan(early * 1.2)
  await page.keyboard.press('Control+z')
  await expect.poll(height).toBe(before)
})

test('what an input method composes is typed as it reads, kept by a click elsewhere, and its keys close nothing', async () => {
  const title = 'Composed'
  const { page } = await openShow(title)
  const keyboard = await page.context().newCDPSession(page)
  const key = (name: string) =>
    keyboard.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: name, windowsVirtualKeyCode: 229 })
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  const confirm = (text: string) => keyboard.send('Input.insertText', { text })
  await onSlide(page, 'title').dblclick()
  await page.keyboard.press('Control+a')
  await compose('に')
  await key('Escape')
  await compose('')
  // In Korean, the key that ends a syllable begins the next one, or a new line.
  await compose('한')
  await Promise.all([confirm('한'), compose('ㄱ')])
  await compose('글')
  await Promise.all([confirm('글'), page.keyboard.press('Enter')])
  await compose('차')
  await page.locator('.film-thumb').nth(1).click()
  await stored(title, (slides) => slides.map((slide) => slide.title)).toEqual(['한글\n차', 'Coffee second'])
  await page.keyboard.press('Control+z')
  await stored(title, ([slide]) => slide?.title).toBe('한글\n')

  // The field beside the slide goes with the selection.
  await page.locator('.film-thumb').nth(1).click()
  await onSlide(page, 'title').click()
  await page.getByRole('textbox', { name: 'Heading', exact: true }).click()
  await page.keyboard.press('Control+a')
  await compose('물')
  await page.locator('.editor-canvas').click({ position: { x: 20, y: 200 } })
  await stored(title, (slides) => slides[1]?.title).toBe('물')

  // A letter with an accent is typed like any other, and is no step of its own.
  await page.locator('.film-thumb').nth(1).click()
  await onSlide(page, 'title').dblclick()
  await page.keyboard.press('Control+a')
  await page.keyboard.type('Caf')
  await compose('´')
  await compose('é')
  await confirm('é')
  await page.keyboard.type('s')
  await stored(title, (slides) => slides[1]?.title).toBe('Cafés')
  await page.keyboard.press('Control+z')
  await stored(title, (slides) => slides[1]?.title).toBe('물')

  // What iPhones hear, where they aren't sure of a word, comes as an input without a type.
  await page.keyboard.press('Control+a')
  await page.evaluate(() => {
    const field = document.activeElement!
    const isLetIn = field.dispatchEvent(new InputEvent('beforeinput', { bubbles: true, cancelable: true }))
    if (isLetIn) field.replaceChildren('Käse')
    field.dispatchEvent(new InputEvent('input', { bubbles: true }))
  })
  await stored(title, (slides) => slides[1]?.title).toBe('Käse')

  // There is no more room than for other typing.
  await page.locator('.film-thumb').first().click()
  await onSlide(page, 'title').dblclick()
  await page.keyboard.press('Control+a')
  await page.keyboard.insertText('x'.repeat(149))
  await compose('日本')
  await confirm('日本')
  await expect.poll(() => onSlide(page, 'title').innerText()).toMatch(/x日$/)

  await page.keyboard.press('Control+a')
  await compose('물')
  await page.reload()
  await stored(title, ([slide]) => slide?.title).toBe('물')
})

test('hands meet what they aim at', async () => {
  const title = 'Aimed at'
  const { page } = await openShow(title)
  const tools = page.getByRole('group', { name: 'Editing tools' })
  const before = (await storedSlides(title))[0]!

  // Another photo leaves the texts as they are.
  await tools.getByRole('button', { name: 'Image' }).click()
  await page.getByRole('button', { name: 'Replace', exact: true }).click()
  await page.getByRole('radio', { name: 'No image' }).click()
  await stored(title, ([slide]) => slide?.image).toBe('')
  expect((await storedSlides(title))[0]).toMatchObject({ design: before.design! })
  await undo(page).click()

  // A crop that was only looked at is no edit, which would hold up a planned post.
  const removal = await cornerOf(toolbar(page).getByRole('button', { name: 'Remove slide' }))
  await toolbar(page).getByRole('button', { name: 'Crop' }).click()
  // Whoever presses the same place again removes no slide, though its button lies there by then.
  for (const _ of '12') {
    await page.mouse.click(removal.x + 9, removal.y + 9)
    await toolbar(page).getByRole('button', { name: 'Crop' }).waitFor()
  }
  expect(await undo(page).isDisabled()).toBe(true)

  // What the crop panel cancels includes a crop that was made on the slide meanwhile.
  await page.getByRole('button', { name: 'Crop', exact: true }).last().click()
  const stage = await cornerOf(page.locator('.slide-stage'))
  await toolbar(page).getByRole('button', { name: 'Crop' }).click()
  await page.mouse.move(stage.x + stage.width / 2, stage.y + stage.height / 2)
  await page.mouse.wheel(0, -300)
  await toolbar(page).getByRole('button', { name: 'Done' }).click()
  await stored(title, ([slide]) => slide?.design?.imageCrop?.zoom).toBeGreaterThan(1)
  await page.locator('.inspector').getByRole('radio', { name: 'Left' }).first().click()
  await stored(title, ([slide]) => slide?.design?.imageFocal).toBe('left')
  await page.getByRole('button', { name: 'Cancel' }).click()
  await stored(title, ([slide]) => slide?.design).toEqual(before.design)
  expect(await undo(page).isDisabled()).toBe(true)

  // A look that was only tried leaves nothing behind, either.
  await tools.getByRole('button', { name: 'Text' }).click()
  for (const look of ['Box', 'Plain']) {
    await page.getByRole('radio', { name: look }).click()
    await stored(title, ([slide]) => slide?.design?.titleTextLook === 'tiktok-box').toBe(look === 'Box')
  }
  expect((await storedSlides(title))[0]).toMatchObject({ design: before.design!, layers: before.layers })

  // With several selected, the inspector's buttons place the one that it shows.
  await onSlide(page, 'lamp').click()
  await onSlide(page, 'chair').click({ modifiers: ['Shift'] })
  await page.getByRole('button', { name: 'Position & size' }).click()
  await page.getByRole('group', { name: 'Align layer' }).getByRole('button', { name: 'Align right' }).click()
  await stored(title, (slides) => [layerOf(slides, 'lamp').x, layerOf(slides, 'chair').x]).toEqual([
    0.08, 0.78,
  ])

  // After a click beside the elements, Tab begins with the first of them.
  await page.mouse.click(stage.x + 8, stage.y + 8)
  await page.keyboard.press('Tab')
  await page.locator('[data-sel-id="title"][data-selected]').waitFor()

  // An emptied heading has an outline, and is typed into there, wherever in it the second click lands.
  await page.keyboard.press('Delete')
  await stored(title, ([slide]) => slide?.title).toBe('')
  // Deleted once more by redo, it leaves no frame that would lie over other texts.
  await page.keyboard.press('Control+z')
  await page.locator('[data-sel-id="title"][data-selected]').waitFor()
  await page.keyboard.press('Control+Shift+z')
  await expect.poll(() => page.locator('[data-sel-id][data-selected]').count()).toBe(0)
  await tools.getByRole('button', { name: 'Layers' }).click()
  await page
    .getByRole('button', { name: /Heading/ })
    .first()
    .click()
  await toolbar(page).getByRole('button', { name: 'More actions' }).click()
  expect(await page.getByRole('menuitem', { name: 'Duplicate' }).isDisabled()).toBe(true)
  await page.keyboard.press('Escape')
  await onSlide(page, 'title').dblclick()
  await page.keyboard.type('Tea')
  await page.keyboard.press('Escape')
  await stored(title, ([slide]) => slide?.title).toBe('Tea')

  // Typing over selected words is one step.
  await page.keyboard.press('Enter')
  await page.keyboard.press('Control+a')
  await page.keyboard.type('Milk')
  await stored(title, ([slide]) => slide?.title).toBe('Milk')
  await page.keyboard.press('Control+z')
  await stored(title, ([slide]) => slide?.title).toBe('Tea')

  // An undo beside the slide may lead back to another one: whoever types on does so there.
  await page.keyboard.press('End')
  await page.keyboard.type('s')
  await stored(title, ([slide]) => slide?.title).toBe('Teas')
  await page.getByRole('button', { name: 'Edit slide 2' }).click()
  await onSlide(page, 'title').click()
  await page.getByRole('textbox', { name: 'Heading', exact: true }).click()
  await page.keyboard.press('Control+z')
  await stored(title, ([slide]) => slide?.title).toBe('Tea')
  await page.keyboard.type('s')
  await stored(title, ([slide]) => slide?.title).toBe('Teas')
  await page.keyboard.press('Control+z')
  await stored(title, ([slide]) => slide?.title).toBe('Tea')
  await page.keyboard.press('Escape')

  // What is typed right after adding a slide is its heading, though the letters are shortcuts.
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Add new slide' }).first().click()
  await page.keyboard.type('test it')
  await stored(title, (slides) => slides[1]?.title).toBe('test it')

  // After another slide was dragged past it, "Delete" still takes the one that shows.
  await drag(page, page.getByRole('button', { name: 'Edit slide 3' }), { x: 0, y: -140 })
  await stored(title, (slides) => slides[2]?.title).toBe('test it')
  await page.keyboard.press('Delete')
  await stored(title, (slides) => slides.map((slide) => slide.title)).toEqual(['Tea', 'Coffee second'])

  // Whoever takes back a step with a slide is on that slide again: the next key is meant for it.
  const steps = [
    { key: 'Alt+ArrowUp', from: 2, to: 1 },
    { key: 'Control+d', from: 1, to: 2 },
  ]
  for (const { key, from, to } of steps) {
    const isOn = (n: number) => page.locator(`.film-item:nth-child(${n}) [aria-current]:focus`).waitFor()
    await page.getByRole('button', { name: `Edit slide ${from}` }).click()
    await page.keyboard.press(key)
    await isOn(to)
    await page.keyboard.press('Control+z')
    await isOn(from)
  }

  // Quick presses of "Delete" take as many slides.
  for (const _ of '12') await page.keyboard.press('Control+d')
  await page.getByRole('button', { name: 'Edit slide 2' }).click()
  for (const last of [4, 3]) {
    await page.locator('.film-item:nth-child(2) [aria-current]:focus').waitFor()
    await page.keyboard.press('Delete')
    await page.getByRole('button', { name: `Edit slide ${last}` }).waitFor({ state: 'detached' })
  }

  // A text that was added after a click on its slide in the strip is deleted alone, without the slide.
  const added = page.locator('[data-sel-id^="layer-"][data-selected]')
  await page.getByRole('button', { name: 'Edit slide 1' }).click()
  await page.keyboard.press('t')
  await added.waitFor()
  await page.keyboard.press('Delete')
  await added.waitFor({ state: 'detached' })
  expect(await page.getByRole('button', { name: /^Edit slide \d/ }).count()).toBe(2)

  // With nothing selected, the slide is copied, as the bar above it says: once, however long the keys are held.
  // What follows sooner belongs to the same step.
  await page.waitForTimeout(EDITOR_HISTORY_DEFAULTS.coalesceMs + 100)
  await page.keyboard.down('Control')
  for (const _ of '123') await page.keyboard.down('d')
  for (const key of ['d', 'Control']) await page.keyboard.up(key)
  await page.getByRole('button', { name: 'Edit slide 3' }).waitFor()
  await page.keyboard.press('Control+z')
  await page.getByRole('button', { name: 'Edit slide 3' }).waitFor({ state: 'detached' })

  // A new text says what is pasted, or typed into it, in the lines that it had in a presentation.
  await page.keyboard.press('t')
  await page.evaluate(() => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', 'from a\vslide')
    document.body.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  })
  await stored(title, ([slide]) => JSON.stringify(slide?.layers)).toContain('from a\\nslide')

  // An undo leads back to it from another slide, which was clicked in the strip: "Delete" still takes the text alone.
  await page.getByRole('button', { name: 'Edit slide 2' }).click()
  await page.keyboard.press('Control+z')
  await added.waitFor()
  await page.keyboard.press('Delete')
  await added.waitFor({ state: 'detached' })
  expect(await page.getByRole('button', { name: /^Edit slide \d/ }).count()).toBe(2)
  await page.keyboard.press('t')
  await added.dblclick()
  await page.keyboard.type('first')
  const layerTexts = () =>
    stored(title, ([slide]) => slide?.layers.map((layer) => 'text' in layer && layer.text))
  await layerTexts().toContain('first')

  // A copied heading is words to whoever pastes it into a text.
  await page.keyboard.press('Escape')
  await onSlide(page, 'title').click()
  await page.keyboard.press('Control+c')
  await page.locator('[data-sel-id^="layer-"]').dblclick()
  await page.keyboard.press('End')
  await page.keyboard.press('Control+v')
  await layerTexts().toContain('firstTea')

  // Each of three quick presses on the same button counts, though the inspector shows another text by then.
  await page.keyboard.press('Escape')
  await onSlide(page, 'lamp').click()
  await page.getByRole('button', { name: 'Duplicate layer' }).click({ clickCount: 3, delay: 30 })
  await stored(title, ([slide]) => slide?.layers.length).toBe(7)

  // Whoever types a number and goes on with the mouse has it all the same.
  await onSlide(page, 'title').click()
  await page.getByLabel('Width (%)').fill('70')
  await drag(page, onSlide(page, 'title'), { x: 0, y: 30 })
  await stored(title, ([slide]) => slide?.design?.titleWidth).toBe(0.7)
  await page.getByLabel('Font size').last().fill('50')
  await page.mouse.click(stage.x + 8, stage.y + 8)
  await stored(title, ([slide]) => slide?.design?.titleFontSize).toBe(50)

  // Whoever clears the proposed idea for a picture writes their own, and not behind the old one.
  await tools.getByRole('button', { name: 'Image' }).click()
  await page.getByRole('button', { name: 'Create new' }).click()
  await page.locator('.image-panel-mode summary').click()
  await page.getByRole('textbox', { name: 'Image idea' }).fill('')
  await page.getByRole('textbox', { name: 'Image idea' }).pressSequentially('A red kite')
  await stored(title, ([slide]) => slide?.imagePrompt).toBe('A red kite')

  // On a theme's colours, too, a double click on the heading leads to its words.
  const sticker = { id: 'logo', type: 'image', src: (await storedSlides(title))[0]?.image, visible: true }
  const place = { x: 0.4, y: 0.4, width: 0.2, height: 0.2, opacity: 1, rotation: 0, behindText: true }
  const slides = [
    { title: 'Plain words', body: '', design: null },
    { title: 'With a logo', body: '', design: null, layers: [{ ...sticker, ...place }] },
  ]
  await service.request('/api/drafts', { body: { title: 'On blue', theme: 'blue', slides } })
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  await page
    .getByRole('button', { name: /On blue/ })
    .first()
    .click()
  await page.getByText('Plain words').or(page.locator('.inspector-text')).first().waitFor()
  await page.mouse.dblclick(stage.x + 0.3 * stage.width, stage.y + 0.27 * stage.height)
  await page.keyboard.type(' here')
  await stored('On blue', ([slide]) => [slide?.title, slide?.layers]).toEqual(['Plain words here', []])
  // Beside it, a text is added for whoever types there, and for nobody else.
  await page.mouse.dblclick(stage.x + 0.5 * stage.width, stage.y + 0.9 * stage.height)
  const newText = page.locator('[data-sel-id^="layer-"]')
  await newText.waitFor()
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await newText.waitFor({ state: 'detached' })
  await page.mouse.dblclick(stage.x + 0.5 * stage.width, stage.y + 0.9 * stage.height)
  await newText.waitFor()
  // What goes out lacks it, too: without it, the slideshow would differ from its planned post.
  await page.getByRole('button', { name: 'Open preview' }).click()
  await newText.waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')

  // Nothing lies behind its texts, so no sticker is offered that place.
  await page.getByRole('button', { name: 'Edit slide 2' }).click()
  await onSlide(page, 'logo').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Flip vertically' }).waitFor()
  expect(await page.getByRole('menuitem', { name: /the text$/ }).count()).toBe(0)
  await page.keyboard.press('Escape')
  await page.getByRole('switch', { name: 'Sticker shadow' }).waitFor()
  expect(await page.getByRole('switch', { name: /behind/i }).count()).toBe(0)
})
