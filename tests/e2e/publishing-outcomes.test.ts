import { join } from 'node:path'
import type { Page, Route } from 'playwright'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { openDocumentStore } from '../../server/core/document-store.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import type { ScheduleJob } from '../../src/models/planning/schedule-job.ts'
import type { ListedPublication } from '../../src/models/publishing/listed-publication.ts'
import { saveDemoDrafts } from '../support/demo-drafts.ts'
import { addDesktop } from '../support/desktop-in-page.ts'
import { makePost, planPost } from '../support/make-post.ts'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { chooseText } from '../support/slide-fields.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService
let page: Page
const outcomes: Parameters<typeof addDesktop>[2] = { tiktok: 'published', instagram: 'published' }

beforeAll(async () => {
  service = await startService()
  await saveDemoDrafts(service)
  await service.request('/api/workspaces', { body: { name: 'Kiln' } })
  const everyDay = { times: ['09:00', '18:00'], weekdays: [0, 1, 2, 3, 4, 5, 6], timezone: 'UTC' }
  for (const channel of ['tiktok', 'instagram']) {
    await service.request('/api/schedule/rhythm', { body: { channel, ...everyDay } })
  }
  page = (await openPage(service.url)).page
  page.setDefaultTimeout(30_000)
  await addDesktop(page, service, outcomes)
})
// A dialog or an answer that a failed test left behind would fail all that follow.
beforeEach(async () => {
  await page.unrouteAll({ behavior: 'ignoreErrors' })
  await page.reload()
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})

const button = (name: string | RegExp) => page.getByRole('button', { name })
const title = 'Five quiet habits for mornings'

const isHome = () => page.getByText('Find it. Make it yours. Post it.').waitFor()

async function changeBrand(name: string): Promise<void> {
  await page.getByRole('navigation', { name: 'Brands' }).getByRole('button').click()
  await page.getByRole('menuitemradio', { name }).click()
}

async function openDraft(title: string): Promise<void> {
  await page.goto(`${service.url}/#library`)
  await button(new RegExp(title)).first().click()
}

async function compose(text: string): Promise<void> {
  await page.getByRole('textbox', { name: 'Title', exact: true }).fill(title)
  await page.getByRole('textbox', { name: 'Description', exact: true }).fill(text)
  // Hashtags that arrive later would have to be confirmed again.
  await page.getByRole('textbox', { name: 'Hashtags', exact: true }).fill('#morning #habits')
  const ownText = page.getByRole('button', { name: 'Same as above' })
  if (await ownText.isVisible()) await ownText.click()
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
}

async function finishEarlierPost(): Promise<void> {
  await page.evaluate(() => {
    const detail = { publicationId: 'earlier', completed: true }
    window.dispatchEvent(new CustomEvent('publication-finished', { detail }))
  })
  // A panel that closes with it does so at once.
  await page.waitForTimeout(500)
}

async function openResult(): Promise<void> {
  await page.goto(`${service.url}/#published-library`)
  await page
    .locator('.sent-row')
    .first()
    .getByRole('button', { name: /Check on platform|View details|Details/ })
    .first()
    .click()
}

test('a refused channel goes on by itself; an unclear one is looked at first, and never picked for a new post', async () => {
  Object.assign(outcomes, { tiktok: 'unclear', instagram: 'refused' })
  await openDraft('5 quiet habits')
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await compose('No 5 am club, no ice bath. Just five small things that I still do after a whole year.')
  await button('Send now').click()
  await isHome()

  await openResult()
  await page.getByRole('heading', { name: 'Result unclear' }).waitFor()
  await button('Check on TikTok').waitFor()
  outcomes.instagram = 'published'
  await button('Continue on Instagram').click()
  await page.getByRole('listitem', { name: 'Instagram: Confirmed' }).waitFor()

  await button(/^Send again/).click()
  const choice = page.getByRole('list', { name: 'Channels for the new attempt' })
  // What is live, or may be, is never picked by itself.
  expect(await choice.getByRole('button', { pressed: true }).count()).toBe(0)
  await choice.getByRole('button', { name: /Instagram/ }).click()
  await choice.getByRole('button', { name: /TikTok/ }).click()
  expect(await button(/^Republish to 2/).isDisabled()).toBe(true)
  await page.getByRole('checkbox', { name: /^I checked the account/ }).check()
  expect(await button(/^Republish to 2/).isEnabled()).toBe(true)
})

test('after an attempt, the edited draft goes out as a new post, and the panel does not turn back meanwhile', async () => {
  Object.assign(outcomes, { tiktok: 'review', instagram: 'published' })
  await openDraft('5 quiet habits')
  await (await chooseText(page, 'Heading')).fill('Six quiet habits')
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await page.getByText('This post may already be live.').waitFor()
  await button('Prepare a new post with the current draft').click()
  // Coming back to the window reads the publications anew.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await compose('One year later I still do these six small things each morning, and nothing else besides.')
  await button('Send now').click()
  await isHome()

  await openResult()
  await page.getByRole('heading', { name: 'Platform reviewing' }).waitFor()
  await page.getByText('1 of 2 channels confirmed').waitFor()
  for (const leave of [() => page.goBack(), () => button('Back').first().click()]) {
    await button('Open draft').click()
    await page.getByText('1 of 2 channels confirmed').waitFor({ state: 'hidden' })
    await leave()
    await page.getByText('1 of 2 channels confirmed').waitFor()
  }
})

test('while the program still looks for a post, its owner can send the slideshow as they have corrected it since', async () => {
  Object.assign(outcomes, { tiktok: 'published', instagram: 'sought' })
  const title = 'Old Gouda tastes of caramel'
  const slides = [{ title }, { title: 'Because it has time' }]
  await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })
  const publish = () =>
    button(/^Publish(?!ed)/)
      .last()
      .click()
  await openDraft(title)
  await publish()
  await compose('The white crystals in it are no salt: they only show how long it was left alone.')
  await button('Send now').click()
  await isHome()
  await openDraft(title)
  await (await chooseText(page, 'Heading')).fill('Old Gouda tastes of toffee')
  await publish()
  await page.getByText('Confirming automatically').waitFor()
  await button('Prepare a new post with the current draft').click()
  await compose('The white crystals in it are no salt: they only show how long it was left alone.')
  outcomes.instagram = 'published'
  await button('Send now').click()
  await isHome()
  const { body } = await service.request('/api/publications')
  const posts = (body.publications as ListedPublication[]).filter(({ captions }) =>
    captions?.tiktok?.startsWith('The white'),
  )
  expect(posts.map(({ channels }) => channels?.instagram?.status)).toEqual(['published', 'uncertain'])
})

test('a channel that is left out because it has the slides gets the next slideshow all the same', async () => {
  const [sent, next] = ['How to tell good rye', 'How to tell good oats']
  await makePost(service, sent, {
    channels: ['tiktok'],
    sent: { tiktok: 'published', instagram: 'published' },
  })
  await service.request('/api/drafts', {
    body: { title: next, brand: 'Loma', slides: [{ title: next }, { title: 'Chew' }] },
  })
  const publish = async (title: string) => {
    await openDraft(title)
    await button(/^Publish(?!ed)/)
      .last()
      .click()
  }
  const tiktok = page.getByRole('switch', { name: 'Publish to TikTok' })
  await publish(sent)
  await button('Prepare a new post with the current draft').click()
  await tiktok.setChecked(true)
  await button('Deselect').click()
  await expect.poll(() => tiktok.isChecked()).toBe(false)
  await button('Close').first().click()
  await page.reload()
  await publish(next)
  await expect.poll(() => tiktok.isChecked()).toBe(true)
  await button('Close').first().click()
})

test('a new post begins with the channels of the one that was planned elsewhere, or never got its time', async () => {
  const publish = () =>
    button(/^Publish(?!ed)/)
      .last()
      .click()
  const anew = button('Prepare a new post with the current draft')
  const isForInstagramAlone = async () => {
    const [tiktok, instagram] = ['TikTok', 'Instagram'].map((name) =>
      page.getByRole('switch', { name: `Publish to ${name}` }),
    )
    await expect
      .poll(async () => [await tiktok?.isChecked(), await instagram?.isChecked()])
      .toEqual([false, true])
    await button('Close').first().click()
  }
  const sent = { tiktok: 'published', instagram: 'published' } as const
  const [planned, unplanned] = ['How to tell good spelt', 'How to tell good barley']

  const { draftId } = await makePost(service, planned, { channels: ['tiktok'], sent })
  await openDraft(planned)
  await publish()
  await anew.waitFor()
  await button('Close').first().click()
  const { post } = await makePost(service, planned, { draftId, channels: ['instagram'] })
  await planPost(service, post, 3)
  // The page hears of it by itself.
  await page.waitForTimeout(1500)
  await publish()
  await anew.click()
  await isForInstagramAlone()
  await service.request(`/api/publications/${post.id}/cancel`, { body: {} })

  const wantedAt = new Date(Date.now() + 4 * 86_400_000).toISOString()
  await makePost(service, unplanned, { channels: ['instagram'], wantedAt })
  await openDraft(unplanned)
  await publish()
  await isForInstagramAlone()
})

/**
 * Presses "Send now", and closes the dialog while the service still prepares the post. Returns what lets it go on.
 * `whileAsked` is done while the dialog asks whether to discard it.
 */
async function leaveWhilePreparing(
  draft: string,
  text: string,
  whileAsked?: (goOn: () => void) => Promise<void>,
): Promise<() => void> {
  const asked = Promise.withResolvers<void>()
  const held = Promise.withResolvers<void>()
  await page.route('**/api/publications', async (route) => {
    if (route.request().method() === 'POST') {
      asked.resolve()
      await held.promise
    }
    await route.fallback()
  })
  await openDraft(draft)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await compose(text)
  await button('Send now').click()
  await asked.promise
  await button('Close').click()
  await whileAsked?.(held.resolve)
  await button('Discard').click()
  return held.resolve
}

test('whoever loads the page anew right after “Send now” hears that nothing was sent, and tries again from there', async () => {
  await openDraft('A slow Sunday')
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await compose('Eight pictures of a Sunday on which nothing happened.')
  const asked = Promise.withResolvers<void>()
  // The first of these never gets its answer.
  await page.route('**/api/publications', () => asked.resolve(), { times: 1 })
  await button('Send now').click()
  await asked.promise
  await page.reload()
  const notice = page.getByText('Not sent, because you closed the window before: TikTok, Instagram')
  await notice.waitFor()
  // Another brand could do nothing about it.
  await changeBrand('Kiln')
  await notice.waitFor({ state: 'detached' })
  await changeBrand('My brand')
  await button('Try again').click()
  await page.getByRole('dialog', { name: 'Publish post' }).waitFor()
  await button('Close').click()
})

test('whoever loads the page anew while the service prepares a post hears that nothing was sent, and finds it ready', async () => {
  await openDraft('What changed')
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await compose('Small things that nobody tells you before you begin, and that help all the same.')
  const prepared = Promise.withResolvers<void>()
  await page.route('**/api/publications', async (route) => {
    if (route.request().method() !== 'POST') return route.fallback()
    await route.fetch()
    prepared.resolve()
  })
  await button('Send now').click()
  await prepared.promise
  await page.unroute('**/api/publications')
  await page.reload()
  await page.getByText('Not sent, because you closed the window before: TikTok, Instagram').waitFor()
  await button('Try again').click()
  await button('Publish to TikTok + Instagram now').waitFor()
  await button('Close').click()
})

test('a preparation that outlives its dialog waits there, ready and unsent, whatever brand was open meanwhile', async () => {
  const goOn = await leaveWhilePreparing(
    'A slow Sunday',
    'Eight pictures of a Sunday on which nothing happened, and that was the best part of it.',
  )
  await changeBrand('Kiln')
  await page.getByRole('navigation', { name: 'Brands' }).getByText('Kiln').waitFor()
  goOn()
  // Its slideshow is still open there.
  await changeBrand('My brand')
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await button('Publish to TikTok + Instagram now').waitFor()
  // It had to wait for the post before it, which has ended now.
  await finishEarlierPost()
  await button('Publish to TikTok + Instagram now').waitFor()
  expect(await button(/^Send again/).count()).toBe(0)
  const { body } = await service.request('/api/publications')
  expect(body.publications[0]).toMatchObject({
    status: 'ready',
    channels: { tiktok: { status: 'ready' }, instagram: { status: 'ready' } },
  })
})

test('a post that is ready to go waits for the answer of whoever is asked whether to discard it', async () => {
  const states = async () => {
    const { body } = await service.request('/api/publications')
    return (body.publications as ListedPublication[])
      .filter(({ title }) => title?.startsWith('How to tell a good loaf'))
      .map(({ status }) => status)
  }
  const title = 'How to tell a good loaf'
  const slides = [{ title }, { title: 'Knock on it' }]
  await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })
  const text = 'A good loaf sounds hollow, and nobody has to cut it to find that out before breakfast.'
  await leaveWhilePreparing(title, text, async (goOn) => {
    goOn()
    await expect.poll(states).toEqual(['ready'])
    // Long enough for a post to leave.
    await page.waitForTimeout(1500)
  })
  expect(await states()).toEqual(['ready'])
})

test('while a post is being prepared, another text or slide takes its place, and only what was looked at is sent', async () => {
  Object.assign(outcomes, { tiktok: 'published', instagram: 'published' })
  const goOn = await leaveWhilePreparing(
    'Nobody tells you',
    'The first text about cold water, which its owner threw away before it was sent anywhere.',
  )
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await compose('The second text about cold water, which its owner wants to be read by everybody out there.')
  // The post before it has ended, and closes nothing that its owner is writing.
  await finishEarlierPost()
  await button('Send now').click()

  // Meanwhile another device writes on a slide, which nobody has looked at here.
  const changeElsewhere = async (change: object) => {
    const { drafts } = (await service.request('/api/state')).body
    const draft = (drafts as Draft[]).find(({ title }) => title.startsWith('Nobody'))
    const slides = draft?.slides.map((slide, index) => (index === 2 ? { ...slide, ...change } : slide))
    await service.request('/api/drafts', { body: { ...draft, slides } })
  }
  const sendAgain = async () => {
    await page.getByText('The draft was changed after its text was approved.').waitFor()
    await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
    await button('Send now').click()
  }
  await changeElsewhere({ title: 'Brr' })
  goOn()
  // Its slides are drawn when another device gives one of them a new look.
  let isDrawn = false
  await page.route('**/api/publications', async (route) => {
    if (route.request().method() === 'POST' && !isDrawn) {
      isDrawn = true
      await changeElsewhere({ design: { background: '#123456' } })
    }
    await route.fallback()
  })
  await sendAgain()
  await sendAgain()
  await isHome()
  const { body } = await service.request('/api/publications')
  const posts = (body.publications as ListedPublication[]).filter(({ title }) => title?.startsWith('Nobody'))
  expect(posts.map(({ status, captions }) => [status, captions?.tiktok?.slice(0, 10)])).toEqual([
    ['published', 'The second'],
  ])
})

test('a post waits for the picture that was ordered for a slide, not for one that fails or that nobody wants any more', async () => {
  const orders: ((isMade: boolean) => void)[] = []
  await page.route('**/api/agent/slide-image', async (route) => {
    const isMade = await new Promise<boolean>((answer) => orders.push(answer))
    if (isMade) await route.fallback()
    else await route.fulfill({ status: 422, json: { error: 'No such picture.' } })
  })
  const slides = ['Rain', 'Sun'].map((title) => ({ title, body: 'Both are weather.', image: '' }))
  const { body: draft } = await service.request('/api/drafts', { body: { title: 'Weather', slides } })
  const publish = async () => {
    await button(/^Publish(?!ed)/)
      .last()
      .click()
    await compose('A text about a picture that is still on its way, and worth waiting for in any case.')
  }
  const close = async () => {
    await page.keyboard.press('Escape')
    await button('Discard').click()
  }
  const canSend = () => button('Send now').isEnabled()
  const waits = page.getByText('Images are still being made').first()

  await openDraft('Weather')
  await page.locator('.inspector').getByRole('button', { name: 'Image', exact: true }).click()
  await button('Create new').click()
  await button('Create image').click()
  await publish()
  await waits.waitFor()
  await expect.poll(() => orders.length).toBe(1)
  orders[0]?.(false)
  await expect.poll(canSend).toBe(true)
  await close()

  await button('Create image').click()
  await publish()
  await waits.waitFor()
  await close()
  // Whoever takes another picture meanwhile gets no other one.
  await button('Replace').click()
  await page.getByRole('radio', { name: 'mindful-1' }).check({ force: true })
  await publish()
  await expect.poll(canSend).toBe(true)
  await close()

  await button('Create new').click()
  await expect.poll(() => orders.length).toBe(2)
  orders[1]?.(true)
  await button('Create image').click()
  await publish()
  await waits.waitFor()
  await expect.poll(() => orders.length).toBe(3)
  orders[2]?.(true)
  await waits.waitFor({ state: 'hidden' })
  await close()

  // One that never seems to come holds nobody up, and changes nothing afterwards.
  const firstSlide = async () => (await service.request(`/api/drafts/${draft.id}`)).body.slides[0]
  await expect.poll(firstSlide).not.toMatchObject({ image: expect.stringMatching(/mindful|^$/) })
  const { image } = await firstSlide()
  await button('Create image').click()
  await publish()
  await button('Go on without the new image').click()
  await expect.poll(canSend).toBe(true)
  await close()
  await expect.poll(() => orders.length).toBe(4)
  orders[3]?.(true)
  await page.getByRole('status').getByText('Image saved to your image collection.').first().waitFor()
  expect(await page.locator('.inspector').getByText('Image saved').count()).toBe(0)
  await expect.poll(() => button('Create image').isEnabled()).toBe(true)
  await (await chooseText(page, 'Heading')).fill('Snow')
  await expect.poll(firstSlide).toMatchObject({ title: 'Snow', image })
  await page.unroute('**/api/agent/slide-image')
})

test('texts that come late join, replace and lose nothing that somebody types', async () => {
  const title = 'How to tell good butter'
  const slides = [{ title }, { title: 'Smell it first' }]
  const { id } = (await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })).body
  const copy = `/api/drafts/${id}/publish-copy`
  const stored = async () => (await service.request(copy)).body.publishCopy.tiktok
  const field = (name: string) => page.getByRole('textbox', { name, exact: true })
  const open = () =>
    button(/^Publish(?!ed)/)
      .last()
      .click()
  const close = async () => {
    await page.keyboard.press('Escape')
    await button('Discard').click()
  }
  const holdUp = async (isHeld: (body: { force?: boolean } | null) => boolean) => {
    const held = Promise.withResolvers<void>()
    await page.route('**/publish-copy*', async (route) => {
      if (isHeld(route.request().postDataJSON())) await held.promise
      await route.fallback()
    })
    return held.resolve
  }

  // They arrive while the cursor stands in an empty field, and whoever types there takes their place.
  const letFirstIn = await holdUp(() => true)
  await openDraft(title)
  await open()
  await field('Description').click()
  letFirstIn()
  await expect.poll(() => field('Description').inputValue()).toContain('butter')
  await page.keyboard.type('My own words')
  expect(await field('Description').inputValue()).toBe('My own words')

  // New ones were asked for, but their person has closed the dialog and goes on writing.
  const letNewIn = await holdUp((body) => body?.force === true)
  await page.getByRole('button', { name: 'Rewrite', exact: true }).click()
  await close()
  await open()
  await field('Description').fill('My second thoughts')
  await expect.poll(stored).toBe('My second thoughts')
  const answered = page.waitForResponse((reply) => reply.request().postDataJSON()?.force === true)
  letNewIn()
  await answered
  await button('AI is writing').waitFor({ state: 'detached' })
  expect(await field('Description').inputValue()).toBe('My second thoughts')
  expect(await stored()).toBe('My second thoughts')
  await close()

  // Another device has written since.
  await service.request(copy, { body: { edit: { tiktok: 'From my phone' } } })
  await open()
  await expect.poll(() => field('Description').inputValue()).toBe('From my phone')

  // New ones take the place of what a person wrote, who gets it back.
  await page.getByRole('button', { name: 'Rewrite', exact: true }).click()
  await expect.poll(() => field('Description').inputValue()).toContain('butter')
  await page.getByText('Undo', { exact: true }).click()
  await expect.poll(stored).toBe('From my phone')
  expect(await field('Description').inputValue()).toBe('From my phone')

  // The line is down when the dialog closes.
  await page.route('**/publish-copy*', (route) => route.abort(), { times: 2 })
  await field('Description').fill('Written in a tunnel')
  await close()
  await expect.poll(stored).toBe('Written in a tunnel')

  // Another device writes on while the line is down: what comes late is older.
  let isDown = true
  await page.route('**/publish-copy*', (route) => (isDown ? route.abort() : route.fallback()))
  const lost = page.waitForEvent('requestfailed')
  await open()
  await field('Description').fill('Before the tunnel')
  await lost
  await page.waitForTimeout(1000)
  await service.request(copy, { body: { edit: { tiktok: 'Newer words' } } })
  const late = page.waitForResponse((reply) => reply.request().postDataJSON()?.edit?.tiktok !== undefined)
  isDown = false
  await late
  expect(await stored()).toBe('Newer words')
  await close()

  // The disk is full for a moment.
  const error = 'The disk is full.'
  await open()
  await expect.poll(() => field('Description').inputValue()).toBe('Newer words')
  await page.route('**/publish-copy*', (route) => route.fulfill({ status: 507, json: { error } }), {
    times: 1,
  })
  await field('Description').fill('Written on a full disk')
  await page.getByText(error).waitFor()
  await close()
  await expect.poll(stored).toBe('Written on a full disk')
})

test('what another device corrects on the slides is corrected in the texts that are about to go out', async () => {
  const save = async (price: string, id?: string) => {
    const title = `Fresh rolls for ${price} euros`
    const slides = [{ title }, { title: 'Only this week' }]
    return (await service.request('/api/drafts', { body: { id, title, brand: 'Loma', slides } })).body
  }
  const { id, title } = await save('three')
  await openDraft(title)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  const description = page.getByRole('textbox', { name: 'Description', exact: true })
  await expect.poll(() => description.inputValue()).toContain('three euros')
  await save('four hundred twenty', id)
  await expect.poll(() => description.inputValue()).toContain('four hundred twenty euros')

  // Just then, the panel is at work on a post that can't be prepared.
  await page.route(
    '**/api/publications',
    async (route) => {
      await save('eleven million', id)
      await page.waitForTimeout(3000)
      await route.fulfill({ status: 500, json: {} })
    },
    { times: 1 },
  )
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
  await button('Send now').click()
  await expect.poll(() => description.inputValue()).toContain('eleven million euros')
  await page.keyboard.press('Escape')
  await button('Discard').click()
})

test('hashtags that no longer fit the slides hold up a post to Instagram alone until new ones are there', async () => {
  const title = 'How to tell good plums'
  const slides = [{ title }, { title: 'Press them gently' }]
  await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })
  const text = 'A ripe plum gives way a little, and smells of summer before anybody has cut it.'
  let isOutdated = true
  await page.route('**/publish-copy*', (route) => {
    const hashtags = [isOutdated ? '#pears' : '#plums']
    const edited = { tiktok: true, instagram: true }
    const publishCopy = { title, tiktok: text, instagram: text, hashtags, edited }
    return route.fulfill({ json: { publishCopy, pending: isOutdated, outdated: isOutdated, engine: 'ai' } })
  })
  await openDraft(title)
  await button('Publish…').click()
  const choice = (name: string) => page.getByRole('switch', { name: `Publish to ${name}` })
  await choice('TikTok').setChecked(false)
  await choice('Instagram').setChecked(true)
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
  await page.getByText('Updating the copy to match your draft').waitFor()
  expect(await button('Send now').count()).toBe(0)
  isOutdated = false
  await expect
    .poll(() => page.getByRole('textbox', { name: 'Hashtags', exact: true }).inputValue())
    .toBe('#plums')
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
  await expect.poll(() => button('Send now').isEnabled()).toBe(true)
  await page.unroute('**/publish-copy*')
  await choice('TikTok').setChecked(true)
  await page.reload()
})

/** All attempts with a slideshow, the newest first. */
async function attempts(draftId: string): Promise<string[]> {
  const { body } = await service.request('/api/publications')
  return (body.publications as ListedPublication[])
    .filter((post) => post.draftId === draftId)
    .map(({ status, trashedAt, channels }) => {
      const states = Object.entries(channels ?? {}).map(([channel, state]) => `${channel} ${state?.status}`)
      return [trashedAt ? 'in the trash' : status, ...states].join(', ')
    })
}

let posts = 0
const refused = { tiktok: 'refused', instagram: 'refused' } as const
const half = { tiktok: 'published', instagram: 'refused' } as const

test.each([
  ['prepared', ['Send now'], ['published, tiktok published, instagram published'], undefined],
  ['prepared', ['Next free slot'], ['scheduled, tiktok ready, instagram ready'], undefined],
  ['prepared', ['Move to trash'], ['in the trash, tiktok ready, instagram ready'], undefined],
  ['refused', ['Next free slot'], ['scheduled, tiktok ready, instagram ready'], refused],
  ['refused', ['Continue on TikTok'], ['blocked, tiktok published, instagram blocked'], refused],
  ['half live', ['Next free slot'], ['scheduled, tiktok published, instagram ready'], half],
  [
    'half live',
    ['Send again / on another channel', 'Republish to Instagram'],
    ['published, instagram published', 'blocked, tiktok published, instagram blocked'],
    half,
  ],
])('a post that is %s: after %j, its attempts are %j', async (_state, steps, becomes, sent) => {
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

async function connectFurther(accountId = 'loma'): Promise<void> {
  const bluesky = { status: 'connected', accountId, handle: `${accountId}.bsky.social` }
  const pinterest = { status: 'connected', handle: 'loma', boardId: '7', boardName: 'Ideas' }
  const linkedin = { status: 'connected', displayName: 'Loma' }
  const channels = { bluesky, pinterest, linkedin }
  await page.route('**/api/api-channels', (route) => route.fulfill({ json: { channels } }))
}

test('further channels get the texts that their user sees, and none that is hidden', async () => {
  await connectFurther()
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
  await openDraft('Blue sky')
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
  await connectFurther('other')
  const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
  store.put('api-channel-connection', { id: 'main:linkedin', workspaceId: 'main', status: 'connected' })
  store.close()
  await service.request('/api/api-channels/disconnect', { body: { channel: 'linkedin' } })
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
  await field('Hashtags').fill('')
  expect(await field('Title').count()).toBe(0)
  await choose(/Pinterest/)
  await choose(/LinkedIn/)
  await field('Title').fill('Look up more often')
  await confirmed.check()
  await button('Send to 3 more channels').click()
  const texts = [text, 'Look up more often']
  await expect.poll(() => sent).toEqual({ bluesky: texts, pinterest: texts, linkedin: texts })

  // Instagram's own text is out of sight now.
  await choose('Publish to Instagram', false)
  await choose('Publish to TikTok')
  await field('Description').fill('')
  await choose(/Pinterest/, false)
  await choose(/LinkedIn/, false)
  await confirmed.check()
  await button('Send to Bluesky').click()
  await expect.poll(() => sent.bluesky?.[0]).toBe('')

  // Whoever leaves meanwhile hears how it ends.
  const left = Promise.withResolvers<void>()
  let asked = ''
  await page.route('**/api/channel-posts', async (route) => {
    const { requestId } = route.request().postDataJSON()
    // The line breaks, and the same post is asked for again.
    if (!asked) return route.abort().then(() => (asked = requestId))
    expect(requestId).toBe(asked)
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
  const answers = [1, 2].map(() => Promise.withResolvers<void>())
  let refused = ''
  await page.route('**/api/channel-posts', async (route) => {
    if (route.request().method() !== 'POST') return route.fallback()
    const answer = answers[asked.length]
    const { channel } = route.request().postDataJSON()
    asked.push(channel)
    await answer?.promise
    const status = channel === refused ? 'blocked' : 'published'
    await route.fulfill({ json: { id: 'post', status } }).catch(() => {})
  })
  const slides = [{ title: 'Look down' }, { title: 'Breathe out' }]
  await service.request('/api/drafts', { body: { title: 'Deep sea', brand: 'Loma', slides } })
  const choose = (name: string, on = true) =>
    page.getByRole('switch', { name: `Publish to ${name}` }).setChecked(on)
  const open = async () => {
    await openDraft('Deep sea')
    await button(/^Publish(?!ed)/)
      .last()
      .click()
    await page.getByText('Written automatically').waitFor()
  }
  await open()
  await choose('Bluesky')
  await page.getByText('Send to Bluesky first, or switch it off').waitFor()
  await choose('TikTok', false)
  await choose('Instagram', false)
  await choose('LinkedIn')
  expect(await page.getByText('Choose at least one channel').count()).toBe(0)
  const confirmed = page.getByRole('checkbox', { name: /^Content, rights/ })
  await confirmed.check()
  await button('Send now').click()
  await expect.poll(() => asked).toEqual(['bluesky'])

  // One arrives while the question is open. The next waits for the answer.
  await page.keyboard.press('Escape')
  await page.getByText('What isn’t on its way yet won’t be sent.').waitFor()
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
  await expect
    .poll(() => result.evaluate((line) => line.getBoundingClientRect().bottom < innerHeight - 100))
    .toBe(true)
  refused = ''
  asked.length = 0
  await button('Send to LinkedIn').waitFor()
  await button('Send now').click()
  await page.getByText('LinkedIn: Published').waitFor()
  expect(asked).toEqual(['linkedin'])

  // What is live is never called unsent, nor does an earlier refusal still ask for anything.
  const linkedin = { channel: 'linkedin', draftId: 'deep-sea' }
  const posts = [
    { ...linkedin, id: 'live', status: 'published', createdAt: '2026-12-02T10:00:00.000Z' },
    { ...linkedin, id: 'refused', status: 'blocked', createdAt: '2026-12-01T10:00:00.000Z' },
  ]
  await page.route('**/api/channel-posts', (route) => {
    if (route.request().method() !== 'POST') return route.fulfill({ json: { posts } })
    const error = 'Diese Slides sind auf LinkedIn bereits veröffentlicht. Kein doppelter Versand.'
    return route.fulfill({ status: 409, json: { error, code: 'duplicate', existingId: 'live' } })
  })
  await choose('Bluesky', false)
  await button('Send to LinkedIn').click()
  await page.getByText('Not sent: These slides are already published on LinkedIn').waitFor()
  await page.getByText('LinkedIn: Published').waitFor()
  await page.goto(`${service.url}/#published-library`)
  await page.reload()
  const others = page.getByRole('heading', { name: 'More channels 1' })
  await others.waitFor()
  await button(/^Needs you/).click()
  await others.waitFor({ state: 'hidden' })
  await button(/^Live/).click()
  await others.waitFor()
  await button(/^All /).click()
})

test('another try for a further channel leads to that one alone, whatever is planned elsewhere', async () => {
  await connectFurther()
  const title = 'How to tell good salt'
  const { post, draftId } = await makePost(service, title, { channels: ['tiktok'] })
  await planPost(service, post, 3)
  let asked = Promise.withResolvers<void>()
  await page.route('**/api/channel-posts', (route) =>
    route.request().method() === 'POST' ? asked.resolve() : route.fallback(),
  )
  const choice = (name: string) => page.getByRole('switch', { name: `Publish to ${name}` })
  const confirmed = page.getByRole('checkbox', { name: /^Content, rights/ })
  const text = page.getByRole('textbox', { name: 'Description', exact: true })
  const open = async () => {
    await page.goto(`${service.url}/#library`)
    // The running work beside it has a button of that name, too.
    await page.getByRole('main').getByRole('button', { name: title }).first().click()
    await button('Publish…').click()
    await button('Prepare a new post with the current draft').click()
    await choice('LinkedIn').waitFor()
  }
  for (const isOpenAlready of [true, false]) {
    await open()
    // Instagram, which isn't chosen, keeps a text of its own.
    await choice('Instagram').setChecked(false)
    await text.fill('Salt that crunches.')
    for (const name of ['Bluesky', 'LinkedIn']) await choice(name).setChecked(true)
    await confirmed.check()
    await button('Send to 2 more channels').click()
    await asked.promise
    asked = Promise.withResolvers()
    await page.reload()
    const notice = page.locator('.toast', {
      hasText: 'Not sent, because you closed the window before: LinkedIn',
    })
    await notice.waitFor()
    if (isOpenAlready) await open()
    await notice.getByText('Try again').click()
    await expect.poll(() => choice('LinkedIn').isChecked()).toBe(true)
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

test('a time that another device sets while the answer to “Unschedule” gets lost is not taken back', async () => {
  const title = 'How to tell good pears'
  const { post } = await makePost(service, title, { channels: ['tiktok'] })
  await planPost(service, post, 2)
  await page.goto(`${service.url}/#library`)
  // The plan beside it has a button of that name, too.
  await page.getByRole('main').getByRole('button', { name: title }).first().click()
  await button('Publish…').click()
  const loseAnswer = async (route: Route) => {
    const reviewed = await (await route.fetch()).json()
    await planPost(service, reviewed, 4)
    await route.abort()
  }
  await page.route('**/api/publications/*/cancel', loseAnswer, { times: 1 })
  const again = page.waitForResponse('**/api/publications/*/cancel')
  await button('Unschedule').click()
  await again
  const { jobs } = (await service.request('/api/schedule?tz=UTC')).body
  const planned = (jobs as ScheduleJob[]).filter((job) => job.title === title && job.state === 'scheduled')
  expect(planned).toHaveLength(1)
  await button('Unschedule').waitFor()
  await button('Close').first().click()
})

test('a text that arrives right before the press isn’t sent, also where rights are remembered', async () => {
  await service.request('/api/publish-preferences', { body: { rightsRemembered: true } })
  const title = 'How to tell good vinegar'
  const slides = [{ title }, { title: 'Smell it first' }]
  const { id } = (await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })).body
  const read = 'Somebody has read this text from the first to the last word, and likes it just as it is.'
  const unread = 'Nobody has read this text so far, so it must not go anywhere before somebody has seen it.'
  let text = read
  await page.route('**/publish-copy*', (route) => {
    const publishCopy = { title, tiktok: text, instagram: text, hashtags: ['#vinegar'] }
    return route.fulfill({ json: { publishCopy, pending: text === read, engine: 'ai' } })
  })
  await openDraft(title)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  for (const channel of ['TikTok', 'Instagram']) {
    await page.getByRole('switch', { name: `Publish to ${channel}` }).setChecked(true)
  }
  await expect.poll(() => button('Send now').isEnabled()).toBe(true)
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
  await expect.poll(() => button('Send now').isEnabled()).toBe(true)
  expect(await attempts(id)).toEqual([])
})
