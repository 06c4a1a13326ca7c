interface ByteRange {
  start: number
  end: number
  status: 200 | 206
}

/** The part of a file that a request asks for; null when it can't be given. */
export function byteRange(header: string | undefined, length: number): ByteRange | null {
  if (header === undefined) return { start: 0, end: length - 1, status: 200 }
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? []
  if (!first && !last) return null
  const start = first ? Number(first) : Math.max(0, length - Number(last))
  const end = first && last ? Math.min(Number(last), length - 1) : length - 1
  const isUsable = Number.isSafeInteger(start) && start < length && end >= start
  return isUsable ? { start, end, status: 206 } : null
}
