import { expect, test, vi } from 'vitest'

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
  const ask = async () => {
    const { askOnce } = await import('./ask-once.ts')
    return askOnce('agent/slide-image', { prompt: 'A lake' }, { fetchImpl: fetch })
  }
  void ask()
  await vi.waitFor(() => expect(names).toHaveLength(1))
  vi.resetModules()
  const again = ask()
  await vi.waitFor(() => expect(names).toHaveLength(2))
  answers[1]?.(Response.json({ url: '/media/lake.png' }))
  expect(await again).toEqual({ url: '/media/lake.png' })
  void ask()
  await vi.waitFor(() => expect(names).toHaveLength(3))
  expect(names[1]).toBe(names[0])
  expect(names[2]).not.toBe(names[0])
  vi.unstubAllGlobals()
})
