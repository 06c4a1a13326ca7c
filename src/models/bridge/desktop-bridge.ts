import type { JsonRecord } from '../core/json.ts'
import type { PictureSearch } from '../pinterest/pinterest-dom.ts'
import type {
  AccountCheck,
  AccountPreflight,
  AccountProfile,
  MailboxState,
  OpenedAccountPage,
  ProfileWarmup,
  WarmupDay,
} from './account-types.ts'

export type AppCommand =
  | 'quick-open'
  | 'settings'
  | 'privacy'
  | 'terms'
  | 'help'
  | 'workspace'
  | 'discover'
  | 'library'
  | 'strategy'
  | 'studio'
  | 'undo'
  | 'redo'
  | 'history-back'
  | 'history-forward'

export interface EditorState {
  dirty: boolean
  busy: boolean
  /** Something typed that only the browser keeps until the next start, which it can't on a full disk. */
  kept?: boolean
  /** A slideshow is being made that the page doesn't follow: of another brand, or begun on a phone. */
  elsewhere?: boolean
  /** The brands for which the service sends a post or uploads a Short. */
  sends?: readonly string[]
  /** The one that is open. */
  brand?: string
}

export interface ProfileRequest {
  profileId: string
  workspaceId: string
}

/** The program's own browser, as far as the interface shows it. */
export interface BrowserState extends JsonRecord {
  browserVisible: boolean
  /** What stands in front: `app`, the research browser or an account. */
  surface: string
  url: string
  canGoBack: boolean
  canGoForward: boolean
  /** The research worker is connected. */
  connected: boolean
  error?: string
}

type Unsubscribe = () => void

/** The whole contract between the interface page and the desktop program: `window.vazuvedDesktop`. */
export interface DesktopBridge {
  getState(): Promise<BrowserState>
  getAppInfo(): Promise<JsonRecord>
  setUILocale(locale: 'de' | 'en'): Promise<{ locale: 'de' | 'en' }>
  checkForUpdates(): Promise<JsonRecord>
  openAvailableUpdate(): Promise<{ opened: true } | { opened: false; reason: string }>
  setEditorState(state: EditorState): Promise<EditorState>

  openBrowser(address?: string, request?: JsonRecord): Promise<BrowserState>
  closeBrowser(): Promise<BrowserState>
  goBack(): Promise<BrowserState>
  goForward(): Promise<BrowserState>
  reload(): Promise<BrowserState>
  syncTikTokStudio(request: { workspaceId?: string }): Promise<{ results: unknown[] }>

  openAccount(platform: string): Promise<AccountCheck>
  inspectAccount(platform: string): Promise<AccountCheck>
  getAccounts(): Promise<{ profiles: AccountCheck[] }>
  getAccountPreflight(request?: JsonRecord): Promise<AccountPreflight>
  preflightAccounts(request?: JsonRecord): Promise<AccountPreflight>
  warmAccountProfiles(request?: JsonRecord): Promise<AccountPreflight>
  cancelAccountPreflight(request?: JsonRecord): Promise<{ workspaceId?: string; cancelled: true }>
  listAccountProfiles(request?: JsonRecord): Promise<{ profiles: AccountProfile[] }>
  parkWorkspaceAccounts(): Promise<{ parked: true } | { parked: false; reason: 'publication-active' }>
  addAccountProfile(request: JsonRecord): Promise<AccountProfile>
  adoptAccountProfile(request: JsonRecord): Promise<AccountCheck>
  removeAccountProfile(request: { profileId: string }): Promise<AccountProfile>
  openAccountProfile(request: JsonRecord): Promise<AccountCheck>
  inspectAccountProfile(request: JsonRecord): Promise<AccountCheck>

  setAccountGuide(request: { open: boolean }): Promise<{ open: boolean; width: number }>
  openProtonMail(request: { page?: string }): Promise<MailboxState>
  getProtonMailState(): Promise<MailboxState>
  openTikTokSignup(request: ProfileRequest & { resume?: boolean }): Promise<OpenedAccountPage>
  openTikTokSignupExternal(): Promise<{ opened: true }>
  openWarmupPage(request: ProfileRequest & { page: string; query?: string }): Promise<OpenedAccountPage>
  getAccountWarmup(request: ProfileRequest): Promise<ProfileWarmup & { plan: readonly WarmupDay[] }>
  updateAccountWarmup(request: JsonRecord): Promise<ProfileWarmup>

  preparePublication(request: JsonRecord): Promise<JsonRecord>
  publishPublication(request: JsonRecord): Promise<
    | { status: 'publishing'; publicationId: string }
    // As a value: an error would lose its code on the way to the page.
    | { status: 'refused'; code: string | null; error: string }
  >
  cancelPublication(request: { publicationId: string }): Promise<{ cancelling: boolean; reason?: string }>
  /** True while the native publisher or a composer preview works. */
  isPublicationActive(): Promise<boolean>
  publicationRecentPosts(request: JsonRecord): Promise<{ posts: JsonRecord[] }>
  linkPublicationPost(request: JsonRecord): Promise<JsonRecord>

  runPendingResearch(): Promise<{ started: boolean; reason: string }>
  pinterestSearch(request: {
    query?: string
    boardUrl?: string
    page?: number
    workspaceId?: string
  }): Promise<PictureSearch>
  startYouTubeLogin(request: { workspaceId: string }): Promise<JsonRecord>
  getYouTubeOAuthStatus(request: { workspaceId: string; flowId: string }): Promise<JsonRecord>
  confirmYouTubeOAuth(request: {
    workspaceId: string
    flowId: string
    channelId: string
  }): Promise<JsonRecord>
  cancelYouTubeOAuth(request: { workspaceId: string; flowId: string }): Promise<JsonRecord>

  onBrowserStateChanged(callback: () => void): Unsubscribe
  onAppCommand(callback: (command: AppCommand) => void): Unsubscribe
  onPublicationFinished(callback: (event: { publicationId: string; completed: boolean }) => void): Unsubscribe
  onAccountPreflight(callback: (snapshot: AccountPreflight) => void): Unsubscribe
}
