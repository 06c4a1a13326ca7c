import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import type { Page } from 'playwright'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { ffmpegPath } from '../../server/video/media-tools.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { writeSound } from '../support/film.ts'
import { openDraft } from '../support/open-draft.ts'
import { closeBrowser, newProfile, openPage } from '../support/open-page.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService
beforeAll(async () => {
  service = await startService()
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})

const SMALL = { width: 270, height: 480 }

const slides: JsonRecord[] = ['#8a2f2f', '#2f6f8a', '#3d7a4a', '#7a5a2f'].map((background, index) => ({
  title: `Gewohnheit ${index + 1}`,
  body: 'Ein Glas Wasser, bevor der Tag anfängt.',
  design: { background, ink: '#ffffff', layout: 'centered' },
}))
/** Where their number doesn't matter: each slide is drawn several times over. */
const two = slides.slice(0, 2)

const studioOf = (page: Page) => page.getByRole('region', { name: 'Video-Studio' })

async function isReady(page: Page): Promise<void> {
  const waits = studioOf(page).getByText(/^Vorschau|^Musik wird noch/)
  await page.getByRole('img', { name: 'Video-Vorschau' }).waitFor()
  await expect.poll(() => waits.count(), { timeout: 60_000 }).toBe(0)
}

async function openStudio(page: Page, title = /Ruhiger Morgen/): Promise<void> {
  await openDraft(page, title)
  await page.getByRole('button', { name: 'Exportieren' }).click()
  await page.getByRole('menuitem', { name: /Video erstellen/ }).click()
  await isReady(page)
}

/** The preview's picture at a frame of the video. */
async function previewAt(page: Page, frame: number): Promise<Buffer> {
  const picture = await page.getByRole('slider', { name: 'Abspielposition' }).evaluate(
    async (slider, ms) => {
      const field = slider as HTMLInputElement
      field.step = '1'
      // React hears of a change only through the element's own setter.
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, String(ms))
      field.dispatchEvent(new Event('input', { bubbles: true }))
      await new Promise(requestAnimationFrame)
      return document.querySelector<HTMLCanvasElement>('.video-preview canvas')?.toDataURL()
    },
    Math.round((frame * 1000) / 30),
  )
  return sharp(Buffer.from(picture?.split(',')[1] ?? '', 'base64'))
    .resize(SMALL.width, SMALL.height, { fit: 'fill' })
    .removeAlpha()
    .raw()
    .toBuffer()
}

function filmFrames(film: string): Buffer[] {
  const { width, height } = SMALL
  const small = `scale=${width}:${height}:flags=area:in_color_matrix=bt709:in_range=tv,format=rgb24`
  const { stdout } = spawnSync(
    ffmpegPath(),
    ['-v', 'error', '-i', film, '-vf', small, '-f', 'rawvideo', '-'],
    {
      maxBuffer: 2 ** 31,
    },
  )
  const size = width * height * 3
  return Array.from({ length: stdout.length / size }, (_, frame) =>
    stdout.subarray(frame * size, (frame + 1) * size),
  )
}

/** How far two pictures lie apart on average, of 255. */
function distance(a: Buffer, b: Buffer): number {
  let sum = 0
  for (let at = 0; at < a.length; at++) sum += Math.abs(a[at]! - (b[at] ?? 0))
  return sum / a.length
}

test('a slideshow becomes a video, edited by mouse and keyboard, and its file shows what the preview showed', async () => {
  const short = slides.slice(0, 3).map((slide) => ({ ...slide, body: 'Ein Glas Wasser.' }))
  await service.request('/api/drafts', {
    body: { title: 'Ruhiger Morgen', brand: 'Mein Laden', slides: short },
  })
  const { page, complaints } = await openPage(service.url, { locale: 'de', width: 900, height: 600 })
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const clips = page.getByRole('list', { name: 'Slides' }).getByRole('listitem')
  await openStudio(page)

  await button('Hereingleiten').click()
  // A look belongs to the slide, not to the film, and is taken back in its turn.
  const look = (name: string) => page.getByRole('radio', { name })
  await look('Kontur').check()
  await button('Rückgängig').click()
  await expect.poll(() => look('Schlicht').isChecked()).toBe(true)
  expect(await button('Hereingleiten').getAttribute('aria-pressed')).toBe('true')
  // And it comes back in its turn.
  await button('Rückgängig').click()
  await button('Wiederholen').click()
  await expect.poll(() => button('Hereingleiten').getAttribute('aria-pressed')).toBe('true')
  expect(await look('Kontur').isChecked()).toBe(false)
  await button('Wiederholen').click()
  await expect.poll(() => look('Kontur').isChecked()).toBe(true)
  await button('Rückgängig').click()
  await expect.poll(() => look('Schlicht').isChecked()).toBe(true)
  await button('Wörter').click()
  await page.getByRole('tab', { name: 'Untertitel' }).click()
  await button('Untertitel aus Slide-Text').click()
  await button('Karaoke').first().click()
  // Its panel scrolls, never the page, which would take the timeline along.
  await page.getByRole('tabpanel').getByRole('button', { name: 'Mehr' }).click()
  expect(await page.evaluate(() => document.documentElement.scrollHeight - innerHeight)).toBe(0)

  // The second slide gets longer, then loses its second half.
  const end = await page.getByRole('slider', { name: 'Dauer von Slide 2' }).boundingBox()
  if (!end) throw new Error('The second slide has no end.')
  await page.mouse.move(end.x + end.width / 2, end.y + 10)
  await page.mouse.down()
  await page.mouse.move(end.x + 90, end.y + 10, { steps: 5 })
  await page.mouse.up()
  const secondLength = async () =>
    Number(
      await page.getByRole('slider', { name: 'Dauer von Slide 2' }).first().getAttribute('aria-valuenow'),
    )
  expect(await secondLength()).toBeGreaterThan(3500)
  await page.keyboard.press('Home')
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('ArrowRight')
  await page.getByRole('slider', { name: 'Abspielposition' }).evaluate((slider) => {
    ;(slider as HTMLInputElement).stepDown(45)
    slider.dispatchEvent(new Event('input', { bubbles: true }))
  })
  await clips.nth(1).click({ position: { x: 40, y: 10 } })
  await page.keyboard.press('Control+b')
  await expect.poll(() => clips.count()).toBe(4)
  await clips.nth(2).click({ position: { x: 12, y: 10 } })
  await page.keyboard.press('Delete')
  await expect.poll(() => clips.count()).toBe(3)
  // A whole slide that is taken out of the film can come back.
  await clips.nth(2).click({ position: { x: 12, y: 10 } })
  await page.keyboard.press('Delete')
  await expect.poll(() => clips.count()).toBe(2)
  await button('Szene zurückholen').click()
  await page.getByRole('menuitem').click()
  await expect.poll(() => clips.count()).toBe(3)

  await page.getByRole('tab', { name: 'Musik' }).click()
  const tracks = page.getByRole('region', { name: 'Musik' }).getByRole('listitem')
  await tracks.nth(1).getByRole('button').last().click()
  await button('An Beat anpassen').click()

  await previewAt(page, 0)
  await button('Abspielen').click()
  await expect
    .poll(() => page.getByRole('slider', { name: 'Abspielposition' }).inputValue().then(Number))
    .toBeGreaterThan(300)
  // Another track that is chosen meanwhile goes on with the film. One that is only listened to stops it.
  await tracks.nth(2).getByRole('button').last().click()
  const music = studioOf(page).locator('audio').first()
  const isHeard = () => music.evaluate((player: HTMLAudioElement) => !player.paused && player.currentTime > 0)
  await expect.poll(isHeard).toBe(true)
  await tracks.nth(1).getByRole('button').first().click()
  await button('Abspielen').waitFor()
  await expect.poll(isHeard).toBe(false)

  const shown = new Map<number, Buffer>()
  for (const frame of [4, 12, 40, 80, 90, 100, 130, 160, 200, 240])
    shown.set(frame, await previewAt(page, frame))
  await button('Video exportieren').click()
  await button('Export starten').click()
  await page.getByText('Video fertig').waitFor({ timeout: 180_000 })
  const download = page.waitForEvent('download')
  await page.getByRole('link', { name: 'Video sichern' }).click()
  const film = join(service.data, 'film.mp4')
  await (await download).saveAs(film)
  const frames = filmFrames(film)
  for (const [frame, picture] of shown) {
    expect(distance(picture, frames[frame]!), `frame ${frame}`).toBeLessThan(6)
  }
  // Another frame would not pass for it.
  expect(distance(shown.get(4)!, frames[160]!)).toBeGreaterThan(20)

  // Closed by mistake, it is still there.
  await page.keyboard.press('Escape')
  await button('Video exportieren').click()
  await page.getByRole('link', { name: 'Video sichern' }).waitFor()
  await page.keyboard.press('Escape')
  const length = await page.getByText(/^\/ 0:/).innerText()
  await studioOf(page).getByText('Gespeichert').waitFor()
  // However often that happens.
  for (let reload = 0; reload < 2; reload++) {
    await page.reload()
    await isReady(page)
  }
  expect(await page.getByText(/^\/ 0:/).innerText()).toBe(length)
  expect(complaints).toEqual([])
}, 300_000)

test('a slideshow opened from the video studio of another one stays as it was, which gets its last changes', async () => {
  const save = (title: string, titles: string[]) =>
    service.request('/api/drafts', {
      body: { title, brand: 'Mein Laden', slides: titles.map((text) => ({ title: text, body: '' })) },
    })
  const first = await save('Morgenritual', ['Früh auf', 'Wasser trinken', 'Kurz dehnen'])
  const other = await save('Abendritual', ['Licht aus', 'Handy weg', 'Tief atmen'])
  const slidesOf = async ({ body }: typeof other) =>
    (await service.request(`/api/drafts/${body.id}`)).body.slides
  const before = await slidesOf(other)

  const { page } = await openPage(service.url, { locale: 'de' })
  await page.goto(`${service.url}/#library`)
  await page
    .getByRole('button', { name: /Morgenritual/ })
    .first()
    .click()
  await page.getByRole('button', { name: 'Exportieren' }).click()
  await page.getByRole('menuitem', { name: /Video erstellen/ }).click()
  await isReady(page)
  await page.getByRole('button', { name: 'Hereingleiten', exact: true }).click()
  await page.keyboard.press('Control+k')
  await page.keyboard.type('Abendritual')
  await page.getByRole('option', { name: 'Abendritual', selected: true }).waitFor()
  await page.keyboard.press('Enter')
  await page.getByText('Licht aus').first().waitFor()
  await expect.poll(async () => (await slidesOf(first))[0]).toHaveProperty('videoTransition')
  await page.reload()
  await page.getByText('Licht aus').first().waitFor()
  expect(await slidesOf(other)).toEqual(before)

  await page.getByRole('button', { name: 'Exportieren' }).click()
  await page.getByRole('menuitem', { name: /Video erstellen/ }).click()
  await isReady(page)
  await page.getByRole('button', { name: 'Hereingleiten', exact: true }).click()
  await page.getByRole('button', { name: 'Neue Slideshow' }).first().click()
  await page.getByText('Worum geht es in deiner Slideshow?').waitFor()
})

test('a caption that is still being typed is kept by "Back" and by a reload', async () => {
  const { body: draft } = await service.request('/api/drafts', {
    body: { title: 'Mittagspause', slides: two },
  })
  const { page } = await openPage(`${service.url}/#library`, { locale: 'de' })
  const planned = {
    id: 'planned',
    draftId: draft.id,
    status: 'scheduled',
    channels: { tiktok: { status: 'ready' } },
    videoProject: { version: 1 },
  }
  await page.route(/\/api\/publications(\?|$)/, (route) =>
    route.fulfill({ json: { publications: [planned] } }),
  )
  const caption = page.getByRole('textbox', { name: 'Untertitel bearbeiten' }).first()
  const openCaptions = async () => {
    await page.getByRole('button', { name: 'Exportieren' }).click()
    await page.getByRole('menuitem', { name: /Video erstellen/ }).click()
    await page.getByRole('tab', { name: 'Untertitel' }).click()
  }
  const stored = async () => {
    const { body } = await service.request(`/api/video-studio/project/${draft.id}`)
    return body.project?.captions.items[0]?.text
  }
  await page
    .getByRole('button', { name: /Mittagspause/ })
    .first()
    .click()
  await openCaptions()
  // What is changed from here on is not in the post that waits for its time.
  await page.getByText(/^Dein vorbereiteter Beitrag nutzt dieses Video/).waitFor()
  await page.getByRole('button', { name: 'Untertitel aus Slide-Text' }).click()

  // Other lines are made of the slides again; what was written by hand is a press away.
  await caption.fill('Von Hand')
  await page.getByRole('button', { name: 'Neu erzeugen' }).click()
  await expect.poll(() => caption.inputValue()).not.toBe('Von Hand')
  const neon = page.getByRole('button', { name: 'Neon', exact: true })
  await neon.click()
  await page.getByRole('status').getByRole('button', { name: 'Rückgängig' }).click()
  await expect.poll(() => caption.inputValue()).toBe('Von Hand')
  expect(await neon.getAttribute('aria-pressed')).toBe('true')

  // Nor does a new text of its slide, written in another window, take its place.
  await caption.fill('Mitten im')
  const { body: found } = await service.request(`/api/drafts/${draft.id}`)
  const renamed = [{ ...found.slides[0], title: 'Ganz anders und viel länger' }, ...found.slides.slice(1)]
  await service.request('/api/drafts', { body: { ...found, slides: renamed, basedOn: found.updatedAt } })
  await page.getByText('Ganz anders und viel länger').first().waitFor()
  await page.keyboard.type(' Satz')
  await expect.poll(stored).toBe('Mitten im Satz')

  await caption.fill('Vor dem Zurück')
  await page.goBack()
  await expect.poll(stored).toBe('Vor dem Zurück')
  await openCaptions()
  await caption.fill('Vor dem Neuladen')
  await page.reload()
  await expect.poll(stored).toBe('Vor dem Neuladen')
})

test('the film of a slideshow that could not be saved yet keeps what was written on it when its studio is left', async () => {
  const { page } = await openPage(service.url, { locale: 'de' })
  await page.route('**/api/drafts', (route) => route.fulfill({ status: 507, json: { error: 'Kein Platz.' } }))
  await page
    .getByRole('textbox', { name: 'TikTok-Link, Nische oder Idee' })
    .fill('Warum Katzen so viel schlafen')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: /^Anpassen/ }).click()
  await page.getByRole('button', { name: /^Ohne KI erstellen/ }).click()
  const caption = page.getByRole('textbox', { name: 'Untertitel bearbeiten' }).first()
  const openCaptions = async () => {
    await page.getByRole('button', { name: 'Exportieren' }).click()
    await page.getByRole('menuitem', { name: /Video erstellen/ }).click()
    await page.getByRole('tab', { name: 'Untertitel' }).click()
  }
  await openCaptions()
  await page.getByRole('button', { name: 'Untertitel aus Slide-Text' }).click()
  await caption.fill('Von Hand')
  await page.goBack()
  await openCaptions()
  await expect.poll(() => caption.inputValue()).toBe('Von Hand')
})

test('in a studio opened by keyboard, the space bar plays the film, and does not lead out of it', async () => {
  await service.request('/api/drafts', { body: { title: 'Kaffeepause', slides: two } })
  const { page } = await openPage(service.url, { locale: 'de' })
  await openDraft(page, /Kaffeepause/)
  await page.getByRole('button', { name: 'Exportieren' }).click()
  await page.getByRole('menuitem', { name: /Video erstellen/ }).press('Enter')
  await isReady(page)
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe('BUTTON')
  // Right after the last press, a key counts for nothing.
  await page.waitForTimeout(1600)
  await page.keyboard.press('Space')
  await page.getByRole('button', { name: 'Pause', exact: true }).waitFor()
})

test('two windows show one film, and neither takes back the music of the other', async () => {
  const { body: draft } = await service.request('/api/drafts', { body: { title: 'Nachmittag', slides: two } })
  const profile = await newProfile()
  const openFilm = async () => {
    const { page } = await openPage(`${service.url}/#library`, { locale: 'de', profile })
    await page
      .getByRole('button', { name: /Nachmittag/ })
      .first()
      .click()
    await page.getByRole('button', { name: 'Exportieren' }).click()
    await page.getByRole('menuitem', { name: /Video erstellen/ }).click()
    await isReady(page)
    return page
  }
  const [one, other] = [await openFilm(), await openFilm()]
  const stored = async () =>
    (await service.request(`/api/video-studio/project/${draft.id}`)).body.project ?? { shots: [] }
  const trackOf = async () => (await stored()).audio?.music?.trackId
  await expect.poll(trackOf).toBeTruthy()
  const proposed = await trackOf()

  await one.getByRole('tab', { name: 'Musik' }).click()
  await one
    .getByRole('region', { name: 'Musik' })
    .getByRole('listitem')
    .nth(1)
    .getByRole('button')
    .last()
    .click()
  await expect.poll(trackOf).not.toBe(proposed)
  const chosen = await trackOf()
  await other.getByRole('button', { name: 'Hereingleiten', exact: true }).click()
  await expect.poll(async () => (await stored()).shots[0]?.transition).toBe('slide')
  await one.getByRole('tab', { name: 'Slide', exact: true }).click()
  await expect
    .poll(() => one.getByRole('button', { name: 'Hereingleiten', exact: true }).getAttribute('aria-pressed'))
    .toBe('true')
  expect(await trackOf()).toBe(chosen)

  // Its film names a recording whose file was lost.
  const project = await stored()
  const fileId = '00000000-0000-4000-8000-000000000000'
  const voiceOver = { fileId, name: 'Stimme.wav', durationMs: 1000, offsetMs: 0, media: null }
  await service.request(`/api/video-studio/project/${draft.id}`, {
    body: {
      project: { ...project, audio: { ...project.audio, voiceOver } },
      baseRevision: project.revision,
    },
  })
  await one.getByRole('button', { name: 'Zur Aufnahme' }).click()
  await one.getByText('Voice-over fehlt.').waitFor()

  // Whoever wants no music beside their voice has none after "Undo", nor beside the next recording.
  const recording = await writeSound(service.data, 'Take.wav', new Float32Array(48_000))
  const record = () => one.locator('input[type=file][accept^=audio]').setInputFiles(recording)
  const heard = async () => {
    const { music, voiceOver } = (await stored()).audio
    return [music?.trackId ?? null, voiceOver?.name ?? null]
  }
  await record()
  await expect.poll(heard).toEqual([chosen, 'Take.wav'])
  await one.getByRole('switch', { name: 'Ohne zusätzliche Musik' }).press('Space')
  await expect.poll(heard).toEqual([null, 'Take.wav'])
  const remove = one.getByRole('button', { name: 'Voice-over entfernen' })
  await remove.click()
  await expect.poll(heard).toEqual([chosen, null])
  await one.getByRole('button', { name: 'Rückgängig' }).click()
  await expect.poll(heard).toEqual([null, 'Take.wav'])
  await remove.click()
  await expect.poll(heard).toEqual([chosen, null])
  await record()
  await expect.poll(heard).toEqual([null, 'Take.wav'])
})

test('no video is exported without a sticker whose file is gone', async () => {
  const logo = { id: 'logo', type: 'image', src: '/media/00000000-0000-4000-8000-000000000000.png' }
  const place = { x: 0.1, y: 0.7, width: 0.2, height: 0.1, rotation: 0, opacity: 1, visible: true }
  const body = {
    title: 'Mit Logo',
    slides: two.with(1, { ...two[1]!, layers: [{ ...logo, ...place }] }),
  }
  expect((await service.request('/api/drafts', { body })).status).toBeLessThan(300)
  const { page } = await openPage(`${service.url}/#library`, { locale: 'de' })
  await page
    .getByRole('button', { name: /Mit Logo/ })
    .first()
    .click()
  await page.getByRole('button', { name: 'Exportieren' }).click()
  await page.getByRole('menuitem', { name: /Video erstellen/ }).click()
  await isReady(page)
  await page.getByRole('button', { name: 'Video exportieren' }).click()
  await page.getByRole('button', { name: 'Export starten' }).click()
  await page.getByRole('alert').getByText('Auf Slide 2 fehlt ein Sticker.').waitFor()
})

test('the desktop program hears that a video is being made, which would end with it', async () => {
  await service.request('/api/drafts', { body: { title: 'Feierabend', slides } })
  const { page } = await openPage(service.url, { locale: 'de' })
  let isBusy: boolean | undefined
  await page.exposeFunction('noteState', (state: { busy: boolean }) => {
    isBusy = state.busy
  })
  await page.addInitScript(() => {
    const setEditorState = async (state: object) =>
      (window as unknown as { noteState: (state: object) => unknown }).noteState(state)
    Object.assign(window, { vazuvedDesktop: { setEditorState } })
  })
  async function beginExport(): Promise<void> {
    await page.getByRole('button', { name: 'Export starten' }).click()
    await expect.poll(() => isBusy).toBe(true)
    // Nobody is so quick that the browser has yet to store what it was told.
    await page.waitForTimeout(300)
  }
  await page.goto(`${service.url}/#library`)
  await page.reload()
  await openStudio(page, /Feierabend/)
  await page.getByRole('button', { name: 'Video exportieren' }).click()
  await expect.poll(() => isBusy).toBe(false)
  await page.getByRole('button', { name: 'Export starten' }).click()
  await expect.poll(() => isBusy).toBe(true)
  await page.getByRole('button', { name: 'Abbrechen', exact: true }).click()
  await expect.poll(() => isBusy).toBe(false)

  // Whoever leaves meanwhile, or loads the page anew, hears that there will be none.
  await page.getByRole('button', { name: 'Export starten' }).click()
  await expect.poll(() => isBusy).toBe(true)
  await page.getByRole('button', { name: 'Neue Slideshow' }).first().click()
  await page.getByText('Der Export wurde unterbrochen.').waitFor()
  await openStudio(page, /Feierabend/)
  await page.getByRole('button', { name: 'Video exportieren' }).click()
  await beginExport()
  await page.reload({ waitUntil: 'commit' })
  await page.getByText('Der Export wurde unterbrochen.').waitFor()

  // Whoever quits reads it in the next window.
  await isReady(page)
  await page.getByRole('button', { name: 'Video exportieren' }).click()
  await beginExport()
  const next = await page.context().newPage()
  await page.close()
  await next.goto(service.url)
  // It goes by itself, perhaps before the studio is ready.
  await Promise.all([
    next.getByText('Der Export wurde unterbrochen.').waitFor(),
    openStudio(next, /Feierabend/),
  ])
})
