/*
 * Offers drawing and text measurements to a script outside the page, as functions that each
 * resolve to a number of milliseconds. Two time a single picture, a full slide and its photo
 * alone, and one times text sizing while a title grows. The other two fill a hundred canvases and
 * share `longestFrame`, which watches the gaps between frames until the last canvas has been
 * drawn. In these pairs the variant with only photos shows what the pictures themselves cost.
 */
import type { Slide } from '../../src/models/slide/slide-types.ts'
import { referenceTextSizing } from '../../src/models/slide/text-sizing.ts'
import { sizedContext } from '../../src/render/canvas.ts'
import { measureContext } from '../../src/render/page-fonts.ts'
import { drawCover, loadRenderImage } from '../../src/render/render-images.ts'
import { createSlidePainter } from '../../src/render/slide-painter.ts'
import { drawSlide } from '../../src/render/slide-renderer.ts'

// Runs in the browser; the benchmark calls what is on `window.bench`.

const photos = ['home-1', 'italy-03', 'deep-02', 'plate-04', 'dates-03', 'nook-03', 'travel-1', 'books-04']
/**
 * Goes round the eight names, so index 9 gives the second photo again and a hundred thumbnails
 * share eight files.
 */
const photo = (index: number) => `/ui/starter/${photos[index % photos.length]}.jpg`

/**
 * A slide with five layers: two texts, an icon, a line and an image. Only the title and the photo
 * depend on the index.
 */
function aSlide(index: number): Slide {
  const layer = { visible: true, opacity: 1, rotation: 0 }
  const text = { ...layer, type: 'text' as const, weight: 700, align: 'center' as const, shadow: false }
  return {
    schemaVersion: 2,
    title: `Number ${index + 1}: five things that make a small room feel bigger`,
    body: 'Most of them cost nothing. The last one costs a Saturday and a friend with a van.',
    image: photo(index),
    imagePrompt: '',
    design: { overlay: 'light', titleShadow: true, titleFontStyle: 'manrope', bodyFontStyle: 'inter' },
    layers: [
      {
        ...text,
        id: 'a',
        text: 'save this',
        font: 'caveat',
        size: 72,
        color: '#ffffff',
        x: 0.1,
        y: 0.05,
        width: 0.4,
        height: 0.1,
      },
      {
        ...text,
        id: 'b',
        text: 'part one',
        font: 'inter',
        size: 40,
        color: '#000000',
        look: 'tiktok-box',
        boxColor: '#f7d046',
        x: 0.55,
        y: 0.05,
        width: 0.35,
        height: 0.08,
      },
      {
        ...layer,
        id: 'c',
        type: 'icon',
        name: 'heart',
        color: '#ffffff',
        fill: '#fe2c55',
        strokeWidth: 1.8,
        x: 0.8,
        y: 0.8,
        width: 0.1,
        height: 0.08,
      },
      {
        ...layer,
        id: 'd',
        type: 'line',
        color: '#ffffff',
        strokeWidth: 6,
        cap: 'round',
        x: 0.1,
        y: 0.5,
        width: 0.3,
        height: 0.02,
      },
      {
        ...layer,
        id: 'e',
        type: 'image',
        src: '/ui/starter/stickers/zodiac-badge-leo.png',
        x: 0.1,
        y: 0.75,
        width: 0.2,
        height: 0.16,
      },
    ],
  }
}

/** Drawing commands wait until somebody looks at the pixels. */
function finish(canvas: OffscreenCanvas): void {
  canvas.getContext('2d')!.getImageData(0, 0, 1, 1)
}

async function timed(work: () => Promise<void>): Promise<number> {
  const startedAt = performance.now()
  await work()
  return performance.now() - startedAt
}

const bench = {
  wholeSlide: () =>
    timed(async () => {
      const canvas = new OffscreenCanvas(1, 1)
      await drawSlide(canvas, aSlide(0), 0, 6)
      finish(canvas)
    }),
  photoAlone: () =>
    timed(async () => {
      const canvas = new OffscreenCanvas(1, 1)
      const area = { x: 0, y: 0, width: 1080, height: 1350 }
      drawCover(sizedContext(canvas, area.width, area.height), await loadRenderImage(photo(0)), area)
      finish(canvas)
    }),
  /** Milliseconds per keystroke in a large title with long words that is never measured twice. */
  async typing(): Promise<number> {
    const ctx = measureContext()!
    const design = { titleFontSize: 160, titleWidth: 0.5 }
    // The random number in front makes the text a new one at each call, so sizes remembered from
    // an earlier call are of little help.
    const text = `${Math.random()} Wärmepumpenförderungsantrag: so füllst du ihn ohne Steuerberatungsgesellschaft aus`
    const total = await timed(async () => {
      for (let length = 1; length <= text.length; length++) {
        referenceTextSizing(ctx, { title: text.slice(0, length), design }, 'title')
      }
    })
    return total / text.length
  },
  /** The longest frame while a hundred different thumbnails appear. */
  thumbnails: () =>
    longestFrame((element, index) => {
      createSlidePainter(element).show({ slide: aSlide(index), index, total: 100, thumbnail: true })
    }),
  /** The same with nothing but the photos, one in each frame. */
  async bareThumbnails(): Promise<number> {
    // Loaded before the frames are watched, so only the drawing counts.
    const images = await Promise.all(photos.map((_, index) => loadRenderImage(photo(index))))
    let frame = Promise.resolve(0)
    return longestFrame((element, index) => {
      // Each canvas hangs its turn on the one before it: the first draws after one frame, the
      // second after two, and so on through all hundred.
      frame = frame.then(nextFrame)
      void frame.then(() => {
        const ctx = sizedContext(element, 360, 450)
        ctx.drawImage(images[index % images.length]!, 0, 0, 360, 450)
      })
    })
  },
}

function nextFrame(): Promise<number> {
  return new Promise((resolve) => requestAnimationFrame(resolve))
}

/**
 * Adds 100 canvases to the page, hands each to `draw`, and returns the longest gap between two
 * frames until all are drawn. `draw` may finish later, but it has to give the canvas another width
 * in the end.
 */
async function longestFrame(draw: (element: HTMLCanvasElement, index: number) => void): Promise<number> {
  const elements = Array.from({ length: 100 }, () => document.createElement('canvas'))
  for (const [index, element] of elements.entries()) {
    element.style.width = '180px'
    document.body.append(element)
    draw(element, index)
  }
  let longest = 0
  // Counting starts at the first frame after the loop, so the time spent inside the `draw` calls
  // themselves is not included.
  let last = await nextFrame()
  // A new canvas is 300 pixels wide by default, so that width means not drawn yet. The bare
  // variant sets 360; a drawing that was itself 300 wide would never count as done.
  while (elements.some((element) => element.width === 300)) {
    const now = await nextFrame()
    // Frames at 100, 116 and 150 ms give gaps of 16 and 34, and 34 is kept.
    longest = Math.max(longest, now - last)
    last = now
  }
  // Leaves the page empty for the next run.
  for (const element of elements) element.remove()
  return longest
}

// Names in a module are not global, so the object is put on `window`. Its presence also tells the
// caller that the imports have loaded.
Object.assign(window, { bench })
