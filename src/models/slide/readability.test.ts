import { describe, expect, test } from 'vitest'
import { slideFontContext } from '../../../tests/support/slide-fonts.ts'
import { inspectSlideReadability, readabilityFonts, referenceTextGeometry } from './readability.ts'
import type { Slide, SlideLayer } from './slide-types.ts'

const ctx = slideFontContext()
const textLayer = (fields: object) =>
  ({ type: 'text', text: 'Hallo', x: 0.1, y: 0.7, ...fields }) as SlideLayer
const design = { titleY: 0.1, titleHeight: 0.2, bodyY: 0.4, bodyHeight: 0.2 }
const slide: Partial<Slide> = {
  title: 'Ruhe',
  body: 'Ein kurzer Satz.',
  design,
  layers: [{ type: 'icon' } as SlideLayer, textLayer({ id: 'a', height: 0.1 })],
}

test('every text that shows is measured as it is drawn', () => {
  const checks = inspectSlideReadability(ctx, slide)
  expect(checks.map(({ id, label, size, small }) => [id, label, size, small])).toEqual([
    ['title', 'Titel', 76, false],
    ['body', 'Text', 36, false],
    ['a', 'Textebene 2', 36, false],
  ])
  expect(inspectSlideReadability(null, slide)).toEqual([])
  expect(referenceTextGeometry({ ...slide, title: ' ', design: { bodyVisible: false } })).toHaveLength(1)
})

test('a text that shrinks is small, one that does not fit is cut off', () => {
  const long = 'Sehr viel Text '.repeat(80)
  const [title] = inspectSlideReadability(ctx, { ...slide, title: long })
  expect(title).toMatchObject({ small: true, overflows: false })

  const layers = [
    textLayer({ text: long, height: 0.1 }),
    textLayer({ text: 'a\n'.repeat(200), height: 0.05 }),
  ]
  expect(inspectSlideReadability(ctx, { layers })).toMatchObject([
    { small: true, overflows: false },
    { overflows: true },
  ])
})

test('the number of a ranked title does not count', () => {
  const [title] = inspectSlideReadability(ctx, {
    ...slide,
    title: '#12 Lissabon',
    design: { titleWidth: 0.45, titleFontSize: 98 },
  })
  expect(title).toMatchObject({ size: 98 })
})

describe('covered texts', () => {
  test('know which text covers them', () => {
    const layers = [textLayer({ id: 'a', y: 0.1, height: 0.1 })]
    const [title, body, layer] = inspectSlideReadability(ctx, { ...slide, layers })
    expect(title?.overlapPairs?.map((pair) => pair.map((box) => box.id))).toEqual([['title', 'a']])
    expect(layer?.overlap).toBe(true)
    expect(body).not.toHaveProperty('overlap')
  })
})

test('the fonts of every text are known before it is measured', () => {
  const layers = [textLayer({ id: 'a' })]
  expect(readabilityFonts({ layers, design: null })).toEqual([{ family: '"Inter", sans-serif', weight: 400 }])
})
