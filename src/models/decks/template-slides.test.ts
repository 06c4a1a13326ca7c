import { expect, test } from 'vitest'
import { lookOfSlides, templateSlides } from './template-slides.ts'

test('the crop of a template’s photo stays with that photo', () => {
  const text = { title: 'The garden', body: 'In its last spring.' }
  const imageCrop = { x: 0.8, y: 0.2, zoom: 3 }
  const own = ['/media/a.jpg', '/media/b.jpg']
  const look = lookOfSlides(
    own.map((image) => ({ ...text, image, imagePrompt: '', design: { imageCrop }, layers: [] })),
  )
  const cropsOf = (photos: string[]) =>
    templateSlides({ look, texts: [text, text], photos, language: 'en', closing: 'Bye' }).map(
      ({ design }) => design?.imageCrop,
    )
  expect(cropsOf(own)).toEqual([imageCrop, imageCrop, undefined])
  expect(cropsOf(['/media/new.jpg'])).toEqual([undefined, undefined, undefined])
})
