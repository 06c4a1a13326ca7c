import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { MobileAccessSettings } from './MobileAccessSettings.tsx'

afterEach(() => vi.restoreAllMocks())

test('once the computer is back in a Wi-Fi, nobody is asked to connect it any more', async () => {
  const error = 'Verbinde deinen Mac zuerst mit einem privaten WLAN.'
  let pairingUrl: string | null = null
  vi.spyOn(window, 'fetch').mockImplementation(async (_, options) =>
    options?.method === 'POST'
      ? Response.json({ error }, { status: 409 })
      : Response.json({ enabled: true, pairingUrl, pairingExpiresAt: Date.now() + 60_000 }),
  )
  await render(<MobileAccessSettings />)
  await page.getByRole('button', { name: 'Neuen QR-Code erzeugen' }).click()
  await expect.element(page.getByText(error)).toBeVisible()
  pairingUrl = 'http://192.168.1.5:4319/mobile#code'
  document.dispatchEvent(new Event('visibilitychange'))
  await expect.element(page.getByLabelText('Kopplungsadresse')).toBeVisible()
  await expect.element(page.getByText(error)).not.toBeInTheDocument()
})
