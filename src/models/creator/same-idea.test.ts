import { expect, test } from 'vitest'
import { normalizeBrief } from '../storyboard/storyboard-brief.ts'
import { isSameIdea } from './same-idea.ts'

test('a long idea is known by what its storyboard keeps of it, and not by how another one begins', () => {
  const begins = 'Calm lines, '.repeat(25).slice(0, 299)
  const idea = `${begins}  about birds`
  const { topic } = normalizeBrief({ topic: idea }, 'create')
  expect(topic).toBe(`${begins} `)
  expect(isSameIdea(idea, topic) && isSameIdea(topic, idea)).toBe(true)
  expect(isSameIdea(idea, `${begins}  about soups`)).toBe(false)
})
