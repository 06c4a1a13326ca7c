/*
 * Checks that stored typography values end up as ones that can be drawn, and that upper case
 * follows the language of the text without breaking colour markup.
 */
import { describe, expect, test } from 'vitest'
import { applyTextTransform, typography } from './typography.ts'

describe('the weight of a text', () => {
  // Without a wanted weight the style's own is used: 650 for a classic title, which lands on 700.
  // A wanted 2000 is first clamped to 900, then moved to the nearest weight on offer, 800.
  const cases = [
    { font: 'classic', wanted: 800, weight: 700 },
    { font: 'classic', wanted: undefined, weight: 700 },
    { font: 'editorial', wanted: 800, weight: 300 },
    { font: 'bold', wanted: undefined, weight: 700 },
    { font: 'inter', wanted: 550, weight: 500 },
    { font: 'manrope', wanted: 2000, weight: 800 },
  ]
  for (const { font, wanted, weight } of cases) {
    test(`${font} at ${wanted ?? 'its own weight'} is one that its font has: ${weight}`, () => {
      const drawn = typography(font, 'title', { titleFontWeight: wanted })
      expect(drawn.weight).toBe(weight)
      expect(drawn.source).toMatch(/^\/fonts\/.+\.ttf$/)
    })
  }
})

test('stored line heights and transforms are kept within reason', () => {
  const design = { bodyLineHeight: 3, bodyTextTransform: 'capitalize' as 'none' }
  expect(typography('nope', 'body', design)).toMatchObject({
    family: '"Inter", sans-serif',
    lineHeight: 2,
    transform: 'none',
  })
})

test('upper case follows German rules and keeps colours', () => {
  // The hex digits are raised too, which does no harm because parsing ignores their case.
  expect(applyTextTransform('[[#ff00aa|Größe]] zählt', 'uppercase')).toBe('[[#FF00AA|GRÖSSE]] ZÄHLT')
})

// The second row is English text on a Turkish slide, so its i gets no dot.
test.each([
  ['tr', 'Kahvaltı için beş ipucu', 'KAHVALTI İÇİN BEŞ İPUCU'],
  ['tr', 'Which one is for you', 'WHICH ONE IS FOR YOU'],
  ['fr', 'Cinq idées', 'CINQ IDÉES'],
])('on slides in "%s", "%s" is drawn as "%s"', (textLanguage, text, drawn) => {
  expect(applyTextTransform(text, 'uppercase', { textLanguage })).toBe(drawn)
})
