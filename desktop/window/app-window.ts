import { fileURLToPath } from 'node:url'
import { BaseWindow, screen, type WebContents, WebContentsView } from 'electron'
import { PRODUCT_CONTACT } from '../../src/models/product/product-info.ts'
import type { LaunchSettings } from '../launch-settings.ts'
import { getLocale } from '../ui-locale.ts'
import { isAllowedBrowserUrl, isApprovedPicture, isProductLink, isPublishedPostUrl } from './addresses.ts'
import { SEALED_PAGE } from './page-tools.ts'
import { SMALLEST_WINDOW, safeWindowBounds, type WindowState } from './window-state.ts'

const BACKGROUND = '#0a0a0a'
const TEST_PORT_SWITCH = '--radarez-release-startup-test-port'

/** The window has no page of its own; views fill it. It stays hidden until the interface has loaded. */
export function openWindow(saved: WindowState | undefined): BaseWindow {
  return new BaseWindow({
    ...safeWindowBounds(saved, { displays: screen.getAllDisplays(), primary: screen.getPrimaryDisplay() }),
    minWidth: SMALLEST_WINDOW.width,
    minHeight: SMALLEST_WINDOW.height,
    title: 'Radarez',
    backgroundColor: BACKGROUND,
    show: false,
  })
}

/** The interface's page, with the bridge. */
export function createAppView({ releaseTest }: LaunchSettings): WebContentsView {
  const view = new WebContentsView({
    webPreferences: {
      preload: bridgeScript(),
      additionalArguments: [
        `--radarez-ui-locale=${getLocale()}`,
        ...(releaseTest ? [`${TEST_PORT_SWITCH}=${releaseTest.port}`] : []),
      ],
      ...SEALED_PAGE,
      nodeIntegration: false,
    },
  })
  view.setBackgroundColor(BACKGROUND)
  view.setVisible(true)
  return view
}

/** One CommonJS file; it has been built where this file has. */
function bridgeScript(): string {
  const ending = import.meta.url.endsWith('.js') ? 'cjs' : 'cts'
  return fileURLToPath(new URL(`../bridge/preload.${ending}`, import.meta.url))
}

interface LinkOptions {
  settings: Pick<LaunchSettings, 'localOrigin' | 'release' | 'supportEmail'>
  openExternal(address: string): Promise<void>
  openInBrowserView(address: string): void
}

/** No link of the interface opens a window, and none leads its own page away. */
export function routeLinks(page: WebContents, options: LinkOptions): void {
  const { settings, openInBrowserView } = options
  const { websiteUrl, supportUrl, privacyUrl, termsUrl } = settings.release
  const releasePages = [websiteUrl, supportUrl, privacyUrl, termsUrl]
  const supportMails = [settings.supportEmail, PRODUCT_CONTACT.email].map((mail) => `mailto:${mail}`)
  const isLocal = (address: string) =>
    URL.canParse(address) && new URL(address).origin === settings.localOrigin
  const openExternal = (address: string) => void options.openExternal(address).catch(() => {})

  page.setWindowOpenHandler(({ url }) => {
    const isOutside = isPublishedPostUrl(url) || isProductLink(url, releasePages)
    if (isOutside || isApprovedPicture(url, settings.localOrigin)) openExternal(url)
    else if (isAllowedBrowserUrl(url)) openInBrowserView(url)
    return { action: 'deny' }
  })
  page.on('will-navigate', (event) => {
    const { url } = event
    if (isLocal(url)) return
    event.preventDefault()
    if (supportMails.includes(url)) openExternal(url)
    else if (isAllowedBrowserUrl(url)) openInBrowserView(url)
  })
  page.on('will-redirect', (event) => {
    if (isLocal(event.url)) return
    event.preventDefault()
    if (isAllowedBrowserUrl(event.url)) openInBrowserView(event.url)
  })
}
