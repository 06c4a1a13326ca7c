import { fileURLToPath } from 'node:url'
import type { Page, Request } from 'playwright'
import { addPageProgram, ask } from './page-program.ts'

const photo = fileURLToPath(new URL('../../../public/ui/starter/books-01.jpg', import.meta.url))

export interface Start {
  route: string
  locale: 'en' | 'de'
  brand?: string
  /** Someone new, whom the setup greets. */
  newcomer?: boolean
}

/** An open page, and what a person or the service has noticed since the lists were last emptied. */
export interface Visit {
  page: Page
  /** Thrown, or told to the console. */
  errors: string[]
  /** Requests that the service answered with an error. */
  refused: string[]
  /** Requests to the service. */
  asked: string[]
  /** What the browser itself did: downloads, windows, questions. */
  signs: string[]
  /** When each request began that has no answer yet. */
  pending: Map<Request, number>
}

/** At these addresses several things are asked for, or handed over, such as the slides to rewrite, twelve at a time. */
function wishIn(request: Request): string {
  if (!/\/(mobile-commands|public-research|rewrite|file)$/.test(request.url())) return ''
  return ` ${(request.postData() ?? '').slice(0, 250).replace(/"(requestId|ageMs)":[^,}]*,?/g, '')}`
}

/** Many dialogs bring theirs only when they open. */
const isCode = (request: Request) => request.resourceType() === 'script'

/** Lists what goes wrong and what is asked for in a page. */
function listen(page: Page, address: string): Visit {
  const visit: Visit = { page, errors: [], refused: [], asked: [], signs: [], pending: new Map() }
  const { errors, refused, asked, signs, pending } = visit
  page.on('pageerror', ({ message }) => errors.push(message))
  page.on('console', (message) => {
    // Refused requests have a list of their own.
    const isError = message.type() === 'error' && !message.text().startsWith('Failed to load resource')
    if (isError) errors.push(message.text().slice(0, 300))
  })
  page.on('request', (request) => {
    const { pathname, origin } = new URL(request.url())
    if (origin !== address) return
    if (isCode(request)) pending.set(request, Date.now())
    // The live events never end.
    if (!pathname.startsWith('/api/') || pathname === '/api/events') return
    pending.set(request, Date.now())
    asked.push(`${request.method()} ${pathname}${wishIn(request)}`)
  })
  page.on('requestfinished', (request) => {
    // What it shows comes a moment later.
    if (isCode(request)) setTimeout(() => pending.delete(request), 300)
    else pending.delete(request)
  })
  page.on('requestfailed', (request) => pending.delete(request))
  page.on('response', async (response) => {
    if (response.status() < 400 || response.url().endsWith('/api/events')) return
    const name = `${response.request().method()} ${new URL(response.url()).pathname} ${response.status()}`
    const at = refused.push(name) - 1
    const words = await response.text().catch(() => '')
    if (refused[at] === name) refused[at] = `${name} ${words.slice(0, 160)}`
  })
  page.on('dialog', (dialog) => {
    signs.push(`${dialog.type()}: ${dialog.message()}`)
    void dialog.dismiss().catch(() => {})
  })
  page.on('download', () => signs.push('download'))
  page.on('popup', (popup) => {
    signs.push('popup')
    void popup.close().catch(() => {})
  })
  page.on('filechooser', (chooser) => {
    // It lies over the page, so that a second click meets none.
    if (signs.includes('file')) return
    signs.push('file')
    void chooser.setFiles(photo).catch(() => {})
  })
  return visit
}

export function forget({ errors, refused, asked, signs }: Visit): void {
  for (const list of [errors, refused, asked, signs]) list.length = 0
}

/** Opens a page of the interface at the service's own address or a phone's, and waits until there is something to press. */
export async function visitPage(page: Page, address: string, start: Start): Promise<Visit> {
  const visit = listen(page, address)
  await addPageProgram(page)
  await page.addInitScript(({ locale, brand, newcomer }) => {
    if (localStorage.getItem('radarez:locale')) return
    localStorage.setItem('radarez:locale', locale)
    if (brand) {
      const open = { activeId: brand, openIds: ['main', brand] }
      localStorage.setItem('dividaro:open-workspaces', JSON.stringify(open))
    }
    if (newcomer) return
    localStorage.setItem('radarez:setup:v1', 'skipped')
    localStorage.setItem('radarez:whats-new:3.0', '1')
  }, start)
  await page.goto(`${address}/#${start.route}`, { waitUntil: 'commit' })
  await untilShown(page)
  return visit
}

/** Goes to another page in the same window. False while a dialog lies over it. */
export async function leadTo(visit: Visit, route: string): Promise<boolean> {
  const { page } = visit
  const { layers } = await ask(page, 'where')
  if (layers.length > 0) return false
  forget(visit)
  // By way of a page that looks different in any case.
  for (const next of [route === 'help' ? 'plan' : 'help', route]) {
    const { heading, hash } = await ask(page, 'where')
    if (hash === `#${next}`) continue
    await page.evaluate((to) => {
      location.hash = to
    }, next)
    await page.waitForFunction((before) => window.crawler?.where().heading !== before, heading)
  }
  await untilShown(page)
  return true
}

export async function untilShown(page: Page): Promise<void> {
  await page.waitForFunction(
    () =>
      document.querySelector('main h1, .modal, .setup-wizard') &&
      !document.querySelector('[aria-busy=true][id^=workspace-panel]') &&
      (window.crawler?.controls().length ?? 0) > 4,
    undefined,
    { timeout: 30_000, polling: 100 },
  )
  await ask(page, 'untilStill', 250, 1500)
}
