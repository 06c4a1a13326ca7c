/*
 * Checks the sound plan from the words of a post to the row that is picked, with plain labels and
 * no page. A shared plan for a Bible post feeds the scoring and picking tests, while the table
 * covers how searches are mixed. Expected values are exact, so changed points, word lists or
 * search orders in the modules show up here.
 */
import { expect, test } from 'vitest'
import {
  parseSoundLabel,
  pickSoundRow,
  planSoundQueries,
  rotateQueries,
  type SoundPlanInput,
  scoreSoundRow,
} from './tiktok-sound-plan.ts'

/**
 * Four words match the "faith" topic (psalm, gott, bibel, glaube), so it leads with 4 × 3 = 12
 * points and is the only topic.
 */
const faith = planSoundQueries({ caption: 'Psalm 23: Gott ist mein Hirte #bibel #glaube' })

const plans: [name: string, input: SoundPlanInput, queries: string, source: string][] = [
  ['nothing known', { caption: 'Hm' }, 'cinematic instrumental, ambient piano, peaceful piano', 'default'],
  [
    'a topic and a known mood',
    { caption: 'Ein Rätsel', musicMood: 'epic' },
    'mysterious cinematic, epic cinematic, dark ambient cinematic, epic orchestral, cinematic instrumental',
    'topic',
  ],
  [
    'two topics',
    { caption: 'Gym workout and a morning routine' },
    'workout phonk, gym motivation, hard phonk, lofi chill, cinematic instrumental',
    'topic',
  ],
  [
    'a mood in own words',
    { caption: 'Hm', musicMood: 'dreamy synth pop' },
    'dreamy synth pop, cinematic instrumental, ambient piano, peaceful piano',
    'mood',
  ],
]
for (const [name, input, queries, source] of plans) {
  test(`searches for ${name}`, () => {
    const plan = planSoundQueries(input)
    expect([plan.queries.join(', '), plan.source]).toEqual([queries, source])
  })
}

test('instrumental rows on the topic fit; hits, remixes and unnamed clips never do', () => {
  const query = 'peaceful piano'
  const score = (label: string) => scoreSoundRow({ label }, faith, { query })
  // 10 to start, 45 for "reflection", "piano" and "strings", 15 for the search words, 15 for 150
  // seconds and 8 for first place make 93.
  expect(score('Peaceful Piano Reflection 02:30 · Studio Strings Use')).toMatchObject({
    score: 93,
    fits: true,
  })
  // Each fails on another rule: no genre word, a remix, and an original sound despite "piano".
  for (const label of [
    'Holy 03:12 · Pop Star Use',
    'Piano Hymn (Remix) 02:00',
    'original sound - piano 01:00',
  ]) {
    expect(score(label).fits, label).toBe(false)
  }
})

test('an account does not hear its last sound again, and close ones take turns', () => {
  // The last two score 77 and 76, close enough to take turns. The first is left out as recently
  // used.
  const rows = ['Peaceful Piano Hymn 02:30', 'Piano Choir Hymn 02:30', 'Piano Hymn Grace 02:31'].map(
    (label) => ({
      label,
    }),
  )
  const pick = (turn: number) =>
    pickSoundRow(rows, faith, { recent: ['Peaceful Piano Hymn'], turn })?.row.label
  expect(new Set([pick(0), pick(1)])).toEqual(new Set([rows[1]?.label, rows[2]?.label]))
  expect(pick(2)).toBe(pick(0))
  // Only the first three rotate; "d" keeps its place.
  expect(rotateQueries(['a', 'b', 'c', 'd'], 1)).toEqual(['b', 'c', 'a', 'd'])
})

test('a row tells title, artist and length', () => {
  expect(parseSoundLabel('Silver Harbour 02:05 · Some Ensemble Use')).toEqual({
    title: 'Silver Harbour',
    artist: 'Some Ensemble',
    durationSeconds: 125,
    durationText: '02:05',
  })
})
