import { expect, test } from 'vitest'
import {
  activeFilterList,
  activeMinViews,
  facetOptions,
  leastCount,
  noFacets,
  relaxOneFilter,
} from './narrowing.ts'
import { changedState, type DiscoverState } from './use-discover-view.ts'
import { DEFAULT_VORLAGEN_VIEW } from './view-state.ts'

test('a typed least count goes before the preset', () => {
  expect(activeMinViews({ minPreset: '1m', minViews: '' })).toBe('1000000')
  expect(activeMinViews({ minPreset: 'all', minViews: '02500' })).toBe('2500')
  expect(activeMinViews({ minPreset: 'all', minViews: '' })).toBe('')
})

test('a least count that was stepped down to zero hides no post that nobody has measured', () => {
  expect(activeMinViews({ minPreset: 'all', minViews: '0' })).toBe('')
  expect(leastCount('0')).toBe('')
})

test('each active filter knows how to go', () => {
  const view = { ...DEFAULT_VORLAGEN_VIEW, facets: { ...noFacets, hook: 'list' }, minPreset: '1m' as const }
  expect(activeFilterList(view, 'en-US')).toEqual([
    { id: 'hook', label: 'Listen-Hook', clear: { facets: noFacets } },
    {
      id: 'views',
      label: 'ab {value} Aufrufen',
      values: { value: '1M' },
      clear: { minViews: '', minPreset: 'all' },
    },
  ])
  expect(activeFilterList(DEFAULT_VORLAGEN_VIEW)).toEqual([])
})

test('a chosen value stays to be let go, and the unknown ones come last', () => {
  const options = facetOptions('slides', { unknown: 4, short: 1, mid: 0 }, 'long')
  expect(options.map(({ value, count }) => [value, count])).toEqual([
    ['short', 1],
    ['long', 0],
    ['unknown', 4],
  ])
})

test('filters that leave nothing go one by one: the concept, then the facets', () => {
  let selection = {
    radarTab: 'all',
    concept: 'tips',
    facets: { ...noFacets, hook: 'question', slides: 'long' },
  }
  const dropped: string[] = []
  const counts = { found: 0, matches: 9 }
  for (let answers = 0; answers < 9; answers++) {
    const { facets, concept } = selection
    const relaxed = relaxOneFilter({ counts, query: { tab: 'all', facets, concept } }, selection)
    if (!relaxed) break
    dropped.push(relaxed.dropped.label)
    selection = { ...selection, ...relaxed.change }
  }
  expect(dropped).toEqual(['Liste & Tipps', '8+ Slides', 'Frage-Hook'])
  const late = { counts, query: { facets: { ...noFacets, hook: 'list' } } }
  expect(relaxOneFilter(late, { ...selection, facets: { ...noFacets, hook: 'question' } })).toBeNull()
})

test('what was let go for one topic narrows the next one, unless something else was chosen since', () => {
  const facets = { ...noFacets, hook: 'question' }
  const chosen: DiscoverState = {
    ...DEFAULT_VORLAGEN_VIEW,
    facets,
    concept: 'tips',
    mix: true,
    bookmarkFilter: '',
    dropped: [],
  }
  let state = chosen
  for (const query of [{ facets, concept: 'tips' }, { facets }]) {
    const relaxed = relaxOneFilter({ query, counts: { found: 0, matches: 9 } }, state)!
    state = changedState(state, { ...relaxed.change, dropped: [...state.dropped, relaxed.dropped] })
  }
  expect(state).toMatchObject({
    facets: noFacets,
    concept: '',
    dropped: [{ value: 'tips' }, { value: 'question' }],
  })
  // Another tab, another text in the field, and another reach.
  expect(changedState(state, { dropped: [] })).toEqual(chosen)
  expect(changedState(state, { presetQuery: 'tea' })).toEqual({ ...chosen, presetQuery: 'tea' })
  expect(changedState(state, { minPreset: '50k' })).toEqual({ ...chosen, minPreset: '50k' })
  const other = changedState(state, { concept: 'story' })
  expect(changedState(other, { dropped: [] })).toMatchObject({ facets: noFacets, concept: 'story' })
})
