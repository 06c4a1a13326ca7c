import { expect, test } from 'vitest'
import { slideFontContext } from '../../../tests/support/slide-fonts.ts'
import { setUnderlined, underlineLayer } from './editorial-underline.ts'
import type { Slide, SlideDesign } from './slide-types.ts'
import { autoFitTextFrames, fitNewWords } from './text-auto-fit.ts'
import { validateTextFrames } from './text-frames.ts'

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

test('a title that an AI made longer moves the sentence below it, and its own underline', () => {
  const design = { titleY: 0.3, titleWidth: 0.5, titleHeight: 0.07, bodyY: 0.39, bodyHeight: 0.06 }
  const before = setUnderlined({ ...slide, design, layers: [] } as unknown as Slide, true)
  const title = 'Ruhe beginnt dort, wo du aufhörst zu zählen'
  const after = fitNewWords(before, { ...before, title }, fitContext)
  const { issues, frames } = validateTextFrames(after)
  expect(issues).toEqual([])
  expect(frames.title.y).toBe(0.3)
  expect(underlineLayer(after)?.y).toBeGreaterThan(frames.title.y + frames.title.height)
  // A sentence above its title stays there.
  const reversed = { ...before, design: { ...design, bodyY: 0.2 } }
  expect(fitNewWords(reversed, { ...reversed, title }, fitContext).design).toMatchObject({ bodyY: 0.2 })
})
