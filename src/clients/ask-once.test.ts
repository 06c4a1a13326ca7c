import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { askOnce } from './ask-once.ts'
import { isWrittenOn } from './draft-reads.ts'
import { uploadVoiceOver } from './video-studio-client.ts'

/** Each request as the service gets it, and what becomes of it. */
const service = vi.fn<(path: string, name: string | null) => Response | Promise<Response>>()
const answer = (text: string) => () => Response.json({ text })
const lose = () => {
  throw new TypeError('fetch failed')
}
const refuse = () => Response.json({ error: 'Zu spät.' }, { status: 504 })

beforeEach(() => {
  service.mockReset()
  vi.stubGlobal(
    'fetch',
    async (address: URL, { headers, signal }: { headers: Headers; signal: AbortSignal }) => {
      const answered = Promise.resolve(service(address.pathname, headers.get('X-Radarez-Request')))
      const ended = new Promise<never>((_, reject) =>
        signal.addEventListener('abort', () => reject(signal.reason), { once: true }),
      )
      return Promise.race([answered, ended])
    },
  )
})
afterEach(() => void vi.unstubAllGlobals())

const names = () => service.mock.calls.map(([, name]) => name)
const wish = { topic: 'Tea' }
const once = { mostTries: 1 }

test('the next try after a lost answer asks for the same, and the one after that for another', async () => {
  service.mockImplementationOnce(lose).mockImplementation(answer('words'))
  await expect(askOnce('studio/generate', { language: 'de', ...wish }, once)).rejects.toThrow()
  // A page that is loaded anew may put the same choices together in another order.
  expect(await askOnce('studio/generate', { ...wish, language: 'de' }, once)).toEqual({ text: 'words' })
  await askOnce('studio/generate', wish, once)
  const [lost, found, other] = names()
  expect(found).toBe(lost)
  expect(other).not.toBe(lost)
})

for (const [since, stored, isSame] of [
  ['was left as it is', { updatedAt: '1' }, true],
  ['was written on', { updatedAt: '2' }, false],
  ['was thrown away', { updatedAt: '1', trashedAt: '2' }, false],
  ['was deleted for good', null, false],
] as const) {
  test(`a slideshow that was made although its answer got lost, and ${since}, is ${isSame ? '' : 'not '}the next one of its template`, async () => {
    const made = { id: 'd1', updatedAt: '1' }
    service.mockImplementationOnce(lose).mockImplementation((path) => {
      if (path === '/api/starter-templates/use') return Response.json(made)
      return Response.json({ ...made, ...stored }, { status: stored ? 200 : 404 })
    })
    const open = () => askOnce('starter-templates/use', wish, { ...once, isUsed: isWrittenOn })
    await expect(open()).rejects.toThrow()
    await open()
    expect(new Set(names().filter(Boolean)).size).toBe(isSame ? 1 : 2)
  })
}

test('what has failed while nobody heard it is begun anew', async () => {
  service.mockImplementationOnce(lose).mockImplementationOnce(refuse).mockImplementation(answer('words'))
  await expect(askOnce('studio/generate', wish, once)).rejects.toThrow()
  expect(await askOnce('studio/generate', wish, once)).toEqual({ text: 'words' })
  expect(new Set(names()).size).toBe(2)
})

test('what ended with the service is begun anew only by the press after its person has heard so', async () => {
  const cutOff = () => Response.json({ error: 'Beendet.', code: 'cut-off' }, { status: 409 })
  service.mockImplementationOnce(lose).mockImplementationOnce(cutOff).mockImplementation(answer('words'))
  await expect(askOnce('studio/hooks', wish, once)).rejects.toThrow()
  await expect(askOnce('studio/hooks', wish, once)).rejects.toThrow('Beendet.')
  expect(new Set(names()).size).toBe(1)
  expect(await askOnce('studio/hooks', wish, once)).toEqual({ text: 'words' })
})

test('a recording whose answer got lost is known again, and never taken for another one', async () => {
  vi.stubGlobal('setTimeout', queueMicrotask)
  service.mockImplementation(lose)
  const take = (lastModified: number) => new File(['sound'], 'Take.wav', { lastModified })
  await expect(uploadVoiceOver(take(1))).rejects.toThrow()
  service.mockImplementation(answer('kept'))
  await uploadVoiceOver(take(2))
  await uploadVoiceOver(take(1))
  const [lost] = names()
  const [other, same] = names().slice(-2)
  expect(same).toBe(lost)
  expect(other).not.toBe(lost)
})

test('two equal wishes at a time are two', async () => {
  service.mockImplementation(answer('words'))
  await Promise.all([askOnce('studio/generate', wish), askOnce('studio/generate', wish)])
  expect(new Set(names()).size).toBe(2)
})

test('whoever stops tells the service, which would go on otherwise', async () => {
  service.mockImplementationOnce(() => new Promise(() => {})).mockImplementation(answer(''))
  const handle = new AbortController()
  const asked = askOnce('studio/generate', wish, { signal: handle.signal })
  handle.abort()
  await expect(asked).rejects.toThrow()
  await expect.poll(() => service.mock.lastCall).toEqual(['/api/requests/stop', names()[0]])
})

test('who reloads the page while something is made, and asks for it again, gets the same', async () => {
  const kept = new Map<string, string>()
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
  })
  const names: (string | null)[] = []
  const answers: ((answer: Response) => void)[] = []
  vi.stubGlobal('fetch', (_: string, { headers }: RequestInit) => {
    names.push(new Headers(headers).get('X-Radarez-Request'))
    return new Promise((answer) => answers.push(answer))
  })
  // New texts for a long slideshow.
  const currentSlides = Array(35).fill({ title: 'A lake'.repeat(25), body: 'Cold water '.repeat(45) })
  const ask = async () => {
    const { askOnce } = await import('./ask-once.ts')
    return askOnce('studio/generate', { currentSlides }, { fetchImpl: fetch })
  }
  void ask()
  await vi.waitFor(() => expect(names).toHaveLength(1))
  vi.resetModules()
  const again = ask()
  await vi.waitFor(() => expect(names).toHaveLength(2))
  answers[1]?.(Response.json({ text: 'words' }))
  expect(await again).toEqual({ text: 'words' })
  void ask()
  await vi.waitFor(() => expect(names).toHaveLength(3))
  expect(names[1]).toBe(names[0])
  expect(names[2]).not.toBe(names[0])
})

test('what takes long lets go of its connection in between, and is still one wish', async () => {
  vi.useFakeTimers()
  try {
    service.mockImplementationOnce(() => new Promise(() => {})).mockImplementation(answer('words'))
    const asked = askOnce('studio/generate', wish, { timeoutMs: 60_000 })
    await vi.advanceTimersByTimeAsync(30_000)
    expect(await asked).toEqual({ text: 'words' })
    const [first, second, ...others] = names()
    expect([second, others]).toEqual([first, []])
  } finally {
    vi.useRealTimers()
  }
})
