import { expect, test } from 'vitest'
import type { StateChange } from '../models/workspace/state-change.ts'
import { createStateReader, readPost } from './state-reader.ts'

/** Answers in the order the test chooses. */
function service() {
  const waiting: { since: string | null; answer: (change: Partial<StateChange>) => void }[] = []
  const fetchImpl = (input: unknown) =>
    new Promise<Response>((resolve) => {
      waiting.push({
        since: new URL(String(input), 'http://radarez').searchParams.get('since'),
        answer: (change) => resolve(Response.json({ since: null, fields: {}, lists: {}, ...change })),
      })
    })
  return { waiting, fetchImpl: fetchImpl as typeof fetch }
}
const drafts = (put: string[], gone: string[] = []) => ({
  drafts: { put: put.map((id) => ({ id, updatedAt: '' })), gone },
})

test('after the first time only changes travel, and what did not change keeps its identity', async () => {
  const { waiting, fetchImpl } = service()
  const read = createStateReader(fetchImpl)
  const first = read()
  waiting[0]!.answer({ tag: '1', fields: { settings: { topics: [] } }, lists: drafts(['a', 'b', 'c']) })
  const { state: before } = await first

  const second = read()
  expect(waiting[1]!.since).toBe('1')
  waiting[1]!.answer({ tag: '2', since: '1', lists: drafts(['aa'], ['b']) })
  const { state: after } = await second
  expect(after.drafts.map(({ id }) => id)).toEqual(['a', 'aa', 'c'])
  expect([after.drafts[0], after.settings]).toEqual([before.drafts[0], before.settings])
  expect(after.drafts[0]).toBe(before.drafts[0])

  const third = read()
  waiting[2]!.answer({ tag: '3', since: '2' })
  expect(await third).toEqual({ state: after, changed: false })
})

test('a late answer to an older question never replaces a newer state', async () => {
  const { waiting, fetchImpl } = service()
  const read = createStateReader(fetchImpl)
  const [older, newer] = [read(), read()]
  waiting[1]!.answer({ tag: '2', lists: drafts(['new']) })
  expect(await newer).toMatchObject({ changed: true })
  waiting[0]!.answer({ tag: '1', lists: drafts(['old']) })
  expect(await older).toMatchObject({ state: { drafts: [{ id: 'new' }] }, changed: false })
})

test('a refusal tells the reason of the service', async () => {
  const read = createStateReader(async () =>
    Response.json({ error: 'Marke nicht gefunden.' }, { status: 404 }),
  )
  await expect(read()).rejects.toThrow('Marke nicht gefunden.')
})

test('only the id of a post is ever asked for', async () => {
  const asked: unknown[] = []
  const fetchImpl = async (input: unknown) => {
    asked.push(input)
    return Response.json({ id: 'x' })
  }
  for (const id of ['', '../state', 'a'.repeat(81)]) {
    await expect(readPost(id, {}, fetchImpl)).rejects.toThrow('Ungültige Vorlage.')
  }
  await readPost('a'.repeat(80), {}, fetchImpl)
  expect(asked).toHaveLength(1)
})
