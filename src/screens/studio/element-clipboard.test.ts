import { expect, test } from 'vitest'
import type { Slide, SlideLayer } from '../../models/slide/slide-types.ts'
import { elementsPayload, pasteElements } from './element-clipboard.ts'
import { copyElementStyle, pasteElementStyle } from './style-copy.ts'

test('a copied heading has the weight and the capitals that its slide shows', () => {
  const slide = { title: 'Straße', body: 'Text', design: { titleTextTransform: 'uppercase' }, layers: [] }
  const copied = elementsPayload(slide as unknown as Slide, ['title', 'body'])
  expect(copied?.items).toMatchObject([
    { text: 'STRASSE', weight: 700 },
    { text: 'Text', weight: 400 },
  ])
})

test('a copied text keeps the outline that its font draws around a heading, unless a look takes its place', () => {
  const design = { titleFontStyle: 'social-outline', bodyFontStyle: 'outline', bodyTextLook: 'tiktok-plain' }
  const slide = { title: 'Light', body: 'Line', design, layers: [] } as unknown as Slide
  const copied = pasteElements(slide, elementsPayload(slide, ['title', 'body'])).slide.layers
  const layer = { ...copied[1]!, look: undefined } as SlideLayer
  const restyled = pasteElementStyle(
    { ...slide, layers: [layer] },
    layer.id,
    copyElementStyle(slide, 'title')!,
  )
  const outlines = [...copied, ...restyled.layers].map((text) => 'strokeWidth' in text && text.strokeWidth)
  expect(outlines).toEqual([0.08, false, 0.08])
})
