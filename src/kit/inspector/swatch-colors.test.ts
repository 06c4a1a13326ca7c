import { expect, test } from 'vitest'
import { colorSwatches, parseHexColor } from './swatch-colors.ts'

test('typed colours may be short and without a sign', () => {
  expect(['#FfF', ' 5B9DFF ', '#12345', 'red'].map(parseHexColor)).toEqual(['#ffffff', '#5b9dff', null, null])
})

test("a slide's own white and black take the first places", () => {
  expect(colorSwatches()).toEqual(['#ffffff', '#111111'])
  expect(colorSwatches(['#ff0000', '#FEFEFE', '#16151f', '#fe0505', 'none'])).toEqual([
    '#fefefe',
    '#16151f',
    '#ff0000',
  ])
})
