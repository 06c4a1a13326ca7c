/*
 * Checks the font table against the files under `public`, a path relative to the working
 * directory, and the fallback for ids the table lacks.
 */
import { existsSync } from 'node:fs'
import { expect, test } from 'vitest'
import { FONT_OPTIONS, fontFamilyForId, getFontInfo } from './fonts.ts'

test('every weight on offer has its font file in the interface', () => {
  for (const font of FONT_OPTIONS)
    for (const weight of font.weights) {
      const file = font.sources?.[weight] ?? font.source
      expect(existsSync(`public${file}`), `${font.id} ${weight}: ${file}`).toBe(true)
    }
})

test('an unknown font is drawn as the classic one', () => {
  // `map` also passes index and array, which `getFontInfo` ignores.
  expect([undefined, '', 'comic', 7].map(getFontInfo)).toEqual(Array(4).fill(FONT_OPTIONS[0]))
  expect(fontFamilyForId('script')).toBe('"Pinyon Script", cursive')
})
