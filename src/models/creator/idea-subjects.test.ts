import { expect, test } from 'vitest'
import { linesForIdea, photosForIdea } from './idea-subjects.ts'

test.each([
  ['Why I tidy up every Sunday', 'One drawer, not everything', 'nook'],
  ['Why I quit my job at 40', 'It didn’t happen overnight', 'collage'],
  ['Warum ich nie allein verliere', 'It didn’t happen overnight', 'outdoor'],
  ['How to quit sugar', 'Start small', 'late'],
  ['Mein Café hat jetzt sonntags offen', 'Come by', 'italy'],
  ['Unsere neue Duftkerze riecht nach Regen', 'It’s finally here', 'signoff'],
  ['Is an electric car worth it?', 'Do the honest math', 'selfgrowth'],
])('%s: the lines may stand under it, and the photos show its subject', (idea, line, photo) => {
  expect(linesForIdea(idea).en[0][0]).toBe(line)
  expect(photosForIdea(idea)[0]).toContain(photo)
})
