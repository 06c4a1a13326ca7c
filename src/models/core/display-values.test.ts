import { expect, test } from 'vitest'
import { compactNumber } from './display-values.ts'

const counts = [
  { count: 950, en: '950', de: '950' },
  { count: 12_345, en: '12.3K', de: '12,3 Tsd.' },
  { count: 447_957, en: '448K', de: '448 Tsd.' },
  { count: 999_970, en: '1M', de: '1 Mio.' },
  { count: 2_400_000, en: '2.4M', de: '2,4 Mio.' },
]
test.each(counts)('$count is short in both languages: $en, $de', ({ count, en, de }) => {
  expect(compactNumber(count, 'en-US')).toBe(en)
  expect(compactNumber(count, 'de-DE').replace('\u00a0', ' ')).toBe(de)
})
