import { expect, test } from 'vitest'
import { shownTopics, wholeTopics } from './shown-topics.ts'

test('whoever keeps the rest of a list keeps all of it, however often it was shortened', () => {
  const topics = Array.from({ length: 60 }, (_, index) => `Suppe ${index}`)
  const shown = shownTopics(shownTopics(topics, 20), 8).map(String)
  expect(shown).toHaveLength(9)
  expect(wholeTopics(shown, topics)).toEqual(topics)
})
