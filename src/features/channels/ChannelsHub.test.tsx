import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { saveSocialAccountDefault } from '../../clients/account-preflight-client.ts'
import { ChannelsHub } from './ChannelsHub.tsx'

afterEach(() => vi.unstubAllGlobals())

test.each([
  { label: 'Verbinden', metrics: null },
  { label: 'Erneut anmelden', metrics: { status: 'reauth' } },
])(
  'a sign-in for results whose page was closed can be stopped and begun again ($label)',
  async ({ label, metrics }) => {
    const flow = { id: 'f', status: 'awaiting-callback', authorizationUrl: 'https://consent.example' }
    const answers: [part: string, answer: object][] = [
      ['/metrics/', flow],
      ['youtube-accounts', { accounts: [] }],
      ['/channels', { tiktok: { configured: true, metrics }, instagram: {}, youtube: {} }],
    ]
    vi.stubGlobal('fetch', async (address: string) =>
      Response.json(answers.find(([part]) => address.includes(part))?.[1] ?? {}),
    )
    const opened = vi.spyOn(window, 'open').mockReturnValue(null)
    await render(<ChannelsHub />)
    const row = page.getByRole('region', { name: 'TikTok' })
    const connect = row.getByRole('button', { name: label })
    await connect.click()
    await row.getByRole('button', { name: 'Abbrechen' }).click()
    await connect.click()
    await expect.poll(() => opened.mock.calls.length).toBe(2)
  },
)

/** For a brand without any account. */
async function beginGuide() {
  vi.stubGlobal('fetch', async (address: string) =>
    Response.json(address.includes('youtube-accounts') ? { accounts: [] } : {}),
  )
  await render(<ChannelsHub />)
  const guide = page.getByRole('region', { name: 'Geführte Verbindung' })
  const press = (name: string) => guide.getByRole('button', { name }).click()
  await press('Starten')
  return { guide, press }
}

test('whoever skips a channel can close the guide, and take it up again later', async () => {
  const { guide, press } = await beginGuide()
  for (const _ of ['TikTok', 'Instagram', 'YouTube']) await press('Überspringen')
  await press('Schließen')
  await expect.element(guide).not.toBeInTheDocument()
  await page.getByRole('button', { name: 'Einrichtung erneut starten' }).click()
  await press('Starten')
  await expect.element(guide.getByRole('button', { name: 'Überspringen' })).toBeVisible()
})

test('of two accounts, none is said to post until its owner chooses, and the posts of today are those of that one', async () => {
  const profiles = ['Loma', 'loma.shop'].map((expectedHandle) => ({
    id: expectedHandle,
    workspaceId: 'main',
    platform: 'tiktok',
    expectedHandle,
  }))
  vi.stubGlobal('vazuvedDesktop', {
    listAccountProfiles: async () => ({ profiles }),
    inspectAccountProfile: async () => undefined,
    preflightAccounts: async () => ({ workspaceId: 'main', profiles: [] }),
    onAccountPreflight: () => () => {},
    onBrowserStateChanged: () => () => {},
  })
  const postsOf = (...accounts: string[]) => ({
    today: accounts.map((account, index) => ({ account, used: 2 * index + 1, cap: 6 })),
  })
  const metrics = { status: 'connected', displayName: '@loma.alt' }
  const usage = { tiktok: { ...postsOf('loma.shop', 'loma'), metrics }, youtube: postsOf('UCshop', 'UCloma') }
  const accounts = ['UCshop', 'UCloma'].map((channelId) => ({
    ...{ channelId, title: channelId, credentialConfigured: true, connectionState: 'connected' },
  }))
  vi.stubGlobal('fetch', async (address: string) =>
    Response.json(address.includes('/channels') ? usage : { accounts, selectedChannelId: 'UCloma' }),
  )
  saveSocialAccountDefault('tiktok', '')
  await render(<ChannelsHub />)
  const account = page.getByRole('radio', { name: '@Loma' })
  await expect.element(account).toBeVisible()
  await expect.element(page.getByText('@loma.alt')).toBeVisible()
  const target = page.getByText(/veröffentlicht wird auf/)
  await expect.element(target).not.toBeInTheDocument()
  await account.click()
  await expect.element(target).toBeVisible()
  for (const name of ['TikTok', 'YouTube']) {
    await expect.element(page.getByRole('region', { name }).getByText('3 / 6')).toBeVisible()
  }
})

test.each([
  { shown: 'loma.neu', action: '@loma.neu verwenden' },
  { shown: 'loma.shop', action: 'Anmelden' },
])(
  'an account whose page shows @$shown takes over a new name, but not the brand’s other account',
  async ({ shown, action }) => {
    const profiles = ['loma', 'loma.shop'].map((expectedHandle) => ({
      id: expectedHandle,
      workspaceId: 'main',
      platform: 'tiktok',
      expectedHandle,
    }))
    const check = {
      ...{ workspaceId: 'main', platform: 'tiktok', profileId: 'loma', expectedHandle: 'loma' },
      ...{ status: 'wrong-account', handle: `@${shown}`, checkedAt: new Date().toISOString() },
    }
    vi.stubGlobal('vazuvedDesktop', {
      listAccountProfiles: async () => ({ profiles }),
      inspectAccountProfile: async () => check,
      adoptAccountProfile: async () => check,
      preflightAccounts: async () => ({ workspaceId: 'main', profiles: [check], pendingProfileIds: [] }),
      getAccountPreflight: async () => ({ workspaceId: 'main', profiles: [check], pendingProfileIds: [] }),
      onAccountPreflight: () => () => {},
      onBrowserStateChanged: () => () => {},
    })
    vi.stubGlobal('fetch', async () => Response.json({ accounts: [] }))
    await render(<ChannelsHub />)
    const row = page.getByRole('region', { name: 'TikTok' })
    await expect.element(row.getByRole('button', { name: action })).toBeVisible()
  },
)

test('whoever removes an account hears which automations go on without it', async () => {
  const account = { id: 'a', workspaceId: 'main', platform: 'tiktok', expectedHandle: 'loma' }
  vi.stubGlobal('vazuvedDesktop', {
    listAccountProfiles: async () => ({ profiles: [account] }),
    removeAccountProfile: async () => account,
    inspectAccountProfile: async () => undefined,
    preflightAccounts: async () => ({ workspaceId: 'main', profiles: [] }),
    onAccountPreflight: () => () => {},
    onBrowserStateChanged: () => () => {},
  })
  const automations = [
    { name: 'Daily', status: 'active', channels: ['tiktok', 'instagram'] },
    { name: 'Paused', status: 'paused', channels: ['tiktok'] },
    { name: 'Elsewhere', status: 'active', channels: ['instagram'] },
  ]
  vi.stubGlobal('fetch', async (address: string) =>
    Response.json(address.includes('automations') ? { automations } : { accounts: [], publications: [] }),
  )
  await render(<ChannelsHub />)
  await page.getByRole('button', { name: 'Weitere Aktionen für TikTok' }).click()
  await page.getByRole('menuitem', { name: 'Konto entfernen' }).click()
  await expect.element(page.getByRole('dialog').getByText('Daily', { exact: true })).toBeVisible()
})

test('a phone leaves it to the computer whether the brand posts with an account, and says that others are signed in there', async () => {
  const profile = { workspaceId: 'main', platform: 'tiktok', expectedHandle: 'loma' }
  const check = { handle: 'loma', status: 'connected', checkedAt: '2026-01-05T08:00:00.000Z' }
  // Nobody has chosen it before, also when this runs again.
  const id = crypto.randomUUID()
  vi.stubGlobal('vazuvedDesktop', {
    __mobileAccessShim: true,
    listAccountProfiles: async () => ({ profiles: [{ ...profile, id }] }),
    inspectAccountProfile: async () => ({ ...profile, ...check, profileId: id }),
  })
  const asked: string[] = []
  vi.stubGlobal('fetch', async (address: string) => {
    asked.push(address)
    return Response.json(address.includes('youtube-accounts') ? { accounts: [] } : {})
  })
  await render(<ChannelsHub />)
  await expect.element(page.getByRole('region', { name: 'TikTok' }).getByText('Verbunden')).toBeVisible()
  const youtube = page.getByRole('region', { name: 'YouTube' })
  await expect.element(youtube.getByText('Anmeldung in Radarez auf deinem Mac')).toBeVisible()
  expect(asked.filter((address) => address.includes('workspaces'))).toEqual([])
})

test('a phone shows to which of several YouTube channels the brand posts', async () => {
  vi.stubGlobal('vazuvedDesktop', { __mobileAccessShim: true })
  const accounts = ['Loma', 'Reisen'].map((title) => ({ channelId: title, title }))
  vi.stubGlobal('fetch', async () => Response.json({ accounts, selectedChannelId: 'Reisen' }))
  await render(<ChannelsHub />)
  await expect.element(page.getByRole('radio', { name: 'Reisen' })).toBeChecked()
})

test('a YouTube sign-in that ended while another page was open is offered again at once', async () => {
  const account = { channelId: 'UC1', title: 'Loma', selected: true, credentialConfigured: true }
  let connectionState = 'connected'
  vi.stubGlobal('fetch', async (address: string) =>
    Response.json(
      address.includes('youtube-accounts') ? { accounts: [{ ...account, connectionState }] } : {},
    ),
  )
  const first = await render(<ChannelsHub />)
  await expect.element(page.getByText('Loma')).toBeVisible()
  await first.unmount()
  connectionState = 'reconnect-required'
  await render(<ChannelsHub />)
  await expect.element(page.getByText('Erneut anmelden')).toBeVisible()
})

test('whoever’s keychain refuses a YouTube sign-in can begin another one at once', async () => {
  const flow = { id: 'f', status: 'choosing-channel', channels: [{ id: 'UC1', title: 'Loma' }] }
  const refusal = 'Der macOS-Schlüsselbund ist nicht verfügbar. Entsperre ihn und versuche es erneut.'
  vi.stubGlobal('vazuvedDesktop', {
    startYouTubeLogin: async () => ({ ...flow, status: 'authorizing' }),
    getYouTubeOAuthStatus: async () => flow,
    confirmYouTubeOAuth: () => Promise.reject(new Error(refusal)),
    cancelYouTubeOAuth: async () => flow,
  })
  vi.stubGlobal('fetch', async (address: string) =>
    Response.json(address.includes('youtube-accounts') ? { accounts: [] } : {}),
  )
  await render(<ChannelsHub />)
  const row = page.getByRole('region', { name: 'YouTube' })
  await row.getByRole('button', { name: 'Verbinden' }).click()
  await expect.element(row.getByText(refusal)).toBeVisible()
  // Another Google account would help nobody here.
  await expect.element(row.getByText(/Google-Konto an, zu dem/)).not.toBeInTheDocument()
  await row.getByRole('button', { name: 'Erneut versuchen' }).click()
  await expect.element(row.getByRole('button', { name: 'Verbinden' })).toBeEnabled()
})

test('whoever skips YouTube while Google’s page is open has skipped it', async () => {
  const flow = { id: 'f', status: 'authorizing' }
  const cancelYouTubeOAuth = vi.fn(async () => ({ ...flow, status: 'cancelled' }))
  vi.stubGlobal('vazuvedDesktop', {
    startYouTubeLogin: async () => flow,
    getYouTubeOAuthStatus: async () => flow,
    cancelYouTubeOAuth,
  })
  const { guide, press } = await beginGuide()
  for (const _ of ['TikTok', 'Instagram']) await press('Überspringen')
  await expect.element(page.getByText('Google-Anmeldung geöffnet')).toBeVisible()
  await press('Überspringen')
  await expect.element(page.getByText('Google-Anmeldung geöffnet')).not.toBeInTheDocument()
  expect(cancelYouTubeOAuth).toHaveBeenCalled()
  await press('Schließen')
  await expect.element(guide).not.toBeInTheDocument()
})
