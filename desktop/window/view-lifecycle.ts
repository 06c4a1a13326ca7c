import type { View, WebContentsView } from 'electron'
import type { AccountViews } from '../parts.ts'
import { isBlank } from './addresses.ts'
import { addressOf, livePage, park } from './page-tools.ts'

const MEDIA_WORLD = 85

/** `app`, `research`, or the key of an account view. */
export type Surface = string

interface ViewLifecycleOptions {
  /** The window's container of every view. */
  content: View
  appView: WebContentsView
  researchView: WebContentsView
  accountViews: AccountViews
  setBounds(view: WebContentsView): void
  focusApp(): void
  /** While something is being published, its account view goes on rendering behind the app. */
  keepAccountsAlive(): boolean
  keepResearchAlive(): boolean
  /** Whether the page of a view stays loaded although the user has left it. */
  keepLoaded(view: WebContentsView): boolean
  onAccountParked(view: WebContentsView): void
}

export interface ViewLifecycle {
  attachResearch(): void
  show(view: WebContentsView | undefined, surface?: Surface, options?: { muted?: boolean }): void
  keepInBackground(view: WebContentsView | undefined): void
  finishBackground(): void
  /** Whether its user had this view before them since the publisher began to work in it. */
  wasInFront(view: WebContentsView): boolean
  hide(options?: { parkAccounts?: boolean; muted?: boolean }): void
  parkResearch(): void
  replaceResearch(view: WebContentsView): WebContentsView
  resize(): void
  suspend(minimized: boolean): void
  state(): { foreground: Surface; browserVisible: boolean; view: WebContentsView | undefined }
  attached(view: WebContentsView): boolean
  researchView(): WebContentsView
}

/**
 * Decides which view the user sees, and what becomes of the others. A detached view gets no animation frames, so
 * platform pages stop building parts of themselves: what must go on working stays attached behind the opaque app.
 */
export function createViewLifecycle(options: ViewLifecycleOptions): ViewLifecycle {
  const { content, appView, accountViews, setBounds } = options
  let { researchView } = options
  let foreground: Surface = 'app'
  let foregroundMuted = false
  let minimized = false
  /** Shown muted for a publication; stays attached when the app returns to the front. */
  let backgroundAccount: WebContentsView | undefined
  /** Where a running publication works. */
  let publishingView: WebContentsView | undefined
  const shown = new WeakSet<WebContentsView>()

  const allAccounts = () => new Set(accountViews.values())
  const attached = (view: WebContentsView) => content.children.includes(view)
  const viewInFront = () =>
    foreground === 'research' ? researchView : foreground === 'app' ? undefined : accountViews.get(foreground)

  function detach(view: WebContentsView): void {
    if (attached(view)) content.removeChildView(view)
  }

  function place(view: WebContentsView, index?: number): void {
    detach(view)
    // A page may have closed itself.
    if (!livePage(view)) return
    content.addChildView(view, index)
    setBounds(view)
    view.setVisible(true)
  }

  function raiseApp(): void {
    // Attaching a view can reorder its siblings, so the app is put on top expressly.
    content.addChildView(appView)
    appView.setVisible(true)
  }

  function synchronizeMedia(): void {
    const front = viewInFront()
    for (const view of [researchView, ...allAccounts()]) {
      blockMedia(view, minimized || foregroundMuted || view !== front)
    }
  }

  function watch(view: WebContentsView): void {
    blockMedia(view, true)
    view.webContents.on('did-finish-load', synchronizeMedia)
    view.webContents.on('media-started-playing', synchronizeMedia)
  }

  function attachResearch(): void {
    place(researchView, 0)
    raiseApp()
  }

  function hideAccounts(): void {
    for (const view of allAccounts()) {
      blockMedia(view, true)
      const works = view === backgroundAccount || view === publishingView
      if (works && options.keepAccountsAlive()) continue
      view.setVisible(false)
      detach(view)
    }
  }

  function moveBehindApp(view: WebContentsView): void {
    place(view, 0)
    if (foreground === 'app') raiseApp()
  }

  function show(
    view: WebContentsView | undefined,
    surface: Surface = 'research',
    { muted = false }: { muted?: boolean } = {},
  ): void {
    if (!view) return
    backgroundAccount = undefined
    foregroundMuted = muted
    attachResearch()
    hideAccounts()
    place(view)
    shown.add(view)
    foreground = surface
    if (muted && surface !== 'research') backgroundAccount = view
    synchronizeMedia()
  }

  function parkResearch(): void {
    if (foreground !== 'research' && !options.keepResearchAlive()) park(researchView)
  }

  for (const view of [researchView, ...allAccounts()]) watch(view)

  return {
    attachResearch,
    show,
    parkResearch,
    attached,
    researchView: () => researchView,

    keepInBackground(view) {
      if (!view) return
      publishingView = view
      if (view === viewInFront()) return
      shown.delete(view)
      moveBehindApp(view)
      synchronizeMedia()
    },

    wasInFront: (view) => shown.has(view),

    finishBackground() {
      backgroundAccount = undefined
      publishingView = undefined
    },

    hide({ parkAccounts = true, muted = false } = {}) {
      foreground = 'app'
      foregroundMuted = muted
      attachResearch()
      hideAccounts()
      if (options.keepAccountsAlive()) {
        for (const view of new Set([backgroundAccount, publishingView])) if (view) moveBehindApp(view)
      }
      synchronizeMedia()
      if (parkAccounts && !options.keepAccountsAlive()) {
        for (const view of allAccounts()) {
          if (options.keepLoaded(view)) continue
          park(view)
          if (livePage(view)) options.onAccountParked(view)
        }
      }
      parkResearch()
      options.focusApp()
    },

    replaceResearch(view) {
      const previous = researchView
      detach(previous)
      researchView = view
      watch(view)
      moveBehindApp(view)
      if (foreground === 'research') show(view)
      return previous
    },

    resize() {
      for (const view of [researchView, ...allAccounts()]) if (attached(view)) setBounds(view)
    },

    suspend(value) {
      minimized = value
      synchronizeMedia()
    },

    state: () => ({ foreground, browserVisible: foreground !== 'app', view: viewInFront() }),
  }
}

function blockMedia(view: WebContentsView, blocked: boolean): void {
  const page = livePage(view)
  page?.setAudioMuted(blocked)
  // A view without a page would keep the question until it gets one.
  if (!page || isBlank(addressOf(view))) return
  const code = `(${setMediaPlayback})(${blocked})`
  page.executeJavaScriptInIsolatedWorld(MEDIA_WORLD, [{ code }]).catch(() => {})
}

/** Runs inside the page. Unblocking starts nothing: no old video resumes when the page is opened again. */
function setMediaPlayback(blocked: boolean): void {
  const world = globalThis as { mediaBlocked?: boolean }
  if (world.mediaBlocked === undefined) {
    const pauseAtOnce = (event: Event) => {
      if (world.mediaBlocked && event.target instanceof HTMLMediaElement) event.target.pause()
    }
    document.addEventListener('play', pauseAtOnce, true)
  }
  world.mediaBlocked = blocked
  if (blocked)
    for (const media of document.querySelectorAll('video, audio')) (media as HTMLMediaElement).pause()
}
