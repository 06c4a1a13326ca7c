import type { WebContents, WebContentsView } from 'electron'
import { createCrashRule } from '../crash-rule.ts'

/** The page of a view, while there is one: a page that is closed leaves its view empty. */
export function livePage(view: WebContentsView | undefined): WebContents | undefined {
  const page = view?.webContents as WebContents | undefined
  return page?.isDestroyed() ? undefined : page
}

/** Settles as soon as the document stands, or with the load itself. */
export async function loadUntilDomReady(
  { webContents }: WebContentsView,
  address: string,
  load: (address: string) => Promise<void> = (target) => webContents.loadURL(target),
): Promise<void> {
  let ready = () => {}
  const domReady = new Promise<void>((resolve) => {
    ready = resolve
  })
  webContents.once('dom-ready', ready)
  try {
    await Promise.race([domReady, load(address)])
  } finally {
    webContents.removeListener('dom-ready', ready)
  }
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
