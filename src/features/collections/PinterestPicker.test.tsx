import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { pageWorks } from '../../clients/page-work.ts'
import { ToastHost } from '../../kit/toasts.tsx'
import type { ImageCollection } from '../../models/collections/image-collection.ts'
import { PinterestPicker } from './PinterestPicker.tsx'

afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

test('the pictures go where the picker says, also after another window has deleted the collection', async () => {
  const imports: [into: string, holdsPage: boolean][] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (input) => {
    const [, into] = /collections\/([\w-]+)\/import/.exec(String(input)) ?? []
    if (into) imports.push([into, pageWorks()])
    const pins = [{ id: 'p1', pinUrl: '', thumbUrl: '', imageUrl: '', alt: 'Kanne' }]
    return Response.json({ pins, photos: [], failed: [] })
  })
  const [tea, sea] = ['Tee', 'Meer'].map((name) => ({ id: name, name }) as ImageCollection)
  const picker = (collections: ImageCollection[]) => (
    <PinterestPicker
      collections={collections}
      initialCollectionId="Tee"
      onClose={() => {}}
      onImported={() => {}}
    />
  )
  const { rerender } = await render(picker([tea!, sea!]))
  await page.getByRole('textbox', { name: 'Suchbegriff' }).fill('Tee')
  await page.getByRole('button', { name: 'Suchen' }).click()
  await page.getByRole('button', { name: 'Kanne' }).click()
  await rerender(picker([sea!]))
  await expect.element(page.getByRole('combobox', { name: 'Sammlung' })).toHaveDisplayValue('Meer')
  await page.getByRole('button', { name: '1 Bild hinzufügen' }).click()
  // Until they are there, whoever closes the window is asked.
  await expect.poll(() => imports).toEqual([['Meer', true]])
  await expect.poll(pageWorks).toBe(false)
})

test('a link to a board opens it, also as a phone shares it and where words are searched', async () => {
  const pinterestSearch = vi.fn(async () => ({ pins: [] }))
  vi.stubGlobal('vazuvedDesktop', { pinterestSearch })
  await render(<PinterestPicker collections={[]} onClose={() => {}} onImported={() => {}} />)
  await page.getByRole('textbox', { name: 'Suchbegriff' }).fill('Schau dir das an! https://pin.it/4abcDEF')
  await page.getByRole('button', { name: 'Suchen' }).click()
  await expect
    .poll(() => pinterestSearch.mock.calls)
    .toEqual([[{ boardUrl: 'https://pin.it/4abcDEF', page: 0, workspaceId: 'main' }]])
  await expect.element(page.getByRole('textbox', { name: 'Name der Sammlung' })).toHaveValue('')
})

test('a new collection is named after the search that its pictures come from', async () => {
  const pins = [{ id: 'p1', pinUrl: '', thumbUrl: '', imageUrl: '', alt: 'Kanne' }]
  const pinterestSearch = async ({ query }: { query: string }) => ({ pins: query === 'Tee' ? pins : [] })
  vi.stubGlobal('vazuvedDesktop', { pinterestSearch })
  await render(<PinterestPicker collections={[]} onClose={() => {}} onImported={() => {}} />)
  const search = async (words: string) => {
    await page.getByRole('textbox', { name: 'Suchbegriff' }).fill(words)
    await page.getByRole('button', { name: 'Suchen' }).click()
  }
  const name = page.getByRole('textbox', { name: 'Name der Sammlung' })
  await search('Tea')
  await search('Tee')
  await expect.element(name).toHaveValue('Tee')
  await page.getByRole('button', { name: 'Kanne' }).click()
  await search('Tassen')
  await expect.element(name).toHaveValue('Tee')
})

test('whoever signs in to Pinterest while a search runs in that window hears why it waits', async () => {
  const closeBrowser = vi.fn(async () => {})
  vi.stubGlobal('vazuvedDesktop', {
    pinterestSearch: async () => ({ pins: [], needsLogin: true }),
    openBrowser: async () => ({ browserVisible: true, url: 'https://www.tiktok.com/search/photo?q=tee' }),
    closeBrowser,
  })
  const picker = <PinterestPicker collections={[]} onClose={() => {}} onImported={() => {}} />
  await render(
    <>
      {picker}
      <ToastHost />
    </>,
  )
  await page.getByRole('textbox', { name: 'Suchbegriff' }).fill('Tee')
  await page.getByRole('button', { name: 'Suchen' }).click()
  await page.getByRole('button', { name: 'In Pinterest anmelden' }).click()
  await expect.element(page.getByText(/^Gerade läuft .* oder Suche/).first()).toBeVisible()
  expect(closeBrowser).toHaveBeenCalledOnce()
})

test('whoever gets no pictures can look at the same search on Pinterest, where a security check may wait', async () => {
  const openBrowser = vi.fn(async (url: string) => ({ browserVisible: true, url }))
  vi.stubGlobal('vazuvedDesktop', { pinterestSearch: async () => ({ pins: [] }), openBrowser })
  await render(<PinterestPicker collections={[]} onClose={() => {}} onImported={() => {}} />)
  await page.getByRole('textbox', { name: 'Suchbegriff' }).fill('Tee & Meer')
  await page.getByRole('button', { name: 'Suchen' }).click()
  await page.getByRole('button', { name: 'Auf Pinterest nachsehen' }).click()
  const address = 'https://www.pinterest.com/search/pins/?q=Tee%20%26%20Meer'
  expect(openBrowser.mock.calls).toEqual([[address, { workspaceId: 'main' }]])
})
