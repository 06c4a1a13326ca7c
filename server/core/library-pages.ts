import { closeSync, existsSync, fstatSync, openSync, readSync } from 'node:fs'

// Reads the library's file without SQLite, which refuses the whole of it when one page is damaged. All numbers are
// big-endian. Page 1 begins with the file's header, every tree page with its type.

const headerText = 'SQLite format 3\0'
const usualPageSize = 4096
const logHeaderBytes = 32
const frameHeaderBytes = 24
/**
 * Of both trees, the page that they begin with, and the types of their last pages and of those that lead to them. Rows of
 * an index lie in both.
 */
const trees = { table: { root: 2, leaf: 13, branch: 5 }, index: { root: 3, leaf: 10, branch: 2 } } as const

export function isLibraryHeader(page: Buffer): boolean {
  return page.toString('latin1', 0, headerText.length) === headerText
}

/** One row as its page holds it; values that are neither text nor whole numbers are null. */
export interface StoredRow {
  rowid: number | null
  values: (string | number | null)[]
}

export interface LibraryPages {
  /** The rows of the table, and those of its indexes, which end with the row's number. */
  rows(of: keyof typeof trees): Generator<StoredRow>
  /** Whether every page is there that others lead to. */
  isWhole(of: keyof typeof trees): boolean
  close(): void
}

interface LogFrame {
  page: number
  content: Buffer
}

/**
 * The changes in the log beside the library that were finished, oldest first. After each round, the log keeps its size,
 * and is read again with nearly every write: what earlier rounds have left in it isn't touched.
 */
export function committedFrames(file: string): LogFrame[] {
  const path = `${file}-wal`
  if (!existsSync(path)) return []
  const log = openSync(path, 'r')
  try {
    const { size } = fstatSync(log)
    const header = Buffer.alloc(logHeaderBytes)
    readSync(log, header, 0, logHeaderBytes, 0)
    const pageSize = header.readUInt32BE(8)
    // What an earlier round has left behind the last frame carries other salts.
    const salts = header.subarray(16, 24)
    const frames: LogFrame[] = []
    let committed = 0
    const length = frameHeaderBytes + pageSize
    for (let at = logHeaderBytes; pageSize >= 512 && at + length <= size; at += length) {
      const frame = Buffer.alloc(length)
      readSync(log, frame, 0, length, at)
      if (!frame.subarray(8, 16).equals(salts)) break
      frames.push({ page: frame.readUInt32BE(0), content: frame.subarray(frameHeaderBytes) })
      if (frame.readUInt32BE(4) > 0) committed = frames.length
    }
    return frames.slice(0, committed)
  } finally {
    closeSync(log)
  }
}

export function openLibraryPages(file: string): LibraryPages {
  const handle = openSync(file, 'r')
  const { size } = fstatSync(handle)
  const changed = new Map(committedFrames(file).map(({ page, content }) => [page, content]))
  const header = Buffer.alloc(100)
  readSync(handle, header, 0, 100, 0)
  const pageSize =
    changed.values().next().value?.length ??
    ((isLibraryHeader(header) && header.readUInt16BE(16)) || usualPageSize)
  const count = Math.max(Math.ceil(size / pageSize), ...changed.keys())

  function page(number: number): Buffer {
    const newer = changed.get(number)
    if (newer) return newer
    const content = Buffer.alloc(pageSize)
    readSync(handle, content, 0, pageSize, (number - 1) * pageSize)
    return content
  }

  /** Pages that were given up still hold what once was deleted. */
  function freePages(): Set<number> {
    const free = new Set<number>()
    const first = page(1)
    let trunk = isLibraryHeader(first) ? first.readUInt32BE(32) : 0
    while (trunk > 0 && trunk <= count && !free.has(trunk)) {
      free.add(trunk)
      const content = page(trunk)
      const leaves = Math.min(content.readUInt32BE(4), pageSize / 4 - 2)
      for (let index = 0; index < leaves; index++) free.add(content.readUInt32BE(8 + index * 4))
      trunk = content.readUInt32BE(0)
    }
    return free
  }

  /** A row that doesn't fit on its page goes on on others. */
  function wholeRow(content: Buffer, start: number, length: number, ofTable: boolean): Buffer {
    const most = ofTable ? pageSize - 35 : Math.floor(((pageSize - 12) * 64) / 255) - 23
    if (length <= most) return content.subarray(start, start + length)
    const least = Math.floor(((pageSize - 12) * 32) / 255) - 23
    const rest = least + ((length - least) % (pageSize - 4))
    const here = rest <= most ? rest : least
    const parts = [content.subarray(start, start + here)]
    let next = content.readUInt32BE(start + here)
    for (let read = here; read < length; read += pageSize - 4) {
      if (next < 2 || next > count) throw new RangeError('The row goes on nowhere.')
      const more = page(next)
      parts.push(more.subarray(4, 4 + Math.min(pageSize - 4, length - read)))
      next = more.readUInt32BE(0)
    }
    return Buffer.concat(parts)
  }

  /** Pages of the type, with the places of their cells. The first page holds no documents, only how they are arranged. */
  function* pagesOf(type: number, cellsAt: number): Generator<{ content: Buffer; cells: number[] }> {
    const free = freePages()
    for (let number = 2; number <= count; number++) {
      const content = free.has(number) ? null : page(number)
      if (content?.[0] !== type) continue
      const length = Math.min(content.readUInt16BE(3), pageSize / 4)
      const cells = Array.from({ length }, (_, cell) => content.readUInt16BE(cellsAt + cell * 2))
      yield { content, cells }
    }
  }

  function readCell(content: Buffer, at: number, ofTable: boolean): StoredRow {
    const length = readNumber(content, at)
    const rowid = ofTable ? readNumber(content, length.end) : null
    const row = wholeRow(content, rowid?.end ?? length.end, length.value, ofTable)
    return { rowid: rowid?.value ?? null, values: readValues(row) }
  }

  return {
    *rows(of) {
      const { leaf, branch } = trees[of]
      const ofTable = of === 'table'
      function* rowsIn(type: number, cellsAt: number, before: number): Generator<StoredRow> {
        for (const { content, cells } of pagesOf(type, cellsAt)) {
          for (const at of cells) {
            try {
              yield readCell(content, at + before, ofTable)
            } catch (error) {
              // Only this one is damaged.
              if (!(error instanceof RangeError)) throw error
            }
          }
        }
      }
      yield* rowsIn(leaf, 8, 0)
      if (!ofTable) yield* rowsIn(branch, 12, 4)
    },
    isWhole(of) {
      const { root, leaf, branch } = trees[of]
      const isThere = (number: number) =>
        number > 1 && number <= count && [leaf, branch].some((type) => type === page(number)[0])
      if (!isThere(root)) return false
      for (const { content, cells } of pagesOf(branch, 12)) {
        for (const at of [8, ...cells]) {
          if (at + 4 > pageSize || !isThere(content.readUInt32BE(at))) return false
        }
      }
      return true
    },
    close: () => closeSync(handle),
  }
}

/** Seven bits to a byte, with the highest set while more follow; of nine bytes the last counts whole. */
function readNumber(bytes: Buffer, at: number): { value: number; end: number } {
  let value = 0
  for (let index = 0; index < 9; index++) {
    const byte = bytes.readUInt8(at + index)
    if (index === 8) return { value: value * 256 + byte, end: at + 9 }
    value = value * 128 + (byte & 127)
    if (byte < 128) return { value, end: at + index + 1 }
  }
  return { value, end: at + 9 }
}

function readValues(row: Buffer): StoredRow['values'] {
  const values: StoredRow['values'] = []
  const header = readNumber(row, 0)
  let type = header.end
  let at = header.value
  while (type < header.value) {
    const { value: code, end } = readNumber(row, type)
    const isText = code >= 13 && code % 2 === 1
    const length = code >= 12 ? Math.floor((code - 12) / 2) : ([0, 1, 2, 3, 4, 6, 8, 8, 0, 0][code] ?? 0)
    if (at + length > row.length) throw new RangeError('The row is cut off.')
    if (isText) values.push(row.toString('utf8', at, at + length))
    else if (code === 8 || code === 9) values.push(code - 8)
    else values.push(code >= 1 && code <= 5 ? row.readIntBE(at, length) : null)
    type = end
    at += length
  }
  return values
}
