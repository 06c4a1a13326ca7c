import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ChatGPTConnectionCard } from './ChatGPTConnectionCard.tsx'

test('after a sign-out that failed, another try signs out', async () => {
  let signedIn = true
  let isBroken = true
  vi.stubGlobal('fetch', async (url: string, { body }: RequestInit = {}) => {
    if (!String(url).includes('/api/ai/chatgpt')) return Response.json({})
    if (body && isBroken) {
      return Response.json({ error: 'Die Abmeldung hat nicht geklappt.' }, { status: 400 })
    }
    if (body) signedIn = JSON.parse(String(body)).action !== 'logout'
    return Response.json({ available: true, signedIn, login: { status: 'idle' } })
  })
  await render(<ChatGPTConnectionCard />)
  await page.getByRole('button', { name: 'Abmelden' }).click()
  await expect.element(page.getByRole('status')).toHaveTextContent('Die Abmeldung hat nicht geklappt.')
  isBroken = false
  await page.getByRole('button', { name: 'Erneut versuchen' }).click()
  await expect.element(page.getByRole('button', { name: 'Mit ChatGPT anmelden' })).toBeVisible()
})
