import { expect, test } from 'vitest'
import { csvCell } from './results-csv.ts'

for (const { value, gives } of [
  { value: '=HYPERLINK("https://evil")', gives: `"'=HYPERLINK(""https://evil"")"` },
  { value: '-5, really', gives: `"'-5, really"` },
  { value: -5, gives: '-5' },
  { value: 'one; two', gives: '"one; two"' },
  { value: 'Zwei\nZeilen', gives: '"Zwei\nZeilen"' },
  { value: Number.NaN, gives: '' },
  { value: null, gives: '' },
]) {
  test(`${JSON.stringify(value)} opens in a spreadsheet as it is, and runs nothing`, () => {
    expect(csvCell(value)).toBe(gives)
  })
}
