import type { AccountProfile } from '../models/bridge/account-types.ts'
import {
  AUTOMATION_CHANNELS,
  type AutomationChannel,
  type AutopilotAccounts,
} from '../models/planning/automation.ts'
import { accountHandle } from '../models/publishing/account-handle.ts'
import { platformName } from '../models/publishing/channel-capabilities.ts'
import type { WorkspaceChannels } from '../models/workspace/workspaces.ts'
import { readWorkspaceChannels } from './brand-channels.ts'
import { desktopBridge } from './desktop-bridge.ts'
import type { ActiveWorkspace } from './workspace-scope.ts'
import { readYouTubeAccounts, youtubeAccountReady } from './youtube-accounts-client.ts'

interface ConsentRow {
  channel: AutomationChannel
  name: string
  /** Where the posts go. */
  account: string | null
  ready: boolean
  /** The brand has several accounts there, and has chosen none. */
  isOpen?: boolean
}

interface ConsentFacts {
  channels: readonly AutomationChannel[]
  profiles: readonly AccountProfile[]
  /** The brand's own choice. */
  brandAccounts?: Partial<WorkspaceChannels> | null
  youtube?: { channelId?: string; title?: string | null; ready?: boolean } | null
}

/** Where an automation will post, and the accounts that its owner agrees to. */
export function autopilotConsentRows({ channels, profiles, brandAccounts, youtube }: ConsentFacts): {
  rows: ConsentRow[]
  accounts: AutopilotAccounts
} {
  const accounts: AutopilotAccounts = {}
  const rows = AUTOMATION_CHANNELS.filter((channel) => channels.includes(channel)).map(
    (channel): ConsentRow => {
      const name = platformName(channel)
      if (channel === 'youtube') {
        const channelId = youtube?.ready && youtube.channelId
        if (channelId) accounts.youtube = { channelId }
        return { channel, name, account: youtube?.title ?? null, ready: Boolean(channelId) }
      }
      const own = profiles.filter(({ platform }) => platform === channel)
      const profile =
        own.find(({ id }) => id === brandAccounts?.[channel]) ?? (own.length === 1 ? own[0] : undefined)
      const expectedHandle = accountHandle(profile?.expectedHandle)
      if (profile && /^[a-z0-9._]{1,50}$/.test(expectedHandle)) {
        accounts[channel] = { profileId: profile.id, expectedHandle }
      }
      return {
        channel,
        name,
        account: expectedHandle ? `@${expectedHandle}` : null,
        ready: expectedHandle !== '',
        isOpen: !profile && own.length > 1,
      }
    },
  )
  return { rows, accounts }
}

export type Destinations = ReturnType<typeof autopilotConsentRows>

/** Where a brand's posts to these channels would go. What can't be read counts as not connected. */
export async function readDestinations(
  channels: readonly AutomationChannel[],
  { id: workspaceId, channels: known }: Pick<ActiveWorkspace, 'id' | 'channels'>,
): Promise<Destinations> {
  const nothing = () => undefined
  const [stored, listed, accounts] = await Promise.all([
    readWorkspaceChannels(workspaceId).catch(nothing),
    desktopBridge()?.listAccountProfiles?.({ workspaceId }).catch(nothing),
    channels.includes('youtube') ? readYouTubeAccounts({ workspaceId }).catch(nothing) : undefined,
  ])
  const brandAccounts = stored ?? known
  const wanted = brandAccounts?.youtube ?? accounts?.selectedChannelId
  const youtube = accounts?.accounts.find(({ channelId }) => channelId === wanted)
  return autopilotConsentRows({
    channels,
    profiles: (listed?.profiles ?? []).filter((profile) => (profile.workspaceId || 'main') === workspaceId),
    brandAccounts,
    youtube: youtube && { ...youtube, ready: youtubeAccountReady(youtube) },
  })
}
