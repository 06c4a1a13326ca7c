import { describe, expect, test } from 'vitest'
import {
  applyRadarFacets,
  formatTypeOf,
  hookTypeOf,
  normalizeFacetSelection,
  promotesOf,
  radarFacetCounts,
  slideBucketOf,
  slideCountOf,
} from './radar-taxonomy.ts'

describe('what a caption tells about a post', () => {
  const captions: [string, string, string][] = [
    ['5 Fehler, die du vermeiden solltest', 'list', 'listicle'],
    ['3.5 Sterne für das Hotel', 'unknown', 'unknown'],
    ['100 tips', 'unknown', 'listicle'],
    ['POV: du bist müde', 'pov', 'pov-meme'],
    ['Warum schläfst du schlecht', 'question', 'unknown'],
    ['Schläfst du schlecht? #schlaf', 'question', 'unknown'],
    ['part 2', 'story', 'storytime'],
    ['Part 12', 'unknown', 'unknown'],
    ['Ich habe in einem Jahr 20 kg verloren', 'result', 'unknown'],
    ['Vorher & nachher: day 1 vs day 100', 'before-after', 'comparison'],
    ['Fünf kleine Gewohnheiten für den Morgen', 'list', 'listicle'],
    ['#fyp', 'unknown', 'unknown'],
  ]
  for (const [caption, hook, format] of captions) {
    test(caption, () =>
      expect([hookTypeOf({ caption }).value, formatTypeOf({ caption }).value]).toEqual([hook, format]),
    )
  }
})

test('an analysis goes before what this computer read, and both before the words', () => {
  const caption = 'Why you sleep badly'
  const onDeviceLabels = { hookType: 'mistake', formatType: 'lessons' }
  expect(hookTypeOf({ caption, onDeviceLabels, analysis: { hookType: 'story' } })).toEqual({
    value: 'story',
    source: 'analysis',
  })
  const explained = { caption, onDeviceLabels, breakdown: { hookType: 'relatable-pov', format: 'moodboard' } }
  expect(hookTypeOf(explained)).toEqual({ value: 'mistake', source: 'on-device' })
  expect(formatTypeOf(explained)).toEqual({ value: 'lessons', source: 'on-device' })
  expect(hookTypeOf({ caption })).toEqual({ value: 'question', source: 'heuristic' })
})

test('a post without words is not declared free of advertising', () => {
  expect(promotesOf({})).toEqual({ value: 'unknown', source: 'none' })
  expect(promotesOf({ caption: 'Morning light' }).value).toBe('none')
  expect(promotesOf({ caption: 'Love it #ad' }).value).toBe('affiliate')
  expect(promotesOf({ caption: 'The app that plans my week' }).value).toBe('app')
})

test('one known slide says nothing about how many there are', () => {
  expect(
    [{ slides: ['a'] }, { slideCount: 36 }, { files: ['a', 'b'] }, { slideCount: 1 }].map(slideCountOf),
  ).toEqual([null, null, 2, 1])
  expect([null, 4, 5, 8].map(slideBucketOf)).toEqual(['unknown', 'short', 'mid', 'long'])
})

test('the number at a choice is what choosing it would leave', () => {
  const rows = [
    { format: 'tutorial', hook: 'list' },
    { format: 'tutorial', hook: 'question' },
    { format: 'lessons', hook: 'list' },
  ] as const
  const selected = { format: 'tutorial', hook: 'List' }
  expect(normalizeFacetSelection(selected)).toEqual({
    format: 'tutorial',
    hook: '',
    slides: '',
    promotes: '',
  })
  expect(radarFacetCounts(rows, selected)).toEqual({
    format: { tutorial: 2, lessons: 1 },
    hook: { list: 1, question: 1 },
    slides: { unknown: 2 },
    promotes: { unknown: 2 },
  })
  expect(applyRadarFacets(rows, { ...selected, hook: 'list' })).toEqual([rows[0]])
})
