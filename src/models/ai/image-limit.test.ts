import { describe, expect, test } from 'vitest'
import { imageLimitResponse, isImageLimitError, publicImageLimit } from './image-limit.ts'

const now = Date.parse('2026-03-01T12:00:00Z')

describe('a used-up image allowance', () => {
  const chatgptPlan = { limited: true, kind: 'plan', provider: 'chatgpt' }
  const cases: { error: object; gives: object }[] = [
    { error: { code: 'CHATGPT_PLAN_LIMIT' }, gives: chatgptPlan },
    { error: { code: 'CODEX_USAGE_LIMIT', rateLimited: true }, gives: { ...chatgptPlan, kind: 'rate' } },
    { error: { code: 'CODEX_RATE_LIMIT' }, gives: { ...chatgptPlan, kind: 'rate' } },
    {
      error: { code: 'AI_PROVIDER_HTTP', providerStatus: 429, retryAfterMs: 30_000 },
      gives: { limited: true, kind: 'rate', provider: 'api', retryAfter: '2026-03-01T12:00:30.000Z' },
    },
    {
      error: { code: 'AI_PROVIDER_HTTP', providerStatus: 429, providerCode: 'insufficient_quota' },
      gives: { limited: true, kind: 'plan', provider: 'api' },
    },
    {
      error: { code: 'AI_PROVIDER_HTTP', providerStatus: 402 },
      gives: { limited: true, kind: 'plan', provider: 'api' },
    },
    ...['CHATGPT_NOT_SIGNED_IN', 'CHATGPT_TIMEOUT', 'AI_TIMEOUT'].map((code) => ({
      error: { code },
      gives: { limited: false },
    })),
    { error: { code: 'AI_PROVIDER_HTTP', providerStatus: 500 }, gives: { limited: false } },
  ]
  for (const { error, gives } of cases) {
    test(JSON.stringify(error), () => expect(isImageLimitError(error, { now })).toEqual(gives))
  }
})

describe('the time at which images return', () => {
  const cases: { error: object; at?: string }[] = [
    { error: { retryAfter: 1_900_000_000 }, at: '2030-03-17T17:46:40.000Z' },
    { error: { resetsAt: '2026-03-02T08:00:00Z' }, at: '2026-03-02T08:00:00.000Z' },
    { error: { retryAfter: 1_000, retryAfterMs: 60_000 }, at: '2026-03-01T12:01:00.000Z' },
    { error: { message: 'Try again in 2 hours and 5 minutes.' }, at: '2026-03-01T14:05:00.000Z' },
    { error: { message: 'Please try again in 1m7.5s. Visit us.' }, at: '2026-03-01T12:01:07.500Z' },
    { error: { message: 'Limit', detail: 'Resets after 45m' }, at: '2026-03-01T12:45:00.000Z' },
    { error: { message: 'try again in 30 days' }, at: '2026-03-08T12:00:00.000Z' },
    { error: { message: 'Made 5 images in 3 minutes' } },
  ]
  for (const { error, at } of cases) {
    test(JSON.stringify(error), () => {
      const limit = isImageLimitError({ code: 'CHATGPT_PLAN_LIMIT', ...error }, { now })
      expect(limit).toEqual({
        limited: true,
        kind: 'plan',
        provider: 'chatgpt',
        ...(at && { retryAfter: at }),
      })
    })
  }
})

test('the interface gets a clean record', () => {
  expect(publicImageLimit({ kind: 'odd', total: 99, missing: [1, '2', 3.5, 4], failures: ['x'] })).toEqual({
    code: 'image-limit',
    kind: 'plan',
    provider: 'chatgpt',
    missing: [1, 4],
    total: 35,
  })
  expect(publicImageLimit('limited')).toBeNull()
  expect(imageLimitResponse({ limited: true, kind: 'rate', provider: 'api' })).toMatchObject({
    error: 'Dein Bild-Anbieter nimmt gerade keine weiteren Bilder an. Wie möchtest du weitermachen?',
    code: 'image-limit',
  })
})
