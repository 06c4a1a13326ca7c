/*
 * Checks the labels and the order of what imageChoices offers for one slide, with the same brand
 * pictures and source post in each case.
 */
import { expect, test } from 'vitest'
import { createManualSlide } from '../../models/editor/slide-list.ts'
import { imageChoices } from './image-choices.ts'

/**
 * The third entry is audio, so no expected list names it. Without createdAt, the two pictures keep
 * this order.
 */
const vault = [
  { id: 'a', url: '/media/a.png', name: 'Strand' },
  { id: 'b', url: '/media/b.png', name: 'Wald' },
  { id: 'c', url: '/api/ai/assets/c.mp3', name: 'Sprachspur', mime: 'audio/mpeg' },
]
const source = { id: 'post', files: [{ index: 1, url: '/media/original.png' }] }

test.each([
  ['without a picture, the brand’s as they are', '', ['Strand', 'Wald']],
  ['a picture of the brand comes first', '/media/b.png', ['Wald', 'Strand']],
  [
    'one from elsewhere is offered as the own',
    '/media/own.png',
    ['Aktuelles eigenes Bild', 'Strand', 'Wald'],
  ],
  [
    'the original names its rights',
    '/media/original.png',
    ['Originalbild (Rechte bestätigt)', 'Strand', 'Wald'],
  ],
])('%s', (_, image, labels) => {
  // Index 0 has to lead to the file with index 1 for the last case to hold.
  const slide = { ...createManualSlide(), image, sourceIndex: 0 }
  expect(imageChoices(slide, { source, vault }).map(({ label }) => label)).toEqual(labels)
})
