import { describe, expect, test } from 'vitest'
import {
  constrainMove,
  resizeTextBox,
  rotatedTextStyle,
  rotationFromPointer,
  snapRotation,
} from './text-box-gestures.ts'

const box = { x: 0.2, y: 0.2, width: 0.4, height: 0.2 }

describe('resizing', () => {
  test('an edge moves alone, a corner takes the text along', () => {
    expect(resizeTextBox(box, 'e', 0.1, 0.3, { fontSize: 40 })).toEqual({
      ...box,
      x: expect.closeTo(0.2),
      width: expect.closeTo(0.5),
      scale: 1,
      nextFontSize: 40,
    })
    const grown = resizeTextBox(box, 'nw', -0.2, -0.1, { fontSize: 40 })
    expect([grown.scale, grown.nextFontSize]).toEqual([expect.closeTo(1.5), expect.closeTo(60)])
    expect([grown.x + grown.width, grown.y + grown.height]).toEqual([
      expect.closeTo(0.6),
      expect.closeTo(0.4),
    ])
  })

  test('a corner pulled across the box gives the smallest box, never a turned one', () => {
    const smallest = resizeTextBox(box, 'se', -3, -3)
    expect(smallest.height).toBeCloseTo(0.05)
    expect(smallest.width).toBeCloseTo(0.1)
  })

  test('a text grows no further than its font may', () => {
    expect(resizeTextBox(box, 'se', 0.4, 0.4, { fontSize: 150 }).nextFontSize).toBeCloseTo(160)
  })

  test('at an edge of the canvas the proportions hold', () => {
    const { x, y, width, height, scale } = resizeTextBox(box, 'se', 2, 2)
    expect([x, y, x + width]).toEqual([expect.closeTo(0.2), expect.closeTo(0.2), expect.closeTo(1)])
    expect([width / box.width, height / box.height]).toEqual([expect.closeTo(scale), expect.closeTo(scale)])
  })

  test('a box that sticks out can be made smaller, not larger', () => {
    const outside = { ...box, x: 0.62 }
    expect(resizeTextBox(outside, 'e', 0.1, 0).width).toBeCloseTo(0.4)
    expect(resizeTextBox(outside, 'w', 0.1, 0).width).toBeCloseTo(0.3)
  })

  test('a turned box grows the way it points', () => {
    const turned = resizeTextBox(box, 'e', 0, 0.1, { rotation: 90 })
    expect(turned.width).toBeCloseTo(0.4 + (0.1 * 1350) / 1080)
    expect(turned.height).toBeCloseTo(0.2)
  })
})

test('a box turns with the pointer and rests at right angles', () => {
  expect(rotationFromPointer({ x: 0, y: 0 }, { x: 0, y: 10 })).toBe(90)
  expect(rotationFromPointer({ x: 0, y: 0 }, { x: -10, y: 0 }, 0, 90)).toBe(-90)
  expect([88, 178, 4].map((angle) => snapRotation(angle))).toEqual([90, -180, 4])
  expect([52, 7.5, -7.5].map((angle) => snapRotation(angle, { steps: true }) + 0)).toEqual([45, 15, 0])
  expect(snapRotation('88', { free: true })).toBe(88)
  expect([0, undefined, 'schräg', -90].map(rotatedTextStyle)).toEqual([
    'none',
    'none',
    'none',
    'rotate(-90deg)',
  ])
})

test('a straight move keeps the longer way, measured in pixels', () => {
  expect(constrainMove(0.1, 0.08)).toEqual({ dx: 0.1, dy: 0, axis: 'x' })
  expect(constrainMove(0.1, 0.081)).toEqual({ dx: 0, dy: 0.081, axis: 'y' })
})
