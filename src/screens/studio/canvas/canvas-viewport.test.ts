import { expect, test } from 'vitest'
import { clampZoom, percentForZoom, stepZoom } from './canvas-viewport.ts'

/** Percentages on the way out or in, from a zoom. */
function stops(from: number, direction: 1 | -1, fitWidth: number, count: number): number[] {
  let zoom = from
  return Array.from({ length: count }, () => {
    zoom = stepZoom(zoom, direction, fitWidth)
    return Math.round(percentForZoom(zoom, fitWidth))
  })
}

test('fitting the stage is one of the stops', () => {
  const fitWidth = 0.57 * 1080
  expect(stops(1, 1, fitWidth, 3)).toEqual([67, 75, 100])
  expect(stops(100 / 57, -1, fitWidth, 4)).toEqual([75, 67, 57, 50])
})

test('the smallest view is half the fitted one', () => {
  expect(stops(1, -1, 500, 4)).toEqual([33, 25, 23, 23])
  expect(clampZoom(Number.NaN, 500)).toBe(1)
})
