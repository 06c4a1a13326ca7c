import { expect, test } from 'vitest'
import { roundTo } from '../../../models/core/numbers.ts'
import { cropFromFocal } from '../../../models/slide/photo-crop.ts'
import { type FocalPreset, movedPart, nearestPreset, type PlacedPhoto, shownPart } from './crop-presets.ts'

const square = { width: 1000, height: 1000 }

test.each<PlacedPhoto & { shows: number[] | null }>([
  { ...square, placement: 'full', shows: [0.1, 0, 0.8, 1] },
  { ...square, placement: 'top', shows: [0, 0.269, 1, 0.463] },
  { ...square, placement: 'left', shows: [0.326, 0, 0.348, 1] },
  { width: 800, height: 1000, placement: 'full', shows: [0, 0, 1, 1] },
  { ...square, placement: 'none', shows: null },
])('of a $width × $height photo, the area "$placement" shows $shows', ({ shows, ...photo }) => {
  const part = shownPart(photo, cropFromFocal('center'))
  const numbers = part && [part.x, part.y, part.width, part.height].map((value) => roundTo(value, 3))
  expect(numbers).toEqual(shows)
})

test.each<[PlacedPhoto['placement'], FocalPreset, number, number, FocalPreset]>([
  ['full', 'center', 0.04, 0.3, 'center'],
  ['full', 'center', 0.06, 0, 'right'],
  ['full', 'center', -1, 0, 'left'],
  ['top', 'center', 1, -0.2, 'top'],
  ['top', 'top', 0, 1, 'bottom'],
  // The whole height shows already, so this move asks for nothing.
  ['full', 'top', 0, 0.5, 'top'],
])('in the area "%s", the frame dragged from %s by %f, %f stands for %s', (placement, from, dx, dy, to) => {
  const photo = { ...square, placement }
  const part = movedPart(shownPart(photo, cropFromFocal(from))!, dx, dy)
  expect(nearestPreset(photo, part, from)).toBe(to)
})
