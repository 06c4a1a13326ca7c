import { describe, expect, test } from 'vitest'
import { scopedStorage } from '../../clients/workspace-scope.ts'
import {
  appliedVorlagenQuery,
  DEFAULT_VORLAGEN_VIEW,
  loadVorlagenView,
  normalizeVorlagenView,
  saveVorlagenView,
} from './view-state.ts'

function memory() {
  const entries = new Map<string, string>()
  return {
    entries,
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, value: string) => void entries.set(key, value),
    removeItem: (key: string) => void entries.delete(key),
  }
}

describe('a damaged field costs only itself', () => {
  const cases: [Record<string, unknown>, Record<string, unknown>][] = [
    [
      { ranking: 'outlier', scope: 'bookmarks' },
      { ranking: 'views', scope: 'search' },
    ],
    [{ presetQuery: `a${'🍵'.repeat(120)}` }, { presetQuery: `a${'🍵'.repeat(99)}` }],
    [{ page: 2.5 }, { page: 1 }],
    [{ page: '3' }, { page: 1 }],
    [{ page: 900 }, { page: 500 }],
    [{ scrollY: 12.6 }, { scrollY: 13 }],
    [{ scrollY: 250_000 }, { scrollY: 200_000 }],
    [{ scrollY: '100' }, { scrollY: 0 }],
    [
      { minViews: 50_000, minLikes: '1e6' },
      { minViews: '50000', minLikes: '' },
    ],
    [{ linkFocus: '1234567' }, { linkFocus: '' }],
    [{ onlyPreview: 'true' }, { onlyPreview: false }],
    [{ facets: ['a'] }, { facets: DEFAULT_VORLAGEN_VIEW.facets }],
  ]
  for (const [stored, read] of cases) {
    test(JSON.stringify(stored), () =>
      expect(normalizeVorlagenView({ searchValue: 'tea', ...stored })).toMatchObject({
        searchValue: 'tea',
        ...read,
      }),
    )
  }
})

test('every brand finds its own view again', () => {
  const storage = memory()
  const view = { ...DEFAULT_VORLAGEN_VIEW, searchValue: 'tea', page: 4 }
  saveVorlagenView(scopedStorage(storage, 'main'), view)
  expect(loadVorlagenView(scopedStorage(storage, 'main'))).toEqual(view)
  expect(loadVorlagenView(scopedStorage(storage, 'other'))).toBeNull()
  expect(saveVorlagenView({ ...storage, setItem: () => expect.unreachable() }, view)).toBe(false)
})

test('a search in what is stored goes before the latest one on the platform, also when it is empty', () => {
  const rest = { topicJobKeyword: 'tea', keyword: 'coffee' }
  expect(appliedVorlagenQuery({ presetQuery: '', ...rest })).toBe('')
  expect(appliedVorlagenQuery(rest)).toBe('tea')
  expect(appliedVorlagenQuery({ keyword: 'coffee' })).toBe('coffee')
})
