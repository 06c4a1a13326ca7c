import { closeSync, existsSync, fstatSync, openSync, readSync } from 'node:fs'

// Reads the library's file without SQLite, which refuses the whole of it when one page is damaged. All numbers are
// big-endian. Page 1 begins with the file's header, every tree page with its type.

const headerText = 'SQLite format 3\0'
const usualPageSize = 4096
const logHeaderBytes = 32
const frameHeaderBytes = 24
const tableLeaf = 13
const indexLeaf = 10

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
  rows(of: 'table' | 'index'): Generator<StoredRow>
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

  function readCell(content: Buffer, at: number, ofTable: boolean): StoredRow {
    const length = readNumber(content, at)
    const rowid = ofTable ? readNumber(content, length.end) : null
    const row = wholeRow(content, rowid?.end ?? length.end, length.value, ofTable)
    return { rowid: rowid?.value ?? null, values: readValues(row) }
  }

  return {
    *rows(of) {
      const free = freePages()
      const ofTable = of === 'table'
      // The first page holds no documents, only how they are arranged.
      for (let number = 2; number <= count; number++) {
        const content = free.has(number) ? null : page(number)
        if (content?.[0] !== (ofTable ? tableLeaf : indexLeaf)) continue
        const cells = Math.min(content.readUInt16BE(3), pageSize / 4)
        for (let cell = 0; cell < cells; cell++) {
          try {
            yield readCell(content, content.readUInt16BE(8 + cell * 2), ofTable)
          } catch (error) {
            // Only this one is damaged.
            if (!(error instanceof RangeError)) throw error
          }
        }
      }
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
