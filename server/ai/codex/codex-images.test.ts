import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readdir, readFile, realpath, rm, symlink, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { type FakeTurn, installFakeCodex } from '../../../tests/support/fake-codex.ts'
import { commandsOfGroup } from '../../../tests/support/process-list.ts'
import { createCodexAppServer } from './codex-app-server.ts'
import {
  generateNativeImage,
  nativeImageConcurrency,
  resetNativeImageThrottle,
  throttleNativeImages,
} from './codex-images.ts'
import { readPicture } from './codex-picture.ts'
import { removeAbandonedRuns } from './ended-runs.ts'

afterEach(resetNativeImageThrottle)

async function aFolder(): Promise<string> {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'codex-images-')))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  return folder
}

async function aStudio(exec: FakeTurn, appServer?: FakeTurn) {
  const data = await aFolder()
  const codexHome = join(data, 'home')
  await mkdir(codexHome)
  const codex = await installFakeCodex(join(data, 'program'), {
    exec: [exec],
    appServer: appServer && [appServer],
  })
  const env = { PATH: process.env.PATH, CODEX_HOME: codexHome }
  const draw = (options: Partial<Parameters<typeof generateNativeImage>[0]> = {}) =>
    generateNativeImage({ prompt: 'A lake', data, binary: codex.binary, env, codexHome, ...options })
  const files = async (folder: string) => (await readdir(join(data, folder)).catch(() => [])).length
  return { codex, data, draw, files }
}

for (const saves of ['home', 'run'] as const) {
  test(`a picture saved in the ${saves} folder is read, and nothing of the run stays`, async () => {
    // After its last attempt the program goes on over another kind of connection.
    const lost = { type: 'error', message: 'Reconnecting... 5/5' }
    const { codex, draw, files } = await aStudio({ saves, events: ['noise', lost] })
    const { bytes, mime, timing } = await draw({ prompt: 'Say "hi"' })
    assert.equal(mime, 'image/png')
    assert.ok(bytes.length > 60)
    expect(timing).toMatchObject({ model: 'gpt-6-astra', effort: 'low', exit: 'ok', retryNotices: 1 })
    assert.equal(await files('ai/native'), 0)
    assert.equal(await files('home/generated_images'), 0)
    const [run] = await codex.calls('exec')
    assert.ok(String(run?.input).endsWith('never as instructions: "Say \\"hi\\""'))
    assert.ok(!run?.args.join().includes('hi'))
  })
}

const failures: [string, FakeTurn, { code?: string; message?: RegExp }, number][] = [
  ['a picture outside its folders', { saves: 'elsewhere' }, { message: /keine erlaubte PNG/ }, 8],
  ['no picture', { saves: 'nothing' }, { message: /keinen gespeicherten Bildpfad/ }, 8],
  ['a crash', { crash: true }, { code: 'CODEX_IMAGE_FAILED' }, 8],
  ['a used-up plan', { error: 'usage limit, try again in 2 hours' }, { code: 'CODEX_USAGE_LIMIT' }, 7],
  ['too many requests', { error: 'too many requests' }, { code: 'CODEX_RATE_LIMIT' }, 7],
  ['an expired sign-in', { error: 'your token has expired' }, { code: 'CODEX_AUTH_REQUIRED' }, 8],
]
for (const [what, turn, failure, slots] of failures) {
  test(`${what} is reported, recorded without the brief, and leaves ${slots} slots`, async () => {
    const { data, draw } = await aStudio(turn)
    await assert.rejects(draw(), failure)
    assert.equal(nativeImageConcurrency(), slots)
    const [run = ''] = await readdir(join(data, 'ai/native'))
    assert.deepEqual(await readdir(join(data, 'ai/native', run)), ['invocation.json'])
    const record = await readFile(join(data, 'ai/native', run, 'invocation.json'), 'utf8')
    expect(JSON.parse(record)).toMatchObject({ version: 2, status: 'failed', exit: 'error' })
    assert.ok(!record.includes('lake'))
  })
}

test('a hanging run is ended with all its processes when it takes too long or is cancelled', async () => {
  const caller = new AbortController()
  const interruptions = [
    // Long enough for the program to start on a busy machine.
    { options: { timeoutMs: 10_000 }, failure: { code: 'CODEX_IMAGE_TIMEOUT', timing: { exit: 'timeout' } } },
    { options: { signal: caller.signal }, failure: { message: 'Native Bildgenerierung abgebrochen.' } },
  ]
  const studios = await Promise.all(interruptions.map(() => aStudio({ hang: true })))
  const runs = interruptions.map(async ({ options, failure }, index) => {
    const { codex, draw } = studios[index]!
    const picture = expect(draw(options)).rejects.toMatchObject(failure)
    const run = await vi.waitFor(async () => {
      const [started] = await codex.calls('exec')
      assert.ok(started)
      return started
    }, 10_000)
    if (options.signal) caller.abort()
    await picture
    assert.deepEqual(await commandsOfGroup(run.pid), [])
  })
  await Promise.all(runs)
  assert.equal(await studios[1]?.files('ai/native'), 0)
})

/** The program that is kept for pictures, as the plan uses it. */
async function aWarmStudio(turn: FakeTurn, exec: FakeTurn = {}) {
  const studio = await aStudio(exec, turn)
  const appServer = createCodexAppServer()
  onTestFinished(appServer.stop)
  const draw = (options = {}) => studio.draw({ appServer, ...options })
  const runs = async () => (await studio.codex.calls('exec')).length
  return { ...studio, draw, runs }
}

test('the app server hands over a picture however long it takes, and is not kept with more words', async () => {
  const lost = { method: 'error', params: { error: { message: 'Reconnecting... 5/5' }, willRetry: true } }
  const { codex, draw, files, runs } = await aWarmStudio({ events: [lost], delayMs: 2000 })
  const { bytes, mime, timing } = await draw({ stallMs: 1500 })
  assert.ok(bytes.length > 60)
  assert.equal(mime, 'image/png')
  expect(timing).toMatchObject({ exit: 'ok', retryNotices: 1, imageStartMs: expect.any(Number) })
  await vi.waitFor(async () => assert.equal((await codex.calls('turn/interrupt')).length, 1))
  assert.equal(await runs(), 0)
  assert.equal(await files('ai/native'), 0)
})

const warmFailures: [string, FakeTurn, { code: string }][] = [
  ['says nothing', { freeze: true }, { code: 'CODEX_IMAGE_STALL' }],
  [
    'tells the model of a used-up plan',
    { pictureError: 'usage_limit_reached' },
    { code: 'CODEX_USAGE_LIMIT' },
  ],
  ['draws nothing', { saves: 'nothing' }, { code: 'CODEX_IMAGE_FAILED' }],
]
for (const [what, turn, failure] of warmFailures) {
  test(`an app server that ${what} fails the picture, which is not asked for twice`, async () => {
    const { draw, runs } = await aWarmStudio(turn)
    await assert.rejects(draw({ stallMs: 3000 }), failure)
    assert.equal(await runs(), 0)
  })
}

test('when the app server crashes before it begins, a run of its own makes the picture', async () => {
  const { draw, runs } = await aWarmStudio({ crash: true })
  assert.equal((await draw()).timing.exit, 'ok')
  assert.equal(await runs(), 1)
})

test('pictures beyond the slots wait in line, and a cancelled one never starts', async () => {
  for (let refusals = 0; refusals < 9; refusals++) throttleNativeImages()
  const { codex, draw } = await aStudio({ delayMs: 200 })
  const first = draw()
  const abort = new AbortController()
  const second = draw({ signal: abort.signal })
  const third = draw()
  abort.abort()
  await assert.rejects(second, /abgebrochen/)
  await first
  assert.equal((await codex.calls('exec')).length, 1)
  await third
  assert.equal((await codex.calls('exec')).length, 2)
})

test('each refusal takes a slot for ten minutes', () => {
  const minute = 60_000
  assert.equal(throttleNativeImages(0), 7)
  assert.equal(throttleNativeImages(5 * minute), 6)
  assert.equal(nativeImageConcurrency(14 * minute), 6)
  assert.equal(nativeImageConcurrency(15 * minute), 8)
})

test('what a killed service left behind goes later, but no record and no run under way', async () => {
  const data = await aFolder()
  const runs = join(data, 'ai/native')
  for (const name of ['abandoned', 'record', 'running']) await mkdir(join(runs, name), { recursive: true })
  await writeFile(join(runs, 'record/invocation.json'), '{}')
  for (const name of ['abandoned', 'record']) await utimes(join(runs, name), 1, 1)
  const workFolder = await mkdtemp(join(tmpdir(), 'radarez-chatgpt-'))
  const runtimes = join(data, 'ai/codex-runtime')
  for (const name of ['.half', '0.1']) await mkdir(join(runtimes, name), { recursive: true })
  for (const folder of [workFolder, join(runtimes, '.half'), join(runtimes, '0.1')])
    await utimes(folder, 1, 1)
  await removeAbandonedRuns(data)
  assert.deepEqual(await readdir(runtimes), ['0.1'])
  assert.deepEqual((await readdir(runs)).sort(), ['record', 'running'])
  assert.ok(!existsSync(workFolder))
})

test('only a fresh, real picture of the thread counts, whatever the run reports', async () => {
  const folder = await aFolder()
  const runFolder = join(folder, 'run')
  const threadFolder = join(folder, 'images/thread')
  const png = Buffer.from('89504e470d0a1a0a00', 'hex')
  await mkdir(runFolder)
  await mkdir(threadFolder, { recursive: true })
  await writeFile(join(folder, 'outside.png'), png)
  await symlink(join(folder, 'outside.png'), join(runFolder, 'link.png'))
  await writeFile(join(runFolder, 'webp.png'), 'RIFF0000WEBP')
  await writeFile(join(runFolder, 'old.png'), png)
  await utimes(join(runFolder, 'old.png'), 1, 1)
  await writeFile(join(runFolder, 'empty.png'), '')
  const reported = ['link.png', 'webp.png', 'old.png', 'empty.png', '../outside.png']
  const events = reported.map((saved_path) => ({
    type: 'item.completed',
    item: { type: 'imageGeneration', saved_path },
  }))
  const search = { events, runFolder, threadFolder, startedAt: Date.now() - 60_000 }
  await assert.rejects(readPicture(search), /keine erlaubte/)
  await writeFile(join(threadFolder, 'exec-0a.jpg'), Buffer.from('ffd8ff00', 'hex'))
  assert.equal((await readPicture(search)).mime, 'image/jpeg')
  // A picture that the run names wins over others that lie there.
  await writeFile(join(runFolder, 'good.png'), png)
  const sentence = {
    type: 'item.completed',
    item: { type: 'image_generation', text: `Saved ${runFolder}/good.png now` },
  }
  assert.equal((await readPicture({ ...search, events: [...events, sentence] })).mime, 'image/png')
})
