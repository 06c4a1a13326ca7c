import { afterAll, beforeAll, expect, test } from 'vitest'
import { type CreationWorld, startCreationWorld } from '../../../tests/support/creation-world.ts'

let world: CreationWorld
beforeAll(async () => {
  world = await startCreationWorld()
})
afterAll(() => world.end())

test.each([
  [
    'Ask the bookseller',
    'English',
    'You need not know everything: one sentence that stays with you is enough.',
  ],
  ['Chiedi al libraio', 'Italian', 'Non serve sapere tutto: basta una frase che ti resta nella memoria.'],
  ['Bologna', 'Italian', 'Via Zamboni'],
  ['Parole inglesi facili', 'Italian', 'The dog: il cane. The cat: il gatto. What is this? How are you?'],
  ['Le spiagge più belle', 'Italian', 'El Cotillo, El Jable, Los Lagos, Los Charcos, Las Agujas'],
])('a slideshow that was begun in Italian and says "%s" gets %s texts', async (title, language, body) => {
  const slides = [
    { title, body: '' },
    { title: '2', body },
  ]
  const { body: draft } = await world.service.request('/api/drafts', {
    body: { title, language: 'it', slides },
  })
  await world.service.request(`/api/drafts/${draft.id}/publish-copy`, { body: { force: true } })
  const asked = world.requests
    .map(({ body: sent }) => JSON.stringify(sent))
    .filter((text) => text.includes(title))
  expect(asked.at(-1)).toContain(`Write original social captions in ${language} `)
})
