import { expect, test } from 'vitest'
import { modelFromMarkup } from '../../../models/slide/rich-text.ts'
import { brokenPieces } from './field-layout.ts'

/** What stands on each line of the field, as the slide shows it. */
function shownLines(markup: string, lines: string[]): string[] {
  const shown = ['']
  for (const piece of brokenPieces(modelFromMarkup(markup), lines)) {
    if (piece.kind === 'break') shown.push('')
    else if (piece.kind === 'text') shown[shown.length - 1] += piece.text
    else if (piece.kind === 'mark') shown[shown.length - 1] += piece.mark
  }
  return shown
}

const cases: [name: string, markup: string, lines: string[]][] = [
  ['between words', 'one two three', ['one two', 'three']],
  ['at a line break, with an empty line', 'one\n\ntwo', ['one', '', 'two']],
  ['inside a long word', 'Donaudampf', ['Donau', 'dampf']],
  ['with a hyphen that only the slide has', 'Donaudampf', ['Donau-', 'dampf']],
  ['where several blanks count as one', '  one   two ', ['one two']],
  ['in coloured words', 'one [[#ff0000|two three]]', ['one two', 'three']],
]
for (const [name, markup, lines] of cases) {
  test(`a field breaks as the slide does ${name}, and keeps every character`, () => {
    expect(shownLines(markup, lines)).toEqual(lines)
    const pieces = brokenPieces(modelFromMarkup(markup), lines)
    const text = pieces.map((piece) => ('text' in piece ? piece.text : '')).join('')
    expect(text).toBe(modelFromMarkup(markup).text)
  })
}

test('capitals that are longer than their letters break at the right place', () => {
  const pieces = brokenPieces(modelFromMarkup('Straße nass'), ['STRASSE', 'NASS'])
  expect(pieces.map((piece) => ('text' in piece ? piece.text : ''))).toEqual(['Straße', ' ', 'nass'])
  const turkish = brokenPieces(modelFromMarkup('iyi çay'), ['İYİ', 'ÇAY'])
  expect(turkish.map((piece) => ('text' in piece ? piece.text : ''))).toEqual(['iyi', ' ', 'çay'])
})
