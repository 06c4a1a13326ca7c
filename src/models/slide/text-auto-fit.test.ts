import { expect, test } from 'vitest'
import { slideFontContext } from '../../../tests/support/slide-fonts.ts'
import type { SlideDesign } from './slide-types.ts'
import { autoFitTextFrames } from './text-auto-fit.ts'

const fitContext = { context: slideFontContext() }
const slide = { title: 'Ruhe', body: 'Ein Satz', design: { titleY: 0.1, titleHeight: 0.4 } as SlideDesign }

test('a frame follows its text, up and down', () => {
  const short = autoFitTextFrames(slide, { textKeys: ['title'] }, fitContext)
  // One line of 76 px at line height 1.14, and 8 px of room.
  expect(short.design.titleHeight).toBeCloseTo((76 * 1.14 + 8) / 1350)
  expect(short.design).not.toHaveProperty('bodyHeight')
  const long = autoFitTextFrames(
    { ...short, title: 'Ruhe beginnt dort, wo du aufhörst zu zählen' },
    { textKeys: ['title'] },
    fitContext,
  )
  expect(long.design.titleHeight).toBeCloseTo((2 * 76 * 1.14 + 8) / 1350)
  expect(autoFitTextFrames(long, { textKeys: ['title'] }, fitContext)).toBe(long)
})

test('only a change of text or style fits a frame again', () => {
  expect(autoFitTextFrames(slide, { designKeys: ['titleAlign', 'titleHeight'] }, fitContext)).toBe(slide)
  const widened = autoFitTextFrames(slide, { designKeys: ['titleWidth'] }, fitContext)
  expect(widened.design.titleHeight).toBeLessThan(0.1)
})

test('without a way to measure, a slide stays as it is', () => {
  expect(autoFitTextFrames(slide, { textKeys: ['title', 'body'] }, { context: null })).toBe(slide)
})
