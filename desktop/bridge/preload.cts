const { contextBridge, ipcRenderer } = require('electron') as typeof import('electron')

type Bridge = import('../../src/models/bridge/desktop-bridge.ts').DesktopBridge
type AppCommand = import('../../src/models/bridge/desktop-bridge.ts').AppCommand
type Subscription = 'onBrowserStateChanged' | 'onAppCommand' | 'onPublicationFinished' | 'onAccountPreflight'
type Listener = (...args: unknown[]) => void

// This file can load no other, so it keeps lists of its own. The types make sure that nothing is missing.
const methods: Record<Exclude<keyof Bridge, Subscription>, true> = {
  getState: true,
  getAppInfo: true,
  setUILocale: true,
  checkForUpdates: true,
  openAvailableUpdate: true,
  setEditorState: true,
  openBrowser: true,
  closeBrowser: true,
  goBack: true,
  goForward: true,
  reload: true,
  syncTikTokStudio: true,
  openAccount: true,
  inspectAccount: true,
  getAccounts: true,
  getAccountPreflight: true,
  preflightAccounts: true,
  warmAccountProfiles: true,
  cancelAccountPreflight: true,
  listAccountProfiles: true,
  parkWorkspaceAccounts: true,
  addAccountProfile: true,
  adoptAccountProfile: true,
  removeAccountProfile: true,
  openAccountProfile: true,
  inspectAccountProfile: true,
  setAccountGuide: true,
  openProtonMail: true,
  getProtonMailState: true,
  openTikTokSignup: true,
  openTikTokSignupExternal: true,
  openWarmupPage: true,
  getAccountWarmup: true,
  updateAccountWarmup: true,
  preparePublication: true,
  publishPublication: true,
  cancelPublication: true,
  isPublicationActive: true,
  publicationRecentPosts: true,
  linkPublicationPost: true,
  runPendingResearch: true,
  pinterestSearch: true,
  startYouTubeLogin: true,
  getYouTubeOAuthStatus: true,
  confirmYouTubeOAuth: true,
  cancelYouTubeOAuth: true,
}

const commands: Record<AppCommand, true> = {
  'quick-open': true,
  settings: true,
  privacy: true,
  terms: true,
  help: true,
  workspace: true,
  discover: true,
  library: true,
  strategy: true,
  studio: true,
  undo: true,
  redo: true,
  'history-back': true,
  'history-forward': true,
}

const argumentOf = (name: string) =>
  process.argv.find((argument) => argument.startsWith(`${name}=`))?.slice(name.length + 1)

/** The start-up test may use a port of its own, never one of the ordinary program. */
function localOrigin(): string {
  const testPort = Number(argumentOf('--radarez-release-startup-test-port'))
  const isUsable =
    location.hostname === '127.0.0.1' &&
    Number.isInteger(testPort) &&
    testPort >= 1024 &&
    testPort <= 65_535 &&
    ![4328, 4329].includes(testPort)
  return `http://127.0.0.1:${isUsable ? testPort : 4328}`
}

async function request(method: string, args: unknown[]): Promise<unknown> {
  const { error, value } = await ipcRenderer.invoke(`vazuved-desktop:${method}`, ...args)
  if (error !== undefined) throw new Error(error)
  return value
}

/** Hands on what `read` makes of the news; nothing when it gives undefined. */
function subscription(channel: string, read: (news: unknown) => unknown[] | undefined) {
  return (callback: unknown) => {
    if (typeof callback !== 'function') return () => {}
    const listener = (_event: unknown, news: unknown) => {
      const args = read(news)
      if (args) (callback as Listener)(...args)
    }
    ipcRenderer.on(channel, listener)
    return () => void ipcRenderer.removeListener(channel, listener)
  }
}

const fieldsOf = (news: unknown) => (news ?? {}) as Record<string, unknown>

if (location.origin === localOrigin() && window === window.top) {
  const locale = argumentOf('--radarez-ui-locale')
  try {
    // Without a choice of its own, the interface starts in the program's language.
    if (locale && !localStorage.getItem('radarez:locale')) localStorage.setItem('radarez:locale', locale)
  } catch {
    // It then starts in English.
  }

  const requests = Object.keys(methods).map((method) => [
    method,
    (...args: unknown[]) => request(method, args),
  ])
  contextBridge.exposeInMainWorld('vazuvedDesktop', {
    ...Object.fromEntries(requests),
    onBrowserStateChanged: subscription('vazuved-desktop:status', () => []),
    onAppCommand: subscription('vazuved-desktop:app-command', (command) =>
      typeof command === 'string' && Object.hasOwn(commands, command) ? [command] : undefined,
    ),
    onPublicationFinished: subscription('vazuved-desktop:publication-finished', (news) => {
      const { publicationId, completed } = fieldsOf(news)
      const isId = typeof publicationId === 'string' && /^[\w-]{1,100}$/.test(publicationId)
      return isId ? [{ publicationId, completed: completed === true }] : undefined
    }),
    onAccountPreflight: subscription('vazuved-desktop:account-preflight', (news) => {
      const { workspaceId, profiles, pendingProfileIds } = fieldsOf(news)
      const isSnapshot =
        typeof workspaceId === 'string' && Array.isArray(profiles) && Array.isArray(pendingProfileIds)
      return isSnapshot ? [news] : undefined
    }),
  })
}
