import { expect, test } from 'vitest'
import type { SlideFormat } from '../../models/decks/slide-format.ts'
import { templatePreviewDeck } from './template-preview-deck.ts'

test('a saved format and a starter template show their slides under the wished hook', async () => {
  const preview = [
    { title: 'Old hook', body: '', image: '/media/a.jpg', design: {} },
    { title: 'Then', body: '', image: '', design: {} },
  ]
  const formats = [{ id: 'sf-1', name: 'Calm', language: 'de', preview }] as unknown as SlideFormat[]
  const calm = await templatePreviewDeck({ kind: 'format', id: 'sf-1' }, { formats, hook: 'New hook' })
  expect(calm?.slides.map(({ title }) => title)).toEqual(['New hook', 'Then'])

  const starter = await templatePreviewDeck({ kind: 'starter', id: 'red-flags-green' }, { language: 'fr' })
  expect(starter).toMatchObject({ title: 'Red flags that turned green', language: 'en', theme: 'photo' })
  expect(starter?.slides).toHaveLength(6)

  for (const gone of [null, { kind: 'format', id: 'sf-2' }, { kind: 'starter', id: 'none' }] as const)
    expect(await templatePreviewDeck(gone, { formats })).toBeNull()
})
