/*
 * Draws real pictures and reads their pixels back to check how texts are cut out of slides, how
 * captions are laid out and what a preview frame shows. Plain boxes stand in for letters where
 * exact positions matter, and loaded fonts are used where line breaks do. The last test runs the
 * whole path from slides and project through the prepared assets to frames at three moments.
 */
import { describe, expect, test } from 'vitest'
import { aSlide, aVideo } from '../../../tests/support/video-projects.ts'
import { applyCombo, IDENTITY } from '../../models/video/text-animation.ts'
import { textStyle } from '../../models/video/text-styles.ts'
import { animatedLayers, frameAt } from '../../models/video/video-frame.ts'
import { type SlideContext, sizedContext } from '../canvas.ts'
import { loadTypographyFonts } from '../page-fonts.ts'
import { drawCaptionBlock, layoutCaption } from './captions.ts'
import { prepareSlideAssets } from './slide-assets.ts'
import { drawSpriteState, extractSprite } from './text-sprites.ts'
import { drawPreviewFrame } from './video-renderer.ts'

/**
 * Dark in every channel, so white text is easy to tell from it.
 */
const GROUND = '#204060'

/** A picture with light boxes in place of letters. */
function picture(...letters: [x: number, y: number, width: number, height: number][]): OffscreenCanvas {
  const ctx = sizedContext(new OffscreenCanvas(1, 1), 400, 200)
  ctx.fillStyle = GROUND
  ctx.fillRect(0, 0, 400, 200)
  ctx.fillStyle = '#ffffff'
  for (const letter of letters) ctx.fillRect(...letter)
  return ctx.canvas as OffscreenCanvas
}

const colorAt = (ctx: SlideContext, x: number, y: number) => [...ctx.getImageData(x, y, 1, 1).data]

describe('a text cut out of its slide', () => {
  test('falls into lines, words and letters', () => {
    // Two words of two letters, and a line of its own behind six empty rows.
    const text = picture(
      [20, 20, 10, 30],
      [32, 20, 10, 30],
      [60, 20, 10, 30],
      [71, 20, 10, 30],
      [20, 56, 60, 20],
    )
    // The letters of a word are 3 or 2 columns apart, which parts letters but not words; the words
    // are 19 apart, more than the minimum gap of 10. Rows 49 and 56 are 7 apart, one more than a
    // line bridges.
    const sprite = extractSprite(text, picture())
    expect(sprite).toMatchObject({ x: 18, y: 18, width: 65, height: 60, wordCount: 3, glyphCount: 5 })
    expect(sprite?.lines.map(({ words }) => words.length)).toEqual([2, 1])
  })
  test('is none when nothing or nearly everything differs', () => {
    expect(extractSprite(picture(), picture())).toBeNull()
    // 60,000 of 80,000 pixels differ, which is more than half.
    expect(extractSprite(picture([0, 0, 400, 150]), picture())).toBeNull()
  })
  test('shows its words one after the other', () => {
    const sprite = extractSprite(picture([20, 20, 40, 30], [100, 20, 40, 30]), picture())
    if (!sprite) throw new Error('No text was found.')
    const ctx = sizedContext(new OffscreenCanvas(1, 1), 400, 200)
    // Half of two words is one, so the first is opaque and the second isn't there yet.
    drawSpriteState(ctx, sprite, { ...IDENTITY, reveal: 0.5 }, 1, '#ff0000')
    expect([colorAt(ctx, 40, 35)[3], colorAt(ctx, 120, 35)[3]]).toEqual([255, 0])
    // The second word moves from columns 100–139 to 300–339, so column 320 must now be white.
    drawSpriteState(ctx, sprite, { ...IDENTITY, dx: 200 }, 1, '#ff0000')
    expect(colorAt(ctx, 320, 35)).toEqual([255, 255, 255, 255])
  })
})

test('a caption that appears word by word has a box only around those', () => {
  const words = ['Mehr', 'Ruhe', 'am', 'Morgen']
  const boxWidth = (visibleCount: number) => {
    const ctx = sizedContext(new OffscreenCanvas(1, 1), 1080, 400)
    const state = {
      words,
      visibleCount,
      activeIndex: -1,
      mode: 'word',
      pop: 1,
      keyword: -1,
      enter: 1,
    } as const
    drawCaptionBlock(ctx, state, textStyle('box'), { width: 1080, height: 400, centerY: 200 })
    // A single row of pixels, 32 above the caption's centre. Only fully opaque pixels count, so
    // soft edges don't add to the width.
    const row = ctx.getImageData(0, 168, 1080, 1).data
    return row.filter((_, at) => at % 4 === 3 && row[at] === 255).length
  }
  const widths = [0, 1, 2, 4].map(boxWidth)
  expect(widths[0]).toBe(0)
  // Sorting must change nothing, so the box never shrinks; four different values then show that it
  // grows at every step.
  expect(widths).toEqual(widths.toSorted((a, b) => a - b))
  expect(new Set(widths).size).toBe(4)
})

/**
 * The count of 9 exceeds the words of the captions below, so all of them are visible.
 */
const wholeCaption = (words: string[]) =>
  ({ words, visibleCount: 9, activeIndex: -1, mode: 'line', pop: 1, keyword: -1, enter: 1 }) as const

test('a caption of many words stays inside the picture', () => {
  const ctx = sizedContext(new OffscreenCanvas(1, 1), 1080, 400)
  const words = 'Die meisten Menschen verschenken jedes Jahr mehrere hundert'.split(' ')
  drawCaptionBlock(ctx, wholeCaption(words), textStyle('box'), { width: 1080, height: 400, centerY: 200 })
  // Something has to be painted in the middle, or the empty edge checked next would prove nothing.
  expect(ctx.getImageData(540, 0, 1, 400).data.some(Boolean)).toBe(true)
  expect(ctx.getImageData(0, 0, 30, 400).data.some(Boolean)).toBe(false)
})

test('a caption breaks into lines in the preview where it does in the film', async () => {
  const style = textStyle('calm')
  // Without the loaded font, the widths measured here could be those of a fallback.
  await loadTypographyFonts({ family: style.font, weight: style.weight })
  const hasTwoLines = (words: string[], scale: number) => {
    const [width, height] = [1080 * scale, 400 * scale]
    const ctx = sizedContext(new OffscreenCanvas(1, 1), width, height)
    drawCaptionBlock(ctx, wholeCaption(words), style, { width, height, scale, centerY: height / 2 })
    // One line reaches at most 0.71 of the font size below the centre, two lines at least 1.3.
    // Paint one font size below it therefore means a second line.
    return colorAt(ctx, width / 2, height / 2 + style.size * scale)[3]! > 0
  }
  // Each caption is one dot longer than the last, so their widths creep across the point where the
  // line breaks.
  const captions = Array.from({ length: 30 }, (_, dots) => ['Needs', 'evenings', `alone${'.'.repeat(dots)}`])
  const inFilm = captions.map((words) => hasTwoLines(words, 1))
  // Both outcomes must occur, or the comparison with the preview would hold without testing a
  // break.
  expect(new Set(inFilm).size).toBe(2)
  expect(captions.map((words) => hasTwoLines(words, 480 / 1080))).toEqual(inFilm)
})

test('Hebrew words follow each other from the right', () => {
  const ctx = sizedContext(new OffscreenCanvas(1, 1), 1080, 400)
  // Takes the left edges in the order of the words, not in the order they stand in on the canvas.
  const lefts = (...words: string[]) => layoutCaption(ctx, words, 800)[0]!.words.map(({ x }) => x)
  const [first, second] = lefts('שלום', 'עולם')
  expect(first).toBeGreaterThan(second!)
})

test('a preview frame holds the slide, its moving text and the fade', async () => {
  const design = { background: GROUND, ink: '#ffffff', layout: 'centered', titleFontSize: 160 } as const
  const slides = [aSlide({ title: 'Ruhe', design }), aSlide({ design })]
  const still = aVideo([{ slideKey: 'a' }, {}])
  const project = applyCombo(still, 'a', ['title'], 'calm')
  project.fades = { ...project.fades, videoInMs: 100 }
  const look = { slides, theme: 'paper', brand: '', image: '', language: 'de' }
  // The slides are scaled down to 270, while the title's sprite keeps its full-size measures and
  // is scaled when drawn.
  const assets = await prepareSlideAssets({
    ...look,
    project,
    animated: animatedLayers(project),
    previewWidth: 270,
  })
  if (!assets) throw new Error('The slides were not drawn.')
  const ctx = sizedContext(new OffscreenCanvas(1, 1), 270, 480)
  const lightPixels = (ms: number) => {
    drawPreviewFrame(ctx, frameAt(project, ms), project, assets, { width: 270, height: 480 })
    const { data } = ctx.getImageData(0, 0, 270, 480)
    // Counts red values above 200. The ground has a red of 32, so it never counts, but the white
    // title does.
    return data.filter((value, at) => at % 4 === 0 && value > 200).length
  }
  expect(lightPixels(0)).toBe(0)
  // A point near the left edge, away from the title: black while the fade begins, and the plain
  // ground once it is over.
  expect(colorAt(ctx, 5, 240)).toEqual([0, 0, 0, 255])
  expect(lightPixels(1500)).toBeGreaterThan(100)
  expect(colorAt(ctx, 5, 240)).toEqual([0x20, 0x40, 0x60, 255])
  // By now the first slide's title must have left the picture.
  expect(lightPixels(2600)).toBe(0)
})
