import { idOfAgreed } from '../../clients/autopilot-accounts.ts'
import { desktopBridge, runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useYouTubeAccounts } from '../../clients/use-youtube-accounts.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { youtubeSignedOut } from '../../clients/youtube-accounts-client.ts'
import { useAccountProfiles } from '../../features/channels/use-account-profiles.ts'
import type { AccountPlatform } from '../../models/bridge/account-types.ts'
import type { ScheduleJob } from '../../models/planning/schedule-job.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { postOf, type SignedOutPosts } from './plan-states.ts'

const PLATFORMS: readonly AccountPlatform[] = ['tiktok', 'instagram']

/** Which planned posts would find nobody signed in, so that their owner learns of it before their time. */
export function useSignedOutPosts(
  jobs: readonly ScheduleJob[],
  publications: readonly ListedPublication[],
): SignedOutPosts {
  const workspaceId = activeWorkspaceId()
  const planned = jobs
    .filter(({ state }) => state === 'scheduled')
    .flatMap((job) => postOf(job, publications) ?? [])
  const targetOf = (post: ListedPublication, platform: AccountPlatform) =>
    post.channels?.[platform] ? post.accountTargets?.[platform] : undefined
  const inUse = PLATFORMS.flatMap((platform) => {
    const target = planned.map((post) => targetOf(post, platform)).find((known) => known?.profileId)
    return target ? [[platform, target.profileId] as const] : []
  })
  const { profiles, statuses, loading, error } = useAccountProfiles({
    workspaceId,
    open: true,
    // A phone only takes over what the computer has found.
    platforms: runsOnPhone() ? [] : inUse.map(([platform]) => platform),
    choice: Object.fromEntries(inUse),
  })
  const isRead = Boolean(desktopBridge()?.listAccountProfiles) && !loading && !error
  const youtube = useYouTubeAccounts(workspaceId, planned.length > 0).known?.accounts ?? []

  const isSignedOut = (post: ListedPublication, platform: AccountPlatform): boolean => {
    const target = targetOf(post, platform)
    if (!target?.profileId) return false
    const own = profiles.filter((profile) => profile.platform === platform)
    const id = idOfAgreed(own, { ...target, expectedHandle: target.expectedHandle ?? undefined }) ?? ''
    // It was removed and not connected again.
    if (!own.some((profile) => profile.id === id)) return isRead
    const status = statuses[id]?.status
    return status === 'login-required' || status === 'wrong-account'
  }
  const posts = new Map<string, string>()
  for (const post of planned) {
    const account =
      post.youtubeEnabled && youtube.find(({ channelId }) => channelId === post.youtubeChannelId)
    const channel =
      PLATFORMS.find((platform) => isSignedOut(post, platform)) ??
      (account && youtubeSignedOut(account) ? 'youtube' : undefined)
    if (channel) posts.set(post.id, channel)
  }
  return posts
}
