import '../../kit/tokens.css'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { hasWish } from '../../clients/page-wishes.ts'
import { StartField } from './StartField.tsx'

test('a niche is looked into on Discover, and an unusable link is explained', async () => {
  const navigate = vi.fn()
  const idea = vi.fn()
  await render(<StartField onIdea={idea} onInspect={vi.fn()} onNavigate={navigate} />)
  const field = page.getByRole('textbox')

  await field.fill('https://vm.tiktok.com/ZGe123/')
  await page.getByRole('button').click()
  await expect.element(page.getByText(/^Kurzlinks gehen noch nicht/)).toBeVisible()

  await field.fill('cold plunges')
  await page.getByRole('button').click()
  expect(navigate).toHaveBeenCalledExactlyOnceWith('discover')
  expect(hasWish('discover')).toBe(true)
  expect(idea).not.toHaveBeenCalled()
})
