import { afterEach, describe, expect, test } from 'vitest'
import { applyTextTransform, typography } from './typography.ts'

const page = globalThis as { vazuvedDesktop?: unknown }

afterEach(() => {
  delete page.vazuvedDesktop
})

describe('the weight of a text', () => {
  const cases = [
    { font: 'classic', wanted: 800, plain: 800, desktop: 700 },
    { font: 'classic', wanted: undefined, plain: 650, desktop: 700 },
    { font: 'editorial', wanted: 800, plain: 800, desktop: 300 },
    { font: 'bold', wanted: undefined, plain: 750, desktop: 700 },
    { font: 'inter', wanted: 550, plain: 550, desktop: 500 },
    { font: 'manrope', wanted: 2000, plain: 900, desktop: 800 },
  ]
  for (const { font, wanted, plain, desktop } of cases) {
    test(`${font} at ${wanted ?? 'its own weight'} is drawn at ${plain}, in the desktop program at ${desktop}`, () => {
      const design = { titleFontWeight: wanted }
      expect(typography(font, 'title', design).weight).toBe(plain)
      page.vazuvedDesktop = {}
      const snapped = typography(font, 'title', design)
      expect(snapped.weight).toBe(desktop)
      expect(snapped.source).toMatch(/^\/fonts\/.+\.ttf$/)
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
  expect(applyTextTransform('[[#ff00aa|Größe]] zählt', 'uppercase')).toBe('[[#FF00AA|GRÖSSE]] ZÄHLT')
})
