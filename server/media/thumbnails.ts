import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { writeFileAtomically } from '../core/atomic-file.ts'
import type { FileVersion } from '../core/http-cache.ts'
import { loadSharp } from '../core/load-sharp.ts'
import { readLocalMedia } from './local-media.ts'

const THUMB_WIDTHS = [360, 720] as const
export type ThumbWidth = (typeof THUMB_WIDTHS)[number]

export interface Thumbnail {
  bytes: Buffer
  etag: string
  key: string
}

export interface Thumbnailer {
  thumbnail(
    source: string,
    info: FileVersion,
    width: ThumbWidth,
    options?: { background?: boolean },
  ): Promise<Thumbnail>
  /** Costs no decoding: good for revalidation. */
  etagFor(source: string, info: FileVersion, width: ThumbWidth): string
  /** Thumbnails waiting or being made. */
  readonly pending: number
}

interface ThumbnailerOptions {
  cacheDir: string
  concurrency?: number
  quality?: number
}

interface QueuedWork {
  start: () => Promise<void>
  background: boolean
}

export function thumbnailWidth(url: URL): ThumbWidth | null {
  const asked = url.searchParams.get('w')
  return THUMB_WIDTHS.find((width) => String(width) === asked) ?? null
}

/** Makes small pictures once and keeps them outside the media folder. */
export function createThumbnailer({
  cacheDir,
  concurrency = 2,
  quality = 78,
}: ThumbnailerOptions): Thumbnailer {
  if (!cacheDir) throw new AppError('cacheDir ist erforderlich.')
  const queue: QueuedWork[] = []
  const inFlight = new Map<string, Promise<Buffer>>()
  let running = 0

  function keyOf(source: string, info: FileVersion, width: ThumbWidth): string {
    const version = [source, info.size, info.mtimeMs, width, `q${quality}`].join(':')
    return createHash('sha256').update(version).digest('hex').slice(0, 40)
  }

  const etagOf = (key: string, width: ThumbWidth) => `"t${width}-${key.slice(0, 24)}"`

  function startNext(): void {
    while (running < concurrency) {
      const next = queue.shift()
      if (!next) return
      running++
      void next.start().finally(() => {
        running--
        startNext()
      })
    }
  }

  // What is on screen goes ahead of everything that is only warmed up.
  function enqueue(work: () => Promise<Buffer>, background: boolean): Promise<Buffer> {
    const { promise, resolve, reject } = Promise.withResolvers<Buffer>()
    const entry = { background, start: () => work().then(resolve, reject) }
    const firstBackground = queue.findIndex((waiting) => waiting.background)
    if (background || firstBackground === -1) queue.push(entry)
    else queue.splice(firstBackground, 0, entry)
    startNext()
    return promise
  }

  async function make(source: string, file: string, width: ThumbWidth): Promise<Buffer> {
    const made = await readIfThere(file)
    if (made) return made
    const sharp = await loadSharp()
    // No picture is read twice, so keeping decoded ones would only take memory.
    sharp.cache(false)
    // What gets no thumbnail is shown as it is, and a poster of 140 megapixels would stall its page with every frame.
    const bytes = await sharp(await readLocalMedia(source), { limitInputPixels: true })
      .autoOrient()
      .resize({ width, withoutEnlargement: true })
      .webp({ quality })
      .toBuffer()
    await writeFileAtomically(file, bytes)
    return bytes
  }

  return {
    async thumbnail(source, info, width, { background = false } = {}) {
      const key = keyOf(source, info, width)
      const file = join(cacheDir, key.slice(0, 2), `${key}.webp`)
      let bytes = await readIfThere(file)
      if (!bytes) {
        let work = inFlight.get(key)
        if (!work) {
          work = enqueue(() => make(source, file, width), background).finally(() => inFlight.delete(key))
          inFlight.set(key, work)
        }
        bytes = await work
      }
      return { bytes, etag: etagOf(key, width), key }
    },

    etagFor: (source, info, width) => etagOf(keyOf(source, info, width), width),

    get pending() {
      return queue.length + running
    },
  }
}

async function readIfThere(file: string): Promise<Buffer | null> {
  try {
    const bytes = await readFile(file)
    return bytes.length > 0 ? bytes : null
  } catch {
    return null
  }
}
