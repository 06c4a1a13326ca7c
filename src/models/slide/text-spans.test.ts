/*
 * Pins down how inline colour markup is read, written, cut and laid over wrapped lines. Parsing
 * turns markup into visible text with runs, and the writing and cutting cases turn runs back into
 * markup, so both directions have to agree on brackets and line breaks. Expected offsets count
 * units of the visible text, not places in the markup.
 */
import { describe, expect, test } from 'vitest'
import {
  clipTextSpans,
  colorSpan,
  hasTextSpans,
  lineRuns,
  parseTextSpans,
  plainText,
  serializeTextSpans,
} from './text-spans.ts'

const RED = '#ff0000'
const BLUE = '#0000ff'

describe('reading markup', () => {
  // A span needs six hex digits, at least one character of words and a closing pair before any
  // other closing bracket or line break. A slash must be followed by an outline colour.
  const literal = [
    '[[#ff0000|]]',
    '[[#ff000|fünf]]',
    '[[#ff00000|sieben]]',
    '[[#ff0000/|ohne Kontur]]',
    '[[#ff0000|eine] Klammer]]',
    '[[#ff0000|zwei\nZeilen]]',
    '[[#ff0000|offen',
  ]
  for (const text of literal) {
    test(`${JSON.stringify(text)} stays as it is written`, () => {
      expect(plainText(text)).toBe(text)
      expect(hasTextSpans(text)).toBe(false)
    })
  }

  test('finds spans between stray brackets', () => {
    // The unclosed opening stays visible: its 11 characters and the three of "] [" put the start
    // of "Rot" at 14.
    expect(parseTextSpans('[[#ff0000|x] [[[#FF0000/#0000FF|Rot]]] und')).toEqual({
      text: '[[#ff0000|x] [Rot] und',
      runs: [{ start: 14, end: 17, color: RED, stroke: BLUE }],
    })
  })

  test('a span inside a span ends at the first closing pair and survives writing', () => {
    const nested = '[[#ff0000|a [[#0000ff|b]] c]]'
    expect(plainText(nested)).toBe('a [[#0000ff|b c]]')
    expect(serializeTextSpans(parseTextSpans(nested))).toBe(nested)
  })

  test('takes any value, and a megabyte of openings at once', () => {
    expect([null, undefined, 12, { toString: 1 }].map(plainText)).toEqual(['', '', '12', ''])
    // A single unclosed match swallows all 1,000,000 characters. If the pattern required the
    // closing pair, the search would start again at each of the 100,000 openings.
    expect(hasTextSpans('[[#ff0000|'.repeat(100_000))).toBe(false)
  })
})

describe('writing markup', () => {
  test('leaves brackets, line breaks and blanks uncoloured', () => {
    const text = 'ab]cd\n ef'
    const runs = [{ start: 0, end: text.length, color: '#FF0000' }]
    expect(serializeTextSpans({ text, runs })).toBe('[[#ff0000|ab]]][[#ff0000|cd]]\n[[#ff0000| ef]]')
    expect(colorSpan(']', RED)).toBe(']')
    expect(colorSpan('Wort', 'red')).toBe('Wort')
  })

  test('an overlapping run loses the part that is taken', () => {
    // Sorted by start, red takes 0 to 4, the run from 1 to 3 is left empty, and the last one
    // shrinks to 4 to 6.
    const runs = [
      { start: 2, end: 99, color: BLUE },
      { start: 0, end: 4, color: RED },
      { start: 1, end: 3, color: BLUE },
    ]
    expect(serializeTextSpans({ text: 'abcdef', runs })).toBe('[[#ff0000|abcd]][[#0000ff|ef]]')
  })
})

describe('cutting', () => {
  const span = (words: string) => colorSpan(words, RED)
  // The numbers are the visible limit and the limit including markup. Two spans of 15 units exceed
  // 20, so the last colour goes and 15 + 3 = 18 remain. The emoji takes two units, which a limit
  // of 3 would split.
  const cases: [string, string, number, number | undefined, string][] = [
    ['returns what fits unchanged', '[[#FF0000|abc]]', 3, 15, '[[#FF0000|abc]]'],
    ['cuts inside a span', `ab${span('cdef')}${span('g')}`, 4, undefined, `ab${span('cd')}`],
    ['gives up colours from the end', span('abc') + span('def'), 6, 20, `${span('abc')}def`],
    ['keeps whole characters', 'ab😀', 3, undefined, 'ab'],
  ]
  for (const [name, text, visible, total, expected] of cases) {
    test(name, () => expect(clipTextSpans(text, visible, total)).toBe(expected))
  }
})

describe('colouring wrapped lines', () => {
  test('a phrase keeps its colour over a break, the space behind it does not', () => {
    // The run covers 6 to 17. The space at 16 lies inside it, but the next word starts at 17,
    // outside, so that space gets no colour.
    const pieces = lineRuns(`Heute ${colorSpan('sehr  gute ', RED)}Laune`, ['Heute sehr', 'gute Laune', ''])
    expect(pieces).toEqual([
      [
        { text: 'Heute ', color: null, stroke: null },
        { text: 'sehr', color: RED, stroke: null },
      ],
      [
        { text: 'gute', color: RED, stroke: null },
        { text: ' Laune', color: null, stroke: null },
      ],
      [],
    ])
  })

  test('the space inside a span is coloured, between two spans it is not', () => {
    const text = `${colorSpan('a b', RED)} ${colorSpan('c', RED)}`
    expect(lineRuns(text, ['a b c'])![0]!.map((piece) => piece.text)).toEqual(['a b', ' ', 'c'])
    expect(lineRuns('ohne Farbe', ['ohne Farbe'])).toBeNull()
  })
})
