/*
 * Pins down the contrast arithmetic and the search for an overlay that makes white text readable.
 */
import { expect, test } from 'vitest'
import { contrastRatio, overlayStepFor, readableInk, relativeLuminance } from './contrast.ts'

test('contrast is known between colours, not between names', () => {
  // The widest ratio there is: (1 + 0.05) / (0 + 0.05) = 21.
  expect(contrastRatio(relativeLuminance('#FFFFFF'), relativeLuminance('#000000'))).toBe(21)
  expect(['#fff', 'white', '', null].map(relativeLuminance)).toEqual([null, null, null, null])
  expect(contrastRatio(1, null)).toBeNull()
  // The choice flips between these: white falls from 1.05 / 0.24 = 4.375 to 1.05 / 0.25 = 4.2,
  // while dark ink gains.
  expect([0.19, 0.2].map(readableInk)).toEqual(['#ffffff', '#111118'])
})

const tint = relativeLuminance('#192922')!
const searches = [
  { overlay: 'none', worst: 0.4, gives: 'medium' },
  { overlay: 'none', worst: 0.4, glass: true, gives: 'strong' },
  { overlay: 'light', worst: 0.3, gives: 'medium' },
  { overlay: 'medium', worst: 0.8, gives: 'strong' },
]
for (const { gives, ...search } of searches) {
  test(`white text on ${JSON.stringify(search)} needs a ${gives} overlay`, () => {
    expect(overlayStepFor({ ...search, textL: 1, tint })).toBe(gives)
  })
}
