import { expect, test } from 'vitest'
import { createFallbackPhotos } from './fallback-photos.ts'

const assets = [
  { id: '1', workspaceId: 'main', url: '/media/a.JPG' },
  { id: '2', workspaceId: 'main', url: '/media/b.png', kind: 'sticker' },
  { id: '3', workspaceId: 'acme', url: '/media/c.png' },
  { id: '4', workspaceId: 'main', url: '/media/speech.mp3' },
  { id: '5', workspaceId: 'main', url: '/media/d.webp' },
]
const photos = createFallbackPhotos({
  store: { cachedList: () => assets as never },
  starterDraft: async ({ templateId }) => ({
    slides: [1, 2, 3, 4].map((index) => ({ image: `/media/${templateId}-${index}.jpg` })) as never,
  }),
})
const request = { workspaceId: 'main', language: 'de', templateId: null, count: 3 }

test("a brand's own photos stand in, no stickers, sounds or those of others", async () => {
  expect(await photos({ ...request, source: 'own' })).toEqual(['/media/d.webp', '/media/a.JPG'])
})

test('what an AI drew for another slideshow only helps out where there are no photos', async () => {
  const drawn = ['Assistent · Slide-Bild', 'Eigene Version · Bild 2'].map((name, index) => ({
    ...{ id: `ai-${index}`, workspaceId: 'main', name, url: `/media/ai-${index}.png` },
  }))
  const ownOf = (pictures: object[]) =>
    createFallbackPhotos({
      store: { cachedList: () => pictures as never },
      starterDraft: async () => ({ slides: [] }),
    })({ ...request, source: 'own', count: 6 })
  expect(await ownOf([...assets, ...drawn])).toEqual(['/media/d.webp', '/media/a.JPG'])
  expect(await ownOf(drawn)).toHaveLength(2)
})

test('photos of the template come first, then those of others on its subject', async () => {
  const found = await photos({ ...request, source: 'template', templateId: 'money-habits' })
  expect(found).toHaveLength(7)
  expect(found.slice(0, 4).every((url) => url.startsWith('/media/money-habits-'))).toBe(true)
  expect(new Set(found).size).toBe(7)
  expect(await photos({ ...request, source: 'template', templateId: 'gone' })).toHaveLength(7)
})
