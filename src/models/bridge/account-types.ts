// Platform accounts, as the desktop program tells the interface about them.

export type AccountPlatform = 'tiktok' | 'instagram'

/** One login of a brand, in a place of its own. */
export type AccountProfile = {
  workspaceId: string
  id: string
  platform: AccountPlatform
  /** Lower case and without "@"; empty until somebody signs in for the first time. */
  expectedHandle: string
  /** Names the place of the login. */
  partition: string
  /** Comes from an early version: it can't be removed. */
  legacy: boolean
  createdAt: string
  label?: string
  /** Null when what was stored makes no sense. */
  warmup?: Warmup | null
}

export type AccountStatus =
  /** Its page is not open. */
  'disconnected' | 'login-required' | 'connected' | 'wrong-account' | 'verification-required'

/** Who is signed in, and whether that is the account of the profile. */
export type AccountCheck = {
  profileId: string
  workspaceId: string
  platform: AccountPlatform
  status: AccountStatus
  /** The account that the page shows. */
  handle: string | null
  expectedHandle: string
  checkedAt: string
  error?: string
  /** The page was not built in time, or was taken away: nobody knows who is signed in. */
  isUnclear?: true
}

/** What is known about the accounts of a brand without asking again. */
export type AccountPreflight = {
  workspaceId: string
  /** Rises with every change. */
  revision: number
  profiles: AccountCheck[]
  /** These are being checked, or wait for it. */
  pendingProfileIds: string[]
  /** Nothing was started. */
  skipped?: 'busy'
}

/** Which page of a profile the user sees. */
export type OpenedAccountPage = { profileId: string; workspaceId: string; platform: AccountPlatform }

export type WarmupDay = {
  readonly day: number
  readonly minutes: number
  readonly items: readonly { readonly id: string; readonly text: string }[]
  readonly note?: string
}

/** How far a new account has come in its plan. Days are the keys of `checked` and `minutes`. */
export type WarmupRecord = {
  startedAt: string
  checked: Record<string, string[]>
  minutes: Record<string, number>
  keywords: string[]
  /** When the last item was ticked. */
  finishedAt?: string
}

export type Warmup = WarmupRecord & {
  /** Of the plan, today. */
  day: number
  days: number
  completed: number
  total: number
  done: boolean
}

export type ProfileWarmup = { profileId: string; workspaceId: string; warmup: Warmup | null }

/** All that leaves the program about the mailbox. */
export type MailboxState = { open: boolean; visible: boolean; signup: boolean; inbox: boolean }
