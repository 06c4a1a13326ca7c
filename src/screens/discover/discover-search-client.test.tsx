import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useDiscoverySearch } from './discover-search-client.ts'

const found = { titles: [] as string[] }
vi.stubGlobal('fetch', async () => {
  const items = found.titles.map((id) => ({ id }))
  return Response.json({ items, total: items.length, counts: { matches: items.length } })
})

function Cards({ news, sort = 'views', pageSize }: { news: number; sort?: string; pageSize?: string }) {
  const { result } = useDiscoverySearch({ q: 'drinks', sort, pageSize }, { refreshKey: news })
  return <p>{result?.items.map(({ id }) => id).join(', ')}</p>
}

/** The returned function lets the hand rest. */
function keepStirring(type: 'pointermove' | 'scroll'): () => void {
  const stir = () => window.dispatchEvent(new Event(type))
  stir()
  const timer = setInterval(stir, 50)
  const rest = () => clearInterval(timer)
  onTestFinished(rest)
  return rest
}

test('what a search finds meanwhile moves no card that somebody aims at, but a new order shows at once', async () => {
  found.titles = ['Tea']
  const { rerender } = await render(<Cards news={0} />)
  await expect.element(page.getByText('Tea')).toBeVisible()
  const rest = keepStirring('pointermove')
  found.titles = ['Juice', 'Tea']
  await rerender(<Cards news={1} />)
  await new Promise((resolve) => setTimeout(resolve, 300))
  await expect.element(page.getByText('Tea', { exact: true })).toBeVisible()
  await rerender(<Cards news={1} sort="likes" />)
  await expect.element(page.getByText('Juice, Tea'), { timeout: 500 }).toBeVisible()
  found.titles = ['Milk', 'Juice', 'Tea']
  await rerender(<Cards news={2} sort="likes" />)
  rest()
  await expect.element(page.getByText('Milk, Juice, Tea'), { timeout: 3000 }).toBeVisible()
})

test('whoever scrolls to the end of a running search gets the next posts at once, also when it finds one then', async () => {
  found.titles = ['Tea']
  const { rerender } = await render(<Cards news={0} sort="date" />)
  await expect.element(page.getByText('Tea')).toBeVisible()
  keepStirring('scroll')
  found.titles = ['Tea', 'Juice']
  await rerender(<Cards news={0} sort="date" pageSize="48" />)
  await rerender(<Cards news={1} sort="date" pageSize="48" />)
  await expect.element(page.getByText('Tea, Juice'), { timeout: 800 }).toBeVisible()
})
