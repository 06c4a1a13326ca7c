import { expect, test } from 'vitest'
import {
  diversifyCandidates,
  relatedTopics,
  researchQueryPlan,
  roundRobinProfiles,
  topicQueries,
} from './query-plans.ts'

test.each([
  [
    'fasting tips',
    'fasting tips|pov fasting|fasting before and after|fasting quotes|day in my life fasting|fasting myths|fasting meme',
  ],
  [
    'Frühstück Ideen',
    'Frühstück Ideen|pov Frühstück Ideen|Frühstück Ideen tipps|Frühstück Ideen vorher nachher|Frühstück Ideen sprüche|Frühstück Ideen mein alltag|Frühstück Ideen mythen|Frühstück Ideen meme',
  ],
  [
    'Bibel App',
    'Bibel App|pov bible|Bible verses|bible tips|Bibelverse|bible before and after|Bible reading|bible quotes|Bibel lesen|day in my life bible|Christian faith|bible myths',
  ],
  [
    'Rosenkranz',
    'Rosenkranz|pov rosary|rosary tips|rosenkranz rosary|rosary before and after|rosary chaplet|rosary quotes|rosary rosenkranz',
  ],
  ['the', 'the'],
  ['x', ''],
  ['?', ''],
])('the plan for %s', (keyword, plan) => {
  expect(
    researchQueryPlan(keyword)
      .map(({ query }) => query)
      .join('|'),
  ).toBe(plan)
})

test('a prayer to God is searched in its curated ways, not as typed', () => {
  const plan = researchQueryPlan('zu Gott beten')
  expect(plan).toHaveLength(10)
  expect(plan.slice(0, 4)).toEqual([
    { query: 'Gott beten', concept: 'base' },
    { query: 'pov prayer', concept: 'pov' },
    { query: 'beten zu Gott', concept: 'base' },
    { query: 'prayer tips', concept: 'tips' },
  ])
})

test.each([
  ['Gebet', 'Gebet|gebet|gebet prayer|prayer pray|pray praying|prayer gebet'],
  ['andacht rosenkranz', 'andacht rosenkranz|devotion rosary|rosary prayer|chaplet prayer|rosenkranz gebet'],
  [' ', ''],
])('topical variants of "%s"', (keyword, queries) => {
  expect(topicQueries(keyword).join('|')).toBe(queries)
})

test.each([
  ['study tips', ''],
  ['Selbstständig machen', ''],
  ['Rezepte für Kinder', ''],
  ['Gebet', ''],
  ['Frühstück App', 'Frühstück'],
  ['Bibel lesen', 'Bibelstudium|Bible reading|Bible study|scripture reading'],
])('what could be searched for after "%s"', (keyword, topics) => {
  expect(relatedTopics(keyword).join('|')).toBe(topics)
})

const found = (name: string, sourceQuery: string) => ({
  name,
  handle: `@${name[0]}`,
  url: `https://www.tiktok.com/@${name[0]}/photo/${name.charCodeAt(0)}${name[1]}`,
  sourceQuery,
})
const posts = [
  found('a1', 'q1'),
  found('a2', 'q1'),
  found('b1', 'q1'),
  found('c1', 'q2'),
  found('a3', 'q2'),
  found('d1', 'profile:d'),
]

test('searches and creators take turns, best first, and nothing is lost', () => {
  expect(diversifyCandidates(posts).map(({ name }) => name)).toEqual(['a1', 'c1', 'd1', 'a2', 'b1', 'a3'])
  expect(diversifyCandidates(null)).toEqual([])
})

test('one post for each creator', () => {
  expect(roundRobinProfiles(posts, 3).map(({ name }) => name)).toEqual(['a1', 'b1', 'c1'])
})
