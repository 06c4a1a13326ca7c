import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { app, type BaseWindow, ipcMain, Menu, powerMonitor, session } from 'electron'
import { bounded } from './bounded.ts'
import { createBridgeHandlers, installBridge } from './bridge/bridge-handlers.ts'
import { createYoutubeSignIn } from './bridge/youtube-sign-in.ts'
import { composeParts } from './compose.ts'
import { createProgram } from './create-program.ts'
import { createStorage } from './files/storage.ts'
import type { LaunchSettings } from './launch-settings.ts'
import { isPublishing } from './parts.ts'
import type { MainWindow, Program } from './program.ts'
import { createAppInfo } from './release-info.ts'
import { makeLocalFetch } from './research/local-fetch.ts'
import { superviseResearch } from './research/research-supervision.ts'
import { bringServiceUp, createServiceRevival } from './service/service-care.ts'
import { reportFailedStart, runStartupTest } from './startup-tests.ts'
import { getLocale, saveLocale, setLocale, t } from './ui-locale.ts'
import { createUpdateChecker, type UpdateChecker } from './update-check.ts'
import { type AppCommands, createAppCommands } from './window/app-commands.ts'
import { menuTemplate } from './window/app-menu.ts'
import { trimLegacyCaches } from './window/cache-trim.ts'
import { endWithWindow, quitIfFree } from './window/close-program.ts'
import { interfaceAddress, openMainWindow, RESEARCH_PARTITION } from './window/main-window.ts'
import { addressOf, livePage } from './window/page-tools.ts'
import { createSplash, type Splash } from './window/splash.ts'

const LOAD_TRIES = 4
const CACHE_TRIM_DELAY_MS = 45_000
const READ_BACK_DELAY_MS = 20_000

/** From the ready runtime to the interface in its window. */
export async function startProgram(settings: LaunchSettings, nonce: string): Promise<void> {
  async function revive(): Promise<void> {
    // Whoever stays needs the service after all.
    while (!(await reviveService())) if (await quitIfFree(program)) return
    greetService(program)
    program.editor.setStranded(false)
    splash.close()
    // Whoever reloaded the interface in the meantime looks at an empty window.
    const { main } = program
    if (isOpen && main && addressOf(main.appView) === '') await loadInterface(program, main).catch(() => {})
  }
  function shownWindow(): BaseWindow | undefined {
    // A question that the splash asks must not be lost behind other windows.
    const window = splash.window() ?? (isOpen ? program.main?.window : undefined)
    return window?.isDestroyed() ? undefined : window
  }
  const program = createProgram({ settings, nonce, shownWindow, onServiceLost: () => void revive() })
  let isOpen = false
  const splash = createSplashKeeper(program, () => {
    if (!isOpen) app.quit()
  })
  function bringForward(): void {
    const window = shownWindow()
    if (window?.isMinimized()) window.restore()
    // `focus` does nothing for a window that others cover.
    window?.show()
  }
  app.on('second-instance', bringForward)
  // A Mac starts no second program, and leaves a minimized window where it is.
  app.on('activate', bringForward)
  const care = {
    service: program.service,
    async askUser(reason?: string) {
      program.editor.setStranded(true)
      const choice = await splash.askUser(reason)
      if (choice === 'retry') program.editor.setStranded(false)
      return choice
    },
    onRetry: splash.showStarting,
  }
  const reviveService = createServiceRevival(care)
  let serviceFailed = false

  try {
    if (!settings.smokeTest) splash.showStarting()
    const main = await openProgramWindow(program)
    main.window.on('closed', splash.close)
    // Whoever quits it from the Dock may have other programs before them, and would not see what keeps it open.
    app.on('before-quit', ({ defaultPrevented }) => {
      if (defaultPrevented) bringForward()
    })
    if (settings.releaseTest) serviceFailed = !(await program.service.ensure()).healthy
    else if (!settings.smokeTest && !(await bringServiceUp(care))) return app.quit()
    await loadInterface(program, main)
    main.stack.lifecycle.hide()
    main.show()
    isOpen = true
    splash.close()
    startBackgroundWork(program, main)
    await runStartupTest(program, serviceFailed)
  } catch (error) {
    // Whoever closes the splash or the window ends the start.
    if (program.main?.window.isDestroyed()) return
    await reportFailedStart(program, error)
  }
}

interface SplashKeeper {
  window(): BaseWindow | undefined
  showStarting(): void
  askUser(reason?: string): Promise<'retry' | 'quit'>
  close(): void
}

/** The splash comes back whenever the service needs the user. */
function createSplashKeeper(program: Program, onClosedByUser: () => void): SplashKeeper {
  let splash: Splash | undefined
  function open(): Splash {
    splash ??= createSplash({
      locale: getLocale(),
      root: program.settings.root,
      onClosedByUser() {
        splash = undefined
        onClosedByUser()
      },
    })
    return splash
  }
  return {
    window: () => splash?.window,
    showStarting() {
      if (splash) splash.showStarting()
      // A new one begins with this.
      else open()
    },
    askUser: (reason) => open().showFailure(reason),
    close() {
      splash?.close()
      splash = undefined
    },
  }
}

/** Menu, bridge and the hidden window with its views. */
async function openProgramWindow(program: Program): Promise<MainWindow> {
  const { settings, version } = program
  const updates = createUpdateChecker({ ...program, release: settings.release })
  const commands = createAppCommands(program)
  app.setAboutPanelOptions({
    applicationName: 'Radarez',
    applicationVersion: version,
    version: settings.buildTimestamp ?? version,
    credits: t('KI-Slideshow-Studio · Entdecken. Gestalten. Veröffentlichen.'),
  })
  installMenu(commands, updates)
  offerBridge(program, updates, () => installMenu(commands, updates))
  const main = await openMainWindow(program, commands)
  program.main = main
  endWithWindow(program, main)
  const researchStorage = createStorage(join(settings.dataDir, 'desktop-research-storage.json'))
  await researchStorage.set({ autoResearch: false })
  const localFetch = makeLocalFetch(settings.localOrigin)
  await composeParts({ ...program, main, researchStorage, localFetch })
  return main
}

function installMenu(commands: AppCommands, updates: UpdateChecker): void {
  const template = menuTemplate({
    ...commands,
    checkForUpdates: () => void updates.run({ showDialog: true }).catch(() => {}),
  })
  Menu.setApplicationMenu(Menu.buildFromTemplate(template))
}

function offerBridge(program: Program, updates: UpdateChecker, onLocaleChange: () => void): void {
  const { settings, version, parts, service, powerBlock, openExternal } = program
  const { dataDir, localOrigin, buildTimestamp, release } = settings
  const handlers = createBridgeHandlers({
    parts,
    stack: () => program.main?.stack,
    editor: program.editor,
    updates,
    youtube: createYoutubeSignIn({ origin: localOrigin, nonce: service.nonce, openExternal }),
    appInfo: () => ({
      uiLocale: getLocale(),
      ...createAppInfo({
        version,
        buildDate: buildTimestamp,
        platform: process.platform,
        arch: process.arch,
        release,
      }),
    }),
    async changeLocale(wanted) {
      const locale = setLocale(wanted)
      onLocaleChange()
      await saveLocale(dataDir, locale)
      return { locale }
    },
    openExternal,
    powerBlock,
    clearPartition: (partition) => session.fromPartition(partition).clearStorageData(),
  })
  installBridge({ ipcMain, handlers, appPage: () => program.main?.appView.webContents, localOrigin })
}

/** The service may still be busy with its own start, so a failed load is tried again. */
async function loadInterface(program: Program, { appView }: MainWindow): Promise<void> {
  const { smokeTest } = program.settings
  for (let attempt = 1; ; attempt++) {
    try {
      const load = appView.webContents.loadURL(interfaceAddress(program))
      return await bounded(load, smokeTest ? 15_000 : 30_000, 'Interface page')
    } catch (error) {
      if (smokeTest || attempt === LOAD_TRIES || !livePage(appView)) throw error
      await program.service.ensure().catch(() => {})
      await wait(1500 * attempt)
    }
  }
}

/**
 * Says that the program is there to read pages. A service that has heard nothing of it since its own start, or since the
 * computer slept, opens another browser for the next search.
 */
function greetService({ parts }: Program): void {
  parts.research?.heartbeat().catch(() => {})
}

/** What may wait until the user sees the interface. */
function startBackgroundWork(program: Program, { window, stack, tell }: MainWindow): void {
  const { settings, parts } = program
  const { research } = parts
  const readBacks = setTimeout(() => parts.proofs?.resumeReadBacks(), READ_BACK_DELAY_MS)
  const cacheTrim = setTimeout(() => {
    trimLegacyCaches({
      dataDir: settings.dataDir,
      defaultSession: session.defaultSession,
      fromPartition: (partition) => session.fromPartition(partition),
      partitions: async () => [RESEARCH_PARTITION, ...((await parts.accounts?.partitions()) ?? [])],
      isBusy: () => isPublishing(parts) || (research?.isBusy() ?? false),
    }).catch(() => {})
  }, CACHE_TRIM_DELAY_MS)
  window.on('closed', () => {
    clearTimeout(readBacks)
    clearTimeout(cacheTrim)
  })
  if (!research || settings.smokeTest) return

  const endSupervision = superviseResearch({
    engine: research,
    keepsRunning: !settings.releaseTest,
    report({ connected, error }) {
      if (connected !== undefined) stack.noteConnection(connected)
      stack.noteError(error)
      tell('status')
    },
    showResearchView: () => stack.setBrowserVisible(true),
    parkResearchView() {
      if (!window.isDestroyed()) stack.lifecycle.parkResearch()
    },
  })
  const wokeUp = () => greetService(program)
  powerMonitor.on('resume', wokeUp)
  window.on('closed', () => {
    endSupervision()
    powerMonitor.off('resume', wokeUp)
  })
}
