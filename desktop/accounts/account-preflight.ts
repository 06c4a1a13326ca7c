import type { WebContentsView } from 'electron'
import type { AccountCheck, AccountPreflight, AccountProfile } from '../../src/models/bridge/account-types.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import type { Finding, inspectAccount } from './account-inspection.ts'
import { ACCOUNT_ORIGINS } from './account-platforms.ts'
import type { AccountRegistry } from './account-registry.ts'
import { type CheckResults, checkOf, identityOf } from './account-results.ts'
import type { ProfileViews } from './account-views.ts'
import { type BackgroundTask, createBackgroundTask } from './background-task.ts'
import { waitForIdentity } from './identity-wait.ts'

const TIME_LIMIT_MS = 12_000
/** A page that is still building is reported as such, just before the time is up. */
const LAST_WORD_MS = 100
const CANCELLED = 'Kontovorprüfung abgebrochen.'
const NO_SESSION = 'Keine gespeicherte Anmeldung in diesem Kontoprofil.'
const FAILED = 'Kontoverbindung konnte im Hintergrund nicht geprüft werden.'
const TIMED_OUT = 'Kontoverbindung konnte innerhalb des Prüfzeitraums nicht bestätigt werden.'

export interface PreflightOptions {
  registry: AccountRegistry
  inspect: typeof inspectAccount
  load(view: WebContentsView, address: string): Promise<void>
  /** Whether the profile's login store holds a sign-in at all. */
  hasSession(profile: AccountProfile): Promise<boolean>
  views: ProfileViews
  onPreflight(snapshot: AccountPreflight): void
  now(): number
  preflightTimeoutMs?: number
}

interface Check extends BackgroundTask {
  profile: AccountProfile
  /** No newer check or change of the profile has made this one worthless. */
  isTrusted(): boolean
}

export interface Preflight {
  snapshot(workspaceId: string): Promise<AccountPreflight>
  /** Sends the brand's snapshot to the interface, with the last word on an account that is gone. */
  announce(workspaceId: string, gone?: AccountCheck): void
  start(request: JsonRecord & { canWarm?: () => boolean }): Promise<AccountPreflight>
  /** Of one brand, or of some profiles, or everything. */
  cancel(request?: JsonRecord): { workspaceId?: string; cancelled: true }
}

/** Looks after the brands' accounts on pages that nobody sees, one at a time, and gives way to everything else. */
export function createPreflight(options: PreflightOptions, results: CheckResults): Preflight {
  const { registry, views, inspect, load, hasSession, now, preflightTimeoutMs = TIME_LIMIT_MS } = options
  /** By profile id: queued or running. */
  const checks = new Map<string, Check>()
  let lastRun = Promise.resolve()

  async function snapshot(workspaceId: string): Promise<AccountPreflight> {
    const profiles = await registry.list({ workspaceId })
    return {
      workspaceId,
      revision: results.revision(),
      profiles: profiles.flatMap((profile) => results.recall(profile) ?? []),
      pendingProfileIds: profiles.map(({ id }) => id).filter((id) => checks.has(id)),
    }
  }

  function announce(workspaceId: string, gone?: AccountCheck): void {
    snapshot(workspaceId)
      .then((known) => options.onPreflight(gone ? { ...known, profiles: [...known.profiles, gone] } : known))
      .catch(() => {})
  }

  function queue(profile: AccountProfile, canWarm: () => boolean): void {
    const version = results.versionOf(profile.id)
    const isTrusted = () => results.versionOf(profile.id) === version
    const check = { profile, isTrusted, ...createBackgroundTask(() => isTrusted() && canWarm()) }
    checks.set(profile.id, check)
    results.noteChange()
    lastRun = lastRun.then(() => run(check)).catch(() => {})
  }

  async function run(check: Check): Promise<void> {
    const { profile, step } = check
    const remember = (found: Finding) => results.remember(profile, checkOf(profile, found))
    try {
      const mayBeSignedIn = await step(() => hasSession(profile).catch(() => true))
      const found: Finding = mayBeSignedIn
        ? await lookAtPage(check)
        : { status: 'login-required', error: NO_SESSION }
      const latest = await step(() => registry.get(profile.id))
      if (identityOf(latest) !== identityOf(profile)) return
      const { handle } = found
      if (latest.expectedHandle || !handle) return remember(found)
      // Its sign-in was cut off with the program, or its user never came back from it.
      const adopted = await step(() => registry.adopt(profile.id, handle))
      results.remember(adopted, checkOf(adopted, found))
    } catch (error) {
      // The page never came, as without the internet: that says nothing of the account, and it is asked for again.
      if (String((error as { code?: unknown } | null)?.code).startsWith('ERR_')) return
      const timedOut = check.stoppedBy() === TIMED_OUT && check.isTrusted()
      if (timedOut || check.isAllowed()) {
        remember({ status: 'verification-required', error: timedOut ? TIMED_OUT : FAILED })
      }
    } finally {
      if (checks.get(profile.id) === check) checks.delete(profile.id)
      results.noteChange()
      announce(profile.workspaceId)
    }
  }

  async function lookAtPage({ profile, step, stop }: Check): Promise<Finding> {
    const { platform, expectedHandle } = profile
    const timer = setTimeout(() => stop(TIMED_OUT), preflightTimeoutMs)
    const deadline = now() + preflightTimeoutMs - LAST_WORD_MS
    const view = views.createPreflightView(profile)
    const inspectPage = () => step(() => inspect(platform, view, expectedHandle))
    try {
      await step(() => load(view, `${ACCOUNT_ORIGINS[platform]}/`))
      return await step(() => waitForIdentity({ inspect: inspectPage, now, deadline }))
    } finally {
      clearTimeout(timer)
      views.disposePreflightView(view)
    }
  }

  return {
    snapshot,
    announce,

    async start({ workspaceId, profileIds, selectedProfiles, canWarm = () => true }) {
      const brand = brandOf(workspaceId)
      if (!canWarm()) return { ...(await snapshot(brand)), skipped: 'busy' }
      const profiles = await registry.list({ workspaceId: brand })
      for (const profile of chosenProfiles(profiles, { profileIds, selectedProfiles })) {
        if (!checks.has(profile.id) && !results.recall(profile)) queue(profile, canWarm)
      }
      return snapshot(brand)
    },

    cancel({ workspaceId, profileIds } = {}) {
      const brand = workspaceId ? String(workspaceId) : undefined
      for (const [id, { profile, stop }] of checks) {
        if (brand && brand !== profile.workspaceId) continue
        if (Array.isArray(profileIds) && !profileIds.includes(id)) continue
        stop(CANCELLED)
        results.distrust(id)
        checks.delete(id)
      }
      results.noteChange()
      if (!brand) return { cancelled: true }
      announce(brand)
      return { workspaceId: brand, cancelled: true }
    },
  }
}

/** A request that names no brand means the first one. */
export const brandOf = (workspaceId: unknown): string => (workspaceId ? String(workspaceId) : 'main')

/** The ones that were asked for, else each that is the only one of its platform. */
function chosenProfiles(
  profiles: readonly AccountProfile[],
  { profileIds, selectedProfiles }: JsonRecord,
): AccountProfile[] {
  const selected = isRecord(selectedProfiles) ? Object.values(selectedProfiles).filter(Boolean) : []
  const wanted: unknown[] = Array.isArray(profileIds) ? profileIds : selected
  if (Array.isArray(profileIds) || wanted.length > 0) return profiles.filter(({ id }) => wanted.includes(id))
  return profiles.filter(
    ({ platform }) => profiles.filter((other) => other.platform === platform).length === 1,
  )
}
