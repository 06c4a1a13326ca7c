import { expect, test } from 'vitest'
import type { Slide, SlideDesign, SlideLayer } from '../slide/slide-types.ts'
import { describeEditorChange } from './change-descriptions.ts'
import type { EditorSnapshot } from './editor-history.ts'

const layer = (id: string, fields: object = {}) =>
  ({ id, type: 'text', text: id, x: 0, ...fields }) as SlideLayer
const slide = (fields: object = {}) =>
  ({ title: 'A', body: 'B', image: '', design: {}, layers: [], ...fields }) as unknown as Slide
const designed = (design: SlideDesign) => slide({ design })
const deck = (...slides: Slide[]): EditorSnapshot => ({ slides, theme: 'paper', studioImage: '' })

const cases: [name: string, before: Slide[], after: Slide[], expected: object][] = [
  ['typing', [slide()], [slide({ body: 'C' })], { action: 'text', target: 'Text', selection: 'body' }],
  ['dragging a title', [slide()], [designed({ titleX: 0.1 })], { action: 'move', target: 'Überschrift' }],
  ['its corner', [slide()], [designed({ titleX: 0.1, titleFontSize: 80 })], { action: 'resize' }],
  ['hiding it', [slide()], [designed({ titleVisible: false })], { action: 'hide', selection: 'title' }],
  ['a new crop', [slide()], [designed({ imageFocal: 'top' })], { action: 'crop' }],
  [
    'another photo in place of a cropped one',
    [slide({ image: 'a', design: { imageCrop: { x: 0, y: 0, zoom: 2 } } })],
    [slide({ image: 'b' })],
    { action: 'image' },
  ],
  ['another ground', [slide()], [designed({ background: '#ffffff' })], { action: 'design' }],
  ['a new layer', [slide()], [slide({ layers: [layer('a')] })], { action: 'add', selection: 'a' }],
  ['a deleted one', [slide({ layers: [layer('a')] })], [slide()], { action: 'remove', selection: 'a' }],
  [
    'a recoloured one',
    [slide({ layers: [layer('a')] })],
    [slide({ layers: [layer('a', { color: '#000000' })] })],
    { action: 'color', target: 'Textebene' },
  ],
  ['a new slide', [slide()], [slide(), slide({ title: '' })], { action: 'slide-add', slideIndex: 1 }],
  ['a deleted slide', [slide(), slide({ title: 'X' })], [slide()], { action: 'slide-remove', slideIndex: 0 }],
  [
    'moved slides',
    [slide({ title: 'X' }), slide()],
    [slide(), slide({ title: 'X' })],
    { action: 'slide-order', slideIndex: 0 },
  ],
  [
    'frames of all slides',
    [slide(), slide()],
    [designed({ titleX: 0.1 }), designed({ titleColor: '#ffffff' })],
    { action: 'text-design' },
  ],
  [
    'colours of all slides',
    [slide(), slide()],
    [designed({ titleColor: '#ffffff' }), designed({ titleColor: '#ffffff' })],
    { action: 'slides' },
  ],
]
for (const [name, before, after, expected] of cases) {
  test(`${name} is named`, () => {
    expect(describeEditorChange(deck(...before), deck(...after))).toMatchObject(expected)
  })
}

test('another theme is named, and belongs to no slide', () => {
  const before = deck(slide())
  expect(describeEditorChange(before, { ...before, theme: 'dark' })).toEqual({ action: 'theme' })
})
