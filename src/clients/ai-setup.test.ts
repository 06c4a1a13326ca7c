import { afterEach, expect, test, vi } from 'vitest'
import { type AiSetup, aiBilling, aiKeyStatus, hasAnyAiKey, refreshAiSetup } from './ai-setup.ts'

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

test('a key for a voice alone does not count as AI', () => {
  const signedOut = { ...read, catalog: {}, credentials: { configured: { elevenlabs: true } } }
  expect(hasAnyAiKey(signedOut)).toBe(false)
  expect(hasAnyAiKey({ ...signedOut, keys: 'loading' })).toBeUndefined()
})

afterEach(() => {
  vi.unstubAllGlobals()
})

test('screens that ask at the same time share one reading, and a refusal keeps what was known', async () => {
  const asked: string[] = []
  const answers: Record<string, () => Response> = {
    '/api/ai/providers': () => Response.json({ selected: { provider: 'gemini' } }),
    '/api/ai/credentials': () => Response.json({ configured: { gemini: true } }),
  }
  vi.stubGlobal('fetch', async (url: URL) => {
    asked.push(url.pathname)
    return answers[url.pathname]!()
  })
  const [first, second] = await Promise.all([refreshAiSetup(), refreshAiSetup()])
  expect(first).toBe(second)
  expect(asked).toHaveLength(2)
  expect(aiKeyStatus(first)).toBe('ready')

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
