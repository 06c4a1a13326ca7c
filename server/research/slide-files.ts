import type { Stats } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isRecord, type JsonRecord, listOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { referenceFiles } from '../../src/models/references/reference-files.ts'

const downloadsAtOnce = 6
/** A card that waits keeps one of the browser's few connections from everything else on the page. */
const patienceMs = 2000
const maxBytes = 12_000_000
const extensions = ['.jpg', '.webp', '.png', '.jpeg']

export interface SlideFile {
  path: string
  info: Stats
}

interface Priority {
  /** Nobody looks at it yet. */
  background?: boolean
}

/** Pictures of captured posts, as the media domain reads and writes them. */
export interface SlideMedia {
  store: { write(name: string, bytes: Buffer): Promise<unknown> }
  download(address: string): Promise<{ bytes: Buffer; ext: string }>
}

export interface SlideFiles {
  /**
   * The file of one slide, fetched from the platform when nobody has yet. Slides count from 1. What doesn't come soon
   * is there when a card asks again.
   */
  file(post: JsonRecord, slide: number, priority?: Priority): Promise<SlideFile | null>
  /** What is on this computer under a media address. */
  stored(address: unknown): Promise<SlideFile | null>
}

interface SlideFilesOptions {
  data: string
  media: () => SlideMedia
}

/** One slide on its way, for all who ask for it. */
interface Search {
  file: Promise<SlideFile | null>
  /** Settles when the platform has to be asked. */
  fetching: Promise<void>
}

/**
 * Slides that a card asks for are kept under the name that a full capture gives them, so that each is fetched once.
 * The post itself is never written: leafing through slides must not refresh the list they are in.
 */
export function createSlideFiles({ data, media }: SlideFilesOptions): SlideFiles {
  const limited = createDownloadPool()
  const inFlight = new Map<string, Search>()
  /** The platform's pictures take longer than a card can wait, so nobody waits until one has come. */
  let isSlow = false

  async function stored(address: unknown): Promise<SlideFile | null> {
    const path = join(data, 'media', basename(textForm(address)))
    const info = await stat(path).catch(() => null)
    return info?.isFile() && info.size > 0 && info.size <= maxBytes ? { path, info } : null
  }

  async function fetchSlide(name: string, address: string, priority: Priority): Promise<SlideFile | null> {
    try {
      const { bytes, ext } = await limited(() => media().download(address), priority)
      isSlow = false
      await media().store.write(name + ext, bytes)
      return await stored(name + ext)
    } catch {
      return null
    }
  }

  async function find(
    post: JsonRecord,
    slide: number,
    fetch: (name: string, address: string) => Promise<SlideFile | null>,
  ): Promise<SlideFile | null> {
    const name = `${textForm(post.id)}-${slide}`
    const original = referenceFiles(post).find(({ index }) => index === slide)
    const known = [...(original ? [original.url] : []), ...extensions.map((extension) => name + extension)]
    for (const address of known) {
      const file = await stored(address)
      if (file) return file
    }
    const address = listOf(post.slides)[slide - 1]
    return typeof address === 'string' ? fetch(name, address) : null
  }

  function search(post: JsonRecord, slide: number, priority: Priority): Search {
    const key = `${textForm(post.id)}-${slide}`
    const running = inFlight.get(key)
    if (running) return running
    const { promise: fetching, resolve: noteFetching } = Promise.withResolvers<void>()
    const file = find(post, slide, (name, address) => {
      noteFetching()
      return fetchSlide(name, address, priority)
    }).finally(() => inFlight.delete(key))
    inFlight.set(key, { file, fetching })
    return { file, fetching }
  }

  /** Null when it takes too long; the search goes on. */
  async function soon({ file, fetching }: Search): Promise<SlideFile | null> {
    const answered = new AbortController()
    const { signal } = answered
    const tooLate = fetching
      .then(() => wait(isSlow ? 0 : patienceMs, undefined, { signal }))
      .then(
        () => {
          isSlow = true
          return null
        },
        () => null,
      )
    try {
      return await Promise.race([file, tooLate])
    } finally {
      answered.abort()
    }
  }

  return {
    stored,
    async file(post, slide, priority = {}) {
      const found = search(post, slide, priority)
      const file = await (priority.background ? found.file : soon(found))
      if (file || slide !== 1 || !isRecord(post.discoveryPreview)) return file
      return stored(post.discoveryPreview.url)
    },
  }
}

type DownloadPool = <Result>(download: () => Promise<Result>, priority?: Priority) => Promise<Result>

/** Few downloads at a time; what is on screen goes ahead of what is only prepared. */
export function createDownloadPool(atOnce = downloadsAtOnce): DownloadPool {
  const waiting: { start: () => Promise<void>; background: boolean }[] = []
  let running = 0

  function startNext(): void {
    while (running < atOnce) {
      const next = waiting.shift()
      if (!next) return
      running++
      void next.start().finally(() => {
        running--
        startNext()
      })
    }
  }

  return <Result>(download: () => Promise<Result>, { background = false }: Priority = {}) => {
    const { promise, resolve, reject } = Promise.withResolvers<Result>()
    const entry = { background, start: () => download().then(resolve, reject) }
    const firstBackground = waiting.findIndex((each) => each.background)
    if (background || firstBackground === -1) waiting.push(entry)
    else waiting.splice(firstBackground, 0, entry)
    startNext()
    return promise
  }
}
