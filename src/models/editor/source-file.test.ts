import { expect, test } from 'vitest'
import { sourceFileForSlide } from './source-file.ts'

test('a slide finds the picture of its original, unless its link contradicts itself', () => {
  const files = [{ index: 1 }, { index: 3 }]
  const found = [{ sourceSlide: 1 }, { sourceIndex: 2 }, { sourceIndex: 2, sourceSlide: 4 }, {}].map(
    (slide) => sourceFileForSlide(slide, { files }),
  )
  expect(found).toEqual([files[0], files[1], null, null])
})
