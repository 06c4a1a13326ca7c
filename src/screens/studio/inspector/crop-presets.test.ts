import { expect, test } from 'vitest'
import { draggedCorner, type FocalPreset, nearestPreset } from './crop-presets.ts'

test.each<[FocalPreset, number, number, FocalPreset]>([
  ['center', 21, 0, 'center'],
  ['center', 23, 0, 'right'],
  ['center', -300, 0, 'left'],
  ['center', 0, -11, 'top'],
  ['center', 0, 10, 'center'],
  ['left', 0, 300, 'left'],
  ['top', 0, 300, 'bottom'],
])('the frame dragged from %s by %i, %i stands for %s', (preset, dx, dy, expected) => {
  expect(nearestPreset(draggedCorner(preset, dx, dy))).toBe(expected)
})
