import type { WebContentsView } from 'electron'
import type { AccountCheck, AccountProfile } from '../../src/models/bridge/account-types.ts'
import type { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { parseWebAddress } from '../../src/models/core/web-address.ts'
import type { AccountController } from '../parts.ts'
import { isBlank } from '../window/addresses.ts'
import { addressOf, livePage } from '../window/page-tools.ts'
import { type Finding, NO_ANSWER } from './account-inspection.ts'
import {
  ACCOUNT_LOGIN_URLS,
  ACCOUNT_ORIGINS,
  accountOrigin,
  isSignInOrCheck,
  normalizeHandle,
  validPlatform,
} from './account-platforms.ts'
import { brandOf, createPreflight, type PreflightOptions } from './account-preflight.ts'
import { checkOf, createCheckResults } from './account-results.ts'
import { isInconclusive, waitForIdentity } from './identity-wait.ts'

const HYDRATION_LIMIT_MS = 12_000

interface ControllerOptions extends PreflightOptions {
  /** Brings a view to the front of the window. */
  setVisible(view: WebContentsView, key: string): void
  hydrationTimeoutMs?: number
}

/** The one place where account profiles meet their views. */
export function createAccountController(options: ControllerOptions): AccountController {
  const { registry, views, inspect, load, hasSession, now, hydrationTimeoutMs = HYDRATION_LIMIT_MS } = options
  const results = createCheckResults(now)
  const preflight = createPreflight(options, results)
  /** By profile id: on its way to the account's own view. */
  const loads = new Map<string, Promise<void>>()
  /** By profile id, with the version of the results that each began with. */
  const looks = new Map<string, { version: number; isFresh: boolean; check: Promise<AccountCheck> }>()
  /** Which profile the user saw last; to be checked when they have left it. */
  let opened: AccountProfile | undefined

  /** Whoever removes an account and connects it again has the same account, in another profile. */
  async function reconnected(target: JsonRecord): Promise<AccountProfile | undefined> {
    const { profileId, platform, workspaceId = 'main' } = target
    const handle = normalizeHandle(target.expectedHandle)
    if (!handle) return undefined
    const same = (await registry.list({ workspaceId })).filter(
      (profile) => profile.platform === platform && profile.expectedHandle === handle,
    )
    // Its earlier login may belong to another account by now.
    return same.find(({ id }) => id === profileId) ?? same[0]
  }

  async function getProfile(target: unknown): Promise<AccountProfile> {
    const request: JsonRecord = isRecord(target) ? target : { platform: target }
    const { profileId, platform, workspaceId } = request
    if (typeof profileId === 'string') {
      const profile = (await reconnected(request)) ?? (await registry.get(profileId))
      if (workspaceId && workspaceId !== profile.workspaceId) {
        throw new Error('Das Konto gehört zu einer anderen Marke.')
      }
      return profile
    }
    if (!validPlatform(platform)) throw new Error('Ein profileId ist erforderlich.')
    const candidates = (await registry.list({ workspaceId })).filter((known) => known.platform === platform)
    const legacy = candidates.find((profile) => profile.legacy)
    const profile = legacy ?? (isRecord(target) ? candidates[0] : undefined)
    if (!profile) throw new Error('Kontoprofil nicht gefunden.')
    return profile
  }

  /** What was known of the profile no longer counts, nor what is being found out. */
  function invalidate({ id, workspaceId }: AccountProfile): void {
    preflight.cancel({ workspaceId, profileIds: [id] })
    results.distrust(id)
    results.forget(id)
  }

  function show(profile: AccountProfile): WebContentsView {
    opened = profile
    invalidate(profile)
    const view = views.viewOf(profile)
    options.setVisible(view, profile.id)
    return view
  }

  /** Shows the account as its user left it, and whether they can go on there. */
  function reopen(profile: AccountProfile): { view: WebContentsView; isThere: boolean } {
    const isSignedOut = results.recall(profile)?.status === 'login-required'
    const view = show(profile)
    const address = addressOf(view)
    const path = parseWebAddress(address)?.pathname ?? ''
    // Whoever has left the sign-in finds it again, not the start page that was, or still is, looked at since.
    const hasLeft = isSignedOut ? !isSignInOrCheck(address) : !profile.expectedHandle && path === '/'
    return { view, isThere: !hasLeft && accountOrigin(profile.platform, address) }
  }

  function open({ id }: AccountProfile, view: WebContentsView, address: string): Promise<void> {
    const loading = load(view, address).finally(() => {
      if (loads.get(id) === loading) loads.delete(id)
    })
    loads.set(id, loading)
    return loading
  }

  /** A check that finds the view still empty waits for what its user, or another check, has opened there. */
  async function fillView(profile: AccountProfile, view: WebContentsView): Promise<void> {
    if (!isBlank(addressOf(view))) return
    await (loads.get(profile.id) ?? open(profile, view, `${ACCOUNT_ORIGINS[profile.platform]}/`))
  }

  function identify({ platform, expectedHandle }: AccountProfile, view: WebContentsView): Promise<Finding> {
    return waitForIdentity({
      inspect: () => inspect(platform, view, expectedHandle),
      now,
      deadline: now() + hydrationTimeoutMs,
      isFinal: () => isSignInOrCheck(addressOf(view)),
    })
  }

  /** Keeps the result, unless it says nothing or something newer has happened since the given version. */
  function settle(profile: AccountProfile, found: Finding, version: number): AccountCheck {
    const check = checkOf(profile, found)
    const isUnclear = isInconclusive(found)
    // A page that was taken away, or that took its time, knows less than whoever has looked since.
    if (isUnclear || results.versionOf(profile.id) !== version) {
      return results.recall(profile) ?? (isUnclear ? { ...check, isUnclear } : check)
    }
    results.remember(profile, check)
    // Whoever looked at an account for a reason of its own has found it out for everybody.
    preflight.announce(profile.workspaceId)
    return check
  }

  /** Whoever asks for an account by name learns that it is not connected any more. */
  function notConnected(target: unknown): AccountCheck {
    const { profileId, workspaceId = 'main', platform, expectedHandle } = recordOf(target)
    const asked = { profileId, workspaceId, platform, expectedHandle } as AccountCheck
    return { ...asked, status: 'disconnected', handle: null, checkedAt: new Date().toISOString() }
  }

  async function inspectNow(target: unknown): Promise<AccountCheck> {
    const profile = await getProfile(target).catch((error) => {
      if ((error as AppError).code === 'account-missing' && recordOf(target).expectedHandle) return undefined
      throw error
    })
    if (!profile) return notConnected(target)
    const running = looks.get(profile.id)
    const isFresh = recordOf(target).fresh === true
    const isEnough = running && (running.isFresh || !isFresh)
    // The page of an account that its user has left is given up with the first answer.
    if (isEnough && running.version === results.versionOf(profile.id)) return running.check
    invalidate(profile)
    const version = results.versionOf(profile.id)
    const look = { version, isFresh, check: isFresh ? lookAnew(profile, version) : lookAt(profile, version) }
    looks.set(profile.id, look)
    try {
      return await look.check
    } finally {
      if (looks.get(profile.id) === look) looks.delete(profile.id)
    }
  }

  async function lookAt(profile: AccountProfile, version: number): Promise<AccountCheck> {
    const view = views.viewOf(profile)
    await fillView(profile, view)
    const found = await identify(profile, view)
    // Its own page may be gone by now, load for a minute, or be a composer, which doesn't say whose it is.
    const saysNothing = livePage(view) !== undefined && (isInconclusive(found) || found.error === NO_ANSWER)
    return saysNothing ? lookAnew(profile, version) : adopt(profile, found, version)
  }

  /** The account's own page may be days old, or hold a post that its user is working on. */
  async function lookAnew(profile: AccountProfile, version: number): Promise<AccountCheck> {
    // Whoever goes on with a new login that was left doesn't wait for a page to say that nobody is there.
    const isUnused = !profile.expectedHandle && !(await hasSession(profile).catch(() => true))
    if (isUnused) return settle(profile, { status: 'login-required' }, version)
    const view = views.createPreflightView(profile)
    try {
      await load(view, `${ACCOUNT_ORIGINS[profile.platform]}/`)
      return await adopt(profile, await identify(profile, view), version)
    } finally {
      views.disposePreflightView(view)
    }
  }

  async function adopt(profile: AccountProfile, found: Finding, version: number): Promise<AccountCheck> {
    const latest = await registry.get(profile.id)
    if (!found.handle || latest.expectedHandle) return settle(latest, found, version)
    // A new profile belongs to whoever signs in first.
    const adopted = await registry.adopt(profile.id, found.handle)
    invalidate(adopted)
    return settle(adopted, found, results.versionOf(profile.id))
  }

  return {
    getProfile,
    inspectAccount: inspectNow,
    getAccountPreflight: ({ workspaceId } = {}) => preflight.snapshot(brandOf(workspaceId)),
    preflightAccounts: preflight.start,
    cancelAccountPreflight: preflight.cancel,
    listAccountProfiles: registry.list,
    addAccountProfile: registry.add,
    retireView: views.scheduleAccountViewRetirement,

    async openAccount(target) {
      const profile = await getProfile(target)
      const { view, isThere } = reopen(profile)
      const version = results.versionOf(profile.id)
      if (!isThere) await open(profile, view, ACCOUNT_LOGIN_URLS[profile.platform])
      const check = settle(profile, await identify(profile, view), version)
      return check.isUnclear ? inspectNow({ profileId: profile.id, fresh: true }) : check
    },

    async openAccountPage(target, address, { keep = false } = {}) {
      const profile = await getProfile(target)
      const { id: profileId, workspaceId, platform } = profile
      if (!accountOrigin(platform, address)) {
        throw new Error('Diese Seite ist für das Konto nicht erlaubt.')
      }
      const { view, isThere } = reopen(profile)
      // The user sees for themselves when a page does not come.
      if (!keep || !isThere) await open(profile, view, address).catch(() => {})
      return { profileId, workspaceId, platform }
    },

    async getAccounts(request) {
      const profiles: AccountCheck[] = []
      for (const { id: profileId } of await registry.list(request)) {
        profiles.push(await inspectNow({ profileId }))
      }
      return { profiles }
    },

    async adoptAccountProfile({ profileId, handle, workspaceId }) {
      const profile = await getProfile({ profileId, workspaceId })
      invalidate(profile)
      await registry.adopt(profile.id, handle)
      return inspectNow({ profileId, workspaceId })
    },

    async removeAccountProfile(profileId) {
      const profile = await getProfile({ profileId })
      invalidate(profile)
      const removed = await registry.remove(profile.id)
      if (opened?.id === removed.id) opened = undefined
      // An open page would go on writing to the login that is about to be cleared.
      views.closeViewOf(removed)
      preflight.announce(removed.workspaceId, checkOf(removed, { status: 'disconnected' }))
      return removed
    },

    async resolveForPublication(target) {
      const profile = await getProfile(target)
      preflight.cancel()
      views.viewOf(profile)
      return profile
    },

    recheckOpened(inFront) {
      const profileId = opened?.id ?? inFront
      if (!profileId) return null
      // A page that was only brought to its user may hold a post, and doesn't say whose it is.
      const look = inspectNow({ profileId, fresh: !opened })
      opened = undefined
      return look.catch(() => null)
    },

    async getAccountWarmup(request) {
      const { id: profileId, workspaceId, platform, warmup = null } = await getProfile(request)
      if (platform !== 'tiktok') throw new Error('Das Aufwärmen gibt es nur für TikTok.')
      return { profileId, workspaceId, warmup }
    },

    async updateAccountWarmup({ profileId, workspaceId, ...update }) {
      const profile = await getProfile({ profileId, workspaceId })
      const { warmup = null } = await registry.updateWarmup(profile.id, update)
      return { profileId: profile.id, workspaceId: profile.workspaceId, warmup }
    },

    partitions: async () => (await registry.list()).map(({ partition }) => partition),
  }
}
