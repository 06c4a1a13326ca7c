import type { AccountCheck, AccountProfile } from '../../src/models/bridge/account-types.ts'
import type { Finding } from './account-inspection.ts'

const LIFETIME_MS = 300_000

export interface CheckResults {
  /** Rises with every change that the interface could notice. */
  revision(): number
  noteChange(): void
  /** A check counts only while the number that it began with still holds. */
  versionOf(profileId: string): number
  /** Voids every check of the profile that is under way. */
  distrust(profileId: string): void
  forget(profileId: string): void
  remember(profile: AccountProfile, check: AccountCheck): void
  recall(profile: AccountProfile): AccountCheck | undefined
}

/** What the latest checks found, for as long as the interface may rely on it. */
export function createCheckResults(now: () => number): CheckResults {
  const entries = new Map<string, { check: AccountCheck; identity: string; expiresAt: number }>()
  const versions = new Map<string, number>()
  let revision = 0
  const versionOf = (profileId: string) => versions.get(profileId) ?? 0

  return {
    versionOf,
    revision: () => revision,
    noteChange() {
      revision++
    },
    distrust(profileId) {
      versions.set(profileId, versionOf(profileId) + 1)
    },
    forget(profileId) {
      entries.delete(profileId)
      revision++
    },
    remember(profile, check) {
      const entry = { check, identity: identityOf(profile), expiresAt: now() + LIFETIME_MS }
      entries.set(profile.id, entry)
      revision++
    },
    recall(profile) {
      const entry = entries.get(profile.id)
      if (entry && entry.expiresAt > now() && entry.identity === identityOf(profile)) return entry.check
      entries.delete(profile.id)
      return undefined
    },
  }
}

/** A profile that gets another account is another one to everybody who knew it before. */
export function identityOf({ id, workspaceId, partition, expectedHandle }: AccountProfile): string {
  return [id, workspaceId, partition, expectedHandle].join(':')
}

/** What was found, as the profile's own result. Only the profile says whose account is the right one. */
export function checkOf(profile: AccountProfile, found: Finding): AccountCheck {
  const { id: profileId, workspaceId, platform, expectedHandle } = profile
  const { error, ...rest } = { handle: null, checkedAt: new Date().toISOString(), ...found }
  const check = { ...rest, platform, profileId, workspaceId, expectedHandle }
  if (check.handle === null) return { ...check, ...(error ? { error } : {}) }
  if (check.handle === expectedHandle) return { ...check, status: 'connected' }
  const mismatch = 'Das sichtbare Konto stimmt nicht mit dem Zielprofil überein.'
  return { ...check, status: 'wrong-account', error: error ?? mismatch }
}
