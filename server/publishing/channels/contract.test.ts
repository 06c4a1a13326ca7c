import { expect, test } from 'vitest'
import { storageProblem } from '../../../src/models/core/storage-problem.ts'
import { CHANNEL_CAPABILITIES } from '../../../src/models/publishing/channel-capabilities.ts'
import {
  type ChannelAdapter,
  channelStatusFor,
  classifyError,
  defineChannel,
  NotSentError,
  PublishedWithFollowUpError,
  type SendResult,
  type StatusResult,
  sendOnce,
  UNKNOWN_ERROR,
} from './contract.ts'

const post = 'https://bsky.app/profile/me.test/post/3kabcdefghij2'
const receipt = { url: post }

/** A platform that does what it is told and counts how often it was posted to. */
function aPlatform({
  send,
  checks = [],
  ...overrides
}: Partial<Omit<ChannelAdapter, 'send'>> & {
  send?: () => SendResult | null
  checks?: (StatusResult | Error)[]
}) {
  const calls = { sends: 0, finalizes: 0, marks: 0, pauses: 0 }
  const adapter = defineChannel({
    id: 'bluesky',
    label: 'Bluesky',
    transport: 'api',
    capabilities: CHANNEL_CAPABILITIES.bluesky,
    connect: async () => null,
    identity: () => null,
    checkScopes: () => ({ ok: true, missing: [], granted: [] }),
    validate: () => [],
    async send() {
      calls.sends += 1
      return send?.() ?? null
    },
    async checkStatus() {
      const next = checks.shift() ?? { state: 'pending' }
      if (next instanceof Error) throw next
      return next as StatusResult
    },
    async finalize() {
      calls.finalizes += 1
      return { receipt }
    },
    metrics: () => null,
    errors: [],
    postUrl: (value) => (value === post ? post : null),
    ...overrides,
  })
  const run = (maxChecks = 3) =>
    sendOnce({
      adapter,
      request: { account: 'me.test' },
      intent: { mark: () => calls.marks++ },
      maxChecks,
      sleep: async () => calls.pauses++,
    })
  return { adapter, calls, run }
}

const fails = (error: unknown) => () => {
  throw error
}
const httpError = (status: number) => Object.assign(new Error(`createRecord ${status}`), { status })

const endings: [name: string, send: () => SendResult | null, stored: string, code?: string][] = [
  ['a post with its address', () => ({ outcome: 'accepted', receipt }), 'published'],
  [
    'a post without an address',
    () => ({ outcome: 'accepted', receipt: null }),
    'uncertain',
    'missing-post-url',
  ],
  [
    'a post on another account',
    () => ({ outcome: 'accepted', receipt: { url: 'https://bsky.app/profile/you.test/post/3kabcdefghij2' } }),
    'uncertain',
    'missing-post-url',
  ],
  [
    'a live post whose later step failed',
    fails(new PublishedWithFollowUpError('x', { receipt })),
    'published',
  ],
  ['proof that nothing was sent', fails(new NotSentError('fetch failed')), 'blocked', 'network'],
  ['a plain refusal (400)', fails(httpError(400)), 'blocked', 'refused'],
  ['too many posts (429)', fails(httpError(429)), 'blocked', 'refused'],
  ['a request that timed out there (408)', fails(httpError(408)), 'uncertain', 'unknown'],
  ['a conflict (409)', fails(httpError(409)), 'uncertain', 'unknown'],
  ['a broken server (502)', fails(httpError(502)), 'uncertain', 'unknown'],
  ['a lost answer', fails(new Error('fetch failed')), 'uncertain', 'network'],
  ['a rejection that does not say whether it was sent', () => ({ outcome: 'rejected' }), 'uncertain'],
  ['a rejection before the send', () => ({ outcome: 'rejected', sent: false }), 'blocked'],
  ['no answer at all', () => null, 'uncertain', 'unknown'],
]
for (const [name, send, stored, code] of endings) {
  test(`${name} is stored as ${stored}`, async () => {
    const { calls, run } = aPlatform({ send })
    const outcome = await run()
    expect(channelStatusFor(outcome)).toBe(stored)
    if (code) expect(outcome.error?.code).toBe(code)
    // Only what never left may be offered again.
    if (stored === 'uncertain') expect(outcome.error?.kind).toBe('unknown')
    expect(calls).toMatchObject({ sends: 1, marks: 1 })
  })
}

test('content that the channel refuses is never marked as sent', async () => {
  const { calls, run } = aPlatform({ validate: fails(new Error('Zu lang.')) })
  const outcome = await run()
  expect(outcome).toMatchObject({ sent: false, error: { code: 'invalid-content', message: 'Zu lang.' } })
  expect(calls).toMatchObject({ sends: 0, marks: 0 })
})

test('without a stored intent nothing is sent', async () => {
  const { adapter, calls } = aPlatform({ send: () => ({ outcome: 'accepted', receipt }) })
  const full = storageProblem({ code: 'ENOSPC' })
  const outcome = await sendOnce({ adapter, request: {}, intent: { mark: fails(full) } })
  expect(outcome).toMatchObject({
    outcome: 'rejected',
    sent: false,
    error: { kind: 'retry-safe', message: full?.message },
  })
  expect(calls.sends).toBe(0)
})

test('a pending post is asked about until the platform has it, and closed once', async () => {
  const { calls, run } = aPlatform({
    send: () => ({ outcome: 'pending', state: 'upload-1' }),
    checks: [new Error('offline'), { state: 'pending' }, { state: 'ready' }],
  })
  expect(await run()).toMatchObject({ outcome: 'accepted', checks: 3, finalized: true })
  expect(calls).toEqual({ sends: 1, finalizes: 1, marks: 1, pauses: 2 })
})

test('a post that stays pending is left as it is', async () => {
  const { calls, run } = aPlatform({ send: () => ({ outcome: 'pending', state: 'upload-1' }) })
  expect(await run(1)).toEqual({ outcome: 'pending', sent: true, checks: 1, state: 'upload-1' })
  expect(calls).toMatchObject({ finalizes: 0, pauses: 0 })
})

test('a faulty channel stops the service while it loads', () => {
  const { adapter } = aPlatform({})
  const { errors, postUrl, ...half } = adapter
  const define = (spec: object) => () => defineChannel(spec as ChannelAdapter)
  expect(define(half)).toThrow('Channel adapter bluesky is missing: errors, postUrl')
  expect(define({ ...adapter, capabilities: { ...adapter.capabilities } })).toThrow('shared capabilities')
  expect(define({ ...adapter, metrics: 'none' })).toThrow('bluesky.metrics must be a function')
  const entry = { code: 'x', kind: 'retry', message: 'x', match: /x/ }
  expect(define({ ...adapter, errors: [entry] })).toThrow('bluesky.errors must map raw errors')
})

test('what failed after the send never tells the person to start again', () => {
  expect(classifyError(null, 'fetch failed').kind).toBe('retry-safe')
  expect(classifyError(null, 'fetch failed', { afterSend: true })).toEqual({
    ...UNKNOWN_ERROR,
    code: 'network',
    channel: null,
  })
})
