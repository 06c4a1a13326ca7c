/*
 * Checks the pure functions that select, move, group, lock and order the elements of a slide. The
 * cases use plain line layers on a slide with an empty design, and change one field where it
 * matters. Several use toBe, because a call that changes nothing has to give back the very same
 * object.
 */
import { describe, expect, test } from 'vitest'
import type { Slide, SlideLayer } from '../slide/slide-types.ts'
import {
  cycleSelection,
  elementBox,
  groupElements,
  groupMembers,
  marqueeHits,
  moveLayerBy,
  nudgeElement,
  patchElementBox,
  selectableIds,
  setElementLocked,
  swapLayerOrder,
  ungroupElements,
} from './slide-elements.ts'

const line = (id: string, fields: object = {}) =>
  ({
    id,
    type: 'line',
    x: 0.1,
    y: 0.5,
    width: 0.5,
    height: 0.02,
    visible: true,
    opacity: 1,
    rotation: 0,
    color: '#ffffff',
    strokeWidth: 8,
    cap: 'round',
    ...fields,
  }) as SlideLayer

const aSlide = (fields: Partial<Slide> = {}) =>
  ({ title: 'A', body: 'B', image: '', imagePrompt: '', design: {}, layers: [], ...fields }) as Slide

test('a thin line at the lower edge stays where the service accepts it', () => {
  // The highest y is the smaller of the bottom edge less the height and the largest y allowed for
  // a layer, so 0.98 ends at 0.97 and the height is kept.
  const slide = patchElementBox(aSlide({ layers: [line('a')] }), 'a', { y: 0.98 })
  expect(elementBox(slide, 'a')).toMatchObject({ y: 0.97, height: 0.02 })
})

test('elements are nudged by pixels of the slide, as far as their margins', () => {
  const slide = aSlide({ design: { titleX: 0.03, titleY: 0.1, titleWidth: 0.5, titleHeight: 0.2 } })
  const box = elementBox(slide, 'title')!
  // 10 pixels are about 0.0093 of the slide's width. The step to the left would end near 0.0207
  // and is held at the title's margin of 0.03.
  expect(nudgeElement(box, 10, 0, 'title').x).toBe(0.0393)
  expect(nudgeElement(box, -10, 0, 'title').x).toBe(0.03)
})

describe('what can be selected', () => {
  const layers = [line('a'), line('hidden', { visible: false }), line('clear', { opacity: 0 }), line('b')]

  test('is what shows, in the order of the slide', () => {
    expect(selectableIds(aSlide({ body: ' ', layers }))).toEqual(['title', 'a', 'b'])
    expect(selectableIds(aSlide({ design: null, layers }))).toEqual(['a', 'b'])
  })

  // Without a selection the step decides which end comes first. From b forward the index wraps: (2
  // + 1 + 3) % 3 = 0, the title.
  const cases: [string | null, 1 | -1, string][] = [
    [null, 1, 'title'],
    [null, -1, 'b'],
    ['b', 1, 'title'],
    ['a', -1, 'title'],
  ]
  for (const [current, step, next] of cases) {
    test(`goes from ${current} by ${step} to ${next}`, () => {
      expect(cycleSelection(['title', 'a', 'b'], current, step)).toBe(next)
    })
  }
})

test('a group is dissolved for all its members, and never holds a base text', () => {
  const slide = aSlide({ layers: [line('a'), line('b'), line('c')] })
  // Members are looked up among the layers only, which leaves 'a' alone, too few for a group.
  expect(groupElements(slide, ['title', 'a'], 'group-1')).toBe(slide)
  const grouped = groupElements(slide, ['title', 'a', 'b'], 'group-1')
  expect(groupMembers(grouped, 'a')).toEqual(['a', 'b'])
  expect(ungroupElements(grouped, ['b'])).toEqual(slide)
})

test('unlocking leaves no trace of the lock', () => {
  const slide = aSlide({ layers: [line('a')] })
  expect(setElementLocked(setElementLocked(slide, 'a', true), 'a', false)).toEqual(slide)
})

test('the frontmost layer goes no further to the front', () => {
  const layers = [line('a'), line('b')]
  expect(swapLayerOrder(layers, 'b', 1)).toBe(layers)
  expect(swapLayerOrder(layers, 'b', -1).map(({ id }) => id)).toEqual(['b', 'a'])
})

test('a sticker behind the text moves past the next one there, and not past what is before the text anyway', () => {
  const sticker = (id: string) => line(id, { type: 'image', behindText: true })
  const slide = aSlide({ layers: [sticker('a'), line('line'), sticker('b')] })
  const moved = moveLayerBy(slide, 'a', 1)
  // The two stickers trade places; the line between them keeps its index.
  expect(moved.layers.map(({ id }) => id)).toEqual(['b', 'line', 'a'])
  expect(moveLayerBy(moved, 'a', 1)).toBe(moved)
  // No other layer is drawn in front of the text, so the line has nothing to step past.
  expect(moveLayerBy(moved, 'line', -1)).toBe(moved)
})

test('a rectangle selects what it touches as it is turned', () => {
  const upright = { id: 'a', x: 0.2, y: 0.5, width: 0.6, height: 0.02 }
  const corner = { x: 0.2, y: 0.4, width: 0.1, height: 0.15 }
  // The flat bar runs through the rectangle; turned about its centre it stands near x 0.5, beyond
  // the rectangle's right edge at 0.3.
  expect(marqueeHits(corner, [upright, { ...upright, id: 'turned', rotation: 90 }])).toEqual(['a'])
  // The two meet only at x 0.2, and a shared edge is no overlap.
  expect(marqueeHits({ x: 0.1, y: 0.5, width: 0.1, height: 0.1 }, [upright])).toEqual([])
})
