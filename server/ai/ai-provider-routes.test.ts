import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { FAKE_KEY, type FakeProviders, startFakeProviders } from '../../tests/support/fake-providers.ts'
import { canMount, whileReadOnly } from '../../tests/support/read-only-disk.ts'
import {
  type RunningService,
  realKeychain,
  restarted,
  startService,
} from '../../tests/support/start-service.ts'

const routeProviders = fileURLToPath(new URL('../../tests/support/route-providers.ts', import.meta.url))

let fakes: FakeProviders
let service: RunningService
let environment: Record<string, string>
beforeAll(async () => {
  fakes = await startFakeProviders()
  environment = {
    FAKE_PROVIDERS: fakes.url,
    NODE_OPTIONS: `--import=${routeProviders}`,
    RADAREZ_AI_STUB: '',
    DIVIDARO_KEYCHAIN_HELPER: realKeychain,
  }
  service = await startService({ env: environment })
})
afterAll(async () => {
  await service.stop()
  await fakes.stop()
})
beforeEach(() => {
  fakes.requests.length = 0
})

const keys = (body: object) => service.request('/api/ai/credentials', { body, locale: 'de' })
const prefer = (body: object, workspace?: string) =>
  service.request('/api/ai/preferences', { body, workspace, locale: 'de' })
const offered = (workspace?: string) => service.request('/api/ai/providers', { workspace })

test('a key is saved, tested, used and removed, and shows up nowhere', async () => {
  const argumentLists = watchArgumentLists()
  const provider = 'ElevenLabs'
  expect((await keys({ provider, apiKey: `  ${FAKE_KEY}\n`, validate: true })).body).toEqual({
    provider: 'elevenlabs',
    configured: true,
    valid: true,
  })
  expect((await keys({ provider, action: 'test' })).body).toEqual({ provider: 'elevenlabs', valid: true })
  const { body: overview } = await service.request('/api/ai/credentials')
  expect(overview.statuses.elevenlabs).toMatchObject({ configured: true, validated: true })

  const { body: list } = await service.request('/api/ai/voices')
  expect(list).toMatchObject({ configured: true, voices: [{ id: 'anna', name: 'Anna' }] })
  await prefer({ voiceId: 'anna' })
  const text = 'A sentence that only the listener should know.'
  const spoken = await service.request('/api/ai/voice', { body: { text } })
  expect(spoken.status).toBe(201)
  const { url, name, size } = spoken.body.asset
  expect([name, size]).toEqual(['Sprachspur', text.length + 4])
  const track = await service.request(url.replace(/[0-9a-f-]{36}/, (id: string) => id.toUpperCase()))
  expect([track.headers.get('content-type'), track.body]).toEqual(['audio/mpeg', `ID3 ${text}`])
  // Whoever moves the player's slider hears it from there.
  const rest = await service.request(url, { headers: { range: 'bytes=4-' } })
  expect([rest.status, rest.body]).toEqual([206, text])
  expect((await service.request(url.replace(/\w+-/, 'ffffffff-'))).status).toBe(404)

  const replaced = await keys({ provider, apiKey: 'wrong-key-00', validate: true })
  expect(replaced).toMatchObject({
    status: 400,
    body: { error: 'Der Anbieter hat den API-Key abgelehnt.' },
  })
  const afterwards = (await service.request('/api/ai/credentials')).body.statuses.elevenlabs
  expect(afterwards).toMatchObject({ configured: true, validated: true })

  const seen = [service.output(), await argumentLists(), ...(await filesBelow(service.data))]
  for (const secret of [FAKE_KEY, 'wrong-key-00']) {
    expect(seen.filter((content) => content.includes(secret))).toEqual([])
  }
  expect(service.output()).not.toContain(text)

  expect((await keys({ provider, action: 'remove' })).body).toEqual({
    provider: 'elevenlabs',
    configured: false,
  })
  expect((await service.request('/api/ai/voices')).body).toMatchObject({ configured: false, voices: [] })
})

test('a slideshow is written with the user’s own key', async () => {
  await keys({ provider: 'openai', apiKey: FAKE_KEY })
  await prefer({ textProvider: 'openai' })
  const visual = { motif: 'landscape', shot: 'wide', textPosition: 'center' }
  const slide = { title: 'Bread', body: 'Warm.', imagePrompt: 'A loaf', role: 'hook', visual, icon: null }
  const visualDirection = { palette: 'gold', light: 'soft', composition: 'calm' }
  fakes.answer = JSON.stringify({ visualDirection, slides: [slide, slide], musicMood: null, characters: '' })
  const plan = await service.request('/api/studio/generate', {
    body: { ai: true, topic: 'Bread', slideCount: 2 },
  })
  expect(plan).toMatchObject({ status: 200, body: { engine: 'openai', slides: [{ title: 'Bread' }, {}] } })
  await keys({ provider: 'openai', action: 'remove' })
})

test('a key that an earlier installation left in the keychain does the tasks of a new one', async () => {
  await keys({ provider: 'openai', apiKey: FAKE_KEY })
  const env = { ...environment, XDG_CONFIG_HOME: join(service.data, 'config') }
  const installed = await startService({ env })
  expect((await installed.request('/api/ai/credentials')).body.configured).toMatchObject({ openai: true })
  const { preferences } = (await installed.request('/api/ai/providers')).body
  await installed.stop()
  expect(preferences).toMatchObject({ textProvider: 'openai', imageProvider: 'openai' })
  await keys({ provider: 'openai', action: 'remove' })
})

test('a key that its provider refused is still named after a restart, until it works again or is replaced', async () => {
  await keys({ provider: 'openai', apiKey: FAKE_KEY })
  await prefer({ textProvider: 'openai' })
  const write = () =>
    service.request('/api/studio/generate', { body: { ai: true, topic: 'Bread', slideCount: 2 } })
  const state = async () => {
    const { validated, lastTestedAt } = (await service.request('/api/ai/credentials')).body.statuses.openai
    return lastTestedAt && (validated ? 'works' : 'refused')
  }
  fakes.behave = () => ({ status: 401, code: 'invalid_api_key' })
  await write()
  expect(await state()).toBe('refused')
  service = await restarted(service, environment)
  expect(await state()).toBe('refused')

  fakes.behave = () => 'good'
  await write()
  expect(await state()).toBe('works')

  // Its refusal comes when another key has taken its place.
  for (const [index, use] of [write, () => keys({ provider: 'openai', action: 'test' })].entries()) {
    const asked = Promise.withResolvers<void>()
    const replaced = Promise.withResolvers<void>()
    fakes.behave = () => {
      asked.resolve()
      return { status: 401, code: 'invalid_api_key', until: replaced.promise }
    }
    const late = use()
    await asked.promise
    await keys({ provider: 'openai', apiKey: `${FAKE_KEY}-new-${index}` })
    replaced.resolve()
    await late
    expect(await state()).toBeNull()
  }
  fakes.behave = () => 'good'
  await keys({ provider: 'openai', action: 'remove' })
})

test.runIf(canMount)('nobody pays for a picture or a voice that the disk would not take', async () => {
  for (const provider of ['openai', 'elevenlabs']) await keys({ provider, apiKey: FAKE_KEY })
  await prefer({ imageProvider: 'openai', voiceId: 'anna' })
  const wishes = { '/api/agent/slide-image': { prompt: 'A loaf' }, '/api/ai/voice': { text: 'Warm bread.' } }
  const ask = async () => {
    fakes.requests.length = 0
    const replies = Object.entries(wishes).map(([path, body]) => service.request(path, { body }))
    const isGood = (await Promise.all(replies)).map(({ status }) => status < 300)
    return { isGood, paid: fakes.requests.filter(({ method }) => method !== 'GET').length }
  }
  await whileReadOnly(service.data, async () => {
    expect(await ask()).toEqual({ isGood: [false, false], paid: 0 })
  })
  expect(await ask()).toEqual({ isGood: [true, true], paid: 2 })
  for (const provider of ['openai', 'elevenlabs']) await keys({ provider, action: 'remove' })
})

/** What the command lines of all programs said meanwhile; anyone on this computer can read them. */
function watchArgumentLists(): () => Promise<string> {
  const seen = new Set<string>()
  let watching = true
  const watch = async () => {
    while (watching) {
      for (const id of (await readdir('/proc').catch(() => [])).filter((name) => /^\d+$/.test(name))) {
        seen.add(await readFile(`/proc/${id}/cmdline`, 'utf8').catch(() => ''))
      }
    }
  }
  const watched = watch()
  return async () => {
    watching = false
    await watched
    return [...seen].join('\n')
  }
}

async function filesBelow(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile())
  return Promise.all(files.map(({ parentPath, name }) => readFile(join(parentPath, name), 'latin1')))
}

describe('a key is refused when', () => {
  const cases = [
    { why: 'the plan needs none', body: { provider: 'chatgpt', apiKey: 'x' }, error: /keine API-Key-Konfig/ },
    {
      why: 'it spans two lines',
      body: { provider: 'openai', apiKey: 'a\nb' },
      error: /fehlt oder ist ungültig/,
    },
    { why: 'it is too long', body: { provider: 'openai', apiKey: 'x'.repeat(501) }, error: /ist ungültig/ },
    {
      why: 'the action is unknown',
      body: { provider: 'openai', action: 'show' },
      error: /Unbekannte Schlüssel/,
    },
    {
      why: 'none is stored to test',
      body: { provider: 'openai', action: 'test' },
      error: /noch kein API-Key/,
    },
  ]
  for (const { why, body, error } of cases) {
    test(why, async () => {
      const reply = await keys(body)
      expect([reply.status, reply.body.error]).toEqual([400, expect.stringMatching(error)])
      expect(fakes.requests).toEqual([])
    })
  }
})

test('a phone sees the choice but changes nothing', async () => {
  const headers = { 'X-Dividaro-Via': 'mobile' }
  for (const path of ['/api/ai/credentials', '/api/ai/preferences']) {
    expect((await service.request(path, { headers, body: {} })).status).toBe(403)
  }
  const { body } = await service.request('/api/ai/providers', { headers })
  expect(body.credentialManagementAllowed).toBe(false)
})

test('every brand follows the first one until it chooses for itself', async () => {
  const { body } = await service.request('/api/workspaces', { body: { name: 'Bakery' } })
  const { id } = body.workspace
  const { imageProvider } = (await offered()).body.preferences
  await prefer({ textProvider: 'Gemini', textModel: 'gemini-3.8-flash', aiSpeed: 'balanced' })
  expect((await offered(id)).body.preferences).toMatchObject({ textProvider: 'gemini', aiSpeed: 'balanced' })
  expect((await offered()).body.selected).toEqual({ provider: 'gemini', model: 'gemini-3.8-flash' })

  await prefer({ imageProvider: 'openai' }, id)
  await prefer({ textProvider: 'anthropic' })
  const { preferences } = (await offered(id)).body
  // An image model of the plan would make every image of the new provider fail.
  expect(preferences).toMatchObject({
    textProvider: 'gemini',
    imageProvider: 'openai',
    imageModel: 'gpt-image-2.5-flare',
  })
  expect((await offered()).body.preferences.imageProvider).toBe(imageProvider)
})

describe('preferences are refused for', () => {
  const cases = [
    { body: { voiceProvider: 'openai' }, error: 'Nur ElevenLabs unterstützt Sprachsynthese.' },
    { body: { textProvider: 'acme' }, error: 'Unbekannter AI-Provider.' },
    { body: { aiSpeed: 'FAST' }, error: 'Unbekanntes Tempo.' },
    { body: { aiSpeedOverrides: [] }, error: 'Ungültige Tempo-Einstellung.' },
    { body: { aiSpeedOverrides: { dream: {} } }, error: 'Unbekannter Schritt: dream' },
    {
      body: { aiSpeedOverrides: { write: { model: 'gpt-5' } } },
      error: 'Dieses Modell ist für dein ChatGPT-Abo in Radarez nicht freigegeben: gpt-5',
    },
  ]
  for (const { body, error } of cases) {
    test(JSON.stringify(body), async () => {
      expect(await prefer(body)).toMatchObject({ status: 400, body: { error } })
    })
  }
})

test('the overview of connections names no address and no key', async () => {
  const { body } = await service.request('/api/connections')
  expect(body.ai.providers[0]).toMatchObject({ id: 'chatgpt', available: true, authenticated: false })
  expect(JSON.stringify(body)).not.toMatch(/https:|endpoint/i)
})

test('a demonstration without providers looks signed in', async () => {
  const demonstration = await startService()
  const { body } = await demonstration.request('/api/ai/providers')
  expect(body.chatgpt.signedIn).toBe(true)
  await demonstration.stop()
})

test('programs that the service starts learn no secret from their environment', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'keychain-helper-'))
  const helper = join(folder, 'helper')
  await writeFile(helper, `#!/bin/sh\ncat > /dev/null\nenv > "$0.env"\necho '{"found":false}'\n`, {
    mode: 0o755,
  })
  const guarded = await startService({
    env: { DIVIDARO_KEYCHAIN_HELPER: helper, RADAREZ_DESKTOP_NONCE: 'nonce-5d1f' },
  })
  expect((await guarded.request('/api/ai/credentials')).body.configured.openai).toBe(false)
  expect(await readFile(`${helper}.env`, 'utf8')).not.toContain('nonce-5d1f')
  await guarded.stop()
  await rm(folder, { recursive: true })
})
