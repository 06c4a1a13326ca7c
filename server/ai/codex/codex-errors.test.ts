import assert from 'node:assert/strict'
import { afterEach, test, vi } from 'vitest'
import { codexFailureError, isFatalCodexEvent } from './codex-errors.ts'

afterEach(() => vi.useRealTimers())

const failed = (error: unknown) => `noise\n${JSON.stringify({ type: 'turn.failed', error })}\n`
const limit = (fields: object) =>
  failed({ message: JSON.stringify({ error: { type: 'usage_limit_reached', ...fields } }) })

const failures: [string, string, string][] = [
  ['nothing at all', '', 'CODEX_REQUEST_FAILED'],
  [
    'an answer that speaks of a quota',
    '{"type":"item.completed","item":{"text":"quota"}}',
    'CODEX_REQUEST_FAILED',
  ],
  ['an error within JSON text', limit({}), 'CODEX_USAGE_LIMIT'],
  ['a rate limit in words', failed({ message: 'Rate limit reached, please slow down' }), 'CODEX_USAGE_LIMIT'],
  ['an empty account', failed({ message: 'Your workspace is out of credits.' }), 'CODEX_USAGE_LIMIT'],
  [
    'a sign-in that is no longer renewed',
    failed({
      message: 'Your access token could not be refreshed because your refresh token was already used.',
    }),
    'CODEX_AUTH_REQUIRED',
  ],
  [
    'a refusal that only its kind explains',
    failed({ message: 'Please try another way.', codexErrorInfo: 'unauthorized' }),
    'CODEX_AUTH_REQUIRED',
  ],
  [
    'a used-up plan that only its kind explains',
    failed({ message: 'Come back later.', codexErrorInfo: 'usageLimitExceeded' }),
    'CODEX_USAGE_LIMIT',
  ],
  [
    'a plan without Codex',
    failed({
      message: 'To use Codex with your ChatGPT plan, upgrade to Plus: https://chatgpt.com/explore/plus.',
      codexErrorInfo: 'usageLimitExceeded',
    }),
    'CODEX_PLAN_EXCLUDED',
  ],
  [
    'a model that the plan lacks, over HTTPS',
    failed({
      message: `{"detail":"The 'gpt-6-astra' model is not supported when using Codex with a ChatGPT account."}`,
    }),
    'CODEX_MODEL_UNAVAILABLE',
  ],
  [
    'a workspace that was given up, where another sign-in helps',
    failed({
      message: 'unexpected status 402 Payment Required: {"detail":{"code":"deactivated_workspace"}}',
    }),
    'CODEX_AUTH_REQUIRED',
  ],
  [
    'a workspace that one no longer belongs to',
    failed({
      message: 'unexpected status 403 Forbidden: {"detail":{"code":"invalid_workspace_selected"}}',
    }),
    'CODEX_AUTH_REQUIRED',
  ],
  [
    'a workspace whose owner has not allowed Codex, where no sign-in helps',
    failed({
      message:
        'unexpected status 403 Forbidden: {"detail":{"message":"Unauthorized: Contact your ChatGPT workspace administrator for access.","code":"codex_workspace_access_denied"}}',
    }),
    'CODEX_PLAN_EXCLUDED',
  ],
  [
    'a workspace for another region, where no sign-in helps',
    failed({ message: 'unexpected status 401 Unauthorized: Workspace is not authorized in this region.' }),
    'CODEX_BLOCKED',
  ],
  [
    'a model for later versions of the program',
    failed({ message: "The 'gpt-6-astra' model requires a newer version of Codex. Please upgrade." }),
    'CODEX_MODEL_UNAVAILABLE',
  ],
  [
    'a connection that was refused before another one broke',
    `${JSON.stringify({ type: 'error', message: 'Reconnecting... 2/5 (unexpected status 401 Unauthorized)' })}\n${failed({ message: 'stream closed' })}`,
    'CODEX_REQUEST_FAILED',
  ],
  [
    'a subject that is refused',
    failed({ message: 'Invalid prompt: your prompt was flagged as potentially violating our usage policy.' }),
    'CODEX_DECLINED',
  ],
  [
    'a subject that is refused for fear of attacks',
    failed({
      message: 'This request has been flagged for potentially high-risk cyber activity.',
      codexErrorInfo: 'cyberPolicy',
    }),
    'CODEX_DECLINED',
  ],
  [
    'an answer that a filter cut off',
    failed({
      message: 'stream disconnected before completion: Incomplete response returned, reason: content_filter',
    }),
    'CODEX_DECLINED',
  ],
  ['an expired sign-in', failed({ message: 'Your refresh token\nhas expired' }), 'CODEX_AUTH_REQUIRED'],
  [
    'a refused schema',
    failed('401 Unauthorized: Invalid schema for response_format'),
    'CODEX_SCHEMA_INVALID',
  ],
  [
    'a refused model',
    failed({ message: "The 'gpt-6-astra' model is not supported" }),
    'CODEX_MODEL_UNAVAILABLE',
  ],
]
for (const [what, output, code] of failures) {
  test(`${what} is ${code}`, () => assert.equal(codexFailureError(output).code, code))
}

test('a run that took too long is that, whatever it said', () => {
  assert.equal(codexFailureError(failed('not logged in'), { timedOut: true }).code, 'CODEX_TIMEOUT')
})

test('too many requests pass soon, a used-up plan does not', () => {
  assert.equal(codexFailureError(failed('rate_limit reached: too many requests')).rateLimited, true)
  assert.equal(codexFailureError(failed('rate_limit: usage limit reached')).rateLimited, false)
})

// Noon, wherever the test runs.
const noon = new Date(2026, 4, 7, 12)
const ends: [string, string, Date | undefined][] = [
  ['a time', limit({ resets_at: noon.getTime() / 1000 + 60 }), new Date(2026, 4, 7, 12, 1)],
  ['seconds', limit({ resets_in_seconds: 90 }), new Date(2026, 4, 7, 12, 1, 30)],
  [
    'a wait in words',
    failed('usage limit. Try again in 1 day 2 hours 5 minutes.'),
    new Date(2026, 4, 8, 14, 5),
  ],
  [
    'a wait that is said twice',
    failed({ message: 'usage limit, try again in 2 hours', error: 'try again in 2 hours' }),
    new Date(2026, 4, 7, 14),
  ],
  [
    'a time of the day',
    failed('usage limit. Buy more or try again at 3:45 PM.'),
    new Date(2026, 4, 7, 15, 45),
  ],
  ['a time of tomorrow', failed('usage limit, try again at 9:05 AM.'), new Date(2026, 4, 8, 9, 5)],
  ['a date', failed('usage limit, try again at May 12th, 2026 9:05 AM.'), new Date(2026, 4, 12, 9, 5)],
  ['a time gone by', limit({ resets_at: 1_000 }), undefined],
  ['nothing', limit({}), undefined],
]
for (const [how, output, end] of ends) {
  test(`the end of a usage limit is read from ${how}`, () => {
    vi.useFakeTimers({ now: noon })
    assert.equal(codexFailureError(output).retryAfter, end?.toISOString())
  })
}

const notices: [string, boolean][] = [
  ['Reconnecting... 1/5', false],
  ['re-connecting', false],
  ['Reconnecting... 5/5', false],
  ['Reconnecting: retries exhausted', true],
  ['stream disconnected', true],
]
for (const [message, fatal] of notices) {
  test(`"${message}" ${fatal ? 'fails a run' : 'is only a notice'}`, () => {
    assert.equal(isFatalCodexEvent({ type: 'error', message }), fatal)
    assert.equal(isFatalCodexEvent({ type: 'error', error: { message } }), fatal)
  })
}
