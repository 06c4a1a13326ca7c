/*
 * Checks copying and pasting on plain objects, without a browser's clipboard: elements become a
 * payload, a payload becomes layers, and a style passes from one text to another. The slides hold
 * just the fields that a case needs, hence the casts. The table at the end decides whether a
 * pasted text merely accompanies a picture file.
 */
import { expect, test } from 'vitest'
import type { Slide, SlideLayer } from '../../models/slide/slide-types.ts'
import { elementsPayload, isCopiedPicture, pasteElements } from './element-clipboard.ts'
import { copyElementStyle, pasteElementStyle } from './style-copy.ts'

test('a copied heading has the weight and the capitals that its slide shows', () => {
  const slide = { title: 'Straße', body: 'Text', design: { titleTextTransform: 'uppercase' }, layers: [] }
  const copied = elementsPayload(slide as unknown as Slide, ['title', 'body'])
  expect(copied?.items).toMatchObject([
    { text: 'STRASSE', weight: 700 },
    { text: 'Text', weight: 400 },
  ])
})

test('a text that takes the style of a heading gets its weight, whichever text it is', () => {
  const layers = [{ id: 'added', type: 'text', text: 'Added', font: 'classic', weight: 400 }]
  const slide = { title: 'Title', body: 'Text', design: {}, layers } as unknown as Slide
  const style = copyElementStyle(slide, 'title')!
  expect(pasteElementStyle(slide, 'added', style).layers).toMatchObject([{ weight: 700 }])
  expect(pasteElementStyle(slide, 'body', style).design).toMatchObject({ bodyFontWeight: 700 })
})

test('a copied text keeps the outline that its font draws around a heading, unless a look takes its place', () => {
  const design = { titleFontStyle: 'social-outline', bodyFontStyle: 'outline', bodyTextLook: 'tiktok-plain' }
  const slide = { title: 'Light', body: 'Line', design, layers: [] } as unknown as Slide
  const copied = pasteElements(slide, elementsPayload(slide, ['title', 'body'])).slide.layers
  // Index 1 is the body, as pasting keeps the order of the ids. Its look is cleared so that the
  // heading's outline has nothing in its way.
  const layer = { ...copied[1]!, look: undefined } as SlideLayer
  const restyled = pasteElementStyle(
    { ...slide, layers: [layer] },
    layer.id,
    copyElementStyle(slide, 'title')!,
  )
  // A layer without the field gives false, which is how the middle value shows that the body's
  // look has replaced its outline.
  const outlines = [...copied, ...restyled.layers].map((text) => 'strokeWidth' in text && text.strokeWidth)
  expect(outlines).toEqual([0.08, false, 0.08])
})

// The screenshot matches once '.png' is cut off its file's name. "Käse" matches although its
// umlaut is one character in the text and two in the name, because both are normalized.
test.each([
  ['', 'image.png', true],
  ['\r\n', 'image.png', true],
  ['https://example.com/bread.jpg?size=large', 'image.png', true],
  ['tea.png\nKäse.png', 'Ka\u0308se.png', true],
  ['Screenshot 2026-12-31 at 14.00.05', 'Screenshot 2026-12-31 at 14.00.05.png', true],
  ['A table\tas words', 'image.png', false],
  ['', '', false],
])('what is copied as %j with the file %j is a picture: %s', (text, name, isPicture) => {
  expect(isCopiedPicture(text, name ? [{ name }] : [])).toBe(isPicture)
})
