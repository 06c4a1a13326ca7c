import { beforeEach, expect, test } from 'vitest'
import { openDocumentStore } from '../core/document-store.ts'
import { createCreationRecords } from './creation-records.ts'
import { createOriginals, type Originals } from './originals-capture.ts'

const slideCount = 6
let store: ReturnType<typeof openDocumentStore>
let saved: Set<string>
/** What the post's own addresses still give. */
let online: number
let woken: number
let originals: Originals

function save(count: number): void {
  const files = Array.from({ length: count }, (_, place) => ({
    index: place + 1,
    url: `/media/post-${place + 1}.jpg`,
  }))
  for (const { url } of files) saved.add(url.slice('/media/'.length))
  const slides = Array.from({ length: slideCount }, (_, place) => `https://cdn.example/${place}.jpeg`)
  store.put('post', { id: 'post', url: 'https://www.tiktok.com/@maker/photo/1', slides, files })
}

beforeEach(() => {
  store = openDocumentStore({ file: ':memory:' })
  saved = new Set()
  online = 0
  woken = 0
  const now = () => new Date().toISOString()
  originals = createOriginals({
    store,
    records: createCreationRecords({ store, now }),
    media: { has: async (name) => saved.has(name) },
    download: async () => save(Math.max(saved.size, online)),
    wakeResearch: () => woken++,
  })
  store.put('adaptation-job', { id: 'creation', status: 'preparing', createdAt: '2026-12-01T10:00:00.000Z' })
  save(1)
})

function capture(signal = new AbortController().signal) {
  const said: string[] = []
  const ended = originals.capture({
    postId: 'post',
    creationId: 'creation',
    workspaceId: 'tea',
    signal,
    onProgress: ({ completed }, message) => said.push(`${completed}: ${message}`),
  })
  return { ended, said }
}
const searches = () => store.list<{ id: string; status: string; workspaceId: string }>('job')

test('what the addresses of the post still give needs no browser', async () => {
  online = slideCount
  const { ended, said } = capture()
  await ended
  expect(said).toEqual(['6: 6 von 6 Originalen gesichert.'])
  expect(searches()).toEqual([])
})

test('what is missing is fetched in the research browser, for the brand of the creation', async () => {
  const { ended, said } = capture()
  await expect.poll(searches).toMatchObject([{ adaptationId: 'creation', workspaceId: 'tea' }])
  expect(woken).toBe(1)
  save(slideCount)
  await ended
  expect(said.at(-1)).toBe('6: Originale werden direkt im Recherche-Browser gesichert.')
})

const paused = { id: 'other', status: 'paused', events: [{ at: '', text: 'Bitte melde dich an.' }] }

test('a search that waits for a person is not waited for', async () => {
  store.put('job', { ...paused, workspaceId: 'tea' })
  await expect(capture().ended).rejects.toThrow('im Recherche-Browser fortsetzen: Bitte melde dich an.')
})

test('whoever goes on has seen to it, and an old search that stays paused refuses no further try', async () => {
  store.put('job', { ...paused, workspaceId: 'tea' })
  const startedAt = '2026-12-01T10:05:00.000Z'
  store.put('adaptation-job', { id: 'creation', status: 'preparing', startedAt })
  const { ended } = capture()
  await Promise.race([ended, expect.poll(() => woken).toBe(1)])
  save(slideCount)
  await ended
})

test.each([
  ['a search of another brand', { workspaceId: 'coffee' }],
  ['what another creation has read', { workspaceId: 'tea', adaptationId: 'given-up' }],
])('%s is in nobody’s way while it waits for a person', async (_, job) => {
  store.put('job', { ...paused, ...job })
  const { ended } = capture()
  await Promise.race([ended, expect.poll(() => woken).toBe(1)])
  save(slideCount)
  await ended
})

test('a stopped creation ends the waiting at once', async () => {
  const stop = new AbortController()
  const { ended } = capture(stop.signal)
  await expect.poll(() => searches().length).toBe(1)
  stop.abort()
  await expect(ended).rejects.toThrow('Die Vorbereitung wurde abgebrochen.')
})
