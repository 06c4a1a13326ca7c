import {
  type Browser,
  type BrowserContext,
  type BrowserContextOptions,
  chromium,
  type Page,
} from 'playwright'
import { BRIEF_PAGES, findBrowser } from '../../scripts/find-browser.ts'
import { HOME_ROUTE, PHONE_SCREEN } from './phone-door.ts'
import { drawNothing, drawOnlyEnds, stillOrnaments } from './still-windows.ts'

export interface OpenOptions {
  locale?: 'en' | 'de'
  width?: number
  height?: number
  /** Someone new, whom the setup greets. */
  newcomer?: boolean
  /** As inside the desktop program, whose bridge answers nothing by itself. */
  desktop?: boolean
  /** Shares storage with other windows of the same browser profile. */
  profile?: BrowserContext
  /** One that is open already, and empty. */
  emptied?: Page
  /** Gives the page what it needs before it loads. */
  prepare?(page: Page): Promise<unknown>
}

export interface OpenPage {
  page: Page
  /** What went wrong in the page: errors on its console, and requests to anyone but the service. */
  complaints: string[]
}

interface Device {
  options?: BrowserContextOptions
  browser?: Promise<Browser>
  /** The window that is used again, while somebody has it. */
  lent?: Lent
}

/** Each with a browser of its own, as that keeps only one window to be used again. */
const computer: Device = {}
const phone: Device = { options: PHONE_SCREEN }
const devices = [computer, phone]

/** Windows of one profile share a process, which spares a twelfth of the computing. */
const openBrowser = (device: Device) =>
  (device.browser ??= chromium.launch({
    executablePath: findBrowser(),
    args: [HOME_ROUTE, '--process-per-site', ...BRIEF_PAGES],
  }))

/** One that nobody has used before, as on a first visit. */
export async function newProfile(options?: BrowserContextOptions): Promise<BrowserContext> {
  return prepare(await (await openBrowser(computer)).newContext(options))
}

async function prepare(profile: BrowserContext): Promise<BrowserContext> {
  profile.on('page', (page) => {
    leaveLargeBodies(page)
    keepFiles(page)
  })
  await profile.addInitScript(stillOrnaments)
  await profile.addInitScript(drawOnlyEnds)
  // Scripts that take pictures or measure frames open their windows here, too.
  if (process.env.VITEST) await profile.addInitScript(drawNothing)
  await profile.addInitScript(loadWhenOpened)
  return profile
}

interface KeepingBrowser {
  _newContextForReuse(options?: BrowserContextOptions): Promise<BrowserContext>
  _disconnectFromReusedContext(reason: string): Promise<void>
}

interface Lent {
  profile?: BrowserContext
  /** What developer tools have changed in a window stays. */
  isAltered?: boolean
}

/**
 * A window of its own that knows nothing. Most of what a new one costs is reading the interface's code and pictures,
 * so it is the window that an earlier test of the file is done with, unless that is in use. Playwright keeps windows
 * like this for its own runner.
 */
async function emptyWindow(device: Device): Promise<Page> {
  const browser = await openBrowser(device)
  if (device.lent) return (await prepare(await browser.newContext(device.options))).newPage()
  const mine: Lent = {}
  device.lent = mine
  const profile = await (browser as unknown as KeepingBrowser)._newContextForReuse(device.options)
  mine.profile = profile
  profile.on('close', () => {
    if (device.lent === mine) device.lent = undefined
  })
  const { newCDPSession } = profile
  profile.newCDPSession = (page) => {
    mine.isAltered = true
    return newCDPSession.call(profile, page)
  }
  await prepare(profile)
  return profile.pages()[0] ?? profile.newPage()
}

/** Empty like that of a computer, and small, for fingers. */
export const emptyPhone = (): Promise<Page> => emptyWindow(phone)

interface InsideProfile {
  _origins: Set<string>
  clearCache(): Promise<void>
}

/** Empties a window for the next test. What its page still wants to say or store is lost, as when it closes. */
async function leaveWindow(profile: BrowserContext, device: Device): Promise<void> {
  const inside = insideOf<InsideProfile>(profile)
  const [page, ...others] = profile.pages()
  const [origin, ...elsewhere] = inside._origins
  // What a window stores for itself can only be cleared where it is.
  const isThere = page && new URL(page.url()).origin === origin
  if (!isThere || !origin || elsewhere.length > 0 || device.lent?.isAltered) return profile.close()
  await Promise.all(others.map((other) => other.close()))
  const devtools = await profile.newCDPSession(page)
  await devtools.send('Emulation.setScriptExecutionDisabled', { value: true })
  // An answer that is still on its way is gone through all the same, and would store what came.
  await page.evaluate(() => {
    sessionStorage.clear()
    Storage.prototype.setItem = () => {}
  })
  await page.goto('about:blank')
  await devtools.send('Storage.clearDataForOrigin', { origin, storageTypes: 'all' })
  await devtools.send('Page.resetNavigationHistory')
  await devtools.detach()
  await page.evaluate(() => {
    window.name = ''
  })
  await profile.clearPermissions()
  await profile.setOffline(false)
  // Playwright would do it again, in a way that also forgets the code.
  inside._origins.clear()
  inside.clearCache = async () => {}
  await ((await openBrowser(device)) as unknown as KeepingBrowser)._disconnectFromReusedContext(
    'Its test is done',
  )
}

interface InsidePage {
  delegate: { _mainFrameSession: { _client: { send(method: string, values?: object): Promise<unknown> } } }
}

/** Playwright's own side of a page or profile, for what it has no setting for. */
function insideOf<Inside>(object: Page | BrowserContext): Inside {
  return (object as unknown as { _connection: { toImpl(of: unknown): Inside } })._connection.toImpl(object)
}

/**
 * The browser tells the tests of each request with all that it sends. For a post, that is every slide as a picture,
 * and telling it takes seconds of computing.
 */
function leaveLargeBodies(page: Page): void {
  const { _client } = insideOf<InsidePage>(page).delegate._mainFrameSession
  // A page that closes at once no longer answers.
  _client.send('Network.enable', { maxPostDataSize: 100_000 }).catch(() => {})
}

/**
 * While a test answers a request itself, Playwright lets the page keep no files, and each reload reads all of the
 * interface anew. What the service answers under `/api` is asked for all the same.
 */
function keepFiles(page: Page): void {
  const { _client } = insideOf<InsidePage>(page).delegate._mainFrameSession
  const { send } = _client
  _client.send = (method, values) =>
    method === 'Network.setCacheDisabled' ? Promise.resolve({}) : send.call(_client, method, values)
}

/** For a test that holds back or refuses files, which the page may have already. */
export async function forgetFiles(page: Page): Promise<void> {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Network.enable')
  await devtools.send('Network.setCacheDisabled', { cacheDisabled: true })
}

/** Loading every screen ahead of its use takes a second of the computer's time, in hundreds of pages that show two. */
function loadWhenOpened(): void {
  const { requestIdleCallback } = window
  window.requestIdleCallback = (run, options) => {
    if (!String(run).includes('loaded-ahead')) return requestIdleCallback(run, options)
    Object.assign(window, { loadAhead: run })
    return 0
  }
}

/**
 * Whoever is done has closed their windows: open ones go on asking the service, and take the computer's time. After a
 * failure nobody uses them again, since a key may still be held down, or the page hang.
 */
export async function closeProfilesBut(kept: readonly BrowserContext[], failed = false): Promise<void> {
  const profiles = await openProfiles()
  const done = profiles.filter((profile) => !kept.includes(profile))
  await Promise.all(
    done.map((profile) => {
      const device = devices.find(({ lent }) => lent?.profile === profile)
      // One that has crashed can't be emptied.
      return device && !failed ? leaveWindow(profile, device).catch(() => profile.close()) : profile.close()
    }),
  )
}

export async function openProfiles(): Promise<readonly BrowserContext[]> {
  const browsers = await Promise.all(devices.map(({ browser }) => browser))
  return browsers.flatMap((browser) => browser?.contexts() ?? [])
}

export async function closeBrowser(): Promise<void> {
  for (const device of devices) {
    await (await device.browser)?.close()
    device.browser = undefined
    device.lent = undefined
  }
}

/** Opens an address of the service as a person would, and listens for what goes wrong. */
export async function openPage(
  address: string,
  {
    locale = 'en',
    width = 1440,
    height = 900,
    desktop = false,
    newcomer = false,
    profile,
    emptied,
    prepare,
  }: OpenOptions = {},
): Promise<OpenPage> {
  const page = emptied ?? (await (profile ? profile.newPage() : emptyWindow(computer)))
  await page.setViewportSize({ width, height })
  const complaints: string[] = []
  const service = new URL(address).origin
  page.on('console', (message) => {
    if (message.type() === 'error' || message.type() === 'warning') complaints.push(message.text())
  })
  page.on('pageerror', (error) => complaints.push(error.message))
  page.on('request', (request) => {
    if (/^https?:/.test(request.url()) && new URL(request.url()).origin !== service)
      complaints.push(request.url())
  })
  await page.addInitScript(
    ([language, inDesktop, isNew]) => {
      if (!localStorage.getItem('radarez:locale')) localStorage.setItem('radarez:locale', String(language))
      if (!isNew && !localStorage.getItem('radarez:setup:v1')) {
        localStorage.setItem('radarez:setup:v1', 'skipped')
        localStorage.setItem('radarez:whats-new:3.0', '1')
      }
      if (inDesktop) Object.assign(window, { vazuvedDesktop: {} })
    },
    [locale, desktop, newcomer] as const,
  )
  await prepare?.(page)
  await page.goto(address)
  return { page, complaints }
}

/** Lets everything load that does so in an idle moment, so that the page can do without the service. */
export async function loadedAhead(page: Page): Promise<void> {
  await page.waitForFunction(() => 'loadAhead' in window)
  await page.evaluate(() => (window as unknown as { loadAhead(): Promise<void> }).loadAhead())
}
