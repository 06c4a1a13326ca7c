/*
 * Runs the account controller against real Electron views and login stores, with test pages whose
 * behaviour is set for each handle through `platforms.treatments`. `beforeEach` builds a new
 * folder, hidden window, view stack and controller and puts them into the variables below, which
 * the helpers read when called. A typical test leaves a login with `signedIn`, sets a treatment,
 * asks the controller, and then compares the answer with what `getAccountPreflight` remembers or
 * what the window holds. A treatment has to be set before the page it is meant for loads, since a
 * loaded page stays as it came. A controller with other options has to be opened before its first
 * use in a test, because the helpers go to whichever is current.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { BaseWindow, session, WebContentsView } from 'electron'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { AccountPreflight, AccountProfile } from '../../src/models/bridge/account-types.ts'
import { type AccountPages, startAccountPages } from '../../tests/support/account-pages.ts'
import { openStandin } from '../../tests/support/open-standin.ts'
import type { AccountController, Parts } from '../parts.ts'
import { program } from '../standin/program.ts'
import { session as loginStores } from '../standin/session.ts'
import { createViewStack, type ViewStack } from '../window/view-stack.ts'
import { createAccountController } from './account-controller.ts'
import { hasSessionCookie, inspectAccount } from './account-inspection.ts'
import type { PreflightOptions } from './account-preflight.ts'
import { createAccountRegistry } from './account-registry.ts'
import { createProfileViews, loadAccountPage } from './account-views.ts'

openStandin()

let platforms: AccountPages
let folder: string
let window: BaseWindow
let appView: WebContentsView
let stack: ViewStack
let accounts: AccountController
let parts: Parts
/**
 * Everything `onPreflight` reported, oldest first, so the last entry is the present state.
 */
let snapshots: AccountPreflight[]
/**
 * Added to the real time in the controller's `now`, so that a test can let remembered results grow
 * old without waiting.
 */
let clockAheadMs: number

beforeAll(async () => {
  platforms = await startAccountPages()
  // `beforeAll` runs ahead of every `beforeEach`, so the switches are in place before the first
  // window or view exists.
  program.switches.push(...platforms.switches)
})
afterAll(() => platforms.close())

/** In the background it waits for a page as long as in the program, unless a test is about one that never comes. */
function openController(
  options: Partial<Pick<PreflightOptions, 'preflightTimeoutMs' | 'inspect' | 'load'>> & {
    /**
     * Limits how long `identify` waits for a page to name its account. The options are spread last
     * below, so a value given here replaces the 600 ms.
     */
    hydrationTimeoutMs?: number
  } = {},
): void {
  // A second call within a test replaces the controller but keeps the folder and the stack: the
  // new one reads the same profile file and has none of the earlier results in memory.
  accounts = createAccountController({
    registry: createAccountRegistry({ filePath: join(folder, 'account-profiles.json') }),
    views: createProfileViews({ window, appView, stack, parts }),
    inspect: inspectAccount,
    load: loadAccountPage,
    // Asked in `lookAnew` for a profile without an expected handle: with no session cookie in its
    // partition the answer is given without loading a page.
    hasSession: (profile) => hasSessionCookie(profile, (partition) => session.fromPartition(partition)),
    setVisible: stack.setShownView,
    onPreflight: (snapshot) => snapshots.push(snapshot),
    now: () => Date.now() + clockAheadMs,
    hydrationTimeoutMs: 600,
    ...options,
  })
  // The stack and the views hold this same object, so the newest controller is entered here once
  // it exists. It can't be done earlier, as the controller needs both of them for its own
  // creation.
  parts.accounts = accounts
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'radarez-accounts-'))
  window = new BaseWindow({ width: 1200, height: 800, show: false })
  appView = new WebContentsView()
  // Has to be a new object before the stack and the controller are created, since both are handed
  // this reference and not a later one.
  parts = {}
  snapshots = []
  clockAheadMs = 0
  // The pages are started once for all tests, so a treatment left by one test would otherwise
  // reach the next.
  platforms.treatments.clear()
  stack = createViewStack({
    window,
    appView,
    researchPartition: 'persist:research',
    parts,
    announce: () => {},
    onAccountParked: () => {},
  })
  openController()
  // Runs after a failed test as well. The pages are closed before the folder with the profiles is
  // removed.
  onTestFinished(() => {
    stack.closePages()
    rmSync(folder, { recursive: true })
  })
})

/** Leaves the login that a sign-in leaves, without a page for it: each costs a third of a second of computing. */
async function signedIn(handle: string, profile: Partial<AccountProfile> = {}): Promise<AccountProfile> {
  // The given fields come last and win over the defaults: `signedIn('loma', { expectedHandle: ''
  // })` leaves a login of loma in a profile that doesn't know yet whose it is.
  const added = await accounts.addAccountProfile({ platform: 'tiktok', expectedHandle: handle, ...profile })
  const { pipe, store } = await loginStores.fromPartition(added.partition).browser()
  // The cookie's value is the handle itself, and its address follows the platform of the added
  // profile, so an override of `platform` moves the login along. `expires` counts in seconds,
  // hence the division; 86,400 of them are one day.
  const cookies = [
    {
      name: 'sessionid',
      value: handle,
      url: `https://www.${added.platform}.com/`,
      secure: true,
      httpOnly: true,
      expires: Date.now() / 1000 + 86_400,
    },
  ]
  await pipe.send('Storage.setCookies', { ...store, cookies })
  return added
}

const canWarm = () => true
/**
 * Starts a background check, waits until nothing is pending and returns two moments:
 * `pendingProfileIds` from the start, where an empty list means that nothing needed checking, and
 * `found` from the end. A `canWarm` in the request replaces the one that always agrees.
 */
const checkInBackground = async (request: object = {}) => {
  const { pendingProfileIds } = await accounts.preflightAccounts({ canWarm, ...request })
  // `vi.waitFor` repeats this as long as the expectation throws.
  const isDone = async () => expect((await accounts.getAccountPreflight({})).pendingProfileIds).toEqual([])
  // One account after the other, for up to twelve seconds each.
  await vi.waitFor(isDone, 30_000)
  return { pendingProfileIds, found: (await accounts.getAccountPreflight({})).profiles }
}

test('accounts are checked without anybody seeing a page, and once in five minutes', async () => {
  const loma = await signedIn('loma')
  const nobody = await accounts.addAccountProfile({ platform: 'instagram' })
  // The list of requests goes on growing over all tests, so only what comes after this count
  // belongs to the check.
  const before = platforms.requests.length
  const { found } = await checkInBackground()
  expect(found).toMatchObject([
    { profileId: loma.id, status: 'connected', handle: 'loma' },
    {
      profileId: nobody.id,
      status: 'login-required',
      error: 'Keine gespeicherte Anmeldung in diesem Kontoprofil.',
    },
  ])
  // A login store without a sign-in costs no page.
  expect(platforms.requests.slice(before)).toEqual(['www.tiktok.com/'])
  // Two children are the window at rest. A check's own view would be a third, so this shows that
  // it has been taken away again.
  expect(window.contentView.children).toHaveLength(2)
  expect(snapshots.at(-1)).toMatchObject({ workspaceId: 'main', pendingProfileIds: [] })

  expect((await checkInBackground()).pendingProfileIds).toEqual([])
  // One millisecond more than five minutes (5 × 60 × 1000 = 300,000), after which the results are
  // no longer handed out.
  clockAheadMs = 300_001
  expect((await accounts.getAccountPreflight({})).profiles).toEqual([])
})

test('of several accounts on a platform only the chosen one is checked', async () => {
  const [loma, kiln] = [await signedIn('loma'), await signedIn('kiln')]
  // With two accounts on one platform and no choice between them, neither is checked.
  expect((await checkInBackground()).pendingProfileIds).toEqual([])
  const { found } = await checkInBackground({ selectedProfiles: { tiktok: kiln.id, instagram: '' } })
  expect(found).toMatchObject([{ profileId: kiln.id, status: 'connected' }])
  // A profile that is named by its id is checked without having been chosen for its platform.
  expect((await checkInBackground({ profileIds: [loma.id] })).pendingProfileIds).toEqual([loma.id])
})

test('nothing is checked in the background while something else needs the views', async () => {
  await signedIn('loma')
  expect(await accounts.preflightAccounts({ canWarm: () => false })).toMatchObject({
    skipped: 'busy',
    pendingProfileIds: [],
  })
  // Busy as soon as the check has a page of its own.
  const isFree = () => window.contentView.children.length === 2
  // `canWarm` is asked again during the check: at the start there are 2 children and it agrees,
  // then the check's own view makes 3 and it refuses. The check is given up without a result.
  expect((await checkInBackground({ canWarm: isFree })).found).toEqual([])
})

/**
 * Three ways in which a page fails to name its account. They share one status, so the message is
 * what tells them apart.
 */
const troubles = [
  { treatment: 'captcha', error: 'Anmeldung oder Sicherheitsprüfung erforderlich.' },
  {
    treatment: 'building',
    error: 'Kontooberfläche wurde innerhalb des Prüfzeitraums nicht vollständig geladen.',
  },
  {
    treatment: 'silent',
    error: 'Kontoverbindung konnte innerhalb des Prüfzeitraums nicht bestätigt werden.',
  },
] as const
for (const { treatment, error } of troubles) {
  test(`a ${treatment} page leaves the account unverified`, async () => {
    // A page that never answers uses up the whole time limit, so this case gets a shorter one. The
    // controller is replaced before `signedIn` adds the profile through it.
    if (treatment === 'silent') openController({ preflightTimeoutMs: 2000 })
    await signedIn('loma')
    platforms.treatments.set('loma', treatment)
    const { found } = await checkInBackground()
    expect(found).toMatchObject([{ status: 'verification-required', error }])
    expect(window.contentView.children).toHaveLength(2)
  })
}

test('a page that never ends to load names its account all the same, also to whoever has just signed in there', async () => {
  const { id: profileId } = await signedIn('loma', { expectedHandle: '', platform: 'instagram' })
  platforms.treatments.set('loma', 'endless')
  // Not awaited, because `openAccountPage` returns only when the load has ended, and this one goes
  // on. The next line waits for the address instead.
  void accounts.openAccountPage({ profileId }, 'https://www.instagram.com/')
  await vi.waitFor(() => expect(stack.browserState().url).toBe('https://www.instagram.com/'), 15_000)
  // The profile was added without an expected handle. `adopt` gives it the first handle that is
  // found, so both fields say loma.
  const connected = { status: 'connected', handle: 'loma', expectedHandle: 'loma' }
  expect(await accounts.inspectAccount({ profileId })).toMatchObject(connected)
  clockAheadMs = 300_001
  expect((await checkInBackground()).found).toMatchObject([connected])
})

test('a line that is down says nothing of an account, which is looked at again', async () => {
  await signedIn('loma')
  platforms.treatments.set('loma', 'broken')
  // A failed connection leaves no result at all, not even an unverified one. That is why the next
  // check looks again although the clock hasn't moved.
  expect((await checkInBackground()).found).toEqual([])
  platforms.treatments.delete('loma')
  expect((await checkInBackground()).found).toMatchObject([{ status: 'connected' }])
})

test('an explicit check that could not see anything is not remembered', async () => {
  const { id: profileId } = await signedIn('loma')
  platforms.treatments.set('loma', 'building')
  expect(await accounts.inspectAccount({ profileId })).toMatchObject({ status: 'verification-required' })
  // `settle` hands an inconclusive answer to its caller but doesn't remember it, so the preflight
  // stays empty. The `login-required` further down is conclusive and is kept.
  expect((await accounts.getAccountPreflight({})).profiles).toEqual([])
  platforms.treatments.set('loma', 'expired')
  await accounts.openAccountPage({ profileId }, 'https://www.tiktok.com/')
  expect(await accounts.inspectAccount({ profileId })).toMatchObject({ status: 'login-required' })
  expect((await accounts.getAccountPreflight({})).profiles).toMatchObject([{ status: 'login-required' }])
})

test('whoever left a sign-in and goes on with it finds its page, not what was looked at since', async () => {
  const { id: profileId } = await accounts.addAccountProfile({ platform: 'tiktok' })
  // Looked up anew on each call: there is no view before the first look.
  const page = () => stack.accountViews.get(profileId)?.webContents
  const login = 'https://www.tiktok.com/login'
  // With `keep`, the page is loaded only if the user can't go on where the view is now.
  const goOn = () => accounts.openAccountPage({ profileId }, login, { keep: true })
  await accounts.inspectAccount({ profileId })
  expect(page()?.getURL()).toBe('https://www.tiktok.com/')
  // The look before has filled the empty view with the start page and found nobody signed in.
  // `reopen` therefore takes the sign-in as left, and the login page is loaded.
  await goOn()
  expect(page()?.getURL()).toBe(login)
  // Typed text would be lost in a reload, so finding it again below proves that the page was left
  // alone.
  await page()?.executeJavaScript(`document.forms[0].handle.value = 'loma'`)
  await accounts.inspectAccount({ profileId })
  await goOn()
  expect(await page()?.executeJavaScript('document.forms[0].handle.value')).toBe('loma')
  // Who has no account yet follows the link there.
  const signUp = 'https://www.tiktok.com/signup/phone-or-email'
  await page()?.loadURL(signUp)
  await accounts.inspectAccount({ profileId })
  await goOn()
  expect(page()?.getURL()).toBe(signUp)
})

test('whoever goes on with a sign-in while its account is still looked at finds it, too', async () => {
  const { id: profileId } = await accounts.addAccountProfile({ platform: 'tiktok' })
  const page = () => stack.accountViews.get(profileId)?.webContents
  const look = accounts.inspectAccount({ profileId })
  // Asks every millisecond to catch the start page while the look is still running. No result is
  // remembered then, so `reopen` has to decide by the missing handle and the path `/`.
  await vi.waitFor(() => expect(page()?.getURL()).toBe('https://www.tiktok.com/'), {
    interval: 1,
    timeout: 15_000,
  })
  await accounts.openAccount({ profileId })
  expect(page()?.getURL()).toBe('https://www.tiktok.com/login/')
  // Lets the look end before the window's pages are closed.
  await look
})

test('a sign-in page that is slow to come gives way to no check of its account', async () => {
  const opened: string[] = []
  // Holds back every load until the test resolves it, so the sign-in page is still on its way when
  // the check begins.
  const asked = Promise.withResolvers<void>()
  openController({
    async load(view, address) {
      opened.push(new URL(address).pathname)
      await asked.promise
      await loadAccountPage(view, address)
    },
  })
  const { id: profileId } = await accounts.addAccountProfile({ platform: 'tiktok' })
  const signIn = accounts.openAccountPage({ profileId }, 'https://www.tiktok.com/login', { keep: true })
  await vi.waitFor(() => expect(opened).toHaveLength(1))
  // The view is still blank, but `fillView` finds the running load in `loads` and waits for it.
  // Otherwise it would open the start page, and `/` would follow `/login` in the list.
  const check = accounts.inspectAccount({ profileId })
  // Long enough for whatever it would open.
  await accounts.listAccountProfiles({})
  asked.resolve()
  await Promise.all([signIn, check])
  expect(opened).toEqual(['/login'])
})

test('a page that could not be reached is asked for again', async () => {
  const { id: profileId } = await signedIn('loma')
  platforms.treatments.set('loma', 'broken')
  // `openAccount` passes a failed load on to its caller, whereas `openAccountPage` swallows it.
  await expect(accounts.openAccount({ profileId })).rejects.toThrow('ERR_EMPTY_RESPONSE')
  platforms.treatments.clear()
  expect(await accounts.openAccount({ profileId })).toMatchObject({ status: 'connected', handle: 'loma' })
})

test('opening an account ends its background check for good', async () => {
  const { id: profileId } = await signedIn('loma')
  // Keeps the background check from finishing early, so it is still pending when the account is
  // opened.
  platforms.treatments.set('loma', 'building')
  const { pendingProfileIds } = await accounts.preflightAccounts({ canWarm })
  expect(pendingProfileIds).toEqual([profileId])
  const opening = accounts.openAccount({ profileId })
  // `show` cancels the check before it brings the view to the front under the profile's id. Once
  // the surface has that id, nothing may be pending any more.
  await vi.waitFor(() => expect(stack.browserState().surface).toBe(profileId))
  expect((await accounts.getAccountPreflight({})).pendingProfileIds).toEqual([])
  const opened = await opening
  expect((await accounts.getAccountPreflight({})).profiles).toEqual([opened])
})

test('whoever leaves an account that a stopped post has brought up is known to be signed in again', async () => {
  const { id: profileId } = await signedIn('loma')
  // Creates the view without going through `show`, so the controller has no `opened` profile.
  // `recheckOpened` then has only the id of the view in front to go by, and takes a fresh look.
  await accounts.resolveForPublication({ profileId })
  stack.setShownView(stack.accountViews.get(profileId)!)
  stack.setBrowserVisible(false)
  await vi.waitFor(async () => {
    const { profiles } = await accounts.getAccountPreflight({})
    expect(profiles).toMatchObject([{ profileId, status: 'connected' }])
  }, 15_000)
})

test('a profile that gets another account is looked at anew', async () => {
  const { id: profileId } = await signedIn('loma')
  await checkInBackground()
  expect(await accounts.adoptAccountProfile({ profileId, handle: '@Kiln' })).toMatchObject({
    status: 'wrong-account',
    handle: 'loma',
    expectedHandle: 'kiln',
  })
  await expect(accounts.adoptAccountProfile({ profileId, handle: '' })).rejects.toThrow(
    'Ungültiger Konto-Handle.',
  )
})

test('a new profile belongs to whoever signed in to it, also when the program was ended before they came back', async () => {
  const { id } = await signedIn('loma', { expectedHandle: '' })
  // Stands for a restart: the profile file remains, while the results and the profile that was
  // opened last are forgotten.
  openController()
  const { found } = await checkInBackground()
  expect(found).toMatchObject([{ profileId: id, status: 'connected', expectedHandle: 'loma' }])
  expect(found[0]?.error).toBeUndefined()
  expect(await accounts.listAccountProfiles()).toMatchObject([{ id, expectedHandle: 'loma' }])
})

test('a new login that was left without a sign-in is known to be free without waiting for its page', async () => {
  const load = vi.fn(loadAccountPage)
  openController({ load })
  const { id: profileId } = await accounts.addAccountProfile({ platform: 'tiktok' })
  // `fresh` leads straight to `lookAnew`, which asks for a session first. An ordinary look would
  // fill the empty view and so call `load`.
  const look = () => accounts.inspectAccount({ profileId, fresh: true })
  expect(await look()).toMatchObject({ status: 'login-required', expectedHandle: '' })
  expect(load).not.toHaveBeenCalled()
})

test('an account never answers for another brand', async () => {
  const { id: profileId } = await signedIn('loma', { workspaceId: 'kiln' })
  // Each form of target fails at another place in `getProfile`. An id meets the comparison of
  // brands, a platform with a brand finds no candidate there, a bare platform accepts only a
  // legacy profile, and a bare id is taken for a platform and is not a valid one.
  const refusals = [
    [{ profileId, workspaceId: 'main' }, 'Das Konto gehört zu einer anderen Marke.'],
    [{ platform: 'tiktok', workspaceId: 'main' }, 'Kontoprofil nicht gefunden.'],
    ['tiktok', 'Kontoprofil nicht gefunden.'],
    [profileId, 'Ein profileId ist erforderlich.'],
  ] as const
  for (const [target, says] of refusals) await expect(accounts.getProfile(target)).rejects.toThrow(says)
  // Without a brand the list isn't narrowed, so the only profile on the platform is found.
  expect(await accounts.getProfile({ platform: 'tiktok' })).toMatchObject({ id: profileId })
})

test('an account that was removed and connected again is found by who it is, in its own brand alone', async () => {
  const { id: profileId } = await signedIn('loma')
  await signedIn('kiln')
  // Names the account twice, by a profile id that is about to vanish and by handle, platform and
  // brand, which outlast it.
  const target = { profileId, platform: 'tiktok', expectedHandle: '@Loma', workspaceId: 'main' }
  await accounts.removeAccountProfile(profileId)
  await signedIn('loma', { workspaceId: 'shop' })
  await expect(accounts.getProfile(target)).rejects.toThrow('Kontoprofil nicht gefunden.')
  // `getProfile` throws for the missing profile, but a target with an expected handle gets
  // `disconnected` as its answer instead of the error.
  expect(await accounts.inspectAccount(target)).toMatchObject({ status: 'disconnected', handle: null })
  const again = await signedIn('loma')
  expect(await accounts.inspectAccount(target)).toMatchObject({ profileId: again.id, status: 'connected' })

  // Somebody else takes over that login, and the account gets one more.
  await accounts.adoptAccountProfile({ profileId: again.id, handle: 'kiln', workspaceId: 'main' })
  const third = await signedIn('loma')
  // The id now leads to a profile that expects kiln, the handle to the third one. The handle
  // decides; the id only chooses among profiles that match it.
  const planned = { ...target, profileId: again.id }
  expect(await accounts.inspectAccount(planned)).toMatchObject({ profileId: third.id, status: 'connected' })
})

test('a sign-in that has ended since its page was loaded is noticed by a fresh look', async () => {
  const { id: profileId } = await signedIn('loma')
  expect(await accounts.inspectAccount({ profileId })).toMatchObject({ status: 'connected' })
  platforms.treatments.set('loma', 'expired')
  // The view still holds the page from before the sign-in ended. Only a page loaded anew, in a
  // view of its own, can show the change.
  expect(await accounts.inspectAccount({ profileId, fresh: true })).toMatchObject({
    status: 'login-required',
  })
  expect(await accounts.getAccountPreflight({})).toMatchObject({ profiles: [{ status: 'login-required' }] })
})

test('a fresh look relies on no page that is taken away meanwhile', async () => {
  const { id: profileId } = await signedIn('loma')
  platforms.treatments.set('loma', 'building')
  await accounts.openAccountPage({ profileId }, 'https://www.tiktok.com/')
  const earlier = accounts.inspectAccount({ profileId })
  // Gives the earlier look time to begin waiting at the unfinished page, well within its 600 ms.
  await new Promise((done) => setTimeout(done, 100))
  platforms.treatments.clear()
  // Doesn't join the running look, since that one isn't fresh, but loads a page in a separate
  // view. Hiding the browser next can't take that one away.
  const fresh = accounts.inspectAccount({ profileId, fresh: true })
  stack.setBrowserVisible(false)
  expect(await fresh).toMatchObject({ status: 'connected', handle: 'loma' })
  await earlier
})

test.each(['inspectAccount', 'openAccount'] as const)(
  'an account whose page holds a filled composer, which names nobody, is found signed in (%s)',
  async (look) => {
    const { id: profileId } = await signedIn('loma')
    platforms.treatments.set('loma', 'building')
    await accounts.openAccountPage({ profileId }, 'https://www.tiktok.com/')
    // Affects later loads only: the account's own view goes on showing the unfinished page. Both
    // ways of looking must therefore turn to a second page, `inspectAccount` through `lookAt` and
    // `openAccount` through `isUnclear`.
    platforms.treatments.clear()
    expect(await accounts[look]({ profileId })).toMatchObject({ status: 'connected', handle: 'loma' })
  },
)

test('a publication finds the view of its account, and background checks give way', async () => {
  const { id: profileId } = await signedIn('loma')
  await accounts.preflightAccounts({ canWarm })
  // Cancels the background checks of all brands, as no brand is given, and creates the view
  // without loading anything into it.
  await accounts.resolveForPublication({ profileId })
  expect(stack.accountViews.has(profileId)).toBe(true)
  expect((await accounts.getAccountPreflight({})).pendingProfileIds).toEqual([])
})

test('whoever comes back from an account is found signed in, however many ask', async () => {
  const { id: profileId } = await signedIn('loma')
  // Leaving the account starts a check of its own. The delays let the next question fall at
  // different moments of it, from at once to 16 ms later.
  for (const delayMs of [0, 2, 4, 8, 16]) {
    await accounts.openAccount({ profileId })
    stack.setBrowserVisible(false)
    await new Promise((done) => setTimeout(done, delayMs))
    expect(await accounts.inspectAccount({ profileId })).toMatchObject({
      status: 'connected',
      handle: 'loma',
    })
  }
})

test('an account that is looked at while its user comes back from another one is found signed in', async () => {
  // Hides the browser in the middle of the first inspection, and once only, so any further look
  // runs undisturbed.
  const inspect = vi.fn(inspectAccount).mockImplementationOnce((...page) => {
    stack.lifecycle.hide()
    return inspectAccount(...page)
  })
  openController({ inspect })
  const { id: profileId } = await signedIn('loma')
  expect(await accounts.inspectAccount({ profileId })).toMatchObject({ status: 'connected', handle: 'loma' })
})

test('an account whose page is left before it has shown itself answers with what is known since', async () => {
  // Only what becomes of the page ends its look.
  openController({ hydrationTimeoutMs: 60_000 })
  const { id: profileId } = await signedIn('loma')
  platforms.treatments.set('loma', 'building')
  await accounts.openAccountPage({ profileId }, 'https://www.tiktok.com/')
  // The unfinished page is already on the right origin, so nothing is loaded and the opening waits
  // there for an identity.
  const opening = accounts.openAccount({ profileId })
  await new Promise((done) => setTimeout(done, 100))
  platforms.treatments.clear()
  const page = stack.accountViews.get(profileId)?.webContents
  await page?.loadURL('https://www.tiktok.com/')
  await accounts.inspectAccount({ profileId })
  // Takes the page from an opening that may still be waiting. `settle` then answers with the
  // remembered result, which the look just before has left.
  await page?.loadURL('about:blank')
  expect(await opening).toMatchObject({ status: 'connected', handle: 'loma' })
})

test('a slow look at the page where somebody signs in takes back nothing that was found since', async () => {
  const first = Promise.withResolvers<void>()
  // The first inspection is held back and then reports an outdated state, as if it had read the
  // page before the sign-in.
  const inspect = vi.fn(inspectAccount).mockImplementationOnce(async (...page) => {
    const found = await inspectAccount(...page)
    await first.promise
    return { ...found, status: 'login-required', handle: null }
  })
  openController({ inspect })
  const { id: profileId } = await signedIn('loma')
  const opening = accounts.openAccount({ profileId })
  await vi.waitFor(() => expect(inspect).toHaveBeenCalled(), 10_000)
  // This look begins by invalidating the profile, so it counts as newer than the opening. When the
  // held answer arrives, `settle` sees that the version has moved on and returns the remembered
  // `connected` instead.
  await accounts.inspectAccount({ profileId })
  first.resolve()
  expect(await opening).toMatchObject({ status: 'connected', handle: 'loma' })
})
