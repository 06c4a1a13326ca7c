import { expect, test, vi } from 'vitest'
import { sizingContext } from '../../models/slide/sizing-context.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { writeElementText } from './element-texts.ts'

vi.mock('../../render/page-fonts.ts', () => ({ measureContext: sizingContext }))

test('the frame of a heading stays as high with every letter that is typed', () => {
  const design = { titleHeight: 0.06, titleFontSize: 60 }
  let slide: Slide = { title: 'To', body: '', image: '', imagePrompt: '', design, layers: [] }
  const heights = ['Ton', 'Ton w', 'Ton wi', 'Ton wie'].map((title) => {
    slide = writeElementText(slide, 'title', title)
    return slide.design?.titleHeight
  })
  expect(new Set(heights).size).toBe(1)
})
