import { describe, expect, test } from 'vitest'
import { defaultSourceIndices, generationSource, mapSlideSource, slideMapping } from './slide-mapping.ts'

const invalidLink = 'Die Zuordnung zur Original-Slide ist ungültig. Bitte die Vorlage erneut auswählen.'

function aReference(originals: number) {
  return {
    id: '71234567',
    blueprint: { title: 'Vorlage', slides: Array.from({ length: originals }, (_, n) => ({ role: `r${n}` })) },
    files: [4, 1, 3].map((index) => ({ index, url: `/media/71234567-${index}.jpg` })),
  }
}

describe('the link of one slide', () => {
  const links = [
    { slide: {}, gives: {} },
    { slide: { sourceIndex: null, sourceSlide: null }, gives: {} },
    { slide: { sourceSlide: 3 }, gives: { sourceIndex: 2, sourceSlide: 3 } },
    { slide: { sourceIndex: 0 }, gives: { sourceIndex: 0, sourceSlide: 1 } },
  ]
  for (const { slide, gives } of links) {
    test(`${JSON.stringify(slide)} is kept as ${JSON.stringify(gives)}`, () =>
      expect(slideMapping(slide, 5)).toEqual(gives))
  }
  for (const slide of [
    { sourceIndex: 2, sourceSlide: 2 },
    { sourceIndex: 1.5 },
    { sourceIndex: 5 },
    { sourceIndex: -1 },
    { sourceIndex: '2' },
    { sourceSlide: '3' },
    { sourceSlide: 0 },
  ]) {
    test(`${JSON.stringify(slide)} is refused`, () =>
      expect(() => slideMapping(slide, 5)).toThrow(invalidLink))
  }
})

test('every slide gets an original by default, the last slide always the last one', () => {
  expect(defaultSourceIndices(5, 7)).toEqual([0, 1, 2, 3, 4, 4, 4])
  expect(defaultSourceIndices(7, 5)).toEqual([0, 1, 2, 3, 6])
  expect(defaultSourceIndices(5, 5)).toEqual([0, 1, 2, 3, 4])
  expect(() => defaultSourceIndices(1, 5)).toThrow('2 bis 35')
  expect(() => defaultSourceIndices(5, 36)).toThrow('2 bis 35')
})

test('a reference is reduced to the chosen originals, missing files left out', () => {
  const reference = aReference(5)
  expect(mapSlideSource(reference, 3, [0, 1, 3])).toEqual({
    id: '71234567',
    sourceIndices: [0, 1, 3],
    blueprint: { title: 'Vorlage', slides: [{ role: 'r0' }, { role: 'r1' }, { role: 'r3' }] },
    files: [
      { index: 1, url: '/media/71234567-1.jpg' },
      { index: 4, url: '/media/71234567-4.jpg' },
    ],
  })
  expect(() => mapSlideSource(reference, 3, [0, 1])).toThrow('genau eine Original-Zuordnung')
  expect(() => mapSlideSource(reference, 2, [0, 9])).toThrow(invalidLink)
  expect(() => mapSlideSource({ id: '1' }, 2, [0, 1])).toThrow('Die Analyse der zugeordneten')
  expect(mapSlideSource(null, 2)).toBeNull()
})

test('a rewrite without positions never borrows unrelated originals', () => {
  const texts = [
    { title: 'A'.repeat(200), body: 'b' },
    { title: 'C', body: 'd' },
  ]
  expect(generationSource(aReference(5), 2, undefined, texts)).toEqual({
    source: null,
    rewrite: true,
    currentSlides: [
      { title: 'A'.repeat(150), body: 'b' },
      { title: 'C', body: 'd' },
    ],
  })
  expect(() => generationSource(null, 3, undefined, texts)).toThrow('nicht vollständig übernommen')
  expect(generationSource(aReference(3), 3)).toMatchObject({ source: { sourceIndices: [0, 1, 2] } })
})
