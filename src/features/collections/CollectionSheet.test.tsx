/*
 * Plays through removing a photo, taking it back, and deleting the whole collection, with a faked
 * `fetch` that records each request and accepts them all. The toast host is rendered beside the
 * sheet, because the undo button lives there.
 */
import '../../kit/tokens.css'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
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
  // It stays the same throughout, as `onChanged` does nothing here. The photo is therefore still
  // listed after its removal and can be removed a second time.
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
      ['/api/collections/ic-1/remove', { itemIds: ['im-1'], takeBack: true }],
    ])
  // What was removed before the whole collection went has no place to come back to.
  await page.getByRole('button', { name: 'Entfernen' }).click()
  await expect.element(page.getByText('Rückgängig')).toBeVisible()
  // This press only opens the question, whose confirming button has the same label. The next
  // lookup finds that one.
  await page.getByRole('button', { name: 'Sammlung löschen' }).click()
  // With the mouse, a second press at once counts nowhere.
  page.getByRole('button', { name: 'Sammlung löschen' }).element().focus()
  await userEvent.keyboard('{Enter}')
  // By itself, it goes after 20 seconds.
  await expect.element(page.getByText('Rückgängig'), { timeout: 5000 }).not.toBeInTheDocument()
})
