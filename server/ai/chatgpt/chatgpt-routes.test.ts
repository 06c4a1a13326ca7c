import assert from 'node:assert/strict'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { type FakeCodexBehaviour, installFakeCodex } from '../../../tests/support/fake-codex.ts'
import { commandsOfGroup } from '../../../tests/support/process-list.ts'
import { startService } from '../../../tests/support/start-service.ts'
import { openDocumentStore } from '../../core/document-store.ts'

async function aService(behaviour: FakeCodexBehaviour = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'codex-program-'))
  const codex = await installFakeCodex(folder, behaviour)
  const env = {
    RADAREZ_CODEX_BIN: codex.binary,
    RADAREZ_AI_STUB: '',
    // Its keychain is locked.
    DIVIDARO_KEYCHAIN_HELPER: '/usr/bin/false',
  }
  const service = await startService({ env })
  const ask = (body?: object, headers = {}) =>
    service.request('/api/ai/chatgpt', { body, headers, locale: 'de' })
  const reaches = (status: string) =>
    vi.waitFor(async () => assert.equal((await ask()).body.login.status, status), 8000)
  async function end(): Promise<void> {
    await service.stop()
    await rm(folder, { recursive: true, force: true })
  }
  return { codex, service, ask, reaches, end }
}

let shared: Awaited<ReturnType<typeof aService>>
beforeAll(async () => {
  shared = await aService()
})
afterAll(() => shared.end())

test('the AI preferences follow the sign-in, and the log keeps quiet about it', async () => {
  const { service, ask, reaches } = shared
  const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
  store.put('ai-connection', { id: 'providers', connected: ['openai'] })
  store.close()
  const preferences = async (workspace: string) =>
    (await service.request('/api/ai/providers', { workspace })).body.preferences
  const own = { textProvider: 'chatgpt', visionProvider: 'openai', imageProvider: 'chatgpt' }
  await service.request('/api/workspaces', { body: { id: 'second', name: 'Second' } })
  await service.request('/api/ai/preferences', { workspace: 'second', body: own })

  assert.match((await ask({ action: 'login', mode: 'device' })).body.login.status, /starting|waiting/)
  await reaches('signed-in')
  expect(await preferences('main')).toMatchObject({ textProvider: 'chatgpt', imageModel: 'chatgpt-image' })
  // A key that can't be read is there all the same.
  expect(await preferences('second')).toMatchObject(own)

  expect((await ask({ action: 'logout' })).body).toMatchObject({ signedIn: false })
  const fallback = { textProvider: 'openai', textModel: 'gpt-6-luna', imageModel: 'gpt-image-2.5-flare' }
  expect(await preferences('main')).toMatchObject(fallback)
  expect(await preferences('second')).toMatchObject({ ...fallback, visionProvider: 'openai' })
  assert.ok(!/QX7B|mia@|openai\.com/.test(service.output()), service.output())
})

test('a signed-in plan answers the routes of the service, and nobody reads along', async () => {
  const note = { score: 7, note: 'Clear.', slide: 1 }
  const { codex, service, ask, reaches } = shared
  await codex.behave({
    appServer: [
      { answer: JSON.stringify({ hook: note, variety: note, brand: note, summary: 'Good.' }), delayMs: 500 },
      { error: 'usage limit' },
      { answer: 'Sure!' },
    ],
  })
  await ask({ action: 'login' })
  await reaches('signed-in')
  const review = () =>
    service.request('/api/critic/review', { body: { slides: [{ title: 'Moonmilk' }] }, locale: 'de' })
  const answer = review()
  await vi.waitFor(async () => assert.equal((await codex.calls('appServer')).length, 1), 8000)
  const [program] = await codex.calls('app-server')
  const commands = await commandsOfGroup(program?.pid)
  assert.ok(commands.length > 0 && !commands.join().includes('Moonmilk'))
  expect(await answer).toMatchObject({ status: 200, body: { hook: note, summary: 'Good.' } })
  expect((await review()).body).toEqual({
    error: 'Dein ChatGPT-Limit ist gerade erreicht. Versuche es später erneut.',
    code: 'CHATGPT_PLAN_LIMIT',
    recovery: 'wait',
  })
  // Only a slideshow in the making is kept.
  expect((await review()).body.error).toBe('ChatGPT lieferte keine gültige Antwort. Versuche es noch einmal.')
  assert.ok(!service.output().includes('Moonmilk'))
})

test('a sign-in ends with the service, even when the service is killed', async () => {
  const { codex, service, ask, reaches, end } = await aService({ login: 'hangs' })
  onTestFinished(end)
  await ask({ action: 'login' })
  await reaches('waiting')
  const [login] = await codex.calls('login')
  assert.ok((await commandsOfGroup(login?.pid)).length > 1)
  await service.kill()
  await vi.waitFor(async () => assert.deepEqual(await commandsOfGroup(login?.pid), []), 8000)
})

test('only the computer itself signs in, and a missing program is named', async () => {
  const { codex, ask } = shared
  assert.equal((await ask(undefined, { 'X-Dividaro-Via': 'mobile' })).status, 403)
  expect(await ask({ action: 'constructor' })).toMatchObject({
    status: 400,
    body: { error: 'Unbekannte Aktion.' },
  })
  await rm(codex.binary)
  expect(await ask({ action: 'login' })).toMatchObject({
    status: 503,
    body: {
      error: 'Die ChatGPT-Verbindung ist in dieser App-Version nicht enthalten.',
      code: 'CHATGPT_BINARY_MISSING',
      recovery: 'update',
    },
  })
})
