import { createCanvas } from '@napi-rs/canvas'
import { beforeAll, describe, expect, test, vi } from 'vitest'
import { installNodeCanvas } from '../../tests/support/node-canvas.ts'
import { type Picture, pictureDifference } from '../../tests/support/picture-difference.ts'
import { UNREACHABLE, UNREADABLE } from '../models/core/unreachable.ts'
import type { ImageLayer, LineLayer, Slide, SlideDesign } from '../models/slide/slide-types.ts'
import { requireStickers } from './extra-layers.ts'
import { drawInstagramSlide, drawPublishSlide, drawSlide } from './slide-renderer.ts'

const RED = '#ff0000'
const GREEN = '#00ff00'
const BLUE = '#0000ff'

beforeAll(installNodeCanvas)

/** A picture of one colour. */
function plain(color: string, width = 100, height = 125): string {
  const canvas = createCanvas(width, height)
  const ctx = canvas.getContext('2d')
  ctx.fillStyle = color
  ctx.fillRect(0, 0, width, height)
  return canvas.toDataURL('image/png')
}

function aSlide(design: SlideDesign | null, parts: Partial<Slide> = {}): Slide {
  return { title: '', body: '', image: '', imagePrompt: '', layers: [], ...parts, design }
}

function pictureOf(canvas: OffscreenCanvas): Picture {
  const { width, height } = canvas
  return { width, height, data: canvas.getContext('2d')!.getImageData(0, 0, width, height).data }
}

async function drawn(draw: typeof drawSlide, slide: Slide, theme?: string, image?: string, language = 'de') {
  const canvas = new OffscreenCanvas(1, 1)
  await draw(canvas, slide, 0, 6, theme, 'Loma', image, language)
  const picture = pictureOf(canvas)
  return {
    ...picture,
    colorAt(x: number, y: number): string {
      const at = (y * picture.width + x) * 4
      return `#${Buffer.from(picture.data.slice(at, at + 3)).toString('hex')}`
    },
  }
}

describe('the photo of a designed slide', () => {
  const photo = { image: plain(RED) }
  const areas = {
    full: { inside: [5, 5], outside: undefined },
    top: { inside: [5, 290], outside: [5, 280] },
    bottom: { inside: [5, 1140], outside: [5, 1130] },
    left: { inside: [465, 290], outside: [475, 290] },
    right: { inside: [615, 1630], outside: [615, 1640] },
    none: { inside: undefined, outside: [5, 290] },
  } as const
  for (const [imagePlacement, { inside, outside }] of Object.entries(areas)) {
    test(`placed "${imagePlacement}", keeps to its area of the tall picture`, async () => {
      const design = { background: BLUE, overlay: 'none', imagePlacement } as SlideDesign
      const picture = await drawn(drawPublishSlide, aSlide(design, photo))
      if (inside) expect(picture.colorAt(...(inside as [number, number]))).toBe(RED)
      if (outside) expect(picture.colorAt(...(outside as [number, number]))).toBe(BLUE)
    })
  }

  const washes = [
    { design: { overlay: 'light' }, color: '#cc0033' },
    { design: {}, color: '#85007a' },
    { design: { overlay: 'medium', layout: 'glass' }, color: '#c2003d' },
  ] as const
  for (const { design, color } of washes) {
    test(`is washed with the background colour: ${JSON.stringify(design)}`, async () => {
      const slide = aSlide({ background: BLUE, ...design }, photo)
      expect((await drawn(drawSlide, slide)).colorAt(5, 5)).toBe(color)
    })
  }

  test('is never the draft’s, and a missing one is an error', async () => {
    const slide = aSlide({ background: BLUE })
    expect((await drawn(drawSlide, slide, 'photo', plain(RED))).colorAt(5, 5)).toBe(BLUE)
    const broken = aSlide({}, { image: 'data:image/png;base64,AAAA' })
    await expect(drawn(drawSlide, broken)).rejects.toThrow(
      'Das Bild dieser Slide fehlt. Wähle ein anderes oder entferne es.',
    )
    await expect(drawn(drawPublishSlide, broken)).rejects.toThrow('Das Bild von Slide 1 fehlt.')
  })
})

describe('the texts of a designed slide', () => {
  /** Where a colour lies in a picture, in pixels from the left. */
  function middleOf({ data, width }: Picture, color: string): number {
    const wanted = [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16))
    const columns: number[] = []
    for (let at = 0; at < data.length; at += 4) {
      if (wanted.every((value, channel) => data[at + channel] === value)) columns.push((at / 4) % width)
    }
    return columns.reduce((sum, x) => sum + x, 0) / columns.length
  }

  const orders = [
    { title: 'Guten [[#ff0000|Morgen]]', isRedLeft: false },
    { title: 'שלום [[#ff0000|עולם]]', isRedLeft: true },
    { title: '[[#ff0000|صباح]] الخير', isRedLeft: false },
  ]
  for (const { title, isRedLeft } of orders) {
    test(`coloured words keep their order: ${title}`, async () => {
      const picture = await drawn(drawSlide, aSlide({ background: BLUE, titleColor: GREEN }, { title }))
      expect(middleOf(picture, RED) < middleOf(picture, GREEN)).toBe(isRedLeft)
    })
  }

  test('a text without words shows nothing of its look, as in the editor', async () => {
    const colors = async (design: SlideDesign) => {
      const { data } = await drawn(drawPublishSlide, aSlide({ background: BLUE, ...design }))
      return new Set(new Uint32Array(data.buffer)).size
    }
    for (const role of ['title', 'body'] as const) {
      expect(await colors({ [`${role}TextLook`]: 'tiktok-bar' })).toBe(1)
      expect(await colors({ [`${role}Highlight`]: 'light' })).toBe(1)
    }
  })

  test('a ranked title at the top is drawn whole, as its number would lie under it', async () => {
    const slide = (title: string, titleY: number) => aSlide({ background: BLUE, titleY }, { title })
    const [whole, covered, apart] = await Promise.all(
      [slide('Nr3 Lange Wege', 0.1), slide('#3 Lange Wege', 0.1), slide('#3 Lange Wege', 0.4)].map((it) =>
        drawn(drawSlide, it),
      ),
    )
    const textTop = ({ data, width }: Picture) =>
      Math.floor(data.findIndex((value, at) => at % 4 === 0 && value === 255) / 4 / width)
    expect(Math.abs(textTop(covered!) - textTop(whole!))).toBeLessThan(8)
    expect(textTop(apart!)).toBeLessThan(165)
  })

  const rankColors = [
    { page: '#ffffff', title: { titleColor: '#151515' }, shown: '#151515' },
    { page: '#ffffff', title: { titleColor: '#151515', ink: BLUE }, shown: BLUE },
    { page: BLUE, title: { titleColor: '#000000', titleTextLook: 'tiktok-box' }, shown: '#ffffff' },
    { page: BLUE, title: { titleColor: '#151515', titleHighlight: 'light' }, shown: '#ffffff' },
    { page: '#ffffff', title: { titleFontStyle: 'social-outline' }, shown: '#1f2228' },
    { page: '#ffffff', title: { titleTextLook: 'tiktok-classic' }, shown: '#000000' },
  ] as const
  for (const { page, title, shown } of rankColors) {
    test(`the number of a ranked title can be read: ${JSON.stringify(title)}`, async () => {
      const design: SlideDesign = { ink: '#ffffff', background: page, titleY: 0.4, ...title }
      const { data, width } = await drawn(drawSlide, aSlide(design, { title: '#3 Lange Wege' }))
      const wanted = [1, 3, 5].map((at) => Number.parseInt(shown.slice(at, at + 2), 16))
      const isShown = (_: number, at: number) =>
        at % 4 === 0 && wanted.every((value, channel) => Math.abs(data[at + channel]! - value) <= 2)
      expect(data.subarray(0, width * 165 * 4).some(isShown)).toBe(true)
    })
  }
})

test('in a half-transparent text, its outline does not shine through the letters', async () => {
  const design: SlideDesign = {
    background: BLUE,
    titleColor: RED,
    titleFontStyle: 'outline',
    titleFontSize: 160,
    titleY: 0.3,
    titleHeight: 0.3,
    titleOpacity: 0.5,
  }
  const { data } = await drawn(drawSlide, aSlide(design, { title: 'III' }))
  const isHalfRed = (_: number, at: number) =>
    at % 4 === 0 && Math.abs(data[at]! - 128) < 3 && data[at + 1] === 0 && Math.abs(data[at + 2]! - 128) < 3
  expect(data.filter(isHalfRed).length).toBeGreaterThan(500)
})

describe('extra layers', () => {
  const frame = { visible: true, opacity: 1, rotation: 0, width: 0.1, height: 0.08 }
  const sticker = (x: number, src: string, rest: Partial<ImageLayer> = {}): ImageLayer => ({
    ...frame,
    ...rest,
    id: `sticker-${x}`,
    type: 'image',
    x,
    y: 0.5,
    src,
  })
  const line = (y: number, rest: Partial<LineLayer> = {}): LineLayer => ({
    ...frame,
    id: `line-${y}`,
    type: 'line',
    color: RED,
    strokeWidth: 8,
    cap: 'butt',
    x: 0,
    y,
    ...rest,
  })

  test('a sticker that is gone leaves a gap, and the next ones are drawn', async () => {
    const layers = [sticker(0.1, '/gone.png'), sticker(0.3, plain(RED, 108, 108))]
    const picture = await drawn(drawSlide, aSlide({ background: BLUE }, { layers }))
    expect(picture.colorAt(0.15 * 1080, 0.54 * 1350)).toBe(BLUE)
    expect(picture.colorAt(0.35 * 1080, 0.54 * 1350)).toBe(RED)
  })

  test('a sticker or photo that only couldn’t be had just now is no gap, and isn’t called missing', async () => {
    const broken = () => Promise.reject(new Error('No picture'))
    vi.stubGlobal(
      'Image',
      class {
        onerror = () => {}
        set src(_address: string) {
          queueMicrotask(this.onerror)
        }
      },
    )
    const photo = aSlide({}, { image: '/media/lost.png' })
    const layers = [sticker(0.1, '/media/lost.png')]
    const answer = (status: number) => async () => new Response(null, { status })
    const troubles = [
      [broken, UNREACHABLE],
      [answer(500), UNREACHABLE],
      [answer(401), UNREACHABLE],
      [answer(503), UNREADABLE],
    ] as const
    for (const [fetched, message] of troubles) {
      vi.stubGlobal('fetch', fetched)
      for (const slide of [photo, aSlide({}, { layers })]) {
        await expect(drawn(drawPublishSlide, slide)).rejects.toThrow(message)
      }
    }
    vi.stubGlobal('fetch', answer(404))
    await expect(drawn(drawPublishSlide, photo)).rejects.toThrow('Das Bild von Slide 1 fehlt.')
    await expect(requireStickers([photo, aSlide({}, { layers })])).rejects.toThrow('Auf Slide 2 fehlt ein')
    vi.unstubAllGlobals()
  })

  test('a sticker stands behind the text when asked to, else in front', async () => {
    const design: SlideDesign = { background: BLUE, bodyHighlight: 'light', bodyY: 0.4, bodyHeight: 0.3 }
    const src = plain(RED, 108, 108)
    for (const behindText of [true, undefined]) {
      const layers = [sticker(0.3, src, behindText ? { behindText } : {})]
      const picture = await drawn(drawSlide, aSlide(design, { body: '.', layers }))
      const isRed = picture.colorAt(0.35 * 1080, 0.54 * 1350) === RED
      expect(isRed, `behind: ${behindText}`).toBe(!behindText)
    }
  })

  test('only the first twenty count, hidden ones included', async () => {
    const layers = Array.from({ length: 25 }, (_, index) => line(index * 0.03, { visible: index !== 4 }))
    const picture = await drawn(drawSlide, aSlide({ background: BLUE }, { layers }))
    const shown = layers.filter(({ y }) => picture.colorAt(50, Math.round((y + 0.04) * 1350)) === RED)
    expect(shown.map((layer) => layers.indexOf(layer))).toEqual(
      Array.from({ length: 20 }, (_, index) => index).filter((index) => index !== 4),
    )
  })
})

describe('slides without a design', () => {
  const layers = [{ id: 'a', type: 'line', color: GREEN, strokeWidth: 40, cap: 'butt' }] as Slide['layers']
  const slide = aSlide(null, { title: 'Ruhe', body: 'Ein Satz.', layers })
  const photo = plain(RED, 540, 960)

  test('on a photo: the Instagram picture is the middle of the tall one, layers included', async () => {
    const tall = await drawn(drawPublishSlide, slide, 'photo', photo)
    const cut = await drawn(drawInstagramSlide, slide, 'photo', photo)
    const middle = tall.data.slice(285 * 1080 * 4, 1635 * 1080 * 4)
    expect(Buffer.compare(Buffer.from(middle), Buffer.from(cut.data))).toBe(0)
    expect(cut.colorAt(200, Math.round(0.2 * 1350))).toBe(GREEN)
  })

  const grounds = [
    { theme: 'paper', image: '', color: '#f3efe7' },
    { theme: 'blue', image: '', color: '#365cf5' },
    { theme: 'photo', image: '', color: '#f3efe7' },
    { theme: 'paper', image: photo, color: '#f5cdc6' },
    { theme: 'dark', image: photo, color: '#451512' },
  ]
  for (const { theme, image, color } of grounds) {
    test(`theme "${theme}"${image && ' with a picture'} has its ground`, async () => {
      expect((await drawn(drawSlide, slide, theme, image)).colorAt(5, 5)).toBe(color)
    })
  }

  test('fixed lines are German for German drafts, English for all others', async () => {
    const [german, english, automatic] = await Promise.all(
      ['de', 'en', 'auto'].map((language) => drawn(drawSlide, slide, 'paper', '', language)),
    )
    expect(pictureDifference(english!, automatic!)).toBe(0)
    expect(pictureDifference(english!, german!)).toBeGreaterThan(500)
  })
})

test('what a draft has lost is drawn without it', async () => {
  const canvas = new OffscreenCanvas(1, 1)
  const lost = null as unknown as string
  await drawSlide(canvas, null as unknown as Slide, 0, 1, lost, lost, lost, lost)
  expect(canvas.width).toBe(1080)
})

test('a brand that nobody has named yet stands on no slide', async () => {
  const [unnamed, none, named] = await Promise.all(
    ['Meine Marke', '', 'Loma'].map(async (brand) => {
      const canvas = new OffscreenCanvas(1, 1)
      await drawSlide(canvas, aSlide(null, { title: 'Kräuter' }), 1, 2, 'paper', brand)
      return pictureOf(canvas)
    }),
  )
  expect(pictureDifference(unnamed!, none!)).toBe(0)
  expect(pictureDifference(named!, none!)).toBeGreaterThan(0)
})
