/*
 * Pins how a post is assigned to a concept and how posts are then ordered and counted. A table of
 * posts covers the evidence that conceptOf weighs, with the expected source beside each concept.
 * The remaining tests cover the keys by which posts count as alike, the turns of the mixed order
 * and the folding of small concepts.
 */
import { describe, expect, test } from 'vitest'
import {
  CONCEPT_LABEL_VERSION,
  conceptOf,
  conceptOptions,
  foldSmallConcepts,
  hookPattern,
  mixByConcept,
  themeKey,
} from './concepts.ts'

describe('how a post is built', () => {
  const label = (value: string, version = CONCEPT_LABEL_VERSION) => ({ value, version })
  // Several rows hold evidence that disagrees. A breakdown beats an AI label, and a label of
  // version 1 is passed over so that the caption "5 tips" decides. "this or that: tips" scores 2
  // for both concepts, and compare wins as the earlier rule.
  const cases: { post: Record<string, unknown>; is: string; by: string }[] = [
    {
      post: { breakdown: { format: 'moodboard' }, conceptLabel: label('tips') },
      is: 'aesthetic',
      by: 'breakdown',
    },
    { post: { conceptLabel: label('quote'), caption: '5 tips' }, is: 'quote', by: 'ai' },
    { post: { conceptLabel: label('quote', 1), caption: '5 tips' }, is: 'tips', by: 'heuristic' },
    { post: { conceptLabel: label('lists') }, is: 'other', by: 'none' },
    { post: { onDeviceLabels: { formatType: 'comparison' } }, is: 'compare', by: 'on-device' },
    { post: { caption: '30 days sober' }, is: 'story', by: 'heuristic' },
    { post: { caption: '😂' }, is: 'pov', by: 'heuristic' },
    { post: { caption: 'this or that: tips' }, is: 'compare', by: 'heuristic' },
    { post: { caption: 'Sunset created by someone with 5 tips' }, is: 'other', by: 'none' },
    { post: { handle: 'habitapp' }, is: 'other', by: 'none' },
    { post: { templateTags: { format: null, hookType: 'contrarian' } }, is: 'myth', by: 'breakdown' },
    {
      post: { analysis: { slides: ['Morgens', '1. Wasser', '2. Licht'].map((text) => ({ text })) } },
      is: 'tips',
      by: 'heuristic',
    },
  ]
  for (const { post, is, by } of cases) {
    test(JSON.stringify(post), () => expect(conceptOf(post)).toEqual({ value: is, source: by }))
  }
})

test('the shape of a hook and the theme of the pictures', () => {
  // Both numbers turn into "#", the colon is dropped and only four words are kept.
  expect(hookPattern({ caption: 'Day 12: 5 habits that changed me' })).toBe('day # # habits')
  // "fyp" says nothing, and "morningroutine" contains the search term. The other two are sorted by
  // alphabet.
  expect(themeKey({ hashtags: ['#fyp', '#Sunrise', '#morningroutine', '#coffee'] }, ['morning'])).toBe(
    'coffee+sunrise',
  )
  expect(themeKey({ caption: 'Quiet water in the forest' })).toBe('quiet+water')
})

describe('the mixed order', () => {
  // The concept is set as already stored, so no word rule has a say in these tests.
  const post = (id: string, concept: string, handle?: string) => ({ id, radar: { concept }, handle })
  const mixed = (posts: ReturnType<typeof post>[]) => mixByConcept(posts).map(({ id }) => id)

  test('lets concepts take turns, and a creator show once a turn', () => {
    const posts = [
      post('t1', 'tips', 'anna'),
      post('t2', 'tips', 'anna'),
      post('p1', 'pov', 'ben'),
      post('t3', 'tips', 'cleo'),
      post('q1', 'quote', 'anna'),
    ]
    // The first turn gives t1 and p1, and q1 has to wait because anna was shown. The second gives
    // t2, again by anna, so q1 only follows t3 in the third.
    expect(mixed(posts)).toEqual(['t1', 'p1', 't2', 't3', 'q1'])
  })
  test('places posts without a creator group by group', () => {
    // A missing creator is the empty text, which counts as one creator. Each turn therefore places
    // one post, from the first group that still has any.
    expect(mixed([post('a1', 'tips'), post('b1', 'pov'), post('a2', 'tips')])).toEqual(['a1', 'a2', 'b1'])
  })
  test('puts what looks like an earlier post last', () => {
    // Both captions give the hook "# calm things to", and with the same creator that is enough to
    // look alike.
    const alike = (id: string) => ({ ...post(id, 'tips', 'anna'), caption: `${id} calm things to do today` })
    expect(mixed([alike('1'), alike('2'), post('x', 'tips', 'ben')])).toEqual(['1', 'x', '2'])
  })
})

test('small concepts count as other ideas', () => {
  const { counts, effective } = foldSmallConcepts({ tips: 5, quote: 1, other: 2 })
  expect(counts).toEqual({ tips: 5, other: 3 })
  expect(effective('quote')).toBe('other')
  // The lone pov post reappears under "other", although the given counts have no such entry.
  expect(conceptOptions({ pov: 1 }).map(({ value, count }) => [value, count])).toEqual([['other', 1]])
})
