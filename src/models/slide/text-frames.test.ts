import { describe, expect, test } from 'vitest'
import {
  harmonizeTypography,
  normalizedTextFrames,
  repairTextFrames,
  textFramesOverlap,
  validateTextFrames,
} from './text-frames.ts'

const frame = (x: number, y: number, width: number, height: number) => ({
  x: expect.closeTo(x, 6),
  y: expect.closeTo(y, 6),
  width: expect.closeTo(width, 6),
  height: expect.closeTo(height, 6),
})

describe('resolving frames', () => {
  test('an empty or broken design gets the default frames', () => {
    const expected = {
      legacy: frame(0.08, 0.28, 0.84, 0.48),
      title: frame(0.08, 0.28, 0.84, 0.2304),
      body: frame(0.08, 0.5354, 0.84, 0.2246),
    }
    expect(normalizedTextFrames()).toEqual(expected)
    expect(normalizedTextFrames({ titleX: '0.5', titleY: Number.NaN, textZone: 7 })).toEqual(expected)
  })

  test('texts stand beside the photo and inside the margins', () => {
    expect(normalizedTextFrames({ imagePlacement: 'left' }).body).toMatchObject({ x: 0.52, width: 0.41 })
    expect(normalizedTextFrames({ imagePlacement: 'right' }).title.x).toBe(0.06)
    expect(normalizedTextFrames({ textZone: 'bottom' }).legacy.y).toBeCloseTo(0.47)
    expect(normalizedTextFrames({ titleX: 2, titleWidth: 0.3 }).title.x).toBeCloseTo(0.67)
  })
})

describe('overlapping texts', () => {
  const design = (title: [number, number], body: [number, number]) => ({
    titleY: title[0],
    titleHeight: title[1],
    bodyY: body[0],
    bodyHeight: body[1],
  })
  const slide = (title: [number, number], body: [number, number]) => ({
    title: 'Titel',
    body: 'Text',
    design: design(title, body),
  })

  const repairs = [
    { name: 'the body moves down', slide: slide([0.1, 0.2], [0.2, 0.3]), titleY: 0.1, bodyY: 0.325 },
    { name: 'the title moves up', slide: slide([0.4, 0.3], [0.5, 0.3]), titleY: 0.175, bodyY: 0.5 },
    { name: 'both shrink', slide: slide([0.1, 0.5], [0.2, 0.5]), titleY: 0.05, bodyY: 0.5125 },
  ]
  for (const { name, slide, titleY, bodyY } of repairs) {
    test(name, () => {
      const repaired = repairTextFrames(slide)
      expect(repaired).toMatchObject({ changed: true, validation: { valid: true, issues: [] } })
      expect(repaired.design.titleY).toBeCloseTo(titleY)
      expect(repaired.design.bodyY).toBeCloseTo(bodyY)
    })
  }

  test('a text nobody sees overlaps nothing', () => {
    const overlapping = slide([0.1, 0.5], [0.2, 0.5])
    const hidden = [
      { ...overlapping, body: '[[#ff0000| ]]' },
      { ...overlapping, design: { ...overlapping.design, bodyOpacity: 0 } },
    ]
    for (const slide of hidden) {
      expect(validateTextFrames(slide).valid).toBe(true)
      expect(repairTextFrames(slide)).toMatchObject({ changed: false, design: slide.design })
    }
  })

  test('touching frames do not overlap, a sliver inside another frame does', () => {
    const below = { x: 0, y: 0.5, width: 1, height: 0.3 }
    expect(textFramesOverlap({ x: 0, y: 0, width: 1, height: 0.5 }, below)).toBe(false)
    expect(textFramesOverlap({ x: 0.5, y: 0.6, width: 0.001, height: 0.1 }, below, 0.002)).toBe(true)
  })
})

describe('one font size across a deck', () => {
  const deck = (...sizes: number[]) =>
    sizes.map((titleFontSize) => ({ title: 'Titel', body: '', design: { titleFontSize } as object }))
  const sizesOf = (slides: { design: object }[]) =>
    slides.map((slide) => (slide.design as { titleFontSize: number }).titleFontSize)

  test('close sizes meet at the middle one, distant ones stay', () => {
    expect(sizesOf(harmonizeTypography(deck(60, 64, 72)))).toEqual([64, 64, 64])
    expect(sizesOf(harmonizeTypography(deck(60, 70)))).toEqual([70, 70])
    expect(sizesOf(harmonizeTypography(deck(60, 80)))).toEqual([60, 80])
  })

  test('another font keeps the deck as it is, a hidden title only itself', () => {
    const mixed = deck(60, 64, 72)
    mixed[1]!.design = { titleFontSize: 64, titleFontStyle: 'serif' }
    expect(sizesOf(harmonizeTypography(mixed))).toEqual([60, 64, 72])
    mixed[1]!.design = { titleFontSize: 10, titleVisible: false }
    expect(sizesOf(harmonizeTypography([...mixed, null] as typeof mixed).slice(0, 3))).toEqual([72, 10, 72])
    expect(sizesOf(mixed)).toEqual([60, 10, 72])
  })
})
