import type { Locator, Page } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { randomNumbers } from '../support/any-slide.ts'
import {
  CHANNELS,
  type ConnectionWorld,
  openConnectionWorld,
  type WorldChannel,
} from '../support/connection-world.ts'
import { FAKE_KEY } from '../support/fake-providers.ts'
import { closeBrowser, newProfile, openPage } from '../support/open-page.ts'

/** `CONNECTION_RUNS=200` for a thorough look, `CONNECTION_SEED=7` to see one life again. */
const { CONNECTION_RUNS = '1', CONNECTION_SEED = '', CONNECTION_STEPS = '6' } = process.env
const seeds = CONNECTION_SEED
  ? CONNECTION_SEED.split(',').map(Number)
  : Array.from({ length: Number(CONNECTION_RUNS) }, (_run, index) => index + 1)

/** Three windows of each brand, which stay open while everything changes. The activity list lies over the settings. */
interface Windows {
  settings: Page
  create: Page
  publish: Page
}

let world: ConnectionWorld
const brands: { id: string; name: string; windows: Windows }[] = []

beforeAll(async () => {
  world = await openConnectionWorld()
  const { workspace } = await world.ask('/api/workspaces', { name: 'Kiln' })
  for (const [id, name] of [
    ['main', 'first brand'],
    [workspace.id, 'second brand'],
  ]) {
    await world.saveSlideshows(id)
    const [settings, create, publish] = await Promise.all([1, 2, 3].map(() => openWindow(id)))
    brands.push({ id, name, windows: { settings, create, publish } as Windows })
  }
}, 180_000)
afterAll(async () => {
  await closeBrowser()
  await world.close()
})

async function openWindow(brand: string): Promise<Page> {
  const profile = await newProfile({ reducedMotion: 'reduce' })
  await profile.addInitScript((id) => {
    localStorage.setItem('dividaro:open-workspaces', JSON.stringify({ activeId: id, openIds: [id] }))
  }, brand)
  const { page } = await openPage(world.service.url, { profile })
  page.setDefaultTimeout(40_000)
  await world.giveDesktop(page)
  return page
}

/** Every place is in view, and stays so from one life to the next. Where one failed, the next begins anew. */
async function arrange({ settings, create, publish }: Windows): Promise<void> {
  await Promise.all(
    [settings, create, publish].map(async (page) => {
      await page.goto(`${world.service.url}/`)
      await page.getByRole('navigation').first().waitFor()
    }),
  )
  await Promise.all([goTo(settings, ACCOUNTS), openBrief(create), openPublishing(publish)])
}
let isArranged = false

const ACCOUNTS = 'settings?section=accounts'

const goTo = (page: Page, hash: string) =>
  page.evaluate((address) => {
    location.hash = address
  }, hash)

/** For slides without pictures, which need nothing but texts. */
async function openBrief(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'New slideshow' }).first().click()
  await page.getByRole('radio', { name: /^Note/ }).check()
}

async function openPublishing(page: Page): Promise<void> {
  await goTo(page, 'library')
  // The page before has the same card.
  await page.getByRole('radio', { name: /^Drafts/ }).waitFor()
  await page
    .getByRole('button', { name: /Coffee/ })
    .first()
    .click()
  await publish(page)
}

async function publish(page: Page): Promise<void> {
  await page
    .getByRole('button', { name: /^Publish(?!ed)/ })
    .last()
    .click()
  await page.locator('.api-channels').waitFor()
}

// What the windows show

interface Shown {
  works: boolean
  /** What leads to working again. */
  buttons: string[]
}

const rowOf = (page: Page, channel: WorldChannel) => page.locator(`.account-row[data-platform=${channel}]`)
const publishRowOf = (page: Page, channel: WorldChannel) =>
  page.locator('.publish-channels > li').nth(CHANNELS.indexOf(channel))

async function inSettings(page: Page, channel: WorldChannel): Promise<Shown> {
  return rowOf(page, channel).evaluate((row) => {
    const end = row.querySelector('.account-row-end')
    const buttons = [...(end?.querySelectorAll(':scope > button:not([aria-haspopup])') ?? [])]
    return {
      works: end?.querySelector('.chip')?.textContent === 'Connected',
      buttons: buttons.map(({ textContent }) => textContent ?? ''),
    }
  })
}

async function inPublishing(page: Page, channel: WorldChannel): Promise<Shown> {
  return publishRowOf(page, channel).evaluate((row) => {
    const end = row.querySelector('.publish-channel-end')
    const buttons = [...(end?.querySelectorAll(':scope > .button') ?? [])].map(
      ({ textContent }) => textContent ?? '',
    )
    const isSwitchedOn = row.querySelector<HTMLInputElement>('input[role=switch]')?.checked === true
    const chip = end?.querySelector('.chip')?.textContent
    if (!row.hasAttribute('data-channel')) return { works: buttons.length === 0, buttons }
    // A channel that nobody ever connected is off, and its switch asks for it.
    return { works: chip === 'Ready', buttons: isSwitchedOn ? buttons : ['switch'] }
  })
}

/** The list of activities asks for an account only as long as it is signed out. */
async function expectStoppedPost({ settings }: Windows, channel: WorldChannel, works: boolean, told: string) {
  const activity = settings.locator('.activity-trigger').first()
  await activity.click()
  const row = settings.locator('.activity-panel .activity-row', { hasText: `Post for ${channel}` }).first()
  await expect
    .poll(() => row.locator('.activity-meta').first().textContent(), { message: told })
    .toMatch(works ? /^The account is signed in again/ : /Reconnect the account/)
  expect(await row.getByRole('button', { name: works ? 'View details' : 'Reconnect' }).count(), told).toBe(1)
  await activity.click()
}

/** Every window says the same, soon after anybody knows it. */
async function expectChannel(
  { id, windows }: (typeof brands)[number],
  channel: WorldChannel,
  works: boolean,
  told: string,
) {
  if (world.hasStopped(id, channel)) {
    await expectStoppedPost(windows, channel, works, told)
    if (works) await world.trashStopped(id, channel)
  }
  const places = () =>
    Promise.all([inSettings(windows.settings, channel), inPublishing(windows.publish, channel)])
  await expect
    .poll(async () => (await places()).map((shown) => [shown.works, shown.buttons.length]), { message: told })
    .toEqual([
      [works, works ? 0 : 1],
      [works, works ? 0 : 1],
    ])
}

const KEY_NAMES = { openai: 'OpenAI', anthropic: 'Anthropic' }
const WAYS_OUT = /^(Sign in with ChatGPT|Check key|Add API key · 1 min|Open AI setup)$/

/** What the create screen and the activity list offer where AI can't be used. Once it can, no older work asks for it. */
const waysIn = ({ settings, create }: Windows, works: boolean) => {
  const rows = settings.locator('.activity-panel .activity-row')
  return Promise.all([
    create.locator('.brief > .banner').getByRole('button', { name: WAYS_OUT }).allTextContents(),
    (works ? rows : rows.first()).getByRole('button', { name: WAYS_OUT }).allTextContents(),
  ])
}

async function expectAi(windows: Windows, works: boolean, told: string): Promise<void> {
  const count = works ? 0 : 1
  const activity = windows.settings.locator('.activity-trigger').first()
  await activity.click()
  await expect
    .poll(async () => (await waysIn(windows, works)).map((ways) => ways.length), { message: told })
    .toEqual([count, count])
  await activity.click()
}

// How a person makes it work again

async function connectInSettings(page: Page, channel: WorldChannel): Promise<void> {
  await rowOf(page, channel).locator('.account-row-end > button:not([aria-haspopup])').click()
  if (channel === 'tiktok' || channel === 'instagram' || channel === 'youtube') {
    await expect.poll(async () => (await inSettings(page, channel)).works, { message: channel }).toBe(true)
    return
  }
  const sheet = page.getByRole('dialog').last()
  const [account, secret] = [sheet.locator('input').first(), sheet.locator('input').last()]
  if (channel === 'bluesky') {
    await account.fill('anna.bsky.social')
    await secret.fill(world.newAppPassword())
  } else if (!(await account.getAttribute('placeholder'))?.startsWith('Saved')) {
    await account.fill('app-1234')
    await secret.fill('secret-1')
  }
  await sheet.getByRole('button', { name: 'Connect', exact: true }).click()
  await sheet.getByText(/^Connected as/).waitFor()
  if (channel === 'pinterest') {
    // The board that was chosen before.
    await expect.poll(() => sheet.getByRole('combobox').inputValue()).toBe('5')
  }
  await sheet.getByRole('button', { name: 'Done' }).click()
}

async function connectInPublishing(page: Page, channel: WorldChannel): Promise<void> {
  const row = publishRowOf(page, channel)
  const button: Locator = row.locator('.publish-channel-end > .button')
  if ((await button.count()) === 0) await row.getByRole('switch').check()
  const isDirect = (await button.textContent()) === 'Sign in'
  await button.click()
  if (isDirect) {
    await expect.poll(async () => (await inPublishing(page, channel)).works, { message: channel }).toBe(true)
    return
  }
  await rowOf(page, channel).waitFor()
  await connectInSettings(page, channel)
  await expect.poll(async () => (await inSettings(page, channel)).works, { message: channel }).toBe(true)
  await page.goBack()
  await publish(page)
}

/** Follows the one button of a place, and does there what helps. */
async function cureAi(
  { settings, create }: Windows,
  place: 'create screen' | 'activity list',
  takesOver = false,
): Promise<string> {
  const isList = place === 'activity list'
  const page = isList ? settings : create
  if (isList) await page.locator('.activity-trigger').first().click()
  const way = page
    .locator(isList ? '.activity-panel' : '.brief > .banner')
    .getByRole('button', { name: WAYS_OUT })
    .first()
  const name = (await way.textContent()) ?? ''
  await way.click()
  const takeOver = page.getByRole('button', { name: /^Let .* take over$/ })
  if (takesOver && (await takeOver.isVisible())) {
    await takeOver.click()
    await takeOver.waitFor({ state: 'detached' })
    return 'hand over'
  }
  if (name === 'Check key') {
    const refused = page.locator('.key-row', { hasText: 'Not accepted' }).first()
    const provider = (await refused.getAttribute('aria-label')) === KEY_NAMES.openai ? 'openai' : 'anthropic'
    world.ai.renewKey(provider)
    const open = page.getByRole('region', { name: KEY_NAMES[provider] })
    // Its form may still be open.
    const change = open.getByRole('button', { name: 'Change' })
    if (await change.isVisible()) await change.click()
    await open.locator('input').first().fill(FAKE_KEY)
    await open.locator('button[type=submit]').click()
    await open.getByText('Key checked and saved').waitFor()
  } else {
    await world.ai.letSignIn()
    await page.locator('.chatgpt-card').getByRole('button', { name: 'Sign in with ChatGPT' }).click()
    await page.locator('.chatgpt-connected').waitFor()
  }
  return name
}

const aiSteps: Record<string, () => unknown> = {
  'sign out of ChatGPT': () => world.ai.signOut(),
  'end the sign-in at ChatGPT': () => world.ai.endSignIn(),
  'sign in with ChatGPT': () => world.ai.signIn(),
  'save a key of OpenAI': () => world.ai.saveKey('openai'),
  'save a key of Anthropic': () => world.ai.saveKey('anthropic'),
  'remove the key of OpenAI': () => world.ai.removeKey('openai'),
  'remove the key of Anthropic': () => world.ai.removeKey('anthropic'),
  'end the key at OpenAI': () => world.ai.endKey('openai'),
  'end the key at Anthropic': () => world.ai.endKey('anthropic'),
}

/** One life: what was done so far, and chance. */
interface Life {
  random: () => number
  pick: <Value>(values: readonly Value[]) => Value
  log: string[]
}

async function changeAi({ random, pick, log }: Life): Promise<void> {
  const [name, step] = pick(Object.entries(aiSteps))
  log.push(name)
  await step()
  for (const { id, name: owner, windows } of brands) {
    const told = () => `AI of ${owner} after: ${log.join(', ')}`
    const works = await world.ai.use(id)
    await expectAi(windows, works, told())
    if (works || random() < 0.3) continue
    const place = pick(['create screen', 'activity list'] as const)
    const way = await cureAi(windows, place, random() < 0.5)
    log.push(`${way} (${place}, ${owner})`)
    const isCured = await world.ai.use(id)
    // Nobody may have known yet that the key that took over is refused, too.
    if (way !== 'hand over') expect(isCured, told()).toBe(true)
    if (place === 'activity list') await goTo(windows.settings, ACCOUNTS)
    // The setup stands over the brief; the settings are a page of their own.
    else if (await windows.create.getByRole('dialog').isVisible()) {
      await windows.create.keyboard.press('Escape')
    } else await openBrief(windows.create)
    await expectAi(windows, isCured, told())
  }
}

async function changeChannel({ random, pick, log }: Life): Promise<void> {
  const [of, channel, step] = [pick(brands), pick(CHANNELS), pick(['revoke', 'remove'] as const)]
  log.push(`${step} ${channel} of ${of.name}`)
  await world[step](of.id, channel)
  // A platform ends a sign-in for every brand that uses it.
  const found: [(typeof brands)[number], boolean][] = []
  for (const brand of brands) found.push([brand, await world.use(brand.id, channel)])
  const told = (name: string) => `${channel} of ${name} after: ${log.join(', ')}`
  await Promise.all(found.map(([brand, works]) => expectChannel(brand, channel, works, told(brand.name))))
  for (const [brand, works] of found) {
    // Both may post to the same account, which is back with the first of them.
    if (works || random() < 0.3 || (await world.use(brand.id, channel))) continue
    const { id, name, windows } = brand
    const place = pick(['settings', 'publishing'] as const)
    log.push(`connect ${channel} of ${name} in the ${place}`)
    if (place === 'settings') await connectInSettings(windows.settings, channel)
    else await connectInPublishing(windows.publish, channel)
    await expectChannel(brand, channel, true, told(name))
    expect(await world.use(id, channel), told(name)).toBe(true)
  }
}

test('a brand forgets the account that is removed from it, and its guided connection asks for another', async () => {
  await world.begin(['main'])
  const [first] = brands as [(typeof brands)[number]]
  const { settings } = first.windows
  await settings.reload()
  await settings.getByRole('navigation').first().waitFor()
  await goTo(settings, ACCOUNTS)
  const ownTikTok = async () => (await world.ask('/api/workspaces')).workspaces[0].channels?.tiktok ?? null
  await expect.poll(ownTikTok).not.toBeNull()
  await settings.getByRole('button', { name: 'Run setup again' }).click()
  const step = settings.locator('.guided-connection li', { hasText: 'TikTok' })
  await step.getByText('Connected').waitFor()

  await rowOf(settings, 'tiktok').getByRole('button', { name: 'More actions for TikTok' }).click()
  await settings.getByRole('menuitem', { name: 'Remove account' }).click()
  const dialog = settings.getByRole('dialog')
  await dialog.getByRole('button', { name: 'Remove' }).click()
  await dialog.waitFor({ state: 'detached' })
  expect(await ownTikTok()).toBeNull()
  await step.getByText('Waiting').waitFor()
})

test('whoever changes the account of an open post confirms it anew', async () => {
  await world.begin(['main'])
  const [first] = brands as [(typeof brands)[number]]
  const { settings, publish: post } = first.windows
  await arrange(first.windows)
  const shown = () => publishRowOf(post, 'tiktok').innerText()
  await expect.poll(shown).toContain('@main.tiktok')
  const consent = post.getByRole('checkbox', { name: /^Content, rights and accounts checked/ })
  await consent.check()

  await world.signInAs('anna.private', 'main', 'tiktok')
  await rowOf(settings, 'tiktok').getByRole('button', { name: 'Use @anna.private' }).click()
  await expect.poll(shown).toContain('@anna.private')
  await expect.poll(() => consent.isChecked()).toBe(false)
  await world.remove('main', 'tiktok')
})

test.each(seeds)(
  'whatever ends or is removed, every window says the same, and one button leads to working again (life %i)',
  async (seed) => {
    const random = randomNumbers(seed)
    const life: Life = {
      random,
      pick: (values) => values[Math.floor(random() * values.length)] as (typeof values)[number],
      log: [],
    }
    await world.begin(brands.map(({ id }) => id))
    if (!isArranged) await Promise.all(brands.map(({ windows }) => arrange(windows)))
    isArranged = false
    for (let count = 0; count < Number(CONNECTION_STEPS); count += 1) {
      await (random() < 0.5 ? changeAi(life) : changeChannel(life))
    }
    isArranged = true
  },
  600_000,
)
