import type { Automation, AutopilotAccounts } from '../../../src/models/planning/automation.ts'
import type { StoredPublication } from '../../../src/models/publishing/publication-record.ts'

/**
 * Where an automation may post by itself. A channel for which its owner agreed to no account by name keeps the one that
 * its posts have gone to since: another that takes its place was never agreed to.
 */
export function agreedAccounts(
  { autopilot }: Pick<Automation, 'autopilot'>,
  /** Its own, in any order. */
  posts: readonly StoredPublication[],
): AutopilotAccounts {
  const accounts: AutopilotAccounts = {}
  const since = posts
    .filter(
      ({ createdAt, scheduledAt, startedAt }) =>
        createdAt > (autopilot?.consentAt ?? '') && (scheduledAt || startedAt),
    )
    .sort((a, b) => (a.createdAt < b.createdAt ? -1 : 1))
  for (const { accountTargets, youtubeEnabled, youtubeChannelId } of since) {
    const { tiktok, instagram } = accountTargets ?? {}
    if (tiktok) accounts.tiktok = tiktok
    if (instagram) accounts.instagram = instagram
    if (youtubeEnabled && youtubeChannelId) accounts.youtube = { channelId: youtubeChannelId }
  }
  return { ...accounts, ...autopilot?.accounts }
}
