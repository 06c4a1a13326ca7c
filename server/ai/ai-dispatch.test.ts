import { mkdir, mkdtemp, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import type { AiRequest } from '../../src/models/ai/structured-task.ts'
import { FAKE_KEY, type FakeProviders, startFakeProviders } from '../../tests/support/fake-providers.ts'
import { type CoreStore, openDocumentStore } from '../core/document-store.ts'
import { createAiChoice } from './ai-choice.ts'
import { type AiTasks, createAiDispatch } from './ai-dispatch.ts'
import { createAiPreferences } from './ai-preferences.ts'
import { createAiRouter, withChatGPTRoute } from './ai-router.ts'
import { ChatGPTError } from './chatgpt/chatgpt-errors.ts'
import type { ChatGPTPlan, PlanImageRequest, PlanTextRequest } from './chatgpt/chatgpt-plan.ts'

let fakes: FakeProviders
let data: string
let store: CoreStore
const planRequests: (PlanTextRequest | PlanImageRequest)[] = []
let planAnswer: unknown

beforeAll(async () => {
  fakes = await startFakeProviders()
  data = await mkdtemp(join(tmpdir(), 'radarez-dispatch-'))
})
afterAll(async () => {
  await fakes.stop()
  await rm(data, { recursive: true })
})
beforeEach(() => {
  vi.stubGlobal('fetch', fakes.fetch)
  store = openDocumentStore({ file: ':memory:' })
  fakes.behave = () => 'good'
  fakes.requests.length = 0
  planRequests.length = 0
  planAnswer = { slides: [{ title: 'A', body: 'B' }] }
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.unstubAllEnvs()
  store.close()
})

const twoSlides = '{"slides":[{"title":"A","body":""},{"title":"B","body":""}]}'

const plan: ChatGPTPlan = {
  status: () => Promise.reject(new Error('Not asked here.')),
  quickStatus: async () => ({ available: true, signedIn: true }),
  async generate(request) {
    planRequests.push(request)
    return planAnswer
  },
  async generateImage(request) {
    planRequests.push(request)
    const bytes = Buffer.from('picture')
    return { bytes, mime: 'image/png', provider: 'chatgpt', model: 'chatgpt-image' }
  },
}

function dispatch(tasks: Partial<AiTasks> = {}) {
  const details = () => Promise.reject(new Error('Not asked here.'))
  const credentials = { get: async () => FAKE_KEY, markTested: vi.fn(), lastTest: () => null, details }
  return createAiDispatch({
    data,
    router: withChatGPTRoute(createAiRouter({ credentials }), plan),
    preferencesOf: createAiPreferences(store),
    choiceFor: createAiChoice(store),
    tasks: { modules: [], described: {}, offline: [], ...tasks },
  })
}

describe('the brand decides who answers', () => {
  const cases = [
    { settings: {}, own: null, answers: ['chatgpt', 'gpt-6-astra'] },
    {
      settings: { textProvider: 'gemini', textModel: 'gemini-3.1-pro-preview' },
      own: null,
      answers: ['gemini', 'gemini-3.1-pro-preview'],
    },
    {
      settings: { textProvider: 'gemini', textModel: 'gemini-3.1-pro-preview' },
      own: { textProvider: 'anthropic' },
      answers: ['anthropic', 'claude-haiku-5-5'],
    },
    { settings: { aiProvider: 'qwen' }, own: { textProvider: 'gone' }, answers: ['qwen', 'qwen3.8-flash'] },
  ]
  for (const { settings, own, answers } of cases) {
    test(`${JSON.stringify({ settings, own })}`, async () => {
      store.put('settings', { id: 'main', ...settings })
      if (own) store.put('workspace-ai', { id: 'bakery', ...own })
      fakes.answer = twoSlides
      planAnswer = JSON.parse(twoSlides)
      const request = { slideCount: 2, provider: 'openai', model: 'gpt-6-astra', workspaceId: 'bakery' }
      const { provider, model } = await dispatch().generateSelected(request)
      expect([provider, model]).toEqual(answers)
    })
  }
})

describe('the ChatGPT plan works at the speed of the brand', () => {
  const cases: { request: AiRequest; settings?: object; asks: object }[] = [
    { request: { task: 'slides' }, asks: { routed: true, model: 'gpt-6.1-sol', effort: 'low' } },
    {
      request: { task: 'slides' },
      settings: { aiSpeed: 'balanced', aiSpeedOverrides: { write: { effort: 'high' } } },
      asks: { routed: true, model: 'gpt-6-astra', effort: 'high' },
    },
    { request: { task: 'native-review' }, asks: { agentFast: undefined, effort: undefined } },
  ]
  for (const { request, settings, asks } of cases) {
    test(JSON.stringify({ ...request, ...settings }), async () => {
      store.put('settings', { id: 'main', ...settings })
      await dispatch().generateSelected({ ...request, slideCount: 1 })
      expect(planRequests).toMatchObject([asks])
    })
  }
})

test.each([
  // No platform would take a post with it.
  [String.raw`Tea \ud83c🍵`, 'Tea 🍵'],
  ['**Drei** Suppen, **eine Pfanne**', 'Drei Suppen, eine Pfanne'],
  ['What the f**k, s**t', 'What the f**k, s**t'],
  [String.raw`Eins\\n**Zwei**`, 'Eins\nZwei'],
])('of what a model writes, %s, slides show plain text', async (written, title) => {
  planAnswer = JSON.parse(`[{"slides":[{"title":"${written}","body":""}]}]`)
  const { slides } = await dispatch().generateSelected({ task: 'slides', slideCount: 1 })
  expect(slides).toMatchObject([{ title }])
})

test('what a template says beside title and body is written anew only where it was sent', async () => {
  const written = { title: 'A', body: '', texts: ['Mythos'] }
  planAnswer = { slides: [written] }
  const current = { title: 'B', body: '' }
  const rewrite = (currentSlides: object[]) =>
    dispatch().generateSelected({ task: 'slides', slideCount: 1, rewrite: true, currentSlides })
  expect((await rewrite([{ ...current, texts: ['Irrtum'] }])).slides).toEqual([written])
  expect((await rewrite([current])).slides).toEqual([{ title: 'A', body: '' }])
})

test('a version of a post with 35 slides gets new texts: all that its originals say has room in the prompt, and what they look like stays out', async () => {
  store.put('settings', { id: 'main', textProvider: 'openai' })
  const texts = Array.from({ length: 35 }, (_, index) => ({ title: `Abend ${index + 1}`, body: '' }))
  fakes.answer = JSON.stringify({ slides: texts.map(({ title }) => ({ title, body: null })) })
  const seen = 'Diffuse window light from the left, and calm empty space above a kitchen counter. '.repeat(13)
  const said = 'Tidy up the kitchen before you sit down, and the evening is yours. '.repeat(16)
  const analysed = {
    content: { visibleText: said, meaning: said, naturalTranslation: said },
    imageBrief: seen,
    visual: { seen },
    imageStyle: { seen },
  }
  const blueprint = { slides: texts.map(() => analysed) }
  const request = { task: 'slides', slideCount: 35, rewrite: true, currentSlides: texts }
  const { slides } = await dispatch().generateSelected({ ...request, source: { blueprint } })
  expect(slides).toEqual(texts)
  expect(JSON.stringify(fakes.requests[0]?.body)).toContain('Tidy up')
})

test('a model whose answer has another form is asked once more, and told what was wrong', async () => {
  store.put('settings', { id: 'main', textProvider: 'anthropic' })
  const answers = ['Hello to you all', 'Hello']
  fakes.behave = () => {
    fakes.answer = JSON.stringify({ greeting: answers.shift() ?? 'Hello again' })
    return 'good'
  }
  const hello = {
    prompt: 'Say hello',
    schema: { properties: { greeting: { type: 'string', maxLength: 5 } } },
    validate(answer: unknown) {
      const { greeting } = answer as { greeting: string }
      if (greeting.length > 5) throw new Error('Too long.')
      return { greeting }
    },
  }
  const { generateSelected } = dispatch({ modules: [() => hello] })
  expect(await generateSelected({ task: 'hello' })).toMatchObject({ greeting: 'Hello' })
  const [first, second] = fakes.requests.map(({ body }) => JSON.stringify(body))
  expect(first).not.toContain('maxLength')
  expect(second).toMatch(/Too long\..*maxLength/)
  await expect(generateSelected({ task: 'hello' })).rejects.toThrow('Too long.')
  expect(fakes.requests).toHaveLength(4)
})

test('a model that the plan refuses is named, with the way to choose another', async () => {
  planAnswer = Promise.reject(new ChatGPTError('CHATGPT_MODEL_UNAVAILABLE'))
  await expect(dispatch().generateSelected({ task: 'slides' })).rejects.toThrow(
    /GPT-6\.1 Sol .* Tempo ein anderes Modell/,
  )
})

describe('a domain adds tasks of its own', () => {
  const hello = {
    prompt: 'Say hello',
    schema: { type: 'object' },
    validate: (answer: unknown) => ({ greeting: String(answer), provider: 'mine' }),
    fast: true,
  }

  test('a module writes the prompt, all but the date', async () => {
    const { generateSelected } = dispatch({
      modules: [() => null, ({ task }) => (task === 'hello' ? hello : null)],
    })
    planAnswer = 'Hi'
    expect(await generateSelected({ task: 'hello' })).toEqual({
      greeting: 'Hi',
      engine: 'chatgpt',
      provider: 'chatgpt',
      model: 'gpt-6-astra',
    })
    const prompt = expect.stringMatching(/^Say hello\nToday is .*\.$/)
    expect(planRequests).toEqual([
      { prompt, responseSchema: hello.schema, images: [], agentFast: true, effort: undefined },
    ])
  })

  test('a description is wrapped in the rules for every task', async () => {
    const described = { ideas: { describe: () => 'five ideas', schema: () => ({ type: 'object' }) } }
    planAnswer = { ideas: [] }
    const request = { task: 'ideas', language: 'fr', brand: 'Nook', images: ['data:image/png;base64,aGk='] }
    await dispatch({ described }).generateSelected(request)
    const { prompt = '' } = planRequests[0] ?? {}
    expect(prompt).toMatch(
      /^Return ONLY valid JSON\. Task: five ideas\. .*French.* Preserve verified facts\./,
    )
    const today = new Date().toLocaleDateString('en', { dateStyle: 'full' })
    expect(prompt).toContain(`Input: {"task":"ideas","language":"fr","brand":"Nook"}\nToday is ${today}.`)
    await dispatch({ described }).generateSelected({ ...request, brand: 'My brand' })
    expect(planRequests[1]?.prompt).toMatch(/placeholder. Never write it\.$/)
  })
})

describe('an answer that breaks the rules of its task is refused', () => {
  const cases = [
    {
      request: { task: 'slides', slideCount: 1 },
      answer: { slides: [{ title: 'A', body: 1 }] },
      message: 'keinen gültigen Slide-Entwurf',
    },
    {
      // It would take the words off the slide.
      request: { task: 'slides', slideCount: 1, currentSlides: [{ title: 'A', body: '' }] },
      answer: { slides: [{ title: ' ', body: '' }] },
      message: 'keinen gültigen Slide-Entwurf',
    },
    {
      request: { task: 'reference', imageCount: 2 },
      answer: { blueprint: { slides: [{}] } },
      message: 'keine gültige Referenzanalyse',
    },
    { request: { task: 'campaign' }, answer: {}, message: 'kein gültiges Kampagnenbriefing' },
    { request: { task: 'anything' }, answer: {}, message: 'Unbekannte KI-Aufgabe: anything' },
  ]
  for (const { request, answer, message } of cases) {
    test(request.task, async () => {
      planAnswer = answer
      await expect(dispatch().generateSelected(request)).rejects.toThrow(message)
    })
  }
})

describe('pictures to look at', () => {
  const look = (path: string) =>
    dispatch().generateSelected({ kind: 'vision', slideCount: 1, images: [path] })

  test('are read from the data directory under their real type', async () => {
    const path = join(data, 'slide.png')
    await writeFile(
      path,
      await sharp({ create: { width: 2, height: 2, channels: 3, background: '#fff' } })
        .webp()
        .toBuffer(),
    )
    await look(path)
    expect(planRequests[0]).toMatchObject({ images: [expect.stringMatching(/^data:image\/webp;base64,/)] })
  })

  test('never take another file of this computer along', async () => {
    await writeFile(join(data, 'auth.json'), '{"token":"secret"}')
    await symlink('/etc/hostname', join(data, 'link.png'))
    await writeFile(join(data, 'big.png'), Buffer.alloc(16_000_001))
    const refused = 'Ungültiges Analysebild.'
    await expect(look(join(data, 'auth.json'))).rejects.toThrow(refused)
    await expect(look(join(data, 'link.png'))).rejects.toThrow(refused)
    await expect(look('/etc/hostname')).rejects.toThrow(refused)
    await expect(look(join(data, 'gone.png'))).rejects.toThrow(refused)
    await expect(look(join(data, 'big.png'))).rejects.toThrow('Das Analysebild ist zu groß.')
    expect(planRequests).toEqual([])
  })
})

describe('a generated picture', () => {
  test('is drawn after a captured original and kept for its owner only', async () => {
    const referencePath = join(data, 'original.webp')
    await sharp({ create: { width: 2, height: 2, channels: 3, background: '#fff' } }).toFile(referencePath)
    const image = await dispatch().generateCommercialImage({ prompt: 'A hill', referencePath })
    expect(planRequests[0]).toMatchObject({
      prompt: 'A hill',
      referenceImage: expect.stringMatching(/^data:image\/jpeg;base64,\/9j/),
      background: 'opaque',
      size: '1024x1536',
      orchestrator: { model: 'gpt-6-luna', effort: 'low' },
    })
    expect(image).toMatchObject({ size: 7, generator: 'provider-imagegen', model: 'chatgpt-image' })
    expect(await readFile(image.path, 'utf8')).toBe('picture')
    expect((await stat(image.path)).mode & 0o777).toBe(0o600)
  })

  test('comes from the provider that the brand pays', async () => {
    store.put('settings', { id: 'main', imageProvider: 'openai', imageModel: 'gpt-image-2.5-sunburst' })
    const image = await dispatch().generateCommercialImage({ prompt: 'A hill' })
    expect(image).toMatchObject({ provider: 'openai', model: 'gpt-image-2.5-sunburst', mime: 'image/png' })
  })
})

describe('without any provider', () => {
  beforeEach(() => vi.stubEnv('RADAREZ_AI_STUB', '1'))

  test('tasks with a local answer go on, all others are refused', async () => {
    const answer = ({ task }: AiRequest) => (task === 'known' ? { engine: 'qa-stub' } : null)
    const { generateSelected } = dispatch({
      offline: [
        { switches: ['RADAREZ_NOT_SET'], answer: () => ({ engine: 'wrong' }) },
        { switches: ['RADAREZ_CREATE_STUB', 'RADAREZ_AI_STUB'], answer },
      ],
    })
    expect(await generateSelected({ task: 'known' })).toEqual({ engine: 'qa-stub' })
    await expect(generateSelected({ task: 'other' })).rejects.toMatchObject({ code: 'AI_STUB' })
    expect(planRequests).toEqual([])
  })

  test('the same prompt draws the same picture', async () => {
    await mkdir(data, { recursive: true })
    const draw = async (prompt: string) => {
      const { path } = await dispatch().generateCommercialImage({ prompt, size: '64x96' })
      return (await readFile(path)).toString('base64')
    }
    const [hill, again, sea] = [await draw('A hill'), await draw('A hill'), await draw('The sea')]
    expect(hill).toBe(again)
    expect(hill).not.toBe(sea)
  })
})
