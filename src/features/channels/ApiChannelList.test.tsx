import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { ApiChannelConnection } from '../../clients/api-channels-client.ts'
import { ApiChannelList } from './ApiChannelList.tsx'

afterEach(() => vi.unstubAllGlobals())

test('an own app that lacks a permission is named, and connects once it is allowed, also after a stop', async () => {
  let pinterest: ApiChannelConnection = {
    status: 'not-connected',
    redirectUri: 'http://127.0.0.1:47321/pinterest-callback',
    scopesNeeded: ['boards:read', 'pins:write'],
  }
  const outcomes: { id: string; status: string; error?: string; missingScopes?: string[] }[] = [
    { id: 'f', status: 'error', error: 'app-scopes', missingScopes: ['pins:write'] },
    { id: 'f', status: 'error', error: 'scopes', missingScopes: ['pins:write'] },
    { id: 'f', status: 'connected' },
    { id: 'f', status: 'connected' },
  ]
  let isPageClosed = true
  let stopped = 'cancelled'
  const sent: unknown[] = []
  const answer = (path: string, body: unknown) => {
    if (path.endsWith('/connect')) {
      sent.push(body)
      return { id: `f${sent.length}`, authorizationUrl: 'https://consent.example' }
    }
    if (path.includes('/cancel')) return { id: 'f', status: stopped }
    if (path.includes('/flow')) {
      if (isPageClosed) return { id: 'f', status: 'awaiting-callback' }
      const outcome = outcomes.shift()
      if (outcome?.status === 'connected') {
        // The board that it had before.
        const board = { boardId: '5', boardName: 'Herbst' }
        pinterest = { ...pinterest, ...board, status: 'connected', handle: 'loma', clientIdHint: '…8207' }
      }
      return outcome
    }
    return path.endsWith('/boards') ? { boards: [{ id: '5', name: 'Herbst' }] } : { channels: { pinterest } }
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
  // Its page was closed without an answer.
  await page.getByRole('dialog').getByRole('button', { name: 'Abbrechen' }).click()
  isPageClosed = false
  await secret.fill('a-secret')
  await connect.click()
  await expect.element(page.getByText(/^Deiner App fehlt eine Berechtigung/)).toBeVisible()
  await secret.fill('a-secret')
  await connect.click()
  await expect.element(page.getByText(/^Es fehlen Berechtigungen/)).toBeVisible()
  await expect
    .element(page.getByRole('listitem').filter({ hasText: 'pins:write' }).getByText('Fehlt'))
    .toBeInTheDocument()
  await expect.element(secret).toHaveValue('')

  await secret.fill('a-secret')
  await connect.click()
  await expect.element(page.getByText(/^Verbunden als loma/)).toBeVisible()
  await expect.element(page.getByLabelText('Board für neue Pins')).toHaveValue('5')
  const typed = { channel: 'pinterest', clientId: '1498207', clientSecret: 'a-secret' }
  // Connecting again takes the stored app, with nothing typed anew.
  await page.getByRole('button', { name: 'Neu verbinden' }).click()
  await connect.click()
  await expect.element(page.getByText(/^Verbunden als loma/)).toBeVisible()
  expect(sent).toEqual([typed, typed, typed, typed, expect.not.objectContaining({ clientId: '1498207' })])

  // Whoever stops it a moment too late sees whom it connected.
  isPageClosed = true
  stopped = 'connected'
  await page.getByRole('button', { name: 'Neu verbinden' }).click()
  await connect.click()
  await page.getByRole('dialog').getByRole('button', { name: 'Abbrechen' }).click()
  await expect.element(page.getByText(/^Verbunden als loma/)).toBeVisible()
})

test('whose boards could not be read hears why, and chooses one with the next try', async () => {
  const answers = [
    Response.json({ error: 'Pinterest ist gerade nicht erreichbar.' }, { status: 400 }),
    Response.json({ boards: [] }),
    Response.json({ boards: [{ id: '5', name: 'Herbst' }] }),
  ]
  const pinterest = { status: 'connected', handle: 'loma' }
  vi.stubGlobal('fetch', async (address: string) =>
    address.endsWith('/boards') ? answers.shift() : Response.json({ channels: { pinterest } }),
  )
  await render(<ApiChannelList active />)
  await page.getByRole('button', { name: 'Weitere Aktionen für Pinterest' }).click()
  await page.getByRole('menuitem', { name: 'Verwalten' }).click()
  const again = page.getByRole('button', { name: 'Erneut versuchen' })
  await expect.element(page.getByText(/^Pinterest ist gerade nicht erreichbar/)).toBeVisible()
  await again.click()
  await expect.element(page.getByText(/^Auf Pinterest gibt es noch kein Board/)).toBeVisible()
  await again.click()
  await page.getByLabelText('Board für neue Pins').selectOptions('Herbst')
  await expect.element(again).not.toBeInTheDocument()
})
