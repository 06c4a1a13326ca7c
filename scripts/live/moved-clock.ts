import { readFileSync } from 'node:fs'

// Loaded into the desktop program and its service, whose clocks then go as a file says.

/** Puts the clock so far ahead of the real one. Also runs in pages. */
export function moveClock(aheadMs: number): void {
  const world = globalThis as { clockAheadMs?: number }
  const isMoved = world.clockAheadMs !== undefined
  world.clockAheadMs = aheadMs
  // Many have kept its `now`.
  if (isMoved) return
  const OwnDate = Date
  const now = () => OwnDate.now() + (world.clockAheadMs ?? 0)
  globalThis.Date = class extends OwnDate {
    constructor(...given: [number]) {
      super(...(given.length > 0 ? given : ([now()] as [number])))
    }
    static override now = now
    /** Files and pages bring dates of the real kind. */
    static [Symbol.hasInstance](value: unknown): boolean {
      return Object.prototype.toString.call(value) === '[object Date]'
    }
  } as DateConstructor
}
moveClock(0)

const file = process.env.MOVED_CLOCK

function look(path: string): void {
  try {
    const aheadMs = readFileSync(path, 'utf8')
    // It may be written right now.
    if (aheadMs) moveClock(Number(aheadMs))
  } catch {
    // Nobody has moved it yet.
  }
}

if (file) {
  look(file)
  setInterval(look, 50, file).unref()
}
