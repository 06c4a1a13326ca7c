import type { WebContents, WebContentsView } from 'electron'
import { createCrashRule } from '../crash-rule.ts'
import { isBlank } from './addresses.ts'

/** For every page in the program: its scripts reach neither Node nor the pages of other sites. */
export const SEALED_PAGE = { sandbox: true, contextIsolation: true, webSecurity: true } as const

/** The page of a view, while there is one: a page that is closed leaves its view empty. */
export function livePage(view: WebContentsView | undefined): WebContents | undefined {
  const page = view?.webContents as WebContents | undefined
  return page?.isDestroyed() ? undefined : page
}

const leavingPages = new WeakSet<WebContents>()

/** Frees what an idle platform page costs; the login lives in the partition. */
export function park(view: WebContentsView): void {
  const page = livePage(view)
  if (!page || isBlank(addressOf(view))) return
  leavingPages.add(page)
  page
    .loadURL('about:blank')
    .catch(() => {})
    .finally(() => leavingPages.delete(page))
  // Whoever opens the view again begins afresh, instead of stepping back onto an empty page.
  page.on('did-navigate', function beginAfresh(_event, url) {
    if (isBlank(url)) return
    page.removeListener('did-navigate', beginAfresh)
    page.navigationHistory.clear()
  })
}

/** What the view shows. Empty as soon as its page is being given up. */
export function addressOf(view: WebContentsView | undefined): string {
  const page = livePage(view)
  return page && !leavingPages.has(page) ? page.getURL() : ''
}

/** Settles as soon as the new document stands, or with the load itself. */
export async function loadUntilDomReady(
  { webContents }: WebContentsView,
  address: string,
  load: (address: string) => Promise<void> = (target) => webContents.loadURL(target),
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

/** A load that gave way to the next one has not failed. */
export function forgiveOvertaken(error: unknown): void {
  if ((error as { code?: string }).code !== 'ERR_ABORTED') throw error
}

/** A page that keeps crashing is left alone. */
export function reloadAfterCrash(page: WebContents, reload: () => void = () => page.reload()): void {
  const nextDelay = createCrashRule()
  page.on('render-process-gone', () => {
    const delayMs = nextDelay()
    if (delayMs === undefined) return
    setTimeout(() => {
      if (!page.isDestroyed()) reload()
    }, delayMs).unref()
  })
}
