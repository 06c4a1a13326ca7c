import { afterEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { refreshAiSetup } from '../../../clients/ai-setup.ts'
import { LocaleProvider } from '../../../clients/LocaleProvider.tsx'
import { AiProviderSettings } from './AiProviderSettings.tsx'

afterEach(() => vi.unstubAllGlobals())

const openai = {
  id: 'openai',
  name: 'OpenAI',
  auth: 'api-key',
  capabilities: { text: true, imageGeneration: true },
}

/** With what the service answers, by path. `refusal` answers whoever stores a key. */
async function open(answers: Record<string, object>, refusal?: object) {
  const asked: string[] = []
  vi.stubGlobal('fetch', async (url: string, request?: RequestInit) => {
    if (refusal && request?.method === 'POST') return Response.json(refusal, { status: 400 })
    const path = Object.keys(answers).find((each) => String(url).includes(each))
    asked.push(String(url))
    return Response.json(path ? answers[path] : {})
  })
  // An earlier test had other providers.
  await refreshAiSetup()
  const page = await render(
    <LocaleProvider>
      <AiProviderSettings />
    </LocaleProvider>,
  )
  return { page, asked }
}

test('whoever comes to check a refused key finds it open, though ChatGPT is connected', async () => {
  const { page } = await open({
    'ai/providers': {
      providers: [openai],
      preferences: { textProvider: 'chatgpt', imageProvider: 'openai' },
      chatgpt: { signedIn: true, plan: 'free' },
    },
    'ai/credentials': {
      configured: { openai: true },
      statuses: { openai: { configured: true, validated: false, lastTestedAt: '2026-01-05T08:00:00.000Z' } },
    },
  })
  await expect.element(page.getByRole('button', { name: /^(Ändern|Change)$/ })).toBeVisible()
})

test('a client’s key that is replaced does nothing for a brand without AI, unless its owner says so', async () => {
  const { page, asked } = await open({
    'ai/providers': {
      providers: [openai],
      preferences: { textProvider: 'chatgpt', imageProvider: 'chatgpt' },
      chatgpt: { signedIn: false },
    },
    'ai/credentials': { configured: { openai: true }, statuses: {} },
  })
  await page.getByRole('button', { name: /^(Ändern|Change)$/ }).click()
  await expect
    .element(page.getByText(/alle Marken, die OpenAI nutzen|every brand that uses OpenAI/))
    .toBeVisible()
  await page.getByLabelText(/^API[- ]key$/i).fill('sk-new')
  await page.getByRole('button', { name: /^(Prüfen & speichern|Check & save)$/ }).click()
  await expect.element(page.getByText(/^(Key geprüft und gespeichert|Key checked and saved)/)).toBeVisible()
  await expect
    .element(page.getByRole('button', { name: /^(OpenAI übernehmen lassen|Let OpenAI take over)$/ }))
    .toBeVisible()
  expect(asked.filter((url) => url.includes('ai/preferences'))).toEqual([])
})

test('whoever gives a task to a provider without a key reads that it is not connected; nobody else is named', async () => {
  const anthropic = { id: 'anthropic', name: 'Anthropic', auth: 'api-key', capabilities: { text: true } }
  const configured = { openai: true, anthropic: false, chatgpt: false }
  const { page } = await open({
    'ai/providers': {
      providers: [openai, anthropic, { id: 'chatgpt', name: 'ChatGPT', subscription: true }],
      preferences: { textProvider: 'openai', imageProvider: 'chatgpt' },
      chatgpt: { signedIn: false },
    },
    'ai/credentials': { configured, statuses: {} },
  })
  await page.getByLabelText('Text', { exact: true }).selectOptions('anthropic')
  await page.getByRole('button', { name: /^(Aufgaben speichern|Save assignments)$/ }).click()
  await expect.element(page.getByText(/^Anthropic (ist nicht verbunden|is not connected)\.$/)).toBeVisible()
  expect(page.getByText(/^ChatGPT (ist nicht verbunden|is not connected)\.$/).elements()).toEqual([])
  // Its key is entered right above.
  configured.anthropic = true
  await refreshAiSetup()
  await expect
    .element(page.getByText(/^Anthropic (ist nicht verbunden|is not connected)\.$/))
    .not.toBeInTheDocument()
})

test('a key that was good says so of itself, not of the one that was opened meanwhile', async () => {
  const anthropic = { id: 'anthropic', name: 'Anthropic', auth: 'api-key', capabilities: { text: true } }
  const { page } = await open({
    'ai/providers': { providers: [openai, anthropic], preferences: {}, chatgpt: { signedIn: false } },
    'ai/credentials': { configured: { openai: true }, statuses: {}, valid: true },
  })
  const answer = Promise.withResolvers<void>()
  const answerAtOnce = fetch
  vi.stubGlobal('fetch', async (url: string, request?: RequestInit) => {
    if (request?.method === 'POST') await answer.promise
    return answerAtOnce(url, request)
  })
  await page.getByRole('button', { name: /^(Ändern|Change)$/ }).click()
  await page.getByRole('button', { name: /^(Verbindung testen|Test connection)$/ }).click()
  await page.getByRole('button', { name: /^(Key hinzufügen|Add key)$/ }).click()
  const readAgain = vi.fn(answerAtOnce)
  vi.stubGlobal('fetch', readAgain)
  answer.resolve()
  await expect.poll(() => readAgain.mock.calls.length).toBeGreaterThan(1)
  await refreshAiSetup()
  expect(page.getByText(/^(Verbindung erfolgreich geprüft|Connection checked)/).elements()).toEqual([])
})

test('a provider that keeps its task after all keeps the model that was chosen for it', async () => {
  const anthropic = { id: 'anthropic', name: 'Anthropic', auth: 'api-key', capabilities: { text: true } }
  const { page } = await open({
    'ai/providers': {
      providers: [{ ...openai, models: ['usual', 'chosen'] }, anthropic],
      preferences: { textProvider: 'openai', textModel: 'chosen' },
    },
    'ai/credentials': { configured: { openai: true }, statuses: {} },
  })
  const task = page.getByLabelText('Text', { exact: true })
  await task.selectOptions('anthropic')
  await task.selectOptions('openai')
  await expect.element(page.getByLabelText(/^Text: Mode/)).toHaveValue('chosen')
})

test('whoever changes who makes pictures leaves the texts to whom another window gave them', async () => {
  const chatgpt = { id: 'chatgpt', name: 'ChatGPT', subscription: true, imageModels: ['plan'] }
  const { page } = await open({
    'ai/providers': {
      providers: [openai, chatgpt],
      preferences: { textProvider: 'openai', imageProvider: 'openai' },
    },
    'ai/credentials': { configured: { openai: true }, statuses: {} },
  })
  const sent = vi.spyOn(window, 'fetch')
  await page.getByLabelText(/^(Bild-Erzeugung|Image generation)$/).selectOptions('chatgpt')
  await page.getByRole('button', { name: /^(Aufgaben speichern|Save assignments)$/ }).click()
  const choice = () => sent.mock.calls.find(([url]) => String(url).includes('ai/preferences'))?.[1]?.body
  await expect
    .poll(() => JSON.parse(String(choice())))
    .toEqual({ imageProvider: 'chatgpt', imageModel: 'plan' })
})

for (const [id, cure] of [
  ['qwen', /region/i],
  ['gemini', /AQ\./],
] as const) {
  test(`copying a refused key of ${id} again would not help, and something else is said to`, async () => {
    const provider = { id, name: id, auth: 'api-key', capabilities: { text: true } }
    const answers = {
      'ai/providers': { providers: [provider], preferences: {}, chatgpt: { signedIn: false } },
      'ai/credentials': { configured: { [id]: true }, statuses: {} },
    }
    const { page } = await open(answers, { error: 'No.', code: 'key-refused' })
    await page.getByRole('button', { name: /^(Ändern|Change)$/ }).click()
    await page.getByLabelText(/^API[- ]key$/i).fill('sk-frankfurt')
    await page.getByRole('button', { name: /^(Prüfen & speichern|Check & save)$/ }).click()
    await expect.element(page.getByText(cure)).toBeVisible()
  })
}
