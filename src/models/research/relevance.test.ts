import { expect, test } from 'vitest'
import { categoryIntent, classifyRelevance, tokenise } from './relevance.ts'

test('words lose case, accents and punctuation', () => {
  expect(tokenise('Gebet für Kinder! #Müsli-Tag x')).toEqual(['gebet', 'fur', 'kinder', 'musli', 'tag'])
})

test.each([
  ['Rosenkranz', 'rosary'],
  ['Bible app', 'bible-app'],
  ['Gebet App', 'prayer-app'],
  ['zu Gott beten', 'prayer'],
  ['fasting tips', null],
])('%s means the category %s', (keyword, intent) => {
  expect(categoryIntent(keyword)).toBe(intent)
})

test.each([
  // One word of a rosary isn't enough: beads are sold, too.
  ['Rosenkranz', 'Rosenkranz aus Holz, 12 Euro', 'mismatch', ['rosenkranz']],
  ['Rosenkranz', 'Rosenkranz beten #prayer', 'match', ['rosenkranz', 'prayer', 'pray']],
  ['Bibel lesen', '#bibleverse', 'uncertain', ['bible']],
  ['Bibel lesen', '#bibel #lesen', 'match', ['bibel', 'lesen']],
  ['Bible app', 'Jesus loves you', 'match', ['jesus']],
  ['Gebet für Kinder', 'Abends #gebet', 'uncertain', ['gebet']],
  ['Gebetszeit', 'GEBETSZEITEN', 'match', ['gebetszeit']],
  ['Kind', 'Kindergartenbeginn', 'mismatch', []],
  ['Müsli', 'musli', 'match', ['musli']],
  ['in der', 'Irgendein Text', 'mismatch', []],
  ['茶', '在家做好喝的茶', 'match', ['茶']],
] as const)('searched for %s, "%s" is a %s', (keyword, caption, status, matchedTerms) => {
  expect(classifyRelevance({ caption }, keyword)).toEqual({
    status,
    matchedTerms,
    evidence: caption,
    inspected: true,
  })
})

test('a post without text stays undecided, whatever was searched', () => {
  expect(classifyRelevance({ caption: ' ', hashtags: [] }, 'in der')).toEqual({
    status: 'uncertain',
    matchedTerms: [],
    evidence: 'caption-empty',
    inspected: false,
  })
})
