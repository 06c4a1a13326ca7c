import { expect, test } from 'vitest'
import { lintSlideshow } from '../../models/design-check/design-check.ts'
import { applyLintFix } from '../../models/design-check/repairs.ts'
import { createSlideKeys } from '../../models/editor/slide-keys.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { openStoredSlides } from '../../models/slide/stored-slide.ts'
import { fixesNow } from './checked-fixes.ts'

const changes: { meanwhile: string; change: (slides: Slide[]) => Slide[]; gives: string[] }[] = [
  { meanwhile: 'nothing', change: (slides) => slides, gives: ['One', 'Two', 'Three\nSave this for later.'] },
  {
    meanwhile: 'typing on its slide',
    change: (slides) => slides.with(2, { ...slides[2]!, body: 'Three, and more' }),
    gives: ['One', 'Two', 'Three, and more\nSave this for later.'],
  },
  {
    meanwhile: 'another slide deleted before it',
    change: (slides) => slides.slice(1),
    gives: ['Two', 'Three\nSave this for later.'],
  },
  { meanwhile: 'its slide deleted', change: (slides) => slides.slice(0, 2), gives: ['One', 'Two'] },
]
for (const { meanwhile, change, gives } of changes) {
  test(`a repair of the last check, after ${meanwhile}`, () => {
    const checked = openStoredSlides(
      ['One', 'Two', 'Three'].map((body) => ({ title: 'Tea', body, design: {} })),
    )
    const slideKeys = createSlideKeys()
    slideKeys.follow(checked)
    const tip = lintSlideshow(checked, { language: 'en' }).slides[2]!.tips[0]!
    const slides = change(checked)
    slideKeys.follow(slides)
    const check = () => lintSlideshow(slides, { language: 'en' })
    const mended = fixesNow([[tip, tip.fix]], { checked, slides, slideKeys, check }).reduce(
      (deck, [{ slideIndex }, fix]) =>
        deck.with(slideIndex, applyLintFix(deck[slideIndex]!, null, fix) as Slide),
      slides,
    )
    expect(mended.map(({ body }) => body)).toEqual(gives)
  })
}
