import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import {
  createNewAccount,
  FAKE_KEY,
  type FakeProviders,
  startFakeProviders,
} from '../../tests/support/fake-providers.ts'
import { KeychainError } from '../core/secure-credentials.ts'
import { clampImagePoolLimit, createImageLimiter, requestWhenTaken, requestWithSlot } from './image-pool.ts'
import { requestImage } from './providers/images.ts'

let fakes: FakeProviders
beforeAll(async () => {
  fakes = await startFakeProviders()
})
afterAll(() => fakes.stop())

test('a hundred images arrive although every third is refused at first, without a storm of retries', async () => {
  const refused = new Set<string>()
  fakes.behave = ({ body }) => {
    if (Number(body.prompt.split(' ')[1]) % 3 || refused.has(body.prompt)) return 'good'
    refused.add(body.prompt)
    return { status: 429 }
  }
  const limiter = createImageLimiter()
  const pauses: number[] = []
  const limits = new Set<number>()
  let inFlight = 0
  let most = 0
  let mostAfterRefusal = 0

  const images = await Promise.all(
    Array.from({ length: 100 }, (_, index) =>
      requestWithSlot({
        limiter,
        async request() {
          most = Math.max(most, ++inFlight)
          if (limits.size && limiter.active <= limiter.limit) {
            mostAfterRefusal = Math.max(mostAfterRefusal, inFlight)
          }
          const prompt = `Image ${index}`
          return requestImage({
            provider: 'openai',
            prompt,
            apiKey: FAKE_KEY,
            fetchImpl: fakes.fetch,
          }).finally(() => inFlight--)
        },
        sleep: async (ms) => pauses.push(ms),
        onRetry: (_error, { limit }) => limits.add(limit),
      }),
    ),
  )

  expect(images.filter(({ bytes }) => bytes.length > 0)).toHaveLength(100)
  expect(fakes.requests).toHaveLength(134)
  expect(most).toBe(8)
  expect([...limits]).toEqual([3])
  expect(mostAfterRefusal).toBe(3)
  expect(pauses.every((ms) => ms >= 5000 && ms <= 15_000)).toBe(true)
  expect(new Set(pauses).size).toBeGreaterThan(10)
})

describe('a provider that takes five images a minute and says when it goes on gives all of them', () => {
  const minuteMs = 120
  const taken: number[] = []
  const waits: Record<string, () => number> = {
    'five in any minute': () => (taken.at(-5) ?? Date.now() - minuteMs) + minuteMs - Date.now(),
    'five at once, then one every twelfth second': createNewAccount(minuteMs),
  }
  for (const [name, nextWait] of Object.entries(waits)) {
    test(name, async () => {
      taken.length = 0
      const limiter = createImageLimiter()
      async function request(): Promise<void> {
        const retryAfterMs = nextWait()
        if (retryAfterMs > 0) throw { code: 'AI_PROVIDER_HTTP', providerStatus: 429, retryAfterMs }
        taken.push(Date.now())
        await pause(minuteMs / 3)
      }
      const backoffMs = () => minuteMs / 12
      await Promise.all(Array.from({ length: 16 }, () => requestWithSlot({ limiter, request, backoffMs })))
      expect(taken).toHaveLength(16)
    })
  }
})

describe('how often an image is tried again', () => {
  const rateLimit = { code: 'CHATGPT_RATE_LIMIT' }
  const plain = { code: 'AI_REQUEST_FAILED' }
  const http = (providerStatus: number, providerCode?: string) => ({
    code: 'AI_PROVIDER_HTTP',
    providerStatus,
    providerCode,
  })
  const cases: { failures: object[]; pauses: number[]; limit?: number }[] = [
    { failures: [plain, plain, plain], pauses: [1000] },
    { failures: [rateLimit, rateLimit, rateLimit], pauses: [7000, 7000], limit: 3 },
    { failures: [{ stalled: true }, plain, plain], pauses: [7000], limit: 3 },
    { failures: [http(503), http(503)], pauses: [1000] },
    { failures: [http(401)], pauses: [] },
    { failures: [http(429, 'insufficient_quota')], pauses: [] },
    { failures: [{ code: 'CHATGPT_PLAN_LIMIT' }], pauses: [] },
    { failures: [{ code: 'CHATGPT_DECLINED' }], pauses: [] },
    { failures: [{ code: 'AI_KEY_MISSING' }], pauses: [] },
    { failures: [new KeychainError()], pauses: [] },
    { failures: [{ code: 'EROFS' }], pauses: [] },
    { failures: [{ message: 'Der Auftrag wurde übernommen.' }], pauses: [] },
  ]
  for (const { failures, pauses, limit = 8 } of cases) {
    test(JSON.stringify(failures), async () => {
      const limiter = createImageLimiter()
      const slept: number[] = []
      const last = failures[pauses.length]
      const image = requestWithSlot({
        limiter,
        request: async ({ attempt }) => {
          throw failures[attempt - 1]
        },
        sleep: async (ms) => {
          expect(limiter.active).toBe(0)
          slept.push(ms)
        },
        backoffMs: () => 7000,
      })
      await expect(image).rejects.toBe(last)
      expect(slept).toEqual(pauses)
      expect([limiter.limit, limiter.active]).toEqual([limit, 0])
    })
  }
})

describe('a single picture waits while a slideshow takes all that its provider gives', () => {
  const refusal = { code: 'AI_PROVIDER_HTTP', providerStatus: 429 }
  const soon = { ...refusal, retryAfterMs: 12_000 }
  const cases: { name: string; failures: object[]; seconds: number[]; isMade?: true }[] = [
    { name: 'as long as it is told to', failures: [soon, soon, soon], seconds: [12, 12, 12], isMade: true },
    { name: 'for two minutes at most', failures: Array(11).fill(soon), seconds: Array(10).fill(12) },
    { name: 'not when nobody says how long', failures: [refusal], seconds: [] },
    { name: 'not without credit', failures: [{ ...soon, providerCode: 'insufficient_quota' }], seconds: [] },
    // It may have been paid for.
    { name: 'not after another failure', failures: [{ ...soon, providerStatus: 503 }], seconds: [] },
  ]
  for (const { name, failures, seconds, isMade } of cases) {
    test(name, async () => {
      const left = [...failures]
      const slept: number[] = []
      const image = requestWhenTaken({
        request: async () => {
          const failure = left.shift()
          if (failure) throw failure
          return 'picture'
        },
        sleep: async (ms) => slept.push(Math.round(ms / 1000)),
      })
      await (isMade ? expect(image).resolves.toBe('picture') : expect(image).rejects.toBe(failures.at(-1)))
      expect(slept).toEqual(seconds)
    })
  }
})

test('slots are handed out in order, and whoever gives up leaves the queue', async () => {
  const limiter = createImageLimiter(1)
  const order: string[] = []
  const first = await limiter.acquire()
  const caller = new AbortController()
  const second = limiter.acquire(caller.signal)
  const third = limiter.acquire().then(() => order.push('third'))
  caller.abort()
  await expect(second).rejects.toThrow('Die native Bildgenerierung wurde abgebrochen.')
  first()
  first()
  await third
  expect(order).toEqual(['third'])
  expect(limiter.active).toBe(1)
})

test('of two waits that a provider names the longer one holds, and a cancel ends a back-off at once', async () => {
  const limiter = createImageLimiter()
  limiter.pause(400)
  limiter.pause(20)
  const start = Date.now()
  const release = await limiter.acquire()
  expect(Date.now() - start).toBeGreaterThan(350)
  release()

  const caller = new AbortController()
  const image = requestWithSlot({
    limiter,
    signal: caller.signal,
    request: () => Promise.reject({ code: 'AI_REQUEST_FAILED' }),
    onRetry: () => setTimeout(() => caller.abort()),
    retryDelayMs: 100_000,
  })
  await expect(image).rejects.toThrow('abgebrochen')
})

test('a readable limit stays between 1 and 8', () => {
  expect([0, 20, 'many', 3.7, undefined].map(clampImagePoolLimit)).toEqual([1, 8, 8, 3, 8])
})
