import { describe, expect, test } from 'vitest'
import {
  moveIntoSafeZone,
  normalizeSafeZonePlatform,
  safeZoneConflicts,
  safeZoneRects,
} from './safe-zones.ts'

test('a zone of the tall picture is cut off where the slide ends', () => {
  const caption = safeZoneRects('youtube')[1]!
  expect(caption).toMatchObject({ id: 'shorts-caption', x: 0, width: 1 })
  expect(caption.y * 1350).toBeCloseTo(1155)
  expect(caption.y + caption.height).toBeCloseTo(1)
  expect(['YouTube', undefined, 'youtubeShort'].map(normalizeSafeZonePlatform)).toEqual([
    'tiktok',
    'tiktok',
    'shorts',
  ])
})

describe('on TikTok, whose buttons start at 940 px,', () => {
  const cases = [
    { width: 324, reach: 5, conflicts: 0 },
    { width: 324, reach: 6, conflicts: 1 },
    { width: 100, reach: 5, conflicts: 1 },
    { width: 0, reach: 50, conflicts: 0 },
  ]
  for (const { width, reach, conflicts } of cases) {
    test(`a box of ${width} px that reaches ${reach} px into them has ${conflicts} conflicts`, () => {
      const box = { x: (940 + reach - width) / 1080, y: 0.4, width: width / 1080, height: 0.3 }
      expect(safeZoneConflicts(box, 'tiktok')).toHaveLength(conflicts)
    })
  }
})

describe('moving a box out of the controls', () => {
  const low = { x: 0.08, y: 0.8, width: 0.84, height: 0.2 }
  const cases = [
    { platform: 'tiktok', box: low, gives: { x: 0.0304, y: 0.6852, width: 0.84, height: 0.2 } },
    { platform: 'shorts', box: low, gives: { x: 0.0211, y: 0.6556, width: 0.84, height: 0.2 } },
    {
      platform: 'instagram',
      box: { x: 0.02, y: 0.02, width: 0.96, height: 0.2 },
      gives: { x: 0.0315, y: 0.02, width: 0.8389, height: 0.2 },
    },
    { platform: 'tiktok', box: { x: 0.1, y: 0.1, width: 0.5, height: 0.2 }, gives: null },
  ]
  for (const { platform, box, gives } of cases) {
    test(`${platform}, from ${box.x}, ${box.y}`, () => {
      expect(moveIntoSafeZone(box, platform)).toEqual(gives)
    })
  }

  test('respects the frame limits of a title', () => {
    const moved = moveIntoSafeZone(low, 'tiktok', {
      xMin: 0.03,
      yMin: 0.05,
      xMax: 0.97,
      yMax: 0.7,
      minWidth: 0.1,
    })
    expect(moved).toMatchObject({ x: 0.0304, y: 0.5 })
  })
})
