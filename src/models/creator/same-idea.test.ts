import { expect, test } from 'vitest'
import { normalizeBrief } from '../storyboard/storyboard-brief.ts'
import { isCorrectedIdea, isSameIdea } from './same-idea.ts'

test('a long idea is known by what its storyboard keeps of it, and not by how another one begins', () => {
  const begins = 'Calm lines, '.repeat(25).slice(0, 299)
  const idea = `${begins}  about birds`
  const { topic } = normalizeBrief({ topic: idea }, 'create')
  expect(topic).toBe(`${begins} `)
  expect(isSameIdea(idea, topic) && isSameIdea(topic, idea)).toBe(true)
  expect(isSameIdea(idea, `${begins}  about soups`)).toBe(false)
})

test.each([
  ['5 cheap hostels in Prag', '5 cheap hostels in Prague', true],
  ['Solo in Marrakesh', 'SOLO in Marrakesh: 7 rules', true],
  ['What a ryokan costs', 'A week in Rome', false],
])('%s has become %s: %s', (idea, written, isCorrected) => {
  expect(isCorrectedIdea(idea, written)).toBe(isCorrected)
})
