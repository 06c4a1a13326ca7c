import { expect, test } from 'vitest'
import { fittedText } from '../models/slide/text-measure.ts'
import { loadTypographyFonts, measureContext } from './page-fonts.ts'

test('a text that was fitted before its font was there gets its own lines as soon as it is', async () => {
  const font = { family: '"Caveat", sans-serif', weight: 700 }
  const ctx = measureContext()!
  const lines = () =>
    fittedText(ctx, 'Breakfast in under ten minutes', 600, 72, 72, font.weight, font.family, 400).lines
  // Has to run before the await, or both results would come from the loaded font.
  const early = lines()
  await loadTypographyFonts(font)
  // It is much narrower than what stood in for it.
  expect(lines().length).toBeLessThan(early.length)
})
