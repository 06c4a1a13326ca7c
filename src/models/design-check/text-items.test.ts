import { describe, expect, test } from 'vitest'
import type { Slide, SlideLayer } from '../slide/slide-types.ts'
import { estimateMeasureContext, slideTextItems, targetLabel, textInkBox } from './text-items.ts'

const layer = (fields: object) => ({ type: 'text', text: 'Hallo', ...fields }) as SlideLayer

test('every text that shows is an item with the colours it is drawn in', () => {
  const slide: Partial<Slide> = {
    title: 'Titel',
    body: ' ',
    design: { accent: '#ff0000', titleOpacity: 0.5 },
    layers: [
      layer({ id: 'a', visible: false }),
      layer({ id: 'b', strokeWidth: 0.05 }),
      layer({ id: 'c', strokeWidth: 0.04 }),
    ],
  }
  const items = slideTextItems(slide)
  expect(items.map(({ id, color, outline }) => [id, color, outline])).toEqual([
    ['title', '#ff0000', false],
    ['b', '#ffffff', true],
    ['c', '#ffffff', false],
  ])
  expect(targetLabel(items[1]!, slide)).toEqual({ key: 'Textebene {n}', values: { n: 2 } })
  expect(slideTextItems({ title: 'Alt', body: 'Text' })).toMatchObject([
    { legacy: true, box: null },
    { id: 'body' },
  ])
  expect(slideTextItems('kaputt')).toEqual([])
})

describe('the ink of a text', () => {
  const ctx = estimateMeasureContext()
  const ink = (design: Slide['design']) => {
    const slide = { title: 'Hallo', body: '', design }
    return textInkBox(ctx, slide, slideTextItems(slide)[0]!)!
  }
  // Five letters of 76 px, each a little over half as wide.
  const width = (5 * 76 * 0.54) / 1080

  test('is as wide as its words and stands where they are aligned', () => {
    const frame = { titleX: 0.1, titleY: 0.2, titleWidth: 0.8, titleHeight: 0.3 }
    expect(ink(frame)).toMatchObject({ x: 0.1, y: 0.2, width: expect.closeTo(width) })
    expect(ink(frame).height).toBeCloseTo((76 * 1.14) / 1350)
    expect(ink({ ...frame, titleAlign: 'center' }).x).toBeCloseTo(0.5 - width / 2)
    expect(ink({ ...frame, titleAlign: 'right' }).x).toBeCloseTo(0.9 - width)
  })

  test('counts the letter spacing, and is the whole frame where it cannot be measured', () => {
    const spaced = { layers: [layer({ letterSpacing: 0.5, size: 40, x: 0.1, width: 0.8 })] }
    const item = slideTextItems(spaced)[0]!
    expect(textInkBox(ctx, spaced, item)!.width).toBeCloseTo((5 * 40 * 1.04) / 1080)
    const broken = {
      ...ctx,
      measureText: () => {
        throw new Error('no font')
      },
    }
    expect(textInkBox(broken, spaced, item)).toEqual(item.box)
  })
})
