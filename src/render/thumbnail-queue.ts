import { hasCoarsePointer, releaseCanvas, type SlideCanvasElement } from './canvas.ts'

/** Each render holds canvases and photos of its own, so only a few may run side by side. */
const THUMBNAIL_CONCURRENCY = 2

const waiting: (() => Promise<void>)[] = []
let running = 0

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))

/** Hidden pages get no frames: a timer stands in. */
function nextFrame(): Promise<unknown> {
  if (typeof requestAnimationFrame === 'undefined') return pause(0)
  return Promise.race([new Promise((resolve) => requestAnimationFrame(resolve)), pause(100)])
}

let turn: Promise<unknown> = Promise.resolve()

/** Each render starts in a frame of its own, so that scrolling stays smooth while pictures appear. */
function ownFrame(): Promise<unknown> {
  turn = turn.then(nextFrame)
  return turn
}

function startWaiting(): void {
  while (running < THUMBNAIL_CONCURRENCY && waiting.length > 0) {
    const render = waiting.shift()!
    running++
    void ownFrame()
      .then(render)
      .finally(() => {
        running--
        startWaiting()
      })
  }
}

/** Runs small slide renders of the whole interface, first come first served, two at a time. */
export function queueThumbnailRender<Result>(task: () => Result | Promise<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    waiting.push(async () => {
      try {
        resolve(await task())
      } catch (error) {
        reject(error)
      }
    })
    startWaiting()
  })
}

export { queueThumbnailRender as queuePreviewRender }

export interface Thumbnail {
  canvas: HTMLCanvasElement
  width: number
  height: number
}

const thumbnails = new Map<string, Thumbnail>()

/** Of the slide in the editor, typing leaves a picture with every letter: they must not crowd out the rest. */
const LARGE_PICTURE_PX = 640
const MOST_LARGE_PICTURES = 6

function forgetThumbnail(key: string): void {
  releaseCanvas(thumbnails.get(key)?.canvas)
  thumbnails.delete(key)
}

export function cachedThumbnail(key: string): Thumbnail | null {
  const found = thumbnails.get(key)
  if (!found) return null
  thumbnails.delete(key)
  thumbnails.set(key, found)
  return found
}

/** Keeps a scaled copy of a finished render. The key must name everything that was rendered. */
export function storeThumbnail(
  key: string,
  source: SlideCanvasElement | HTMLImageElement | null | undefined,
  width: number,
  height: number,
): Thumbnail | null {
  if (typeof document === 'undefined' || !source || !width || !height) return null
  const canvas = document.createElement('canvas')
  canvas.width = width
  canvas.height = height
  const ctx = canvas.getContext('2d')
  if (!ctx) return null
  ctx.imageSmoothingQuality = 'high'
  ctx.drawImage(source, 0, 0, width, height)

  forgetThumbnail(key)
  const thumbnail = { canvas, width, height }
  thumbnails.set(key, thumbnail)
  const large = [...thumbnails.keys()].filter((other) => thumbnails.get(other)!.width > LARGE_PICTURE_PX)
  if (large.length > MOST_LARGE_PICTURES) forgetThumbnail(large[0]!)
  const capacity = hasCoarsePointer() ? 24 : 48
  while (thumbnails.size > capacity) forgetThumbnail(thumbnails.keys().next().value!)
  return thumbnail
}
