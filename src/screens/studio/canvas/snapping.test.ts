import { describe, expect, test } from 'vitest'
import {
  alignElement,
  alignElements,
  chromePlacement,
  distributeElements,
  edgeDistances,
  gestureReadout,
  moveGroup,
  snapEdge,
  snapLines,
  snapMove,
} from './snapping.ts'

const threshold = { x: 0.01, y: 0.01 }
const box = (x: number, y: number, width = 0.2, height = 0.1) => ({ x, y, width, height })

describe('a moved element', () => {
  test('catches the nearest line, and shows all lines that it then stands on', () => {
    const lines = snapLines({ others: [box(0.4, 0.7)] })
    const { x, guides } = snapMove(box(0.396, 0.2), lines, threshold)
    expect(x).toBeCloseTo(0.4)
    expect(guides.map(({ kind, pos }) => [kind, pos])).toEqual([
      ['slide', 0.5],
      ['layer', 0.4],
      ['layer', 0.5],
      ['layer', expect.closeTo(0.6)],
    ])
  })

  test('prefers the slide to an element that is as near', () => {
    const lines = {
      x: [
        { pos: 0.21, kind: 'layer' as const },
        { pos: 0.19, kind: 'slide' as const },
      ],
      y: [],
    }
    expect(snapMove(box(0.2, 0, 0.5), lines, threshold).x).toBeCloseTo(0.19)
  })

  test('lines up with the next slide only where nothing else lies', () => {
    const lines = snapLines({ others: [box(0.3, 0.3)], deck: [box(0.3, 0.6)] })
    expect(lines.x.filter(({ kind }) => kind === 'deck')).toEqual([])
    expect(lines.y.filter(({ kind }) => kind === 'deck')).toEqual([{ pos: 0.6, kind: 'deck' }])
  })
})

test('a dragged edge snaps alone and keeps the smallest width', () => {
  const lines = snapLines({})
  expect(snapEdge(box(0.2, 0.2, 0.295), 'e', lines, threshold).box.width).toBeCloseTo(0.3)
  expect(snapEdge(box(0.2, 0.2, 0.295), 'se', lines, threshold).guides).toEqual([])
  const narrow = snapEdge(box(0.495, 0.2, 0.05), 'w', lines, threshold, { minWidth: 0.05 })
  expect(narrow.box).toMatchObject({ x: expect.closeTo(0.495), width: expect.closeTo(0.05) })
})

test('distances end at platform controls on the way to the edge', () => {
  const { left, right } = edgeDistances(box(0.2, 0.4), [box(0.8, 0.3, 0.2, 0.5), box(0.5, 0.9)])
  expect(left).toMatchObject({ px: 216, kind: 'slide' })
  expect(right).toMatchObject({ px: 432, kind: 'zone' })
})

const readouts: [Parameters<typeof gestureReadout>[0], string][] = [
  [{ mode: 'se', box: box(0, 0, 0.5, 0.2), fontSize: 76 }, '540 × 270 px · Aa 76'],
  [{ mode: 'e', box: box(0, 0, 0.5, 0.2) }, '540 × 270 px'],
  [{ mode: 'rotate', rotation: -45 }, '-45°'],
  [{ mode: 'move', box: box(0, 0) }, ''],
]
for (const [gesture, text] of readouts) {
  test(`"${text}" shows during ${gesture.mode}`, () => expect(gestureReadout(gesture)).toBe(text))
}

test('buttons go below where they would leave the slide or cover something above', () => {
  const title = { id: 'title', weight: 1, ...box(0.2, 0.2, 0.5, 0.1) }
  expect(chromePlacement(box(0.2, 0.3, 0.5), [])).toBe('above')
  expect(chromePlacement(box(0.2, 0.02, 0.5), [])).toBe('below')
  expect(chromePlacement(box(0.2, 0.3, 0.5), [title])).toBe('below')
  const line = { id: 'line', weight: 0.3, ...box(0.2, 0.42, 0.5, 0.02) }
  expect(chromePlacement(box(0.2, 0.3, 0.5), [title, line])).toBe('below-far')
})

describe('aligning', () => {
  test('one element goes to its own margin', () => {
    expect(alignElement(box(0.3, 0.3), 'title', 'left', 'bottom')).toMatchObject({ x: 0.03, y: 0.85 })
    expect(alignElement(box(0.3, 0.3), 'layer-1', 'right', null)).toMatchObject({ x: 0.8, y: 0.3 })
  })

  test('several line up with one another', () => {
    const aligned = alignElements([box(0.1, 0.1), box(0.5, 0.4, 0.4)], 'right')
    expect(aligned.map(({ x }) => x)).toEqual([0.7, 0.5])
  })

  test('distributing keeps the outer two and equals the gaps', () => {
    const boxes = [box(0.7, 0), box(0, 0), box(0.21, 0)]
    expect(distributeElements(boxes, 'x').map(({ x }) => x)).toEqual([0, 0.35, 0.7])
    expect(distributeElements(boxes.slice(1), 'x')).toEqual(boxes.slice(1))
  })
})

test('a group stops together where its first member reaches the edge', () => {
  const moved = moveGroup(
    [
      { id: 'a', ...box(0.1, 0.1) },
      { id: 'b', ...box(0.7, 0.5) },
    ],
    0.5,
    0,
  )
  expect(moved.map(({ x }) => x)).toEqual([0.2, 0.8])
})
