import { expect, test } from 'vitest'
import { deepCopy, keepSame } from '../core/deep-values.ts'
import type { Slide } from '../slide/slide-types.ts'
import { createSlideKeys } from './slide-keys.ts'

const aSlide = (title: string) => ({ title, body: '', layers: [] }) as unknown as Slide

test('a slide keeps its key while it is edited, moved, deleted and brought back', () => {
  const keys = createSlideKeys()
  const [a, b, c] = ['A', 'B', 'C'].map(aSlide) as [Slide, Slide, Slide]
  const [keyA, keyB, keyC] = keys.follow([a, b, c])
  const edited = aSlide('B2')
  expect(keys.follow([a, edited, c])).toEqual([keyA, keyB, keyC])
  expect(keys.follow([c, a, edited])).toEqual([keyC, keyA, keyB])
  expect(keys.follow([c, a])).toEqual([keyC, keyA])
  expect(keys.follow(deepCopy([c, a, edited]))).toEqual([keyC, keyA, keyB])
})

test('a copy is a slide of its own', () => {
  const keys = createSlideKeys()
  const slide = aSlide('A')
  const [first] = keys.follow([slide])
  const [original, copy] = keys.follow([slide, deepCopy(slide)])
  expect(original).toBe(first)
  expect(copy).not.toBe(first)
  // As another window saves them, once the first was written on.
  expect(keys.follow([aSlide('B'), deepCopy(slide)])).toEqual([original, copy])
  const both = [slide, deepCopy(slide)]
  const [, ...read] = keepSame(deepCopy([aSlide('New'), ...both]), both)
  expect(read.map((known) => both.indexOf(known))).toEqual([0, 1])
})

test('a slide keeps its key when it is opened again, also where another was edited in its old place', () => {
  const keys = createSlideKeys()
  const [a, b] = [aSlide('A'), aSlide('B')]
  const [keyA, keyB] = keys.follow([a, b])
  // Saving has filled in what a new slide doesn't have.
  const stored = { ...deepCopy(a), imagePrompt: '', design: null } as Slide
  expect(keys.follow([aSlide('B2'), stored])).toEqual([keyB, keyA])
})

test('a slide keeps its key when others have moved it and written on it in one go', () => {
  const keys = createSlideKeys()
  const [a, b, c] = ['A', 'B', 'C'].map(aSlide) as [Slide, Slide, Slide]
  const [keyA, keyB, keyC] = keys.follow([a, b, c])
  const written = (slide: Slide): Slide => ({ ...slide, body: 'New' })
  expect(keys.follow([written(b), written(a), c])).toEqual([keyB, keyA, keyC])
  expect(keys.follow([aSlide('D'), written(c), b, a]).slice(1)).toEqual([keyC, keyB, keyA])
})

test('a slide that others put in the place of one they deleted is no earlier slide, one that they wrote on is', () => {
  const keys = createSlideKeys()
  const [a, b] = [aSlide('Cold water'), aSlide('One towel a week')] as [Slide, Slide]
  const [keyA, keyB] = keys.follow([a, b])
  const byOthers = { byOthers: true }
  const [first, fresh] = keys.follow([aSlide('Very cold water'), aSlide('')], byOthers)
  expect([first, fresh === keyB]).toEqual([keyA, false])
  expect(keys.follow([aSlide('Very cold water'), aSlide('Sleep')], byOthers)).toEqual([keyA, fresh])
})
