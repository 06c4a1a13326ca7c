import { describe, expect, test } from 'vitest'
import type { Slide } from '../slide/slide-types.ts'
import { duplicateSlideAt, insertManualSlide, removeSlideAt } from './slide-list.ts'

const aSlide = (fields: Partial<Slide>) =>
  ({ title: '', body: '', image: '', layers: [], ...fields }) as Slide
const deck = (titles: string) => [...titles].map((title) => aSlide({ title }))
const titles = (slides: Slide[]) => slides.map((slide) => slide.title || '·').join('')

describe('the slide list', () => {
  const abc = deck('ABC')
  const cases: [string, (slides: Slide[]) => Slide[], string][] = [
    ['a new slide comes after the chosen one', (slides) => insertManualSlide(slides, 0), 'A·BC'],
    ['or first', (slides) => insertManualSlide(slides, -1), '·ABC'],
    ['or last', (slides) => insertManualSlide(slides, 99), 'ABC·'],
    ['a copy stands beside its slide', (slides) => duplicateSlideAt(slides, 1), 'ABBC'],
    ['a slide is removed', (slides) => removeSlideAt(slides, 1), 'AC'],
  ]
  for (const [name, change, expected] of cases) test(name, () => expect(titles(change(abc))).toBe(expected))

  test('stays the same where nothing can be done', () => {
    const [full, one] = [deck('x'.repeat(35)), deck('A')]
    expect(insertManualSlide(full, 0)).toBe(full)
    expect(duplicateSlideAt(full, 0)).toBe(full)
    expect(duplicateSlideAt(abc, 1.5)).toBe(abc)
    expect(removeSlideAt(one, 0)).toBe(one)
    expect(removeSlideAt(abc, -1)).toBe(abc)
  })

  test('a new slide takes over the style, a copy everything but its original', () => {
    const design = { ink: '#ffffff' }
    const slide = aSlide({ title: 'A', image: '/media/a.png', design, sourceIndex: 0, sourceSlide: 1 })
    const cropped = { ...slide, design: { ...design, imageCrop: { x: 0, y: 0, zoom: 2 } } }
    const [, added] = insertManualSlide([slide], 0, cropped)
    expect(added).toEqual({ title: '', body: '', image: '', layers: [], design })
    expect(added!.design).not.toBe(design)
    expect(duplicateSlideAt([slide], 0)[1]).toEqual(aSlide({ title: 'A', image: '/media/a.png', design }))
  })
})
