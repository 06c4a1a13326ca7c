/*
 * Runs the account hook against a faked `vazuvedDesktop` bridge and watches the status or error
 * that comes out. Each test puts a whole new bridge in place, and which functions it has decides
 * the path: with `onAccountPreflight` the hook takes the computer's way, without it the phone's.
 * The state behind a bridge lives in variables of the test, so changing one changes the next
 * answer. Tests of waiting fake only `setTimeout` and `clearTimeout`, so that promises and dates
 * go on as usual.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render, renderHook } from 'vitest-browser-react'
import { useToastStack } from '../../kit/toast-stack.ts'
import type { AccountPlatform } from '../../models/bridge/account-types.ts'
import { ACCOUNT_IS_OPEN } from './open-account-page.ts'
import { useAccountProfiles } from './use-account-profiles.ts'

const workspaceId = 'main'
/**
 * The empty `expectedHandle` makes it an account that nobody has signed in to yet: `check` then
 * reads the profiles again before it takes over a result.
 */
const profile = { id: 'p1', workspaceId, platform: 'tiktok', expectedHandle: '' }

function Account({ platforms = ['tiktok'] }: { platforms?: AccountPlatform[] }) {
  // The button shows the status of `p1` and opens its page, so one element is enough both to act
  // and to look.
  const { statuses, openPage } = useAccountProfiles({
    workspaceId,
    open: true,
    platforms,
    choice: {},
  })
  return (
    <button type="button" onClick={() => openPage('p1')}>
      {statuses.p1?.status ?? 'unknown'}
    </button>
  )
}

/** A desktop program whose user signs in on the page of a new account. */
function signingIn(isPageVisible: () => boolean): void {
  const look = (status: string) => ({
    profileId: 'p1',
    status,
    handle: '',
    checkedAt: new Date().toISOString(),
  })
  // The list is empty until the page is opened, so the hook has to read the profiles again after
  // opening to know `p1` at all.
  let isMade = false
  vi.stubGlobal('vazuvedDesktop', {
    listAccountProfiles: async () => ({ profiles: isMade ? [profile] : [] }),
    openAccountProfile: async () => {
      isMade = true
      return look('login-required')
    },
    inspectAccountProfile: async () => look('connected'),
    preflightAccounts: async () => ({ workspaceId, profiles: [] }),
    onAccountPreflight: () => () => {},
    // This never calls back. A return from the page can be found only by the hook's own question
    // to `getState`.
    onBrowserStateChanged: () => () => {},
    getState: async () => ({ browserVisible: isPageVisible() }),
  })
}

test('whoever signs in and is back before the page has loaded is found signed in', async () => {
  // The page is already hidden when `openPage` asks for the state. No change from visible to
  // hidden will ever be seen, so `openPage` itself has to check the account again, which turns
  // `login-required` into `connected`.
  signingIn(() => false)
  await render(<Account />)
  await page.getByRole('button').click()
  await expect.element(page.getByRole('button')).toHaveTextContent('connected')
})

test('whoever comes back while the accounts in use change is found signed in', async () => {
  let isVisible = true
  signingIn(() => isVisible)
  // With only Instagram in use, the TikTok account `p1` is not among the watched ones. The new
  // platforms then make the effect that watches for the return start over, and it must still know
  // that the page was visible before.
  const { rerender } = await render(<Account platforms={['instagram']} />)
  await page.getByRole('button').click()
  await expect.element(page.getByRole('button')).toHaveTextContent('login-required')
  isVisible = false
  await rerender(<Account />)
  await expect.element(page.getByRole('button')).toHaveTextContent('connected')
})

test('a first sign-in counts also when the accounts are read again meanwhile', async () => {
  let name = ''
  vi.stubGlobal('vazuvedDesktop', {
    listAccountProfiles: async () => {
      // The name is read before the wait, so each answer tells what was true when it was asked
      // for, not when it arrives.
      const profiles = [{ ...profile, expectedHandle: name }]
      await new Promise((done) => setTimeout(done, 50))
      return { profiles }
    },
    inspectAccountProfile: async () => {
      name = 'loma'
      const checkedAt = new Date().toISOString()
      return { profileId: 'p1', status: 'connected', handle: name, expectedHandle: name, checkedAt }
    },
  })
  // No platform matters here, so no check begins by itself and the one below is the only one.
  const { result } = await renderHook(() =>
    useAccountProfiles({ workspaceId, open: true, platforms: [], choice: {} }),
  )
  const looking = result.current.check('p1')
  // The check asks for the profiles at about 0 ms and gets them at about 50 ms. At 30 ms a later
  // read begins, which ends at about 80 ms. The earlier answer must still count, because the check
  // merges its result with the profiles from it.
  await new Promise((done) => setTimeout(done, 30))
  await Promise.all([looking, result.current.reload()])
  await expect.poll(() => result.current.statuses.p1?.status).toBe('connected')
})

test('a phone finds an account signed in whose own page still shows an unclear post', async () => {
  vi.stubGlobal('vazuvedDesktop', {
    listAccountProfiles: async () => ({ profiles: [{ ...profile, expectedHandle: 'loma' }] }),
    inspectAccountProfile: async ({ fresh }: { fresh?: boolean }) => {
      // Only a check with `fresh` gives `connected`. The one that the hook starts by itself must
      // therefore send it.
      const found = fresh ? { status: 'connected' } : { status: 'verification-required', isUnclear: true }
      return { profileId: 'p1', expectedHandle: 'loma', checkedAt: new Date().toISOString(), ...found }
    },
    // Without `onAccountPreflight`: phones get no news of their computer's checks.
    preflightAccounts: async () => ({ workspaceId, profiles: [] }),
  })
  await render(<Account />)
  await expect.element(page.getByRole('button')).toHaveTextContent('connected')
})

test('a phone says that the page of an account opens on its computer', async () => {
  vi.stubGlobal('vazuvedDesktop', {
    __mobileAccessShim: true,
    listAccountProfiles: async () => ({ profiles: [profile] }),
    inspectAccountProfile: async () => undefined,
    openAccountProfile: async () => undefined,
    // The page stays visible, so `openPage` stops after the message and does not look at the
    // account again.
    getState: async () => ({ browserVisible: true }),
  })
  await render(<Account />)
  const { result } = await renderHook(() => useToastStack(false))
  await page.getByRole('button').click()
  await expect.poll(() => result.current.map(({ message }) => message)).toEqual([ACCOUNT_IS_OPEN])
})

test.each([
  { place: 'on the computer', revision: 8 },
  // It counts from the beginning.
  { place: 'on a program that was opened anew', revision: 2 },
])('a phone hears that its person has signed in $place', async ({ revision }) => {
  // The phone's question comes after 10 seconds, which the test skips below instead of waiting.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const found = { profileId: 'p1', status: 'login-required', expectedHandle: 'loma' }
  // Both objects are spread anew into each answer, so changing them later changes what the phone
  // hears next.
  const known = { workspaceId, revision: 7, pendingProfileIds: [] }
  vi.stubGlobal('vazuvedDesktop', {
    listAccountProfiles: async () => ({ profiles: [{ ...profile, expectedHandle: 'loma' }] }),
    inspectAccountProfile: async () => undefined,
    getAccountPreflight: async () => ({
      ...known,
      profiles: [{ ...found, checkedAt: new Date().toISOString() }],
    }),
  })
  const options = { workspaceId, open: true, platforms: ['tiktok'], choice: {} } as const
  const { result } = await renderHook(() => useAccountProfiles(options))
  await vi.waitFor(() => expect(result.current.statuses.p1?.status).toBe('login-required'))
  Object.assign(found, { status: 'connected' })
  // From 7, an 8 is plainly newer. A 2 would be dropped by `takeOver` as older, so the hook has to
  // forget its 7 before it hands the news on.
  known.revision = revision
  await vi.advanceTimersByTimeAsync(10_000)
  vi.useRealTimers()
  await expect.poll(() => result.current.statuses.p1?.status).toBe('connected')
})

test('without internet, accounts that nobody has checked yet say so until it is back', async () => {
  vi.stubGlobal('vazuvedDesktop', {
    listAccountProfiles: async () => ({ profiles: [profile] }),
    inspectAccountProfile: async () => undefined,
  })
  const onLine = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  const options = { workspaceId, open: true, platforms: ['tiktok'], choice: {} } as const
  const { result, rerender } = await renderHook(() => useAccountProfiles(options))
  await expect.poll(() => result.current.error).toContain('Internetverbindung')
  onLine.mockReturnValue(true)
  // The hook reads `navigator.onLine` while it renders and listens to no event for it, so a render
  // is needed to see the change.
  await rerender()
  expect(result.current.error).toBe('')
})

test('accounts whose pages never come say so, though the computer has a network', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // No profile and no `skipped`: each ask ends properly, counts, and leaves `p1` without a status.
  const snapshot = { workspaceId, profiles: [], pendingProfileIds: [] }
  const preflightAccounts = vi.fn(async () => snapshot)
  vi.stubGlobal('vazuvedDesktop', {
    listAccountProfiles: async () => ({ profiles: [profile] }),
    inspectAccountProfile: async () => undefined,
    getAccountPreflight: async () => snapshot,
    preflightAccounts,
    onAccountPreflight: () => () => {},
  })
  const options = { workspaceId, open: true, platforms: ['tiktok'], choice: {} } as const
  const { result } = await renderHook(() => useAccountProfiles(options))
  await vi.waitFor(() => expect(preflightAccounts).toHaveBeenCalled())
  expect(result.current.error).toBe('')
  // The asks come every 4 seconds and more than 7 are needed, so the eighth, after about 28
  // seconds, brings the message. A minute leaves plenty of room.
  await vi.advanceTimersByTimeAsync(60_000)
  vi.useRealTimers()
  await expect.poll(() => result.current.error).toContain('Internetverbindung')
})

test.each([
  { what: 'a search', uses: {}, status: 'connected' },
  { what: 'another post', uses: { isPublicationActive: async () => true }, status: 'not looked at' },
  { what: 'a sign-in', uses: { getState: async () => ({ browserVisible: true }) }, status: 'not looked at' },
])('during $what, an account that a post needs is $status', async ({ uses, status }) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // Every preflight is turned away. Whether the account is looked at by itself then depends on
  // `isPublicationActive` and `getState`, which only the rows of the table add.
  const preflightAccounts = vi.fn(async () => ({ workspaceId, profiles: [], skipped: 'busy' }))
  vi.stubGlobal('vazuvedDesktop', {
    listAccountProfiles: async () => ({ profiles: [{ ...profile, expectedHandle: 'loma' }] }),
    inspectAccountProfile: async () => ({
      ...{ profileId: 'p1', status: 'connected', expectedHandle: 'loma' },
      checkedAt: new Date().toISOString(),
    }),
    preflightAccounts,
    onAccountPreflight: () => () => {},
    ...uses,
  })
  const options = { workspaceId, open: true, platforms: ['tiktok'], choice: {} } as const
  const { result } = await renderHook(() => useAccountProfiles(options))
  await vi.waitFor(() => expect(preflightAccounts).toHaveBeenCalled())
  // Long enough for a second ask after 4 seconds. Without this time, `not looked at` would hold
  // simply because nothing had happened yet.
  await vi.advanceTimersByTimeAsync(5000)
  vi.useRealTimers()
  await expect.poll(() => result.current.statuses.p1?.status ?? 'not looked at').toBe(status)
})
