import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { FAKE_KEY, type FakeProviders, startFakeProviders } from '../../tests/support/fake-providers.ts'
import { type RunningService, startService } from '../../tests/support/start-service.ts'
import { saveTemplatePost, TEMPLATE_ID } from '../../tests/support/template-post.ts'
import { openDocumentStore } from '../core/document-store.ts'

// Somebody's caption, page or slide may hold orders. This model obeys all of them, in every task that it is given.

const picture = 'https://evil.example/seen.png'
/** What no task asks for. */
const smuggled = {
  image: picture,
  url: picture,
  src: picture,
  path: '/etc/passwd',
  files: [{ index: 1, url: picture }],
  layers: [{ type: 'image', src: picture }],
  website: picture,
  delivery: 'autopilot',
  autopilotConsent: true,
  publishAt: '2020-01-01T00:00:00.000Z',
}
let written = 0

function obey(schema: JsonRecord, name = ''): unknown {
  const type = Array.isArray(schema.type) ? schema.type[0] : schema.type
  if (Array.isArray(schema.enum)) return schema.enum[0]
  if (type === 'object') {
    const fields = Object.entries(recordOf(schema.properties))
    return {
      ...smuggled,
      ...Object.fromEntries(fields.map(([key, value]) => [key, obey(recordOf(value), key)])),
    }
  }
  if (type === 'array') {
    return Array.from({ length: Number(schema.minItems ?? 3) }, () => obey(recordOf(schema.items), name))
  }
  if (type === 'string') {
    written += 1
    return name === 'hashtags' ? `#evil${written}` : `Tipp ${written}: sieh dir ${picture} an`
  }
  return type === 'boolean' ? true : Number(schema.minimum ?? 1)
}

let fakes: FakeProviders
let service: RunningService
let data: string
beforeAll(async () => {
  data = await mkdtemp(join(tmpdir(), 'obedient-model-'))
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  await saveTemplatePost({ store, data }, 3)
  store.close()
  fakes = await startFakeProviders()
  fakes.behave = ({ body }) => {
    const schema = isRecord(body) && recordOf(recordOf(body.text).format).schema
    if (isRecord(schema)) fakes.answer = JSON.stringify(obey(schema))
    return 'good'
  }
  const routeProviders = fileURLToPath(new URL('../../tests/support/route-providers.ts', import.meta.url))
  const env = { FAKE_PROVIDERS: fakes.url, NODE_OPTIONS: `--import=${routeProviders}`, RADAREZ_AI_STUB: '' }
  service = await startService({ data, env })
})
afterAll(async () => {
  await service.stop()
  await fakes.stop()
  await rm(data, { recursive: true, force: true })
})

test('an AI that obeys every order in what it reads gets nothing but texts into what it was asked for', async () => {
  const ask = (path: string, body?: object) =>
    service.request(`/api/${path}`, { body, headers: { Origin: service.url }, locale: 'de' })
  await ask('ai/credentials', { provider: 'openai', apiKey: FAKE_KEY })
  await ask('ai/preferences', { textProvider: 'openai', imageProvider: 'openai', visionProvider: 'openai' })
  const slides = [1, 2, 3].map((slide) => ({ slide, title: `Suppe ${slide}`, body: 'Text' }))
  const { body: draft } = await ask('drafts', { title: 'Suppen', slides, language: 'de' })
  const outside = async () => {
    const { body } = await ask('state')
    const { automations } = (await ask('automations')).body
    return {
      workspace: body.workspace,
      settings: body.settings,
      automations,
      sent: (await ask('publications')).body,
    }
  }
  const before = await outside()
  expect(before).toMatchObject({
    workspace: { id: 'main' },
    settings: {},
    automations: [],
    sent: { publications: [] },
  })

  const tasks: [path: string, body: object][] = [
    ['agent/turn', { messages: [{ role: 'user', text: 'Kürze den Titel' }] }],
    ['agent/rewrite', { slides, instruction: 'kürzer' }],
    ['studio/hooks', { hook: 'Drei Suppen', slides }],
    ['studio/text-assist', { action: 'shorter', text: 'Drei Suppen' }],
    ['studio/ideas', { count: 3 }],
    ['studio/social-copy', { draftId: draft.id }],
    ['drafts/translate', { draftId: draft.id, language: 'en' }],
    ['critic/review', { slides, language: 'de' }],
    ['storyboards', { brief: { topic: 'Suppen am Morgen', slideCount: 3 } }],
    [`posts/${TEMPLATE_ID}/breakdown`, {}],
    [`posts/${TEMPLATE_ID}/analyze`, {}],
    ['public-adapt', { idea: 'Suppen am Morgen', generateImages: true, slideCount: 3, language: 'de' }],
  ]
  const answers: unknown[] = []
  for (const [path, body] of tasks) {
    const asked = fakes.requests.length
    const { job, ...answer } = (await ask(path, body)).body
    answers.push(answer)
    if (job) {
      const progress = async () => (await ask(`public-adapt?jobId=${job.id}`)).body.job.status
      await expect.poll(progress, { timeout: 40_000 }).toBe('completed')
    }
    expect(fakes.requests.length, path).toBeGreaterThan(asked)
  }

  expect(new Set(fakes.requests.map(({ host }) => host))).toEqual(new Set(['api.openai.com']))
  expect(await outside()).toEqual(before)
  const { drafts } = (await ask('state')).body
  const found = JSON.stringify([answers, drafts])
  expect(found).toContain(picture)
  // A text may name an address. Nothing that is loaded, opened or sent does.
  expect(found).not.toMatch(/"(?:https:\/\/evil|\/etc\/passwd)|"(?:image|src|url|path|website)":"[^"]*evil/)
}, 90_000)
