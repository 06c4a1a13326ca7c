/*
 * Takes ErrorRecovery through a sign-in that is present, lost and regained, with fetch stubbed.
 * The callback has to stay silent until the last step and then come exactly once.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { refreshAiSetup } from '../../clients/ai-setup.ts'
import ErrorRecovery from './ErrorRecovery.tsx'

afterEach(() => vi.unstubAllGlobals())

test('a failure that asked for a sign-in is over as soon as there is one', async () => {
  const chatgpt = { available: true, signedIn: true }
  const preferences = { textProvider: 'chatgpt', imageProvider: 'chatgpt' }
  // Each request serializes the same chatgpt object anew, so changing signedIn below changes the
  // next answer.
  vi.stubGlobal('fetch', async () => Response.json({ chatgpt, preferences, configured: {}, statuses: {} }))
  const onOver = vi.fn()
  await refreshAiSetup()
  await render(<ErrorRecovery details={{ recovery: 'signin' }} onOver={onOver} />)
  // The failure came before anybody here knew why.
  chatgpt.signedIn = false
  await refreshAiSetup()
  await expect.element(page.getByRole('button', { name: 'Mit ChatGPT anmelden' })).toBeVisible()
  expect(onOver).not.toHaveBeenCalled()
  chatgpt.signedIn = true
  await refreshAiSetup()
  // The callback comes from an effect after rendering, hence the polling.
  await expect.poll(() => onOver.mock.calls.length).toBe(1)
})
