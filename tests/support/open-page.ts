import {
  type Browser,
  type BrowserContext,
  type BrowserContextOptions,
  chromium,
  type Page,
} from 'playwright'
import { findBrowser } from '../../scripts/find-browser.ts'
import { HOME_ROUTE } from './phone-door.ts'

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
}

export interface OpenPage {
  page: Page
  /** What went wrong in the page: errors on its console, and requests to anyone but the service. */
  complaints: string[]
}

let browser: Promise<Browser> | undefined

export async function newProfile(options?: BrowserContextOptions): Promise<BrowserContext> {
  browser ??= chromium.launch({ executablePath: findBrowser(), args: [HOME_ROUTE] })
  const profile = await (await browser).newContext(options)
  profile.on('page', leaveLargeBodies)
  await profile.addInitScript(stillOrnaments)
  await profile.addInitScript(drawOnlyEnds)
  await profile.addInitScript(loadWhenOpened)
  return profile
}

/** What never stops moving makes every open window draw sixty pictures a second, and takes half the computer. */
export function stillOrnaments(): void {
  const sheet = new CSSStyleSheet()
  const ornaments = '.mascot *, .spinner, .skeleton, .toast-time, .status-progress-bar, .auto-busy-spinner'
  sheet.replaceSync(`${ornaments} { animation: none !important }`)
  document.adoptedStyleSheets.push(sheet)
}

/** All other motion lasts as long as ever, but shows its end at once: each picture takes some 20 ms of computing. */
function drawOnlyEnds(): void {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(`*, ::before, ::after {
    animation-timing-function: step-start !important;
    transition-timing-function: step-start !important;
  }`)
  document.adoptedStyleSheets.push(sheet)
}

interface InsidePage {
  _connection: {
    toImpl(page: unknown): {
      delegate: { _mainFrameSession: { _client: { send(method: string, values: object): Promise<unknown> } } }
    }
  }
}

/**
 * The browser tells the tests of each request with all that it sends. For a post, that is every slide as a picture,
 * and telling it takes seconds of computing. Playwright has no setting for it.
 */
function leaveLargeBodies(page: Page): void {
  const { _connection } = page as unknown as InsidePage
  const { _client } = _connection.toImpl(page).delegate._mainFrameSession
  // A page that closes at once no longer answers.
  _client.send('Network.enable', { maxPostDataSize: 100_000 }).catch(() => {})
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

/** Whoever is done has closed their windows: open ones go on asking the service, and take the computer's time. */
export async function closeProfilesBut(kept: readonly BrowserContext[]): Promise<void> {
  const profiles = await openProfiles()
  await Promise.all(profiles.filter((profile) => !kept.includes(profile)).map((profile) => profile.close()))
}

export async function openProfiles(): Promise<readonly BrowserContext[]> {
  return (await browser)?.contexts() ?? []
}

export async function closeBrowser(): Promise<void> {
  await (await browser)?.close()
  browser = undefined
}

/** Opens an address of the service as a person would, and listens for what goes wrong. */
export async function openPage(
  address: string,
  { locale = 'en', width = 1440, height = 900, desktop = false, newcomer = false, profile }: OpenOptions = {},
): Promise<OpenPage> {
  const context = profile ?? (await newProfile())
  const page = await context.newPage()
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
  await page.goto(address)
  return { page, complaints }
}

/** Lets everything load that does so in an idle moment, so that the page can do without the service. */
export async function loadedAhead(page: Page): Promise<void> {
  await page.waitForFunction(() => 'loadAhead' in window)
  await page.evaluate(() => (window as unknown as { loadAhead(): Promise<void> }).loadAhead())
}
