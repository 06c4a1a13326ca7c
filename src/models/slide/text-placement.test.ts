import { describe, expect, test } from 'vitest'
import { slideFontContext } from '../../../tests/support/slide-fonts.ts'
import { FONT_STYLE_IDS, normalizeReferenceDesign } from './design-contract.ts'
import { inLanguage, provideHyphenation, readyToHyphenate } from './hyphenation.ts'
import { loadHyphenationPatterns } from './hyphenation-patterns.ts'
import type { SlideDesign } from './slide-types.ts'
import { autoFitTextFrames } from './text-auto-fit.ts'
import { validateTextFrames } from './text-frames.ts'
import {
  fitDesignToSafeArea,
  GENERATED_TEXT_AREA,
  generatedTextAnchor,
  moveToTextZone,
  placeGeneratedText,
  placeTextLayer,
  safeFrameColumn,
  TEXT_ANCHORS,
  textZoneOf,
} from './text-placement.ts'
import { referenceTextSizing } from './text-sizing.ts'

test('the shared safe area is clear of every platform', () => {
  expect(GENERATED_TEXT_AREA).toEqual({
    left: 0.0444,
    right: 0.8602,
    centerLeft: 0.0444,
    top: 0.08,
    bottom: 0.8407,
  })
})

test('a chosen text position moves both texts, however they stand to each other', () => {
  const design = { titleY: 0.36, titleHeight: 0.06, bodyY: 0.44, bodyHeight: 0.1 }
  const slide = { title: 'Light first', body: 'Open the curtains.', design }
  const tops = (['top', 'middle', 'bottom'] as const).map((zone) => {
    const moved = { ...design, ...moveToTextZone(slide, zone) }
    expect(textZoneOf({ ...slide, design: moved })).toBe(zone)
    expect(moved.bodyY! - moved.titleY!).toBeCloseTo(0.08)
    return moved.titleY
  })
  expect(tops).toEqual([0.12, 0.36, 0.6307])
  // Without places of their own, they follow the position anyway.
  expect(moveToTextZone({ ...slide, design: {} }, 'top')).toEqual({ textZone: 'top' })
})

describe('a new text layer', () => {
  test('takes the first free spot', () => {
    expect(placeTextLayer()).toEqual({ x: 0.06, y: 0.06 })
    const title = { x: 0.05, y: 0.05, width: 0.9, height: 0.2 }
    expect(placeTextLayer([title])).toEqual({ x: 0.06, y: 0.33 })
    expect(placeTextLayer([{ ...title, opacity: 0 }, { ...title, visible: false }, null], [title])).toEqual({
      x: 0.06,
      y: 0.33,
    })
  })

  test('that is too wide for any spot stays inside the slide', () => {
    expect(placeTextLayer([], [], { width: 0.95, height: 0.1 })).toEqual({ x: 0.03, y: 0.88 })
  })
})

describe('the anchor of a generated slide', () => {
  const cases: [Parameters<typeof generatedTextAnchor>[0], string][] = [
    [{ index: 0, total: 5, textPosition: 'lower' }, 'lower'],
    [{ index: 0, total: 5, textPosition: 'upper' }, 'hook'],
    [{ index: 1, total: 2, body: 'upper' }, 'upper'],
    [{ index: 4, total: 5 }, 'cta'],
    [{ index: 4, total: 5, textPosition: 'upper' }, 'upper'],
    [{ index: 2, total: 5, textPosition: 'left', body: 'left' }, 'center'],
  ]
  for (const [slide, anchor] of cases) {
    test(`${JSON.stringify(slide)} is ${anchor}`, () => expect(generatedTextAnchor(slide)).toBe(anchor))
  }
})

describe('the column of a frame', () => {
  const cases: [SlideDesign, object][] = [
    [{}, { x: 0.0444, width: 0.8158 }],
    [
      { align: 'center', titleX: 0, titleWidth: 1 },
      { x: 0.1398, width: 0.7204 },
    ],
    [
      { align: 'center', titleX: 0.3, titleWidth: 0.2 },
      { x: 0.3, width: 0.3 },
    ],
    [
      { titleX: 0.7, titleWidth: 0.25 },
      { x: 0.5602, width: 0.3 },
    ],
  ]
  for (const [design, column] of cases) {
    test(JSON.stringify(design), () => expect(safeFrameColumn(design)).toEqual(column))
  }
})

const WORDS = 'Ruhe beginnt dort wo du aufhörst die Stunden zu zählen und jeden Morgen neu anfängst'
const words = (from: number, count: number) => {
  const all = WORDS.split(' ')
  return Array.from({ length: count }, (_, index) => all[(from + index) % all.length]).join(' ')
}
const inArea = (design: SlideDesign, role: 'title' | 'body') =>
  design[`${role}X`]! >= GENERATED_TEXT_AREA.left &&
  design[`${role}Y`]! >= GENERATED_TEXT_AREA.top &&
  design[`${role}X`]! + design[`${role}Width`]! <= GENERATED_TEXT_AREA.right + 0.0001 &&
  design[`${role}Y`]! + design[`${role}Height`]! <= GENERATED_TEXT_AREA.bottom + 0.0001

describe('generated slides', () => {
  const ctx = slideFontContext()

  test('of every font and anchor show their text whole, apart and inside the safe area', () => {
    for (const [index, font] of FONT_STYLE_IDS.entries()) {
      for (const anchor of TEXT_ANCHORS) {
        const slide = placeGeneratedText(
          {
            title: words(index, 2 + (index % 7)),
            body: index % 3 ? words(index + 4, 3 + (index % 9)) : '',
            design: {
              titleFontStyle: font,
              bodyFontStyle: font,
              align: index % 2 ? 'center' : 'left',
              titleFontSize: 60 + index,
              bodyFontSize: 38,
              ...(index % 4 === 0 && { titleTextLook: 'tiktok-box' as const }),
            },
          },
          { anchor },
        )
        const name = `${font}, ${anchor}`
        expect(inArea(slide.design, 'title') && inArea(slide.design, 'body'), name).toBe(true)
        expect(validateTextFrames(slide).issues, name).toEqual([])
        expect(normalizeReferenceDesign(slide.design), name).toEqual(slide.design)
        const { fit, requestedSize, textTypography } = referenceTextSizing(ctx, slide, 'title')
        expect(fit.size / requestedSize, name).toBeGreaterThan(0.9)
        const { titleHeight }: SlideDesign = slide.design
        const lines = (titleHeight! * 1350) / (fit.size * textTypography.lineHeight)
        expect(lines - fit.lines.length, `${name}: room for another line`).toBeLessThan(1)
      }
    }
  })

  test('a ranked title stands below its number', () => {
    const { design } = placeGeneratedText(
      { title: '#2 Porto', design: {} as SlideDesign },
      { anchor: 'upper' },
    )
    expect(design.titleY! * 1350).toBeGreaterThan(165)
  })

  test('a Japanese text gets the room that its square letters take', () => {
    const title = '朝の習慣を変える五つの方法、今日から始めよう'
    const { design } = placeGeneratedText({ title, design: { titleFontSize: 84 } as SlideDesign })
    const columns = Math.floor((design.titleWidth! * 1080) / 84)
    expect((design.titleHeight! * 1350) / (84 * 1.14)).toBeGreaterThanOrEqual(
      Math.ceil(title.length / columns),
    )
  })

  test('a text without room is squeezed into the safe area', () => {
    const design = { titleFontSize: 150, bodyFontSize: 90 }
    const { design: placed } = placeGeneratedText({ title: words(0, 30), body: words(3, 40), design })
    expect(placed).toMatchObject({ titleY: GENERATED_TEXT_AREA.top })
    expect(inArea(placed, 'body')).toBe(true)
  })

  test('a missing body gets a frame beside the title, a missing text changes nothing', () => {
    const { design } = placeGeneratedText({ title: 'Ruhe', body: ' ', design: {} as SlideDesign })
    expect(design.bodyHeight).toBe(0.035)
    expect(design.bodyY).toBeCloseTo(design.titleY! + design.titleHeight! + 0.022, 3)
    for (const slide of [
      { title: '', design: {} },
      { title: 'Ruhe', design: null },
    ]) {
      expect(placeGeneratedText(slide)).toBe(slide)
    }
  })
})

describe('frames of a template', () => {
  test('stay where they are safe, whatever they were, and never leave the area', () => {
    for (let seed = 0; seed < 400; seed++) {
      const random = (salt: number) => Math.abs(Math.sin(seed * 12.9898 + salt * 78.233) * 43758.5453) % 1
      const design: SlideDesign = {
        titleX: random(1),
        titleY: random(2),
        titleWidth: random(3),
        titleHeight: random(4) * 0.6,
        bodyX: random(5),
        bodyY: random(6),
        bodyWidth: random(7),
        bodyHeight: random(8) * 0.6,
        titleFontSize: 20 + random(9) * 90,
        titleAlign: (['left', 'center', 'right'] as const)[seed % 3]!,
      }
      const slide = { title: words(seed, 1 + (seed % 12)), body: words(seed + 3, 1 + (seed % 20)), design }
      const fitted = fitDesignToSafeArea(slide, { hug: seed % 2 === 0 })
      expect(inArea(fitted.design, 'title') && inArea(fitted.design, 'body'), JSON.stringify(design)).toBe(
        true,
      )
      expect(validateTextFrames(fitted).issues, JSON.stringify(design)).toEqual([])
    }
  })

  test('a long word leaves its title in line with the text below, and takes room beside it elsewhere', () => {
    const titleLeft = (titleX: number) => {
      const frame = { titleX, titleWidth: 0.5, titleY: 0.2, titleFontSize: 100, align: 'left' }
      const slide = { title: 'Verdauungsbeschwerden', body: 'Text', design: frame as SlideDesign }
      return fitDesignToSafeArea(slide, { hug: true }).design.titleX
    }
    expect([0.08, 0.3].map(titleLeft)).toEqual([0.08, GENERATED_TEXT_AREA.left])
  })

  test('a small text is raised to a readable size, an absent size stays absent', () => {
    const slide = { title: 'Ruhe', body: 'Text', design: { titleFontSize: 20, titleY: 0.9 } as SlideDesign }
    const { design } = fitDesignToSafeArea(slide)
    expect(design.titleFontSize).toBe(26)
    expect(design).not.toHaveProperty('bodyFontSize')
  })
})

describe('a title with a word wider than the slide', () => {
  const slide = {
    title: 'Persönlichkeitsentwicklung',
    body: 'Fünf Minuten am Morgen.',
    design: { titleFontSize: 104, titleFontStyle: 'inter', bodyFontSize: 44, align: 'left' } as SlideDesign,
  }

  test('keeps its size and its place when somebody types', async () => {
    provideHyphenation(loadHyphenationPatterns)
    await readyToHyphenate('de')
    const placed = inLanguage('de', () => placeGeneratedText(slide, { anchor: 'hook' }))
    const context = slideFontContext()
    const drawn = (shown: typeof slide) =>
      inLanguage('de', () => referenceTextSizing(context, shown, 'title').fit)
    expect(drawn(placed).lines).toEqual(['Persönlichkeits-', 'entwicklung'])
    // Its one word reads like any language.
    const abroad = inLanguage('en', () => referenceTextSizing(context, placed, 'title').fit)
    expect(abroad.lines).not.toEqual(drawn(placed).lines)
    const typed = inLanguage('de', () =>
      autoFitTextFrames({ ...placed, title: `${placed.title}!` }, { textKeys: ['title'] }, { context }),
    )
    expect(drawn(typed).size).toBe(drawn(placed).size)
    expect(typed.design.titleY! + typed.design.titleHeight!).toBeLessThanOrEqual(placed.design.bodyY!)
  })
})
