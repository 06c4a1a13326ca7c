/*
 * Runs safeWindowBounds over a table of saved rectangles and screens and compares the place it
 * gives. A case without its own screens gets the usual two, a main display with a strip of 25 left
 * out at the top and a larger one to its right.
 */
import { expect, test } from 'vitest'
import { safeWindowBounds } from './window-state.ts'

const area = (x: number, y: number, width: number, height: number) => ({ workArea: { x, y, width, height } })
const main = area(0, 25, 1440, 875)
const screens = { displays: [main, area(1440, 0, 1920, 1080)], primary: main }
const small = { displays: [area(0, 0, 800, 500)], primary: undefined }

const cases = [
  { name: 'a first start', saved: undefined, gives: { x: 0, y: 25, width: 1440, height: 875 } },
  { name: 'the second display', saved: { x: 1500, y: 40, width: 1000, height: 700 } },
  {
    name: 'a display that is gone',
    saved: { x: 5000, y: 90, width: 3000, height: 700 },
    gives: { x: 0, y: 90, width: 1440, height: 700 },
  },
  {
    name: 'a window that reaches past the edge',
    saved: { x: 1300, y: 800, width: 700, height: 100 },
    gives: { x: 540, y: 300, width: 900, height: 600 },
  },
  {
    name: 'a display smaller than the smallest window',
    saved: { x: 0, y: 0, width: 900, height: 600 },
    on: small,
    gives: { x: 0, y: 0, width: 800, height: 500 },
  },
  {
    name: 'no display',
    saved: undefined,
    on: { displays: [], primary: undefined },
    gives: { width: 1440, height: 920 },
  },
]
// A case without an expected result wants its saved rectangle back unchanged, as the one on the
// second display does: it fits there already.
for (const { name, saved, on = screens, gives = saved } of cases) {
  test(`the window opens well on ${name}`, () => expect(safeWindowBounds(saved, on)).toEqual(gives))
}
