import type { WebContentsView } from 'electron'
import type { AccountCheck, AccountPlatform } from '../../src/models/bridge/account-types.ts'
import type {
  PhotoManifest,
  PlatformReceipt,
  ProgressEvent,
  ReelManifest,
} from '../../src/models/publishing/desktop-run.ts'
import type { ApprovedFile } from './manifest-check.ts'
import type { DecisionLog } from './publisher-settings.ts'

/** What the sounds of an account's last posts mean for the next one. */
export interface MusicVariety {
  recent: string[]
  turn: number
}

export type ProgressDetails = Pick<ProgressEvent, 'attention' | 'diagnostics' | 'earlierPosts'> & {
  /** The person may have posted by hand already, so a cancel comes too late. */
  mayBeSent?: boolean
}

export type ReportProgress = (
  status: 'preparing' | 'submitting',
  phase: string,
  details?: ProgressDetails,
) => Promise<unknown>

export type LoadPage = (view: WebContentsView, address: string) => Promise<void>

/** A page of the channel's account that nobody sees, for reading alone. */
export interface HiddenPage {
  view: WebContentsView
  load: LoadPage
}

/** All that the steps of one channel are given. */
export interface ChannelRun {
  view: WebContentsView
  platform: AccountPlatform
  manifest: PhotoManifest | ReelManifest
  /** Verified, in the order of the slides. */
  files: ApprovedFile[]
  inspectAccount(): Promise<Pick<AccountCheck, 'status' | 'handle'>>
  load: LoadPage
  /** `submitting` returns once the intent to send has reached the disk and the service. */
  progress: ReportProgress
  /** Brings the channel's page to its user. */
  withHiddenPage<Result>(step: (page: HiddenPage) => Promise<Result>): Promise<Result>
  /** Whether the channel's page was before its user, who can press anything there. */
  wasInFront(): boolean
  attention(): void
  attentionResolved(): void
  musicHandoffTimeoutMs: number
  log: DecisionLog
  musicVariety: MusicVariety | null
}

export type RunChannel = (run: ChannelRun) => Promise<PlatformReceipt>

interface StopDetails {
  cause?: unknown
  /** False keeps the post from being looked for. */
  autoConfirm?: boolean
  /** How the platform seemed to take the post. */
  acceptance?: string
  /** An address at which the post may be found. */
  expectedUrl?: string
  phase?: string
  /** The filled composer stays open for its user. */
  composerOpen?: boolean
  /** What the account had before its composer was filled. */
  earlierPosts?: readonly string[] | undefined
  /** The user left the composer, and may have posted there. */
  composerLeft?: boolean
  /** The composer was in the user's hands: their account has to be looked at before anybody says that nothing was sent. */
  mayHavePosted?: boolean
  /** The sound that the user had chosen by then. */
  chosenTitle?: string | null
  musicDecisions?: unknown[]
  dryRun?: boolean
}

/** Why a channel ended without a receipt, and what that means for its post. */
export class ChannelStop extends Error {
  readonly details: StopDetails

  constructor(message: string, { cause, ...details }: StopDetails = {}) {
    super(message, { cause })
    this.details = details
  }
}

export const stopDetails = (error: unknown): StopDetails =>
  error instanceof ChannelStop ? error.details : {}
