import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readdir, readFile, realpath, rm, symlink, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import { type FakeTurn, installFakeCodex } from '../../../tests/support/fake-codex.ts'
import { commandsOfGroup } from '../../../tests/support/process-list.ts'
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

async function aStudio(...exec: FakeTurn[]) {
  const data = await aFolder()
  const codexHome = join(data, 'home')
  const codex = await installFakeCodex(join(data, 'program'), { exec })
  const env = { PATH: process.env.PATH, CODEX_HOME: codexHome }
  const draw = (options: Partial<Parameters<typeof generateNativeImage>[0]> = {}) =>
    generateNativeImage({ prompt: 'A lake', data, binary: codex.binary, env, codexHome, ...options })
  const files = async (folder: string) => (await readdir(join(data, folder)).catch(() => [])).length
  return { codex, data, draw, files }
}

for (const saves of ['home', 'run'] as const) {
  test(`a picture saved in the ${saves} folder is read, and nothing of the run stays`, async () => {
    const { codex, draw, files } = await aStudio({ saves, events: ['noise'] })
    const { bytes, mime, timing } = await draw({ prompt: 'Say "hi"' })
    assert.equal(mime, 'image/png')
    assert.ok(bytes.length > 60)
    expect(timing).toMatchObject({ model: 'gpt-6-astra', effort: 'low', exit: 'ok', retryNotices: 0 })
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
  [
    'a lost connection',
    { events: [{ type: 'error', message: 'Reconnecting... 5/5' }] },
    { code: 'CODEX_IMAGE_FAILED' },
    8,
  ],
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

test('a hanging run is ended with all its processes when it stalls, takes too long or is cancelled', async () => {
  const interruptions = [
    { options: { stallMs: 2500 }, failure: { code: 'CODEX_IMAGE_STALL', timing: { exit: 'stall' } } },
    { options: { timeoutMs: 2500 }, failure: { code: 'CODEX_IMAGE_TIMEOUT', timing: { exit: 'timeout' } } },
    {
      options: { signal: AbortSignal.timeout(3000) },
      failure: { message: 'Native Bildgenerierung abgebrochen.' },
    },
  ]
  const studios = await Promise.all(interruptions.map(() => aStudio({ hang: true })))
  const runs = interruptions.map(async ({ options, failure }, index) => {
    const { codex, draw } = studios[index]!
    await expect(draw(options)).rejects.toMatchObject(failure)
    const [run] = await codex.calls('exec')
    assert.ok(run)
    assert.deepEqual(await commandsOfGroup(run.pid), [])
  })
  await Promise.all(runs)
  assert.equal(await studios[2]?.files('ai/native'), 0)
})

test('a run that has begun is given its time', async () => {
  const { draw } = await aStudio({ delayMs: 2200 })
  assert.equal((await draw({ stallMs: 2000 })).timing.exit, 'ok')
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
  await utimes(workFolder, 1, 1)
  await removeAbandonedRuns(data)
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
