import { expect, test } from 'vitest'
import { createStateReader, readPost } from './state-reader.ts'

/** Answers in the order the test chooses. */
function service() {
  const waiting: { headers: Headers; answer: (response: Response) => void }[] = []
  const fetchImpl = (_input: unknown, { headers }: RequestInit = {}) =>
    new Promise<Response>((answer) => waiting.push({ headers: new Headers(headers), answer }))
  return { waiting, fetchImpl: fetchImpl as typeof fetch }
}
const state = (name: string, etag = name) => Response.json({ name }, { headers: { ETag: etag } })
const unchanged = () => new Response(null, { status: 304 })

test('an unchanged state costs nothing and stays the same object', async () => {
  const { waiting, fetchImpl } = service()
  const read = createStateReader(fetchImpl)
  const first = read()
  waiting[0]?.answer(state('a'))
  const second = read()
  await first
  const third = read()
  expect(waiting[2]?.headers.get('If-None-Match')).toBe('a')
  waiting[1]?.answer(state('a'))
  waiting[2]?.answer(unchanged())
  const [before, after] = [await second, await third]
  expect(after).toEqual({ state: before.state, changed: false })
  expect(after.state).toBe(before.state)
})

test('a late answer to an older question never replaces a newer state', async () => {
  const { waiting, fetchImpl } = service()
  const read = createStateReader(fetchImpl)
  const [older, newer] = [read(), read()]
  waiting[1]?.answer(state('new'))
  expect(await newer).toMatchObject({ changed: true })
  waiting[0]?.answer(state('old'))
  expect(await older).toMatchObject({ state: { name: 'new' }, changed: false })
})

test('the state without posts is remembered apart from the whole one', async () => {
  const { waiting, fetchImpl } = service()
  const read = createStateReader(fetchImpl)
  const light = read({ includePosts: false })
  waiting[0]?.answer(state('light'))
  await light
  const full = read()
  expect(waiting[1]?.headers.get('If-None-Match')).toBeNull()
  waiting[1]?.answer(state('full'))
  await full
  const again = read({ includePosts: false })
  waiting[2]?.answer(unchanged())
  expect(await again).toMatchObject({ state: { name: 'light' }, changed: true })
})

test('a refusal tells the reason of the service', async () => {
  const read = createStateReader(async () =>
    Response.json({ error: 'Marke nicht gefunden.' }, { status: 404 }),
  )
  await expect(read()).rejects.toThrow('Marke nicht gefunden.')
  await expect(createStateReader(async () => unchanged())()).rejects.toThrow(
    'Die Marke muss neu geladen werden.',
  )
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
