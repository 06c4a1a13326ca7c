import { loadImage, setTextRenderer } from '@napi-rs/canvas'
import { type Browser, chromium, type Page } from 'playwright'
import { createServer, type ViteDevServer } from 'vite'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { findBrowser } from '../../../../scripts/find-browser.ts'
import { installNodeCanvas } from '../../../../tests/support/node-canvas.ts'
import { type Picture, pictureDifference } from '../../../../tests/support/picture-difference.ts'
import { FONT_OPTIONS } from '../../../models/slide/fonts.ts'
import { ICON_NAMES } from '../../../models/slide/icons.ts'
import { TIKTOK_LOOKS } from '../../../models/slide/text-looks.ts'
import { drawSlide } from '../../../render/slide-renderer.ts'
import { drawGallerySlide } from './draw-gallery-slide.ts'
import { GALLERY_SLIDES, type GallerySlide } from './gallery-slides.ts'

/** Pixels of 1.5 million. */
const TOLERANCE = 100

beforeAll(() => {
  // The system's own way of drawing letters is the one that browsers use.
  setTextRenderer('system')
  installNodeCanvas()
})

function pictureOf(canvas: OffscreenCanvas): Picture {
  const { width, height } = canvas
  return { width, height, data: canvas.getContext('2d')!.getImageData(0, 0, width, height).data }
}

async function drawInNode(entry: GallerySlide): Promise<Picture> {
  const canvas = new OffscreenCanvas(1, 1)
  await drawGallerySlide(canvas, entry)
  return pictureOf(canvas)
}

/** Offers `drawAsPng(index)` to the test, drawn by the page itself. */
const DRAWING_PAGE = `<!doctype html>
<script type="module">
  import { drawGallerySlide } from '/src/app/dev/slides/draw-gallery-slide.ts'
  import { GALLERY_SLIDES } from '/src/app/dev/slides/gallery-slides.ts'
  window.drawAsPng = async (index) => {
    const canvas = new OffscreenCanvas(1, 1)
    await drawGallerySlide(canvas, GALLERY_SLIDES[index])
    const reader = new FileReader()
    reader.readAsDataURL(await canvas.convertToBlob())
    await new Promise((resolve) => reader.addEventListener('load', resolve))
    return reader.result
  }
</script>`

async function drawInPage(page: Page, index: number): Promise<Picture> {
  const image = await loadImage(await page.evaluate<string>(`drawAsPng(${index})`))
  const canvas = new OffscreenCanvas(image.width, image.height)
  canvas.getContext('2d')!.drawImage(image as unknown as ImageBitmap, 0, 0)
  return pictureOf(canvas)
}

test('the gallery uses every font, look, icon, kind of layer, placement and format', () => {
  const designs = GALLERY_SLIDES.map(({ slide }) => slide.design ?? {})
  const layers = GALLERY_SLIDES.flatMap(({ slide }) => slide.layers ?? []).filter(Boolean)
  const missing = (wanted: readonly unknown[], used: readonly unknown[]) =>
    wanted.filter((value) => !used.includes(value))
  const uses = (key: string) => layers.map((layer) => (layer as unknown as Record<string, unknown>)[key])

  expect(GALLERY_SLIDES.length).toBeGreaterThanOrEqual(40)
  expect(
    missing(
      FONT_OPTIONS.map(({ id }) => id),
      designs.map((design) => design.titleFontStyle),
    ),
  ).toEqual([])
  expect(
    missing(
      TIKTOK_LOOKS,
      designs.map((design) => design.titleTextLook),
    ),
  ).toEqual([])
  expect(missing(ICON_NAMES, uses('name'))).toEqual([])
  expect(missing(['text', 'image', 'icon', 'line'], uses('type'))).toEqual([])
  const placements = designs.map((design) => design.imagePlacement)
  expect(missing(['top', 'bottom', 'left', 'right'], placements)).toEqual([])
  expect(designs.filter((design) => design.imageCrop).length).toBeGreaterThan(1)
  expect(
    missing(
      ['tiktok', 'instagram', undefined],
      GALLERY_SLIDES.map(({ format }) => format),
    ),
  ).toEqual([])
})

describe('a gallery slide looks the same in the browser and in Node', () => {
  let server: ViteDevServer
  let browser: Browser
  let page: Page

  beforeAll(async () => {
    server = await createServer({
      server: { port: 0, strictPort: false, hmr: false, watch: null },
      logLevel: 'error',
    })
    await server.listen()
    // Letters are then drawn as on the machines that people use.
    browser = await chromium.launch({ executablePath: findBrowser(), args: ['--font-render-hinting=none'] })
    page = await browser.newPage()
    const address = `${server.resolvedUrls!.local[0]}empty`
    await page.route(address, (route) => route.fulfill({ contentType: 'text/html', body: DRAWING_PAGE }))
    await page.goto(address)
    await page.waitForFunction('window.drawAsPng')
  }, 60_000)

  afterAll(async () => {
    await browser?.close()
    await server?.close()
  })

  for (const [index, entry] of GALLERY_SLIDES.entries()) {
    test(entry.name, async () => {
      const inNode = await drawInNode(entry)
      expect(pictureDifference(await drawInPage(page, index), inNode)).toBeLessThan(TOLERANCE)
    })
  }
})

test('a slide drawn at half its size is the whole slide made smaller, shadows included', async () => {
  const { slide } = GALLERY_SLIDES.find(({ name }) => name === 'Shadowed caption')!
  const [whole, small, shrunk] = [1, 2, 3].map(() => new OffscreenCanvas(540, 675))
  await drawSlide(whole!, slide, 0, 6)
  await drawSlide(small!, slide, 0, 6, undefined, undefined, undefined, undefined, { scale: 0.5 })
  const ctx = shrunk!.getContext('2d')!
  ctx.imageSmoothingQuality = 'high'
  ctx.drawImage(whole!, 0, 0, 540, 675)
  const expected = pictureOf(shrunk!).data
  const difference = pictureOf(small!).data.reduce(
    (sum, value, at) => sum + Math.abs(value - expected[at]!),
    0,
  )
  // Of 255; shadows of the wrong size make it 0.8.
  expect(difference / expected.length).toBeLessThan(0.5)
})

describe('the comparison notices', () => {
  const entry = GALLERY_SLIDES.find(({ name }) => name === 'Photo above')!
  const { slide } = entry
  const faults: Record<string, GallerySlide> = {
    'a text four pixels lower': {
      ...entry,
      slide: { ...slide, design: { ...slide.design, bodyY: slide.design!.bodyY! + 4 / 1350 } },
    },
    'a missing last word': {
      ...entry,
      slide: { ...slide, body: slide.body.replace(/ \w+\.$/, '') },
    },
  }
  for (const [name, faulty] of Object.entries(faults)) {
    test(name, async () => {
      expect(pictureDifference(await drawInNode(entry), await drawInNode(faulty))).toBeGreaterThan(TOLERANCE)
    })
  }
})
