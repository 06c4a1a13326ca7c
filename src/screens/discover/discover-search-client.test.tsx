import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useDiscoverySearch } from './discover-search-client.ts'

const found = { titles: [] as string[] }
vi.stubGlobal('fetch', async () => {
  const items = found.titles.map((id) => ({ id }))
  return Response.json({ items, total: items.length, counts: { matches: items.length } })
})

function Cards({ news, sort = 'views' }: { news: number; sort?: string }) {
  const { result } = useDiscoverySearch({ q: 'drinks', sort }, { refreshKey: news })
  return <p>{result?.items.map(({ id }) => id).join(', ')}</p>
}

test('what a search finds meanwhile moves no card that somebody aims at, but a new order shows at once', async () => {
  found.titles = ['Tea']
  const { rerender } = await render(<Cards news={0} />)
  await expect.element(page.getByText('Tea')).toBeVisible()
  const aim = setInterval(() => window.dispatchEvent(new PointerEvent('pointermove')), 50)
  found.titles = ['Juice', 'Tea']
  await rerender(<Cards news={1} />)
  await new Promise((resolve) => setTimeout(resolve, 300))
  await expect.element(page.getByText('Tea', { exact: true })).toBeVisible()
  await rerender(<Cards news={1} sort="likes" />)
  await expect.element(page.getByText('Juice, Tea'), { timeout: 500 }).toBeVisible()
  found.titles = ['Milk', 'Juice', 'Tea']
  await rerender(<Cards news={2} sort="likes" />)
  clearInterval(aim)
  await expect.element(page.getByText('Milk, Juice, Tea'), { timeout: 3000 }).toBeVisible()
})
