import { expect, test } from 'vitest'
import type { JsonRecord } from '../core/json.ts'
import { makeMoreDefaults } from './make-more.ts'
import { seriesHookStyles, splitImageSeries, variantTitle } from './series.ts'
import { writeTextSeries } from './text-series.ts'

const input = {
  idea: 'Ruhiger Abend',
  format: 'Tipp-Liste',
  creatorOptions: {},
  brand: 'Marke',
  benefit: '',
  language: 'de',
  theme: 'photo',
  slideCount: 2,
}

/** Answers each request for texts with as many slides as the next number says. */
function aService(slideCounts: number[]) {
  const titles: unknown[] = []
  const request = async (path: string, body: JsonRecord): Promise<JsonRecord> => {
    if (path === 'studio/generate')
      return { slides: Array.from({ length: slideCounts.shift() ?? 0 }, () => ({})) }
    titles.push(body.title)
    return { id: titles.length }
  }
  return { request, titles }
}

test('a series saves one draft for each way to open', async () => {
  const { request, titles } = aService([2, 2, 2])
  const { saved, error } = await writeTextSeries({ request, count: 3, input })
  expect(error).toBeNull()
  expect(saved).toHaveLength(3)
  expect(titles).toEqual(['Ruhiger Abend · Frage', 'Ruhiger Abend · Klare Aussage', 'Ruhiger Abend · Moment'])
})

test('an incomplete answer ends the series and keeps what was saved', async () => {
  const { request } = aService([2, 1, 2])
  const { saved, error } = await writeTextSeries({ request, count: 3, input })
  expect(saved).toHaveLength(1)
  expect(error).toMatchObject({ code: 'incomplete-series', details: { slideCount: 2 } })
})

test('a title has room for its variant', () => {
  const title = variantTitle('x'.repeat(160), 'statement')
  expect(title).toHaveLength(150)
  expect(title).toMatch(/x · Klare Aussage$/)
  expect(variantTitle(' Ruhe \n Abend ', 'statement', 'fr')).toBe('Ruhe Abend · Statement')
  expect(variantTitle('x'.repeat(160), 'loud')).toHaveLength(150)
})

test('there are one to three ways to open', () => {
  expect([2, 0, 9, Number.NaN].map((size) => seriesHookStyles(size).length)).toEqual([2, 1, 3, 0])
  expect(splitImageSeries({ idea: 'a' }, 1)).toEqual({ first: { idea: 'a' }, rest: [] })
  expect(splitImageSeries({ idea: 'a' }, 3).rest.map(({ hookStyle }) => hookStyle)).toEqual([
    'statement',
    'moment',
  ])
})

test('more of a post keeps what is known about it', () => {
  expect(
    makeMoreDefaults({ look: 'box', hookKind: 'number', draft: { format: 'Erfunden', slides: [] } }),
  ).toEqual({
    creatorOptions: { style: 'box' },
    format: null,
    slideCount: null,
    hookStyle: null,
  })
  expect(
    makeMoreDefaults({ hookKind: 'question', format: ' How-to ', draft: { slides: [1, 2] } }),
  ).toMatchObject({
    format: 'How-to',
    slideCount: 2,
    hookStyle: 'question',
  })
})
