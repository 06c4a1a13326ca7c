import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import type { BrandState } from '../../clients/state-reader.ts'
import { createApp } from '../controller/create-app.ts'
import { CreatorsList } from './CreatorsList.tsx'

test('creators whose profiles no search has visited are listed with the posts that were found', async () => {
  const accounts = [{ id: 'leaf', handle: 'Leaf', views: 50_000 }]
  const posts = [
    { id: '1', handle: 'bean.lab', niche: 'coffee', views: 40_000 },
    { id: '2', handle: 'bean.lab', niche: 'coffee', views: 30_000 },
    { id: '3', handle: 'Leaf', niche: 'tea', views: 900_000 },
    { id: '4', handle: 'offtopic', niche: 'tea', views: 90_000, raw: { relevance: { status: 'mismatch' } } },
  ]
  const app = createApp({ id: 'main', name: '' })
  app.update({ brandState: { accounts, posts } as unknown as BrandState })
  const list = await render(<CreatorsList app={app} />)
  const names = list.getByRole('button', { name: /^@/ })
  await expect.element(names.first()).toHaveTextContent('@bean.labcoffee · — Follower · 70K Aufrufe')
  expect(names.all()).toHaveLength(2)
})
