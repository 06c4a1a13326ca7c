import { describe, expect, test } from 'vitest'
import type { Slide } from '../slide/slide-types.ts'
import { mergeRewrittenSlides } from './rewritten-slides.ts'

const aSlide = (fields: Partial<Slide>) =>
  ({ title: '', body: '', image: '', layers: [], ...fields }) as Slide
const deck = (titles: string) => [...titles].map((title) => aSlide({ title }))

describe('new texts', () => {
  const written = [{ title: 'Neu', body: 'Neuer Text', imagePrompt: 'Wald' }]

  test('replace what has not been edited meanwhile', () => {
    const before = [aSlide({ title: 'Alt', body: 'Alter Text' })]
    const now = [{ ...before[0]!, title: 'Von mir' }]
    expect(mergeRewrittenSlides(before, now, written)).toMatchObject([
      { title: 'Von mir', body: 'Neuer Text', imagePrompt: 'Wald' },
    ])
    const longer = [...now, aSlide({})]
    expect(mergeRewrittenSlides(before, longer, written)).toBe(longer)
    expect(mergeRewrittenSlides([], [], written)).toBe(written)
  })

  test('that are incomplete change nothing', () => {
    for (const generated of [null, [], [...written, ...written], [{ title: 'Neu' }], [null]]) {
      expect(() => mergeRewrittenSlides(deck('A'), deck('A'), generated)).toThrow('unvollständig')
    }
  })
})
