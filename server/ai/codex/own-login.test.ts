import assert from 'node:assert/strict'
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { StructuredTaskModule } from '../../../src/models/ai/structured-task.ts'
import { AppError } from '../../../src/models/core/app-error.ts'
import { isRecord } from '../../../src/models/core/json.ts'
import { type FakeTurn, installFakeCodex } from '../../../tests/support/fake-codex.ts'
import { createOwnLogin } from './own-login.ts'
import { createOwnLoginImages, requireImageSubscription } from './own-login-images.ts'
import { createOwnLoginRuns } from './own-login-runs.ts'

async function aMac(...exec: FakeTurn[]) {
  const data = await mkdtemp(join(tmpdir(), 'own-login-'))
  onTestFinished(() => rm(data, { recursive: true, force: true }))
  const codex = await installFakeCodex(data, { exec })
  await writeFile(join(data, 'auth.json'), '{}')
  // Found by its name, as any installed program.
  const env = { PATH: `${data}:${process.env.PATH}`, CODEX_HOME: data, OPENAI_API_KEY: 'sk-mine' }
  const login = createOwnLogin(env)
  const generate = createOwnLoginRuns({ data, env, login, modules: [template] })
  const records = async (folder: string) => {
    const names = await readdir(join(data, 'ai', folder)).catch(() => [])
    return Promise.all(names.map((name) => readFile(join(data, 'ai', folder, name), 'utf8')))
  }
  return { data, codex, env, login, generate, records }
}

const template: StructuredTaskModule = ({ task }) =>
  task === 'reference'
    ? {
        prompt: 'Read the template.',
        schema: { type: 'object' },
        validate(answer) {
          if (isRecord(answer) && answer.focal) return answer
          throw new AppError('No focal point.')
        },
      }
    : null

const slides = [
  { title: 'One', body: '' },
  { title: 'Two', body: '' },
]

test('slides are written on the own sign-in, without the keys of the user', async () => {
  const { codex, login, generate } = await aMac({ answer: JSON.stringify({ slides }) })
  assert.deepEqual(await generate({ slideCount: 2, brand: 'Mia' }), {
    slides,
    engine: 'codex',
    model: 'gpt-6-astra',
  })
  const [run] = await codex.calls('exec')
  assert.match(String(run?.input), /\{"slideCount":2,"brand":"Mia"\}$/)
  assert.equal(run?.env.OPENAI_API_KEY, undefined)
  for (const tool of ['shell_tool', 'view_image']) assert.ok(run?.args.includes(`features.${tool}=false`))
  assert.equal(run?.env.CODEX_EXEC_SERVER_URL, 'none')
  assert.equal((await login.cachedCodexStatus()).cached, true)
  assert.equal((await codex.calls('login status')).length, 1)
  await assert.rejects(generate({ slideCount: 3 }), /keinen gültigen Entwurf/)
})

test('a template that was read with a mistake is put right once', async () => {
  const { codex, generate, records } = await aMac(
    { answer: '{"imageFocal":"centre"}' },
    { answer: '{"focal":1}' },
  )
  expect(await generate({ task: 'reference' }, { images: ['/a.png'] })).toMatchObject({ focal: 1 })
  const [, correction] = await codex.calls('exec')
  assert.match(
    String(correction?.input),
    /Validation error: "No focal point\."\. Candidate: \{"imageFocal":"center"\}/,
  )
  assert.equal((await records('reference-candidates')).length, 2)
})

test('a failure is recorded without keys and tokens', async () => {
  const error =
    'usage limit for OPENAI_API_KEY sk-proj-abcdefgh12, Bearer abc.def, "refresh_token": "rt_1", eyJhbGciOiJub25l.eyJzdWIiOiIxIn0.x'
  const { generate, records } = await aMac({ error })
  await assert.rejects(generate({}), { code: 'CODEX_USAGE_LIMIT' })
  const [record = ''] = await records('codex-failures')
  expect(JSON.parse(record)).toMatchObject({ version: 1, code: 'CODEX_USAGE_LIMIT', timeout: false })
  assert.ok(!/OPENAI_|sk-proj|abc\.def|rt_1|eyJ/.test(record), record)
})

test('without a ChatGPT sign-in nothing runs', async () => {
  const { codex, data, env, login, generate } = await aMac()
  await codex.behave({ apiKey: true })
  assert.equal((await login.codexStatus()).authMode, 'unsupported')
  await assert.rejects(generate({}), /Kein API-Fallback/)
  const draw = createOwnLoginImages({ data, env, login })
  await assert.rejects(draw({ prompt: 'x' }), { code: 'CODEX_SUBSCRIPTION_REQUIRED' })
  await codex.behave({})
  assert.equal((await draw({ prompt: 'x' })).mime, 'image/png')
  assert.equal((await createOwnLogin({ ...env, CODEX_BIN: '/nowhere' }).codexStatus()).available, false)
})

test('a check of the sign-in that gives no answer is tried three times', async () => {
  const silent = { available: true, authMode: 'unavailable' } as const
  const answers = [silent, silent, { available: true, authMode: 'chatgpt-subscription' } as const]
  await requireImageSubscription(async () => answers.shift() ?? silent)
  await assert.rejects(
    requireImageSubscription(async () => silent),
    { code: 'CODEX_STATUS_UNAVAILABLE' },
  )
})
