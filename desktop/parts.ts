import type { WebContentsView } from 'electron'
import type {
  AccountCheck,
  AccountPreflight,
  AccountProfile,
  MailboxState,
  OpenedAccountPage,
  ProfileWarmup,
  WarmupDay,
} from '../src/models/bridge/account-types.ts'
import type { JsonRecord } from '../src/models/core/json.ts'
import type { PictureSearch } from '../src/models/pinterest/pinterest-dom.ts'

// What the folders of the program offer each other. `compose.ts` builds the parts; a missing one counts as idle.

/** Views of account profiles, by profile id, by platform for the oldest profiles, or by the mailbox's own key. */
export type AccountViews = Map<string, WebContentsView>

/** Opens, checks and keeps the platform accounts of the brands. */
export interface AccountController {
  /**
   * A target is a platform name or `{ profileId, workspaceId }`. With `platform` and `expectedHandle`, an account that
   * was removed and connected again since is found, too.
   */
  openAccount(target: unknown): Promise<AccountCheck>
  /** Shows a page of the platform. With `keep`, one that is open there already stays. */
  openAccountPage(target: unknown, address: string, options?: { keep?: boolean }): Promise<OpenedAccountPage>
  /** With `fresh`, on a page that is loaded for it. */
  inspectAccount(target: unknown): Promise<AccountCheck>
  getAccounts(request?: JsonRecord): Promise<{ profiles: AccountCheck[] }>
  getAccountPreflight(request?: JsonRecord): Promise<AccountPreflight>
  /** `canWarm` is asked again before every step of a background check. */
  preflightAccounts(request: JsonRecord & { canWarm: () => boolean }): Promise<AccountPreflight>
  /** Without a brand, every background check ends. */
  cancelAccountPreflight(request?: JsonRecord): { workspaceId?: string; cancelled: true }
  listAccountProfiles(request?: JsonRecord): Promise<AccountProfile[]>
  addAccountProfile(request: JsonRecord): Promise<AccountProfile>
  adoptAccountProfile(request: JsonRecord): Promise<AccountCheck>
  removeAccountProfile(profileId: string): Promise<AccountProfile>
  getProfile(target: unknown): Promise<AccountProfile>
  /** Ends every background check, and makes sure that the profile's view exists in `AccountViews`. */
  resolveForPublication(target: unknown): Promise<AccountProfile>
  getAccountWarmup(request: JsonRecord): Promise<ProfileWarmup>
  updateAccountWarmup(request: JsonRecord): Promise<ProfileWarmup>
  /**
   * Checks the account that was last opened, once the user has left it; else the one whose page was in front, as after a
   * post that has stopped there. Null when there is none.
   */
  recheckOpened(inFront?: string): Promise<unknown> | null
  /** Partitions of all profiles. */
  partitions(): Promise<string[]>
  /** Closes the view after a while, unless it is used again. */
  retireView(view: WebContentsView): void
}

/** The guided set-up of a new account: mailbox, warm-up pages. */
export interface AccountSetup {
  openMailbox(page: 'inbox' | 'signup'): Promise<MailboxState>
  mailboxState(): MailboxState
  warmupPageUrl(page: unknown, query: unknown): string
  warmupPlan: readonly WarmupDay[]
}

export interface NativePublisher {
  /** From an accepted request until every claimed channel has settled. */
  isActive(): boolean
  /** Whose post is being sent. */
  brand(): string | undefined
  publishPublication(request: JsonRecord): Promise<{ status: 'publishing'; publicationId: string }>
  cancelPublication(publicationId: string): Promise<{ cancelling: boolean; reason?: string }>
}

export interface PublicationPreview {
  isActive(): boolean
  preparePublication(request: JsonRecord): Promise<JsonRecord>
  /**
   * A stopped run has left its filled composer in this view. Its person may have posted there a moment ago: a page that is
   * given up while it uploads cancels the post.
   */
  isFilled(view: WebContentsView): boolean
}

/** Looks for posts on the platforms, read-only, in hidden views. */
export interface PublicationProofs {
  /** True while a hidden view is in use. */
  isBusy(): boolean
  recentPosts(request: JsonRecord): Promise<{ posts: JsonRecord[] }>
  linkPost(request: JsonRecord): Promise<JsonRecord>
  resumeReadBacks(): void
}

export interface StudioMetrics {
  run(options: { force: boolean; workspaceId?: string }): Promise<unknown[]>
  /** This account was removed. */
  forget(account: AccountProfile): Promise<void>
}

/** The research worker, hosted in the research view. */
export interface ResearchEngine {
  isBusy(): boolean
  connect(): Promise<void>
  heartbeat(): Promise<boolean>
  /** False when nothing was waiting or the engine may not run. */
  runUserInitiated(): Promise<unknown>
}

export interface PicturePicker {
  search(request: {
    query: string
    boardUrl: string
    page: number
    workspaceId: string
  }): Promise<PictureSearch>
}

export interface Parts {
  accounts?: AccountController
  accountSetup?: AccountSetup
  publisher?: NativePublisher
  preview?: PublicationPreview
  proofs?: PublicationProofs
  studioMetrics?: StudioMetrics
  /** Puts the research view where a brand, or a chosen profile of it, is signed in. */
  selectResearchSession?: (request: JsonRecord) => Promise<WebContentsView>
  research?: ResearchEngine
  pictures?: PicturePicker
}

/** While this is true, account pages stay closed and the research worker waits. */
export function isPublishing({ publisher, preview }: Parts): boolean {
  return Boolean(publisher?.isActive() || preview?.isActive())
}
