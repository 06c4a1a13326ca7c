/*
 * Checks the swipe tracker and the keyboard shortcuts as plain functions, without a page or real
 * events. `swipe` feeds a series of wheel events through one tracker on a made-up clock and lists
 * its answers, with a dash for each event that leads nowhere. Both tables are turned into one test
 * per row.
 */
import { expect, test } from 'vitest'
import { createSwipeTracker, historyShortcut } from './history-input.ts'

interface Wheel {
  x: number
  y?: number
  /** Milliseconds since the event before. */
  after?: number
}

/** What a series of wheel events leads to. */
function swipe(events: Wheel[], sideways = false) {
  let time = 0
  const track = createSwipeTracker({ now: () => time, sideways: () => sideways })
  return events.map(({ x, y = 0, after = 16 }) => {
    time += after
    return track({ deltaX: x, deltaY: y, ctrlKey: false, defaultPrevented: false, target: null }) ?? '-'
  })
}

const left = { x: -60 }
/**
 * Steps of -60 add up to -120 after two events and -180 after three, which passes the threshold of
 * 140, so the third answers. A pause of 400 ms exceeds the 320 ms limit and starts a new gesture.
 * A vertical 10 blocks the gesture, while a 3 does not.
 */
const swipes = [
  { name: 'a long swipe counts once', events: [left, left, left, left, left], gives: '- - back - -' },
  {
    name: 'after a rest it counts again',
    events: [left, left, left, { x: 200, after: 400 }],
    gives: '- - back forward',
  },
  { name: 'scrolling down is no swipe', events: [{ x: 0, y: 10 }, { x: -300 }], gives: '- -' },
  { name: 'a trembling start is forgiven', events: [{ x: 0, y: 3 }, { x: -300 }], gives: '- back' },
  {
    name: 'a strip that scrolls sideways keeps its swipes',
    events: [{ x: -300 }],
    sideways: true,
    gives: '-',
  },
]
for (const { name, events, sideways, gives } of swipes) {
  test(name, () => expect(swipe(events, sideways).join(' ')).toBe(gives))
}

const none = { key: '', code: '', metaKey: false, ctrlKey: false, altKey: false, shiftKey: false }
const keys = [
  { keys: { key: '[', metaKey: true }, gives: 'back' },
  { keys: { key: '5', code: 'BracketRight', metaKey: true }, gives: 'forward' },
  { keys: { key: '[', metaKey: true, shiftKey: true }, gives: undefined },
  { keys: { key: '[', metaKey: true, ctrlKey: true }, gives: undefined },
  { keys: { key: 'ArrowLeft', altKey: true }, mac: false, gives: 'back' },
  { keys: { key: 'ArrowLeft', altKey: true }, gives: undefined },
]
// Rows without `mac` pass undefined, so the default of true applies.
for (const { keys: pressed, mac, gives } of keys) {
  test(`${JSON.stringify(pressed)} ${mac === false ? 'elsewhere' : 'on a Mac'} gives ${gives}`, () => {
    const event = { ...none, defaultPrevented: false, ...pressed }
    expect(historyShortcut(event, mac)).toBe(gives)
  })
}
