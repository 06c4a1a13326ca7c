import { describe, expect, test } from 'vitest'
import type { JsonRecord } from '../core/json.ts'
import {
  fillMissingImages,
  mergePendingImages,
  pendingImageSlides,
  photoGaps,
  withoutPendingImages,
} from './pending-images.ts'

const stored = {
  id: 'd1',
  slides: [{ imagePending: 'job:7' }, { image: '/media/3.png' }],
  lateImages: { 'job:3': '/media/3.png' },
}

describe('saving an older copy of the slides over a draft that got images', () => {
  const cases = [
    { slide: { imagePending: 'job:7' }, gives: { imagePending: 'job:7' }, why: 'still waits' },
    { slide: { imagePending: 'job:3', image: '' }, gives: { image: '/media/3.png' }, why: 'gets its image' },
    {
      slide: { imagePending: 'job:3', image: '/media/own.png' },
      gives: { image: '/media/own.png' },
      why: 'keeps its own',
    },
    { slide: { imagePending: 'job:9' }, gives: {}, why: 'stops waiting for nothing' },
    { slide: { imagePending: 'constructor' }, gives: {}, why: 'is not fooled by names' },
    { slide: { imagePending: null }, gives: {}, why: 'drops an empty marker' },
    { slide: { title: 'x' }, gives: { title: 'x' }, why: 'passes without a marker' },
  ]
  for (const { slide, gives, why } of cases) {
    test(`a slide ${why}`, () => expect(mergePendingImages([slide], stored)).toEqual([gives]))
  }
})

test('only a running creation of this very draft owes it images', () => {
  const jobs: Record<string, object> = { job: { status: 'running', draftId: 'd1' } }
  const findJob = (id: string) => (jobs[id] as never) ?? null
  expect(pendingImageSlides(stored, findJob)).toEqual([0])
  jobs.job = { status: 'running', draftId: 'd2' }
  expect(pendingImageSlides(stored, findJob)).toEqual([])
  expect(withoutPendingImages(stored, 'job')).toEqual([{}, { image: '/media/3.png' }])
  expect(withoutPendingImages(stored, 'jo')).toBeNull()
})

test('a background for all slides leaves gaps only on those with a design', () => {
  const slides = [{ image: 'a' }, { title: 'x' }, { design: {} }, { design: { imagePlacement: 'none' } }]
  expect(photoGaps(slides)).toEqual([1, 2])
  expect(photoGaps(slides, '/media/sea.jpg')).toEqual([2])
})

describe('filling slides without an image', () => {
  const deck = [{ image: 'a' }, { title: 'x', design: { imagePlacement: 'none' } }, { image: ' ' }, {}]
  const cases = [
    {
      photos: ['a', 'b', 'c', 'b'],
      gives: ['a', 'b', 'c', 'b'],
      why: 'prefers photos that are new to the deck',
    },
    { photos: ['a', ''], gives: ['a', 'a', 'a', 'a'], why: 'repeats a shown photo when there is no other' },
    { photos: [], gives: ['a', undefined, ' ', undefined], why: 'changes nothing without photos' },
  ]
  for (const { photos, gives, why } of cases) {
    test(why, () => {
      const { slides, filled } = fillMissingImages<JsonRecord>(deck, photos)
      expect(slides.map(({ image }) => image)).toEqual(gives)
      expect(filled).toEqual(photos.length ? [1, 2, 3] : [])
      expect(slides[1]).toMatchObject({
        title: 'x',
        design: { imagePlacement: photos.length ? 'full' : 'none' },
      })
    })
  }
})
