import { useCallback, useEffect, useRef, useState } from 'react'
import {
  type AccountChoice,
  type AccountStatuses,
  isProfileOf,
  mergePreflightStatuses,
  type PreflightNews,
  selectedPreflightProfiles,
} from '../../clients/account-preflight-client.ts'
import { requestAutopilotCheck } from '../../clients/autopilot-client.ts'
import { desktopBridge, type PageBridge } from '../../clients/desktop-bridge.ts'
import type { AccountPlatform, AccountProfile } from '../../models/bridge/account-types.ts'
import { accountHandle } from '../../models/publishing/account-handle.ts'
import { openAccountPage } from './open-account-page.ts'

/** A check that could not start, or was stopped, is asked for again after this long. */
const ASK_AGAIN_MS = 4000
/** A phone asks its computer for news after this long: each question is stored there. */
const LISTEN_MS = 10_000
/** Longer than a slow page takes for each of the accounts. */
const MOST_ASKS = 7
const UNREACHED =
  'Deine Konten sind gerade nicht erreichbar. Prüfe deine Internetverbindung – danach geht es von selbst weiter.'

interface AccountProfilesOptions {
  workspaceId: string
  /** Nothing is loaded or checked before. */
  open: boolean
  /** The platforms whose accounts matter now. */
  platforms: readonly AccountPlatform[]
  /** The profile in use, by platform. May depend on the accounts that are there. */
  choice: AccountChoice | ((profiles: readonly AccountProfile[]) => AccountChoice)
  /** No check begins meanwhile. */
  busy?: boolean
}

export interface AccountProfiles {
  profiles: readonly AccountProfile[]
  statuses: AccountStatuses
  /** These are being checked in the background. */
  checking: readonly string[]
  loading: boolean
  error: string
  /** Reads the profiles anew. */
  reload: () => Promise<void>
  /** Looks at one account now, whatever is known of it; `fresh` where its page may be old. */
  check: (profileId: string, options?: { fresh?: boolean }) => Promise<void>
  /** Shows the account's own page; it is looked at again when the user comes back. */
  openPage: (profileId: string) => Promise<void>
  /** Takes over a result that came another way. */
  takeOver: (news: PreflightNews) => void
}

const canManage = (desktop: PageBridge | undefined) =>
  Boolean(desktop?.listAccountProfiles && desktop.inspectAccountProfile)

/** Its user looks at an account's page, or a post goes out there. */
async function areAccountsInUse(desktop: PageBridge): Promise<boolean> {
  const [isSending, state] = await Promise.all([desktop.isPublicationActive?.(), desktop.getState?.()])
  return Boolean(isSending || state?.browserVisible)
}

const isAboutKnown = ({ profile, profiles = [] }: PreflightNews, known: readonly AccountProfile[]) =>
  (profile ? [profile] : profiles).every(
    ({ profileId, expectedHandle, status }) =>
      status !== 'disconnected' &&
      known.some(
        ({ id, ...own }) =>
          id === profileId && accountHandle(own.expectedHandle) === accountHandle(expectedHandle),
      ),
  )

const messageOf = (error: unknown, otherwise: string) =>
  (error instanceof Error && error.message) || otherwise

/** The brand's platform accounts, and who is signed in to those in use. */
export function useAccountProfiles({
  workspaceId,
  open,
  platforms,
  choice,
  busy = false,
}: AccountProfilesOptions): AccountProfiles {
  const [profiles, setProfiles] = useState<readonly AccountProfile[]>([])
  const [statuses, setStatuses] = useState<AccountStatuses>({})
  const [checking, setChecking] = useState<readonly string[]>([])
  const [loading, setLoading] = useState(true)
  const [error, setError] = useState('')
  /** Loads are counted as they are asked for; `shown` is the latest whose answer counts. */
  const known = useRef({ workspaceId, profiles, revision: -1, load: 0, shown: 0 })
  const openedPage = useRef('')
  /** As last seen by anybody here: whoever begins to watch after the user is back still learns of it. */
  const wasVisible = useRef(false)
  if (known.current.workspaceId !== workspaceId) {
    const { load } = known.current
    known.current = { workspaceId, profiles: [], revision: -1, load, shown: load }
  }

  const reload = useCallback(async () => {
    const desktop = desktopBridge()
    if (!desktop?.listAccountProfiles) return
    const load = ++known.current.load
    const answer = await desktop.listAccountProfiles({ workspaceId })
    // Whoever waits for this answer needs it, also when somebody else has asked again since.
    if (load <= known.current.shown) return
    known.current.shown = load
    const own = answer.profiles.filter((profile) => isProfileOf(profile, workspaceId))
    known.current.profiles = own
    setProfiles(own)
  }, [workspaceId])

  const takeOver = useCallback(
    (news: PreflightNews) => {
      const { current } = known
      if (current.workspaceId !== workspaceId || (news.workspaceId && news.workspaceId !== workspaceId))
        return
      if (news.revision !== undefined && news.revision < current.revision) return
      current.revision = news.revision ?? current.revision
      const merge = () =>
        setStatuses((last) => mergePreflightStatuses(last, news, current.profiles, workspaceId))
      merge()
      // A new account, one that has got its name from whoever signed in, or one that was removed.
      if (!isAboutKnown(news, current.profiles)) void reload().then(merge, () => {})
      const { pendingProfileIds, profile } = news
      setChecking((last) => pendingProfileIds ?? last.filter((id) => id !== profile?.profileId))
    },
    [workspaceId, reload],
  )

  const check = useCallback(
    async (profileId: string, options?: { fresh?: boolean }) => {
      const found = await desktopBridge()?.inspectAccountProfile?.({ profileId, workspaceId, ...options })
      // An account that signs in for the first time gives its profile its name.
      const isNamed = known.current.profiles.some(
        ({ id, expectedHandle }) => id === profileId && expectedHandle,
      )
      if (!isNamed) await reload()
      if (found) takeOver({ profile: found })
      // Posts may have waited for this account.
      if (found?.status === 'connected') requestAutopilotCheck()
    },
    [workspaceId, reload, takeOver],
  )

  const openPage = useCallback(
    async (profileId: string) => {
      openedPage.current = profileId
      const desktop = desktopBridge()
      const found = await openAccountPage({ profileId, workspaceId })
      await reload()
      if (found) takeOver({ profile: found })
      const state = await desktop?.getState?.()
      if (state?.browserVisible) wasVisible.current = true
      if (!state || state.browserVisible || openedPage.current !== profileId) return
      // Its user was back before anybody watched for that.
      openedPage.current = ''
      await check(profileId)
    },
    [workspaceId, reload, takeOver, check],
  )

  useEffect(() => {
    setProfiles([])
    setStatuses({})
    setChecking([])
    setError('')
    if (!open || !canManage(desktopBridge())) return setLoading(false)
    let current = true
    let timer: ReturnType<typeof setTimeout> | undefined
    setLoading(true)
    const desktop = desktopBridge()
    const stop = desktop?.onAccountPreflight?.(takeOver)
    async function load(): Promise<void> {
      try {
        // Together, because a phone waits for the computer each time. Without it, each account is checked anew.
        const known = desktop?.getAccountPreflight?.({ workspaceId }).catch(() => undefined)
        const [snapshot] = await Promise.all([known, reload()])
        if (!current) return
        if (snapshot) takeOver(snapshot)
        setError('')
      } catch (failure) {
        if (!current) return
        setError(messageOf(failure, 'Konten konnten nicht geladen werden.'))
        timer = setTimeout(load, ASK_AGAIN_MS)
      }
      setLoading(false)
    }
    /** Nobody tells a phone that its person has signed in on the computer. */
    async function listen(): Promise<void> {
      const news = await desktop?.getAccountPreflight?.({ workspaceId }).catch(() => undefined)
      if (!current) return
      if (news && news.revision !== known.current.revision) {
        // Asked for one after the other, the last answer is the newest: a program that was opened anew counts from zero.
        known.current.revision = -1
        takeOver(news)
      }
      ear = setTimeout(listen, LISTEN_MS)
    }
    let ear = stop ? undefined : setTimeout(listen, LISTEN_MS)
    void load()
    return () => {
      current = false
      clearTimeout(timer)
      clearTimeout(ear)
      known.current.shown = known.current.load
      stop?.()
    }
  }, [open, workspaceId, reload, takeOver])

  const chosen = typeof choice === 'function' ? choice(profiles) : choice
  const inUse = selectedPreflightProfiles(profiles, workspaceId, chosen).filter((id) =>
    platforms.some((platform) =>
      profiles.some((profile) => profile.id === id && profile.platform === platform),
    ),
  )
  const unknown = inUse.filter((id) => !statuses[id]).join()
  /** They were asked for again and again, and their pages never came: a network may also lead nowhere. */
  const [unreached, setUnreached] = useState('')
  useEffect(() => {
    if (!open || busy || !unknown) return
    const profileIds = unknown.split(',')
    let timer: ReturnType<typeof setTimeout> | undefined
    let current = true
    let asks = 0
    async function ask(): Promise<void> {
      const desktop = desktopBridge()
      // Nobody was on their pages just now, and one may show a post whose result is unclear.
      const lookAtEach = () => Promise.all(profileIds.map((id) => check(id, { fresh: true })))
      try {
        // Without news from the computer, as on the phone, each account is asked for by itself.
        if (desktop?.preflightAccounts && desktop.onAccountPreflight) {
          const snapshot = await desktop.preflightAccounts({ workspaceId, profileIds })
          if (current) takeOver(snapshot)
          const mustWait = Boolean(snapshot.skipped) && (await areAccountsInUse(desktop))
          // A search keeps hidden checks from their turn, too, and may take long: nobody's post waits for that.
          if (snapshot.skipped && !mustWait && current) await lookAtEach().catch(() => {})
          asks = mustWait ? 0 : asks + 1
          if (current) setUnreached(asks > MOST_ASKS ? unknown : '')
        } else await lookAtEach()
        if (current) setError('')
      } catch (failure) {
        if (current) setError(messageOf(failure, 'Wir prüfen die Konten beim nächsten Öffnen erneut.'))
      }
      if (current) timer = setTimeout(ask, ASK_AGAIN_MS)
    }
    void ask()
    return () => {
      current = false
      clearTimeout(timer)
    }
  }, [open, busy, unknown, workspaceId, takeOver, check])

  const shown = inUse.join()
  const canReturn = open && profiles.length > 0
  useEffect(() => {
    const desktop = desktopBridge()
    if (!canReturn || !desktop?.getState || !desktop.onBrowserStateChanged) return
    let current = true
    // Whoever comes back from an account's page may have signed in there.
    async function look(): Promise<void> {
      const state = await desktop?.getState?.()
      if (!current || !state) return
      const isBack = wasVisible.current && !state.browserVisible
      wasVisible.current = state.browserVisible
      if (!isBack) return
      const profileIds = new Set([openedPage.current, ...shown.split(',')])
      openedPage.current = ''
      for (const profileId of profileIds) if (profileId) await check(profileId)
    }
    const lookQuietly = () => void look().catch(() => {})
    lookQuietly()
    const stop = desktop.onBrowserStateChanged(lookQuietly)
    return () => {
      current = false
      stop()
    }
  }, [canReturn, shown, check])

  // Until then, every check ends without a result.
  const isCutOff = unknown !== '' && (unreached === unknown || !navigator.onLine)
  const problem = error || (isCutOff ? UNREACHED : '')
  return { profiles, statuses, checking, loading, error: problem, reload, check, openPage, takeOver }
}
