import { afterEach, expect, test, vi } from 'vitest'
import { askEarly, takingEarly } from './early-answers.ts'

afterEach(() => vi.unstubAllGlobals())

const asked = async () => new Response('asked')

test('an early answer is taken once; later its question is asked again', async () => {
  vi.stubGlobal('fetch', async () => new Response('early'))
  askEarly('/api/state')
  const ask = takingEarly(asked)
  const texts = []
  for (const address of ['/api/other', '/api/state', '/api/state'])
    texts.push(await (await ask(address)).text())
  expect(texts).toEqual(['asked', 'early', 'asked'])
})

test('a service that was away for the early question is asked when the answer is needed', async () => {
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  askEarly('/api/state')
  expect(await (await takingEarly(asked)('/api/state')).text()).toBe('asked')
})
