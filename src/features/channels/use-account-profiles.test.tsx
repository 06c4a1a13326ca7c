import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useAccountProfiles } from './use-account-profiles.ts'

const workspaceId = 'main'
const profile = { id: 'p1', workspaceId, platform: 'tiktok', expectedHandle: '' }

function Account() {
  const { statuses, openPage } = useAccountProfiles({
    workspaceId,
    open: true,
    platforms: ['tiktok'],
    choice: {},
  })
  return (
    <button type="button" onClick={() => openPage('p1')}>
      {statuses.p1?.status ?? 'unknown'}
    </button>
  )
}

test('whoever signs in and is back before the page has loaded is found signed in', async () => {
  const look = (status: string) => ({
    profileId: 'p1',
    status,
    handle: '',
    checkedAt: new Date().toISOString(),
  })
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
    onBrowserStateChanged: () => () => {},
    getState: async () => ({ browserVisible: false }),
  })
  await render(<Account />)
  await page.getByRole('button').click()
  await expect.element(page.getByRole('button')).toHaveTextContent('connected')
})
