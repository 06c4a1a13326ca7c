import { expect, test } from 'vitest'
import { imageIdea } from '../../src/models/drafts/source-snapshot.ts'
import { sourceRecreationPrompt, styledInsertPrompt } from './image-prompts.ts'

test.each([
  ['a slide of its own', styledInsertPrompt({ subject: 'A grey cat', imageDirection: 'Only blue tones' })],
  ['a picture taken anew', sourceRecreationPrompt({ imageDirection: 'A grey cat. Only blue tones' })],
])('a new picture without its original still shows what was wished for %s', (_case, imagePrompt) => {
  const idea = imageIdea({ title: 'Abends', imagePrompt }, 0, 'Nook')
  expect(idea).toMatch(/Visual subject: Abends.*A grey cat.*Only blue tones/)
  expect(idea).not.toContain('reference image')
})
