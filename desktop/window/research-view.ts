import { type Session, WebContentsView } from 'electron'
import {
  chromeUserAgent,
  installPermissionRule,
  pinterestLoginZoom,
  userAgentFor,
} from '../accounts/browser-identity.ts'
import { t } from '../ui-locale.ts'
import { isAllowedBrowserUrl } from './addresses.ts'
import { addressOf, followLoads, openAddress, reloadAfterCrash, SHARED_PAGE } from './page-tools.ts'

const FALLBACK_NAME = 'vazuved-research-download'

interface ResearchViewOptions {
  partition: string
  setBounds(view: WebContentsView): void
  bringToFront(view: WebContentsView): void
  /** Empty when a navigation begins well. */
  setError(text: string): void
  /** The page must not keep the keyboard when something else is in front. */
  returnFocus(): void
}

/** A browser for platform pages without an account of its own, and for the research worker. */
export interface ResearchView {
  view: WebContentsView
  /** Every load goes through here, so that each site sees the agent that it expects. */
  load(address: string): Promise<void>
  fitSignIn(): void
}

const watchedSessions = new WeakSet<Session>()

export function createResearchView(options: ResearchViewOptions): ResearchView {
  const { partition, setBounds, bringToFront, setError, returnFocus } = options
  const view = new WebContentsView({
    webPreferences: {
      partition,
      ...SHARED_PAGE,
      backgroundThrottling: false,
    },
  })
  const page = view.webContents
  setBounds(view)
  let defaultAgent = ''
  function agentFor(address: string): string {
    defaultAgent ||= page.getUserAgent()
    return userAgentFor(address, defaultAgent, chromeUserAgent(defaultAgent, process.versions.chrome))
  }

  const load = (address: string) => openAddress(page, address, { userAgent: agentFor(address) })

  let isZoomed = false
  function fitSignIn(): void {
    const factor = pinterestLoginZoom(addressOf(view), view.getBounds())
    if (factor !== 1 || isZoomed) page.setZoomFactor(factor)
    isZoomed = factor !== 1
  }

  page.setWindowOpenHandler(({ url }) => {
    if (isAllowedBrowserUrl(url)) {
      bringToFront(view)
      load(url).catch(() => {})
    }
    return { action: 'deny' }
  })
  page.on('will-navigate', (event) => {
    const { url } = event
    if (!isAllowedBrowserUrl(url)) return event.preventDefault()
    // The page goes on with the agent of its last load.
    if (agentFor(url) === page.getUserAgent()) return
    event.preventDefault()
    load(url).catch(() => {})
  })
  page.on('will-redirect', (event) => {
    if (event.isMainFrame && !isAllowedBrowserUrl(event.url)) event.preventDefault()
  })
  followLoads(page, setError)
  page.on('did-navigate', () => {
    fitSignIn()
    returnFocus()
  })
  page.on('did-navigate-in-page', (_event, _url, isMainFrame) => {
    if (isMainFrame) fitSignIn()
  })
  page.on('did-finish-load', returnFocus)
  page.on('focus', returnFocus)
  reloadAfterCrash(page)
  installPermissionRule(page.session)
  offerToSaveDownloads(page.session)
  page.setAudioMuted(true)
  return { view, load, fitSignIn }
}

function offerToSaveDownloads(session: Session): void {
  if (watchedSessions.has(session)) return
  watchedSessions.add(session)
  session.on('will-download', (_event, item) => {
    item.setSaveDialogOptions({
      title: t('Radarez speichern'),
      buttonLabel: t('Sichern'),
      defaultPath: safeDownloadName(item.getFilename()),
    })
  })
}

/** A file name that can't leave the folder that the user chooses. */
export function safeDownloadName(name: string): string {
  const safe = name
    .trim()
    .replace(/[/\\]/g, '-')
    .replace(/[\u0000-\u001f\u007f]/g, '')
    .slice(0, 180)
  return ['', '.', '..'].includes(safe) ? FALLBACK_NAME : safe
}
