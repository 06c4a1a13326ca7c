import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import {
  type Behaviour,
  FAKE_KEY,
  type FakeProviders,
  startFakeProviders,
} from '../../../tests/support/fake-providers.ts'
import { requestImage } from './images.ts'
import { extractStructuredJson } from './json-answer.ts'
import { testProviderCredential } from './key-test.ts'
import { blockedMessage, type ProviderHttpError } from './provider-request.ts'
import { requestStructured } from './structured.ts'

let fakes: FakeProviders
beforeAll(async () => {
  fakes = await startFakeProviders()
})
afterAll(() => fakes.stop())
beforeEach(() => {
  fakes.requests.length = 0
  fakes.behave = () => 'good'
  fakes.answer = '{"ok":true}'
})

/** For providers that never answer, and for those that would be asked again in a moment. */
const impatient = (behaviour?: Behaviour) => {
  const isPassing = typeof behaviour === 'object' && [429, 503].includes(behaviour.status)
  return behaviour === 'hang' || behaviour === 'stall'
    ? { timeoutMs: 200 }
    : isPassing
      ? { timeoutMs: 1900 }
      : {}
}

const png = 'data:image/png;base64,aGk='
const schema = { type: 'object', properties: {}, additionalProperties: false }
const ask = (request: Partial<Parameters<typeof requestStructured>[0]> = {}) =>
  requestStructured({
    provider: 'openai',
    prompt: 'Write',
    apiKey: FAKE_KEY,
    fetchImpl: fakes.fetch,
    ...request,
  })
const draw = (request: Partial<Parameters<typeof requestImage>[0]> = {}) =>
  requestImage({ provider: 'openai', prompt: 'A hill', apiKey: FAKE_KEY, fetchImpl: fakes.fetch, ...request })

describe('a question reaches every provider in its own form', () => {
  const text = { prompt: 'Write JSON' }
  const looking = { prompt: 'Look', images: [png], responseSchema: schema }
  const cases = [
    {
      provider: 'OpenAI',
      request: text,
      path: '/v1/responses',
      body: {
        model: 'gpt-6-luna',
        input: [{ role: 'user', content: [{ type: 'input_text', text: 'Write JSON' }] }],
        text: { format: { type: 'json_object' } },
      },
    },
    {
      provider: 'openai',
      request: { ...looking, model: 'gpt-6-astra' },
      path: '/v1/responses',
      body: {
        model: 'gpt-6-astra',
        input: [
          {
            role: 'user',
            content: [
              { type: 'input_text', text: 'Look' },
              { type: 'input_image', image_url: png },
            ],
          },
        ],
        text: { format: { type: 'json_schema', name: 'creator_plan', strict: true, schema } },
      },
    },
    {
      provider: 'anthropic',
      request: text,
      path: '/v1/messages',
      body: {
        model: 'claude-haiku-5-5',
        max_tokens: 64_000,
        messages: [{ role: 'user', content: 'Write JSON' }],
      },
    },
    {
      provider: 'anthropic',
      request: looking,
      path: '/v1/messages',
      body: {
        model: 'claude-haiku-5-5',
        max_tokens: 64_000,
        messages: [
          {
            role: 'user',
            content: [
              { type: 'text', text: 'Look' },
              { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'aGk=' } },
            ],
          },
        ],
      },
    },
    {
      provider: 'gemini',
      request: looking,
      path: '/v1beta/models/gemini-3.8-flash:generateContent',
      body: {
        contents: [
          {
            role: 'user',
            parts: [{ text: 'Look' }, { inlineData: { mimeType: 'image/png', data: 'aGk=' } }],
          },
        ],
        generationConfig: { responseMimeType: 'application/json' },
      },
    },
    ...[
      { provider: 'deepseek', model: 'deepseek-flash', path: '/chat/completions' },
      { provider: 'qwen', model: 'qwen3.8-flash', path: '/compatible-mode/v1/chat/completions' },
    ].map(({ provider, model, path }) => ({
      provider,
      request: { ...text, responseSchema: schema },
      path,
      body: {
        model,
        messages: [{ role: 'user', content: 'Write JSON' }],
        response_format: { type: 'json_object' },
        ...(provider === 'deepseek'
          ? { max_tokens: 64_000, thinking: { type: 'disabled' } }
          : { enable_thinking: false }),
      },
    })),
  ]
  for (const { provider, request, path, body } of cases) {
    test(`${provider}${'images' in request ? ' with a picture' : ''}`, async () => {
      fakes.answer = 'Here you are:\n```json\n{"title":"Grüße"}\n```'
      expect(await ask({ provider, ...request })).toEqual({ title: 'Grüße' })
      expect(fakes.requests).toMatchObject([{ method: 'POST', path, body }])
      expect(fakes.requests[0]?.body).toEqual(body)
    })
  }
})

describe('what goes wrong is said in plain words', () => {
  const cases: {
    provider?: string
    behaviour: Behaviour
    code: string
    message: RegExp
    status?: number
    billing?: string
  }[] = [
    {
      behaviour: { status: 401, code: 'insufficient_quota' },
      code: 'AI_PROVIDER_HTTP',
      message: /API-Key abgelehnt/,
      status: 401,
      billing: 'insufficient_quota',
    },
    {
      behaviour: { status: 429, code: 'insufficient_quota' },
      code: 'AI_PROVIDER_HTTP',
      message: /Guthaben/,
      billing: 'insufficient_quota',
    },
    {
      behaviour: { status: 429, code: 'slow_down' },
      code: 'AI_PROVIDER_HTTP',
      message: /begrenzt/,
      status: 429,
    },
    { behaviour: { status: 404 }, code: 'AI_PROVIDER_HTTP', message: /KI-Modell ist für diesen/ },
    // How Google and OpenAI say that a free key has no share of a model.
    ...[
      'Quota exceeded for metric: free_tier_requests, limit: 0, model: gemini-3.1-pro\nPlease retry in 0.1s.',
      'Request too large for gpt-image-2.5-flare on input-images per min: Limit 0, Requested 1.',
    ].map((message) => ({
      behaviour: { status: 429, message },
      code: 'AI_PROVIDER_HTTP',
      message: /KI-Modell ist für diesen/,
      status: 404,
    })),
    { behaviour: { status: 403 }, code: 'AI_PROVIDER_HTTP', message: /keine Berechtigung/ },
    {
      provider: 'gemini',
      behaviour: { status: 403, message: 'Your API key was reported as leaked. Please use another API key.' },
      code: 'AI_PROVIDER_HTTP',
      message: /API-Key abgelehnt/,
    },
    {
      behaviour: { status: 401, message: 'Missing scopes: api.model.images.request.' },
      code: 'AI_PROVIDER_HTTP',
      message: /keine Berechtigung/,
    },
    {
      behaviour: { status: 403, message: 'Your organization must be verified to use the model `gpt-6`.' },
      code: 'AI_PROVIDER_HTTP',
      message: /Verify Organization/,
    },
    { behaviour: { status: 503 }, code: 'AI_PROVIDER_HTTP', message: /vorübergehend/ },
    { behaviour: { status: 402 }, code: 'AI_PROVIDER_HTTP', message: /Guthaben/ },
    {
      behaviour: { status: 400, message: 'Your credit balance is too low to access the Anthropic API.' },
      code: 'AI_PROVIDER_HTTP',
      message: /Guthaben/,
      status: 402,
    },
    ...[
      { status: 400, message: 'You have reached your specified workspace API usage limits.' },
      { status: 429, message: 'Your prepayment credits are depleted.' },
      { status: 429, message: 'Your project has exceeded its monthly spending cap.' },
    ].map((behaviour) => ({ behaviour, code: 'AI_PROVIDER_HTTP', message: /Guthaben/, status: 402 })),
    {
      behaviour: { status: 400, code: 'billing_hard_limit_reached' },
      code: 'AI_PROVIDER_HTTP',
      message: /Guthaben/,
      billing: 'billing_hard_limit_reached',
    },
    {
      behaviour: { status: 400, code: 'Arrearage' },
      code: 'AI_PROVIDER_HTTP',
      message: /Guthaben/,
      billing: 'Arrearage',
    },
    {
      provider: 'qwen',
      behaviour: { status: 403, code: 'AllocationQuota.FreeTierOnly' },
      code: 'AI_PROVIDER_HTTP',
      message: /Guthaben/,
      billing: 'AllocationQuota.FreeTierOnly',
    },
    // Only for this minute.
    {
      provider: 'qwen',
      behaviour: { status: 429, code: 'insufficient_quota' },
      code: 'AI_PROVIDER_HTTP',
      message: /begrenzt/,
    },
    {
      provider: 'qwen',
      behaviour: { status: 400, code: 'data_inspection_failed' },
      code: 'AI_PROVIDER_RESPONSE',
      message: /^Alibaba Qwen hat diese Anfrage abgelehnt/,
    },
    {
      provider: 'deepseek',
      behaviour: { status: 400, message: 'Content Exists Risk' },
      code: 'AI_PROVIDER_RESPONSE',
      message: /^DeepSeek hat diese Anfrage abgelehnt/,
    },
    {
      behaviour: { status: 400, code: 'invalid_prompt' },
      code: 'AI_PROVIDER_RESPONSE',
      message: /^OpenAI hat diese Anfrage abgelehnt/,
    },
    {
      behaviour: { status: 429, retryAfter: '7200' },
      code: 'AI_PROVIDER_HTTP',
      message: /Versuche es (am \S+ )?ab \d\d:\d\d Uhr erneut/,
    },
    {
      provider: 'gemini',
      behaviour: {
        status: 429,
        message: 'Quota exceeded for metric: free_tier_requests, limit: 20\nPlease retry in 0.1s.',
        reason: 'GenerateRequestsPerDayPerProjectPerModel-FreeTier',
      },
      code: 'AI_PROVIDER_HTTP',
      message: /Versuche es (am \S+ )?ab \d\d:\d\d Uhr erneut/,
    },
    {
      provider: 'anthropic',
      behaviour: { status: 400, message: 'Output blocked by content filtering policy' },
      code: 'AI_PROVIDER_RESPONSE',
      message: /^Anthropic hat diese Anfrage abgelehnt/,
    },
    // With a VPN that leads elsewhere.
    {
      behaviour: { status: 403, code: 'unsupported_country_region_territory' },
      code: 'AI_PROVIDER_HTTP',
      message: /VPN/,
    },
    { behaviour: 'garbage', code: 'AI_PROVIDER_RESPONSE', message: /ungültige Antwort/ },
    { behaviour: 'refusal', code: 'AI_PROVIDER_RESPONSE', message: /abgelehnt/ },
    { behaviour: 'incomplete', code: 'AI_PROVIDER_RESPONSE', message: /weniger Slides/ },
    { behaviour: 'hang', code: 'AI_TIMEOUT', message: /Timeout/ },
    { behaviour: 'stall', code: 'AI_TIMEOUT', message: /Timeout/ },
    { behaviour: 'drop', code: 'AI_REQUEST_FAILED', message: /nicht abgeschlossen/ },
    { behaviour: 'cut', code: 'AI_REQUEST_FAILED', message: /nicht abgeschlossen/ },
    { behaviour: 'elsewhere', code: 'AI_REQUEST_FAILED', message: /nicht abgeschlossen/ },
    { behaviour: 'flood', code: 'AI_REQUEST_FAILED', message: /nicht abgeschlossen/ },
  ]
  for (const { provider = 'openai', behaviour, code, message, status, billing } of cases) {
    test(`${provider}: ${JSON.stringify(behaviour)}`, async () => {
      fakes.behave = () => behaviour
      const error = await ask({ provider, ...impatient(behaviour) }).catch(
        (reason: ProviderHttpError) => reason,
      )
      expect(error).toMatchObject({ code, message: expect.stringMatching(message), status: undefined })
      expect(error).not.toHaveProperty('cause')
      if (status) expect(error).toHaveProperty('providerStatus', status)
      if (code === 'AI_PROVIDER_HTTP') expect(error).toHaveProperty('providerCode', billing)
      expect(fakes.requests).toHaveLength(1)
    })
  }

  test('a computer that slept over its request has lost the connection: no AI took too long', async () => {
    fakes.behave = () => 'hang'
    const answer = ask({ timeoutMs: 200 })
    const now = Date.now() + 3_600_000
    const clock = vi.spyOn(Date, 'now').mockReturnValue(now)
    await expect(answer).rejects.toMatchObject({ code: 'AI_REQUEST_FAILED' })
    clock.mockRestore()
  })

  for (const provider of ['anthropic', 'gemini', 'deepseek']) {
    test(`${provider} refuses, stops in the middle or no longer knows the key`, async () => {
      fakes.behave = () => 'refusal'
      await expect(ask({ provider })).rejects.toThrow(/^(Anthropic|Google Gemini|DeepSeek) hat diese Anfrage/)
      fakes.behave = () => 'incomplete'
      // What can be read of it looks like an answer.
      fakes.answer = '{"slides":[{"title":"A"},{"ti'
      await expect(ask({ provider })).rejects.toThrow('weniger Slides')
      fakes.behave = () => 'good'
      await expect(ask({ provider, apiKey: 'revoked' })).rejects.toThrow('API-Key abgelehnt')
    })
  }

  test('an answer that DeepSeek had no room to finish is none', async () => {
    const message = { content: '{"slides":[{"title":"A"},{"ti' }
    const choices = [{ message, finish_reason: 'insufficient_system_resource' }]
    const fetchImpl = async () => Response.json({ choices })
    await expect(ask({ provider: 'deepseek', fetchImpl })).rejects.toThrow('brach ab')
  })

  test('an answer that the provider’s filter ended is a refusal: a shorter one would end there, too', async () => {
    const text = '{"slides":[{"title":"A"},{"ti'
    const output = [{ type: 'message', content: [{ type: 'output_text', text }] }]
    const answers = {
      openai: { status: 'incomplete', incomplete_details: { reason: 'content_filter' }, output },
      gemini: { candidates: [{ content: { parts: [{ text }] }, finishReason: 'RECITATION' }] },
      Gemini: { promptFeedback: { blockReason: 'OTHER' } },
    }
    for (const [provider, answer] of Object.entries(answers)) {
      const fetchImpl = async () => Response.json(answer)
      const message = expect.stringContaining('hat diese Anfrage abgelehnt')
      // An automation would pay for another try.
      await expect(ask({ provider, fetchImpl })).rejects.toMatchObject({
        message,
        details: { recovery: 'topic' },
      })
    }
  })

  const refusals = [
    {
      request: { provider: 'acme' },
      message: 'Unbekannter KI-Anbieter. Wähle einen unterstützten Anbieter.',
    },
    { request: { model: 'gpt 5' }, message: 'OpenAI unterstützt dieses Modell in Radarez nicht.' },
    { request: { apiKey: null }, message: 'Für OpenAI ist ein API-Key erforderlich.' },
    {
      request: { provider: 'qwen', images: [png] },
      message: 'Alibaba Qwen unterstützt in diesem Workflow keine Bildanalyse.',
      // Another try is refused, too: only another AI helps.
      details: { recovery: 'settings' },
    },
    { request: { prompt: 'x'.repeat(200_001) }, message: 'Prompt fehlt oder ist zu groß.' },
    { request: { images: Array(9).fill(png) }, message: 'Ungültige oder zu große Bilddaten.' },
    { request: { images: ['/etc/hosts'] }, message: 'Ungültige oder zu große Bilddaten.' },
    { request: { signal: AbortSignal.abort() }, message: 'AI-Anfrage abgebrochen.' },
  ]
  for (const { request, ...refusal } of refusals) {
    test(`${refusal.message} Nothing is sent.`, async () => {
      await expect(ask(request)).rejects.toMatchObject(refusal)
      expect(fakes.requests).toHaveLength(0)
    })
  }
})

test('a schema with bounds that strict answers do not know is taken all the same', async () => {
  const text = { type: 'string', maxLength: 150 }
  const properties = { title: text, maxLength: text }
  const responseSchema = { ...schema, properties, required: ['title', 'maxLength'] }
  expect(await ask({ responseSchema })).toEqual({ ok: true })
  const sent = fakes.requests[0]?.body.text.format.schema
  expect(sent.properties).toEqual({ title: { type: 'string' }, maxLength: { type: 'string' } })
})

test('an emoji that was cut in two keeps nobody from an answer', async () => {
  const prompt = 'Tea 🌿'.slice(0, -1)
  expect(await ask({ prompt })).toEqual({ ok: true })
  expect(await draw({ prompt })).toMatchObject({ mime: 'image/png' })
})

test('a slow answer is waited for', async () => {
  fakes.behave = () => 'slow'
  expect(await ask({ timeoutMs: 5000 })).toEqual({ ok: true })
})

test('a provider without room is asked again when it says, but never all the time, unless the credit is used up', async () => {
  // The second is Anthropic's own word for it. Whoever was told the same time may have been taken instead.
  const statuses = [429, 529, 429]
  const askedAt: number[] = []
  fakes.behave = (_request, index) => {
    askedAt.push(Date.now())
    const status = statuses[index]
    return status ? { status, message: 'Please retry in 0.01s.' } : 'good'
  }
  expect(await ask()).toEqual({ ok: true })
  const pausesMs = askedAt.slice(1).map((at, index) => at - askedAt[index]!)
  expect(pausesMs.map((ms) => ms > 900)).toEqual([true, true, true])
  fakes.behave = () => ({ status: 429, code: 'insufficient_quota', retryAfter: '1' })
  await expect(ask()).rejects.toThrow('Guthaben')
  expect(fakes.requests).toHaveLength(5)
})

test('a model that chats back, or says nothing, is asked for JSON once more', async () => {
  const answers = ['Gern geschehen!', '{"reply":"Gern geschehen!"}', '', 'Gern!']
  fakes.behave = () => {
    fakes.answer = answers.shift() ?? '{}'
    return 'good'
  }
  const request = { provider: 'anthropic', prompt: 'Danke!' }
  expect(await ask(request)).toEqual({ reply: 'Gern geschehen!' })
  expect(fakes.requests[1]?.body.messages[0].content).toBe('Danke!\n\nReturn ONLY valid JSON.')
  await expect(ask(request)).rejects.toMatchObject({ code: 'AI_NO_JSON' })
  expect(fakes.requests).toHaveLength(4)
})

test('what Google takes for somebody else’s words is written once more', async () => {
  const parts = [{ text: '{"title":"The Lord is my shepherd"}' }]
  const answers = [{ finishReason: 'RECITATION' }, { content: { parts }, finishReason: 'STOP' }]
  const fetchImpl = async () => Response.json({ candidates: [answers.shift()] })
  expect(await ask({ provider: 'gemini', fetchImpl })).toEqual({ title: 'The Lord is my shepherd' })
})

test('a caller who gives up ends the request at once', async () => {
  fakes.behave = () => 'hang'
  const caller = new AbortController()
  const answer = ask({ signal: caller.signal })
  setTimeout(() => caller.abort(), 50)
  await expect(answer).rejects.toMatchObject({ code: 'AI_CANCELLED' })
})

describe('the JSON in an answer', () => {
  const cases: { answer: string; gives?: unknown }[] = [
    { answer: '42', gives: 42 },
    { answer: 'Sure {oops} and [1, "a ] b"] done', gives: [1, 'a ] b'] },
    { answer: '{"a": "\\"}"} trailing', gives: { a: '"}' } },
    {
      answer:
        'Gern: {"slides": [{"title": "„Meal Prep": 5 Tipps"}, {"title": "Sag: „Ja", nicht „Nein"", "n": 1}]}',
      gives: { slides: [{ title: '„Meal Prep": 5 Tipps' }, { title: 'Sag: „Ja", nicht „Nein"', n: 1 }] },
    },
    { answer: '{"body": "One\nTwo \\"three\\""}', gives: { body: 'One\nTwo "three"' } },
    { answer: 'Gern: {"title": "„Nie", "body": "ohne Ende"}', gives: { title: '„Nie', body: 'ohne Ende' } },
    {
      answer: '{"slides": [{"title": "Sag „Nein"}, {"title": "Mit „Ja" beginnen"}]}',
      gives: { slides: [{ title: 'Sag „Nein' }, { title: 'Mit „Ja" beginnen' }] },
    },
    { answer: '```json\n{"a": 1}\n```', gives: { a: 1 } },
    {
      answer: '{"tags": ["a", "b",], "slides": [{"n": 1},\n],}',
      gives: { tags: ['a', 'b'], slides: [{ n: 1 }] },
    },
    { answer: 'no JSON at all' },
    { answer: '[{'.repeat(500_000) },
  ]
  for (const { answer, gives } of cases) {
    test(`${answer.slice(0, 40)} ${gives === undefined ? 'is refused' : 'is found'}`, () => {
      if (gives === undefined) expect(() => extractStructuredJson(answer)).toThrow('kein gültiges JSON')
      else expect(extractStructuredJson(answer)).toEqual(gives)
    })
  }
})

describe('a picture', () => {
  test('is asked for in plain JSON', async () => {
    expect(await draw()).toMatchObject({
      mime: 'image/png',
      model: 'gpt-image-2.5-flare',
      provider: 'openai',
    })
    expect(fakes.requests[0]).toMatchObject({ path: '/v1/images/generations' })
    expect(fakes.requests[0]?.body).toEqual({
      model: 'gpt-image-2.5-flare',
      prompt: 'A hill',
      n: 1,
      size: '1024x1536',
      quality: 'medium',
      background: 'opaque',
      output_format: 'png',
    })
  })

  test('is drawn after another one', async () => {
    await draw({
      referenceImage: 'data:image/jpeg;base64,aGk=',
      background: 'transparent',
      size: '1024x1024',
    })
    const { path, body } = fakes.requests[0] ?? {}
    expect(path).toBe('/v1/images/edits')
    const fields = Array.from(body.matchAll(/name="(\w+)"/g), ([, name]: string[]) => name)
    expect(fields).toEqual([
      'model',
      'prompt',
      'n',
      'size',
      'background',
      'quality',
      'output_format',
      'image',
    ])
    expect(body).toMatch(/filename="reference\.jpeg"\r\nContent-Type: image\/jpeg\r\n\r\nhi/)
  })

  test('may take four minutes', async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const picture = draw({
      fetchImpl: (_address, request) =>
        new Promise((resolve, reject) => {
          request?.signal?.addEventListener('abort', reject)
          setTimeout(() => resolve(Response.json({ data: [{ b64_json: 'iVBORw0KGgo=' }] })), 240_000)
        }),
    })
    await Promise.all([vi.advanceTimersByTimeAsync(240_000), picture])
  })

  const failures: { message: string; behaviour?: Behaviour; request?: object }[] = [
    {
      request: { provider: 'anthropic' },
      message: 'Anthropic unterstützt dieses Bildmodell in Radarez nicht.',
    },
    { request: { referenceImage: '/media/1.png' }, message: 'Das Referenzbild ist ungültig.' },
    { behaviour: 'refusal', message: 'Der Bildanbieter hat kein Bild geliefert.' },
    {
      behaviour: { status: 400, code: 'moderation_blocked' },
      message: 'OpenAI hat diese Anfrage abgelehnt. Bitte das Thema anpassen.',
    },
    { behaviour: 'hang', message: 'Bildgenerierung wurde wegen Timeout oder Abbruch beendet.' },
  ]
  for (const { message, behaviour = 'good', request } of failures) {
    test(message, async () => {
      fakes.behave = () => behaviour
      await expect(draw({ ...impatient(behaviour), ...request })).rejects.toThrow(message)
    })
  }
})

describe('a key is tested without generating anything', () => {
  for (const provider of ['openai', 'anthropic', 'gemini', 'deepseek', 'qwen', 'elevenlabs'] as const) {
    test(provider, async () => {
      const check = (apiKey: string) => testProviderCredential({ provider, apiKey, fetchImpl: fakes.fetch })
      expect(await check(FAKE_KEY)).toEqual({ valid: true, provider })
      for (const key of ['wrong', 'test-…3a91']) {
        await expect(check(key)).rejects.toMatchObject({ code: 'AI_CREDENTIAL_INVALID' })
      }
      expect(fakes.requests.map(({ method }) => method)).toEqual(['GET', 'GET'])
    })
  }

  test('a provider that is busy or down says nothing about it', async () => {
    for (const status of [429, 500, 503]) {
      fakes.behave = () => ({ status })
      const check = testProviderCredential({ provider: 'openai', apiKey: FAKE_KEY, fetchImpl: fakes.fetch })
      await expect(check).rejects.toMatchObject({ code: 'AI_CREDENTIAL_TEST_FAILED' })
    }
  })

  test.each([
    ['openai', { status: 403, code: 'unsupported_country_region_territory' }],
    ['anthropic', { status: 403, message: 'Request not allowed' }],
    ['gemini', { status: 400, message: 'User location is not supported for the API use.' }],
    ['openai', 'garbage'],
  ] as const)(
    'a country or network where %s is blocked says nothing about it',
    async (provider, behaviour) => {
      fakes.behave = () => behaviour
      const check = testProviderCredential({ provider, apiKey: FAKE_KEY, fetchImpl: fakes.fetch })
      await expect(check).rejects.toMatchObject({ message: blockedMessage })
    },
  )

  test('one that may only speak, or has no credit left, is valid', async () => {
    fakes.behave = () => ({ status: 401, detail: 'authentication_error', code: 'missing_permissions' })
    const check = () =>
      testProviderCredential({ provider: 'elevenlabs', apiKey: FAKE_KEY, fetchImpl: fakes.fetch })
    expect(await check()).toMatchObject({ valid: true })
    fakes.behave = () => ({ status: 401, detail: 'quota_exceeded' })
    expect(await check()).toMatchObject({ valid: true })
    fakes.behave = () => ({ status: 401, detail: 'invalid_api_key' })
    await expect(check()).rejects.toMatchObject({ code: 'AI_CREDENTIAL_INVALID' })
  })

  test('one that may write and draw, but not list models, is valid', async () => {
    fakes.behave = () => ({
      status: 403,
      message: 'You have insufficient permissions for this operation. Missing scopes: api.model.read.',
    })
    const check = testProviderCredential({ provider: 'openai', apiKey: FAKE_KEY, fetchImpl: fakes.fetch })
    expect(await check).toMatchObject({ valid: true })
  })
})
