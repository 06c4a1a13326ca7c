import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, mkdtemp, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test, vi } from 'vitest'
import { LOST_SIGN_IN } from '../../../tests/support/ai-answers.ts'
import { type FakeCodexBehaviour, installFakeCodex } from '../../../tests/support/fake-codex.ts'
import { commandsOfGroup } from '../../../tests/support/process-list.ts'
import { createChatGPTCodex } from './chatgpt-runtime.ts'
import { readSignInPage } from './chatgpt-sign-in.ts'

const target = `${process.arch === 'x64' ? 'x86_64' : 'aarch64'}-${process.platform === 'linux' ? 'unknown-linux-musl' : 'apple-darwin'}`

async function aPlan(
  behaviour: FakeCodexBehaviour = {},
  options: { env?: object; digests?: Record<string, string>; loginTimeoutMs?: number } = {},
) {
  const data = await mkdtemp(join(tmpdir(), 'chatgpt-plan-'))
  onTestFinished(() => rm(data, { recursive: true, force: true }))
  const codex = await installFakeCodex(join(data, 'program'), behaviour)
  const told: string[] = []
  const plan = createChatGPTCodex({
    data,
    root: data,
    onSignedIn: () => told.push('in'),
    onSignedOut() {
      told.push('out')
      throw new Error('The settings are locked.')
    },
    ...options,
    env: { PATH: process.env.PATH, RADAREZ_CODEX_BIN: codex.binary, ...options.env },
  })
  const loginStatus = async () => (await plan.status()).login.status
  const reaches = (status: string) => vi.waitFor(async () => assert.equal(await loginStatus(), status), 8000)
  return { data, codex, plan, told, reaches }
}

test('a sign-in shows its page and code, and ends with the account', async () => {
  const { data, codex, plan, told, reaches } = await aPlan(
    { login: 'waits' },
    {
      env: { OPENAI_API_KEY: 'sk-mine', CODEX_HOME: '/home/me/.codex', RADAREZ_DESKTOP_NONCE: 'nonce' },
    },
  )
  expect(await plan.status()).toMatchObject({ available: true, signedIn: false, method: null, error: null })
  // Two quick clicks are one sign-in.
  await Promise.all([plan.startLogin('device'), plan.startLogin('device')])
  await reaches('waiting')
  const { login } = await plan.status()
  expect(login).toMatchObject({
    url: 'https://auth.openai.com/codex/device',
    code: 'QX7B-9KD2M',
    mode: 'device',
  })
  assert.equal(Date.parse(login.expiresAt!) - Date.parse(login.startedAt!), 600_000)

  await codex.behave({})
  await reaches('signed-in')
  const status = await plan.status()
  expect(status).toMatchObject({
    signedIn: true,
    method: 'chatgpt',
    planLabel: 'Plus',
    email: 'mia@example.com',
  })
  expect(status.login).toMatchObject({ url: null, code: null, error: null })
  assert.ok(!JSON.stringify(status).includes('secret'))
  assert.deepEqual(told, ['in'])

  const [run, ...others] = await codex.calls('login')
  assert.equal(others.length, 0)
  const home = join(data, 'ai/codex-home')
  expect(run?.env).toMatchObject({ HOME: home, CODEX_HOME: home, NO_COLOR: '1' })
  assert.ok(!/sk-mine|nonce/.test(JSON.stringify(run?.env)))
  assert.deepEqual(run?.args, [
    ...['login', '-c', 'cli_auth_credentials_store="file"', '-c', 'forced_login_method="chatgpt"'],
    '--device-auth',
  ])
  assert.equal((await stat(home)).mode & 0o777, 0o700)
  assert.match(await readFile(join(home, 'config.toml'), 'utf8'), /^forced_login_method = "chatgpt"$/m)

  // A hook that fails doesn't keep anyone signed in.
  const log = vi.spyOn(console, 'error').mockReturnValue()
  expect(await plan.logout()).toMatchObject({ signedIn: false, email: null, login: { status: 'idle' } })
  assert.deepEqual(told, ['in', 'out'])
  assert.equal(log.mock.calls.length, 1)
  log.mockRestore()
})

test('whoever signs in next gets answers of their own account', async () => {
  const { codex, plan, reaches } = await aPlan()
  const log = vi.spyOn(console, 'error').mockReturnValue()
  for (const programs of [1, 2]) {
    await plan.startLogin('browser')
    await reaches('signed-in')
    await plan.generate({ prompt: 'x' })
    await plan.generate({ prompt: 'x' })
    assert.equal((await codex.calls('app-server')).length, programs)
    await plan.logout()
  }
  log.mockRestore()
})

test('the sign-in is looked at once a minute, and at once when its file changes', async () => {
  const { data, codex, plan } = await aPlan()
  const checks = async () => (await codex.calls('login status')).length
  await Promise.all([plan.status(), plan.status()])
  assert.equal((await plan.status()).cached, true)
  assert.equal(await checks(), 1)
  assert.deepEqual(await plan.quickStatus(), { available: true, signedIn: false })
  await writeFile(join(data, 'ai/codex-home/auth.json'), 'not json')
  assert.deepEqual(await plan.quickStatus(), { available: true, signedIn: true, plan: null })
  expect(await plan.status()).toMatchObject({ signedIn: true, plan: null, email: null })
  await plan.status({ force: true })
  assert.equal(await checks(), 3)
})

test('a change of the sign-in route cancels the first and starts the other', async () => {
  const { codex, plan, reaches } = await aPlan({ login: 'hangs' })
  await plan.startLogin('device')
  await reaches('waiting')
  await codex.behave({})
  expect(await plan.cancelLogin()).toMatchObject({ status: 'cancelled', url: null, code: null })
  expect(await plan.startLogin('browser')).toMatchObject({ status: 'starting', mode: 'browser' })
  await reaches('signed-in')
  const [first, second] = await codex.calls('login')
  assert.ok(first && second)
  assert.deepEqual(await commandsOfGroup(first.pid), [])
})

test('a cancel that comes a moment after the sign-in leaves it connected, and its tasks follow', async () => {
  const { data, plan, told, reaches } = await aPlan({ login: 'waits' })
  await plan.startLogin('device')
  await reaches('waiting')
  await writeFile(join(data, 'ai/codex-home/auth.json'), 'not json')
  await plan.cancelLogin()
  await reaches('signed-in')
  expect([(await plan.status()).signedIn, told]).toEqual([true, ['in']])
})

test('whoever cancels a sign-in just as it worked, and starts another at once, is signed in without it', async () => {
  const { codex, data, plan, told, reaches } = await aPlan({ login: 'waits' })
  await plan.startLogin('device')
  await reaches('waiting')
  await writeFile(join(data, 'ai/codex-home/auth.json'), 'not json')
  await plan.cancelLogin()
  expect(await plan.startLogin('browser')).toMatchObject({ status: 'signed-in' })
  expect([told, await codex.calls('login')]).toEqual([['in'], [expect.anything()]])
})

test('a sign-in that nobody finishes times out, and one that fails says so', async () => {
  const { codex, plan, told, reaches } = await aPlan({ login: 'waits' }, { loginTimeoutMs: 2500 })
  await plan.startLogin('device')
  await reaches('timeout')
  assert.equal((await plan.status()).login.error, 'CHATGPT_LOGIN_TIMEOUT')
  await codex.behave({ login: 'fails' })
  await plan.startLogin('device')
  await reaches('failed')
  assert.equal((await plan.status()).login.error, 'CHATGPT_LOGIN_FAILED')
  assert.deepEqual(told, [])
})

test('an API key of the program is no sign-in', async () => {
  const { plan } = await aPlan({ apiKey: true })
  expect(await plan.status()).toMatchObject({ signedIn: false, method: 'api-key' })
})

test('a sign-out that did not happen says so, and the free plan is asked for no picture', async () => {
  const { codex, plan, told, reaches } = await aPlan({ plan: 'free' })
  await plan.startLogin('device')
  await reaches('signed-in')
  await assert.rejects(plan.generateImage({ prompt: 'A lake' }), { code: 'CHATGPT_PLAN_WITHOUT_PICTURES' })
  assert.equal((await codex.calls('appServer')).length, 0)
  expect(await plan.generate({ prompt: 'x' })).toMatchObject({ ok: true })

  await codex.behave({ staysSignedIn: true })
  await assert.rejects(plan.logout(), { code: 'CHATGPT_LOGOUT_FAILED' })
  expect([(await plan.status()).signedIn, told]).toEqual([true, ['in']])
  await codex.behave({})
  expect(await plan.logout()).toMatchObject({ signedIn: false })
})

test('a Go account writes and draws with the one model that it has', async () => {
  const { plan, reaches } = await aPlan({ plan: 'go' })
  await plan.startLogin('device')
  await reaches('signed-in')
  const orchestrator = { model: 'gpt-6-astra', effort: 'low' } as const
  const sol = { routed: true, model: 'gpt-6.1-sol', effort: 'low' } as const
  expect(await plan.generate({ prompt: 'x', ...sol })).toMatchObject({ ok: true })
  expect(await plan.generateImage({ prompt: 'A lake', orchestrator })).toMatchObject({ mime: 'image/png' })
})

test('a program that goes missing under a sign-in is known as soon as somebody needs it', async () => {
  const { codex, plan, reaches } = await aPlan()
  await plan.startLogin('device')
  await reaches('signed-in')
  await rm(codex.binary)
  await assert.rejects(plan.generate({ prompt: 'Write' }), { code: 'CHATGPT_BINARY_MISSING' })
  expect(await plan.status()).toMatchObject({ available: false, signedIn: false })
})

test('a missing program and one of another version are told apart', async () => {
  const missing = await aPlan({}, { env: { RADAREZ_CODEX_BIN: '/nowhere/codex' } })
  expect(await missing.plan.status()).toMatchObject({ available: false, error: 'CHATGPT_BINARY_MISSING' })
  assert.deepEqual(await missing.plan.quickStatus(), { available: false, signedIn: false })
  await assert.rejects(missing.plan.startLogin('device'), { code: 'CHATGPT_BINARY_MISSING' })
  await assert.rejects(missing.plan.logout(), { code: 'CHATGPT_BINARY_MISSING' })

  const { codex, plan } = await aPlan({ version: 'codex-cli 0.150.0' })
  const incompatible = { available: false, error: 'CHATGPT_RUNTIME_INCOMPATIBLE' }
  expect(await plan.status()).toMatchObject(incompatible)
  // The file counts, not what it would say now.
  await codex.behave({})
  expect(await plan.status()).toMatchObject(incompatible)
  await utimes(codex.binary, 1, 1)
  expect(await plan.status()).toMatchObject({ available: true, error: null })
})

test('a program that a busy computer starts too slowly is not missing, and signs in with the next try', async () => {
  const { codex, plan, reaches } = await aPlan({ stuck: '--version' })
  expect(await plan.status()).toMatchObject({ available: true, signedIn: false })
  await codex.behave({})
  await plan.startLogin('device')
  await reaches('signed-in')
})

/** What npm and its registry do, for a package that holds the stand-in. */
async function aPackage(folder: string, binary: string) {
  const program = join(folder, 'package/vendor', target, 'bin/codex')
  await mkdir(dirname(program), { recursive: true })
  await writeFile(program, await readFile(binary), { mode: 0o755 })
  const archive = join(folder, 'codex.tgz')
  await promisify(execFile)('tar', ['-czf', archive, '-C', folder, 'package'])
  const bytes = await readFile(archive)
  let loads = 0
  const server = createServer((_request, response) => {
    loads += 1
    response.setHeader('Content-Length', bytes.length).write(bytes.subarray(0, 300))
    setTimeout(() => response.end(bytes.subarray(300)), 1500)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const address = `http://127.0.0.1:${Object(server.address()).port}/codex.tgz`
  await writeFile(join(folder, 'npm'), `#!/bin/sh\necho ${address}\n`, { mode: 0o755 })
  const digest = `sha512-${createHash('sha512').update(bytes).digest('base64')}`
  return { digest, loads: () => loads }
}

test('the first sign-in loads the program, says how far it is, and keeps nothing that is damaged; then the plan answers', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'codex-package-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const codex = await installFakeCodex(join(folder, 'program'))
  const { digest } = await aPackage(folder, codex.binary)
  const log = vi.spyOn(console, 'error').mockReturnValue()
  for (const [expected, status] of [
    ['sha512-other', 'failed'],
    [digest, 'signed-in'],
  ] as const) {
    const env = { RADAREZ_CODEX_BIN: '', PATH: `${folder}:${process.env.PATH}` }
    const digests = { [`${process.platform}-${process.arch}`]: expected }
    const { data, plan, reaches } = await aPlan({}, { env, digests })
    expect(await plan.status()).toMatchObject({ available: true, signedIn: false, error: null })
    assert.deepEqual(await plan.quickStatus(), { available: true, signedIn: false })
    await assert.rejects(plan.generate({ prompt: 'x' }), { code: 'CHATGPT_NOT_SIGNED_IN' })
    expect(await plan.startLogin('device')).toMatchObject({ status: 'starting' })
    await vi.waitFor(async () => assert.ok((await plan.status()).login.progress), 5000)
    await reaches(status)
    const kept = await readdir(join(data, 'ai/codex-runtime'))
    assert.deepEqual(kept, status === 'failed' ? [] : ['0.162.1'])
    if (status === 'signed-in') expect(await plan.generate({ prompt: 'x' })).toMatchObject({ ok: true })
  }
  log.mockRestore()
})

test('what was asked before a sign-in was lost, or before a new one, says nothing of it', async () => {
  const lost = { error: LOST_SIGN_IN }
  const { codex, plan, reaches } = await aPlan({ appServer: [{ delayMs: 1500 }, lost, {}, {}], exec: [lost] })
  const ask = async () => {
    const turns = async () => (await codex.calls('appServer')).length
    const before = await turns()
    const answer = plan.generate({ prompt: 'x' }).then(
      () => 'good',
      ({ code }) => code,
    )
    await vi.waitFor(async () => assert.equal(await turns(), before + 1), 8000)
    return { answer }
  }
  await plan.startLogin('device')
  await reaches('signed-in')
  const early = await ask()
  assert.equal(await (await ask()).answer, 'CHATGPT_NOT_SIGNED_IN')
  assert.equal(await early.answer, 'good')
  assert.equal((await plan.status()).signedIn, false)
  assert.equal(await (await ask()).answer, 'good')
  assert.equal((await plan.status()).signedIn, true)

  await codex.behave({ appServer: [{ ...lost, delayMs: 3000 }], exec: [lost] })
  const late = await ask()
  await codex.behave({ email: 'new@example.com' })
  await plan.startLogin('device')
  await vi.waitFor(async () => assert.equal((await plan.status()).email, 'new@example.com'), 8000)
  assert.equal(await late.answer, 'CHATGPT_NOT_SIGNED_IN')
  assert.equal((await plan.status()).signedIn, true)
})

test('a program that found no room is not loaded again', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'codex-package-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const codex = await installFakeCodex(join(folder, 'program'))
  const { digest, loads } = await aPackage(folder, codex.binary)
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const env = { RADAREZ_CODEX_BIN: '', PATH: `${folder}:${process.env.PATH}` }
  const { plan, reaches } = await aPlan(
    {},
    { env, digests: { [`${process.platform}-${process.arch}`]: digest } },
  )
  await writeFile(join(folder, 'tar'), '#!/bin/sh\nexit 2\n', { mode: 0o755 })
  await plan.startLogin('device')
  await reaches('failed')
  await rm(join(folder, 'tar'))
  await plan.startLogin('device')
  await reaches('signed-in')
  assert.equal(loads(), 1)
  log.mockRestore()
})

test('the program that is shipped brings its own tools', async () => {
  const { data, codex, plan } = await aPlan({}, { env: { RADAREZ_CODEX_BIN: '' } })
  const vendor = join(data, 'resources/codex-runtime/vendor', target)
  await mkdir(join(vendor, 'bin'), { recursive: true })
  await writeFile(join(vendor, 'bin/codex'), await readFile(codex.binary), { mode: 0o755 })
  expect(await plan.status()).toMatchObject({ available: true, source: 'bundled' })
  assert.ok((await codex.calls())[0]?.env.PATH?.startsWith(`${join(vendor, 'codex-path')}:`))
})

test('only the pages of the sign-in are offered', () => {
  const says = (text: string) => readSignInPage(text)
  assert.equal(
    says('See https://auth.openai.com.evil.example/x or https://chatgpt.com/auth).').url,
    'https://chatgpt.com/auth',
  )
  assert.deepEqual(says('http://localhost:1455 https://example.com/ABCD-EFGH'), { url: null, code: null })
})
