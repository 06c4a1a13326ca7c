/*
 * Renders the setup guide in a real browser page and plays the desktop program with a fake put on
 * the global `vazuvedDesktop`. The fake answers at once that the mailbox is open and the account
 * signed in, so the guide's own polling carries it from step to step. Mocks and callbacks are
 * shared by the tests; their calls are cleared and the plain fake is put back before each one, and
 * a test that needs other answers stubs the global again.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { setActiveWorkspace } from '../../clients/workspace-scope.ts'
import type { AccountProfile } from '../../models/bridge/account-types.ts'
import { AccountSetupGuide } from './AccountSetupGuide.tsx'

const profile = { id: 'p1', workspaceId: 'main', platform: 'tiktok', expectedHandle: '' } as AccountProfile

/** The desktop program, with a mailbox that is open and an account that has just signed in. */
const desktop = {
  openProtonMail: vi.fn(async () => ({})),
  // `inbox: true` ends the mail step at the first question, 1500 ms after the guide opens.
  getProtonMailState: async () => ({ open: true, visible: true, signup: false, inbox: true }),
  openTikTokSignup: vi.fn(async () => ({})),
  addAccountProfile: vi.fn(async () => profile),
  inspectAccountProfile: async () => ({
    profileId: 'p1',
    status: 'connected',
    handle: '@Loma.Tea',
    expectedHandle: 'loma.tea',
    checkedAt: new Date().toISOString(),
  }),
}
const told = { onClose: vi.fn(), onProfileCreated: vi.fn(), onConnected: vi.fn(), onWarmupChanged: vi.fn() }
// Clearing forgets the recorded calls but keeps the implementations, so the fakes go on answering.
beforeEach(() => {
  vi.clearAllMocks()
  vi.stubGlobal('vazuvedDesktop', desktop)
})
const guide = () => render(<AccountSetupGuide mode="create" workspaceId="main" {...told} />)
const made = () => page.getByRole('button', { name: 'Ich habe mein Konto erstellt' })

test('the guide goes on by itself once the mailbox is open and the account is signed in', async () => {
  await guide()
  expect(desktop.openProtonMail).toHaveBeenCalledWith({ page: 'signup' })
  // The button belongs to the second step, so this click also waits until the guide has left the
  // mail step by itself.
  await made().click()
  await expect.element(page.getByText('@loma.tea ist jetzt in Radarez angemeldet.')).toBeVisible()
  expect(desktop.openTikTokSignup).toHaveBeenCalledWith({
    profileId: 'p1',
    workspaceId: 'main',
    resume: true,
  })
  expect(told.onConnected).toHaveBeenCalledWith('p1', expect.objectContaining({ status: 'connected' }))
})

test('closed while the account’s profile is being made, it opens no page', async () => {
  // Held open by hand, so that the guide can be unmounted between the request for a profile and
  // its answer.
  const { promise, resolve } = Promise.withResolvers<AccountProfile>()
  desktop.addAccountProfile.mockReturnValueOnce(promise)
  const { unmount } = await guide()
  await made().click()
  await vi.waitFor(() => expect(desktop.addAccountProfile).toHaveBeenCalled())
  await unmount()
  resolve(profile)
  // The guide reports the new profile even after closing. Waiting for that shows it got past the
  // held promise; checked earlier, the missing sign-up call would prove nothing.
  await vi.waitFor(() => expect(told.onProfileCreated).toHaveBeenCalled())
  await promise
  expect(desktop.openTikTokSignup).not.toHaveBeenCalled()
})

test('the account of a brand just made is warmed up for its own niche, not for that of the open brand', async () => {
  const open = { id: 'main', name: 'Coffee', topics: ['Espresso'] }
  // Hides the outer `made` button helper within this test.
  const made = { id: 'tea', name: 'Tea', topics: ['Assam', 'Darjeeling'] }
  setActiveWorkspace(open)
  vi.stubGlobal('fetch', async () => Response.json({ workspaces: [open, made] }))
  // Without a stored warm-up there are no saved keywords, so the field has to be filled from the
  // brand's topics.
  const getAccountWarmup = async () => ({ profileId: 'p1', workspaceId: 'tea', warmup: null, plan: [] })
  vi.stubGlobal('vazuvedDesktop', { ...desktop, getAccountWarmup })
  await render(<AccountSetupGuide mode="warmup" profileId="p1" workspaceId="tea" {...told} />)
  await expect.element(page.getByLabelText('Begriffe aus deiner Nische')).toHaveValue('Assam, Darjeeling')
})

test('a session counts for the day on which it began, whichever is looked at when it ends', async () => {
  const plan = [1, 2].map((day) => ({
    day,
    minutes: 15,
    items: [{ id: `look-${day}`, text: 'Schau dich um' }],
  }))
  const warmup = {
    startedAt: '2026-12-01T08:00:00Z',
    day: 1,
    days: 2,
    checked: {},
    minutes: {},
    keywords: ['Tee'],
  }
  // Reading and updating give the same answer, so the warm-up stays on day 1 throughout.
  const answer = { profileId: 'p1', workspaceId: 'main', warmup, plan }
  const updateAccountWarmup = vi.fn(async () => answer)
  const getAccountWarmup = async () => answer
  vi.stubGlobal('vazuvedDesktop', { ...desktop, getAccountWarmup, updateAccountWarmup })
  await render(<AccountSetupGuide mode="warmup" profileId="p1" workspaceId="main" {...told} />)
  await page.getByRole('button', { name: 'Timer starten' }).click()
  await page.getByRole('tab', { name: 'Tag 2' }).click()
  // 12 * 60,000 ms after the timer was started. The clock is replaced only for the click that
  // stops it, and that must add 12 minutes to day 1 although day 2 is selected.
  const later = Date.now() + 12 * 60_000
  const clock = vi.spyOn(Date, 'now').mockReturnValue(later)
  await page.getByRole('button', { name: 'Stoppen' }).click()
  clock.mockRestore()
  expect(updateAccountWarmup).toHaveBeenCalledWith(expect.objectContaining({ day: 1, addMinutes: 12 }))
})
