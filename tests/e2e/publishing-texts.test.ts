/*
 * Drives the publishing panel of the running app in a real browser page and checks that texts,
 * confirmations and sends survive slow answers, broken lines, reloads and edits from elsewhere.
 * One service and one page are started before the tests and shared by them. A test usually creates
 * a draft through the service, opens it in the page, and delays, fakes or breaks chosen requests
 * with route handlers. Direct service requests play the other device, and also show what is really
 * stored as opposed to what the page displays. Handlers, page state and stored data outlive a test
 * unless it removes them, so order and cleanup matter.
 */
import { join } from 'node:path'
import type { Page, Route } from 'playwright'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { openDocumentStore } from '../../server/core/document-store.ts'
import type { ScheduleJob } from '../../src/models/planning/schedule-job.ts'
import type { ListedPublication } from '../../src/models/publishing/listed-publication.ts'
import { projectFromSlides } from '../../src/models/video/project-reconcile.ts'
import { makePost, planPost } from '../support/make-post.ts'
import { loadAnew, openDraft } from '../support/open-draft.ts'
import { closeBrowser } from '../support/open-page.ts'
import { openPublishing } from '../support/publishing-page.ts'
import type { RunningService } from '../support/start-service.ts'
import { mondayOf } from '../support/weeks.ts'

let service: RunningService
let page: Page
/**
 * The object handed to openPublishing is kept here so that a later test can change the outcomes in
 * place. A fresh object would not be the one that was passed in.
 */
const outcomes: Parameters<typeof openPublishing>[0] = { tiktok: 'published', instagram: 'published' }

beforeAll(async () => {
  const opened = await openPublishing(outcomes)
  service = opened.service
  page = opened.page
})
// A dialog that a failed test left open would fail all that follow.
beforeEach(() => loadAnew(page, 'library'))
// The browser goes first, so that no open page is still asking a service that has stopped.
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})

/**
 * A plain string matches any part of the accessible name, whatever its case, and a click fails if
 * several buttons match. Names that could be found inside others therefore use an exact match or a
 * pattern instead.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name })

test('texts that come late join, replace and lose nothing that somebody types', async () => {
  const title = 'How to tell good butter'
  const slides = [{ title }, { title: 'Smell it first' }]
  const { id } = (await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })).body
  const copy = `/api/drafts/${id}/publish-copy`
  // Asks the service directly and not through the page, so the route handlers below don't touch
  // it. It tells what is saved even while the page is cut off.
  const stored = async () => (await service.request(copy)).body.publishCopy.tiktok
  const field = (name: string) => page.getByRole('textbox', { name, exact: true })
  // The lookahead keeps “Published…” out, so “Publish” and “Publish…” match but a status or link
  // that begins with “Published” doesn't. If several are left, the last one is pressed.
  const open = () =>
    button(/^Publish(?!ed)/)
      .last()
      .click()
  // Escape alone does not finish the closing here: the click waits for the “Discard” button and
  // then presses it. Saving what was typed must not depend on the dialog, which several steps
  // below rely on.
  const close = async () => {
    await page.keyboard.press('Escape')
    await button('Discard').click()
  }
  // Holds back the requests that the predicate picks until the returned function is called. The
  // handler stays registered after that, but its promise is settled then, so later requests pass
  // straight through.
  const holdUp = async (isHeld: (body: { force?: boolean } | null) => boolean) => {
    const held = Promise.withResolvers<void>()
    await page.route('**/publish-copy*', async (route) => {
      // A request without a body gives null here, which is why the predicates must cope with null.
      // Reads of the texts come through this handler as well as saves.
      if (isHeld(route.request().postDataJSON())) await held.promise
      // Playwright asks the newest matching handler first. Falling back, unlike continuing, lets
      // handlers that were registered earlier have their turn.
      await route.fallback()
    })
    return held.resolve
  }

  // They arrive while the cursor stands in an empty field, and whoever types there takes their place.
  const letFirstIn = await holdUp(() => true)
  await openDraft(page, title)
  await open()
  await field('Description').click()
  letFirstIn()
  await expect.poll(() => field('Description').inputValue()).toContain('butter')
  // Typing goes to whatever has the focus, without clearing the field first. The exact comparison
  // below therefore holds only if the first key replaces the text that has just arrived instead of
  // adding to it.
  await page.keyboard.type('My own words')
  expect(await field('Description').inputValue()).toBe('My own words')

  // New ones were asked for, but their person has closed the dialog and goes on writing.
  const letNewIn = await holdUp((body) => body?.force === true)
  // Just the forced request is held at this point. Ordinary saves carry no force flag and pass, so
  // the words typed after reopening can be stored while the rewrite is still on its way.
  await page.getByRole('button', { name: 'Rewrite', exact: true }).click()
  await close()
  await open()
  await field('Description').fill('My second thoughts')
  await expect.poll(stored).toBe('My second thoughts')
  // The listener has to exist before the request is let go, or a quick answer could pass unheard
  // and the wait would run into its timeout.
  const answered = page.waitForResponse((reply) => reply.request().postDataJSON()?.force === true)
  letNewIn()
  await answered
  // The answer having arrived doesn't mean that the page has dealt with it. Once the button that
  // shows the writing is gone, an unchanged field proves that the late texts were put aside.
  await button('AI is writing').waitFor({ state: 'detached' })
  expect(await field('Description').inputValue()).toBe('My second thoughts')
  expect(await stored()).toBe('My second thoughts')
  await close()

  // Another device has written since.
  await service.request(copy, { body: { edit: { tiktok: 'From my phone' } } })
  await open()
  await expect.poll(() => field('Description').inputValue()).toBe('From my phone')

  // It writes on while the dialog is open here, too, with the cursor still in that text.
  await field('Description').fill('On my computer')
  await expect.poll(stored).toBe('On my computer')
  // The empty list matters as much as the text: hashtags that were cleared elsewhere must become
  // an empty field here and not keep their old value.
  await service.request(copy, { body: { edit: { tiktok: 'From my phone', hashtags: [] } } })
  await expect.poll(() => field('Description').inputValue()).toBe('From my phone')
  expect(await field('Hashtags').inputValue()).toBe('')

  // That it has written is heard late, and leaves what was typed since, here or there.
  const onPhone = (tiktok: string) => service.request(copy, { body: { edit: { tiktok } } })
  const onComputer = (text: string) => field('Description').fill(text)
  // Takes no text, so the one that the loop passes to it is ignored. Closing and opening again
  // makes the panel read its texts, and that read is what gets delayed.
  const reopen = () => close().then(open)
  // Each row names the step whose answer is delayed, the step that types something newer
  // meanwhile, and the text that must win. In the second row the phone saves “Half a te”, the
  // panel's read of it is held, the computer types “Typed here since”, and the old answer then
  // arrives and must change nothing.
  for (const [ask, typeOn, text] of [
    [onPhone, onPhone, 'Typed there since'],
    [onPhone, onComputer, 'Typed here since'],
    [reopen, onPhone, 'Typed there since this opened'],
    [onComputer, onPhone, 'Typed there since this was saved'],
  ] as const) {
    // Three signals keep the order fixed: the answer has been fetched, it may now be delivered, it
    // has been delivered. Without them the race would turn out differently from run to run.
    const [isAsked, isLate, isTold] = Array.from({ length: 3 }, () => Promise.withResolvers<void>())
    const tellLate = async (route: Route) => {
      // Fetching at once freezes the answer at its present content. It is handed over after the
      // newer text has been stored, so the page receives a stale answer and not merely a slow one.
      const response = await route.fetch()
      isAsked!.resolve()
      await isLate!.promise
      await route.fulfill({ response })
      isTold!.resolve()
    }
    // Typing here is followed by a save, whose address has no query, while the other two steps are
    // followed by a read of the panel. The first pattern doesn't match the read, since the whole
    // address has to fit.
    const asked = ask === onComputer ? '**/publish-copy' : '**/publish-copy?panel=1'
    // Held once only, so that the next read gets through and can bring the newer text before the
    // old answer is released.
    await page.route(asked, tellLate, { times: 1 })
    await ask('Half a te')
    await isAsked!.promise
    // Waits for a later read than the held one, which has had no response yet. It has to be set up
    // before the newer text is typed, because that read may follow quickly.
    const news = page.waitForResponse('**/publish-copy?panel=1')
    await typeOn(text)
    await expect.poll(stored).toBe(text)
    await news
    isLate!.resolve()
    await isTold!.promise
    // The right text is already in the field, so the check below would pass at once. The pause
    // gives a wrongly accepted answer time to show itself.
    await page.waitForTimeout(300)
    await expect.poll(() => field('Description').inputValue()).toBe(text)
  }
  // Sets the starting point for the undo steps: this exact text is what the second undo has to
  // bring back.
  await field('Description').fill('From my phone')
  await expect.poll(stored).toBe('From my phone')

  // New ones take the place of what a person wrote, and newer ones theirs: all of them come back.
  const rewrite = async () => {
    // Listens before the press and then waits until the page has finished with the answer. Callers
    // can therefore read the field or undo right after it returns.
    const isAnswered = page.waitForResponse((reply) => reply.request().postDataJSON()?.force === true)
    await page.getByRole('button', { name: 'Rewrite', exact: true }).click()
    await isAnswered
    await button('AI is writing').waitFor({ state: 'detached' })
  }
  const undo = () => page.getByText('Undo', { exact: true }).click()
  await rewrite()
  await expect.poll(() => field('Description').inputValue()).toContain('butter')
  const written = await field('Description').inputValue()
  // Changes just the page's copy of a forced answer, leaving what the service stored as it is.
  // With “Newer” the second rewrite surely differs from the first, so each undo has a distinct
  // text to return to.
  await page.route('**/publish-copy', async (route) => {
    if (route.request().postDataJSON()?.force !== true) return route.fallback()
    const response = await route.fetch()
    const { publishCopy, ...view } = await response.json()
    await route.fulfill({ response, json: { ...view, publishCopy: { ...publishCopy, tiktok: 'Newer' } } })
  })
  await rewrite()
  // Undo goes back one step at a time: from “Newer” to the first rewritten text, then to “From my
  // phone”. Looking at the stored text shows that an undo is saved and not just displayed.
  await undo()
  await expect.poll(stored).toBe(written)
  await undo()
  await expect.poll(stored).toBe('From my phone')
  expect(await field('Description').inputValue()).toBe('From my phone')

  // So does Instagram's own, which one press replaces.
  const caption = await field('Instagram caption').inputValue()
  // The press removes Instagram's separate field altogether, so its text has to be read beforehand
  // and the field has to come back before it can be compared.
  await button('Same as above').click()
  await field('Instagram caption').waitFor({ state: 'detached' })
  await undo()
  await expect.poll(() => field('Instagram caption').inputValue()).toBe(caption)

  // The line is down when the dialog closes.
  await page.route('**/publish-copy*', (route) => route.abort(), { times: 2 })
  // The next two requests fail, be they reads or saves, and later ones pass. Since the dialog is
  // closed straight away, the text reaches the store only if the page goes on trying without it.
  await field('Description').fill('Written in a tunnel')
  await close()
  await expect.poll(stored).toBe('Written in a tunnel')

  // Its page is thrown away before the line is back, and the disk may be full when it is.
  for (const isFull of [false, true]) {
    // The two rounds need different texts. With the same one, the second round could pass on what
    // the first had already stored.
    const text = `Written in a tunnel, ${isFull ? 'then' : 'never'} held up by a full disk`
    await page.route('**/publish-copy*', (route) => route.abort())
    await open()
    await field('Description').fill(text)
    // The reload may not come before a request has really failed, or the test would not cover a
    // line that is down.
    await page.waitForEvent('requestfailed')
    // Without a handler as second argument, this removes every handler for that exact pattern,
    // including the earlier ones that held requests. The one for the pattern without the star
    // stays, but alters forced requests alone.
    await page.unroute('**/publish-copy*')
    // Throws away whatever the page held in memory, while its attempts to save were cut off. The
    // text can come back afterwards only if the browser kept it somewhere that outlives the page.
    await page.reload()
    let mustRefuse = isFull
    await page.route('**/publish-copy*', (route) => {
      // Refuses saves alone. Reads go through, so the panel opens with the service's older text at
      // hand and must still show the one that was typed.
      if (!mustRefuse || !route.request().postDataJSON()?.edit) return route.fallback()
      return route.fulfill({ status: 507, json: { error: 'The disk is full.' } })
    })
    // Other devices go on with it, whether its post is opened here again or not.
    if (!isFull) await expect.poll(stored).toBe(text)
    await open()
    await expect.poll(() => field('Description').inputValue()).toBe(text)
    const confirm = () => page.getByRole('checkbox', { name: /^Content, rights/ }).check()
    await confirm()
    // Whether it is the newest, only the service knows. What arrives after the tick takes it away.
    const waits = () => confirm().then(() => button('Writing copy automatically').isVisible())
    if (isFull) {
      // The box is ticked anew on every try, because an answer that comes in between clears it.
      // Sending stays barred as long as the service has not taken the text.
      await expect.poll(waits).toBe(true)
      expect(await button('Writing copy automatically').isDisabled()).toBe(true)
    }
    mustRefuse = false
    // In the round with the full disk nothing is pressed or typed after the refusal ends, so the
    // page has to save again by itself. That may take a while, hence the longer limit.
    await expect.poll(() => button('Send now').isEnabled(), { timeout: 15_000 }).toBe(true)
    expect(await field('Description').inputValue()).toBe(text)
    expect(await stored()).toBe(text)
    await page.unroute('**/publish-copy*')
    await close()
  }

  // Another device writes on while the line is down: what comes late is older.
  let isDown = true
  // The flag is read at each request, so one assignment brings the line back without registering
  // anything anew.
  await page.route('**/publish-copy*', (route) => (isDown ? route.abort() : route.fallback()))
  const lost = page.waitForEvent('requestfailed')
  await open()
  await field('Description').fill('Before the tunnel')
  await lost
  // Puts a clear second between the words typed here and those from the other device, so there is
  // no doubt about which are newer.
  await page.waitForTimeout(1000)
  await service.request(copy, { body: { edit: { tiktok: 'Newer words' } } })
  // Looks for a response to a save that carries a description, since a read could be answered
  // first. An aborted attempt has no response, so this is the one that came through after the line
  // was back.
  const late = page.waitForResponse((reply) => reply.request().postDataJSON()?.edit?.tiktok !== undefined)
  isDown = false
  await late
  // Compared once and without polling: the late save has been answered by now, and it must not
  // have replaced the newer words.
  expect(await stored()).toBe('Newer words')
  await close()

  // The disk is full for a moment.
  const error = 'The disk is full.'
  await open()
  await expect.poll(() => field('Description').inputValue()).toBe('Newer words')
  // Only what was typed: the panel may read its texts anew just then.
  let isFull = true
  await page.route('**/publish-copy*', (route) => {
    if (!isFull || route.request().method() !== 'POST') return route.fallback()
    // Cleared before answering, so exactly one save is refused. The next attempt succeeds, even
    // though the dialog has been closed by then.
    isFull = false
    return route.fulfill({ status: 507, json: { error } })
  })
  await field('Description').fill('Written on a full disk')
  await page.getByText(error).waitFor()
  await close()
  await expect.poll(stored).toBe('Written on a full disk')
})

test('texts that arrive just as somebody comes to an empty field make way for what they type', async () => {
  const title = 'How to tell good honey'
  const slides = [{ title }, { title: 'Let it drip' }]
  const { id } = (await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })).body
  const copy = `/api/drafts/${id}/publish-copy`
  // The service must have finished its texts before the panel asks. Otherwise the first answer
  // could arrive without them and the moment tested here would never come.
  await expect
    .poll(async () => (await service.request(copy)).body.publishCopy?.tiktok)
    .toContain('Let it drip')
  await openDraft(page, title)
  const isThere = Promise.withResolvers<void>()
  await page.route('**/publish-copy*', async (route) => {
    await isThere.promise
    await route.fallback()
  })
  await button('Publish…').click()
  const description = page.getByRole('textbox', { name: 'Description', exact: true })
  // The panel has them by then, and draws them next.
  await description.evaluate((field) => {
    // Keeps the browser's own method so that the replacement can call it and put it back. It is
    // restored at the first matching answer, which makes this happen once and leaves other answers
    // alone.
    const { json } = Response.prototype
    Response.prototype.json = async function () {
      const answer = await json.call(this)
      if (this.url.includes('/publish-copy')) {
        Response.prototype.json = json
        // Started without being awaited, so the page gets its answer right away and the focus
        // comes a little later, while the page is working with it.
        void (async () => {
          // Each turn lets other waiting promise steps run but no timer, event or repaint. After
          // 500 of them the page has had its chance to take in the answer, yet the cursor arrives
          // before the browser can move on to its next task.
          for (let step = 0; step < 500; step++) await null
          field.focus()
        })()
      }
      return answer
    }
  })
  // Makes sure that the texts really are still missing; if they were there already, the rest would
  // prove nothing about the race.
  expect(await description.inputValue()).toBe('')
  isThere.resolve()
  await expect.poll(() => description.inputValue()).toContain('Let it drip')
  // There is no click before this. The keys land in the field only because the patched method
  // focused it.
  await page.keyboard.type('My own words')
  expect(await description.inputValue()).toBe('My own words')
  await page.reload()
  await page.unroute('**/publish-copy*')
})

// Runs in both directions, since the two channels are not interchangeable for the panel. The first
// value is the remembered choice, the second is what the automation answers.
test.each([
  ['instagram', 'tiktok'],
  ['tiktok', 'instagram'],
])('a description typed for %s stays when its automation turns out to post to %s', async (usual, wished) => {
  const title = `How to tell good figs for ${wished}`
  const slides = [{ title }, { title: 'Press them gently' }]
  await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })
  const key = 'dividaro:publish-channels'
  // Has to be in place before the panel opens, so that it starts with the usual channel and then
  // has to change over. The value is a JSON list, even for a single channel.
  await page.evaluate(([key, usual]) => localStorage.setItem(key!, JSON.stringify([usual])), [key, usual])
  const isTyped = Promise.withResolvers<void>()
  // The answer waits until something has been typed. Had it come earlier, the description would
  // have been typed for the right channel from the start.
  await page.route('**/automations/channels?*', async (route) => {
    await isTyped.promise
    await route.fulfill({ json: { channels: [wished] } })
  })
  await openDraft(page, title)
  await button('Publish…').click()
  const description = page.getByRole('textbox', { name: 'Description', exact: true })
  await expect.poll(() => description.inputValue()).toContain('Press them gently')
  await description.fill('My own words')
  isTyped.resolve()
  const names = { tiktok: 'TikTok', instagram: 'Instagram' }
  const choice = page.getByRole('switch', { name: `Publish to ${names[wished as 'tiktok']}` })
  // The switch shows that the answer has taken effect. Checking the text any sooner would test the
  // state before the change.
  await expect.poll(() => choice.isChecked()).toBe(true)
  expect(await description.inputValue()).toBe('My own words')
  // The page is shared, so the remembered choice is removed before the reload lets the app read it
  // again.
  await page.evaluate((key) => localStorage.removeItem(key), key)
  await page.reload()
  await page.unroute('**/automations/channels?*')
})

test('Instagram keeps the description that somebody wrote for it once TikTok, with one of its own, is switched off', async () => {
  const title = 'How to tell good pears'
  const slides = [{ title }, { title: 'Press near the stem' }]
  const { id } = (await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })).body
  const copy = `/api/drafts/${id}/publish-copy`
  // Stores a text for Instagram alone and leaves TikTok to the one that is written automatically.
  // That gives the two channels different texts before the panel opens.
  await service.request(copy, { body: { edit: { instagram: 'Words for Instagram' } } })
  await openDraft(page, title)
  await button('Publish…').click()
  const description = page.getByRole('textbox', { name: 'Description', exact: true })
  await expect.poll(() => description.inputValue()).toContain('Press near the stem')
  await description.fill('Words for TikTok')
  await page.getByRole('switch', { name: 'Publish to TikTok' }).click()
  // The same field stands for whichever channel is left, so its content has to change from the
  // TikTok words to Instagram's own, not carry the former over.
  await expect.poll(() => description.inputValue()).toBe('Words for Instagram')
  await page.getByRole('switch', { name: 'Publish to TikTok' }).click()
  await page.reload()
})

test('whoever asks for new texts gets new ones, though the page was loaded anew while it waited for the last', async () => {
  const title = 'How to store good cheese'
  const slides = [{ title }, { title: 'Wrap it in paper' }]
  await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })
  // Counts different request ids and not requests. A repeat under the same id leaves the size at
  // one, so the size reaches two only when a rewrite was asked for as a new one.
  const asked = new Set<string | undefined>()
  await page.route('**/publish-copy', async (route) => {
    if (route.request().postDataJSON()?.force !== true) return route.fallback()
    asked.add(route.request().headers()['x-radarez-request'])
    // While one id is known, the request is passed to the service but the page is left without an
    // answer. From the second id on, requests run normally, so the last rewrite can finish.
    if (asked.size > 1) return route.fallback()
    // Its answer never arrives.
    await route.fetch()
  })
  const rewrite = async () => {
    await button(/^Publish(?!ed)/)
      .last()
      .click()
    await page.getByRole('button', { name: 'Rewrite', exact: true }).click()
  }
  await openDraft(page, title)
  await rewrite()
  await expect.poll(() => asked.size).toBe(1)
  await page.reload()
  // If the page went on with the id it had before the reload, the count would stay at one and the
  // poll below would fail.
  await rewrite()
  await expect.poll(() => asked.size).toBe(2)
  await button('AI is writing').waitFor({ state: 'detached' })
  await page.unroute('**/publish-copy')
})

test('what another device corrects on the slides is corrected in the texts that are about to go out', async () => {
  // Without an id this creates a draft, with one it overwrites it. The price stands in the title
  // and the first slide, so it shows up in the automatic texts and tells which version they were
  // made from.
  const save = async (price: string, id?: string) => {
    const title = `Fresh rolls for ${price} euros`
    const slides = [{ title }, { title: 'Only this week' }]
    return (await service.request('/api/drafts', { body: { id, title, brand: 'Loma', slides } })).body
  }
  const { id, title } = await save('three')
  await openDraft(page, title)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  const description = page.getByRole('textbox', { name: 'Description', exact: true })
  await expect.poll(() => description.inputValue()).toContain('three euros')
  // The save comes from outside and the panel stays open, so it has to notice the change on its
  // own and fetch texts for the new price.
  await save('four hundred twenty', id)
  await expect.poll(() => description.inputValue()).toContain('four hundred twenty euros')

  // Just then, the panel is at work on a post that can't be prepared.
  await page.route('**/api/publications', async (route) => {
    if (route.request().method() !== 'POST') return route.fallback()
    // Saving inside the handler places the correction exactly between the press on “Send now” and
    // its answer. The three seconds after it keep the panel busy long enough to learn of the
    // change.
    await save('eleven million', id)
    await page.waitForTimeout(3000)
    await route.fulfill({ status: 500, json: {} })
  })
  // Pressed for its side effect: it brings up an “Undo”, whose disappearance during sending is
  // checked further down.
  await button('Same as above').click()
  const undo = page.getByText('Undo', { exact: true })
  await undo.waitFor()
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
  await button('Send now').click()
  // It would only seem to change what is on its way.
  await undo.waitFor({ state: 'detached', timeout: 10_000 })
  // The attempt has failed by design, and the panel must catch up with the third price. The texts
  // have then gone from “three” to “four hundred twenty” to “eleven million”.
  await expect.poll(() => description.inputValue()).toContain('eleven million euros')
  await page.unroute('**/api/publications')
  await page.keyboard.press('Escape')
  await button('Discard').click()
})

test('hashtags that no longer fit the slides hold up a post to Instagram alone until new ones are there', async () => {
  const title = 'How to tell good plums'
  const slides = [{ title }, { title: 'Press them gently' }]
  await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })
  const text = 'A ripe plum gives way a little, and smells of summer before anybody has cut it.'
  // One flag turns the whole faked answer from outdated to current, so the hashtags and the two
  // states never contradict each other.
  let isOutdated = true
  await page.route('**/publish-copy*', (route) => {
    const hashtags = [isOutdated ? '#pears' : '#plums']
    // Both descriptions count as written by a person, and they stay the same in either answer.
    // What is out of date is therefore the hashtags alone.
    const edited = { tiktok: true, instagram: true }
    const publishCopy = { title, tiktok: text, instagram: text, hashtags, edited }
    return route.fulfill({ json: { publishCopy, pending: isOutdated, outdated: isOutdated, engine: 'ai' } })
  })
  await openDraft(page, title)
  await button('Publish…').click()
  const choice = (name: string) => page.getByRole('switch', { name: `Publish to ${name}` })
  await choice('TikTok').setChecked(false)
  await choice('Instagram').setChecked(true)
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
  await page.getByText('Updating the copy to match your draft').waitFor()
  // Counts the buttons instead of asking whether one is disabled: while the copy is being updated,
  // none with this name may be there at all.
  expect(await button('Send now').count()).toBe(0)
  isOutdated = false
  const hashtags = page.getByRole('textbox', { name: 'Hashtags', exact: true })
  await expect.poll(() => hashtags.inputValue()).toBe('#plums')
  // Ticked a second time because the arrival of the new hashtags takes the first confirmation
  // away.
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
  await expect.poll(() => button('Send now').isEnabled()).toBe(true)
  // What is too much for Instagram is shortened where it stands.
  await hashtags.fill('#plums #fruit #ripe #summer #market #harvest')
  await button('Adjust').click()
  // “Adjust” has to lead to the field itself, so this compares it with the focused element and not
  // just with what is visible.
  await expect.poll(() => hashtags.evaluate((field) => field === document.activeElement)).toBe(true)
  await page.unroute('**/publish-copy*')
  // Puts the channel back before leaving, as the page and what it remembers are shared with the
  // tests that follow.
  await choice('TikTok').setChecked(true)
  await page.reload()
})

/** All attempts with a slideshow, the newest first. */
async function attempts(draftId: string): Promise<string[]> {
  const { body } = await service.request('/api/publications')
  return (body.publications as ListedPublication[])
    .filter((post) => post.draftId === draftId)
    .map(({ status, trashedAt, channels }) => {
      // A post with status “blocked”, TikTok published and Instagram blocked becomes “blocked,
      // tiktok published, instagram blocked”. A post without channels gives its status alone, and
      // one in the trash says so in place of its status.
      const states = Object.entries(channels ?? {}).map(([channel, state]) => `${channel} ${state?.status}`)
      return [trashedAt ? 'in the trash' : status, ...states].join(', ')
    })
}

/**
 * Numbers the posts so that each case finds its own row by name. The search matches part of a
 * text, so “part 1” would also find a “part 10”.
 */
let posts = 0
const refused = { tiktok: 'refused', instagram: 'refused' } as const
const half = { tiktok: 'published', instagram: 'refused' } as const

// Each row holds the state, the buttons to press in order, the attempts expected afterwards with
// the newest first, and the outcome of an earlier send, if there was one. In the last row TikTok
// is already live, so republishing adds a second attempt for Instagram alone and leaves the first
// as it was.
test.each([
  ['prepared', ['Send now'], ['published, tiktok published, instagram published'], undefined],
  ['refused', ['Continue on TikTok'], ['blocked, tiktok published, instagram blocked'], refused],
  [
    'half live',
    ['Send again / on another channel', 'Republish to Instagram'],
    ['published, instagram published', 'blocked, tiktok published, instagram blocked'],
    half,
  ],
])('a post that is %s: after %j, its attempts are %j', async (_state, steps, becomes, sent) => {
  // Both channels accept again from here on, whatever the case before left behind. The change is
  // made in place because the object was passed on when the tests began.
  Object.assign(outcomes, { tiktok: 'published', instagram: 'published' })
  posts += 1
  const name = `How to tell good coffee, part ${posts}`
  const { draftId } = await makePost(service, name, { sent })
  await page.goto(`${service.url}/#plan`)
  await page.goto(`${service.url}/#published-library`)
  await page
    .locator('.sent-row', { hasText: name })
    .getByRole('button', { name: /^(View details|Details)$/ })
    .click()
  for (const step of steps) await button(step).click()
  await expect.poll(() => attempts(draftId)).toEqual(becomes)
})

/**
 * Fakes the connections that the page sees. Calling it again changes them, because the newest
 * handler answers first, and an empty board id stands for a Pinterest connection whose board is
 * still to be chosen.
 */
async function connectFurther(accountId = 'loma', boardId = '7'): Promise<void> {
  const bluesky = { status: 'connected', accountId, handle: `${accountId}.bsky.social` }
  const pinterest = { status: 'connected', handle: 'loma', boardId }
  const linkedin = { status: 'connected', displayName: 'Loma' }
  const channels = { bluesky, pinterest, linkedin }
  await page.route('**/api/api-channels', (route) => route.fulfill({ json: { channels } }))
}

test('further channels get the texts that their user sees, and none that is hidden', async () => {
  await connectFurther('loma', '')
  // Keeps the last caption and title for each channel, so a second send to the same channel
  // overwrites the first and can be polled for.
  const sent: Record<string, string[]> = {}
  await page.route('**/api/channel-posts', (route) => {
    const { channel, caption, title } = route.request().postDataJSON()
    sent[channel] = [caption, title]
    return route.fulfill({ json: { id: 'post', status: 'published' } })
  })
  const slides = [{ title: 'Look up' }, { title: 'Breathe' }]
  await service.request('/api/drafts', { body: { title: 'Blue sky', brand: 'Loma', slides } })
  let isWritten = false
  await page.route('**/publish-copy?panel=1', (route) =>
    isWritten
      ? route.fallback()
      : route.fulfill({ json: { publishCopy: null, pending: true, engine: null } }),
  )
  await openDraft(page, 'Blue sky')
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  const choose = (name: RegExp | string, on = true) => page.getByRole('switch', { name }).setChecked(on)
  const field = (name: string) => page.getByRole('textbox', { name, exact: true })
  const confirmed = page.getByRole('checkbox', { name: /^Content, rights/ })
  await choose('Publish to TikTok', false)
  await choose('Publish to Instagram', false)
  await choose(/Bluesky/)
  // Another account, connected in another window, is not what was chosen.
  await connectFurther('other', '')
  // Writes a connection straight into the service's own database, as the faked answers exist only
  // in the page. The service then has something to disconnect, and the store is closed again
  // before it is asked to.
  const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
  store.put('api-channel-connection', { id: 'main:linkedin', workspaceId: 'main', status: 'connected' })
  store.close()
  await service.request('/api/api-channels/disconnect', { body: { channel: 'linkedin' } })
  // Nobody has touched the page, so the new handle shows that it has read the connections again.
  // Only then does it mean something that the switch is off.
  await page.getByText('@other.bsky.social').waitFor()
  expect(await page.getByRole('switch', { name: /Bluesky/ }).isChecked()).toBe(false)
  await choose(/Bluesky/)
  await confirmed.check()
  // Not without the text that is being written for it.
  expect(await button('Writing copy automatically').isDisabled()).toBe(true)
  expect(await button('Send to Bluesky').isDisabled()).toBe(true)
  isWritten = true
  await page.getByText('Written automatically').waitFor()
  await field('Description').fill('Clouds are free.')
  await page.getByRole('region', { name: 'Preview per channel' }).getByText('Clouds are free.').waitFor()
  await choose('Publish to Instagram')
  const text = 'What I want to say below this post, in my own words.'
  await field('Description').fill(text)
  // Emptied because the captions are compared with the typed text alone, without anything added to
  // it.
  await field('Hashtags').fill('')
  // With Bluesky and Instagram chosen there is no title to fill in. The field appears later, once
  // Pinterest and LinkedIn are chosen.
  expect(await field('Title').count()).toBe(0)
  await choose(/Pinterest/)
  await page.route('**/pinterest/boards', (route) =>
    route.fulfill({ json: { boards: [{ id: '7', name: 'Ideas' }] } }),
  )
  await page.route('**/pinterest/board', async (route) => {
    expect(route.request().postDataJSON()).toMatchObject({ boardId: '7' })
    // From here on the faked connections contain the board, so the panel finds it when it reads
    // them again. The account stays “other”, because a changed one would switch Bluesky off again.
    await connectFurther('other')
    return route.fulfill({ json: { status: 'connected' } })
  })
  await button('Select board').click()
  await page.getByLabel('Board for new pins').selectOption('Ideas')
  await page.getByText('Board missing').first().waitFor({ state: 'detached' })
  await button('Done').click()
  await choose(/LinkedIn/)
  await field('Title').fill('Look up more often')
  await confirmed.check()
  await button('Send to 3 more channels').click()
  const texts = [text, 'Look up more often']
  await expect.poll(() => sent).toEqual({ bluesky: texts, pinterest: texts, linkedin: texts })

  // Instagram's own text is out of sight now.
  await choose('Publish to Instagram', false)
  await choose('Publish to TikTok')
  // With Instagram's text hidden and this one empty, Bluesky must get an empty caption. Falling
  // back on the hidden text would send something that nobody can see.
  await field('Description').fill('')
  await choose(/Pinterest/, false)
  await choose(/LinkedIn/, false)
  await confirmed.check()
  await button('Send to Bluesky').click()
  await expect.poll(() => sent.bluesky?.[0]).toBe('')

  // Whoever leaves meanwhile hears how it ends.
  const left = Promise.withResolvers<void>()
  // Remembers the id of the attempt that broke off. The repeat must carry the same one, so that
  // both can be recognised as a single post.
  let asked = ''
  await page.route('**/api/channel-posts', async (route) => {
    const { requestId } = route.request().postDataJSON()
    // The line breaks, and the same post is asked for again.
    if (!asked) return route.abort().then(() => (asked = requestId))
    expect(requestId).toBe(asked)
    // Keeps the answer back until the dialog has been closed, so the outcome can reach its person
    // only through a message outside of it.
    await left.promise
    await route.fulfill({ json: { status: 'blocked' } })
  })
  await button('Send to Bluesky').click()
  await page.getByText('Sending to more channels').waitFor()
  await page.keyboard.press('Escape')
  await button('Discard').click()
  left.resolve()
  await page.getByRole('status').getByText('Bluesky').waitFor()
})

test('further channels are part of what “Send now” means, and none of them is left out or sent without a word', async () => {
  await connectFurther()
  const asked: string[] = []
  // The first two requests wait for a signal of their own. Later ones find no entry in the list
  // and are answered at once.
  const answers = [1, 2].map(() => Promise.withResolvers<void>())
  let refused = ''
  await page.route('**/api/channel-posts', async (route) => {
    if (route.request().method() !== 'POST') return route.fallback()
    // Has to be read before the channel is added, since the number of earlier requests is the
    // index of the next answer.
    const answer = answers[asked.length]
    const { channel } = route.request().postDataJSON()
    asked.push(channel)
    await answer?.promise
    const status = channel === refused ? 'blocked' : 'published'
    // A held request may have lost its page by the time it is answered, for instance after a
    // reload. That must not make the test fail.
    await route.fulfill({ json: { id: 'post', status } }).catch(() => {})
  })
  const slides = [{ title: 'Look down' }, { title: 'Breathe out' }]
  await service.request('/api/drafts', { body: { title: 'Deep sea', brand: 'Loma', slides } })
  // Where the page has moved another one under the pointer, only a later press counts.
  const choose = (name: string, on = true) =>
    vi.waitFor(() => page.getByRole('switch', { name: `Publish to ${name}` }).setChecked(on), 5000)
  const open = async () => {
    await openDraft(page, 'Deep sea')
    await button(/^Publish(?!ed)/)
      .last()
      .click()
    await page.getByText('Written automatically').waitFor()
  }
  await open()
  await choose('Bluesky')
  // While TikTok or Instagram is still chosen, the panel wants the further channel dealt with on
  // its own. Once both are off, “Send now” stands for the further channels.
  await page.getByText('Send to Bluesky first, or switch it off').waitFor()
  await choose('TikTok', false)
  await choose('Instagram', false)
  await choose('LinkedIn')
  expect(await page.getByText('Choose at least one channel').count()).toBe(0)
  const confirmed = page.getByRole('checkbox', { name: /^Content, rights/ })
  await confirmed.check()
  await button('Send now').click()
  // LinkedIn is missing although it was chosen, because the channels are served one after the
  // other and Bluesky's answer is still held.
  await expect.poll(() => asked).toEqual(['bluesky'])

  // One arrives while the question is open. The next waits for the answer.
  await page.keyboard.press('Escape')
  await page.getByText('What isn’t on its way yet won’t be sent.').waitFor()
  // It goes out if its person stays: nobody is told that they could still edit it.
  await button('Let it finish').waitFor()
  // Whoever has spotted a mistake presses to get out, and more than once.
  for (const key of ['Escape', 'Enter']) await page.keyboard.press(key)
  // The keys pressed before may neither close the question nor call off the post that is under
  // way, so its result still has to be reported.
  answers[0]?.resolve()
  await page.getByRole('status').getByText('Published · Bluesky').waitFor()
  await button('Discard').click()
  await page.getByText('Not sent, because you closed the window before: LinkedIn').waitFor()
  expect(asked).toEqual(['bluesky'])

  await open()
  await choose('TikTok', false)
  await choose('Instagram', false)
  await choose('Bluesky')
  await choose('LinkedIn')
  await confirmed.check()
  await button('Send now').click()
  // The second entry is Bluesky again, and its answer is never released. The page is therefore
  // reloaded in the middle of sending, with LinkedIn still waiting.
  await expect.poll(() => asked).toHaveLength(2)
  await page.reload()
  await page.getByText('Not sent, because you closed the window before: LinkedIn').waitFor()

  // One refuses, and its reason comes into sight. The next press is for that one alone.
  refused = 'linkedin'
  await open()
  await choose('Bluesky')
  await choose('LinkedIn')
  await confirmed.check()
  await button('Send now').click()
  const result = page.getByText('LinkedIn: Not sent')
  // Being in the document is not enough. The line has to end more than 100 pixels above the lower
  // edge of the window, so the page must have brought it into sight.
  await expect
    .poll(() => result.evaluate((line) => line.getBoundingClientRect().bottom < innerHeight - 100))
    .toBe(true)
  refused = ''
  // Starts the count anew, so the next request takes the first answer again. That one was released
  // long ago, so nothing is held up.
  asked.length = 0
  await button('Send to LinkedIn').waitFor()
  await button('Send now').click()
  await page.getByText('LinkedIn: Published').waitFor()
  expect(asked).toEqual(['linkedin'])
  // LinkedIn was refused and then sent, but never left out by closing the window. The notice about
  // unsent channels would be wrong here.
  expect(await page.locator('.toast', { hasText: 'because you closed the window before' }).count()).toBe(0)

  // What is live is never called unsent, nor does an earlier refusal still ask for anything.
  const linkedin = { channel: 'linkedin', draftId: 'deep-sea' }
  // Two attempts on one channel for the same draft, the live one newer than the refused one. The
  // list below counts them as one, “More channels 1”, which belongs under “Live” and not under
  // “Needs you”.
  const posts = [
    { ...linkedin, id: 'live', status: 'published', createdAt: '2026-12-02T10:00:00.000Z' },
    { ...linkedin, id: 'refused', status: 'blocked', createdAt: '2026-12-01T10:00:00.000Z' },
  ]
  await page.route('**/api/channel-posts', (route) => {
    if (route.request().method() !== 'POST') return route.fulfill({ json: { posts } })
    // The service's message is German while the page must show an English sentence, so passing the
    // message on unchanged would not be enough.
    const error = 'Diese Slides sind auf LinkedIn bereits veröffentlicht. Kein doppelter Versand.'
    return route.fulfill({ status: 409, json: { error, code: 'duplicate', existingId: 'live' } })
  })
  await choose('Bluesky', false)
  await button('Send to LinkedIn').click()
  await page.getByText('Not sent: These slides are already published on LinkedIn').waitFor()
  await page.getByText('LinkedIn: Published').waitFor()
  await loadAnew(page, 'published-library')
  const others = page.getByRole('heading', { name: 'More channels 1' })
  await others.waitFor()
  await button(/^Needs you/).click()
  await others.waitFor({ state: 'hidden' })
  await button(/^Live/).click()
  await others.waitFor()
  // Takes the filter off again, as the page is used by further tests.
  await button(/^All /).click()
})

test('another try for a further channel leads to that one alone, whatever is planned elsewhere', async () => {
  await connectFurther()
  const title = 'How to tell good salt'
  const { post, draftId } = await makePost(service, title, { channels: ['tiktok'] })
  await planPost(service, post, 3)
  // Replaced in each round, which works because the handler reads the variable when a request
  // comes in. A post gets no answer at all, so sending is sure to be unfinished when the page is
  // reloaded.
  let asked = Promise.withResolvers<void>()
  await page.route('**/api/channel-posts', (route) =>
    route.request().method() === 'POST' ? asked.resolve() : route.fallback(),
  )
  const choice = (name: string) => page.getByRole('switch', { name: `Publish to ${name}` })
  const confirmed = page.getByRole('checkbox', { name: /^Content, rights/ })
  const text = page.getByRole('textbox', { name: 'Description', exact: true })
  const open = async () => {
    await openDraft(page, title)
    await button('Publish…').click()
    // The planned post lacks what was written here before.
    await button(/^(Prepare a new post with the current draft|Review new version)$/).click()
    await choice('LinkedIn').waitFor()
    // What is still being written takes back a confirmation once it arrives.
    const hashtags = page.getByRole('textbox', { name: 'Hashtags', exact: true })
    await expect.poll(() => hashtags.inputValue()).not.toBe('')
  }
  // The notice has to work in both situations: with the panel of this draft already open, and with
  // no panel open at all.
  for (const isOpenAlready of [true, false]) {
    await open()
    // Instagram, which isn't chosen, keeps a text of its own.
    await choice('Instagram').setChecked(false)
    await text.fill('Salt that crunches.')
    for (const name of ['Bluesky', 'LinkedIn']) await choice(name).setChecked(true)
    await confirmed.check()
    await button('Send to 2 more channels').click()
    await asked.promise
    // A settled promise would let the second round go on before its own request was made, so a new
    // one is needed before the loop comes back.
    asked = Promise.withResolvers()
    await page.reload()
    const notice = page.locator('.toast', {
      hasText: 'Not sent, because you closed the window before: LinkedIn',
    })
    await notice.waitFor()
    if (isOpenAlready) await open()
    await notice.getByText('Try again').click()
    await expect.poll(() => choice('LinkedIn').isChecked()).toBe(true)
    // Bluesky had already been asked for, so its outcome is open and it must not be chosen again
    // along with LinkedIn. TikTok belongs to the planned post.
    expect(await choice('Bluesky').isChecked()).toBe(false)
    expect(await choice('TikTok').isChecked()).toBe(false)
    await expect.poll(() => text.inputValue()).toBe('Salt that crunches.')
    await button('Close').click()
  }

  // One that LinkedIn refused leads there from “Posts”, too, as does one that never arrived.
  await page.unroute('**/api/channel-posts')
  const createdAt = new Date().toISOString()
  const refused = { id: 'refused', channel: 'linkedin', draftId, status: 'blocked', createdAt }
  const deletionReport = { reportedAt: createdAt, source: 'user' }
  // Takes over the rest of the refused post, so both point to the same draft. Only the LinkedIn
  // one is followed below; for this one it is enough that its button is there.
  const missing = { ...refused, id: 'missing', channel: 'pinterest', status: 'uncertain', deletionReport }
  const posts = [refused, missing]
  await page.route('**/api/channel-posts', (route) => route.fulfill({ json: { posts } }))
  await page.goto(`${service.url}/#published-library`)
  const again = (id: string) =>
    page.locator(`#channel-post-${id}`).getByRole('button', { name: 'Open draft' })
  await again('missing').waitFor()
  await again('refused').click()
  await expect.poll(() => choice('LinkedIn').isChecked()).toBe(true)
  expect(await choice('TikTok').isChecked()).toBe(false)
  await page.unroute('**/api/channel-posts')
})

test('what further channels have not got yet when a computer falls asleep waits for its owner when it wakes', async () => {
  await connectFurther()
  const title = 'How to tell good figs'
  const slides = [{ title }, { title: 'Weigh them' }]
  await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })
  await openDraft(page, title)
  await button('Publish…').click()
  const hashtags = page.getByRole('textbox', { name: 'Hashtags', exact: true })
  await expect.poll(() => hashtags.inputValue()).not.toBe('')
  for (const name of ['Bluesky', 'LinkedIn'])
    await page.getByRole('switch', { name: `Publish to ${name}` }).check()
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
  const sent: string[] = []
  await page.route('**/api/channel-posts', async (route) => {
    if (route.request().method() !== 'POST') return route.fallback()
    sent.push(route.request().postDataJSON().channel)
    // Moves the page's clock on by eight hours, 28,800,000 milliseconds, while the first answer is
    // outstanding. When the page turns to LinkedIn, far more time seems to have passed than
    // sending takes, just as after a sleep.
    await page.evaluate(() => {
      const now = Date.now.bind(Date)
      Date.now = () => now() + 8 * 3_600_000
    })
    return route.fulfill({ json: { status: 'published' } })
  })
  await button('Send to 2 more channels').click()
  await page.getByText(/was asleep in the meantime, so nothing was sent/).waitFor()
  // LinkedIn was never asked. It goes out only after a new press, which the next lines check.
  expect(sent).toEqual(['bluesky'])
  await button('Send to LinkedIn').click()
  await expect.poll(() => sent).toEqual(['bluesky', 'linkedin'])
  await page.unroute('**/api/channel-posts')
  // The reload also brings back the real clock, since the replaced function lives in the page.
  await page.reload()
})

test('further channels all get their post, also while another device plans the same slideshow', async () => {
  await connectFurther()
  const title = 'How to tell good dates'
  const slides = [{ title }, { title: 'Squeeze them' }]
  const { id } = (await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })).body
  await openDraft(page, title)
  await button('Publish…').click()
  const hashtags = page.getByRole('textbox', { name: 'Hashtags', exact: true })
  await expect.poll(() => hashtags.inputValue()).not.toBe('')
  const choose = (name: string, on = true) =>
    page.getByRole('switch', { name: `Publish to ${name}` }).setChecked(on)
  await choose('TikTok', false)
  for (const name of ['Bluesky', 'LinkedIn']) await choose(name)
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
  const sent: string[] = []
  // Holds Bluesky's answer so that the other device can plan its post while LinkedIn is still
  // waiting for its turn.
  const first = Promise.withResolvers<void>()
  await page.route('**/api/channel-posts', async (route) => {
    if (route.request().method() !== 'POST') return route.fallback()
    sent.push(route.request().postDataJSON().channel)
    await first.promise
    return route.fulfill({ json: { status: 'published' } })
  })
  await button('Send to 2 more channels').click()
  await expect.poll(() => sent).toEqual(['bluesky'])
  const { post } = await makePost(service, title, { draftId: id, channels: ['tiktok'] })
  await planPost(service, post, 2)
  // The panel has noticed the planned post once this appears. Only then is the first answer
  // released, so the rest of the sending happens in a panel that has changed meanwhile.
  await page.getByText(/^Stays scheduled/).waitFor()
  first.resolve()
  await page.getByText('LinkedIn: Published').waitFor()
  expect(sent).toEqual(['bluesky', 'linkedin'])
  await page.unroute('**/api/channel-posts')
})

test('whoever still has the texts of a post open that another device plans sees that it goes out without more', async () => {
  const title = 'How to tell good plums'
  const slides = [{ title }, { title: 'Press them' }]
  const { id } = (await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })).body
  await openDraft(page, title)
  await button('Publish…').click()
  await page.getByRole('textbox', { name: 'Description', exact: true }).fill('Ripe plums give a little.')
  const { post } = await makePost(service, title, { draftId: id, channels: ['tiktok'] })
  await planPost(service, post, 2)
  // The panel was never reloaded, so this button shows that it has taken over the plan from the
  // other device. The typed text is not part of that post, and the next line expects the panel to
  // say so.
  await button('Unschedule').waitFor()
  await page.getByText('include your last text change').first().waitFor()
  await button('Close').first().click()
})

test('whoever goes from the rewritten texts of a planned post to the accounts sees that it goes out without them', async () => {
  const title = 'How to tell good medlars'
  const { post } = await makePost(service, title, { channels: ['tiktok'] })
  await planPost(service, post, 2)
  await openDraft(page, title)
  await button('Publish…').click()
  await button('Prepare a new post with the current draft').click()
  const text = page.getByRole('textbox', { name: 'Description', exact: true })
  await text.fill('Ripe medlars are soft and brown, and look as if they had gone bad.')
  // Leads away from the panel while the new text is unplanned. The notice therefore has to appear
  // outside of it.
  await button('Manage accounts').click()
  const notice = page.getByRole('status').getByText('include your last text change')
  await notice.waitFor()

  // Its page says so itself.
  await openDraft(page, title)
  await button('Publish…').click()
  await button('Review new version').waitFor()
  // Once the panel itself offers to review the new version, a second message saying the same has
  // to go.
  await notice.waitFor({ state: 'detached' })
  await button('Close').first().click()
})

test('whoever rewrites the texts of a planned post sees that it goes out with the earlier ones, and plans it with theirs', async () => {
  const title = 'How to tell good quinces'
  const { post, draftId } = await makePost(service, title, { channels: ['tiktok'] })
  const { slotAt } = await planPost(service, post, 2)
  await openDraft(page, title)
  await button('Publish…').click()
  await button('Prepare a new post with the current draft').click()
  const text = page.getByRole('textbox', { name: 'Description', exact: true })
  await text.fill('Ripe quinces smell across the whole room, and they are yellow all over.')
  await button('Close').first().click()
  await page.getByText('goes out with its earlier text').waitFor()
  await button('Discard').click()

  await page.goto(`${service.url}/#plan`)
  // The plan opens on the current week. A slot on the coming Monday, seen from a Saturday, needs
  // one step forward; more than one week ahead would not be reached.
  if (mondayOf(slotAt) > mondayOf(Date.now())) await button('Next week').click()
  const cards = page.getByRole('listitem').filter({ hasText: title })
  const card = cards.filter({ hasText: 'Scheduled · earlier text' }).last()
  await card.getByRole('button', { name: title }).click()
  await page.getByText('include your last text change').waitFor()
  await button('Review new version').click()
  await expect
    .poll(() => text.inputValue())
    .toBe('Ripe quinces smell across the whole room, and they are yellow all over.')
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
  await button(/^Schedule ·/).click()
  await button('Unschedule').waitFor()
  const { publications } = (await service.request('/api/publications')).body
  const planned = publications.filter(
    (one: ListedPublication) => one.draftId === draftId && one.status === 'scheduled',
  )
  // Planning the new version must take the place of the earlier one. Two scheduled entries would
  // mean that the same slideshow goes out twice.
  expect(planned).toHaveLength(1)
  expect(planned[0].captions.tiktok).toContain(
    'Ripe quinces smell across the whole room, and they are yellow all over.',
  )
  await button('Close').first().click()
})

test('a time that another device sets while the answer to “Unschedule” gets lost is not taken back', async () => {
  const title = 'How to tell good pears'
  const { post } = await makePost(service, title, { channels: ['tiktok'] })
  await planPost(service, post, 2)
  await openDraft(page, title)
  await button('Publish…').click()
  const loseAnswer = async (route: Route) => {
    // The service really carries out the cancelling, and the post that it returns is planned again
    // as if from another device. Only then is the line cut, so the page knows nothing of either.
    const reviewed = await (await route.fetch()).json()
    await planPost(service, reviewed, 4)
    await route.abort()
  }
  await page.route('**/api/publications/*/cancel', loseAnswer, { times: 1 })
  // The first attempt is aborted and has no response, so this resolves with the page's second
  // attempt. That one passes, because the handler applies just once.
  const again = page.waitForResponse('**/api/publications/*/cancel')
  await button('Unschedule').click()
  await again
  const { jobs } = (await service.request('/api/schedule?tz=UTC')).body
  const planned = (jobs as ScheduleJob[]).filter((job) => job.title === title && job.state === 'scheduled')
  // A repeated cancelling that simply went through would have removed the newer time and left no
  // job here.
  expect(planned).toHaveLength(1)
  await button('Unschedule').waitFor()
  await button('Close').first().click()
})

test('whoever confirms a reel of its slides has not confirmed the film that another window makes of them', async () => {
  const title = 'How to tell good flour'
  const made = [{ title }, { title: 'Smell it first' }]
  const body = { title, brand: 'Loma', slides: made }
  const { id, slides } = (await service.request('/api/drafts', { body })).body
  await openDraft(page, title)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await page.getByText('Written automatically').waitFor()
  await page.getByRole('switch', { name: 'Publish to Instagram' }).setChecked(true)
  await page.getByText('Reel', { exact: true }).click()
  const confirmed = page.getByRole('checkbox', { name: /^Content, rights/ })
  await confirmed.check()
  // Built from the slides as the service returned them, not from those that were sent in, so that
  // the film belongs to the stored draft.
  const film = { project: projectFromSlides(slides), baseRevision: 0 }
  await service.request(`/api/video-studio/project/${id}`, { body: film })
  // The slides have not changed, but what would be published has. A tick given for the one must
  // not count for the other.
  await expect.poll(() => confirmed.isChecked()).toBe(false)
})

test('whoever confirms a carousel has not confirmed the reel that another window prepares of the same slides', async () => {
  const title = 'How to tell good yeast'
  const body = { title, brand: 'Loma', slides: [{ title }, { title: 'Smell it first' }] }
  const draftId = (await service.request('/api/drafts', { body })).body.id
  await openDraft(page, title)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await page.getByText('Written automatically').waitFor()
  await page.getByRole('switch', { name: 'Publish to Instagram' }).setChecked(true)
  const confirmed = page.getByRole('checkbox', { name: /^Content, rights/ })
  await confirmed.check()
  // 86,400,000 milliseconds, so one day from now.
  const wantedAt = new Date(Date.now() + 86_400_000).toISOString()
  await makePost(service, title, {
    draftId,
    channels: ['instagram'],
    wantedAt,
    instagramMediaType: 'reel',
  })
  // The panel first has to take over the other window's choice. The tick is checked after that,
  // since it might still stand for the carousel before.
  await expect.poll(() => page.getByRole('radio', { name: 'Reel' }).isChecked()).toBe(true)
  await expect.poll(() => confirmed.isChecked()).toBe(false)
})

test('a text that arrives right before the press isn’t sent, also where rights are remembered', async () => {
  // With the rights remembered no tick is needed, so there is no confirmation that an arriving
  // text could clear. Something else has to stop the press.
  await service.request('/api/publish-preferences', { body: { rightsRemembered: true } })
  const title = 'How to tell good vinegar'
  const slides = [{ title }, { title: 'Smell it first' }]
  const { id } = (await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })).body
  const read = 'Somebody has read this text from the first to the last word, and likes it just as it is.'
  const unread = 'Nobody has read this text so far, so it must not go anywhere before somebody has seen it.'
  let text = read
  await page.route('**/publish-copy*', (route) => {
    const publishCopy = { title, tiktok: text, instagram: text, hashtags: ['#vinegar'] }
    // As long as the first text is served it is marked as pending, which gives the page a reason
    // to ask again and find the second one.
    return route.fulfill({ json: { publishCopy, pending: text === read, engine: 'ai' } })
  })
  await openDraft(page, title)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  for (const channel of ['TikTok', 'Instagram']) {
    await page.getByRole('switch', { name: `Publish to ${channel}` }).setChecked(true)
  }
  await expect.poll(() => button('Send now').isEnabled()).toBe(true)
  // Looks once per frame for a text field that begins with the new text and presses in that same
  // frame, sooner than anybody could have read it. The evaluation returns without waiting, so the
  // text can be swapped while the watcher runs.
  await page.evaluate(
    (start) => {
      const press = () => {
        const hasCome = [...document.querySelectorAll('textarea')].some(({ value }) =>
          value.startsWith(start),
        )
        if (!hasCome) return requestAnimationFrame(press)
        const buttons = [...document.querySelectorAll('button')]
        return buttons.find(({ textContent }) => textContent.trim() === 'Send now')?.click()
      }
      press()
    },
    unread.slice(0, 20),
  )
  text = unread
  await page.getByRole('textbox', { name: 'Description', exact: true }).and(page.getByText(unread)).waitFor()
  // The button becoming usable again shows that the panel has settled. An empty list of attempts
  // then means that the press was ignored, not that the post is still on its way.
  await expect.poll(() => button('Send now').isEnabled()).toBe(true)
  expect(await attempts(id)).toEqual([])
})
