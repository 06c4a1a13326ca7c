import {
  closeSync,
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
import { requireLibrary } from '../core/library-place.ts'

// What is known of uploads must survive a power cut, else a video could go out twice. A change is read, made and on
// the disk before anything else of this service runs, so no two of them can overwrite each other.

export interface StateFile<State> {
  /** Shared with other readers: never change what is in it. Fails while the file is damaged. */
  read(): Readonly<State>
  change<T>(edit: (state: State) => T): T
  /** Changes with every write, also one by another program. */
  revision(): string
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
    const state = parse(key ? JSON.parse(readFileSync(file, 'utf8')) : undefined)
    known = { key, state }
    generation += 1
    return state
  }

  return {
    read,
    change(edit) {
      const state = structuredClone(read())
      const result = edit(state)
      write(file, `${JSON.stringify(state, null, 2)}\n`)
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
      read()
      return String(generation)
    },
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
