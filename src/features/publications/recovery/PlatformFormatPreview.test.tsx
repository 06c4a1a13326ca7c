import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { PlatformFormatPreview } from './PlatformFormatPreview.tsx'

test('a carousel stays one, whichever platform is looked at', async () => {
  const channels = { tiktok: { status: 'ready' }, instagram: { status: 'ready' } }
  await render(<PlatformFormatPreview job={{ id: 'a', channels, instagramMediaType: 'carousel' }} />)
  const tab = page.getByText('Instagram · Karussell · 4:5')
  await expect.element(tab).toBeVisible()
  await tab.click()
  await expect.element(tab).toBeVisible()
  await expect.element(page.getByText(/^Instagram · 1080 × 1350/)).toBeVisible()
})
