import {
  closeSync,
  copyFileSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname } from 'node:path'
import { NOTES_UNREADABLE } from '../../src/models/publishing/publication-issues.ts'
import { requireLibrary } from '../core/library-place.ts'

// What is known of uploads must survive a power cut, else a video could go out twice. A change is read, made and on
// the disk before anything else of this service runs, so no two of them can overwrite each other.

export interface StateFile<State> {
  /** Shared with other readers: never change what is in it. Fails while the file is damaged. */
  read(): Readonly<State>
  /** For what is only shown: while the file is damaged, what it held before. */
  lastKnown(): Readonly<State>
  /** Null where the file itself tells nothing: it is damaged, or gone. */
  told(): Readonly<State> | null
  change<T>(edit: (state: State) => T): T
  /** Changes with every write, also one by another program. */
  revision(): string
  /**
   * For the start: a file that tells nothing is made anew. A damaged one is kept beside it. Answers whether there was one.
   */
  replaceDamaged(anew: () => State): boolean
}

interface StateFileOptions<State> {
  file: string
  /** Takes undefined where there is no file yet. */
  parse: (value: unknown) => State
  /** The change stands, whatever becomes of this. */
  onChange?: () => void
}

export function openStateFile<State>({
  file,
  parse,
  onChange = () => {},
}: StateFileOptions<State>): StateFile<State> {
  let known: { key: string; state: State } | undefined
  let generation = 0

  function read(): State {
    const key = keyOf(file)
    // Without it, everything would count as never sent.
    if (!key) requireLibrary(file)
    if (known?.key === key) return known.state
    const state = parse(key ? parsed(readFileSync(file, 'utf8')) : undefined)
    known = { key, state }
    generation += 1
    return state
  }

  function readUnlessDamaged(): State | null {
    try {
      return read()
    } catch (error) {
      if (!(error instanceof SyntaxError)) throw error
      return null
    }
  }

  const lastKnown = () => readUnlessDamaged() ?? known?.state ?? parse(undefined)
  const told = () => (keyOf(file) ? readUnlessDamaged() : null)

  return {
    read,
    lastKnown,
    told,
    change(edit) {
      const state = structuredClone(read())
      const result = edit(state)
      write(file, textOf(state))
      known = { key: keyOf(file), state }
      generation += 1
      try {
        onChange()
      } catch (error) {
        console.error('YouTube change not announced:', error)
      }
      return result
    },
    revision() {
      lastKnown()
      return String(generation)
    },
    replaceDamaged(anew) {
      if (told()) return false
      const isDamaged = existsSync(file)
      const text = textOf(anew())
      if (isDamaged)
        copyFileSync(file, `${file}.unreadable-${new Date().toISOString().replace(/[:.]/g, '-')}`)
      write(file, text)
      return isDamaged
    },
  }
}

const textOf = (state: unknown) => `${JSON.stringify(state, null, 2)}\n`

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new SyntaxError(NOTES_UNREADABLE, { cause })
  }
}

/** Names one version of a file; empty where there is none. */
function keyOf(file: string): string {
  const info = statSync(file, { throwIfNoEntry: false })
  return info ? `${info.ino}:${info.size}:${info.mtimeMs}` : ''
}

function write(file: string, text: string): void {
  const folder = dirname(file)
  requireLibrary(file)
  mkdirSync(folder, { recursive: true })
  const temporary = `${file}.${process.pid}.${Date.now()}.tmp`
  try {
    writeFileSync(temporary, text, { mode: 0o600, flush: true })
    renameSync(temporary, file)
  } catch (error) {
    // On a full disk, half a file would take the last room.
    rmSync(temporary, { force: true })
    throw error
  }
  const entry = openSync(folder, 'r')
  try {
    fsyncSync(entry)
  } finally {
    closeSync(entry)
  }
}
