import { describe, expect, test } from 'vitest'
import type { Slide } from '../slide/slide-types.ts'
import { createEditorContext, hasPendingImages, mergeLateImages, queueDraftSave } from './slide-operations.ts'

const aSlide = (fields: Partial<Slide>) =>
  ({ title: '', body: '', image: '', layers: [], ...fields }) as Slide

test('saves of an editor wait for each other and hand on the id', async () => {
  const context = createEditorContext()
  const sent: unknown[] = []
  const persist = async (body: { title: string; id: string | null }) => {
    sent.push(body)
    if (body.title === 'A') throw new Error('offline')
    return { id: 'draft-1' }
  }
  const saves = ['A', 'B', 'C'].map((title) => queueDraftSave(context, { title }, persist))
  const results = await Promise.allSettled(saves)
  expect(results.map((result) => result.status)).toEqual(['rejected', 'fulfilled', 'fulfilled'])
  expect(sent).toEqual([
    { title: 'A', id: null },
    { title: 'B', id: null },
    { title: 'C', id: 'draft-1' },
  ])
  expect(createEditorContext().key).toBe(context.key + 1)
})

describe('an image that arrives late', () => {
  const waiting = aSlide({ imagePending: 'job:1' })
  const cases: [string, Slide, object, Partial<Slide>][] = [
    [
      'fills its slide',
      waiting,
      { slides: [{}], lateImages: { 'job:1': '/media/a.png' } },
      { image: '/media/a.png' },
    ],
    ['is no longer awaited when it failed', waiting, { slides: [{}] }, { image: '' }],
    [
      'never replaces a picture that was chosen meanwhile',
      { ...waiting, image: '/media/mine.png' },
      { slides: [waiting], lateImages: { 'job:1': '/media/a.png' } },
      { image: '/media/mine.png' },
    ],
  ]
  for (const [name, slide, stored, expected] of cases) {
    test(name, () => expect(mergeLateImages([slide], stored)).toEqual([aSlide(expected)]))
  }

  test('is awaited as long as the stored draft waits for it', () => {
    const slides = [waiting]
    expect(mergeLateImages(slides, { slides: [waiting] })).toBe(slides)
    expect([hasPendingImages(slides), hasPendingImages([{ ...waiting, image: 'a' }])]).toEqual([true, false])
  })
})
