import type { IpcMain, IpcMainInvokeEvent, WebContents } from 'electron'
import type { BrowserState, DesktopBridge, EditorState } from '../../src/models/bridge/desktop-bridge.ts'
import { messageOf } from '../../src/models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { textForm } from '../../src/models/core/text.ts'
import { type AccountController, type AccountSetup, isPublishing, type Parts } from '../parts.ts'
import type { PowerBlock } from '../power-block.ts'
import { t, type UiLocale } from '../ui-locale.ts'
import type { UpdateChecker } from '../update-check.ts'
import { isAllowedBrowserUrl, TIKTOK_ORIGIN } from '../window/addresses.ts'
import { stepHistory } from '../window/app-commands.ts'
import type { EditorGuard } from '../window/close-guards.ts'
import { livePage } from '../window/page-tools.ts'
import { APP_IN_FRONT, type ViewStack } from '../window/view-stack.ts'
import type { YoutubeSignIn } from './youtube-sign-in.ts'

type Requests = Omit<
  DesktopBridge,
  'onBrowserStateChanged' | 'onAppCommand' | 'onPublicationFinished' | 'onAccountPreflight'
>

/** Arguments come from the page and may be anything; answers are what the page was promised. */
export type BridgeHandlers = {
  [Name in keyof Requests]: (
    ...args: unknown[]
  ) => Awaited<ReturnType<Requests[Name]>> | ReturnType<Requests[Name]>
}

const PUBLICATION_ID = /^[\w-]{1,100}$/
const ACCOUNT_PARTITION = 'persist:dividaro-2-account-'

interface BridgeOptions {
  parts: Parts
  /** None until the window exists. */
  stack(): ViewStack | undefined
  editor: EditorGuard
  updates: UpdateChecker
  youtube: YoutubeSignIn
  appInfo(): JsonRecord
  changeLocale(locale: unknown): Promise<{ locale: UiLocale }>
  openExternal(address: string): Promise<void>
  powerBlock: PowerBlock
  /** Signs a partition out on this computer. */
  clearPartition(partition: string): Promise<void>
}

export function createBridgeHandlers(options: BridgeOptions): BridgeHandlers {
  const { parts, stack, editor, updates, youtube, openExternal } = options
  const browserState = (): BrowserState => stack()?.browserState() ?? APP_IN_FRONT

  function accounts(): AccountController {
    return present(parts.accounts)
  }

  /** Whatever the user asks for goes before hidden account checks. */
  async function cancelPreflight(): Promise<void> {
    await parts.accounts?.cancelAccountPreflight()
  }

  function refuseWhilePublishing(): void {
    if (isPublishing(parts)) {
      throw new Error(t('Während einer Veröffentlichung kann das Kontofenster nicht geöffnet werden.'))
    }
  }

  function canWarm(request: JsonRecord): boolean {
    if (request.busy === true || parts.proofs?.isBusy() || isPublishing(parts)) return false
    return !parts.research?.isBusy() && !browserState().browserVisible
  }

  const preflight = (request: unknown) => {
    const wanted = recordOf(request)
    return accounts().preflightAccounts({ ...wanted, canWarm: () => canWarm(wanted) })
  }

  function step(direction: 'goBack' | 'goForward'): BrowserState {
    stepHistory(stack()?.foregroundBrowserView(), direction)
    return browserState()
  }

  return {
    getState: browserState,
    getAppInfo: options.appInfo,
    setUILocale: options.changeLocale,
    checkForUpdates: () => updates.run(),
    openAvailableUpdate: updates.openAvailable,
    setEditorState: (state) => editor.setState(readEditorState(state)),

    async openBrowser(address = `${TIKTOK_ORIGIN}/`, request) {
      if (!isAllowedBrowserUrl(address)) {
        throw new Error('Only public TikTok pages or ordinary Instagram login pages are allowed.')
      }
      const views = present(stack())
      const isSearching = parts.research?.isBusy() ?? false
      if (!isSearching) await parts.selectResearchSession?.(recordOf(request))
      views.setBrowserVisible(true)
      if (!isSearching) await views.loadResearch(String(address))
      return browserState()
    },
    closeBrowser() {
      stack()?.setBrowserVisible(false)
      return browserState()
    },
    goBack: () => step('goBack'),
    goForward: () => step('goForward'),
    reload() {
      if (!isPublishing(parts)) livePage(stack()?.foregroundBrowserView())?.reload()
      return browserState()
    },
    async syncTikTokStudio(request) {
      const { workspaceId } = recordOf(request)
      const isBrand = typeof workspaceId === 'string' && /^[A-Za-z0-9_-]{1,100}$/.test(workspaceId)
      const brand = isBrand ? { workspaceId } : {}
      return { results: (await parts.studioMetrics?.run({ force: true, ...brand })) ?? [] }
    },

    async openAccount(platform) {
      await cancelPreflight()
      return accounts().openAccount(platform)
    },
    inspectAccount: (platform) => accounts().inspectAccount(platform),
    getAccounts: () => accounts().getAccounts(),
    getAccountPreflight: (request) => accounts().getAccountPreflight(recordOf(request)),
    preflightAccounts: preflight,
    warmAccountProfiles: preflight,
    async cancelAccountPreflight(request) {
      return accounts().cancelAccountPreflight(recordOf(request))
    },
    async listAccountProfiles(request) {
      return { profiles: await accounts().listAccountProfiles(recordOf(request)) }
    },
    async parkWorkspaceAccounts() {
      if (isPublishing(parts)) return { parked: false, reason: 'publication-active' }
      await cancelPreflight()
      stack()?.closeAccountViews()
      return { parked: true }
    },
    addAccountProfile: (request) => accounts().addAccountProfile(recordOf(request)),
    adoptAccountProfile: (request) => accounts().adoptAccountProfile(recordOf(request)),
    async removeAccountProfile(request) {
      if (isPublishing(parts)) {
        throw new Error('Während eine Veröffentlichung läuft, kann kein Konto entfernt werden.')
      }
      const removed = await accounts().removeAccountProfile(String(recordOf(request).profileId ?? ''))
      const partition = String(removed.partition)
      if (removed.legacy !== true && partition.startsWith(ACCOUNT_PARTITION)) {
        await options.clearPartition(partition).catch(() => {})
      }
      await parts.studioMetrics?.forget(removed).catch(() => {})
      return removed
    },
    async openAccountProfile(request) {
      await cancelPreflight()
      return accounts().openAccount(recordOf(request))
    },
    inspectAccountProfile(request) {
      const wanted = recordOf(request)
      // Its user may have been away for hours.
      if (wanted.forDuePost === true) options.powerBlock.wakeDisplay()
      // The one in front may be a filled composer, which doesn't say whose it is.
      return accounts().inspectAccount({ ...wanted, fresh: wanted.fresh === true && !isPublishing(parts) })
    },

    setAccountGuide: (request) => present(stack()).setAccountGuide(recordOf(request).open === true),
    async openProtonMail(request) {
      await cancelPreflight()
      return setup().openMailbox(recordOf(request).page === 'inbox' ? 'inbox' : 'signup')
    },
    getProtonMailState: () =>
      parts.accountSetup?.mailboxState() ?? { open: false, visible: false, signup: false, inbox: false },
    async openTikTokSignup(request) {
      refuseWhilePublishing()
      await cancelPreflight()
      const { profileId, workspaceId, resume } = recordOf(request)
      const options = { keep: resume === true }
      return accounts().openAccountPage({ profileId, workspaceId }, `${TIKTOK_ORIGIN}/login`, options)
    },
    async openTikTokSignupExternal() {
      await openExternal(`${TIKTOK_ORIGIN}/signup`).catch((cause) => {
        throw new Error('Der Browser konnte nicht geöffnet werden.', { cause })
      })
      return { opened: true }
    },
    async openWarmupPage(request) {
      refuseWhilePublishing()
      await cancelPreflight()
      const { profileId, workspaceId, page, query } = recordOf(request)
      const address = setup().warmupPageUrl(page, query)
      return accounts().openAccountPage({ profileId, workspaceId }, address)
    },
    async getAccountWarmup(request) {
      const { profileId, workspaceId } = recordOf(request)
      const warmup = await accounts().getAccountWarmup({ profileId, workspaceId })
      return { ...warmup, plan: setup().warmupPlan }
    },
    updateAccountWarmup: (request) => accounts().updateAccountWarmup(warmupChanges(recordOf(request))),

    async preparePublication(request) {
      await cancelPreflight()
      return present(parts.preview).preparePublication(recordOf(request))
    },
    async publishPublication(request) {
      const publisher = present(parts.publisher)
      await cancelPreflight()
      options.powerBlock.begin()
      try {
        return await publisher.publishPublication(recordOf(request))
      } catch (cause) {
        if (!publisher.isActive()) options.powerBlock.end()
        const error = storageProblem(cause) ?? cause
        const code = textForm(recordOf(error).code) || null
        return { status: 'refused', code, error: messageOf(error) }
      }
    },
    async cancelPublication(request) {
      const { publicationId } = recordOf(request)
      if (typeof publicationId !== 'string' || !PUBLICATION_ID.test(publicationId)) {
        throw new Error('Ungültige Veröffentlichung.')
      }
      return (
        (await parts.publisher?.cancelPublication(publicationId)) ?? {
          cancelling: false,
          reason: 'not-running',
        }
      )
    },
    isPublicationActive: () => isPublishing(parts),
    publicationRecentPosts: (request) => present(parts.proofs).recentPosts(recordOf(request)),
    linkPublicationPost: (request) => present(parts.proofs).linkPost(recordOf(request)),

    async runPendingResearch() {
      if (isPublishing(parts) || parts.proofs?.isBusy()) return { started: false, reason: 'busy' }
      if (!parts.research) return { started: false, reason: 'unavailable' }
      return { started: Boolean(await parts.research.runUserInitiated()), reason: 'explicit-kick' }
    },
    pinterestSearch(request) {
      const { query, boardUrl, page, workspaceId } = recordOf(request)
      return present(parts.pictures).search({
        query: String(query ?? '').slice(0, 120),
        boardUrl: String(boardUrl ?? '').slice(0, 300),
        page: Number(page) || 0,
        workspaceId: String(workspaceId ?? ''),
      })
    },
    startYouTubeLogin: (request) => youtube.start(request),
    getYouTubeOAuthStatus: (request) => youtube.continue('status', recordOf(request)),
    confirmYouTubeOAuth: (request) => youtube.continue('confirm', recordOf(request)),
    cancelYouTubeOAuth: (request) => youtube.continue('cancel', recordOf(request)),
  }

  function setup(): AccountSetup {
    return present(parts.accountSetup)
  }
}

function present<Part>(part: Part | undefined): Part {
  if (!part) throw new Error(t('Radarez startet noch. Versuche es gleich noch einmal.'))
  return part
}

function readEditorState(state: unknown): EditorState {
  const { dirty, busy, kept, elsewhere, sends, brand } = recordOf(state)
  if (typeof dirty !== 'boolean' || typeof busy !== 'boolean') {
    throw new Error('Editor state must contain boolean dirty and busy flags.')
  }
  return {
    dirty,
    busy,
    ...(kept === true && { kept }),
    ...(elsewhere === true && { elsewhere }),
    ...(Array.isArray(sends) && { sends: sends.map(String) }),
    ...(typeof brand === 'string' && { brand }),
  }
}

/** Only these changes reach a warm-up, and only when the page names them. */
function warmupChanges(request: JsonRecord): JsonRecord {
  const { profileId, workspaceId, start, reset, item, done } = request
  const changes: JsonRecord = { profileId, workspaceId }
  if (start === true) changes.start = true
  if (reset === true) changes.reset = true
  for (const name of ['keywords', 'day', 'addMinutes']) {
    if (request[name] !== undefined) changes[name] = request[name]
  }
  if (item !== undefined) changes.item = String(item)
  if (done !== undefined) changes.done = done !== false
  return changes
}

interface InstallOptions {
  ipcMain: Pick<IpcMain, 'handle'>
  handlers: BridgeHandlers
  /** The page of the interface; none until the window exists. */
  appPage(): WebContents | undefined
  localOrigin: string
}

export function installBridge({ ipcMain, handlers, appPage, localOrigin }: InstallOptions): void {
  function checkSender({ sender, senderFrame }: IpcMainInvokeEvent): void {
    if (sender !== appPage()) throw new Error('Untrusted IPC sender.')
    const isLocal =
      senderFrame && URL.canParse(senderFrame.url) && new URL(senderFrame.url).origin === localOrigin
    if (!isLocal || senderFrame.parent !== null) throw new Error('Untrusted IPC frame.')
  }

  for (const [name, handle] of Object.entries(handlers)) {
    ipcMain.handle(`vazuved-desktop:${name}`, async (event, ...args: unknown[]) => {
      try {
        checkSender(event)
        return { value: await handle(...args) }
      } catch (error) {
        // As a value, the message reaches the page without the runtime's own words around it.
        return { error: messageOf(storageProblem(error) ?? error) }
      }
    })
  }
}
