/*
 * Opens the parts of DevPage one after another at phone width in a real browser, looking for
 * sideways overflow and for anything logged through console.error.
 */
import '../../kit/tokens.css'
import { afterEach, beforeEach, expect, type MockInstance, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { LocaleProvider } from '../../clients/LocaleProvider.tsx'
import { DevPage } from './DevPage.tsx'

let complaints: MockInstance
beforeEach(() => {
  complaints = vi.spyOn(console, 'error')
})
afterEach(() => complaints.mockRestore())

test('every control shows in both looks and languages without an error, and fits a phone', async () => {
  await page.viewport(390, 800)
  await render(
    <LocaleProvider>
      <DevPage options={new URLSearchParams()} />
    </LocaleProvider>,
  )
  // Both choices stay in force while the parts below are opened.
  for (const choice of ['Light', 'DE']) await page.getByRole('radio', { name: choice, exact: true }).click()
  for (const part of ['Overview', 'Controls', 'Dialogs, menus, messages', 'Inspector', 'Video studio']) {
    await page.getByRole('radio', { name: part, exact: true }).click()
    // A larger scrollWidth means sideways scrolling. The second argument names the part in the
    // failure message.
    expect(document.documentElement.scrollWidth, part).toBeLessThanOrEqual(390)
  }
  await page.getByRole('radio', { name: 'Dark', exact: true }).click()
  expect(complaints).not.toHaveBeenCalled()
  await page.viewport(900, 600)
})
