import type { AccountCheck, AccountProfile } from '../models/bridge/account-types.ts'
import type { ListedAutomation } from '../models/planning/automation-views.ts'
import { AutopilotPause, type AutopilotPauseCode } from '../models/planning/autopilot-state.ts'
import { accountHandle } from '../models/publishing/account-handle.ts'
import type { AccountTarget } from '../models/publishing/publication-types.ts'
import { forgetChannelAccount } from './brand-channels.ts'
import { desktopBridge, type PageBridge } from './desktop-bridge.ts'
import { getActiveWorkspace } from './workspace-scope.ts'
import { readYouTubeAccounts, type YouTubeAccounts, youtubeAccountReady } from './youtube-accounts-client.ts'

// Which accounts a post may go to when nobody looks at it: only those that were agreed to and are signed in now.

const SOCIAL_CHANNELS = ['tiktok', 'instagram'] as const
const storableHandle = /^[a-z0-9._]{1,50}$/

export type AccountsByChannel = Readonly<Partial<Record<string, string | null>>>
export type ConsentAccounts = Readonly<
  Partial<Record<string, { profileId?: string; expectedHandle?: string; channelId?: string } | null>>
>

type Verdict = { ok: true } | { ok: false; code: AutopilotPauseCode }

export function checkAccountInspection(
  inspection: Partial<AccountCheck> | null | undefined,
  profile: AccountProfile,
): Verdict {
  const refuse = (code: AutopilotPauseCode): Verdict => ({ ok: false, code })
  if (!inspection || inspection.isUnclear) return refuse('account-check')
  switch (inspection.status) {
    case 'login-required':
    case 'verification-required':
      return refuse('account-signin')
    case 'wrong-account':
      return refuse('account-mismatch')
    case 'disconnected':
      return refuse('account-missing')
    case 'connected':
      break
    default:
      return refuse('account-check')
  }
  const handle = accountHandle(inspection.handle)
  const isOther = inspection.profileId !== undefined && inspection.profileId !== profile.id
  if (isOther || !handle || handle !== accountHandle(profile.expectedHandle))
    return refuse('account-mismatch')
  return { ok: true }
}

/**
 * The profile of the account that was agreed to. It has another one when it was connected anew, and its earlier login
 * may belong to another account by now.
 */
export function idOfAgreed(
  own: readonly AccountProfile[],
  { profileId, expectedHandle }: { profileId?: string; expectedHandle?: string },
): string | undefined {
  const handle = accountHandle(expectedHandle)
  const same = own.filter((profile) => handle !== '' && accountHandle(profile.expectedHandle) === handle)
  return same.some(({ id }) => id === profileId) ? profileId : (same[0]?.id ?? profileId)
}

interface ResolveAccounts {
  channels: readonly string[]
  workspaceId: string
  desktop: PageBridge | undefined
  /** The brand's own choice, by channel. */
  brandAccounts?: AccountsByChannel | null
  /** What the user agreed to for automatic posting. */
  consentAccounts?: ConsentAccounts | null
  /** Who is signed in doesn't matter yet. */
  isAhead?: boolean
}

/** Null when no channel posts through an account view. */
export async function resolveAutopilotAccounts({
  channels,
  workspaceId,
  desktop,
  brandAccounts,
  consentAccounts,
  isAhead = false,
}: ResolveAccounts): Promise<Record<string, AccountTarget> | null> {
  const social = SOCIAL_CHANNELS.filter((channel) => channels.includes(channel))
  const [first] = social
  if (!first) return null
  const { listAccountProfiles, inspectAccountProfile } = desktop ?? {}
  if (!listAccountProfiles || !inspectAccountProfile) throw new AutopilotPause('no-desktop')
  const { profiles } = await listAccountProfiles({ workspaceId }).catch(() => {
    throw new AutopilotPause('account-check', { channel: first })
  })

  const targets: Record<string, AccountTarget> = {}
  for (const channel of social) {
    const pause = (code: AutopilotPauseCode) => new AutopilotPause(code, { channel })
    const own = profiles.filter(
      (profile) => profile.platform === channel && (profile.workspaceId || 'main') === workspaceId,
    )
    const consented = consentAccounts?.[channel]
    const chosen = brandAccounts?.[channel]
    const agreed = consented?.profileId && idOfAgreed(own, consented)
    // The brand may still name one that is gone, which nobody can agree to any more.
    const isThere = own.some(({ id }) => id === chosen)
    if (agreed && isThere && agreed !== chosen) throw pause('account-changed')
    const wanted = agreed || chosen || (own.length === 1 ? own[0]?.id : undefined)
    const profile = own.find(({ id }) => id === wanted)
    // Signing in helps only where nobody else is signed in.
    const isReplaced = agreed && own.length === 1 && accountHandle(own[0]?.expectedHandle) !== ''
    if (!profile) throw pause(isReplaced ? 'account-changed' : 'account-missing')
    const expectedHandle = accountHandle(profile.expectedHandle)
    if (consented?.expectedHandle && accountHandle(consented.expectedHandle) !== expectedHandle) {
      throw pause('account-changed')
    }
    if (!isAhead) {
      // An unclear post leaves its page open for its owner, and that one may not name the account.
      const request = { profileId: profile.id, workspaceId, fresh: true }
      const inspection = await inspectAccountProfile(request).catch(() => null)
      const verdict = checkAccountInspection(inspection, profile)
      if (!verdict.ok) throw pause(verdict.code)
    }
    if (!storableHandle.test(expectedHandle)) throw pause('account-missing')
    // The service compares the post with what the brand names, and can't know that this one is gone.
    if (chosen && !isThere && !isAhead) await forgetChannelAccount(channel, chosen, workspaceId)
    targets[channel] = { profileId: profile.id, expectedHandle }
  }
  return targets
}

interface ResolveChannel extends Pick<ResolveAccounts, 'brandAccounts' | 'consentAccounts' | 'isAhead'> {
  readAccounts: () => Promise<YouTubeAccounts>
}

/** The YouTube channel that a Short may go to. */
export async function resolveAutopilotChannel({
  readAccounts,
  brandAccounts,
  consentAccounts,
  isAhead = false,
}: ResolveChannel): Promise<string> {
  const pause = (code: AutopilotPauseCode) => new AutopilotPause(code, { channel: 'youtube' })
  const { accounts, selectedChannelId } = await readAccounts().catch(() => {
    throw pause('account-check')
  })
  const consented = consentAccounts?.youtube?.channelId
  const chosen = brandAccounts?.youtube || selectedChannelId
  if (consented && chosen && consented !== chosen) throw pause('account-changed')
  const account = accounts.find(({ channelId }) => channelId === (consented || chosen))
  if (!account) throw pause('account-missing')
  if (!isAhead && !youtubeAccountReady(account)) throw pause('account-signin')
  return account.channelId
}

/** An account that was agreed to is gone: the automation's next post would only say so once it is made. */
export async function findLostAccount({
  channels,
  workspaceId,
  autopilot,
}: ListedAutomation): Promise<AutopilotPause | null> {
  const agreed = autopilot?.accounts ?? {}
  const known = {
    brandAccounts: { ...getActiveWorkspace().channels },
    consentAccounts: { ...agreed },
    isAhead: true,
  }
  // Without a name, only its earlier posts tell which account is meant.
  const named = channels.filter((channel) => agreed[channel])
  try {
    await resolveAutopilotAccounts({ ...known, channels: named, workspaceId, desktop: desktopBridge() })
    if (named.includes('youtube')) {
      await resolveAutopilotChannel({ ...known, readAccounts: () => readYouTubeAccounts({ workspaceId }) })
    }
    return null
  } catch (error) {
    const isKnown = error instanceof AutopilotPause && !['account-check', 'no-desktop'].includes(error.code)
    return isKnown ? error : null
  }
}
