import type {
  AccountCheck,
  AccountPlatform,
  AccountPreflight,
  AccountProfile,
} from '../models/bridge/account-types.ts'
import { isRecord, type JsonRecord, recordOf } from '../models/core/json.ts'
import { accountHandle } from '../models/publishing/account-handle.ts'
import type { WorkspaceChannels } from '../models/workspace/workspaces.ts'
import { desktopBridge, type PageBridge } from './desktop-bridge.ts'
import { peekPublicationHistory } from './publication-history-client.ts'
import { activeWorkspaceId, getActiveWorkspace, scopedStorage } from './workspace-scope.ts'

// The computer looks after a brand's accounts while nobody waits for it. Screens only take over what it found.

const DEFAULTS_KEY = 'dividaro:social-account-defaults'
const PLATFORMS: readonly AccountPlatform[] = ['tiktok', 'instagram']

/** Which profile a brand posts with, by platform. Other keys are carried along. */
export type AccountChoice = Partial<Record<string, string | null>>
export type AccountStatuses = Readonly<Record<string, AccountCheck>>

export const isProfileOf = (profile: AccountProfile, workspaceId: string): boolean =>
  (profile.workspaceId || 'main') === workspaceId

/** The chosen profile of each platform, or its only one. */
export function selectedPreflightProfiles(
  profiles: readonly AccountProfile[],
  workspaceId: string,
  selections: AccountChoice = {},
): string[] {
  return PLATFORMS.flatMap((platform) => {
    const own = profiles.filter(
      (profile) => profile.platform === platform && isProfileOf(profile, workspaceId),
    )
    const chosen =
      own.find(({ id }) => id === selections[platform]) ?? (own.length === 1 ? own[0] : undefined)
    return chosen ? [chosen.id] : []
  })
}

/** A whole snapshot, or the news about a single profile. */
export type PreflightNews = Partial<AccountPreflight> & { profile?: AccountCheck }

/** Takes over what is newer than the known results, and still about the same accounts. */
export function mergePreflightStatuses(
  current: AccountStatuses,
  { workspaceId: brand, profile: single, profiles: several = [] }: PreflightNews,
  profiles: readonly AccountProfile[],
  workspaceId: string,
): AccountStatuses {
  if (brand && brand !== workspaceId) return current
  let merged: Record<string, AccountCheck> | null = null
  for (const check of single ? [single] : several) {
    const profile = profiles.find(({ id }) => id === check.profileId)
    const isSameAccount =
      profile !== undefined &&
      isProfileOf(profile, workspaceId) &&
      (check.workspaceId || workspaceId) === workspaceId &&
      accountHandle(check.expectedHandle) === accountHandle(profile.expectedHandle)
    const checkedAt = Date.parse(check.checkedAt)
    const known = (merged ?? current)[check.profileId]
    if (!isSameAccount || Number.isNaN(checkedAt)) continue
    if (known && Date.parse(known.checkedAt) > checkedAt) continue
    merged ??= { ...current }
    merged[check.profileId] = check
  }
  return merged ?? current
}

function storedDefaults(workspaceId: string): AccountChoice {
  try {
    const stored: unknown = JSON.parse(scopedStorage(localStorage, workspaceId).getItem(DEFAULTS_KEY) ?? '')
    return isRecord(stored) ? (stored as AccountChoice) : {}
  } catch {
    return {}
  }
}

/** For the active brand, what its record says wins. */
export function readSocialAccountDefaults(workspaceId = activeWorkspaceId()): AccountChoice {
  const channels = workspaceId === activeWorkspaceId() ? getActiveWorkspace().channels : undefined
  return { ...storedDefaults(workspaceId), ...channels }
}

/** An empty id clears the choice. */
export function saveSocialAccountDefault(
  platform: AccountPlatform,
  profileId: string,
  workspaceId = activeWorkspaceId(),
): AccountChoice {
  const defaults = { ...readSocialAccountDefaults(workspaceId), [platform]: profileId }
  scopedStorage(localStorage, workspaceId).setItem(DEFAULTS_KEY, JSON.stringify(defaults))
  return defaults
}

interface PreflightStart {
  desktop?: PageBridge
  isCurrent?: () => boolean
}

/** The accounts of the posts that are planned, whichever the brand has chosen since. */
function plannedProfiles(profiles: readonly AccountProfile[], workspaceId: string): string[] {
  const planned = (peekPublicationHistory(workspaceId) ?? []).filter(
    (post) => post.planned?.state === 'scheduled',
  )
  const isPlanned = ({ platform, expectedHandle }: AccountProfile) =>
    expectedHandle !== '' &&
    planned.some(
      ({ accountTargets }) =>
        accountHandle(accountTargets?.[platform]?.expectedHandle) === accountHandle(expectedHandle),
    )
  return profiles
    .filter((profile) => isProfileOf(profile, workspaceId) && isPlanned(profile))
    .map(({ id }) => id)
}

/** Has the accounts that the brand posts with checked in the background. */
export async function startWorkspaceAccountPreflight(
  workspace: { id?: string; channels?: Partial<WorkspaceChannels> | null },
  { desktop = desktopBridge(), isCurrent = () => true }: PreflightStart = {},
): Promise<AccountPreflight | undefined> {
  if (!desktop?.preflightAccounts || !desktop.listAccountProfiles) return
  const workspaceId = workspace.id || 'main'
  const { profiles } = await desktop.listAccountProfiles({ workspaceId })
  if (!isCurrent() || activeWorkspaceId() !== workspaceId) return
  const saved = Object.entries(recordOf(workspace.channels) as JsonRecord).filter(([, id]) => Boolean(id))
  const choice = { ...storedDefaults(workspaceId), ...Object.fromEntries(saved) } as AccountChoice
  const chosen = selectedPreflightProfiles(profiles, workspaceId, choice)
  const profileIds = [...new Set([...chosen, ...plannedProfiles(profiles, workspaceId)])]
  if (profileIds.length === 0) return
  return desktop.preflightAccounts({ workspaceId, profileIds })
}
