/*
 * Drives a real browser against one running service and checks where late work ends up. Apart from
 * the undo test, each test holds a request or its answer at a Playwright route, then leaves the
 * slideshow, reloads or starts something else, lets the answer go, and polls what the service has
 * stored. Routes are set before the click that triggers them, and the test waits for the request
 * to arrive before it moves on. The tests share one service, so drafts pile up: titles and ideas
 * differ from test to test, and totals are compared with an earlier count or filtered by idea.
 */
import type { Page, Route } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { chooseText } from '../support/slide-fields.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService
beforeAll(async () => {
  service = await startService({ env: { RADAREZ_TRANSLATE_STUB: '1' } })
})
afterAll(async () => {
  // The browser goes first, so that no open page is left calling a service that has stopped.
  await closeBrowser()
  await service.stop()
})

/**
 * The title becomes the prefix of the slide titles: 'Morgen' gives 'Morgen Eins', 'Morgen Zwei'
 * and 'Morgen Drei'. Tests find slides by these names and tell new texts from old by them, so a
 * changed pattern breaks the lookups.
 */
async function saveDraft(title: string, workspace = 'main'): Promise<string> {
  const slides = ['Eins', 'Zwei', 'Drei'].map((number) => ({
    title: `${title} ${number}`,
    body: 'Ein Glas Wasser, bevor der Tag anfängt.',
    design: { background: '#2f6f8a', ink: '#ffffff', layout: 'centered' },
  }))
  return (await service.request('/api/drafts', { workspace, body: { title, slides } })).body.id
}

/** Without the post texts, which the service prepares by itself. */
async function stored(id: string, workspace = 'main') {
  // Whole drafts are compared before and after a test, and a field that changes on its own would
  // make that comparison fail.
  const { publishCopy: _ownWork, ...draft } = (await service.request(`/api/drafts/${id}`, { workspace })).body
  return draft
}

/** Keeps requests waiting until the test lets them go on. */
async function hold(page: Page, path: string, answer?: object) {
  // One promise gates every request to the path: after `release`, later requests pass without
  // waiting. `arrived` settles at the first request, and further calls to resolve it change
  // nothing. With `answer` the service never sees the request; without it the service starts its
  // work only after the release.
  const { promise, resolve: release } = Promise.withResolvers<void>()
  const arrived = Promise.withResolvers<void>()
  await page.route(`**/api/${path}`, async (route: Route) => {
    arrived.resolve()
    await promise
    await (answer ? route.fulfill({ json: answer }) : route.continue())
  })
  return { arrived: arrived.promise, release }
}

/** The service does what it is asked for, and its answer comes late. */
async function holdAnswer(page: Page, path: string) {
  const { promise, resolve: release } = Promise.withResolvers<void>()
  const arrived = Promise.withResolvers<void>()
  await page.route(`**/api/${path}`, async (route: Route) => {
    // Fetching before `arrived` settles means the service has already answered by the time the
    // test moves on. With `hold`, in contrast, it has not yet been asked at that point.
    const response = await route.fetch()
    arrived.resolve()
    await promise
    // Whoever asked may have gone.
    await route.fulfill({ response }).catch(() => {})
  })
  return { arrived: arrived.promise, release }
}

test('what was begun for one slideshow arrives there, wherever its person has gone', async () => {
  const sea = (await service.request('/api/workspaces', { body: { name: 'Meer' } })).body.workspace.id
  const morning = await saveDraft('Morgen')
  const evening = await saveDraft('Abend')
  const beach = await saveDraft('Strand', sea)
  const noon = await saveDraft('Mittag')
  const template = { id: 'slow-mornings', language: 'fr' }
  // A template used in another language yields a draft that still has to be translated, so its
  // language turning to 'fr' later proves that the held translation reached it.
  const foreign = (await service.request('/api/starter-templates/use', { body: template })).body
  // One bystander lies in the same workspace and one in the other, so a result written to the
  // wrong slideshow or the wrong brand shows up in either case.
  const others = async () => [await stored(evening), await stored(beach, sea)]
  const before = await others()

  const { page } = await openPage(service.url, { locale: 'de', desktop: true })
  // Going through the search makes this work from whatever view is open. The last wait holds until
  // the title is shown as a button, so that the next click does not land in the slideshow just
  // left.
  const open = async (title: string) => {
    await page.keyboard.press('Control+k')
    await page.getByRole('combobox', { name: 'Bereich oder Entwurf suchen' }).fill(title)
    await page.getByRole('option', { name: title }).first().click()
    await page.getByRole('button', { name: title, exact: true }).first().waitFor()
  }
  const changeBrand = async (name: string) => {
    await page.getByRole('navigation', { name: 'Marken' }).getByRole('button').click()
    await page.getByRole('menuitemradio', { name }).click()
  }
  // Slide numbers count from 1. The first action is held at the picture request, and the person
  // leaves before it is done. The final check still finds three slides, so the picture must arrive
  // while the removal after it must not be carried out.
  const actions = [
    { type: 'editor.replaceImage', label: 'Bild', args: { slide: 2, prompt: 'Ein See' } },
    { type: 'editor.removeSlide', label: 'Entfernen', args: { slide: 1 } },
  ]
  const text = await hold(page, 'studio/text-assist', { options: ['Kurz'] })
  // No answer is given here, so the service makes the picture itself after the release, which is
  // why the check looks for a '/media/' address.
  const picture = await hold(page, 'agent/slide-image')
  const texts = await hold(page, 'studio/generate', {
    slides: ['Neu 1', 'Neu 2', 'Neu 3'].map((title) => ({ title, body: 'Neu' })),
  })
  const translation = await hold(page, 'drafts/translate')
  // Only requests that carry a job id match, so a sticker request without one goes through and the
  // wait falls on asking for the result.
  const sticker = await hold(page, 'stickers?jobId=*')
  await page.route('**/api/agent/turn', (route) => route.fulfill({ json: { reply: 'Gern.', actions } }))

  await page.goto(`${service.url}/#library`)
  await page
    .getByRole('button', { name: /Morgen/ })
    .first()
    .waitFor()
  await open(foreign.title)
  await page.getByRole('button', { name: /übersetzen/ }).click()
  await translation.arrived
  await open('Morgen')
  // The listener has to exist before the click, or a quick download would be missed. It is awaited
  // only after 'Mittag' is open, so the file name shows that the export kept the slideshow it was
  // started from.
  const file = page.waitForEvent('download')
  await page.getByRole('button', { name: 'Exportieren' }).click()
  await page.getByRole('menuitem', { name: 'Alle Slides herunterladen' }).click()
  await open('Mittag')
  expect((await file).suggestedFilename()).toContain('morgen')
  await page.getByRole('button', { name: 'Texte mit KI neu schreiben' }).click()
  // Two quick clicks must still leave 'Mittag' with one set of three new texts.
  await page.getByRole('button', { name: 'Texte neu schreiben' }).dblclick()
  await texts.arrived

  await open('Morgen')
  await page.getByRole('button', { name: 'Morgen Eins' }).first().click()
  await page.getByRole('button', { name: 'Kürzer' }).click()
  await text.arrived
  await page.getByRole('button', { name: 'Sticker' }).last().click()
  await page.getByRole('button', { name: /KI-Sticker/ }).click()
  await page.getByRole('textbox', { name: 'Sticker beschreiben' }).fill('Ein Stern')
  await page.keyboard.press('Enter')
  await sticker.arrived
  await page.getByRole('button', { name: 'Assistent öffnen' }).click()
  await page.getByRole('dialog', { name: 'Assistent' }).getByRole('textbox').fill('Neues Bild für Slide 2')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Ja, übernehmen' }).click()
  await picture.arrived

  await open('Abend')
  // Released while 'Abend' is open: the shorter title has to go into the first slide of 'Morgen',
  // not into the slideshow on screen. Polling allows for the time until it is saved.
  text.release()
  await expect.poll(async () => (await stored(morning)).slides[0].title).toBe('Kurz')

  // Back, then to the other brand, while a search waits for its answer.
  await page.goBack()
  const search = await holdAnswer(page, 'public-research')
  await page.getByRole('button', { name: 'Entdecken' }).click()
  await page.getByRole('textbox', { name: 'Nische, Thema oder TikTok-Link' }).fill('Kaltes Wasser')
  await page.keyboard.press('Enter')
  await search.arrived
  const searchesOf = async (workspace: string) =>
    (await service.request('/api/research/searches', { workspace })).body.searches
  await page.getByRole('button', { name: 'Beiträge' }).click()
  await changeBrand('Meer')
  await page
    .getByRole('button', { name: /Strand/ })
    .first()
    .waitFor()
  // All that is still held comes back at once while the other brand is open, so none of the
  // results can rely on the current view to find its target.
  for (const held of [picture, sticker, texts, translation, search]) held.release()
  // Arrays must match in length here, so this also counts the slides. The first has the short
  // title and the sticker as its layer, the second the picture and no sticker, and the third is as
  // it was saved.
  await expect
    .poll(async () => (await stored(morning)).slides)
    .toMatchObject([
      { title: 'Kurz', layers: [{ type: 'image' }] },
      { title: 'Morgen Zwei', image: expect.stringContaining('/media/'), layers: [] },
      { title: 'Morgen Drei', image: '' },
    ])
  const titlesOf = async (id: string) =>
    (await stored(id)).slides.map(({ title }: { title: string }) => title)
  await expect.poll(() => titlesOf(noon)).toEqual(['Neu 1', 'Neu 2', 'Neu 3'])
  await expect.poll(() => stored(foreign.id)).toMatchObject({ language: 'fr' })
  // This comes after the polls above, once the late results have landed; checked earlier, it could
  // pass before anything had a chance to go astray.
  expect(await others()).toEqual(before)

  expect(await searchesOf(sea)).toEqual([])
  await page.getByRole('button', { name: 'Entdecken' }).click()
  // Counting does not wait, so the search field must be there first; otherwise a zero could just
  // mean that the view had not been drawn yet.
  await page.getByRole('textbox', { name: 'Nische, Thema oder TikTok-Link' }).waitFor()
  expect(await page.getByText('Kaltes Wasser').count()).toBe(0)
  await changeBrand('My brand')
  await page.getByRole('button', { name: 'Entdecken' }).click()
  await page.getByRole('status').filter({ hasText: 'Kaltes Wasser' }).waitFor()
})

test('what is typed while a slideshow is translated stays in it, also when the page is loaded anew', async () => {
  const template = { id: 'slow-mornings', language: 'it' }
  const { id, title } = (await service.request('/api/starter-templates/use', { body: template })).body
  const countDrafts = async () => (await service.request('/api/state')).body.drafts.length
  const before = await countDrafts()
  const { page } = await openPage(`${service.url}/#library`, { locale: 'de' })
  const translation = await holdAnswer(page, 'drafts/translate')
  await page.getByRole('button', { name: title }).first().click()
  await page.getByRole('button', { name: /übersetzen/ }).click()
  await translation.arrived
  await page.locator('[data-sel-id="title"]').dblclick()
  await page.keyboard.press('Control+a')
  await page.keyboard.type('Mein Titel')
  await page.keyboard.press('Escape')
  // The undo entry shows that the typing has become an edit of the slideshow. Reloading sooner
  // could lose the text before the page had taken it over.
  await page.getByRole('button', { name: /^Rückgängig: .* bearbeiten/ }).waitFor()
  // The pattern must equal the one built in `holdAnswer`. Without this the reloaded page's own
  // translation request would be caught as well; now it goes straight to the service.
  await page.unroute('**/api/drafts/translate')
  await page.reload()
  // The page that asked is gone by now, so this answer reaches nobody, and the translation has to
  // come about without it.
  translation.release()
  await expect
    .poll(async () => {
      const { language, slides } = await stored(id)
      // The first slide keeps the typed title while the second is translated: four characters are
      // enough to compare with '(IT)'.
      return [language, slides[0].title, slides[1].title.slice(0, 4)]
    })
    .toEqual(['it', 'Mein Titel', '(IT)'])
  // The translation must change the draft itself and not leave a copy beside it.
  expect(await countDrafts()).toBe(before)
})

test('an undone translation takes along title and caption, and is offered again', async () => {
  const template = { id: 'slow-mornings', language: 'es' }
  const draft = (await service.request('/api/starter-templates/use', { body: template })).body
  const { page } = await openPage(`${service.url}/#library`)
  const translate = page.getByRole('button', { name: /^Translate/ })
  const head = page.locator('.editor-head')
  // Title, caption and first slide title are read together with the pending translation, because
  // undo and redo have to move all four in one step.
  const shown = async () => {
    const { title, caption, slides, pendingTranslation } = await stored(draft.id)
    return [title, caption, slides[0].title, pendingTranslation]
  }
  const [cover] = draft.slides
  await page.getByRole('button', { name: draft.title }).first().click()
  await translate.click()
  await head.getByRole('button', { name: /^Undo: / }).waitFor()
  // Another slide is chosen before undoing, to see that taking back the translation does not throw
  // the person back to the first slide.
  const second = page.getByRole('button', { name: 'Edit slide 2' })
  await second.click()
  await head.getByRole('button', { name: /^Undo: / }).click()
  await translate.waitFor()
  expect(await second.getAttribute('aria-current')).toBe('true')
  await expect.poll(shown).toEqual([draft.title, draft.caption, cover.title, { from: 'en', to: 'es' }])

  await head.getByRole('button', { name: /^Redo: / }).click()
  await expect
    .poll(shown)
    .toEqual([`(ES) ${draft.title}`, `(ES) ${draft.caption}`, `(ES) ${cover.title}`, undefined])

  // Who has it in their language already, as from the assistant, is offered no other translation.
  await head.getByRole('button', { name: /^Undo: / }).click()
  await translate.waitFor()
  // The undone state must be stored before it is read and sent back below, or the draft would be
  // built from the translated one.
  await expect.poll(shown).toContain(cover.title)
  // Only the slides are replaced; the rest is sent back as stored after the undo, including the
  // translation still pending. The offer therefore has to vanish because of the language of the
  // slide texts.
  const slides = draft.slides.map((slide: object) => ({
    ...slide,
    title: 'Lo que me hace bien por la mañana',
    body: 'No es mucho, pero es todo lo que necesito para el día.',
    layers: [],
  }))
  await service.request('/api/drafts', { body: { ...(await stored(draft.id)), slides } })
  await translate.waitFor({ state: 'hidden' })
})

// Both ways of creating run through the same steps. `path` decides which buttons are pressed and
// which answer is held.
test.for([
  { what: 'a text', path: 'studio/generate', idea: 'Warum wir im Chor zusammen atmen' },
  { what: 'a template', path: 'templates/apply', idea: 'Was im Winter auf den Tisch kommt' },
])(
  '$what for one idea leads to a slideshow, though another idea follows and the page is loaded anew',
  async ({ path, idea }) => {
    const { page } = await openPage(service.url, { locale: 'de' })
    const begin = async (idea: string) => {
      await page.getByRole('button', { name: 'Start', exact: true }).click()
      await page.getByRole('textbox', { name: 'TikTok-Link, Nische oder Idee' }).fill(idea)
      await page.keyboard.press('Enter')
      await page.getByRole('textbox', { name: /^Worum geht es/ }).waitFor()
    }
    await begin(idea)
    if (path === 'templates/apply') {
      await page.getByRole('button', { name: 'Mit einer Vorlage starten …' }).click()
      await page.getByRole('dialog').getByRole('button', { name: 'Meal Prep mit viel Eiweiß' }).click()
    } else {
      await page.getByRole('button', { name: /^Anpassen/ }).click()
      await page.getByText('Nur Text', { exact: true }).click()
    }
    const texts = await holdAnswer(page, path)
    await page.getByRole('button', { name: /^(Slideshow|Mit Vorlage) erstellen$/ }).click()
    await texts.arrived
    // This second idea is only typed, not created. It must still be on the page after the reload,
    // while the first one turns into a draft.
    await begin('Was ein Rad im Winter wirklich braucht')
    await page.reload()
    // Coming after the reload, the answer cannot reach the page that asked for it, so the finished
    // slideshow has to be found some other way.
    texts.release()
    await page.getByText('Deine neue Version ist fertig und unter Entwürfe gespeichert.').waitFor()
    const ideas = async () =>
      (await service.request('/api/state')).body.drafts.map(({ idea }: { idea?: string }) => idea)
    expect(await ideas()).toContain(idea)
    await page.getByText('Was ein Rad im Winter wirklich braucht').first().waitFor()
    await page.close()
  },
)

/** New texts for three slides, which come once `write` is called. */
async function holdNewTexts(page: Page) {
  const { promise: written, resolve: write } = Promise.withResolvers<void>()
  // A set of request names, not a count of calls: a page that asks again after a reload under the
  // same name leaves the size at 1, while a new name raises it to 2. The tests use this to tell
  // resuming from paying twice.
  const asked = new Set<string | undefined>()
  await page.route('**/api/studio/generate', async (route) => {
    asked.add(route.request().headers()['x-radarez-request'])
    await written
    const slides = ['Neu 1', 'Neu 2', 'Neu 3'].map((title) => ({ title, body: 'Neu' }))
    // A request from before a reload can no longer be answered, and that failure must not end the
    // test.
    await route.fulfill({ json: { slides } }).catch(() => {})
  })
  return { asked, write }
}

test('new texts for a slideshow that was written on since arrive after a reload, and are asked for once', async () => {
  const id = await saveDraft('Nebel')
  const { page } = await openPage(service.url)
  const { asked, write } = await holdNewTexts(page)
  await page.getByRole('button', { name: 'Posts', exact: true }).click()
  await page.getByRole('button', { name: /Nebel/ }).first().click()
  await page.getByRole('button', { name: 'Rewrite text with AI' }).click()
  await page.getByRole('button', { name: 'Rewrite text', exact: true }).click()
  // The request has to be on its way before the slideshow is edited, since the test is about words
  // written after asking.
  await expect.poll(() => asked.size).toBe(1)
  await page.getByRole('button', { name: 'Back to your slides' }).click()
  await (await chooseText(page, 'Heading')).fill('Von mir')
  await page.getByRole('button', { name: /^Undo: / }).waitFor()
  await page.reload()
  // The button shows that the reloaded page has taken up the work again before the texts are let
  // go.
  await page.getByRole('button', { name: 'Stop' }).waitFor()
  write()
  const titles = async () => (await stored(id)).slides.map(({ title }: { title: string }) => title)
  // The heading written in the meantime wins on the first slide, and the untouched slides take the
  // new texts. The service is not involved in writing them here, so they can only come from a
  // request made after the reload.
  await expect.poll(titles).toEqual(['Von mir', 'Neu 2', 'Neu 3'])
  expect(asked.size).toBe(1)
  await page.close()
})

test('a shorter text, and pictures for a slide and its copy, each reach their own slide after a reload', async () => {
  const id = await saveDraft('Hagel')
  const draft = await stored(id)
  // All slides get the same image prompt, so the prompt cannot tell which slide a picture belongs
  // to.
  const slides = draft.slides.map((slide: object) => ({ ...slide, imagePrompt: 'A cup on a window sill' }))
  await service.request('/api/drafts', { body: { ...draft, slides } })
  const { page } = await openPage(service.url)
  const { promise: made, resolve: finish } = Promise.withResolvers<void>()
  const asked: string[] = []
  await page.route(/text-assist|slide-image/, async (route) => {
    const name = route.request().headers()['x-radarez-request']!
    // The position in this list numbers the answers: the text request is 0, slide 2 is 1 and slide
    // 3 is 2. A repeat after the reload has a known name and gets its old number, so slide 2 ends
    // with 'picture-1.png' even if slide 3 asks first.
    if (!asked.includes(name)) asked.push(name)
    await made
    const url = `/media/picture-${asked.indexOf(name)}.png`
    // One answer serves both kinds of request: `options` for the shorter text, `url` for the
    // picture.
    await route.fulfill({ json: { options: ['Kurz'], url } }).catch(() => {})
  })
  await page.getByRole('button', { name: 'Posts', exact: true }).click()
  await page.getByRole('button', { name: /Hagel/ }).first().click()
  await chooseText(page, 'Heading')
  await page.getByRole('button', { name: 'Shorter' }).click()
  await page.locator('.inspector').getByRole('button', { name: 'Image', exact: true }).click()
  await page.getByRole('button', { name: 'Create new' }).click()
  for (const place of [2, 3]) {
    await page.getByRole('button', { name: `Edit slide ${place}` }).click()
    await page.getByRole('button', { name: 'Create image' }).click()
    // The text request is counted too, so the total equals the slide number: 2 after slide 2, 3
    // after slide 3. Waiting each time fixes the order on which the picture numbers depend.
    await expect.poll(() => asked.length).toBe(place)
  }
  await page.reload()
  await page.getByRole('button', { name: 'Edit slide 2' }).waitFor()
  finish()
  await expect
    .poll(async () => (await stored(id)).slides)
    .toMatchObject([{ title: 'Kurz' }, { image: '/media/picture-1.png' }, { image: '/media/picture-2.png' }])
  expect(asked.length).toBe(3)
  await page.close()
})

test('while new texts are on their way, no others are paid for, also by whoever comes back to their slideshow', async () => {
  const id = await saveDraft('Sonne')
  await saveDraft('Mond')
  const { page } = await openPage(service.url)
  const { asked, write } = await holdNewTexts(page)
  const others: string[] = []
  // These requests are answered properly, so one that slips through would be recorded and could
  // also put 'Kurz' into the slides.
  await page.route(/text-assist|agent\/rewrite/, (route) => {
    others.push(route.request().url())
    return route.fulfill({ json: { options: ['Kurz'], slides: [{ slide: 1, title: 'Kurz' }] } })
  })
  const actions = [{ type: 'editor.rewrite', label: 'Rewrite', args: { instruction: 'funnier' } }]
  await page.route('**/api/agent/turn', (route) => route.fulfill({ json: { reply: 'Sure.', actions } }))
  const open = async (title: string) => {
    await page.getByRole('button', { name: 'Posts', exact: true }).click()
    await page.getByRole('button', { name: title }).first().click()
    await page
      .getByRole('button', { name: `${title} Eins` })
      .first()
      .waitFor()
  }
  await open('Sonne')
  await page.getByRole('button', { name: 'Rewrite text with AI' }).click()
  await page.getByRole('button', { name: 'Rewrite text', exact: true }).click()
  await expect.poll(() => asked.size).toBe(1)
  // Leaving and coming back without a reload: the slideshow must still know that its texts are
  // being written.
  await open('Mond')
  await open('Sonne')
  await chooseText(page, 'Heading')
  await page.getByRole('button', { name: 'Shorter' }).click()
  await page.getByText('Already rewriting these slides.').waitFor()
  await page.getByRole('button', { name: 'Open assistant' }).click()
  const chat = page.getByRole('dialog', { name: 'Assistant' })
  await chat.getByRole('textbox').fill('Make it funnier')
  await page.keyboard.press('Enter')
  // Searched within the chat, because the same sentence may still be on the page from the attempt
  // before.
  await chat.getByText('Already rewriting these slides.').waitFor()
  write()
  const titles = async () => (await stored(id)).slides.map(({ title }: { title: string }) => title)
  await expect.poll(titles).toEqual(['Neu 1', 'Neu 2', 'Neu 3'])
  // Checked at the end, so that a request sent at any point while the texts were on their way is
  // caught.
  expect(others).toEqual([])
  await page.close()
})

test('while the assistant writes texts anew, no others are paid for', async () => {
  const id = await saveDraft('Wind')
  const { page } = await openPage(service.url)
  const others: string[] = []
  await page.route(/text-assist|studio\/generate/, (route) => {
    others.push(route.request().url())
    return route.fulfill({ status: 500, json: {} })
  })
  const actions = [{ type: 'editor.rewrite', label: 'Rewrite', args: { instruction: 'funnier' } }]
  await page.route('**/api/agent/turn', (route) => route.fulfill({ json: { reply: 'Sure.', actions } }))
  // The answer names slide 1, which is the first entry of the stored slides. It is held so that
  // the assistant's rewrite is still running during the attempts below.
  const said = await hold(page, 'agent/rewrite', { slides: [{ slide: 1, title: 'Witzig' }] })
  await page.getByRole('button', { name: 'Posts', exact: true }).click()
  await page.getByRole('button', { name: /Wind/ }).first().click()
  await chooseText(page, 'Heading')
  await page.getByRole('button', { name: 'Open assistant' }).click()
  const chat = page.getByRole('dialog', { name: 'Assistant' })
  await chat.getByRole('textbox').fill('Make it funnier')
  await page.keyboard.press('Enter')
  await said.arrived
  await chat.getByRole('button', { name: 'Close' }).click()
  await page.getByRole('button', { name: 'Shorter' }).click()
  await page.getByText('Already rewriting these slides.').waitFor()
  // The panel for all slides is tried as well as the single text; neither may send a request while
  // the assistant is at work.
  await page.getByRole('button', { name: 'Rewrite text with AI' }).click()
  await page.getByRole('button', { name: 'Rewrite text', exact: true }).click()
  await page.getByRole('button', { name: 'Back to your slides' }).click()
  said.release()
  await expect.poll(async () => (await stored(id)).slides[0].title).toBe('Witzig')
  expect(others).toEqual([])
  await page.close()
})

test('new texts for a slideshow that was left before a reload come when they are asked for again, not by themselves', async () => {
  const id = await saveDraft('Regen')
  const { page } = await openPage(service.url)
  const { asked, write } = await holdNewTexts(page)
  const open = async () => {
    await page.getByRole('button', { name: 'Posts', exact: true }).click()
    await page.getByRole('button', { name: /Regen/ }).first().click()
  }
  const rewrite = async () => {
    await page.getByRole('button', { name: 'Rewrite text with AI' }).click()
    await page.getByRole('button', { name: 'Rewrite text', exact: true }).click()
  }
  const titles = async () => (await stored(id)).slides.map(({ title }: { title: string }) => title)
  const before = await titles()
  await open()
  await rewrite()
  await expect.poll(() => asked.size).toBe(1)
  // Leaving for the list first is what sets this test apart: the reload happens outside the
  // slideshow, so nobody is waiting there for the texts.
  await page.getByRole('button', { name: 'Posts', exact: true }).click()
  await page.reload()
  // From here on a request is answered at once. If the page resumed by itself, the new titles
  // would soon be stored and the comparison below would fail.
  write()
  await open()
  await page.getByRole('button', { name: 'Rewrite text with AI' }).waitFor()
  await page.reload()
  await page.getByRole('button', { name: 'Rewrite text with AI' }).waitFor()
  expect(await titles()).toEqual(before)
  await rewrite()
  await expect.poll(titles).toEqual(['Neu 1', 'Neu 2', 'Neu 3'])
  // The second asking carries the name of the first, so it picks up the same work instead of
  // ordering it again.
  expect(asked.size).toBe(1)
  await page.close()
})

test('one idea in two languages becomes two slideshows, though the page is loaded anew while both are written', async () => {
  const { page } = await openPage(service.url, { locale: 'de' })
  const idea = 'Weshalb Brot am zweiten Tag besser schmeckt'
  const { promise: written, resolve: write } = Promise.withResolvers<void>()
  const paid = new Set<string | undefined>()
  await page.route('**/api/studio/generate', async (route) => {
    paid.add(route.request().headers()['x-radarez-request'])
    await written
    // Unlike in `holdNewTexts`, the request goes on to the service, so real drafts come of it; one
    // whose page has been reloaded can no longer continue.
    await route.continue().catch(() => {})
  })
  const begin = async () => {
    await page.getByRole('button', { name: 'Start', exact: true }).click()
    await page.getByRole('textbox', { name: 'TikTok-Link, Nische oder Idee' }).fill(idea)
    await page.keyboard.press('Enter')
    await page.getByRole('textbox', { name: /^Worum geht es/ }).waitFor()
  }
  const create = page.getByRole('button', { name: 'Slideshow erstellen' })
  await begin()
  await page.getByRole('button', { name: /^Anpassen/ }).click()
  // The brand is renamed behind the open page. Waiting for the new name makes sure the page has
  // taken it in before anything is created.
  await service.request('/api/workspaces', { body: { id: 'main', name: 'Loma' } })
  await page.getByRole('link', { name: 'Marke in den Einstellungen ändern' }).getByText('Loma').waitFor()
  await page.getByText('Nur Text', { exact: true }).click()
  await create.click()
  await expect.poll(() => paid.size).toBe(1)
  // The same idea is entered again, so only the language sets the two orders apart; each must
  // count as its own, bringing the names to 2.
  await begin()
  await page.getByRole('button', { name: /^Sprache für diesen Beitrag/ }).click()
  await page.getByRole('option', { name: 'English' }).click()
  await create.click()
  await expect.poll(() => paid.size).toBe(2)
  await page.reload()
  await page.getByRole('button', { name: 'Stoppen' }).waitFor()
  // Another look would not reach what is being written.
  expect(await page.getByRole('switch', { name: /^3 Varianten/ }).isDisabled()).toBe(true)
  // A third language that is only chosen waits for its person.
  await begin()
  const language = page.getByRole('button', { name: /^Sprache für diesen Beitrag/ })
  await language.click()
  await page.getByRole('option', { name: 'Español' }).click()
  await page.reload()
  write()
  const languages = async () =>
    (await service.request('/api/state')).body.drafts
      .filter((draft: { idea?: string }) => draft.idea === idea)
      .map(({ language }: { language: string }) => language)
      .sort()
  await expect.poll(languages).toEqual(['de', 'en'])
  // The chosen but unordered language outlives the reload and can still be created, and two
  // reloads have added no third name to the orders.
  expect(await language.textContent()).toContain('Español')
  expect(await create.isEnabled()).toBe(true)
  expect(paid.size).toBe(2)
  await page.close()
})
