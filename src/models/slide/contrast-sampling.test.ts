import { describe, expect, test } from 'vitest'
import { backgroundSignature, pixelLuminance, regionLuminance } from './contrast-sampling.ts'

/** 100 x 100 pixels, black on the left and white on the right. */
const halves = Uint8ClampedArray.from({ length: 100 * 100 * 4 }, (_, index) =>
  (index >> 2) % 100 < 50 ? 0 : 255,
)
const sample = (x: number, width: number) =>
  regionLuminance(halves, 100, 100, { x, y: 0.2, width, height: 0.1 })

describe('the luminance under a box', () => {
  test('tells light from dark, and both from a mix', () => {
    expect(sample(0, 0.3)).toEqual({ mean: 0, low: 0, high: 0 })
    expect(sample(0.25, 0.5)).toEqual({ mean: 0.5, low: 0, high: 1 })
    expect(sample(0.3, 1)).toMatchObject({ low: 0, high: 1 })
  })

  test('of nothing is not known', () => {
    expect([
      sample(1.2, 0.3),
      sample(0.2, 0),
      regionLuminance(null, 100, 100, { x: 0, y: 0, width: 1, height: 1 }),
    ]).toEqual(Array(3).fill(null))
  })

  test('weighs colours as the eye does', () => {
    expect(pixelLuminance(17, 17, 24)).toBeCloseTo(0.00586, 5)
    expect(pixelLuminance(0, 255, 0)).toBeGreaterThan(pixelLuminance(255, 0, 255))
  })
})

test('the background of a slide is known by what draws it', () => {
  const slide = {
    title: 'A',
    image: '/media/a.png',
    design: { overlay: 'medium' as const, titleColor: '#ffffff' },
  }
  const signature = backgroundSignature(slide)
  expect(backgroundSignature({ ...slide, title: 'B', design: { overlay: 'medium' } })).toBe(signature)
  expect(backgroundSignature({ ...slide, design: { overlay: 'strong' } })).not.toBe(signature)
  expect(backgroundSignature({ image: '' }, { theme: 'dark', studioImage: '/media/b.png' })).toBe(
    '["legacy","dark","/media/b.png"]',
  )
})
