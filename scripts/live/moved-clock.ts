import { readFileSync } from 'node:fs'

// Loaded into the desktop program and its service, whose clocks then go as a file says.

/** Puts the clock so far ahead of the real one. Also runs in pages. */
export function moveClock(aheadMs: number): void {
  const world = globalThis as { ownDate?: DateConstructor }
  world.ownDate ??= Date
  const OwnDate = world.ownDate
  globalThis.Date = class extends OwnDate {
    constructor(...given: [number]) {
      super(...(given.length > 0 ? given : ([OwnDate.now() + aheadMs] as [number])))
    }
    static override now(): number {
      return OwnDate.now() + aheadMs
    }
    /** Files and pages bring dates of the real kind. */
    static [Symbol.hasInstance](value: unknown): boolean {
      return Object.prototype.toString.call(value) === '[object Date]'
    }
  } as DateConstructor
}

const file = process.env.MOVED_CLOCK
let known = ''

function look(path: string): void {
  let now = known
  try {
    now = readFileSync(path, 'utf8')
  } catch {
    // Nobody has moved it yet.
  }
  if (now !== known) moveClock(Number(now))
  known = now
}

if (file) {
  look(file)
  setInterval(look, 50, file).unref()
}
