import { createRequire } from 'node:module'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { FAKE_KEY, type FakeProviders, startFakeProviders } from '../../../tests/support/fake-providers.ts'

// Our fakes were written by whoever wrote what talks to them. Here the providers' own clients do, each asking what
// the service asks.
const folder = process.env.OFFICIAL_CLIENTS

let fakes: FakeProviders
beforeAll(async () => {
  fakes = await startFakeProviders()
})
afterAll(() => fakes.stop())

// biome-ignore lint/suspicious/noExplicitAny: these packages are not installed with the project
type Client = any

async function load(name: string): Promise<Client> {
  const found = createRequire(join(folder ?? '', 'package.json')).resolve(name)
  return import(pathToFileURL(found).href)
}

const at = (host: string) => `${fakes.url}/${host}`
const message = { role: 'user', content: 'Write JSON' }

async function chat(baseURL: string, model: string): Promise<unknown> {
  const { OpenAI } = await load('openai')
  const client = new OpenAI({ apiKey: FAKE_KEY, baseURL, maxRetries: 0 })
  await client.models.list()
  const format = { type: 'json_object' }
  const { choices } = await client.chat.completions.create({
    model,
    messages: [message],
    response_format: format,
  })
  return choices[0].message.content
}

const clients: Record<string, () => Promise<unknown>> = {
  async openai() {
    const { OpenAI } = await load('openai')
    const client = new OpenAI({ apiKey: FAKE_KEY, baseURL: at('api.openai.com/v1'), maxRetries: 0 })
    await client.models.list()
    const { data } = await client.images.generate({ model: 'gpt-image-2.5-flare', prompt: 'A hill', n: 1 })
    expect(data[0].b64_json.length).toBeGreaterThan(50)
    const text = { format: { type: 'json_object' } }
    return (await client.responses.create({ model: 'gpt-6-luna', input: [message], text })).output_text
  },
  deepseek: () => chat(at('api.deepseek.com'), 'deepseek-flash'),
  qwen: () => chat(at('dashscope-intl.aliyuncs.com/compatible-mode/v1'), 'qwen3.8-flash'),
  async anthropic() {
    const { Anthropic } = await load('@anthropic-ai/sdk')
    const client = new Anthropic({ apiKey: FAKE_KEY, baseURL: at('api.anthropic.com'), maxRetries: 0 })
    await client.models.list()
    const request = { model: 'claude-haiku-5-5', max_tokens: 16_000, messages: [message] }
    const { content } = await client.messages.create(request)
    return content.find(({ type }: Client) => type === 'text').text
  },
  async gemini() {
    const { GoogleGenAI } = await load('@google/genai')
    const baseUrl = at('generativelanguage.googleapis.com')
    const client = new GoogleGenAI({ apiKey: FAKE_KEY, httpOptions: { baseUrl } })
    return (await client.models.generateContent({ model: 'gemini-3.8-flash', contents: 'Write JSON' })).text
  },
  async elevenlabs() {
    const { ElevenLabsClient } = await load('@elevenlabs/elevenlabs-js')
    const client = new ElevenLabsClient({ apiKey: FAKE_KEY, baseUrl: at('api.elevenlabs.io'), maxRetries: 0 })
    const { voices } = await client.voices.getAll()
    const speech = { text: fakes.answer, modelId: 'eleven_multilingual_v2', outputFormat: 'mp3_44100_128' }
    const sound = await client.textToSpeech.convert(voices[0].voiceId, speech)
    return (await new Response(sound).text()).replace(/^ID3 /, '')
  },
}

for (const [provider, ask] of Object.entries(clients)) {
  const title = `the client of ${provider} accepts what our fake answers`
  const skipped = `${title} (skipped: OFFICIAL_CLIENTS names no folder that has the clients installed)`
  test.skipIf(!folder)(folder ? title : skipped, async () => {
    expect(await ask()).toBe(fakes.answer)
  })
}
