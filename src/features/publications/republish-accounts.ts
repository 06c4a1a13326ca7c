import { idOfAgreed, resolveAutopilotAccounts } from '../../clients/autopilot-accounts.ts'
import { readWorkspaceChannels } from '../../clients/brand-channels.ts'
import { desktopBridge, runsOnPhone } from '../../clients/desktop-bridge.ts'
import type { AccountTargets } from '../../clients/publication-recovery.ts'
import { getActiveWorkspace } from '../../clients/workspace-scope.ts'
import type { YouTubeAccount, YouTubeAccounts } from '../../clients/youtube-accounts-client.ts'
import { t } from '../../locales/translate.ts'
import type { AccountProfile } from '../../models/bridge/account-types.ts'
import { AppError } from '../../models/core/app-error.ts'
import { AutopilotPause } from '../../models/planning/autopilot-state.ts'
import { accountHandle } from '../../models/publishing/account-handle.ts'
import { platformName } from '../../models/publishing/channel-capabilities.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'

/** Refused until its owner has seen to the brand's accounts. */
export const LACKS_ACCOUNT = 'lacks-account'
const reasons = new Map<string, string>([
  ['account-signin', 'Melde dich bei {channel} erneut an, dann versuche es noch einmal.'],
  ['account-mismatch', 'Bei {channel} ist ein anderes Konto angemeldet als für diese Marke verknüpft.'],
  ['account-changed', 'Das {channel}-Konto dieser Marke hat sich geändert. Prüfe die Kanäle.'],
  ['account-missing', 'Verknüpfe zuerst ein {channel}-Konto für diese Marke.'],
])

/** The channel that was connected in the place of the one that had the Short; nothing where that is still there. */
export function exchangedChannel(
  { youtubeChannelId }: ListedPublication,
  { accounts }: YouTubeAccounts,
): YouTubeAccount | undefined {
  const isThere = accounts.some(({ channelId }) => channelId === youtubeChannelId)
  return isThere ? undefined : accounts.find(({ selected }) => selected)
}

/** Where a post went, as far as that is still there. A brand may have a second account, with a post of its own. */
export function sameAccounts(
  { accountTargets }: Pick<ListedPublication, 'accountTargets'>,
  profiles: readonly AccountProfile[],
): Record<string, string> {
  const entries = Object.entries(accountTargets ?? {}).flatMap(([channel, target]) => {
    const own = profiles.filter(({ platform }) => platform === channel)
    const id = target && idOfAgreed(own, target)
    return id && own.some((profile) => profile.id === id) ? [[channel, id]] : []
  })
  return Object.fromEntries(entries)
}

/** The channels whose own account has left the brand. Its login may be there still, and belong to another one. */
function channelsLeft(job: Pick<ListedPublication, 'accountTargets'>, profiles: readonly AccountProfile[]) {
  const there = sameAccounts(job, profiles)
  return Object.entries(job.accountTargets ?? {}).flatMap(([channel, target]) => {
    const own = profiles.find(({ id }) => id === there[channel])
    const handle = accountHandle(target?.expectedHandle)
    const isSame = own && (handle === '' || accountHandle(own.expectedHandle) === handle)
    return target && !isSame ? [channel] : []
  })
}

/** A phone leaves the post's own account to its computer, and names another only where that one has left the brand. */
async function isLeftToComputer(
  job: ListedPublication,
  social: readonly string[],
  workspaceId: string,
): Promise<boolean> {
  if (!runsOnPhone()) return false
  const list = await desktopBridge()
    ?.listAccountProfiles?.({ workspaceId })
    .catch(() => null)
  const left = list ? channelsLeft(job, list.profiles) : []
  return !social.some((channel) => left.includes(channel))
}

/** Where a new attempt goes: to the post's own accounts, or those that its brand has in their place. */
async function accountsNow(
  job: ListedPublication,
  channels: readonly string[],
  workspaceId: string,
  { isAhead = false } = {},
): Promise<AccountTargets | null> {
  const desktop = desktopBridge()
  const brandAccounts = (await readWorkspaceChannels(workspaceId)) ?? getActiveWorkspace().channels
  const { profiles = [] } = (await desktop?.listAccountProfiles?.({ workspaceId })) ?? {}
  // The brand may still name one that is gone. Then the post goes to the only one that is there.
  const present = Object.entries(brandAccounts ?? {}).filter(([, id]) =>
    profiles.some((own) => own.id === id),
  )
  return resolveAutopilotAccounts({
    channels,
    workspaceId,
    desktop,
    brandAccounts: { ...Object.fromEntries(present), ...sameAccounts(job, profiles) },
    isAhead,
  })
}

/** The accounts that were connected in the place of those that had the post, as people know them. */
export async function exchangedAccounts(
  job: ListedPublication,
  channels: readonly string[],
  workspaceId: string,
): Promise<string[]> {
  const list = await desktopBridge()
    ?.listAccountProfiles?.({ workspaceId })
    .catch(() => null)
  const left = list ? channelsLeft(job, list.profiles) : []
  const names = channels
    .filter((channel) => left.includes(channel))
    .map(async (channel) => {
      const targets = await accountsNow(job, [channel], workspaceId, { isAhead: true }).catch(() => null)
      const handle = targets?.[channel]?.expectedHandle
      return handle ? [`${platformName(channel)} @${handle}`] : []
    })
  return (await Promise.all(names)).flat()
}

/** The accounts of a new attempt, looked at again. Null leaves those of the earlier one. */
export async function republishAccountTargets(
  job: ListedPublication,
  channels: readonly string[],
  workspaceId: string,
): Promise<AccountTargets | null> {
  const social = channels.filter((channel) => channel !== 'youtube')
  if (social.length === 0 || !desktopBridge()?.listAccountProfiles) return null
  if (await isLeftToComputer(job, social, workspaceId)) return null
  try {
    return await accountsNow(job, social, workspaceId)
  } catch (cause) {
    const { code = '', channel = social[0] } = cause instanceof AutopilotPause ? cause : {}
    const text = reasons.get(code) ?? 'Das Konto für {channel} konnte nicht geprüft werden.'
    throw new AppError(t(text, { channel: channel ? platformName(channel) : '' }), {
      code: LACKS_ACCOUNT,
      cause,
    })
  }
}
