import { afterEach, expect, test, vi } from 'vitest'
import { setActiveWorkspace } from '../../clients/workspace-scope.ts'
import { collectPhotos } from './upload-photos.ts'

const brandOf = (id: string) => ({ id, name: id })
afterEach(() => {
  vi.restoreAllMocks()
  setActiveWorkspace(brandOf('main'))
})

test('photos go to the brand that they were chosen for, though another one is opened meanwhile', async () => {
  const sent: [path: string, brand: string | null][] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (input, init) => {
    sent.push([String(input), new Headers(init?.headers).get('X-Dividaro-Workspace')])
    setActiveWorkspace(brandOf('other'))
    return Response.json({ id: 'ic-new', url: `/media/${sent.length}.png` })
  })
  const photos = ['a.png', 'b.png'].map((name) => new File(['x'], name, { type: 'image/png' }))

  const { collectionId, failed } = await collectPhotos(photos, { newName: 'Meine Fotos' })

  expect([collectionId, failed]).toEqual(['ic-new', []])
  expect(sent).toEqual([
    ['/api/vault', 'main'],
    ['/api/vault', 'main'],
    ['/api/collections', 'main'],
    ['/api/collections/ic-new/add', 'main'],
  ])
})
