import type { BaseWindow, WebContentsView } from 'electron'
import type { BrowserState } from '../../src/models/bridge/desktop-bridge.ts'
import { type AccountViews, isPublishing, type Parts } from '../parts.ts'
import { t } from '../ui-locale.ts'
import { addressOf, forgiveOvertaken, livePage, loadUntilDomReady } from './page-tools.ts'
import { createResearchView, type ResearchView } from './research-view.ts'
import { createViewLifecycle, type Surface, type ViewLifecycle } from './view-lifecycle.ts'

/** The interface draws the browser's toolbar above the view. */
const TOOLBAR_HEIGHT = 54
const GUIDE_WIDTH = 360
/** The browser keeps at least this much beside the guide. */
const WIDTH_BESIDE_GUIDE = 480

export const APP_IN_FRONT: BrowserState = {
  browserVisible: false,
  surface: 'app',
  url: '',
  canGoBack: false,
  canGoForward: false,
  connected: false,
}

export interface ViewStack {
  lifecycle: ViewLifecycle
  accountViews: AccountViews
  setViewBounds(view: WebContentsView): void
  setAllViewBounds(): void
  setShownView(view: WebContentsView, surface?: Surface, options?: { muted?: boolean }): void
  setBrowserVisible(visible: boolean): void
  /** Room for the panel that guides through an account's set-up. */
  setAccountGuide(open: boolean): { open: boolean; width: number }
  foregroundBrowserView(): WebContentsView | undefined
  browserState(): BrowserState
  /** Settles when the document stands. */
  loadResearch(address: string): Promise<void>
  /** Shows a page that the interface links to. False while a search works there, which would stop for another one. */
  openLink(address: string): boolean
  /** Puts the research view on another partition. */
  changeResearchPartition(partition: string): WebContentsView
  researchPartition(): string
  /** For the worker and for failed loads. Empty when all is well. */
  noteError(text: string): void
  noteConnection(connected: boolean): void
  /** Closes the account views, but not one that still holds a post; the logins stay. */
  closeAccountViews(): void
  closePages(): void
}

interface ViewStackOptions {
  window: BaseWindow
  appView: WebContentsView
  researchPartition: string
  parts: Parts
  /** Tells the interface to read the browser's state again. */
  announce(): void
  onAccountParked(view: WebContentsView): void
}

/** The views of the one window: the app always fills it, a browser view covers all but the toolbar strip. */
export function createViewStack(options: ViewStackOptions): ViewStack {
  const { window, appView, parts, announce } = options
  const accountViews: AccountViews = new Map()
  let isGuideOpen = false
  /** Accounts that are looked at once more, after their user has left them. Their pages have to stay until then. */
  let rechecks = 0
  let error = ''
  let connected = false
  let partition = options.researchPartition

  function setViewBounds(view: WebContentsView): void {
    const { width, height } = window.getContentBounds()
    // Whoever has enlarged the interface has a larger toolbar and guide, too.
    const zoom = livePage(appView)?.getZoomFactor() ?? 1
    const toolbar = Math.round(TOOLBAR_HEIGHT * zoom)
    const besideGuide = Math.max(0, width - WIDTH_BESIDE_GUIDE / zoom)
    const guide = isGuideOpen ? Math.round(Math.min(GUIDE_WIDTH * zoom, besideGuide)) : 0
    view.setBounds({
      x: 0,
      y: toolbar,
      width: Math.max(1, width - guide),
      height: Math.max(1, height - toolbar),
    })
  }

  const openResearchView = () =>
    createResearchView({
      partition,
      setBounds: setViewBounds,
      bringToFront: (view) => setShownView(view, 'research'),
      setError: noteError,
      returnFocus() {
        if (lifecycle.state().foreground !== 'research') returnFocus()
      },
    })
  let research: ResearchView = openResearchView()

  /** Its person may have posted there a moment ago, and the page still uploads it. */
  const holdsPost = (view: WebContentsView) => parts.preview?.isFilled(view) === true

  const lifecycle = createViewLifecycle({
    content: window.contentView,
    appView,
    researchView: research.view,
    accountViews,
    setBounds: setViewBounds,
    focusApp: () => giveKeyboard(appView),
    keepAccountsAlive: () => isPublishing(parts),
    keepResearchAlive: () => parts.research?.isBusy() ?? false,
    keepLoaded: (view) => isGuideOpen || rechecks > 0 || holdsPost(view),
    onAccountParked: options.onAccountParked,
  })

  lifecycle.attachResearch()

  /** Also opens another view when the page of this one has closed itself. */
  function changeResearchPartition(wanted: string): WebContentsView {
    if (wanted !== partition || !livePage(research.view)) {
      partition = wanted
      research = openResearchView()
      livePage(lifecycle.replaceResearch(research.view))?.close()
    }
    return research.view
  }

  /** Giving the keyboard to a page also puts its window in front of every other program: only where it is already. */
  function giveKeyboard(view: WebContentsView): void {
    const page = livePage(view)
    if (page && !page.isFocused() && !window.isDestroyed() && window.isFocused()) page.focus()
  }

  /** What the user sees has the keyboard, never a page behind it. */
  function returnFocus(): void {
    giveKeyboard(lifecycle.state().view ?? appView)
  }
  window.on('focus', returnFocus)

  function setAllViewBounds(): void {
    const { width, height } = window.getContentBounds()
    appView.setBounds({ x: 0, y: 0, width, height })
    lifecycle.resize()
    research.fitSignIn()
  }

  function setShownView(
    view: WebContentsView,
    surface?: Surface,
    { muted = false }: { muted?: boolean } = {},
  ): void {
    const isKnown = surface === 'research' || (surface !== undefined && accountViews.get(surface) === view)
    const key = isKnown ? surface : [...accountViews].find(([, known]) => known === view)?.[0]
    if (key === undefined) throw new Error(t('Kontofenster ist keinem Profil zugeordnet.'))
    lifecycle.show(view, key, { muted })
    giveKeyboard(view)
    announce()
  }

  function setBrowserVisible(visible: boolean): void {
    if (visible) {
      setShownView(changeResearchPartition(partition), 'research')
      return
    }
    const { foreground } = lifecycle.state()
    const inFront = accountViews.has(foreground) && !isPublishing(parts) ? foreground : undefined
    const recheck = parts.accounts?.recheckOpened(inFront)
    if (recheck) {
      rechecks++
      recheck
        .catch(() => {})
        .then(() => {
          rechecks--
          if (!window.isDestroyed() && !lifecycle.state().browserVisible) lifecycle.hide()
        })
    }
    lifecycle.hide()
    announce()
  }

  const loadResearch = (address: string) =>
    loadUntilDomReady(research.view, address, research.load).catch(forgiveOvertaken)

  function noteError(text: string): void {
    error = text
  }

  function setAccountGuide(open: boolean): { open: boolean; width: number } {
    isGuideOpen = open
    lifecycle.resize()
    if (!open && !lifecycle.state().browserVisible) lifecycle.hide()
    return { open, width: open ? GUIDE_WIDTH : 0 }
  }
  // The guide goes with the page that showed it, which can't tell when it is loaded again.
  appView.webContents.on('did-navigate', () => {
    if (isGuideOpen) setAccountGuide(false)
  })

  return {
    lifecycle,
    accountViews,
    setViewBounds,
    setAllViewBounds,
    setShownView,
    setBrowserVisible,
    noteError,

    noteConnection(value) {
      connected = value
    },

    setAccountGuide,

    foregroundBrowserView: () => lifecycle.state().view,

    browserState() {
      const { foreground, browserVisible, view } = lifecycle.state()
      const page = livePage(view)
      if (browserVisible && !page) {
        const gone = { surface: foreground, browserVisible, connected, error: 'Browser unavailable' }
        return { ...APP_IN_FRONT, ...gone }
      }
      return {
        browserVisible,
        surface: foreground,
        url: addressOf(view) || (page?.getURL() ?? ''),
        canGoBack: page?.navigationHistory.canGoBack() ?? false,
        canGoForward: page?.navigationHistory.canGoForward() ?? false,
        connected,
        ...(error ? { error } : {}),
      }
    },

    loadResearch,

    openLink(address) {
      if (parts.research?.isBusy()) return false
      setBrowserVisible(true)
      loadResearch(address).catch(() => {})
      return true
    },

    researchPartition: () => partition,

    changeResearchPartition,

    closeAccountViews() {
      lifecycle.hide({ parkAccounts: false })
      for (const [key, view] of [...accountViews]) {
        if (holdsPost(view)) continue
        accountViews.delete(key)
        livePage(view)?.close()
      }
      announce()
    },

    closePages() {
      for (const view of new Set([appView, research.view, ...accountViews.values()])) livePage(view)?.close()
    },
  }
}
