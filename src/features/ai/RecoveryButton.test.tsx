import { afterEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { PageBridge } from '../../clients/desktop-bridge.ts'
import { RecoveryButton } from './RecoveryButton.tsx'

afterEach(() => {
  delete window.vazuvedDesktop
})

test('a phone names the computer where only that can sign in again, and offers another try itself', async () => {
  window.vazuvedDesktop = { __mobileAccessShim: true } as PageBridge
  const failure = await render(<RecoveryButton recovery="signin" />)
  await expect.element(page.getByText('Die KI richtest du in Radarez auf deinem Mac ein.')).toBeVisible()
  await failure.rerender(<RecoveryButton recovery="retry" onRetry={() => {}} />)
  await expect.element(page.getByRole('button', { name: 'Erneut versuchen' })).toBeVisible()
})
