import { useEffect, useState } from 'react'
import type { AccountCheck, AccountPlatform } from '../models/bridge/account-types.ts'
import { isVerifiedAccountStatus } from '../models/publishing/account-handle.ts'
import type { WorkspaceChannels } from '../models/workspace/workspaces.ts'
import { desktopBridge } from './desktop-bridge.ts'
import { useYouTubeAccounts } from './use-youtube-accounts.ts'
import { activeWorkspaceId } from './workspace-scope.ts'
import { type YouTubeAccount, youtubeAccountReady, youtubeSignedOut } from './youtube-accounts-client.ts'

// What is known of a brand's sign-ins. Nothing is checked for it, only looked up.

export const CHANNEL_READINESS = Object.freeze({
  CONNECTED: 'verified-connected',
  NOT_CHECKED: 'notchecked',
  LOGGED_OUT: 'truly-loggedout',
} as const)
type Readiness = (typeof CHANNEL_READINESS)[keyof typeof CHANNEL_READINESS]

type SelectedChannels = Partial<Record<keyof WorkspaceChannels, string | null>>

interface ChannelEvidence {
  /** What the desktop program last saw. */
  socialProfiles?: readonly AccountCheck[]
  youtubeAccounts?: readonly YouTubeAccount[]
  loading?: boolean
  /** The program is looking at an account right now. */
  pending?: boolean
}

export interface ChannelReadiness {
  states: Record<keyof WorkspaceChannels, Readiness>
  connectedCount: number
  selectedCount: number
  /** Some account of the brand is signed in, whichever it posts with. */
  channelDone: boolean
  loginRequired: boolean
  checking: boolean
}

function readinessOf(isReady: boolean, isLoggedOut: boolean): Readiness {
  if (isReady) return CHANNEL_READINESS.CONNECTED
  return isLoggedOut ? CHANNEL_READINESS.LOGGED_OUT : CHANNEL_READINESS.NOT_CHECKED
}

export function projectChannelReadiness(
  channels: SelectedChannels = {},
  { socialProfiles = [], youtubeAccounts = [], loading = false, pending = false }: ChannelEvidence = {},
): ChannelReadiness {
  const social = (platform: AccountPlatform) => {
    const check =
      socialProfiles.find(({ profileId }) => profileId === channels[platform]) ??
      socialProfiles.find((other) => other.platform === platform && isVerifiedAccountStatus(other))
    return readinessOf(isVerifiedAccountStatus(check), check?.status === 'login-required')
  }
  const account = channels.youtube
    ? youtubeAccounts.find(({ channelId }) => channelId === channels.youtube)
    : youtubeAccounts.find(youtubeAccountReady)
  const states = {
    tiktok: social('tiktok'),
    instagram: social('instagram'),
    youtube: account
      ? readinessOf(youtubeAccountReady(account), youtubeSignedOut(account))
      : CHANNEL_READINESS.NOT_CHECKED,
  }
  return {
    states,
    connectedCount: Object.values(states).filter((state) => state === CHANNEL_READINESS.CONNECTED).length,
    selectedCount: Object.values(channels).filter(Boolean).length,
    channelDone: socialProfiles.some(isVerifiedAccountStatus) || youtubeAccounts.some(youtubeAccountReady),
    loginRequired:
      socialProfiles.some(({ status }) => status === 'login-required') ||
      youtubeAccounts.some(youtubeSignedOut),
    checking: loading || pending,
  }
}

const UNREAD: ChannelEvidence = { loading: true }

/** Keeps up with what the desktop program finds. */
export function useChannelReadiness(
  channels: SelectedChannels = {},
  workspaceId = activeWorkspaceId(),
): ChannelReadiness {
  const key = [workspaceId, channels.tiktok, channels.instagram, channels.youtube].join('|')
  const [known, setKnown] = useState({ key, evidence: UNREAD })
  const youtube = useYouTubeAccounts(workspaceId)
  useEffect(() => {
    let current = true
    const learn = (news: ChannelEvidence) => {
      if (!current) return
      setKnown((last) => ({ key, evidence: { ...(last.key === key ? last.evidence : UNREAD), ...news } }))
    }
    const desktop = desktopBridge()
    const reading = desktop?.getAccountPreflight?.({ workspaceId }).catch(() => undefined)
    void Promise.resolve(reading).then((snapshot) =>
      learn({
        socialProfiles: snapshot?.profiles,
        pending: Boolean(snapshot?.pendingProfileIds.length),
        loading: false,
      }),
    )
    const stop = desktop?.onAccountPreflight?.(({ workspaceId: brand, profiles, pendingProfileIds }) => {
      if (brand !== workspaceId) return
      learn({ socialProfiles: profiles, pending: pendingProfileIds.length > 0, loading: false })
    })
    return () => {
      current = false
      stop?.()
    }
  }, [key, workspaceId])
  const evidence = known.key === key ? known.evidence : UNREAD
  return projectChannelReadiness(channels, {
    ...evidence,
    youtubeAccounts: youtube.known?.accounts,
    loading: evidence.loading || youtube.isLoading,
  })
}
