import { expect, test } from 'vitest'
import { clipText } from './clip-text.ts'

const family = '👩‍👩‍👧'

const cases = [
  { text: 'kurz', limit: 4, gives: 'kurz' },
  { text: 'zu lang', limit: 4, gives: 'zu l' },
  { text: 'abc😀', limit: 4, gives: 'abc' },
  { text: `ab${family}`, limit: 6, gives: 'ab' },
  { text: `ab${family}c`, limit: 2 + family.length, gives: `ab${family}` },
  { text: family, limit: 3, gives: '' },
]
for (const { text, limit, gives } of cases) {
  test(`"${text}" cut to ${limit} gives "${gives}"`, () => expect(clipText(text, limit)).toBe(gives))
}
