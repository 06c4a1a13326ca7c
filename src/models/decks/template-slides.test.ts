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

test('slides of text keep their colour and font between more photos that hide theirs', () => {
  const photo = { bodyVisible: false }
  const note = { imagePlacement: 'none', bodyFontStyle: 'inter', bodyColor: '#0b1a12' } as const
  const text = { title: 'Skyr jars', body: 'Berries on top.' }
  const look = lookOfSlides(
    [photo, photo, note, photo, photo].map((design) => ({
      ...text,
      image: '',
      imagePrompt: '',
      design,
      layers: [],
    })),
  )
  const slides = templateSlides({
    look,
    texts: Array(5).fill(text),
    photos: ['/media/a.jpg'],
    language: 'en',
  })
  expect(slides[2]?.design).toMatchObject(note)
})
