import { expect, test } from 'vitest'
import '../../locales/english-texts.ts'
import { translate } from '../../locales/translate.ts'
import { searchGuides } from './guides.ts'

const searches = [
  { query: 'Limit', finds: ['image-limit', 'chatgpt-usage', 'automation'] },
  { query: 'Limit Autopilot', finds: ['automation'] },
  { query: '429', finds: ['image-limit'] },
  { query: 'INSTAGRAM', finds: ['channels'] },
  { query: 'xyz', finds: [] },
]
for (const { query, finds } of searches) {
  test(`a search for “${query}” finds ${finds.join(', ') || 'nothing'}, in both languages`, () => {
    for (const locale of ['de', 'en']) {
      const found = searchGuides(query, (text) => translate(locale, text))
      expect(found.map(({ id }) => id)).toEqual(finds)
    }
  })
}
