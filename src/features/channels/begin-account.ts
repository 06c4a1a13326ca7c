import { desktopBridge, type PageBridge } from '../../clients/desktop-bridge.ts'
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
  if (begun && !(await isTaken(begun, desktop))) return begun
  return desktop.addAccountProfile({ platform, workspaceId })
}

/** Whoever came back before the page had built itself is signed in, though nobody has seen it yet. */
async function isTaken({ id, workspaceId }: AccountProfile, desktop: PageBridge): Promise<boolean> {
  const request = { profileId: id, workspaceId, fresh: true }
  const found = await desktop.inspectAccountProfile?.(request).catch(() => undefined)
  return Boolean(found?.expectedHandle)
}
