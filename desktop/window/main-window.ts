/*
 * Assembles the main window: it reads the saved window state, creates the interface's view and the
 * view stack, and connects links, downloads, crashes, gestures and closing to what handles them.
 * The returned object lets the caller send news to the page and show the window when it is ready.
 * The interface's address is loaded here only after a crash.
 */
import { join } from 'node:path'
import type { BaseWindow, MessageBoxOptions } from 'electron'
import type { MainWindow, Program } from '../program.ts'
import { collectPageEvents } from '../startup-tests.ts'
import { t } from '../ui-locale.ts'
import type { AppCommands } from './app-commands.ts'
import { createAppView, openWindow, routeLinks } from './app-window.ts'
import { guardProgram } from './close-program.ts'
import { followLoads, reloadAfterCrash } from './page-tools.ts'
import { createViewStack } from './view-stack.ts'
import { followWindowState, readWindowState } from './window-state.ts'

/** Opens the window, hidden, with the interface's view and the research view behind it. */
export async function openMainWindow(program: Program, commands: AppCommands): Promise<MainWindow> {
  const { settings, parts } = program
  const stateFile = join(settings.dataDir, 'window-state.json')
  const saved = await readWindowState(stateFile)
  const window = openWindow(saved)
  const appView = createAppView(settings)
  const appPage = appView.webContents

  const tell: MainWindow['tell'] = (news, value) => {
    // News may come after the page has been closed, and a destroyed page can't be sent anything.
    if (!appPage.isDestroyed()) appPage.send(`vazuved-desktop:${news}`, value)
  }
  const stack = createViewStack({
    window,
    appView,
    researchPartition: settings.releaseTest
      ? `persist:radarez-release-startup-test-${settings.releaseTest.port}`
      : RESEARCH_PARTITION,
    parts,
    announce: () => tell('status'),
    onAccountParked: (view) => parts.accounts?.retireView(view),
  })
  stack.setAllViewBounds()

  routeLinks(appPage, {
    settings,
    openExternal: program.openExternal,
    openInBrowserView(address) {
      // A link that the stack doesn't take goes to the external opener instead.
      if (!stack.openLink(address)) void program.openExternal(address).catch(() => {})
    },
  })
  appPage.session.on('will-download', (_event, item) => {
    // The page has long said that its file is saved.
    const tellUnsaved = () => void program.showDialog(unsavedFileNotice(item.getFilename())).catch(() => {})
    // After the cancel below, done reports cancelled rather than interrupted, so a broken download
    // is announced once, not twice.
    item.once('done', (_done, state) => {
      if (state === 'interrupted') tellUnsaved()
    })
    item.on('updated', (_updated, state) => {
      if (state !== 'interrupted') return
      tellUnsaved()
      // Of a video, Chromium keeps what it has, as a file that looks whole, and waits to be asked for the rest.
      item.cancel()
    })
  })
  followLoads(appPage)
  // Goes back to the interface's own address, not to wherever the page was when it crashed.
  const reload = () => void appPage.loadURL(interfaceAddress(program)).catch(() => {})
  // Once no further reload is due, the guard drops the editor's last state. The dead page could
  // never report it clean, and the window would stay open for it.
  reloadAfterCrash(appPage, reload, program.editor.forgetPage)
  followWindow(window, stack, commands)
  guardProgram(program, window)

  return {
    window,
    appView,
    stack,
    pageEvents: collectPageEvents(appView),
    tell,
    show() {
      // A hidden window that is maximized would show itself.
      if (saved?.maximized) window.maximize()
      window.show()
      // The bounds set at creation were for the window before it was maximized.
      stack.setAllViewBounds()
      // Starts only now, so that restoring the window comes before anything is recorded.
      followWindowState(window, stateFile)
    },
  }
}

/** Where people sign in for research, unless their brand has a place of its own. */
export const RESEARCH_PARTITION = 'persist:dividaro-2-browser'

export function interfaceAddress({ settings }: Program): string {
  return `${settings.localOrigin}/#workspace`
}

const unsavedFileNotice = (name: string): MessageBoxOptions => ({
  type: 'error',
  message: t('„{name}“ wurde nicht gespeichert.', { name }),
  detail: t('Prüfe, ob dort genug Platz frei ist, und exportiere noch einmal.'),
  buttons: [t('Schließen')],
  noLink: true,
})

function followWindow(window: BaseWindow, stack: MainWindow['stack'], commands: AppCommands): void {
  // Handed over bare, so setAllViewBounds has to work without the stack as its this.
  window.on('resize', stack.setAllViewBounds)
  window.on('minimize', () => stack.lifecycle.suspend(true))
  window.on('restore', () => stack.lifecycle.suspend(false))
  // Swipes come from macOS, the app commands below from Windows and Linux; both end in the same
  // two history commands.
  window.on('swipe', (_event, direction) => {
    if (direction === 'right') commands.send('history-back')
    if (direction === 'left') commands.send('history-forward')
  })
  window.on('app-command', (_event, command) => {
    if (command === 'browser-backward') commands.send('history-back')
    if (command === 'browser-forward') commands.send('history-forward')
  })
}
