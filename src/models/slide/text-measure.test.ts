import { afterEach, beforeAll, describe, expect, test } from 'vitest'
import { hyphenationLoading, provideHyphenation, syllablesOf } from './hyphenation.ts'
import { layerTextSizing } from './layer-sizing.ts'
import type { TextLayer } from './slide-types.ts'
import { fitCandidates, fittedText, forgetFits, lines, rememberFits, wrapLines } from './text-measure.ts'

/** Every code unit is half as wide as the font is tall; letter spacing counts. */
function estimate() {
  let measured = 0
  const ctx = {
    font: '400 10px Test',
    letterSpacing: '0px',
    measureText(text: string) {
      measured++
      const size = Number(/([\d.]+)px/.exec(ctx.font)?.[1] ?? 10)
      return { width: text.length * (size / 2 + Number.parseFloat(ctx.letterSpacing)) }
    },
    get measured() {
      return measured
    },
  }
  return ctx
}

interface FitCase {
  text: string
  width: number
  height: number
  max?: number
  letterSpacing?: number
}

const fitInto = (
  ctx: ReturnType<typeof estimate>,
  { text, width, height, max = 60, letterSpacing }: FitCase,
) => fittedText(ctx, text, width, max, 8, 700, 'Test', height, 0, letterSpacing)

const LAW = 'Rind-fleisch-etiket-tierungs-über-wach-ungsauf-gaben-über-trag-ungs-gesetz'
const HYPHENATED = ['Früh-stücks-ideen', 'con-ver-sa-tion', LAW]

/** The rules load when a long word first needs them. */
beforeAll(async () => {
  provideHyphenation(async () => (word) => {
    const known = HYPHENATED.find((hyphenated) => hyphenated.replaceAll('-', '') === word)
    return known?.replaceAll('-', '\u00ad') ?? word
  })
  for (const text of ['Frühstück', 'the conversation']) syllablesOf(text, text)
  await hyphenationLoading()
})

describe('wrapping', () => {
  const cases = [
    { name: 'joins words while they fit', text: 'one two  three', gives: ['one two', 'three'] },
    { name: 'keeps blank lines between paragraphs', text: 'one\n \ntwo', gives: ['one', '', 'two'] },
    { name: 'gives an empty text one line', text: '', gives: [''] },
    { name: 'takes no room for colours', text: '[[#ff0000|one two]] three', gives: ['one two', 'three'] },
    {
      name: 'hyphenates a word wider than the line',
      text: 'zu Frühstücksideen an',
      gives: ['zu', 'Früh-', 'stücks-', 'ideen an'],
    },
    {
      name: 'hyphenates the longest German words',
      text: LAW.replaceAll('-', ''),
      gives: LAW.split(/(?<=-)/),
    },
    { name: 'breaks after hyphens', text: 'Dein Smoothie-Rezept', gives: ['Dein', 'Smoothie-', 'Rezept'] },
    { name: 'breaks at soft hyphens', text: 'an Garten\u00adzaun', gives: ['an', 'Garten-', 'zaun'] },
    { name: 'drops soft hyphens inside a line', text: 'Gar\u00adten', gives: ['Garten'] },
    { name: 'keeps "E-Mail" whole', text: 'Eine E-Mail', gives: ['Eine', 'E-Mail'] },
    { name: 'keeps a number with its unit', text: 'nur für 5\u00a0€', gives: ['nur für', '5\u00a0€'] },
    { name: 'begins no line with a French mark', text: 'où manger ?', gives: ['où', 'manger ?'] },
    { name: 'keeps French quotes together', text: 'un plat « ou »', gives: ['un plat', '« ou »'] },
    {
      name: 'breaks beside German quotes',
      text: 'sag »ja« oder »nein« an',
      gives: ['sag »ja«', 'oder', '»nein«', 'an'],
    },
    { name: 'never tears a number', text: 'ab 1234567890 an', gives: ['ab', '1234567890', 'an'] },
    { name: 'keeps an emoji whole at a break', text: 'abcdefg😀x', gives: ['abcdefg', '😀x'] },
    {
      name: 'starts no line with a mark',
      text: 'ふとんの中で目覚。はい',
      gives: ['ふとんの中で目', '覚。はい'],
    },
    { name: 'keeps flags and families whole', text: '🇩🇪👩‍👩‍👧👍🏽', gives: ['🇩🇪', '👩‍👩‍👧', '👍🏽'] },
  ]
  for (const { name, text, gives } of cases) {
    test(name, () => expect(lines(estimate(), text, 40)).toEqual(gives))
  }

  test('leaves a word on its line when not even two characters fit', () => {
    const stats = { cut: false }
    expect(wrapLines(estimate(), 'abc de', 8, stats)).toEqual(['abc', 'de'])
    expect(stats.cut).toBe(true)
  })

  test('an endless word takes no longer than its lines', () => {
    const ctx = estimate()
    expect(lines(ctx, 'x'.repeat(100_000), 40)).toHaveLength(12_500)
    expect(ctx.measured).toBeLessThan(12_500 * 8)
  })
})

describe('fitting', () => {
  test('tries sizes two apart, then jumps over one below the preferred range', () => {
    const { sizes, preferred } = fitCandidates(76, 8)
    expect([sizes.length, preferred, ...sizes.slice(-4)]).toEqual([37, 35, 10, 8, 4, 2])
    expect(fitCandidates(35, 8).sizes.slice(-4)).toEqual([9, 5, 3, 2])
    expect(fitCandidates(3, 8).sizes).toEqual([3])
  })

  const cases: (FitCase & { name: string; size: number; gives: string[]; overflows?: boolean })[] = [
    { name: 'the wanted size when it fits', text: 'Hi', width: 60, height: 60, size: 60, gives: ['Hi'] },
    {
      name: 'the largest size whose lines fit',
      text: 'one two',
      width: 100,
      height: 50,
      size: 28,
      gives: ['one two'],
    },
    {
      name: 'a smaller size rather than a broken word',
      text: 'abcdefghij',
      width: 220,
      height: 200,
      size: 44,
      gives: ['abcdefghij'],
    },
    {
      name: 'a hyphenated word rather than tiny text',
      text: 'Frühstücksideen',
      width: 300,
      height: 200,
      size: 54,
      gives: ['Frühstücks-', 'ideen'],
    },
    {
      name: 'a size that shows a number whole',
      text: '1234567890',
      width: 200,
      height: 200,
      size: 40,
      gives: ['1234567890'],
    },
    {
      name: 'two full lines of Japanese rather than a small one',
      text: 'ふとんの中で目覚める朝',
      width: 300,
      height: 200,
      size: 60,
      gives: ['ふとんの中で目覚める', '朝'],
    },
    {
      name: 'a size at which two characters stand side by side',
      text: 'WW WW',
      width: 30,
      height: 500,
      size: 30,
      gives: ['WW', 'WW'],
    },
    {
      name: 'two pixels and an overflow when nothing fits',
      text: 'abc',
      width: 60,
      height: 1,
      size: 2,
      gives: ['abc'],
      overflows: true,
    },
    {
      name: 'room for letter spacing',
      text: 'abcd',
      width: 100,
      height: 60,
      letterSpacing: 0.5,
      max: 32,
      size: 24,
      gives: ['abcd'],
    },
  ]
  for (const { name, size, gives, overflows = false, ...request } of cases) {
    test(`finds ${name}`, () => {
      const ctx = estimate()
      expect(fitInto(ctx, request)).toEqual({ size, lines: gives, overflows })
      expect(ctx.letterSpacing).toBe('0px')
    })
  }

  test('gives the first fitting size of a walk over all of them', () => {
    const words = 'Kleine Schritte zählen mehr als große Vorsätze denn sie bleiben auch im Winter'.split(' ')
    for (let count = 1; count <= words.length; count++) {
      for (const height of [40, 90, 200, 420]) {
        const text = words.slice(0, count).join(' ')
        const ctx = estimate()
        const walked = fitCandidates(60, 8).sizes.find((size) => {
          ctx.font = `700 ${size}px Test`
          return lines(ctx, text, 330).length * size <= height
        })
        expect(fitInto(estimate(), { text, width: 330, height }).size).toBe(walked)
      }
    }
  })

  test('hostile sizes end', () => {
    for (const max of [Number.POSITIVE_INFINITY, 1e12, Number.NaN, -5]) {
      expect(
        fitInto(estimate(), { text: 'Hallo Welt', width: 100, height: 100, max }).lines.length,
      ).toBeGreaterThan(0)
    }
  })
})

describe('remembered fits', () => {
  afterEach(() => {
    forgetFits()
    rememberFits({ covers: () => false, isFontReady: () => false })
  })

  test('answer without measuring until a font loads', () => {
    let ready = false
    const ctx = estimate()
    rememberFits({ covers: (asked) => asked === ctx, isFontReady: () => ready })
    const request = { text: 'one two three', width: 100, height: 50 }

    const first = fitInto(ctx, request)
    const withStandIn = ctx.measured
    fitInto(ctx, request)
    expect(ctx.measured, 'a stand-in font is never remembered').toBe(withStandIn * 2)

    ready = true
    fitInto(ctx, request)
    const { measured, font } = ctx
    ctx.font = '400 10px Other'
    expect(fitInto(ctx, request)).toEqual(first)
    expect(ctx.font).toBe(font)
    expect(ctx.measured).toBe(measured)

    forgetFits()
    fitInto(ctx, request)
    expect(ctx.measured).toBeGreaterThan(measured)
  })
})

test('a text layer shows every line that its frame has room for', () => {
  const text = Array.from({ length: 40 }, (_, index) => `Row ${index}`).join('\n')
  const layer = {
    type: 'text',
    text,
    width: 0.9,
    height: 0.95,
    size: 20,
    weight: 400,
    font: 'inter',
  } as TextLayer
  const { lines: drawn, overflows } = layerTextSizing(estimate(), layer)
  expect([drawn.length, drawn.at(-1), overflows]).toEqual([40, 'Row 39', false])
})
