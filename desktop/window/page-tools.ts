import { fileURLToPath } from 'node:url'
import type { WebContents, WebContentsView } from 'electron'
import { createCrashRule } from '../crash-rule.ts'
import { isBlank } from './addresses.ts'

/**
 * For every page in the program: its scripts reach neither Node nor the pages of other sites, and loading behind the
 * app takes the keyboard from nobody.
 */
export const SEALED_PAGE = {
  sandbox: true,
  contextIsolation: true,
  webSecurity: true,
  focusOnNavigation: false,
} as const

/** One CommonJS file; it has been built where this file has. */
const questionsScript = `./unseen-questions.${import.meta.url.endsWith('.js') ? 'cjs' : 'cts'}`

/** A page of another site, in which people and the program work: it may ask only while somebody looks at it. */
export const SHARED_PAGE = {
  ...SEALED_PAGE,
  preload: fileURLToPath(new URL(questionsScript, import.meta.url)),
} as const

/** A page that nobody ever sees has nobody to ask. */
export const UNSEEN_PAGE = { ...SEALED_PAGE, backgroundThrottling: false, disableDialogs: true } as const

/** The page of a view, while there is one: a page that is closed leaves its view empty. */
export function livePage(view: WebContentsView | undefined): WebContents | undefined {
  const page = view?.webContents as WebContents | undefined
  return page?.isDestroyed() ? undefined : page
}

const ABORTED = -3
/** Only what has arrived. The page's own word comes late, and names addresses that failed as if they were there. */
const addresses = new WeakMap<WebContents, string>()

/** What the view shows. Empty when that failed to load, and as soon as the page is being given up. */
export function addressOf(view: WebContentsView | undefined): string {
  const page = livePage(view)
  return page ? (addresses.get(page) ?? page.getURL()) : ''
}

/** Keeps the page's address, and reports each load that fails and the next that doesn't. */
export function followLoads(
  page: WebContents,
  report: (error: string) => void = () => {},
  nameless = 'Browser navigation failed.',
): void {
  page.on('did-navigate', (_event, url) => {
    addresses.set(page, url)
    if (!isBlank(url)) report('')
  })
  page.on('did-navigate-in-page', (_event, url, isMainFrame) => {
    if (isMainFrame) addresses.set(page, url)
  })
  page.on('did-fail-load', (_event, code, description, _url, isMainFrame) => {
    if (!isMainFrame || code === ABORTED) return
    addresses.set(page, '')
    report(description.slice(0, 240) || nameless)
  })
}

/**
 * The program's own loads. A page may object to being left, as one with an unfinished post does; only the user's clicks
 * have to respect that.
 */
export async function openAddress(
  page: WebContents,
  address: string,
  options?: { userAgent: string },
): Promise<void> {
  const leave = (event: { preventDefault(): void }) => event.preventDefault()
  const stop = () => {
    if (page.isDestroyed()) return
    page.removeListener('will-prevent-unload', leave)
    page.removeListener('did-navigate', stop)
  }
  page.on('will-prevent-unload', leave)
  page.on('did-navigate', stop)
  try {
    await page.loadURL(address, options)
  } finally {
    stop()
  }
}

/** Frees what an idle platform page costs; the login lives in the partition. */
export function park(view: WebContentsView): void {
  const page = livePage(view)
  if (!page || isBlank(addressOf(view))) return
  addresses.set(page, '')
  openAddress(page, 'about:blank').catch(() => {})
  // Whoever opens the view again begins afresh, instead of stepping back onto an empty page.
  page.on('did-navigate', function beginAfresh(_event, url) {
    if (isBlank(url)) return
    page.removeListener('did-navigate', beginAfresh)
    page.navigationHistory.clear()
  })
}

/** Settles as soon as the new document stands, or with the load itself. */
export async function loadUntilDomReady(
  { webContents }: WebContentsView,
  address: string,
  load: (address: string) => Promise<void> = (target) => openAddress(webContents, target),
): Promise<void> {
  const ready = Promise.withResolvers<void>()
  let hasArrived = false
  // The blank page of a view that was just left may still be on its way.
  const arrive = (_event: unknown, url: string) => {
    hasArrived ||= !isBlank(url)
  }
  const settle = () => {
    if (hasArrived) ready.resolve()
  }
  webContents.on('did-navigate', arrive)
  webContents.on('dom-ready', settle)
  try {
    await Promise.race([ready.promise, load(address)])
  } finally {
    webContents.removeListener('did-navigate', arrive)
    webContents.removeListener('dom-ready', settle)
  }
}

/** A load that gave way to the next one, or that a fence stopped, has not failed: neither has an error of its own. */
export function forgiveOvertaken(error: unknown): void {
  if (!['ERR_ABORTED', 'ERR_FAILED'].includes((error as { code?: string }).code ?? '')) throw error
}

/** A page that keeps crashing is left alone. */
export function reloadAfterCrash(
  page: WebContents,
  reload: () => void = () => page.reload(),
  giveUp: () => void = () => {},
): void {
  const nextDelay = createCrashRule()
  page.on('render-process-gone', () => {
    const delayMs = nextDelay()
    if (delayMs === undefined) return giveUp()
    setTimeout(() => {
      if (!page.isDestroyed()) reload()
    }, delayMs).unref()
  })
}
