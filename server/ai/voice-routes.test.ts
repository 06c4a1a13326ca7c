import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { serveRoutes } from '../../tests/support/serve-routes.ts'
import { openDocumentStore } from '../core/document-store.ts'
import { createVoiceRoutes } from './voice-routes.ts'

test('a long text may take minutes to be spoken: whoever pays for it gets it', async () => {
  const data = await mkdtemp(join(tmpdir(), 'radarez-voice-'))
  await mkdir(join(data, 'media'))
  const store = openDocumentStore({ file: ':memory:' })
  const service = await serveRoutes(
    createVoiceRoutes({
      store,
      data,
      credentials: { get: async () => 'key' },
      preferencesOf: (() => ({ voiceId: 'anna', voiceModel: 'eleven_v3' })) as never,
      workspaceFor: () => ({ id: 'main', name: 'Loma' }) as never,
      now: () => '2026-03-01T12:00:00.000Z',
    }),
  )
  const realFetch = fetch
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const provider = vi.fn(
    (_address: unknown, { signal }: RequestInit = {}) =>
      new Promise<Response>((answer, end) => {
        signal?.addEventListener('abort', () => end(signal.reason))
        setTimeout(() => answer(new Response('ID3 Hallo')), 150_000)
      }),
  )
  vi.stubGlobal('fetch', (address: unknown, request?: RequestInit) =>
    String(address).includes('text-to-speech')
      ? provider(address, request)
      : realFetch(address as string, request),
  )
  try {
    const spoken = service.ask('/api/ai/voice', { text: 'Hallo' })
    await vi.waitFor(() => expect(provider).toHaveBeenCalled())
    await vi.advanceTimersByTimeAsync(150_000)
    expect((await spoken).status).toBe(201)
  } finally {
    vi.useRealTimers()
    vi.unstubAllGlobals()
    await service.stop()
    store.close()
    await rm(data, { recursive: true })
  }
})
