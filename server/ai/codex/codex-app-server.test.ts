import assert from 'node:assert/strict'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, test, vi } from 'vitest'
import { recordOf } from '../../../src/models/core/json.ts'
import { type FakeTurn, installFakeCodex } from '../../../tests/support/fake-codex.ts'
import { commandsOfGroup } from '../../../tests/support/process-list.ts'
import { type AppServerTurn, appServerArgs, createCodexAppServer } from './codex-app-server.ts'

async function aServer(appServer?: FakeTurn[], options: Parameters<typeof createCodexAppServer>[0] = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'codex-app-server-'))
  const codex = await installFakeCodex(folder, { appServer })
  const server = createCodexAppServer(options)
  onTestFinished(async () => {
    server.stop()
    await rm(folder, { recursive: true })
  })
  const ask = (turn: Partial<AppServerTurn> = {}) =>
    server.generate({
      binary: codex.binary,
      args: ['-c', 'features.apps=false'],
      env: { PATH: process.env.PATH, CODEX_HOME: folder },
      cwd: folder,
      baseInstructions: 'Answer.',
      prompt: 'Write.',
      model: 'gpt-6-astra',
      effort: 'medium',
      serviceTier: 'priority',
      ...turn,
    })
  const pids = async () => (await codex.calls('app-server')).map(({ pid }) => pid)
  return { codex, server, ask, pids }
}

test('turns share one process, each with its own question and answer', async () => {
  const { codex, server, ask } = await aServer([
    { answer: 'slow', delayMs: 400 },
    // Separators that some readers take for line ends, between noise and a notice of the stream.
    { answer: 'a\u2028b', events: ['no event', { method: 'error', params: { willRetry: true } }] },
  ])
  const schema = { type: 'object' }
  const slow = ask({ images: ['/tmp/a.png', 'relative.png'], schema })
  await vi.waitFor(async () => assert.equal((await codex.calls('appServer')).length, 1))
  assert.equal(await ask(), 'a\u2028b')
  assert.equal(await slow, 'slow')
  assert.equal((await codex.calls('app-server')).length, 1)
  assert.equal(server.alive, true)

  const { threadId, ...turn } = (await codex.calls('appServer'))[0]!.input as { threadId: string }
  assert.ok(threadId)
  assert.deepEqual(turn, {
    input: [
      { type: 'text', text: 'Write.', text_elements: [] },
      { type: 'localImage', path: '/tmp/a.png' },
    ],
    model: 'gpt-6-astra',
    effort: 'medium',
    outputSchema: schema,
  })
  const [refusal] = await codex.calls('refusal')
  assert.deepEqual(refusal?.input, {
    id: 9000,
    error: { code: -32601, message: 'Not available in Radarez.' },
  })
})

const failures: [string, FakeTurn, string, Partial<AppServerTurn>?][] = [
  ['wants to run a command', { tool: 'commandExecution', delayMs: 9000 }, 'APP_SERVER_TOOL'],
  ['reports a failure', { error: 'usage limit' }, 'APP_SERVER_TURN_FAILED'],
  ['takes too long', { delayMs: 9000 }, 'APP_SERVER_TIMEOUT', { timeoutMs: 100 }],
  ['crashes', { crash: true }, 'APP_SERVER_DOWN'],
]
for (const [what, turn, code, request] of failures) {
  test(`a turn that ${what} fails alone, and the next one is answered`, async () => {
    const { codex, ask } = await aServer([turn, { answer: 'fine' }])
    await assert.rejects(ask(request), { code })
    assert.equal(await ask(), 'fine')
    const interrupts = (await codex.calls('turn/interrupt')).length
    assert.equal(interrupts, ['APP_SERVER_TOOL', 'APP_SERVER_TIMEOUT'].includes(code) ? 1 : 0)
  })
}

const lost = { method: 'error', params: { error: { message: 'Reconnecting... 5/5' }, willRetry: true } }
const writing = { method: 'item/agentMessage/delta', params: { itemId: 'i1', delta: 'la' } }
test.each([
  ['once the program has found a connection', lost],
  ['after each word that the model writes', writing],
])('a turn has its full time %s', async (_when, event) => {
  const { ask } = await aServer([{ answer: 'late', pauseMs: 1000, events: [event], delayMs: 1000 }])
  assert.equal(await ask({ timeoutMs: 1600 }), 'late')
})

test('a network that swallows WebSockets is waited for only once', async () => {
  const message = 'Falling back from WebSockets to HTTPS transport. request timed out'
  const { codex, ask } = await aServer([{ events: [{ method: 'warning', params: { message } }] }, {}])
  await ask()
  await ask()
  const threads = await codex.calls('thread/start')
  const providers = threads.map(({ input }) => recordOf(input).modelProvider)
  assert.deepEqual(providers, ['openai-sockets', 'openai-https'])
})

test('a process that no longer reacts makes way for a new one', async () => {
  const { server, ask, pids } = await aServer([{ freeze: true }, { answer: 'fine' }])
  await assert.rejects(ask({ timeoutMs: 100 }), { code: 'APP_SERVER_TIMEOUT' })
  await vi.waitFor(() => assert.equal(server.alive, false), { timeout: 8000 })
  assert.equal(await ask(), 'fine')
  const [frozen] = await pids()
  await vi.waitFor(async () => assert.deepEqual(await commandsOfGroup(frozen), []), { timeout: 8000 })
})

test('a cancelled turn ends at once and is interrupted', async () => {
  const { codex, ask } = await aServer([{ delayMs: 9000 }])
  const abort = new AbortController()
  const turn = ask({ signal: abort.signal })
  await vi.waitFor(async () => assert.equal((await codex.calls('appServer')).length, 1))
  abort.abort()
  await assert.rejects(turn, { code: 'CHATGPT_CANCELLED' })
  await vi.waitFor(async () => assert.equal((await codex.calls('turn/interrupt')).length, 1))
  await assert.rejects(ask({ signal: abort.signal }), { code: 'CHATGPT_CANCELLED' })
})

test('a turn with other settings gets a new process, and nothing of a hanging one stays', async () => {
  const { ask, pids } = await aServer([{ hang: true }, { answer: 'fine' }])
  const stuck = ask()
  await vi.waitFor(async () => assert.equal((await pids()).length, 1))
  await new Promise((resolve) => setTimeout(resolve, 300))
  const restarted = ask({ args: [] })
  await assert.rejects(stuck, { code: 'APP_SERVER_DOWN' })
  assert.equal(await restarted, 'fine')
  const [first] = await pids()
  await vi.waitFor(async () => assert.deepEqual(await commandsOfGroup(first), []), { timeout: 8000 })
})

test('without work the process ends, and the next turn starts another', async () => {
  const { server, ask, pids } = await aServer([{ delayMs: 300 }, {}], { idleMs: 100 })
  // Longer than the idle time.
  await ask()
  await vi.waitFor(() => assert.equal(server.alive, false))
  await ask()
  assert.equal((await pids()).length, 2)
})

test('a program that never greets is given up', async () => {
  const { codex, ask } = await aServer([], { startTimeoutMs: 200 })
  await codex.behave({ stuck: 'app-server' })
  await assert.rejects(ask(), { code: 'APP_SERVER_TIMEOUT' })
  await assert.rejects(ask({ binary: '/nowhere/codex' }), { code: 'APP_SERVER_DOWN' })
})

test('the process takes the settings that no turn chooses for itself', () => {
  const kept = [
    '-c',
    'approval_policy="never"',
    '-c',
    'model_provider="openai"',
    '--enable',
    'image_generation',
  ]
  const dropped = ['-c', 'model_reasoning_effort="low"', '-c', 'service_tier="priority"', '-c', 'model="x"']
  const args = [
    'exec',
    '--model',
    'gpt-6-astra',
    ...dropped,
    '--sandbox',
    'read-only',
    ...kept,
    '--json',
    '-c',
  ]
  assert.deepEqual(appServerArgs(args), kept)
})
