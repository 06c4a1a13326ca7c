import { expect, test } from 'vitest'
import type { SlideDesign } from '../slide/slide-types.ts'
import { isTextRoleVisible } from '../slide/text-frames.ts'
import { formatFromSlides } from './slide-format.ts'
import { lookOfFormat, lookOfSlides, templateSlides, templateTextRules } from './template-slides.ts'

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

test('a list that an AI writes stays one, as on slides without a template', () => {
  const texts = [
    { title: 'Bake\nalong', body: '' },
    { title: 'Shopping', body: 'Oats \n Milk\nEggs' },
  ]
  const look = lookOfSlides(
    texts.map((text) => ({ ...text, image: '', imagePrompt: '', design: {}, layers: [] })),
  )
  const slides = templateSlides({ look, texts, photos: ['/media/a.jpg'], language: 'en' })
  expect(slides.map(({ title, body }) => [title, body])).toEqual([
    ['Bake along', ''],
    ['Shopping', 'Oats\nMilk\nEggs'],
  ])
})

const hidden = { bodyVisible: false }
const bold = { bodyFontStyle: 'bold', bodyColor: '#ffffff' } as const
const ownGrounds: { on: string; ground: SlideDesign; others: SlideDesign }[] = [
  { on: 'a photo, between others that hide theirs', ground: {}, others: hidden },
  { on: 'plain ground', ground: { imagePlacement: 'none' }, others: bold },
  { on: 'plain ground beside a photo', ground: { imagePlacement: 'top' }, others: bold },
  { on: 'a part of a photo', ground: { imageCrop: { x: 0.8, y: 0.2, zoom: 3 } }, others: bold },
]
for (const { on, ground, others } of ownGrounds) {
  test(`a text on ${on} keeps its colour and font`, () => {
    const note: SlideDesign = { ...ground, bodyFontStyle: 'inter', bodyColor: '#0b1a12' }
    const text = { title: 'Skyr jars', body: 'Berries on top.' }
    const image = '/media/a.jpg'
    const look = lookOfSlides(
      [others, others, note, others, others].map((design) => ({
        ...{ ...text, image, imagePrompt: '', layers: [] },
        design,
      })),
    )
    const slides = templateSlides({ look, texts: Array(5).fill(text), photos: [image], language: 'en' })
    expect(slides[2]?.design).toMatchObject(note)
  })
}

test('a title that an earlier template hid has the letters of the sentence that it stands with', () => {
  const text = { title: 'Oat soap', body: 'For dry hands.' }
  const quote: SlideDesign = { imagePlacement: 'none', background: '#fffaf0', titleVisible: false }
  const letters: SlideDesign = {
    titleHighlight: 'dark',
    bodyFontStyle: 'social-outline',
    bodyColor: '#ffffff',
  }
  const slides = [{}, { ...quote, ...letters }, {}].map((design) => ({
    ...text,
    image: '/media/a.jpg',
    design,
  }))
  const format = formatFromSlides(slides, { source: { kind: 'draft', id: 'd' } })
  const look = lookOfFormat({ ...format, id: 'sf-1', workspaceId: 'main', createdAt: '', updatedAt: '' })
  const made = templateSlides({ look, texts: [text, text, text], photos: ['/media/a.jpg'], language: 'en' })
  const { titleHighlight, ...shown } = made[1]?.design ?? {}
  expect(shown).toMatchObject({ titleVisible: true, titleFontStyle: 'social-outline', titleColor: '#ffffff' })
  expect(titleHighlight).toBeUndefined()
})

test('a template whose photos carry a heading alone leaves out the cards that hold a recipe', () => {
  const photo: SlideDesign = { imagePlacement: 'full', bodyVisible: false }
  const look = lookOfSlides(
    [photo, photo, { imagePlacement: 'none' } as const, photo, { imagePlacement: 'none' } as const].map(
      (design) => ({
        title: 'Skyr jars',
        body: 'Berries on top.',
        image: '',
        imagePrompt: '',
        design,
        layers: [],
      }),
    ),
  )
  const texts = Array(6).fill({ title: 'Lentil soup', body: '' })
  const slides = templateSlides({ look, texts, photos: ['/media/a.jpg'], language: 'en' })
  expect(slides.map(({ image }) => image)).toEqual(Array(6).fill('/media/a.jpg'))
})

test('slides of text leave the photos to the others', () => {
  const text = { title: 'Lavender', body: 'From the field.' }
  const look = lookOfSlides(
    (['full', 'none', 'full'] as const).map((imagePlacement) => ({
      ...{ ...text, image: '', imagePrompt: '', layers: [] },
      design: { imagePlacement },
    })),
  )
  const photos = ['/media/a.jpg', '/media/b.jpg', '/media/c.jpg']
  const slides = templateSlides({ look, texts: [text, text, text], photos, language: 'en', closing: 'Bye' })
  expect(slides.map(({ image }) => image)).toEqual([photos[0], '', photos[1], photos[2]])
})

test('a template that was saved with its closing slide cuts the text of no tip', () => {
  const text = { title: 'Lemongrass', body: 'Calms the stomach.' }
  const photos = ['/media/a.jpg']
  const saved = (closing: boolean) => {
    const look = lookOfSlides(Array(5).fill({ ...text, image: '', imagePrompt: '', design: {}, layers: [] }))
    const deck = templateSlides({
      look,
      texts: Array(5).fill(text),
      photos,
      language: 'en',
      closing: 'Visit us',
    })
    const format = formatFromSlides(deck, { source: { kind: 'draft', id: 'd' }, ctaLast: closing })
    return lookOfFormat({ ...format, id: 'sf-1', workspaceId: 'main', createdAt: '', updatedAt: '' })
  }
  const bodies = (look: ReturnType<typeof saved>, closing?: string) =>
    templateSlides({ look, texts: Array(5).fill(text), photos, language: 'en', closing })
      .map(({ body }) => (body ? 'x' : '-'))
      .join('')
  expect(bodies(saved(false))).toBe('xxxxx')
  expect(bodies(saved(false), 'Visit us')).toBe('xxxxx-')
  expect(bodies(saved(true), 'Visit us')).toBe('xxxxx-')
  // Here the last text is the call to action.
  expect(bodies(saved(true))).toBe('xxxx-')
})

test('a tip keeps its explanation where the slide of an own template had a title alone, in the font of the others', () => {
  const text = { title: 'Lemongrass', body: 'Calms the stomach.' }
  const note: SlideDesign = { bodyFontStyle: 'oswald' }
  const madeLike = (designs: SlideDesign[]) => {
    const slides = designs.map((design) => ({ ...text, image: '/media/a.jpg', design }))
    const format = formatFromSlides(slides, { source: { kind: 'draft', id: 'd' } })
    const look = lookOfFormat({ ...format, id: 'sf-1', workspaceId: 'main', createdAt: '', updatedAt: '' })
    return templateSlides({ look, texts: Array(4).fill(text), photos: ['/media/a.jpg'], language: 'en' })
  }
  const made = madeLike([hidden, hidden, note, hidden])
  expect(made.map((slide) => isTextRoleVisible(slide, 'body'))).toEqual([false, true, true, true])
  expect(made.slice(1).map(({ design }) => design?.bodyFontStyle)).toEqual(['oswald', 'oswald', 'oswald'])
  // A last word after titles alone makes no tips of them.
  expect(madeLike([hidden, hidden, hidden, note]).map(({ body }) => body)).toEqual(['', '', '', ''])
})

test('a sentence that is a word longer than a template of few words asks for isn’t cut', () => {
  const look = lookOfSlides(
    Array(3).fill({
      title: 'Plan it',
      body: 'On Sunday.',
      image: '',
      imagePrompt: '',
      design: {},
      layers: [],
    }),
  )
  const text = { title: 'Lemongrass tea', body: 'Calms the stomach after a heavy dinner.' }
  expect(templateTextRules(look)).toContain('never more than 8 words')
  const made = templateSlides({ look, texts: Array(3).fill(text), photos: ['/media/a.jpg'], language: 'en' })
  expect(made[1]).toMatchObject(text)
})
