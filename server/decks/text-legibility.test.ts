import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { Slide, SlideDesign } from '../../src/models/slide/slide-types.ts'
import { legibleSlides } from './text-legibility.ts'

const frame = { titleX: 0.1, titleY: 0.2, titleWidth: 0.8, titleHeight: 0.2 }
const slide = (design: SlideDesign, more: Partial<Slide> = {}): Slide => ({
  title: 'Gut lesbar',
  body: '',
  image: 'photo',
  imagePrompt: '',
  layers: [],
  design: { overlay: 'none', titleColor: '#ffffff', ...frame, ...design },
  ...more,
})
/** An even photo. Against white, grey 144 has a contrast of about 3.2, grey 155 of about 2.8. */
const photo = (grey: number) => async () =>
  sharp({ create: { width: 80, height: 100, channels: 3, background: { r: grey, g: grey, b: grey } } })
    .png()
    .toBuffer()

interface Repair {
  what: string
  grey: number
  design?: SlideDesign
  darken?: boolean
  changes: SlideDesign
}

const repairs: Repair[] = [
  { what: 'readable text stays', grey: 100, changes: {} },
  { what: 'nearly readable text gets a shadow', grey: 144, changes: { titleShadow: true } },
  {
    what: 'white text on a light photo turns dark',
    grey: 230,
    changes: { titleColor: '#111118', titleShadow: false },
  },
  {
    what: 'dark text on a dark photo turns white',
    grey: 40,
    design: { titleColor: '#222222' },
    changes: { titleColor: '#ffffff', titleShadow: true },
  },
  {
    what: 'nearly readable dark text turns white, as a dark shadow would not help it',
    grey: 105,
    design: { titleColor: '#222222' },
    changes: { titleColor: '#ffffff', titleShadow: true },
  },
  {
    what: 'a text with a look is left alone',
    grey: 230,
    design: { titleTextLook: 'tiktok-classic' },
    changes: {},
  },
  { what: 'a text in a box is left alone', grey: 230, design: { titleHighlight: 'dark' }, changes: {} },
  {
    what: 'a cropped photo is left alone',
    grey: 230,
    design: { imageCrop: { x: 0.5, y: 0.5, zoom: 2 } },
    changes: {},
  },
]
for (const { what, grey, design = {}, changes } of repairs) {
  test(what, async () => {
    const given = slide(design)
    const [repaired] = await legibleSlides([given], { photoBytes: photo(grey) })
    expect(repaired).toEqual({ ...given, design: { ...given.design, ...changes } })
  })
}

/** Black and white stripes: no single ink is readable on them. */
const stripes = async () => {
  const bars = Array.from(
    { length: 10 },
    (_, row) => `<rect y="${row * 20}" width="160" height="10" fill="#fff"/>`,
  )
  return sharp(
    Buffer.from(`<svg width="160" height="200"><rect width="160" height="200"/>${bars.join('')}</svg>`),
  )
    .png()
    .toBuffer()
}

test('on a restless photo darkening helps, or a text box where the photo must stay', async () => {
  const white = slide({ background: '#000000' })
  const [darkened] = await legibleSlides([white], { photoBytes: stripes })
  expect(darkened?.design).toMatchObject({ overlay: 'strong', titleShadow: true, titleColor: '#ffffff' })
  const [boxed] = await legibleSlides([white], { photoBytes: stripes, darken: false })
  expect(boxed?.design).toEqual({ ...white.design, titleHighlight: 'dark' })
})

test('colours on photos that were there before stay, whoever chose them', async () => {
  const before = [slide({}), slide({}, { image: '' })]
  const slides = [before[0]!, slide({})]
  const [kept, repaired] = await legibleSlides(slides, { photoBytes: photo(230), before })
  expect(kept).toBe(before[0])
  expect(repaired?.design?.titleColor).toBe('#111118')
})

test('a photo that can not be read leaves its slide as it was, and the others are still repaired', async () => {
  const light = photo(230)
  const slides = [slide({}, { image: 'broken' }), slide({}, { image: 'gone' }), slide({})]
  const repaired = await legibleSlides(slides, {
    photoBytes: async (address) =>
      address === 'photo' ? light() : address === 'gone' ? null : Buffer.from('x'),
  })
  expect(repaired.slice(0, 2)).toEqual(slides.slice(0, 2))
  expect(repaired[2]?.design?.titleColor).toBe('#111118')
})
