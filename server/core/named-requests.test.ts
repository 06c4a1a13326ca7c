import { once } from 'node:events'
import { createServer, type Server, request as sendRequest } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { AppError } from '../../src/models/core/app-error.ts'
import { whenClientLeaves } from './client-gone.ts'
import { openDocumentStore } from './document-store.ts'
import { STOP_PATH } from './named-requests.ts'
import { body, json } from './reply.ts'
import { createRequestRoad } from './request-road.ts'

const write = vi.fn(async (_signal: AbortSignal): Promise<string> => 'words')
const store = openDocumentStore({ file: ':memory:' })
const onMaking = vi.fn<(count: number) => void>()
const newRoad = () =>
  createRequestRoad({
    port: () => (server.address() as AddressInfo).port,
    pairingToken: () => '',
    store,
    onMaking,
    routes: [
      async (request, response) => {
        const signal = whenClientLeaves(response)
        await body(request)
        json(response, 200, { text: await write(signal) })
        return true
      },
    ],
  })
let road = newRoad()
const server: Server = createServer((request, response) => road(request, response))
beforeAll(async () => {
  await once(server.listen(0, '127.0.0.1'), 'listening')
})
afterAll(() => void server.close())
afterEach(() => {
  vi.useRealTimers()
  write.mockReset()
})

let count = 0
const name = () => `00000000-0000-4000-8000-${String(count++).padStart(12, '0')}`

async function ask(
  id: string,
  { path = '/api/write', brand = 'main', signal = null as AbortSignal | null } = {},
) {
  const reply = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'X-Radarez-Request': id, 'X-Dividaro-Workspace': brand },
    body: '{}',
    signal,
  })
  return { status: reply.status, ...((await reply.json()) as object) }
}

/** Asks, and loses the connection while the work goes on. */
async function loseAnswer(id: string, path?: string) {
  const answer = Promise.withResolvers<string>()
  write.mockImplementationOnce(() => answer.promise)
  const connection = new AbortController()
  const asked = ask(id, { path, signal: connection.signal }).catch(() => 'lost')
  await vi.waitFor(() => expect(write).toHaveBeenCalled())
  connection.abort()
  expect(await asked).toBe('lost')
  return answer
}

test('whoever lost the connection gets what was made and paid for, be it the next day', async () => {
  const id = name()
  const answer = await loseAnswer(id)
  const again = ask(id)
  answer.resolve('first words')
  expect(await again).toMatchObject({ status: 200, text: 'first words' })
  expect(write.mock.lastCall![0].aborted).toBe(false)
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  await vi.advanceTimersByTimeAsync(9 * 60 * 60_000)
  vi.useRealTimers()
  expect(await ask(id)).toMatchObject({ text: 'first words' })
  expect(write).toHaveBeenCalledOnce()
  // Another wish, and another brand.
  write.mockResolvedValue('other words')
  expect(await ask(name())).toMatchObject({ text: 'other words' })
  expect(await ask(id, { brand: 'second' })).toMatchObject({ text: 'other words' })
})

test('nobody pays a second time because their phone slept through the holidays', async () => {
  const id = name()
  write.mockResolvedValue('paid words')
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  await ask(id)
  for (const days of [3, 14]) {
    await vi.advanceTimersByTimeAsync(days * 24 * 60 * 60_000)
    expect(await ask(id)).toMatchObject({ status: 200, text: 'paid words' })
    road = newRoad()
    expect(await ask(id)).toMatchObject({ status: 200, text: 'paid words' })
  }
  expect(write).toHaveBeenCalledOnce()
  await vi.advanceTimersByTimeAsync(14 * 24 * 60 * 60_000)
  newRoad()
  expect(store.list('named-request').map((asked) => String(asked.id))).not.toContain(`main:${id}`)
})

test('a refusal that nobody heard is told as well', async () => {
  const id = name()
  const answer = await loseAnswer(id)
  answer.reject(new AppError('Kein Guthaben.', { status: 402, code: 'no-money' }))
  expect(await ask(id)).toMatchObject({ status: 402, code: 'no-money' })
  expect(write).toHaveBeenCalledOnce()
})

test.each(['/api/studio/generate', '/api/agent/rewrite'])(
  'texts that are written for a slideshow hold up the end of the service until they are done: %s',
  async (path) => {
    const id = name()
    const answer = await loseAnswer(id, path)
    expect(onMaking).toHaveBeenLastCalledWith(1)
    answer.resolve('words')
    await ask(id)
    expect(onMaking).toHaveBeenLastCalledWith(0)
  },
)

test('who stops is no longer worked for', async () => {
  const id = name()
  const answer = await loseAnswer(id)
  await ask(id, { path: STOP_PATH })
  expect(write.mock.lastCall![0].aborted).toBe(true)
  answer.resolve('')
})

test('after the end of the service, what was answered is told, and what was cut off is not done again by itself', async () => {
  const [answered, cutOff] = [name(), name()]
  const late = await loseAnswer(cutOff)
  write.mockResolvedValueOnce('paid words')
  await ask(answered)
  write.mockClear()
  road = newRoad()

  expect(await ask(answered)).toMatchObject({ status: 200, text: 'paid words' })
  expect(await ask(cutOff)).toMatchObject({
    ...{ status: 409, code: 'cut-off', recovery: 'retry' },
    error: expect.stringContaining('charged'),
  })
  // Pictures and recordings of one's own cost nothing.
  for (const path of ['/api/vault', '/api/video-studio/voiceover']) {
    const free = await ask(cutOff, { path })
    expect(free).toMatchObject({ code: 'cut-off', error: expect.not.stringContaining('charged') })
  }
  expect(write).not.toHaveBeenCalled()
  // Its person wants it all the same.
  write.mockResolvedValueOnce('new words')
  expect(await ask(name())).toMatchObject({ text: 'new words' })
  late.resolve('')
})

test('what had not arrived whole when the service ended is done with the next try', async () => {
  const id = name()
  const { port } = server.address() as AddressInfo
  const headers = {
    'Content-Type': 'application/json',
    'Content-Length': 9,
    'X-Radarez-Request': id,
    'X-Dividaro-Workspace': 'main',
  }
  const upload = sendRequest({ port, path: '/api/write', method: 'POST', headers }).on('error', () => {})
  upload.write('{"a"')
  await once(server, 'request')
  await new Promise((resolve) => setTimeout(resolve, 100))
  road = newRoad()
  write.mockResolvedValueOnce('first words')
  expect(await ask(id)).toMatchObject({ status: 200, text: 'first words' })
  upload.destroy()
})
