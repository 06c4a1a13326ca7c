import { mkdtemp, rename, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { BRAND_IDEAS, LOST_SIGN_IN } from '../../../tests/support/ai-answers.ts'
import { type FakeCodex, installFakeCodex } from '../../../tests/support/fake-codex.ts'
import { FAKE_KEY, type FakeProviders, startFakeProviders } from '../../../tests/support/fake-providers.ts'
import { type RunningService, restarted, startService } from '../../../tests/support/start-service.ts'
import type { AiSetup } from '../../clients/ai-setup.ts'
import { aiObstacle } from './ai-obstacle.ts'
import { substituteFor } from './provider-keys.ts'

let folder: string
let codex: FakeCodex
let fakes: FakeProviders
let service: RunningService
let env: Record<string, string>
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'ai-connections-'))
  codex = await installFakeCodex(folder)
  fakes = await startFakeProviders()
  fakes.answer = BRAND_IDEAS
  const route = fileURLToPath(new URL('../../../tests/support/route-providers.ts', import.meta.url))
  env = {
    RADAREZ_CODEX_BIN: codex.binary,
    RADAREZ_AI_STUB: '',
    FAKE_PROVIDERS: fakes.url,
    NODE_OPTIONS: `--import=${route}`,
  }
  service = await startService({ env })
})
afterAll(async () => {
  await service.stop()
  await fakes.stop()
  await rm(folder, { recursive: true, force: true })
})

const chatgpt = (body?: object) => service.request('/api/ai/chatgpt', { body })
async function signIn(plan = 'plus'): Promise<void> {
  await codex.behave({ plan, appServer: [{ answer: BRAND_IDEAS }] })
  await chatgpt({ action: 'login' })
  await vi.waitFor(async () => expect((await chatgpt()).body.login.status).toBe('signed-in'), 20_000)
}
const revokeSignIn = () =>
  codex.behave({ appServer: [{ error: LOST_SIGN_IN }], exec: [{ error: LOST_SIGN_IN }] })
async function saveKey(provider: string): Promise<void> {
  const body = { provider, apiKey: FAKE_KEY, validate: true }
  expect((await service.request('/api/ai/credentials', { body })).body.valid).toBe(true)
}
const removeKey = (provider: string) =>
  service.request('/api/ai/credentials', { body: { provider, action: 'remove' } })

/** Only work finds out that a sign-in is lost. */
const work = (workspace: string) =>
  service.request('/api/studio/ideas', {
    body: { brand: 'Brot', benefit: workspace, regenerate: true },
    workspace,
  })

test('what a lost plan did goes to a key, and back to the plan as soon as it is signed in', async () => {
  await signIn()
  await removeKey('anthropic')
  const { body } = await service.request('/api/workspaces', { body: { name: 'Kiln' } })
  const workspace = body.workspace.id
  const tasksOf = async () => {
    const { textProvider, imageProvider } = (await service.request('/api/ai/providers', { workspace })).body
      .preferences
    return [textProvider, imageProvider]
  }
  await saveKey('openai')
  const mixed = { textProvider: 'chatgpt', imageProvider: 'openai' }
  await service.request('/api/ai/preferences', { body: mixed, workspace })
  for (const alsoWithoutKey of [false, true]) {
    if (alsoWithoutKey) await removeKey('openai')
    await chatgpt({ action: 'logout' })
    if (alsoWithoutKey) await saveKey('openai')
    expect(await tasksOf()).toEqual(['openai', 'openai'])
    // Another speed chooses no provider, and one for pictures none for texts. The page sends all of them.
    const { preferences } = (await service.request('/api/ai/providers', { workspace })).body
    const { textProvider, textModel, visionProvider, visionModel } = preferences
    const others = { textProvider, textModel, visionProvider, visionModel, imageProvider: 'openai' }
    for (const body of [{ aiSpeed: 'balanced' }, { ...others, imageModel: 'gpt-image-2.5-flare' }]) {
      await service.request('/api/ai/preferences', { body, workspace })
    }
    await signIn()
    expect((await tasksOf())[0]).toBe('chatgpt')
  }
  // After an update, its program may have to be loaded anew.
  await rename(codex.binary, `${codex.binary}-gone`)
  await work(workspace)
  await removeKey('anthropic')
  expect((await tasksOf())[0]).toBe('chatgpt')
  await rename(`${codex.binary}-gone`, codex.binary)
  for (const isLent of [true, false]) {
    await revokeSignIn()
    await work(workspace)
    // Whoever changes another key has not decided to pay for each call.
    await removeKey('anthropic')
    expect((await tasksOf())[0]).toBe('chatgpt')
    const body = { textProvider: 'openai', isLent }
    await service.request('/api/ai/preferences', { body, workspace })
    await signIn()
    expect((await tasksOf())[0]).toBe(isLent ? 'chatgpt' : 'openai')
  }
})

test('a refused plan that answers again has its tasks back without a new sign-in', async () => {
  await signIn()
  await saveKey('openai')
  const workspace = (await service.request('/api/workspaces', { body: { name: 'Teahouse' } })).body.workspace
    .id
  await revokeSignIn()
  await work(workspace)
  const body = { textProvider: 'openai', isLent: true }
  await service.request('/api/ai/preferences', { body, workspace })
  await codex.behave({ appServer: [{ answer: BRAND_IDEAS }] })
  await work('main')
  const textProvider = async () =>
    (await service.request('/api/ai/providers', { workspace })).body.preferences.textProvider
  await vi.waitFor(async () => expect(await textProvider()).toBe('chatgpt'), 5000)
})

test('whoever has the free plan hears before pictures are asked for that it makes none', async () => {
  await signIn('free')
  const preferences = { textProvider: 'chatgpt', imageProvider: 'chatgpt' }
  await service.request('/api/ai/preferences', { body: preferences })
  const setup = await read()
  expect([aiObstacle(setup), aiObstacle(setup, { images: true })]).toEqual([null, 'plan'])
  // Nobody who is signed in is told to sign in, either, once the key that made them is gone.
  await service.request('/api/ai/preferences', { body: { imageProvider: 'openai' } })
  await saveKey('openai')
  await removeKey('openai')
  const left = await read()
  expect([left.catalog?.preferences?.imageProvider, aiObstacle(left, { images: true })]).toEqual([
    'openai',
    'plan',
  ])
  expect(substituteFor(left)).toBeNull()
})

/** What a window knows. */
async function read(): Promise<AiSetup> {
  const [{ body: catalog }, { body: credentials }] = await Promise.all([
    service.request('/api/ai/providers'),
    service.request('/api/ai/credentials'),
  ])
  return { providers: 'ready', keys: 'ready', catalog, credentials } as AiSetup
}

test('an AI that only writes is not said to be missing, and nothing takes over once none is left', async () => {
  await signIn()
  await saveKey('openai')
  await saveKey('anthropic')
  const { body } = await service.request('/api/workspaces', { body: { name: 'Client' } })
  const client = { body: { textProvider: 'openai' }, workspace: body.workspace.id }
  await service.request('/api/ai/preferences', client)
  await chatgpt({ action: 'logout' })
  // What would cost another brand's client money is left to the owner.
  const left = await read()
  expect([aiObstacle(left, { images: true }), substituteFor(left)?.provider.id]).toEqual(['images', 'openai'])
  await removeKey('openai')
  const setup = await read()
  expect([aiObstacle(setup), aiObstacle(setup, { images: true })]).toEqual([null, 'images'])
  expect(setup.catalog?.movedFrom).toBe('chatgpt')
  await removeKey('anthropic')
  const empty = await read()
  expect(aiObstacle(empty, { images: true })).toBe('missing')
  expect(empty.catalog?.movedFrom).toBeNull()
})

test('whoever never had a ChatGPT plan hears, too, that another key took over', async () => {
  const shared = service
  service = await startService({ env })
  try {
    for (const provider of ['openai', 'anthropic']) await saveKey(provider)
    await removeKey('openai')
    const { catalog } = await read()
    expect([catalog?.preferences?.textProvider, catalog?.movedFrom]).toEqual(['anthropic', 'openai'])
    await saveKey('openai')
    expect((await read()).catalog).toMatchObject({ preferences: { textProvider: 'openai' }, movedFrom: null })
    // The next key comes when none is left.
    for (const provider of ['anthropic', 'openai']) await removeKey(provider)
    await saveKey('anthropic')
    expect((await read()).catalog?.preferences?.textProvider).toBe('anthropic')
    await saveKey('openai')
    expect((await read()).catalog?.preferences?.textProvider).toBe('openai')
  } finally {
    await service.stop()
    service = shared
  }
})

test('a key that is refused for pictures alone stays named there, though texts are written with it', async () => {
  await saveKey('openai')
  const openai = { textProvider: 'openai', visionProvider: 'openai', imageProvider: 'openai' }
  await service.request('/api/ai/preferences', { body: openai })
  const obstacles = async () => {
    const setup = await read()
    return [aiObstacle(setup), aiObstacle(setup, { images: true })]
  }
  const draw = () => service.request('/api/agent/slide-image', { body: { prompt: 'Ein See' } })
  fakes.behave = ({ path }) => (path.includes('/images/') ? { status: 401, code: 'invalid_api_key' } : 'good')
  await draw()
  expect(await obstacles()).toEqual(['key', 'key'])
  await work('main')
  expect(await obstacles()).toEqual([null, 'key'])
  fakes.behave = () => 'good'
  await draw()
  expect(await obstacles()).toEqual([null, null])
})

test('while an account has no credit, another key that is there can take its tasks over', async () => {
  await saveKey('openai')
  await service.request('/api/ai/preferences', { body: { textProvider: 'openai' } })
  await saveKey('anthropic')
  expect(substituteFor(await read())).toBeNull()
  // One picture is still being made when the next ones are refused.
  const others = Promise.withResolvers<void>()
  fakes.behave = ({ path }) =>
    path.includes('/images/')
      ? { status: 200, until: others.promise }
      : { status: 429, code: 'insufficient_quota' }
  const asked = fakes.requests.length
  const drawing = service.request('/api/agent/slide-image', { body: { prompt: 'Ein See' } })
  await expect.poll(() => fakes.requests.length).toBeGreaterThan(asked)
  await work('main')
  others.resolve()
  expect((await drawing).status).toBe(200)
  expect(substituteFor(await read())?.provider.id).toBe('anthropic')
  fakes.behave = () => 'good'
  await work('main')
  expect(substituteFor(await read())).toBeNull()
})

test.each([
  { key: 'was refused', code: 'invalid_api_key', status: 401, mend: () => saveKey('openai') },
  {
    key: 'had no credit',
    code: 'insufficient_quota',
    status: 429,
    mend: () => service.request('/api/ai/credentials', { body: { provider: 'openai', action: 'test' } }),
  },
])('a key that $key has its tasks back from the one that stood in, once it works', async (lost) => {
  for (const provider of ['openai', 'anthropic']) await saveKey(provider)
  const own = { textProvider: 'openai', textModel: 'gpt-6.1-sol', visionProvider: 'openai' }
  await service.request('/api/ai/preferences', { body: own })
  const preferences = async () => (await read()).catalog?.preferences
  fakes.behave = () => lost
  await work('main')
  fakes.behave = () => 'good'
  const { provider, routing } = substituteFor(await read())!
  await service.request('/api/ai/preferences', { body: routing })
  // Another key that comes or goes changes nothing about it.
  await saveKey('gemini')
  await removeKey('gemini')
  expect((await preferences())?.textProvider).toBe(provider.id)
  await lost.mend()
  expect(await preferences()).toMatchObject(own)
})

test('whoever stands in for a key leaves pictures with the one that makes them', async () => {
  await signIn('free')
  for (const provider of ['openai', 'gemini']) await saveKey(provider)
  const own = { textProvider: 'gemini', visionProvider: 'gemini', imageProvider: 'openai' }
  await service.request('/api/ai/preferences', { body: own })
  fakes.behave = () => ({ status: 429, code: 'insufficient_quota' })
  await work('main')
  const { provider, routing } = substituteFor(await read())!
  expect(provider.id).toBe('chatgpt')
  const { body } = await service.request('/api/ai/preferences', { body: routing })
  expect(body.preferences).toMatchObject({ textProvider: 'chatgpt', imageProvider: 'openai' })
  // Once that has no credit, either, the free plan is no help.
  await service.request('/api/agent/slide-image', { body: { prompt: 'Ein See' } })
  expect(substituteFor(await read())).toBeNull()
  fakes.behave = () => 'good'
})

test('what a key did that stayed on the old computer can be taken over by the plan', async () => {
  await signIn()
  await saveKey('openai')
  await service.request('/api/ai/preferences', { body: { textProvider: 'openai' } })
  const setup = await read()
  expect(substituteFor(setup)).toBeNull()
  const configured = { ...setup.credentials?.configured, openai: false }
  const onNewComputer = { ...setup, credentials: { ...setup.credentials, configured } }
  expect(substituteFor(onNewComputer)?.provider.id).toBe('chatgpt')
})

test('the key that was chosen for a brand is replaced by no other client’s, whichever goes or comes first', async () => {
  await chatgpt({ action: 'logout' })
  for (const provider of ['openai', 'anthropic']) await saveKey(provider)
  const { body } = await service.request('/api/workspaces', { body: { name: 'Orchard' } })
  const workspace = body.workspace.id
  const texts = async (brand = workspace) => {
    const { preferences } = (await service.request('/api/ai/providers', { workspace: brand })).body
    return [preferences.textProvider, preferences.textModel]
  }
  const choose = ([textProvider, textModel]: string[], brand = workspace) =>
    service.request('/api/ai/preferences', { body: { textProvider, textModel }, workspace: brand })
  const own = ['anthropic', 'claude-sonnet-5-5']
  await choose(own)
  await choose(['openai', 'gpt-6-luna'], 'main')
  for (const first of ['openai', 'anthropic']) {
    const other = first === 'openai' ? 'anthropic' : 'openai'
    for (const change of [
      () => removeKey(first),
      () => removeKey(other),
      () => saveKey(first),
      () => saveKey(other),
    ]) {
      await change()
      expect([(await texts('main'))[0], await texts()]).toEqual(['openai', own])
    }
  }

  // Whoever lets another one stand in gets them back. Whoever chooses meanwhile has decided.
  await removeKey('anthropic')
  const standIn = { textProvider: 'openai', isLent: true }
  await service.request('/api/ai/preferences', { body: standIn, workspace })
  await saveKey('anthropic')
  expect(await texts()).toEqual(own)
  await removeKey('anthropic')
  await choose(['openai', 'gpt-6-astra'])
  await saveKey('anthropic')
  expect(await texts()).toEqual(['openai', 'gpt-6-astra'])
  // The plan bills no call, and does them until the key is back.
  await choose(own)
  await signIn()
  for (const isSignedOut of [false, true]) {
    await removeKey('anthropic')
    expect((await texts())[0]).toBe('chatgpt')
    if (isSignedOut) await chatgpt({ action: 'logout' })
    else await saveKey('anthropic')
    expect(await texts()).toEqual(own)
  }
  expect((await service.request('/api/ai/providers', { workspace })).body.movedFrom).toBeNull()
})

test('whoever writes a brand’s texts also looks at its templates once the key for that is gone', async () => {
  await chatgpt({ action: 'logout' })
  for (const provider of ['openai', 'anthropic']) await saveKey(provider)
  const body = { textProvider: 'openai', visionProvider: 'anthropic' }
  await service.request('/api/ai/preferences', { body })
  const viewer = async () => (await read()).catalog?.preferences?.visionProvider
  await removeKey('anthropic')
  expect(await viewer()).toBe('openai')
  await saveKey('anthropic')
  expect(await viewer()).toBe('anthropic')
})

test('a brand whose key is gone still hears of it when ChatGPT takes its own tasks back', async () => {
  await signIn()
  for (const provider of ['openai', 'anthropic']) await saveKey(provider)
  const { body } = await service.request('/api/workspaces', { body: { name: 'Mill' } })
  const workspace = body.workspace.id
  await service.request('/api/ai/preferences', { body: { textProvider: 'anthropic' }, workspace })
  await chatgpt({ action: 'logout' })
  await removeKey('anthropic')
  await signIn()
  const { preferences, movedFrom } = (await service.request('/api/ai/providers', { workspace })).body
  expect([preferences.textProvider, preferences.imageProvider]).toEqual(['chatgpt', 'chatgpt'])
  expect(movedFrom).toBe('anthropic')
})

test('who signs in to ChatGPT while the keychain is locked leaves the tasks of other brands with their keys', async () => {
  await signIn()
  await saveKey('openai')
  const { body } = await service.request('/api/workspaces', { body: { name: 'Harbour' } })
  const workspace = body.workspace.id
  await service.request('/api/ai/preferences', { body: { textProvider: 'openai' }, workspace })
  service = await restarted(service, { ...env, DIVIDARO_KEYCHAIN_HELPER: '/usr/bin/false' })
  await signIn()
  service = await restarted(service, env)
  const { preferences } = (await service.request('/api/ai/providers', { workspace })).body
  expect(preferences.textProvider).toBe('openai')
})
