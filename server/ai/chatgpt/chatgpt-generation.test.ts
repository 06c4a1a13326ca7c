import assert from 'node:assert/strict'
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { isImageLimitError } from '../../../src/models/ai/image-limit.ts'
import {
  type FakeCodexBehaviour,
  type FakeTurn,
  installFakeCodex,
} from '../../../tests/support/fake-codex.ts'
import { commandsOfGroup } from '../../../tests/support/process-list.ts'
import { resetNativeImageThrottle } from '../codex/codex-images.ts'
import { isDeclinedImage } from '../image-pool.ts'
import { createChatGPTCodex } from './chatgpt-runtime.ts'

afterEach(() => {
  resetNativeImageThrottle()
  vi.unstubAllEnvs()
})

/** A plan that is signed in, with a temporary folder of its own to look into. */
async function aSignedInPlan(
  behaviour: FakeCodexBehaviour,
  env: object = {},
  options: { statusTimeoutMs?: number } = {},
) {
  const data = await mkdtemp(join(tmpdir(), 'chatgpt-plan-'))
  onTestFinished(() => rm(data, { recursive: true, force: true }))
  const temporary = join(data, 'temporary')
  await mkdir(temporary)
  await mkdir(join(data, 'ai/codex-home'), { recursive: true })
  await writeFile(join(data, 'ai/codex-home/auth.json'), '{}')
  vi.stubEnv('TMPDIR', temporary)
  const codex = await installFakeCodex(join(data, 'program'), behaviour)
  const plan = createChatGPTCodex({
    data,
    root: data,
    ...options,
    env: { PATH: process.env.PATH, RADAREZ_CODEX_BIN: codex.binary, ...env },
  })
  const leftovers = async () => [
    ...(await readdir(temporary)),
    ...(await readdir(join(data, 'ai/native')).catch(() => [])),
  ]
  return { data, codex, plan, leftovers }
}

const cold = { RADAREZ_CODEX_WARM: '0' }
const png = 'data:image/png;base64,iVBORw0KGgo='

test('a computer too busy to say whether it is signed in sends nobody to sign in again', async () => {
  const { plan } = await aSignedInPlan({ stuck: 'login status' }, cold, { statusTimeoutMs: 300 })
  expect(await plan.generate({ prompt: 'Ideas' })).toMatchObject({ ok: true })
})

test('while ChatGPT is out of order, whoever asks hears so after one run', async () => {
  const unavailable = { error: 'unexpected status 503 Service Unavailable', httpStatusCode: 503 }
  const broken = { error: 'We’re currently experiencing high demand.', httpStatusCode: 500 }
  const { codex, plan } = await aSignedInPlan({ appServer: [unavailable, broken] })
  await assert.rejects(plan.generate({ prompt: 'Write' }), { code: 'CHATGPT_FAILED' })
  await assert.rejects(plan.generateImage({ prompt: 'A lake' }), { code: 'CHATGPT_FAILED' })
  assert.deepEqual(await codex.calls('exec'), [])
})

test('whoever ChatGPT turns away for their VPN or network hears so', async () => {
  const error = 'unexpected status 403 Forbidden: <!DOCTYPE html><title>Just a moment...</title>'
  const blocked = [{ error, httpStatusCode: 403 }]
  const { plan } = await aSignedInPlan({ appServer: blocked, exec: blocked })
  await assert.rejects(plan.generate({ prompt: 'Write' }), { code: 'CHATGPT_FAILED', message: /VPN/ })
})

test('without a network, whoever asks hears that it failed', async () => {
  const error = 'Connection failed: error sending request'
  const { plan } = await aSignedInPlan({ appServer: [{ offline: true, error }], exec: [{ error }] })
  await assert.rejects(plan.generate({ prompt: 'Write' }, { timeoutMs: 5000 }), { code: 'CHATGPT_FAILED' })
})

test('a subject that ChatGPT refuses to draw is known as one, and asked for once', async () => {
  // As the program tells the model, which repeats it.
  const reason = JSON.stringify({
    error: { message: 'Your request was rejected by the safety system.', code: 'moderation_blocked' },
  })
  const pictureError = `image generation failed: http 400 Bad Request: Some(${JSON.stringify(reason)})`
  const { codex, plan } = await aSignedInPlan({ appServer: [{ pictureError }] })
  const error = await plan.generateImage({ prompt: 'A fight' }).catch((failure) => failure)
  expect(error).toMatchObject({ code: 'CHATGPT_DECLINED', details: { recovery: 'topic' } })
  assert.ok(isDeclinedImage(error))
  assert.deepEqual(await codex.calls('exec'), [])
})

test('whoever signs out while AI works ends that work, which says what helps', async () => {
  const { codex, plan } = await aSignedInPlan({ appServer: [{ delayMs: 60_000 }] })
  const works = [plan.generate({ prompt: 'Write' }), plan.generateImage({ prompt: 'A lake' })]
  const ends = Promise.allSettled(works)
  await vi.waitFor(async () => assert.equal((await codex.calls('appServer')).length, 2))
  await plan.logout()
  const ended = { status: 'rejected', reason: { code: 'CHATGPT_NOT_SIGNED_IN' } }
  expect(await ends).toMatchObject([ended, ended])
})

test('what was begun before another account signs in is finished on the first one, and paid for once', async () => {
  const { codex, plan } = await aSignedInPlan({ email: 'ben@example.com', appServer: [{ delayMs: 3000 }] })
  const drawing = plan.generateImage({ prompt: 'A lake' })
  await vi.waitFor(async () => assert.equal((await codex.calls('appServer')).length, 1))
  await plan.startLogin('device')
  await vi.waitFor(async () => assert.equal((await plan.status()).login.status, 'signed-in'))
  await plan.generate({ prompt: 'Write' })
  await drawing
  const accounts = (await codex.calls()).filter(({ kind }) => kind === 'appServer' || kind === 'exec')
  expect(accounts.map(({ account }) => account)).toEqual([null, 'ben@example.com'])
})

test('an answer comes from the warm program, and from a run of its own when that one fails', async () => {
  const { codex, plan, leftovers } = await aSignedInPlan({
    appServer: [{ answer: 'Sure: ```json\n[1]\n```' }, { crash: true }],
  })
  const schema = { type: 'object', properties: { title: { type: 'string', maxLength: 90 } } }
  assert.deepEqual(await plan.generate({ prompt: 'Ideas', images: [png], effort: 'high' }), [1])
  assert.deepEqual(await plan.generate({ prompt: 'Ideas', images: ['/a.png'], responseSchema: schema }), {
    ok: true,
    from: 'exec',
  })

  const [turn, crashed] = await codex.calls('appServer')
  expect(turn?.input).toMatchObject({ model: 'gpt-6-astra', effort: 'medium' })
  // A plan refuses schemas that bound a text.
  const outputSchema = { type: 'object', properties: { title: { type: 'string' } } }
  expect(crashed?.input).toHaveProperty('outputSchema', outputSchema)
  const [run] = await codex.calls('exec')
  assert.match(String(run?.input), /^Answer only with the requested JSON\..*\n\nIdeas$/)
  assert.ok(!run?.args.join(' ').includes('Ideas'))
  assert.deepEqual(run?.args.slice(-3), ['--output-schema', join(String(run?.cwd), 'schema.json'), '-'])
  assert.equal(run?.args[run.args.indexOf('--image') + 2], '-c')
  assert.deepEqual(await leftovers(), [])
})

const routes: [string, object, { model: string; effort: string }][] = [
  ['a fast decision', { agentFast: true, effort: 'high' }, { model: 'gpt-6-luna', effort: 'low' }],
  [
    'a chosen route',
    { routed: true, model: 'gpt-6.1-sol', effort: 'high' },
    { model: 'gpt-6.1-sol', effort: 'high' },
  ],
  ['an easy task', { model: 'gpt-6.1-sol', effort: 'low' }, { model: 'gpt-6-astra', effort: 'low' }],
]
test('model and effort follow the kind of request', async () => {
  const { codex, plan } = await aSignedInPlan({})
  for (const [, request] of routes) await plan.generate({ prompt: 'x', ...request })
  const turns = await codex.calls('appServer')
  for (const [index, [what, , route]] of routes.entries())
    expect(turns[index]?.input, what).toMatchObject(route)
  await assert.rejects(plan.generate({ prompt: 'x', routed: true, model: 'gpt-9' }), {
    code: 'CHATGPT_MODEL_UNAVAILABLE',
  })
})

test('where the plan lacks the model that nobody chose, the smallest one answers', async () => {
  const { codex, plan } = await aSignedInPlan({ appServer: [{ error: 'model_not_found' }, {}] })
  expect(await plan.generate({ prompt: 'Ideas' })).toMatchObject({ ok: true })
  const turns = await codex.calls('appServer')
  expect(turns.map(({ input }) => input)).toMatchObject([{ model: 'gpt-6-astra' }, { model: 'gpt-6-luna' }])
})

const failures: [string, FakeTurn, object, object?][] = [
  [
    'a used-up plan',
    { error: 'usage limit, try again in 2 hours' },
    {
      code: 'CHATGPT_PLAN_LIMIT',
      details: { recovery: 'wait' },
      message: expect.stringMatching(/Versuche es (am \S+ )?ab \d\d:\d\d Uhr erneut/),
    },
  ],
  [
    'an expired sign-in',
    { error: 'your token has expired' },
    { code: 'CHATGPT_NOT_SIGNED_IN', details: { recovery: 'signin' } },
  ],
  ['an answer without JSON', { answer: 'I would rather not.' }, { code: 'CHATGPT_BAD_RESPONSE' }],
  ['a bare number', { answer: '7' }, { code: 'CHATGPT_BAD_RESPONSE' }],
  [
    'a refused model',
    { error: 'model_not_found' },
    { code: 'CHATGPT_MODEL_UNAVAILABLE', details: { recovery: 'settings' } },
  ],
]
const turns = failures.flatMap(([, turn]) => [turn, {}])
for (const [program, behaviour, env] of [
  ['the warm program', { appServer: turns }, {}],
  ['a run of its own', { exec: turns }, cold],
] as const) {
  test(`${program} tells each failure apart, and answers the next request`, async () => {
    const { codex, plan } = await aSignedInPlan(behaviour, env)
    for (const [what, , failure] of failures) {
      await expect(plan.generate({ prompt: 'x', routed: true }), what).rejects.toMatchObject(failure)
      expect(await plan.generate({ prompt: 'x' }), `after ${what}`).toMatchObject({ ok: true })
    }
    assert.equal((await codex.calls('appServer')).length, env === cold ? 0 : turns.length)
    assert.equal((await codex.calls('exec')).length, env === cold ? turns.length : 0)
  })
}

test('a tool that was not offered ends the run, whatever its name', async () => {
  const refused = { code: 'CHATGPT_BAD_RESPONSE', unexpectedTool: true }
  const warm = await aSignedInPlan({ appServer: [{ tool: 'imageView' }, { tool: 'laterInvention' }] })
  const single = await aSignedInPlan({ exec: [{ tool: 'web_search' }, { tool: 'later_invention' }] }, cold)
  for (const { plan } of [warm, warm, single, single]) {
    await expect(plan.generate({ prompt: 'x' })).rejects.toMatchObject(refused)
  }
  for (const env of [{}, cold]) {
    const turn = [{ tool: 'imageView' }]
    const { plan } = await aSignedInPlan({ appServer: turn, exec: turn }, env)
    await assert.rejects(plan.generateImage({ prompt: 'x' }), { code: 'CHATGPT_BAD_RESPONSE' })
  }
})

test('too many requests are tried once more after a pause', async () => {
  const limited = { error: 'rate_limit: too many requests' }
  const { codex, plan } = await aSignedInPlan({ appServer: [limited, {}, limited] })
  assert.deepEqual(await plan.generate({ prompt: 'x' }), { ok: true, from: 'app-server' })
  await assert.rejects(plan.generate({ prompt: 'x' }), { code: 'CHATGPT_RATE_LIMIT' })
  assert.equal((await codex.calls('appServer')).length, 4)
})

test('a hanging run is ended with everything that it started, and so is a cancelled one', async () => {
  const { codex, plan, leftovers } = await aSignedInPlan({ exec: [{ hang: true }] }, cold)
  const caller = new AbortController()
  const ended = Promise.all([
    assert.rejects(plan.generate({ prompt: 'x' }, { timeoutMs: 8000 }), { code: 'CHATGPT_TIMEOUT' }),
    assert.rejects(plan.generate({ prompt: 'x' }, caller), { code: 'CHATGPT_CANCELLED' }),
  ])
  await vi.waitFor(async () => assert.equal((await codex.calls('exec')).length, 2))
  caller.abort()
  await ended
  for (const { pid } of await codex.calls('exec')) assert.deepEqual(await commandsOfGroup(pid), [])
  assert.deepEqual(await leftovers(), [])
})

for (const stuck of ['--version', 'exec --help', 'initialize', 'thread/start']) {
  test(`whoever gives up on a program that is stuck at ${stuck} hears so at once`, async () => {
    const { codex, plan, leftovers } = await aSignedInPlan({ stuck })
    const caller = new AbortController()
    const answer = assert.rejects(plan.generate({ prompt: 'x' }, caller), { code: 'CHATGPT_CANCELLED' })
    await vi.waitFor(async () => assert.equal((await codex.calls(stuck)).length, 1))
    const start = Date.now()
    caller.abort()
    await answer
    assert.ok(Date.now() - start < 5000)
    assert.deepEqual(await leftovers(), [])
  })
}

test('a program that was replaced is noticed by the next request', async () => {
  const { codex, plan } = await aSignedInPlan({})
  await plan.generate({ prompt: 'x' })
  await codex.behave({ version: 'codex-cli 0.170.0' })
  await writeFile(codex.binary, `${await readFile(codex.binary, 'utf8')}\n`)
  await assert.rejects(plan.generate({ prompt: 'x' }), { code: 'CHATGPT_RUNTIME_INCOMPATIBLE' })
})

test('what no program could answer never reaches one', async () => {
  const { codex, plan } = await aSignedInPlan({})
  await assert.rejects(plan.generate({ prompt: ' ' }), { message: 'Prompt fehlt oder ist zu groß.' })
  await assert.rejects(plan.generate({ prompt: 'x', images: Array(13).fill(png) }), /Zu viele Bilder/)
  await assert.rejects(plan.generateImage({ prompt: '' }), { message: 'Ein Bildbrief fehlt.' })
  await assert.rejects(
    plan.generateImage({ prompt: 'x', referenceImage: '/a.png' }),
    /Ungültiges Referenzbild/,
  )
  assert.deepEqual(await codex.calls(), [])
  await assert.rejects(plan.generate({ prompt: 'x', images: ['a.png'] }), {
    message: 'Ungültiges Analysebild.',
  })
})

test('a picture is drawn on the chosen canvas, guided by its reference', async () => {
  const { codex, plan, leftovers } = await aSignedInPlan({})
  const orchestrator = { model: 'gpt-6-luna', effort: 'medium' } as const
  const picture = await plan.generateImage({
    prompt: 'A lake',
    referenceImage: png,
    size: '1024x1024',
    orchestrator,
  })
  expect(picture).toMatchObject({
    mime: 'image/png',
    model: 'chatgpt-image',
    timing: { exit: 'ok', ...orchestrator },
  })
  await plan.generateImage({ prompt: 'A star', background: 'transparent' })
  const turns = await codex.calls('appServer')
  const [[lake, reference], [star]] = turns.map(({ input }) => Object(input).input)
  assert.match(lake.text, /supplied reference image.*"A lake\\nCanvas: square 1024x1024\."$/)
  assert.match(reference.path, /reference\.png$/)
  assert.match(star.text, /isolated sticker.*"A star\\nCanvas: portrait 1024x1536\."$/)
  // Texts don't end the program that is kept for pictures, nor does it take over theirs.
  await plan.generate({ prompt: 'Ideas' })
  await plan.generateImage({ prompt: 'A star' })
  const programs = await codex.calls('app-server')
  assert.deepEqual(
    programs.map(({ env }) => env.CODEX_EXEC_SERVER_URL),
    ['none', 'none'],
  )
  assert.deepEqual(await leftovers(), [])
})

test('a refused picture says when the next one may succeed, and a slow one that fewer may help', async () => {
  const { plan } = await aSignedInPlan({
    appServer: [{ error: 'usage limit, try again in 2 hours' }, { delayMs: 9000 }],
  })
  const refusal = await plan.generateImage({ prompt: 'x' }).catch((error) => error)
  expect(refusal).toMatchObject({ code: 'CHATGPT_PLAN_LIMIT', timing: { exit: 'error' } })
  const limit = isImageLimitError(refusal)
  expect(limit).toMatchObject({
    limited: true,
    kind: 'plan',
    provider: 'chatgpt',
    retryAfter: expect.any(String),
  })
  const slow = { code: 'CHATGPT_TIMEOUT', timedOut: true, timing: { exit: 'timeout' } }
  await expect(plan.generateImage({ prompt: 'x' }, { timeoutMs: 1500 })).rejects.toMatchObject(slow)
})
