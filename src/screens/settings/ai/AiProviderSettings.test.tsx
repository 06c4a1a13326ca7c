import { afterEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { LocaleProvider } from '../../../clients/LocaleProvider.tsx'
import { AiProviderSettings } from './AiProviderSettings.tsx'

afterEach(() => vi.unstubAllGlobals())

test('whoever comes to check a refused key finds it open, though ChatGPT is connected', async () => {
  const openai = { id: 'openai', name: 'OpenAI', auth: 'api-key', capabilities: { imageGeneration: true } }
  const answers = {
    'ai/providers': {
      providers: [openai],
      preferences: { textProvider: 'chatgpt', imageProvider: 'openai' },
      chatgpt: { signedIn: true, plan: 'free' },
    },
    'ai/credentials': {
      configured: { openai: true },
      statuses: { openai: { configured: true, validated: false, lastTestedAt: '2026-01-05T08:00:00.000Z' } },
    },
  }
  vi.stubGlobal('fetch', async (url: string) => {
    const answer = Object.entries(answers).find(([path]) => String(url).includes(path))
    return Response.json(answer?.[1] ?? {})
  })
  const page = await render(
    <LocaleProvider>
      <AiProviderSettings />
    </LocaleProvider>,
  )
  await expect.element(page.getByRole('button', { name: /^(Ändern|Change)$/ })).toBeVisible()
})
