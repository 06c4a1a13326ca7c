import { afterEach, expect, test, vi } from 'vitest'
import {
  type AiSetup,
  activeProviders,
  aiBilling,
  aiKeyStatus,
  hasAnyAiKey,
  refreshAiSetup,
} from './ai-setup.ts'
import { setActiveWorkspace } from './workspace-scope.ts'

const read: AiSetup = {
  providers: 'ready',
  keys: 'ready',
  catalog: { chatgpt: { signedIn: true } },
  credentials: { configured: {} },
  providersError: '',
  keysError: '',
}
const routed = (textProvider: string, imageProvider = 'openai', more: Partial<AiSetup> = {}): AiSetup => ({
  ...read,
  catalog: { ...read.catalog, preferences: { textProvider, imageProvider } },
  ...more,
})

const cases = [
  { name: 'texts by the plan', setup: routed('chatgpt'), status: 'ready', billing: 'subscription' },
  {
    name: 'images by a missing key',
    setup: routed('chatgpt'),
    images: true,
    status: 'missing',
    billing: 'key',
  },
  {
    name: 'images by a key',
    setup: routed('chatgpt', 'openai', { credentials: { configured: { openai: true } } }),
    images: true,
    status: 'ready',
    billing: 'key',
  },
  {
    name: 'a silent Keychain',
    setup: routed('anthropic', '', { keys: 'error' }),
    status: 'unavailable',
    billing: 'key',
  },
  {
    name: 'a paired phone',
    setup: routed('anthropic', '', { keys: 'mac-only' }),
    status: 'unknown',
    billing: 'key',
  },
  { name: 'nothing chosen', setup: read, status: 'missing', billing: 'key' },
]
for (const { name, setup, images, status, billing } of cases) {
  test(`${name}: ${status}, paid by ${billing}`, () => {
    expect(aiKeyStatus(setup, { images })).toBe(status)
    expect(aiBilling(setup, { images })).toBe(billing)
  })
}

test('work that looks at pictures bills a key where one does that', () => {
  const preferences = { textProvider: 'chatgpt', visionProvider: 'openai' }
  const setup = { ...read, catalog: { ...read.catalog, preferences } }
  expect([aiBilling(setup), aiBilling(setup, { looks: true })]).toEqual(['subscription', 'key'])
})

test('a key for a voice alone does not count as AI', () => {
  const signedOut = { ...read, catalog: {}, credentials: { configured: { elevenlabs: true } } }
  expect(hasAnyAiKey(signedOut)).toBe(false)
  expect(hasAnyAiKey({ ...signedOut, keys: 'loading' })).toBeUndefined()
})

afterEach(() => {
  vi.unstubAllGlobals()
})

const answers: Record<string, () => Response | Promise<Response>> = {}

function answerWith(provider: string): void {
  answers['/api/ai/providers'] = () => Response.json({ selected: { provider } })
  answers['/api/ai/credentials'] = () => Response.json({ configured: { [provider]: true } })
  vi.stubGlobal('fetch', async (url: URL, { signal }: RequestInit) => {
    const answer = await answers[url.pathname]!()
    signal?.throwIfAborted()
    return answer
  })
}

test('a refusal keeps what was known', async () => {
  answerWith('gemini')
  expect(aiKeyStatus(await refreshAiSetup())).toBe('ready')
  answers['/api/ai/providers'] = () => Response.json({ error: 'Marke nicht gefunden.' }, { status: 404 })
  answers['/api/ai/credentials'] = () => Response.json({ error: 'Nur am Mac.' }, { status: 403 })
  const later = await refreshAiSetup()
  expect(later).toMatchObject({
    providers: 'error',
    providersError: 'Marke nicht gefunden.',
    keys: 'mac-only',
  })
  expect(later.catalog?.selected?.provider).toBe('gemini')
})

test('a reading that began before a change does not answer after it', async () => {
  answerWith('gemini')
  const before = Promise.withResolvers<Response>()
  answers['/api/ai/providers'] = () => before.promise
  const first = refreshAiSetup()
  answerWith('openai')
  const second = refreshAiSetup()
  await second
  before.resolve(Response.json({ selected: { provider: 'gemini' } }))
  expect(await first).toBe(await second)
  expect(activeProviders().text).toBe('openai')
})

test('what a busy computer could not tell in time is asked for again', async () => {
  answerWith('gemini')
  await refreshAiSetup()
  answerWith('openai')
  const answer = answers['/api/ai/providers']!
  const tooLate = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(AbortSignal.abort())
  answers['/api/ai/providers'] = () => {
    tooLate.mockRestore()
    answers['/api/ai/providers'] = answer
    return answer()
  }
  expect((await refreshAiSetup()).providers).toBe('timeout')
  await vi.waitFor(() => expect(activeProviders().text).toBe('openai'))
})

test('what was read belongs to its brand', async () => {
  setActiveWorkspace({ id: 'land', name: 'Land' })
  answerWith('gemini')
  await refreshAiSetup()
  const late = refreshAiSetup()
  setActiveWorkspace({ id: 'sea', name: 'Sea' })
  await late
  expect(aiKeyStatus()).toBe('unknown')
  answerWith('anthropic')
  await refreshAiSetup()
  await refreshAiSetup('land')
  answerWith('gemini')
  expect([activeProviders().text, aiKeyStatus()]).toEqual(['anthropic', 'ready'])
  setActiveWorkspace(null)
})
