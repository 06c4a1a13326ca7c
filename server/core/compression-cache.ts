import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'

const brotliCompressAsync = promisify(brotliCompress)
const gzipAsync = promisify(gzip)
const brotliQuality = 5

export type Encoding = 'br' | 'gzip'

export interface CompressionCache {
  get(key: string): Buffer | null
  compress(key: string, input: Buffer, encoding: Encoding, level?: number): Promise<Buffer>
  readonly size: number
  readonly bytes: number
}

/** Remembers compressed files, least recently used out first, and shares work under way. */
export function createCompressionCache({ maxBytes = 48 * 1024 * 1024 } = {}): CompressionCache {
  const entries = new Map<string, Buffer>()
  const running = new Map<string, Promise<Buffer>>()
  let bytes = 0

  function forget(key: string): void {
    bytes -= entries.get(key)?.length ?? 0
    entries.delete(key)
  }

  function get(key: string): Buffer | null {
    const hit = entries.get(key)
    if (!hit) return null
    entries.delete(key)
    entries.set(key, hit)
    return hit
  }

  function remember(key: string, compressed: Buffer): void {
    if (compressed.length > maxBytes / 4) return
    forget(key)
    entries.set(key, compressed)
    bytes += compressed.length
    for (const oldest of entries.keys()) {
      if (bytes <= maxBytes) break
      forget(oldest)
    }
  }

  async function run(
    key: string,
    input: Buffer,
    encoding: Encoding,
    level: number | undefined,
  ): Promise<Buffer> {
    try {
      const compressed = await compressBytes(input, encoding, level)
      remember(key, compressed)
      return compressed
    } finally {
      running.delete(key)
    }
  }

  return {
    get,
    async compress(key, input, encoding, level) {
      const ready = get(key) ?? running.get(key)
      if (ready) return ready
      const work = run(key, input, encoding, level)
      running.set(key, work)
      return work
    },
    get size() {
      return entries.size
    },
    get bytes() {
      return bytes
    },
  }
}

function compressBytes(input: Buffer, encoding: Encoding, level: number | undefined): Promise<Buffer> {
  if (encoding === 'gzip') return gzipAsync(input, { level: level ?? 6 })
  return brotliCompressAsync(input, {
    params: {
      [constants.BROTLI_PARAM_QUALITY]: level ?? brotliQuality,
      [constants.BROTLI_PARAM_SIZE_HINT]: input.length,
    },
  })
}
