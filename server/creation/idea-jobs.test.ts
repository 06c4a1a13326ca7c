import { beforeEach, expect, test } from 'vitest'
import type { AiRequest } from '../../src/models/ai/structured-task.ts'
import { openDocumentStore } from '../core/document-store.ts'
import { createIdeaJobs, type IdeaJobs } from './idea-jobs.ts'

const input = { workspaceId: 'main', brand: 'Ada', benefit: 'Tee', language: 'de' }
type Half = {
  answer(...titles: string[]): void
  fail(message: string): void
  signal: AbortSignal
  avoid: unknown
}

let store: ReturnType<typeof openDocumentStore>
let ideas: IdeaJobs
/** The two questions of each search, in order. */
let asked: Half[]

/** As the service does it when it starts. */
function startService(): void {
  ideas = createIdeaJobs({
    store: { get: store.get, cachedList: store.cachedList, put: (kind, record) => store.put(kind, record) },
    now: () => new Date().toISOString(),
    generate: ({ avoid }: AiRequest, { signal } = {}) => {
      const { promise, resolve, reject } = Promise.withResolvers<{ ideas: object[] }>()
      asked.push({
        answer: (...titles) => resolve({ ideas: titles.map((title) => ({ title })) }),
        fail: (message) => reject(new Error(message)),
        signal: signal as AbortSignal,
        avoid,
      })
      return promise as never
    },
  })
}

beforeEach(() => {
  store = openDocumentStore({ file: ':memory:' })
  asked = []
  startService()
})

const found = () => {
  const { status, error, ideas: list } = ideas.read(input)!
  return { status, error, titles: list.map(({ title }) => title) }
}

test('the ideas of both halves come together as they arrive, each title once', async () => {
  ideas.start(input)
  asked[1]!.answer('Abendtee', 'Kanne wärmen', 'Wasser')
  await expect.poll(found).toEqual({
    status: 'running',
    error: null,
    titles: ['Abendtee', 'Kanne wärmen', 'Wasser'],
  })
  // A second click asks nobody again.
  expect(ideas.start(input, { regenerate: true }).status).toBe('running')
  asked[0]!.answer('abendtee', 'Tasse', 'Pause')
  await ideas.wait(input)
  const titles = ['Abendtee', 'Kanne wärmen', 'Wasser', 'Tasse', 'Pause']
  expect(found()).toEqual({ status: 'completed', error: null, titles })
  expect(ideas.start(input).status).toBe('completed')
  expect(asked).toHaveLength(2)
  expect(ideas.busy()).toBe(false)
})

test('new ideas replace the old ones once they have come, never before', async () => {
  const before = ['Abendtee', 'Tasse']
  const { id } = ideas.start(input)
  asked[0]!.answer(...before)
  asked[1]!.answer()
  await ideas.wait(input)

  ideas.start(input, { regenerate: true })
  expect(found()).toMatchObject({ status: 'running', titles: before })
  asked[2]!.fail('Kein Netz.')
  asked[3]!.fail('Kein Netz.')
  await ideas.wait(input)
  expect(found()).toEqual({ status: 'partial', error: 'Kein Netz.', titles: before })
  // The remix dialog knows the brand, not the words that its ideas were found with.
  expect(ideas.latest('main', 'de')?.id).toBe(id)

  ideas.start(input, { regenerate: true })
  asked[4]!.answer('Neu')
  await expect.poll(() => found().titles).toEqual(['Neu'])
  asked[5]!.answer('Anders')
  await ideas.wait(input)
  expect(found().titles).toEqual(['Neu', 'Anders'])

  // The same question would get the same answer.
  ideas.start(input, { regenerate: true })
  const told = [...before, 'Neu', 'Anders']
  expect([0, 2, 4, 6].map((half) => asked[half]!.avoid)).toEqual([undefined, before, before, told])
})

test('half a search keeps its ideas, and another try asks for the other half alone', async () => {
  ideas.start(input)
  asked[0]!.fail('Kein Netz.')
  asked[1]!.answer('Abendtee')
  await ideas.wait(input)
  expect(found()).toEqual({ status: 'partial', error: 'Kein Netz.', titles: ['Abendtee'] })

  ideas.start(input, { goOn: true })
  expect(asked.length).toBe(3)
  asked[2]!.answer('Tasse')
  await ideas.wait(input)
  expect(found()).toEqual({ status: 'completed', error: null, titles: ['Abendtee', 'Tasse'] })
  expect(ideas.start(input, { goOn: true }).status).toBe('completed')
})

test('ideas that the disk refuses are missed for that reason, not for a lost service', async () => {
  ideas.start(input)
  const { put } = store
  store.put = () => {
    store.put = put
    throw Object.assign(new Error('database or disk is full'), { code: 'ERR_SQLITE_ERROR', errcode: 13 })
  }
  asked[0]!.answer('Abendtee')
  asked[1]!.answer()
  await ideas.wait(input)
  expect(found()).toMatchObject({ status: 'failed', error: expect.stringContaining('kein Speicherplatz') })
})

test('a cancelled search keeps what it has, and its late answers never reach the next one', async () => {
  const { id } = ideas.start(input)
  asked[0]!.answer('Abendtee')
  await expect.poll(() => found().titles).toEqual(['Abendtee'])
  expect(ideas.cancel(id)).toMatchObject({ status: 'cancelled', ideas: [{ title: 'Abendtee' }] })
  expect(asked[1]!.signal.aborted).toBe(true)

  ideas.start(input, { regenerate: true })
  asked[1]!.answer('Zu spät')
  asked[2]!.answer('Neu')
  asked[3]!.answer('Anders')
  await ideas.wait(input)
  expect(found()).toEqual({ status: 'completed', error: null, titles: ['Neu', 'Anders'] })
})

test.each([
  { before: ['Abendtee'], status: 'partial' },
  { before: [], status: 'failed' },
])('a search that the end of the service cut off is $status afterwards', async ({ before, status }) => {
  ideas.start(input)
  if (before.length > 0) asked[0]!.answer(...before)
  await expect.poll(() => found().titles).toEqual(before)
  startService()
  expect(found()).toMatchObject({ status, titles: before, error: expect.stringContaining('beendet') })
  // Only where nothing was found, the next look searches by itself.
  expect(ideas.start(input).status).toBe(before.length > 0 ? 'partial' : 'running')
})
