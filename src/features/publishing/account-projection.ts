import type { AccountCheck, AccountProfile } from '../../models/bridge/account-types.ts'
import { isVerifiedAccountStatus } from '../../models/publishing/account-handle.ts'
import type { AccountProjection } from './publish-blockers.ts'

export interface AccountFacts {
  /** The desktop program keeps account profiles. */
  hasProfiles: boolean
  /** Of this platform. */
  profiles: readonly AccountProfile[]
  profileId: string | null | undefined
  check: AccountCheck | undefined
  canOpen: boolean
  loading: boolean
  /** Why nothing is known of the accounts now. It is asked again by itself. */
  problem: string
}

/** How the row of a channel shows its account. */
export function accountProjection({
  hasProfiles,
  profiles,
  profileId,
  check,
  canOpen,
  loading,
  problem,
}: AccountFacts): AccountProjection {
  const connect = { action: 'connect', blocking: true } as const
  const checking: AccountProjection = { chip: { state: 'running', label: 'Wird geprüft …' }, checking: true }
  if (hasProfiles && problem && !check) {
    return { line: 'Konto wird vor dem Senden geprüft', problem, blocking: true }
  }
  if (hasProfiles && loading && profiles.length === 0) return checking
  if (hasProfiles && profiles.length === 0)
    return { chip: { state: 'waiting', label: 'Nicht verbunden' }, line: 'Noch kein Konto', ...connect }
  if (hasProfiles && !profiles.some(({ id }) => id === profileId))
    return { chip: { state: 'needs-you', label: 'Konto auswählen' }, ...connect }
  if (!check) return checking
  if (isVerifiedAccountStatus(check)) return { chip: { state: 'succeeded', label: 'Bereit' } }
  if (check.status === 'disconnected')
    return { chip: { state: 'waiting', label: 'Nicht verbunden' }, ...connect }
  const label =
    check.status === 'wrong-account'
      ? 'Anderes Konto geöffnet'
      : check.status === 'verification-required'
        ? 'Prüfung nötig'
        : 'Erneut anmelden'
  return {
    chip: { state: 'needs-you', label },
    action: profileId && canOpen ? 'signin' : 'connect',
    profileId: profileId ?? undefined,
    blocking: true,
  }
}
