import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { ApiChannelConnection } from '../../clients/api-channels-client.ts'
import { ApiChannelList } from './ApiChannelList.tsx'

afterEach(() => vi.unstubAllGlobals())

test('an own app that lacks a permission is named, and connects once it is allowed', async () => {
  let pinterest: ApiChannelConnection = {
    status: 'not-connected',
    redirectUri: 'http://127.0.0.1:47321/pinterest-callback',
    scopesNeeded: ['boards:read', 'pins:write'],
  }
  const outcomes = [
    { id: 'f', status: 'error', error: 'scopes', missingScopes: ['pins:write'] },
    { id: 'f', status: 'connected' },
  ]
  const sent: unknown[] = []
  const answer = (path: string, body: unknown) => {
    if (path.endsWith('/connect')) {
      sent.push(body)
      return { id: 'f', authorizationUrl: 'https://consent.example' }
    }
    if (path.includes('/flow')) {
      const outcome = outcomes.shift()
      if (outcome?.status === 'connected') pinterest = { ...pinterest, status: 'connected', handle: 'loma' }
      return outcome
    }
    return path.endsWith('/boards') ? { boards: [] } : { channels: { pinterest } }
  }
  vi.stubGlobal('fetch', async (address: string, { body }: RequestInit = {}) =>
    Response.json(answer(address, body ? JSON.parse(String(body)) : undefined)),
  )
  const opened = vi.spyOn(window, 'open').mockReturnValue(null)

  await render(<ApiChannelList active />)
  const row = page.getByRole('region', { name: 'Pinterest' })
  await row.getByRole('button', { name: 'Kanal verbinden' }).click()
  const connect = page.getByRole('dialog').getByRole('button', { name: 'Verbinden' })
  const secret = page.getByLabelText('App-Secret')
  await page.getByLabelText('App-ID').fill(' 1498207 ')
  await secret.fill('a-secret')
  await connect.click()
  expect(opened).toHaveBeenCalledWith('https://consent.example', '_blank', 'noopener,noreferrer')
  await expect.element(page.getByText(/^Es fehlen Berechtigungen/)).toBeVisible()
  await expect
    .element(page.getByRole('listitem').filter({ hasText: 'pins:write' }).getByText('Fehlt'))
    .toBeInTheDocument()
  await expect.element(secret).toHaveValue('')

  await secret.fill('a-secret')
  await connect.click()
  await expect.element(page.getByText(/^Verbunden als loma/)).toBeVisible()
  await expect.element(page.getByText(/Noch kein Board gewählt/)).toBeVisible()
  expect(sent).toEqual(Array(2).fill({ channel: 'pinterest', clientId: '1498207', clientSecret: 'a-secret' }))
})
