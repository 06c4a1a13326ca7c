import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { PublishingSendingView } from './PublishingSendingView.tsx'

test('a post that waits for a sound leads to its choice, and says so', async () => {
  const onCheckAccount = vi.fn()
  const tiktok = { status: 'preparing', attention: 'music', profileId: 'shop' }
  const job = { id: 'p1', status: 'publishing', channels: { tiktok } }
  await render(<PublishingSendingView job={job} error="" onCheckAccount={onCheckAccount} />)
  await page.getByRole('button', { name: 'Sound wählen' }).click()
  expect(onCheckAccount).toHaveBeenCalledWith('tiktok', 'shop')
})
