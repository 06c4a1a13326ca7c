import { ancestors, isVisible, sha256Of, visibleAll } from './elements.ts'
import type { FrameAnswer, FrameRequest, PageCommands, PicturedFrame, ReducedFrame } from './page-commands.ts'

// Measures the one picture that Instagram's dialog shows, and samples its pixels.

const limits = { hash: 4000, decode: 5000, stage: 6000 }
const smallestSide = 200
const sampleSize = { width: 216, height: 270 }

type Media = HTMLImageElement | HTMLVideoElement | HTMLCanvasElement
type Drawable = Media | ImageBitmap

const frameHolder = globalThis as { __dividaroFrameIds?: { ids: WeakMap<Element, number>; next: number } }

/** Canvases have no address, so they get a number for as long as the page lives. */
function elementId(element: Element): string {
  frameHolder.__dividaroFrameIds ??= { ids: new WeakMap(), next: 1 }
  const known = frameHolder.__dividaroFrameIds
  const id = known.ids.get(element) ?? known.next++
  known.ids.set(element, id)
  return `element:${id}`
}

function paintedAddress(element: Element): string {
  return /^url\(["']?([^"')]+)["']?\)$/.exec(getComputedStyle(element).backgroundImage)?.[1] ?? ''
}

function naturalSize(drawable: Drawable): { width: number; height: number } {
  if (drawable instanceof HTMLImageElement) {
    return { width: drawable.naturalWidth, height: drawable.naturalHeight }
  }
  if (drawable instanceof HTMLVideoElement) {
    return { width: drawable.videoWidth, height: drawable.videoHeight }
  }
  return { width: drawable.width, height: drawable.height }
}

const isMedia = (element: Element): element is Media => element.matches('img, canvas, video')

function sourceOf(element: Element): string {
  const { currentSrc = '', src = '' } = element as HTMLImageElement
  return currentSrc || src || paintedAddress(element) || elementId(element)
}

function largestDialog(): HTMLElement | null {
  const areaOf = (element: Element) => {
    const { width, height } = element.getBoundingClientRect()
    return width * height
  }
  const [largest] = visibleAll('[role="dialog"]').sort((a, b) => areaOf(b) - areaOf(a))
  return largest ?? document.querySelector<HTMLElement>('[role="dialog"]')
}

function candidatesIn(root: HTMLElement, reel: boolean): HTMLElement[] {
  const isBig = (element: Element) => {
    const { width, height } = element.getBoundingClientRect()
    return width > smallestSide && height > smallestSide && isVisible(element)
  }
  const media = [...root.querySelectorAll<Media>(reel ? 'video' : 'img, canvas, video')].filter(
    (element) => isBig(element) && naturalSize(element).width >= smallestSide,
  )
  const painted = reel
    ? []
    : [...root.querySelectorAll('div')].filter((element) => isBig(element) && paintedAddress(element))
  return [...media, ...painted].slice(0, 24)
}

/** How much of the element is not cut off by what scrolls or hides around it. */
function boxOf(element: HTMLElement, root: HTMLElement): Pick<PicturedFrame, 'ratio' | 'visibleFraction'> {
  const { left, right, top, bottom, width, height } = element.getBoundingClientRect()
  const seen = { left, right, top, bottom }
  for (const ancestor of ancestors(element, Number.POSITIVE_INFINITY)) {
    const { overflowX, overflowY } = getComputedStyle(ancestor)
    const edge = ancestor.getBoundingClientRect()
    const cuts = (overflow: string) => /hidden|clip|auto|scroll/.test(overflow)
    if (cuts(overflowX)) {
      seen.left = Math.max(seen.left, edge.left)
      seen.right = Math.min(seen.right, edge.right)
    }
    if (cuts(overflowY)) {
      seen.top = Math.max(seen.top, edge.top)
      seen.bottom = Math.min(seen.bottom, edge.bottom)
    }
    if (ancestor === root) break
  }
  const area = Math.max(0, seen.right - seen.left) * Math.max(0, seen.bottom - seen.top)
  return { ratio: width / height, visibleFraction: area / (width * height) }
}

function frameOf(element: HTMLElement, root: HTMLElement): PicturedFrame {
  const { objectFit, backgroundSize } = getComputedStyle(element)
  const size = isMedia(element) ? naturalSize(element) : { width: null, height: null }
  return {
    ...size,
    ...boxOf(element, root),
    objectFit,
    backgroundSize,
    source: sourceOf(element),
    kind: element.tagName,
  }
}

/** One picture may be drawn as an element and as a background at once. */
function distinctFrames(frames: readonly PicturedFrame[]): PicturedFrame[] {
  const bySource = new Map<string, PicturedFrame>()
  for (const frame of frames.filter(({ visibleFraction }) => visibleFraction > 0.05)) {
    const known = bySource.get(frame.source)
    if (!known || frame.visibleFraction > known.visibleFraction) bySource.set(frame.source, frame)
  }
  return [...bySource.values()]
}

const isShown = ({ visibleFraction }: PicturedFrame) => visibleFraction > 0.5
const reduced = ({ width, height, ratio, visibleFraction, kind }: PicturedFrame): ReducedFrame => ({
  width,
  height,
  ratio,
  visibleFraction,
  kind,
})

function sampleOf(drawable: Drawable): string | null {
  try {
    const canvas = Object.assign(document.createElement('canvas'), sampleSize)
    const context = canvas.getContext('2d')
    if (!context) return null
    context.imageSmoothingEnabled = true
    context.imageSmoothingQuality = 'high'
    context.drawImage(drawable, 0, 0, canvas.width, canvas.height)
    return canvas.toDataURL('image/png')
  } catch {
    return null
  }
}

async function sampleOfReference(base64: string): Promise<string | null> {
  const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0))
  return sampleOf(await createImageBitmap(new Blob([bytes])))
}

async function hashOfSource(source: string): Promise<string> {
  return sha256Of(await (await fetch(source)).arrayBuffer())
}

const timedOut = Symbol('timed out')

/** The promise's outcome, or a mark when it takes too long. */
function within<Value>(promise: Promise<Value>, limitMs: number): Promise<Value | typeof timedOut> {
  return Promise.race([
    promise,
    new Promise<typeof timedOut>((resolve) => setTimeout(() => resolve(timedOut), limitMs)),
  ])
}

async function loadPicture(source: string): Promise<HTMLImageElement> {
  const image = new Image()
  image.src = source
  await image.decode()
  return image
}

async function hashStage(source: string, limitMs: number): Promise<FrameAnswer> {
  if (!source.startsWith('blob:')) return { sha256: null, reason: 'not-blob' }
  const hash = await within(
    hashOfSource(source).catch(() => null),
    limitMs,
  )
  return hash === timedOut ? { timedOut: true } : { sha256: hash }
}

async function pixelStage(
  element: HTMLElement,
  root: HTMLElement,
  { referenceBase64 }: FrameRequest,
  limitMs: number,
): Promise<FrameAnswer> {
  let drawable: Drawable
  if (isMedia(element)) {
    drawable = element
    if (element instanceof HTMLImageElement && !element.complete) {
      const decoded = await within(
        element.decode().catch(() => {}),
        limitMs,
      )
      if (decoded === timedOut) return { timedOut: true, step: 'decode' }
    }
  } else {
    const picture = await within(
      loadPicture(paintedAddress(element)).catch(() => null),
      limitMs,
    )
    if (picture === timedOut) return { timedOut: true, step: 'decode' }
    if (!picture) return { error: 'decode-failed' }
    drawable = picture
  }
  const { width, height } = naturalSize(drawable)
  const answer: FrameAnswer = {
    ...frameOf(element, root),
    width,
    height,
    sourceRatio: width / height,
    pixels: sampleOf(drawable),
  }
  if (referenceBase64 === undefined) return answer
  const reference = await within(
    sampleOfReference(referenceBase64).catch(() => null),
    limitMs,
  )
  if (reference === timedOut) return { ...answer, referencePixels: null, referenceTimedOut: true }
  return { ...answer, referencePixels: reference }
}

async function inStages(root: HTMLElement, request: FrameRequest): Promise<FrameAnswer> {
  const { stage, source, limitMs = 0, reel = false } = request
  const startedAt = performance.now()
  const limited = (usualMs: number) => (limitMs > 0 ? Math.max(1, Math.min(usualMs, limitMs)) : usualMs)
  const answered = (answer: FrameAnswer): FrameAnswer => ({
    ...answer,
    ...(stage ? { stage } : {}),
    ms: Math.round(performance.now() - startedAt),
  })
  const candidates = candidatesIn(root, reel)
  if (stage === 'geometry') {
    const frames = distinctFrames(candidates.map((element) => frameOf(element, root)))
    const shown = frames.filter(isShown)
    return answered({
      shownCount: shown.length,
      shown: shown.length === 1 ? (shown[0] ?? null) : null,
      candidates: frames.slice(0, 8).map(reduced),
    })
  }
  const element = candidates.find((candidate) => source && sourceOf(candidate) === source)
  if (!element || !source) return answered({ missing: true })
  const work =
    stage === 'hash'
      ? hashStage(source, limited(limits.hash))
      : stage === 'pixels'
        ? pixelStage(element, root, request, limited(limits.decode))
        : Promise.resolve<FrameAnswer>({ error: 'unknown-stage' })
  try {
    const answer = await within(work, limited(limits.stage))
    return answered(answer === timedOut ? { timedOut: true } : answer)
  } catch (error) {
    return answered({ error: String((error as Error).message ?? error).slice(0, 80) })
  }
}

async function atOnce(root: HTMLElement, request: FrameRequest): Promise<FrameAnswer> {
  const { reel = false, skipHash = false, referenceBase64 } = request
  const measured: { frame: PicturedFrame; drawable: Drawable }[] = []
  for (const element of candidatesIn(root, reel)) {
    const drawable = isMedia(element) ? element : await loadPicture(paintedAddress(element)).catch(() => null)
    if (!drawable) continue
    const { width, height } = naturalSize(drawable)
    const frame = { ...frameOf(element, root), width, height, sourceRatio: width / height }
    measured.push({ frame, drawable })
  }
  const frames = distinctFrames(measured.map(({ frame }) => frame))
  const [shown, ...others] = frames.filter(isShown)
  if (!shown || others.length > 0) return { candidates: frames.map(reduced) }
  const drawable = measured.find(({ frame }) => frame === shown)?.drawable
  const hasHash = !skipHash && shown.source.startsWith('blob:')
  return {
    ...shown,
    pixels: drawable ? sampleOf(drawable) : null,
    ...(referenceBase64 === undefined
      ? {}
      : { referencePixels: await sampleOfReference(referenceBase64).catch(() => null) }),
    sha256: hasHash ? await hashOfSource(shown.source).catch(() => null) : null,
  }
}

export const frameCommands = {
  'instagram-frame'(request) {
    const root = largestDialog()
    if (!root) return null
    return request.stage ? inStages(root, request) : atOnce(root, request)
  },
} satisfies Partial<PageCommands>
