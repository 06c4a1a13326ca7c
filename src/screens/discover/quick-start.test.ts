import { expect, test } from 'vitest'
import { EXAMPLE_TOPICS, quickStartChips } from './quick-start.ts'

test('each saved search has its button, however many there are', () => {
  const presets = Array.from({ length: 30 }, (_, n) => ({ id: `${n}`, name: `Tea ${n}`, query: 'tea' }))
  const chips = quickStartChips({ keyword: 'tea', related: EXAMPLE_TOPICS.en, presets })
  expect(chips.filter(({ kind }) => kind === 'preset').map(({ label }) => label)).toEqual(
    presets.map(({ name }) => name),
  )
})
