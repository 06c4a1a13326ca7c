/*
 * Drives the publishing dialog in a browser against a running service, and checks both what the
 * owner reads and what the service has stored after a post was sent, refused, left unclear, found
 * later, planned or interrupted. One service, one page and one outcomes object are opened once and
 * shared, and drafts and posts stay behind, so order counts: the second test opens the slideshow
 * that the first has sent. The usual path is openDraft, the Publish button, compose, "Send now"
 * and isHome. Where timing matters, a route holds or alters a request until the test has done
 * something else in between.
 */
import type { Page } from 'playwright'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import {
  dispatchRepublish,
  resumePublicationRequest,
  sendRequest,
} from '../../src/clients/publication-recovery.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import type { ListedPublication } from '../../src/models/publishing/listed-publication.ts'
import { projectFromSlides } from '../../src/models/video/project-reconcile.ts'
import { commit } from '../../src/models/video/video-project.ts'
import { sendAsDesktop } from '../support/desktop-in-page.ts'
import { makePost, planPost } from '../support/make-post.ts'
import { loadAnew, openDraft } from '../support/open-draft.ts'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { openPublishing } from '../support/publishing-page.ts'
import { chooseText } from '../support/slide-fields.ts'
import type { RunningService } from '../support/start-service.ts'

let service: RunningService
let page: Page
/**
 * Handed over once in beforeAll and then changed in place with Object.assign or by a single field,
 * so that the same object goes on being used. Nothing sets it back between tests: a value such as
 * 'review' lasts until another test writes over it, and a test that sends through the dialog and
 * needs a certain outcome has to set it first.
 */
const outcomes: Parameters<typeof openPublishing>[0] = { tiktok: 'published', instagram: 'published' }

beforeAll(async () => {
  const opened = await openPublishing(outcomes)
  service = opened.service
  page = opened.page
})
// A dialog that a failed test left open would fail all that follow.
beforeEach(() => loadAnew(page, 'library'))
// The browser goes first, so that no open page still asks a service that has stopped.
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})

/**
 * Reads `page` at each call, as it is only set in beforeAll. A string matches any part of the name
 * in either case, and a click on several matches throws, which is why many callers add first() or
 * last(). The pattern /^Publish(?!ed)/ used below takes "Publish" and "Publish now", but not
 * "Published".
 */
const button = (name: string | RegExp) => page.getByRole('button', { name })
/**
 * The title that compose types into the form for every post. Several tests have a `title` of their
 * own, which names the slideshow and hides this one only within the test, not within compose.
 */
const title = 'Five quiet habits for mornings'

/** Every slide is drawn before a post goes out. */
const isHome = () => page.getByText('Find it. Make it yours. Post it.').waitFor({ timeout: 60_000 })

/** What another device changed arrives a moment after the refusal, and takes the tick away: then it is looked at again. */
async function sendOnceSeen(): Promise<void> {
  // Without this wait, a first round could press the button before the refusal has come, and the
  // loop would no longer show that there was one.
  await page.getByText('The draft was changed after its text was approved.').waitFor()
  // Short, so that a round that finds its box or button missing or disabled ends after a second
  // each, and the next round looks at the page afresh.
  const timeout = 1000
  const send = async () => {
    // check() leaves a box alone that is ticked already, so each round may repeat it. A failure is
    // swallowed here and below, since the dialog may be changing or may have closed after the
    // round before.
    await page
      .getByRole('checkbox', { name: /^Content, rights/ })
      .check({ timeout })
      .catch(() => {})
    await button('Send now')
      .click({ timeout })
      .catch(() => {})
    // isVisible answers at once instead of waiting. False only means that another round follows.
    return page.getByText('Find it. Make it yours. Post it.').isVisible()
  }
  // The minute is for all rounds together: the slides may have to be drawn again before the post
  // goes out.
  await expect.poll(send, { timeout: 60_000 }).toBe(true)
}

/**
 * The name may be a part of the menu entry's name, but must fit one entry only.
 */
async function changeBrand(name: string): Promise<void> {
  await page.getByRole('navigation', { name: 'Brands' }).getByRole('button').click()
  await page.getByRole('menuitemradio', { name }).click()
}

/** In the open dialog: the one before it may still be on its way out. */
const chooseReel = () => page.getByRole('radiogroup', { name: 'Instagram format' }).getByText('Reel').click()

/**
 * Fills the dialog that is open already, and leaves it ready for "Send now" without pressing it.
 * Tests call it again whenever the dialog has gone back a step, and fill() then replaces the old
 * text instead of adding to it.
 */
async function compose(text: string): Promise<void> {
  // Exact, because a plain string would also match any longer name that contains the word.
  await page.getByRole('textbox', { name: 'Title', exact: true }).fill(title)
  await page.getByRole('textbox', { name: 'Description', exact: true }).fill(text)
  // Hashtags that arrive later would have to be confirmed again.
  await page.getByRole('textbox', { name: 'Hashtags', exact: true }).fill('#morning #habits')
  // The button isn't there in every state of the dialog. isVisible doesn't wait for it, so its
  // absence costs no time and fails nothing.
  const ownText = page.getByRole('button', { name: 'Same as above' })
  if (await ownText.isVisible()) await ownText.click()
  // Ticked last: text that changes after the tick would have to be approved again.
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
}

/**
 * Plays the news that some other post has ended, to show that an open panel takes no notice of it.
 * The callers check afterwards that their dialog is still there.
 */
async function finishEarlierPost(): Promise<void> {
  await page.evaluate(() => {
    // The id belongs to no post that these tests make, so a panel that closes on it would be
    // reacting to a post that isn't its own.
    const detail = { publicationId: 'earlier', completed: true }
    window.dispatchEvent(new CustomEvent('publication-finished', { detail }))
  })
  // A panel that closes with it does so at once.
  await page.waitForTimeout(500)
}

/**
 * Opens the first row of the published posts, so it is meant for right after a post went out. The
 * button's label depends on how the post stands, hence the three names, and the last first() picks
 * one where a row has several of them.
 */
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
  // One of each, so that a single result shows both ways on: looking at the platform for TikTok,
  // and simply continuing for Instagram.
  Object.assign(outcomes, { tiktok: 'unclear', instagram: 'refused' })
  await openDraft(page, '5 quiet habits')
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await compose('No 5 am club, no ice bath. Just five small things that I still do after a whole year.')
  await button('Send now').click()
  await isHome()

  await openResult()
  await page.getByRole('heading', { name: 'Result unclear' }).waitFor()
  await button('Check on TikTok').waitFor()
  // Changed before the press, so that the second try on Instagram succeeds. TikTok stays unclear,
  // which the tick at the end depends on.
  outcomes.instagram = 'published'
  await button('Continue on Instagram').click()
  await page.getByRole('listitem', { name: 'Instagram: Confirmed' }).waitFor()

  await button(/^Send again/).click()
  const choice = page.getByRole('list', { name: 'Channels for the new attempt' })
  // What is live, or may be, is never picked by itself.
  expect(await choice.getByRole('button', { pressed: true }).count()).toBe(0)
  // Both are picked by hand, so the button counts 2. It stays disabled until the owner says that
  // they have looked at the account, as one channel is live and the other may be. The test ends
  // before the press, and no repetition is sent.
  await choice.getByRole('button', { name: /Instagram/ }).click()
  await choice.getByRole('button', { name: /TikTok/ }).click()
  expect(await button(/^Republish to 2/).isDisabled()).toBe(true)
  await page.getByRole('checkbox', { name: /^I checked the account/ }).check()
  expect(await button(/^Republish to 2/).isEnabled()).toBe(true)
})

test('after an attempt, the edited draft goes out as a new post, and the panel does not turn back meanwhile', async () => {
  // A post under review counts as not yet confirmed. With Instagram published, the result below
  // therefore reads "1 of 2 channels confirmed".
  Object.assign(outcomes, { tiktok: 'review', instagram: 'published' })
  await openDraft(page, '5 quiet habits')
  // The slideshow was sent by the test above. Only the changed heading makes the draft differ from
  // that post, which the dialog then warns about.
  await (await chooseText(page, 'Heading')).fill('Six quiet habits')
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await page.getByText('This post may already be live.').waitFor()
  // From here on the panel shows the form for a new post. The reading that the focus event sets
  // off must not turn it back to the attempt before, or compose would find no fields.
  await button('Prepare a new post with the current draft').click()
  // Coming back to the window reads the publications anew.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await compose('One year later I still do these six small things each morning, and nothing else besides.')
  await button('Send now').click()
  await isHome()

  await openResult()
  await page.getByRole('heading', { name: 'Platform reviewing' }).waitFor()
  await page.getByText('1 of 2 channels confirmed').waitFor()
  // Two ways back from the draft, by the browser's history and by the page's own button. Both have
  // to lead to the same result. Waiting for the text to be hidden in between proves that the
  // result was really left, since otherwise the last wait would pass on the old view.
  for (const leave of [() => page.goBack(), () => button('Back').first().click()]) {
    await button('Open draft').click()
    await page.getByText('1 of 2 channels confirmed').waitFor({ state: 'hidden' })
    await leave()
    await page.getByText('1 of 2 channels confirmed').waitFor()
  }
})

test('whoever corrects a post that was refused is led to the new version, not to the refused one', async () => {
  const title = 'Where to keep good bread'
  // Makes the attempt with outcomes of its own, without the dialog, so the shared outcomes object
  // plays no part.
  await makePost(service, title, { sent: { tiktok: 'refused', instagram: 'refused' } })
  await openDraft(page, title)
  // Found by its class and not by its name, because the name is what is tested. As all texts are
  // compared with a list of one, a second main button in the dialog would fail the test as well.
  const mainButton = page.getByRole('dialog').locator('.button-primary')
  const publish = () =>
    button(/^Publish(?!ed)/)
      .last()
      .click()
  await publish()
  // Nothing has been edited yet, so the refused post is what can be continued. Both channels were
  // refused, and the button names TikTok.
  await expect.poll(() => mainButton.allInnerTexts()).toEqual(['Continue on TikTok'])
  await button('Close').first().click()
  // The draft is no longer what was refused. The same press has to lead to a new post now, as
  // continuing would send the old heading.
  await (await chooseText(page, 'Heading')).fill('Where to keep good rolls')
  await publish()
  await expect.poll(() => mainButton.allInnerTexts()).toEqual(['Prepare a new post with the current draft'])
  await button('Close').first().click()
})

test('whoever corrects a slideshow that was to be sent again is led to the new version, not to the waiting repetition', async () => {
  const title = 'How long good butter keeps'
  const { post } = await makePost(service, title, { sent: { tiktok: 'published', instagram: 'published' } })
  const { body } = await service.request('/api/publications')
  // The repetition needs the post as the service lists it, so it is looked up by id among the
  // posts of the earlier tests.
  const source = (body.publications as ListedPublication[]).find(({ id }) => id === post.id)!
  // Begins a repetition the way a page would, against the real service, but with a native step
  // that fails. The service is left with a repetition that is prepared and still waits to be sent.
  const repetition = dispatchRepublish({
    source,
    channels: ['tiktok'],
    requestId: crypto.randomUUID(),
    workspaceId: 'main',
    // The client names paths without /api/ and expects the bare body, while the service helper
    // takes the full path and wraps the body with its status.
    request: async (path, body) => (await service.request(`/api/${path}`, { body })).body,
    publishNative: () => Promise.reject(new Error('Nobody is signed in.')),
    isCurrent: () => true,
  })
  // Awaited before the page opens the draft, so that the repetition exists by then. The message
  // also proves that it got as far as the native step, and did not fail at one of the requests
  // before it.
  await expect(repetition).rejects.toThrow('Nobody is signed in.')
  const publish = () =>
    button(/^Publish(?!ed)/)
      .last()
      .click()
  await openDraft(page, title)
  await publish()
  // Before any edit the waiting repetition is rightly offered. This proves that it is there, which
  // gives the check after the edit its meaning.
  await button('Publish to TikTok now').waitFor()
  await button('Close').first().click()
  await (await chooseText(page, 'Heading')).fill('How long salted butter keeps')
  await publish()
  await button('Prepare a new post with the current draft').waitFor()
  // isVisible doesn't wait, so this comes after the new button has appeared, when the panel has
  // settled.
  expect(await button('Publish to TikTok now').isVisible()).toBe(false)
  await button('Close').first().click()
})

test('whoever corrects what is live reads that the post itself stays as it was', async () => {
  const title = 'Sourdough for 4.80 on Saturdays'
  const { post } = await makePost(service, title, { sent: { tiktok: 'published', instagram: 'published' } })
  await openDraft(page, title)
  // Only the draft changes. What was sent keeps the old price, 4.80, and that is what the panel
  // has to say.
  await (await chooseText(page, 'Heading')).fill('Sourdough for 5.20 on Saturdays')
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await page.getByText('It stays online until you delete it').waitFor()

  // Sent again as it is, the attempt that doesn't get away isn't lost behind the edited slides.
  await page.evaluate(() => {
    // Fails after a second and not at once, so that the panel passes through its sending state
    // before the error arrives.
    const refuse = () =>
      new Promise((_, reject) => setTimeout(() => reject(new Error('Nobody is signed in.')), 1000))
    const { vazuvedDesktop } = window as unknown as { vazuvedDesktop: object }
    // Only this one function is replaced, in the object that the page already holds. The page's
    // other desktop functions keep working.
    Object.assign(vazuvedDesktop, { publishPublication: refuse })
  })
  await button('Send again / on another channel').click()
  await page
    .getByRole('list', { name: 'Channels for the new attempt' })
    .getByRole('button', { name: /^TikTok/ })
    .click()
  await button('Republish to TikTok').click()
  // The native step has failed, yet the service has the repetition. It has to stay on offer
  // although the draft was edited meanwhile.
  await button('Publish to TikTok now').waitFor()
  const { body } = await service.request('/api/publications')
  // The service also lists the original and the posts of other tests. Only the repetition names
  // the original in republishOf.
  const repetition = (body.publications as ListedPublication[]).find(
    ({ republishOf }) => republishOf === post.id,
  )!
  // sendAsDesktop is given the id together with what sendRequest builds, so both go into one
  // object.
  const request = Object.assign(sendRequest(repetition, 'main'), { publicationId: repetition.id })
  // Now the repetition is refused on the platform, outside the page. The panel goes from a post
  // that waits to one that can be continued, and the press below meets the replaced function and
  // its error again.
  await sendAsDesktop(service, request, { tiktok: 'refused', instagram: 'refused' })
  await button('Continue on TikTok').click()
  await page.getByRole('dialog').getByText('Nobody is signed in.').waitFor()
  await button('Publish to TikTok now').waitFor()
  await button('Close').first().click()
  // A new document drops the replaced publishPublication, which would otherwise fail the posts of
  // later tests.
  await page.reload()
})

test('a post that had stopped everywhere goes out when it is prepared anew, also unchanged', async () => {
  const title = 'Salt makes tomatoes sweeter'
  const slides = [{ title }, { title: 'Wait five minutes' }]
  const { body: draft } = await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })
  // Reads how this draft's posts stand at the service. The filter keeps out the posts that other
  // tests left there.
  const states = async () => {
    const { body } = await service.request('/api/publications')
    const own = (body.publications as ListedPublication[]).filter(({ draftId }) => draftId === draft.id)
    return own.map(({ status }) => status)
  }
  // The same unchanged slideshow goes through twice. The first round ends as 'blocked', the second
  // starts from that blocked post and ends as 'published'.
  for (const outcome of ['refused', 'published'] as const) {
    Object.assign(outcomes, { tiktok: outcome, instagram: outcome })
    await openDraft(page, title)
    await button(/^Publish(?!ed)/)
      .last()
      .click()
    // Only the second round finds an earlier attempt in the panel. In the first, the form is there
    // at once.
    if (outcome === 'published') await button('Prepare a new post with the current draft').click()
    await compose('A pinch of salt, five minutes of patience, and a plain tomato tastes of summer.')
    await button('Send now').click()
    await isHome()
    // Each time the list has one entry: the new post stands in place of the blocked one, and not
    // beside it.
    await expect.poll(states).toEqual([outcome === 'refused' ? 'blocked' : 'published'])
  }
})

test('whoever wants a planned post now after all sends it unchanged, and it keeps no time', async () => {
  Object.assign(outcomes, { tiktok: 'published', instagram: 'published' })
  const title = 'Vinegar wakes up lentils'
  const slides = [{ title }, { title: 'A spoon is enough' }]
  const { body: draft } = await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })
  await openDraft(page, title)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await compose('One spoon of vinegar at the very end, and a plain pot of lentils tastes of more.')
  await button('Schedule').click()
  // The dialog has a "Schedule" button outside the plan as well, so the search is kept within the
  // plan.
  const plan = page.getByTestId('publish-plan-panel')
  // Until the next free time is known, the key would press what has opened the panel, and close it.
  await plan.getByRole('button', { name: 'Schedule', disabled: false }).press('Enter')
  await page.getByText('Goes out automatically').waitFor()
  await button('Prepare a new post with the current draft').click()
  // Only the tick is given again, and compose isn't called: the text of the planned post has to be
  // in the form already, as it is to be sent unchanged.
  await page.getByRole('checkbox', { name: /^Content, rights/ }).check()
  await button('Send now instead').press('Enter')
  // Keeps the page waiting for the answer to its POST for as long as the owner is asked about
  // closing. Without it the post could be gone before Escape is pressed.
  const answered = Promise.withResolvers<void>()
  await page.route('**/api/publications', async (route) => {
    // Only the POST that prepares a post is held, while reading the list goes on. The pattern ends
    // with the path, so requests for a single post, such as /api/publications/<id>/cancel, don't
    // pass through here.
    if (route.request().method() === 'POST') await answered.promise
    // fallback hands the request to routes that were set up earlier, where continue would send it
    // straight out.
    await route.fallback()
  })
  await button('Send now').click()
  // Whoever discards it now has it go out later all the same.
  await page.keyboard.press('Escape')
  await page.getByText('But your scheduled post keeps its time.').waitFor()
  await button('Let it finish').click()
  // The route stays in place after this, but its promise is settled, so later requests pass
  // without a wait.
  answered.resolve()
  await isHome()
  const posts = async () => {
    const { body } = await service.request('/api/publications')
    const own = (body.publications as ListedPublication[]).filter(({ draftId }) => draftId === draft.id)
    return own.map(({ status, planned }) => ({ status, planned }))
  }
  // toEqual takes a field that is undefined for one that is missing. The match therefore proves
  // that `planned` is empty, and also that the planned post was sent itself and has no second one
  // beside it.
  await expect.poll(posts).toEqual([{ status: 'published' }])
})

// Two moments for the same news. In the first row the panel is open and has to change by itself.
// In the second it is closed and the page's reading of the list is held, so the panel opens on old
// knowledge and has to correct itself afterwards.
test.each([
  { when: 'while its owner wrote the next one', title: 'Why rye bread lasts', isOpen: true },
  { when: 'a moment before they came back', title: 'Why old cheese tastes', isOpen: false },
])('a post that went out elsewhere $when shows when they open the panel again', async ({ title, isOpen }) => {
  const { post } = await makePost(service, title)
  await openDraft(page, title)
  const publish = () =>
    button(/^Publish(?!ed)/)
      .last()
      .click()
  const close = () => button('Close').first().click()
  await publish()
  await button('Back to editing').click()
  // Settled in both rows, but only the second has a route that waits for it.
  const late = Promise.withResolvers<void>()
  if (!isOpen) {
    await close()
    await page.route('**/api/publications', async (route) => {
      await late.promise
      await route.continue()
    })
  }
  // Sends the post outside the page, so the page can only learn of it from the service.
  await sendAsDesktop(
    service,
    { ...sendRequest(post, 'main'), publicationId: post.id },
    { tiktok: 'published', instagram: 'published' },
  )
  const isShown = () => page.getByRole('dialog').getByText('2 of 2 channels confirmed').waitFor()
  if (isOpen) {
    await isShown()
    await close()
  }
  // The heading is edited after the post went out. The panel still has to show that post, and not
  // only the new version.
  await (await chooseText(page, 'Heading')).fill(`${title} best`)
  await publish()
  // Proves that the panel has opened without the news. Only then is the list let through, so the
  // change that follows happens before the owner's eyes.
  if (!isOpen) await button('Confirm rights').waitFor()
  late.resolve()
  await isShown()
  await close()
  // Without a handler given, this takes away every route for the pattern, also those that earlier
  // tests left.
  await page.unroute('**/api/publications')
})

test('while the program still looks for a post, its owner can send the slideshow as they have corrected it since', async () => {
  // 'sought' leaves Instagram in the state in which the panel says "Confirming automatically" and
  // the service lists 'uncertain'.
  Object.assign(outcomes, { tiktok: 'published', instagram: 'sought' })
  const title = 'Old Gouda tastes of caramel'
  const slides = [{ title }, { title: 'Because it has time' }]
  await service.request('/api/drafts', { body: { title, brand: 'Loma', slides } })
  const publish = () =>
    button(/^Publish(?!ed)/)
      .last()
      .click()
  await openDraft(page, title)
  await publish()
  await compose('The white crystals in it are no salt: they only show how long it was left alone.')
  await button('Send now').click()
  await isHome()
  await openDraft(page, title)
  await (await chooseText(page, 'Heading')).fill('Old Gouda tastes of toffee')
  await publish()
  await page.getByText('Confirming automatically').waitFor()
  await button('Prepare a new post with the current draft').click()
  await compose('The white crystals in it are no salt: they only show how long it was left alone.')
  // Changed only after the first post was sent, so that the new version gets through while the
  // first stays as it was.
  outcomes.instagram = 'published'
  await button('Send now').click()
  await isHome()
  const { body } = await service.request('/api/publications')
  // Both posts were composed with the same words, so their caption finds the two of them.
  const posts = (body.publications as ListedPublication[]).filter(({ captions }) =>
    captions?.tiktok?.startsWith('The white'),
  )
  // The new post comes first in the list. Instagram is 'published' there, and still 'uncertain' in
  // the first post: sending the new version settles nothing about the old one.
  expect(posts.map(({ channels }) => channels?.instagram?.status)).toEqual(['published', 'uncertain'])
})

test('whoever corrects an unclear post hears at once when it is found, and sends the new version only knowing that', async () => {
  const title = 'Rye bread keeps for nine days'
  const { post } = await makePost(service, title, { sent: { tiktok: 'unclear', instagram: 'unclear' } })
  const { id, workspaceId, fingerprint } = post as ListedPublication
  // Tells the service that the post was found on one platform. The fingerprint is that of the post
  // as it was sent, not of the edited draft.
  const find = async (platform: 'tiktok' | 'instagram') => {
    const url = {
      tiktok: 'https://www.tiktok.com/@loma.mornings/photo/7412345678901239876',
      instagram: 'https://www.instagram.com/p/Rye9days/',
    }[platform]
    const account = { account: 'loma.mornings', profileId: `own-${platform}` }
    const receipt = { ...account, confirmed: true, signal: 'verified-post', contentMatched: true, url }
    const found = { workspaceId, fingerprint, platform, receipt }
    expect(await service.request(`/api/publications/${id}/reconcile`, { body: found })).toMatchObject({
      status: 200,
    })
  }
  await openDraft(page, title)
  await (await chooseText(page, 'Heading')).fill('Rye bread keeps for six days')
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  const anew = button('Prepare a new post with the current draft')
  const description = page.getByRole('textbox', { name: 'Description', exact: true })
  await anew.click()
  const text = 'Wrapped in linen, and with the cut side down on a wooden board.'
  await compose(text)
  // Each discovery takes the open form back to the step before, so the owner reads what is live
  // now. They have to press "Prepare" again, once after TikTok and once more after Instagram.
  for (const platform of ['tiktok', 'instagram'] as const) {
    await find(platform)
    await anew.click()
    // The step back must not cost the owner what they wrote.
    expect(await description.inputValue()).toBe(text)
    // The description is kept, but the approval has to be given for the new situation. The last
    // round leaves the form ready for the press below.
    await compose(text)
  }
  Object.assign(outcomes, { tiktok: 'published', instagram: 'published' })
  await button('Send now').click()
  await isHome()
})

test('whoever sends the slideshow elsewhere goes on when an earlier post of it is found, until they choose its channel', async () => {
  const title = 'Buckwheat is no wheat'
  const { post } = await makePost(service, title, { sent: { tiktok: 'published', instagram: 'unclear' } })
  const { id, draftId, workspaceId, fingerprint } = post as ListedPublication
  // One that is still written by itself comes late, and takes back what was confirmed before.
  const edit = { instagram: 'Buckwheat flowers for a month, and each flower lasts for a day.' }
  expect(await service.request(`/api/drafts/${draftId}/publish-copy`, { body: { edit } })).toMatchObject({
    status: 200,
  })
  await openDraft(page, title)
  await (await chooseText(page, 'Heading')).fill('Buckwheat is no grain')
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  const anew = button('Prepare a new post with the current draft')
  await anew.click()
  const instagram = page.getByRole('switch', { name: 'Publish to Instagram' })
  // The unclear channel is left out, so news about it has no bearing on what is about to be sent.
  await instagram.setChecked(false)
  // Whoever has looked at a slide again comes back to the form.
  await button('Close').first().click()
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await compose('It is a relative of rhubarb, and its seeds are as triangular as beechnuts.')
  const receipt = {
    ...{
      account: 'loma.mornings',
      profileId: 'own-instagram',
      url: 'https://www.instagram.com/p/Buckwheat1/',
    },
    ...{ confirmed: true, signal: 'verified-post', contentMatched: true },
  }
  // Set up before the post is reported as found, since a response that came earlier would be
  // missed. The part of the link in the receipt tells the reading that holds the news from one
  // that was already under way.
  const isRead = page.waitForResponse(
    async (response) =>
      response.url().endsWith('/api/publications') && (await response.text()).includes('Buckwheat1'),
  )
  const found = { workspaceId, fingerprint, platform: 'instagram', receipt }
  expect(await service.request(`/api/publications/${id}/reconcile`, { body: found })).toMatchObject({
    status: 200,
  })
  await isRead
  // The response has arrived, but the page needs a moment to work on it. A tick that stays gives
  // nothing to wait for, hence the fixed pause.
  await page.waitForTimeout(500)
  expect(await page.getByRole('checkbox', { name: /^Content, rights/ }).isChecked()).toBe(true)
  // Now the channel counts, and what was found there has to be read first. That is why the panel
  // is back at "Prepare a new post" on the next line.
  await instagram.click()
  await anew.click()
  // The step back keeps the choice that has caused it.
  expect(await instagram.isChecked()).toBe(true)
  await button('Close').first().click()
})

test('a new version goes out though TikTok ends its review of the one before just after the press', async () => {
  Object.assign(outcomes, { tiktok: 'published', instagram: 'published' })
  const title = 'Millet is ready in ten minutes'
  const sent = { tiktok: 'unclear', instagram: 'published' } as const
  const { post } = await makePost(service, title, { channels: ['tiktok'], sent })
  const { id, workspaceId, fingerprint } = post as ListedPublication
  // Reports what TikTok says about the post. Account, link and fingerprint stay the same, and only
  // `more` differs: first a post under review, later one that is confirmed.
  const hear = async (more: object) => {
    const url = 'https://www.tiktok.com/@loma.mornings/photo/7412345678901235555'
    const account = { account: 'loma.mornings', profileId: 'own-tiktok' }
    const receipt = { ...account, confirmed: true, contentMatched: true, url, ...more }
    const body = { workspaceId, fingerprint, platform: 'tiktok', receipt }
    expect(await service.request(`/api/publications/${id}/reconcile`, { body })).toMatchObject({
      status: 200,
    })
  }
  const verification = { source: 'tiktok-studio-row', captionMatched: true, underReview: true }
  // The post starts out unclear. This turns it into one under review before the page opens the
  // draft.
  await hear({ signal: 'verified-pending-post', verification })
  await openDraft(page, title)
  await (await chooseText(page, 'Heading')).fill('Millet is ready in twelve minutes')
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await button('Prepare a new post with the current draft').click()
  await compose('Rinse it with hot water first, and it loses all of its bitterness.')
  // Shared by all requests that come in, so the end of the review is reported once only.
  let heard: Promise<void> | undefined
  await page.route('**/api/publications', async (route) => {
    // The first reading of the list after the route is set reports the end of the review, and is
    // answered only when that is stored. With ??= later readings wait for the same report and make
    // none of their own. A POST that comes before any reading finds `heard` undefined and passes
    // at once.
    if (route.request().method() === 'GET') heard ??= hear({ signal: 'verified-post' })
    await heard
    await route.continue()
  })
  await button('Send now').click()
  await isHome()
  await page.unroute('**/api/publications')
})

test('a channel that is left out because it has the slides gets the next slideshow all the same', async () => {
  const [sent, next] = ['How to tell good rye', 'How to tell good oats']
  // The first slideshow is live on both channels, so a new post of it has TikTok among the
  // channels that have the slides already.
  await makePost(service, sent, {
    channels: ['tiktok'],
    sent: { tiktok: 'published', instagram: 'published' },
  })
  await service.request('/api/drafts', {
    body: { title: next, brand: 'Loma', slides: [{ title: next }, { title: 'Chew' }] },
  })
  const publish = async (title: string) => {
    await openDraft(page, title)
    await button(/^Publish(?!ed)/)
      .last()
      .click()
  }
  const tiktok = page.getByRole('switch', { name: 'Publish to TikTok' })
  await publish(sent)
  await button('Prepare a new post with the current draft').click()
  // Switched on by hand first, so that the panel has a reason to offer "Deselect".
  await tiktok.setChecked(true)
  await button('Deselect').click()
  await expect.poll(() => tiktok.isChecked()).toBe(false)
  await button('Close').first().click()
  // After loading anew only what was stored is left. If leaving out TikTok had been stored as a
  // general wish, the next slideshow would show it.
  await page.reload()
  await publish(next)
  await expect.poll(() => tiktok.isChecked()).toBe(true)
  await button('Close').first().click()
})

test('a new post begins with the channels of the one that was deleted or planned elsewhere, or never got its time', async () => {
  const publish = () =>
    button(/^Publish(?!ed)/)
      .last()
      .click()
  const anew = button('Prepare a new post with the current draft')
  // Checks which channels the open form has chosen, and closes it. The names come out in the fixed
  // order of `names`, so callers list TikTok before Instagram. With the answers [false, true] the
  // result is ['Instagram'].
  const isFor = async (...channels: ('TikTok' | 'Instagram')[]) => {
    const chosen = async () => {
      const names = ['TikTok', 'Instagram']
      const isChosen = (name: string) => page.getByRole('switch', { name: `Publish to ${name}` }).isChecked()
      const answers = await Promise.all(names.map(isChosen))
      return names.filter((_name, index) => answers[index])
    }
    // Polled, because the switches may still be set just after the form appears.
    await expect.poll(chosen).toEqual(channels)
    await button('Close').first().click()
  }
  const sent = { tiktok: 'published', instagram: 'published' } as const
  const [planned, unplanned] = ['How to tell good spelt', 'How to tell good barley']

  const { draftId } = await makePost(service, planned, { sent })
  await openDraft(page, planned)
  await publish()
  // A locator searches anew at each use, so this one also serves the panels that are opened
  // further down.
  const onInstagram = page.getByRole('listitem', { name: /^Instagram/ })
  await onInstagram.getByRole('button', { name: 'Deleted there' }).click()
  await onInstagram.getByText('Reported as deleted').waitFor()
  await anew.click()
  await isFor('Instagram')
  // Loaded anew, so that the choice of the form before can't be what fills the next one.
  await loadAnew(page, 'library')
  await openDraft(page, planned)
  await publish()
  // Takes back the report about Instagram alone. The tick then says that the post is gone
  // everywhere, so the new one has to begin with both channels, not with one.
  await onInstagram.getByRole('button', { name: 'It’s there' }).click()
  await page.getByRole('checkbox', { name: 'I deleted this post on all channels.' }).check()
  await anew.click()
  await isFor('TikTok', 'Instagram')
  // A second post of the same draft, for Instagram only and planned outside the page. It replaces
  // both channels as the starting point for the next form.
  const { post } = await makePost(service, planned, { draftId, channels: ['instagram'] })
  await planPost(service, post, 3)
  // The page hears of it by itself.
  await page.waitForTimeout(1500)
  await publish()
  await anew.click()
  await isFor('Instagram')
  await service.request(`/api/publications/${post.id}/cancel`, { body: {} })

  // Four days ahead. The time is wished for but planPost isn't called, so the post never gets one,
  // and the panel opens straight on the form without "Prepare a new post".
  const wantedAt = new Date(Date.now() + 4 * 86_400_000).toISOString()
  await makePost(service, unplanned, { channels: ['instagram'], wantedAt })
  await openDraft(page, unplanned)
  await publish()
  await isFor('Instagram')

  const elsewhere = 'How to tell good millet'
  // Made for Instagram but live on both. After Instagram is reported as deleted, a newly loaded
  // page has to begin with Instagram alone.
  const { draftId: id } = await makePost(service, elsewhere, { channels: ['instagram'], sent })
  await openDraft(page, elsewhere)
  await publish()
  await onInstagram.getByRole('button', { name: 'Deleted there' }).click()
  await onInstagram.getByText('Reported as deleted').waitFor()
  await loadAnew(page, 'library')
  await openDraft(page, elsewhere)
  await publish()
  await isFor('Instagram')
  // The next tests find theirs on the list's first page.
  await service.request('/api/drafts/trash', { body: { id, trashed: true } })
})

/**
 * Presses "Send now", and closes the dialog while the service still prepares the post. Returns what lets it go on.
 * `whileAsked` is done while the dialog asks whether to discard it.
 */
async function leaveWhilePreparing(
  draft: string,
  text: string,
  whileAsked?: (goOn: () => void) => Promise<void>,
  isReel = false,
): Promise<() => void> {
  // Settled when the POST arrives. The dialog is closed only after that, so it is certain that a
  // preparation is under way and that its owner is asked about it.
  const asked = Promise.withResolvers<void>()
  // Holds each POST until the caller lets go, also that of a second dialog opened meanwhile. Once
  // settled it holds nothing more, so the route may stay.
  const held = Promise.withResolvers<void>()
  await page.route('**/api/publications', async (route) => {
    if (route.request().method() === 'POST') {
      asked.resolve()
      await held.promise
    }
    await route.fallback()
  })
  await openDraft(page, draft)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  if (isReel) await chooseReel()
  await compose(text)
  await button('Send now').click()
  await asked.promise
  await button('Close').click()
  // Gets the same function that is returned at the end. Here the preparation can end while the
  // question is still open, and calling the function again later does nothing.
  await whileAsked?.(held.resolve)
  await button('Discard').click()
  return held.resolve
}

/** Where the brand has two, the panel asks which one is meant. */
async function addAccount(): Promise<void> {
  // Wraps the page's list so that it ends with a copy of the first account under another id. It
  // works on the loaded document only: after a reload it has to be called again, and a second call
  // without a reload would add the same id twice.
  await page.evaluate(async () => {
    const { vazuvedDesktop: desktop } = window as unknown as {
      vazuvedDesktop: { listAccountProfiles: () => Promise<{ profiles: object[] }> }
    }
    // Read before the function is replaced, as the new one would otherwise have to call itself.
    const { profiles } = await desktop.listAccountProfiles()
    const second = { ...profiles[0], id: 'second-tiktok' }
    desktop.listAccountProfiles = async () => ({ profiles: [...profiles, second] })
  })
}

test('whoever loads the page anew right after “Send now” hears that nothing was sent, and tries again with the same choices', async () => {
  const account = page.getByRole('combobox', { name: 'TikTok account' })
  await addAccount()
  await openDraft(page, 'A slow Sunday')
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await account.selectOption('second-tiktok')
  await chooseReel()
  await compose('Eight pictures of a Sunday on which nothing happened.')
  const asked = Promise.withResolvers<void>()
  // It never gets its answer. The page reads the list now and then, too.
  await page.route('**/api/publications', (route) =>
    route.request().method() === 'POST' ? asked.resolve() : route.fallback(),
  )
  await button('Send now').click()
  // Proves that the request has left the page before the page is loaded anew. Otherwise there
  // might be nothing to tell the owner about.
  await asked.promise
  // Let go before, it would still reach the service.
  await page.reload()
  await page.unroute('**/api/publications')
  const notice = page.getByText('Not sent, because you closed the window before: TikTok, Instagram')
  await notice.waitFor()
  // Another brand could do nothing about it.
  await changeBrand('Kiln')
  await notice.waitFor({ state: 'detached' })
  await changeBrand('My brand')
  // The reload has taken the second account away. Without it the choice to be restored would not
  // be in the list.
  await addAccount()
  await button('Try again').click()
  await page.getByRole('radio', { name: 'Reel', checked: true }).waitFor()
  expect(await account.inputValue()).toBe('second-tiktok')
  await button('Close').click()
  // They look at another slideshow first.
  for (const title of ['What changed', 'A slow Sunday']) await openDraft(page, title)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  // The choices have to last beyond the first "Try again": the dialog was closed, and another
  // slideshow was open in between.
  await page.getByRole('radio', { name: 'Reel', checked: true }).waitFor()
  expect(await account.inputValue()).toBe('second-tiktok')
  await button('Close').click()
})

test('whoever loads the page anew while the service prepares a post hears that nothing was sent, and finds it ready', async () => {
  await openDraft(page, 'What changed')
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await compose('Small things that nobody tells you before you begin, and that help all the same.')
  const prepared = Promise.withResolvers<void>()
  // fetch lets the service do its work, but the answer is never passed on. The service ends up
  // with a finished post of which the page knows nothing when it is loaded anew.
  await page.route('**/api/publications', async (route) => {
    if (route.request().method() !== 'POST') return route.fallback()
    await route.fetch()
    prepared.resolve()
  })
  await button('Send now').click()
  await prepared.promise
  await page.reload()
  await page.unroute('**/api/publications')
  await page.getByText('Not sent, because you closed the window before: TikTok, Instagram').waitFor()
  await button('Try again').click()
  // No compose here: the service has the post with its text, so the only step left is to publish
  // it.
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
  // The preparation ends while another brand is open, which must neither lose the post nor send
  // it.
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
  // "Send again" would mean that the panel takes the post for one that was sent. count() doesn't
  // wait, so it follows the wait for the right button.
  expect(await button(/^Send again/).count()).toBe(0)
  const { body } = await service.request('/api/publications')
  // The first entry is the newest post. Each channel is looked at as well, since one that had been
  // sent would no longer be 'ready'.
  expect(body.publications[0]).toMatchObject({
    status: 'ready',
    channels: { tiktok: { status: 'ready' }, instagram: { status: 'ready' } },
  })
})

test('a post that is ready to go waits for the answer of whoever is asked whether to discard it', async () => {
  // Looks for the slideshow's title in the list, and so for this test's post alone.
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
  // The post becomes ready while the question is still on the screen. Neither that nor the
  // "Discard" that follows may send it, so the state is read once more at the end.
  await leaveWhilePreparing(title, text, async (goOn) => {
    goOn()
    await expect.poll(states).toEqual(['ready'])
    // Long enough for a post to leave.
    await page.waitForTimeout(1500)
  })
  expect(await states()).toEqual(['ready'])
})

test('a computer that sleeps before a post is on its way sends nothing when it wakes, hours later, until its owner says so', async () => {
  const title = 'How to sleep through a storm'
  await service.request('/api/drafts', {
    body: { title, brand: 'Loma', slides: [{ title }, { title: 'Count' }] },
  })
  await openDraft(page, title)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await compose('Close the window, count the seconds after each flash, and be asleep before the tenth.')
  // The clock jumps at the moment the post is prepared: after "Send now" was pressed, and before
  // anything is on its way.
  await page.route('**/api/publications', async (route) => {
    if (route.request().method() === 'POST') {
      await page.evaluate(() => {
        // Bound and kept, since the new function would otherwise call itself without end. It adds
        // three hours, or 10,800,000 ms, to Date.now alone, while `new Date()` keeps the real
        // time. Each further POST would add three more hours.
        const now = Date.now.bind(Date)
        Date.now = () => now() + 3 * 3_600_000
      })
    }
    await route.fallback()
  })
  await button('Send now').click()
  await page.getByText(/^Your (Mac|computer) was asleep in the meantime, so nothing was sent/).waitFor()
  // Taken away before the next press, so that the clock doesn't jump again.
  await page.unroute('**/api/publications')
  await button('Publish to TikTok + Instagram now').click()
  await isHome()
})

test('while a post is being prepared, another text or slide takes its place, and only what was looked at is sent', async () => {
  Object.assign(outcomes, { tiktok: 'published', instagram: 'published' })
  // Its slides are drawn four times, so they have no photos.
  const title = 'What cold water does'
  // Together with the title slide there are three, and "Ah" is the one at index 2, which is
  // changed from elsewhere below.
  const slides = ['It wakes you up', 'Ah'].map((text) => ({ title: text }))
  const saved = { title, brand: 'Loma', slides: [{ title }, ...slides] }
  const { id } = (await service.request('/api/drafts', { body: saved })).body
  // The first preparation is still held when this returns. The second dialog is filled and sent
  // while it waits, and its POST is held by the same route.
  const goOn = await leaveWhilePreparing(
    title,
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
    // Reads the draft as it stands and changes only the third slide, so the second call keeps what
    // the first has written.
    const draft: Draft = (await service.request(`/api/drafts/${id}`)).body
    const slides = draft.slides.map((slide, index) => (index === 2 ? { ...slide, ...change } : slide))
    await service.request('/api/drafts', { body: { ...draft, slides } })
  }
  let refusals = 0
  // Listens from before the held requests are let go, so that the first refusal is counted too.
  page.on('response', (response) => {
    if (response.url().endsWith('/api/publications') && response.status() === 400) refusals++
  })
  await changeElsewhere({ title: 'Brr' })
  goOn()
  // Its slides are drawn when another device gives one of them a new look.
  let isDrawn = false
  await page.route('**/api/publications', async (route) => {
    // Newer routes run first, so the change is stored before the request reaches the service. It
    // happens once only, and is noted before the wait, or each new try would be refused again.
    if (route.request().method() === 'POST' && !isDrawn) {
      isDrawn = true
      await changeElsewhere({ design: { background: '#123456' } })
    }
    await route.fallback()
  })
  await sendOnceSeen()
  // At least two: one for the new words on the slide, one for its new look. A post that had
  // slipped through with slides nobody had looked at would leave fewer.
  expect(refusals).toBeGreaterThan(1)
  const { body } = await service.request('/api/publications')
  const posts = (body.publications as ListedPublication[]).filter(({ draftId }) => draftId === id)
  // One post only, and its caption starts with the ten letters and spaces of "The second". The
  // first text, thrown away while it was being prepared, has left no post behind.
  expect(posts.map(({ status, captions }) => [status, captions?.tiktok?.slice(0, 10)])).toEqual([
    ['published', 'The second'],
  ])
})

test('whoever gives the film another sound while its reel is being prepared sends that one', async () => {
  Object.assign(outcomes, { tiktok: 'published', instagram: 'published' })
  const title = 'What warm water does'
  const made = { title, brand: 'Loma', slides: [{ title }, { title: 'Nothing at all' }] }
  const { id, slides } = (await service.request('/api/drafts', { body: made })).body
  const film = projectFromSlides(slides)
  // Stores the film with another volume for its music. Each version is made from the same first
  // film, so they differ in musicDb alone. The revision is read before each save, as every save
  // raises it, and is 0 while there is no project yet.
  const saveFilm = async (musicDb: number) => {
    const mix = { ...film.audio.mix, musicDb }
    const path = `/api/video-studio/project/${id}`
    const baseRevision = (await service.request(path)).body.project?.revision ?? 0
    await service.request(path, {
      body: { project: commit(film, { audio: { ...film.audio, mix } }), baseRevision },
    })
  }
  // The volume tells the versions apart: 1 is in the preparation that is discarded, 2 is there
  // when the second dialog opens, and 3 arrives while that one is being sent.
  await saveFilm(1)
  const text = 'Warm water does nothing at all, and that is what its owner likes about it every day.'
  const goOn = await leaveWhilePreparing(title, text, undefined, true)
  await saveFilm(2)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await chooseReel()
  await compose(text)
  // Its pictures are on their way by the time another window changes it once more.
  let isChanged = false
  await page.route('**/api/publications', async (route) => {
    // Once only, because the try that follows has to find a film that keeps still.
    if (route.request().method() === 'POST' && !isChanged) {
      isChanged = true
      await saveFilm(3)
    }
    await route.fallback()
  })
  await button('Send now').click()
  goOn()
  await sendOnceSeen()
  const { body } = await service.request('/api/publications')
  const sent = body.publications.find((post: ListedPublication) => post.draftId === id)
  // The number proves which film was sent. 1 would be the discarded preparation, and 2 the one
  // that was replaced after the press.
  expect([sent.status, sent.videoProject.plan.audio.mix.musicDb]).toEqual(['published', 3])
})

test('a post waits for the picture that was ordered for a slide, not for one that fails or that nobody wants any more', async () => {
  // A page asks again for what takes long, under the same name.
  const orders = new Map<string, PromiseWithResolvers<boolean>>()
  // Waits until `count` pictures have been ordered in all, then settles the newest. A map keeps
  // the order in which names first came, and a name that is set again keeps its place. So 1 to 4
  // below are the orders as they were made, and an older one can no longer be answered once a
  // newer has come.
  const answerOrder = async (count: number, isMade: boolean) => {
    await expect.poll(() => orders.size).toBe(count)
    ;[...orders.values()].at(-1)?.resolve(isMade)
  }
  await page.route('**/api/agent/slide-image', async (route) => {
    const name = route.request().headers()['x-radarez-request'] ?? ''
    // A repeated request finds the promise of the first and gets the same answer. With true the
    // service makes the picture, with false the page is told that there is none.
    const order = orders.get(name) ?? Promise.withResolvers<boolean>()
    orders.set(name, order)
    if (await order.promise) await route.fallback()
    else await route.fulfill({ status: 422, json: { error: 'No such picture.' } })
  })
  const slides = ['Rain', 'Sun'].map((title) => ({ title, body: 'Both are weather.', image: '', design: {} }))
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

  await openDraft(page, 'Weather')
  await page.locator('.inspector').getByRole('button', { name: 'Image', exact: true }).click()
  await button('Create new').click()
  await button('Create image').click()
  await publish()
  await waits.waitFor()
  // A failed picture ends the wait just as a finished one does.
  await answerOrder(1, false)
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
  // The second picture is made after all, but nobody wants it now. The third is ordered next, and
  // the post has to wait for that one.
  await answerOrder(2, true)
  await button('Create image').click()
  await publish()
  await waits.waitFor()
  await answerOrder(3, true)
  await waits.waitFor({ state: 'hidden' })
  await close()

  // One that never seems to come holds nobody up, and changes nothing afterwards.
  const firstSlide = async () => (await service.request(`/api/drafts/${draft.id}`)).body.slides[0]
  // Neither empty nor the picture picked by hand, so the ordered one has reached the draft.
  // Polled, as the draft is stored a little later than the panel shows it.
  await expect.poll(firstSlide).not.toMatchObject({ image: expect.stringMatching(/mindful|^$/) })
  // Kept to compare with at the end, after the fourth picture has come too late.
  const { image } = await firstSlide()
  await button('Create image').click()
  await publish()
  await button('Go on without the new image').click()
  await expect.poll(canSend).toBe(true)
  await close()
  // The late picture goes to the collection, and the slide's own panel must not speak of it.
  await answerOrder(4, true)
  await page.getByRole('status').getByText('Image saved to your image collection.').first().waitFor()
  expect(await page.locator('.inspector').getByText('Image saved').count()).toBe(0)
  await expect.poll(() => button('Create image').isEnabled()).toBe(true)
  // The edit has the page store the slide again. If the late picture had been put on the slide, it
  // would be stored with the new heading, and the next line would find it.
  await (await chooseText(page, 'Heading')).fill('Snow')
  await expect.poll(firstSlide).toMatchObject({ title: 'Snow', image })
  await page.unroute('**/api/agent/slide-image')

  // Nor does it leave without a sticker that is being cut out, or with words that AI is about to replace.
  const [words, sticker] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const byAi = /\/api\/(?:studio\/text-assist|stickers\/cutout)$/
  await page.route(byAi, async (route) => {
    // The end of the address decides which hold counts. Both requests fail once they are let go,
    // as only the waiting matters here.
    await (route.request().url().endsWith('cutout') ? sticker : words).promise
    await route.fulfill({ status: 422, json: { error: 'Nothing to be had.' } })
  })
  await button('Shorter').click()
  await page.getByRole('group', { name: 'Editing tools' }).getByRole('button', { name: 'Sticker' }).click()
  await button('Photo to sticker').click()
  await button('Cut out slide photo').click()
  await publish()
  await waits.waitFor()
  sticker.resolve()
  // The button can be pressed although the words are still on their way. That is noticed at the
  // press, which answers with a message and sends nothing.
  await expect.poll(canSend).toBe(true)
  await button('Send now').click()
  await page.getByText('Text for this slideshow is being written right now.').waitFor()
  words.resolve()
  await close()
  await page.unroute(byAi)

  // Their own photo may take as long, as from a phone on slow Wi-Fi.
  const photo = Promise.withResolvers<void>()
  // Holds the upload itself, so the post waits for a file that the owner has already chosen.
  await page.route('**/api/vault', async (route) => {
    await photo.promise
    await route.fallback()
  })
  await page.locator('.inspector').getByRole('button', { name: 'Image', exact: true }).click()
  await button('Replace').click()
  // The path starts from the folder in which the tests are run.
  await page.locator('.inspector input[type=file]').setInputFiles('public/ui/starter/home-1.jpg')
  await publish()
  await waits.waitFor()
  photo.resolve()
  await waits.waitFor({ state: 'hidden' })
  await close()
  await page.unroute('**/api/vault')
})

test('a new post to an account that was renamed leads to where its new name is taken over', async () => {
  await page.evaluate(() => {
    // The page's desktop functions are made to report one account under two names: the one it has
    // now, and the one that was expected.
    const { vazuvedDesktop: desktop } = window as unknown as { vazuvedDesktop: Record<string, unknown> }
    const names = { handle: 'loma.evenings', expectedHandle: 'loma.mornings' }
    const renamed = { status: 'wrong-account', ...names, checkedAt: new Date().toISOString() }
    Object.assign(desktop, {
      // Repeats what was asked and adds the finding, so each account that is looked at turns out
      // to be renamed.
      inspectAccountProfile: async (request: object) => ({ ...request, ...renamed }),
      openAccountProfile: async () => renamed,
      adoptAccountProfile: async () => ({}),
    })
  })
  const name = 'How to fold a paper boat'
  await service.request('/api/drafts', {
    body: { title: name, slides: [{ title: name }, { title: 'Fold it' }] },
  })
  await openDraft(page, name)
  await button(/^Publish(?!ed)/)
    .last()
    .click()
  await page.getByRole('dialog').getByRole('button', { name: 'Sign in' }).first().click()
  await button('Use @loma.evenings').first().waitFor()
})

test('a plain browser says that a stopped channel goes on in the program, until it does', async () => {
  const name = 'How to keep a salad crisp'
  const { post } = await makePost(service, name, { sent: { tiktok: 'published', instagram: 'refused' } })
  // A second page beside the shared one, opened without openPublishing. `button` belongs to the
  // shared page, so the searches here go through `plain`.
  const { page: plain } = await openPage(`${service.url}/#library`)
  await openDraft(plain, name)
  await plain.getByRole('button', { name: /^Publish(?!ed)/ }).click()
  await plain.getByRole('button', { name: 'Continue on Instagram' }).click()
  // Only the end of the sentence, which leaves its beginning open.
  const advice = plain.getByText('to start the job.')
  await advice.waitFor()

  const { body } = await service.request('/api/publications')
  const stopped = (body.publications as ListedPublication[]).find(({ id }) => id === post.id)
  const path = `/api/publications/${post.id}/desktop`
  // From here the test does what the program would do: it takes the stopped channel up again and
  // starts it, while the plain page only looks on.
  const resume = resumePublicationRequest(stopped ?? null, 'instagram', 'main')
  const resumed = (await service.request(`${path}-resume`, { body: resume })).body
  // Built from the answer to the resumption and not from `stopped`, which still describes the post
  // as it was before.
  await service.request(`${path}-start`, { body: sendRequest(resumed, 'main') })
  // Exact, as a heading that merely contains the word would match as well. The page has to learn
  // by itself that the job has started, and only then is its advice out of date.
  await plain.getByRole('heading', { name: 'Publishing', exact: true }).waitFor()
  await advice.waitFor({ state: 'detached' })
})
