import { expect, test } from 'vitest'
import { type PlacementWish, placeAnchored } from './place-anchored.ts'

const viewport = { width: 1000, height: 800 }

function rect(left: number, top: number, width = 100, height = 32) {
  return { left, top, width, height, right: left + width, bottom: top + height }
}

const cases: {
  name: string
  anchor: ReturnType<typeof rect>
  size: [number, number]
  wish?: PlacementWish
  gives: { left: number; top: number; side: string }
}[] = [
  {
    name: 'below its anchor',
    anchor: rect(40, 40),
    size: [200, 300],
    gives: { left: 40, top: 78, side: 'bottom' },
  },
  {
    name: 'above it where there is more room there',
    anchor: rect(40, 700),
    size: [200, 300],
    gives: { left: 40, top: 394, side: 'top' },
  },
  {
    name: 'below and pushed up where neither side has room and below has more',
    anchor: rect(40, 300),
    size: [200, 600],
    gives: { left: 40, top: 192, side: 'bottom' },
  },
  {
    name: 'shifted left at the right edge',
    anchor: rect(950, 40, 0, 0),
    size: [200, 100],
    gives: { left: 792, top: 46, side: 'bottom' },
  },
  {
    name: 'from the left margin when wider than the window',
    anchor: rect(500, 40),
    size: [1200, 100],
    wish: { align: 'end' },
    gives: { left: 8, top: 78, side: 'bottom' },
  },
  {
    name: 'on the other side of a submenu that would leave the window',
    anchor: rect(800, 100),
    size: [180, 100],
    wish: { side: 'right', offset: 2 },
    gives: { left: 618, top: 100, side: 'left' },
  },
  {
    name: 'centred',
    anchor: rect(400, 400),
    size: [201, 50],
    wish: { side: 'top', align: 'center', offset: 8 },
    gives: { left: 350, top: 342, side: 'top' },
  },
]

for (const { name, anchor, size, wish, gives } of cases) {
  test(`a layer stands ${name}`, () => {
    const placed = placeAnchored(anchor, { width: size[0], height: size[1] }, { ...wish, viewport })
    expect(placed).toMatchObject(gives)
  })
}
