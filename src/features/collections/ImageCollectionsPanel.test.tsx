import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ImageCollectionsPanel } from './ImageCollectionsPanel.tsx'

afterEach(() => vi.restoreAllMocks())

test('whoever double-clicks "New collection" can write its name at once', async () => {
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ collections: [] }))
  const panel = (clicks: number) => (
    <>
      <button type="button">New collection</button>
      <ImageCollectionsPanel createRequest={clicks} pinterestRequest={0} />
    </>
  )
  const { rerender } = await render(panel(1))
  const name = page.getByRole('textbox')
  await expect.element(name).toHaveFocus()
  await page.getByRole('button', { name: 'New collection' }).click()
  await rerender(panel(2))
  await userEvent.keyboard('Balkon')
  await expect.element(name).toHaveValue('Balkon')
})
