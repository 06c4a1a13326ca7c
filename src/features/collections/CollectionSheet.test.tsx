import '../../kit/tokens.css'
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ToastHost } from '../../kit/toasts.tsx'
import type { ImageCollection } from '../../models/collections/image-collection.ts'
import { CollectionSheet } from './CollectionSheet.tsx'

afterEach(() => vi.restoreAllMocks())

test('a photo that was removed by mistake is taken back', async () => {
  const sent: [path: string, body: unknown][] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (input, init) => {
    sent.push([String(input), JSON.parse(String(init?.body))])
    return Response.json({})
  })
  const item = {
    id: 'im-1',
    url: '/media/a.png',
    source: 'upload',
    sourceUrl: null,
    alt: 'Balkon',
    addedAt: '',
  }
  const collection = {
    id: 'ic-1',
    workspaceId: 'main',
    name: 'Balkon',
    items: [item],
  } as unknown as ImageCollection
  await render(
    <>
      <CollectionSheet
        collection={collection}
        onClose={() => {}}
        onChanged={() => {}}
        onPinterest={() => {}}
      />
      <ToastHost />
    </>,
  )

  await page.getByRole('button', { name: 'Entfernen' }).click()
  await page.getByText('Rückgängig').click()

  await expect
    .poll(() => sent)
    .toEqual([
      ['/api/collections/ic-1/remove', { itemIds: ['im-1'] }],
      ['/api/collections/ic-1/add', { items: [{ url: '/media/a.png', source: 'upload', alt: 'Balkon' }] }],
    ])
})
