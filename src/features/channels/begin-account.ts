import { desktopBridge } from '../../clients/desktop-bridge.ts'
import type { AccountPlatform, AccountProfile } from '../../models/bridge/account-types.ts'

/** A login for one more account: the one that was begun last and left, else a new one. None where nobody can sign in. */
export async function beginAccount(
  platform: AccountPlatform,
  workspaceId: string,
): Promise<AccountProfile | undefined> {
  const desktop = desktopBridge()
  if (!desktop?.addAccountProfile) return undefined
  const known = await desktop.listAccountProfiles?.({ workspaceId }).catch(() => undefined)
  const begun = known?.profiles.findLast(
    (profile) => profile.platform === platform && !profile.expectedHandle && !profile.legacy,
  )
  return begun ?? desktop.addAccountProfile({ platform, workspaceId })
}
