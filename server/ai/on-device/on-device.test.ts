import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { type ServedRoutes, serveRoutes } from '../../../tests/support/serve-routes.ts'
import { type CoreStore, openDocumentStore } from '../../core/document-store.ts'
import { createOnDeviceIntel, type OnDeviceIntel } from './on-device-client.ts'
import { withOnDeviceRoute } from './on-device-dispatch.ts'
import { runHelper } from './on-device-helper.ts'
import { createOnDeviceRoutes, onDeviceEnabled } from './on-device-routes.ts'

// The helper of a Mac in miniature: it notes what it was asked and prints the reply that lies ready for it.
const helperSource = `
import { appendFileSync, readFileSync } from 'node:fs'
const command = process.argv[2]
const request = JSON.parse(readFileSync(0, 'utf8'))
appendFileSync(import.meta.dirname + '/calls', JSON.stringify({ command, pid: process.pid, ...request }) + '\\n')
const replies = JSON.parse(readFileSync(import.meta.dirname + '/replies.json', 'utf8'))
console.log('Loading models')
if (replies[command] === 'hang') setInterval(() => {}, 1000)
else console.log(typeof replies[command] === 'string' ? replies[command] : JSON.stringify(replies[command]))
`

const probe = {
  ok: true,
  ocr: { available: true },
  classify: { available: true },
  transcribe: { available: true, installedLocales: ['de-DE'] },
  language: { available: true },
}
const line = (text: string, y = 0.2, words = text.split(' ').length) => ({
  text,
  words,
  confidence: 0.9,
  box: { x: 0.1, y, w: 0.6, h: 0.05 },
})
const slide = (...lines: object[]) => ({
  ok: true,
  width: 1080,
  height: 1350,
  wordCount: lines.length,
  lines,
})

// As its owner installed it: few programs ship one.
vi.mock('../../../src/models/video/media-programs.ts', () => ({
  installedProgram: (name: string) => join(data, name),
}))

let data: string
let helper: string
let store: CoreStore
let intel: OnDeviceIntel
let service: ServedRoutes

beforeAll(async () => {
  data = await mkdtemp(join(tmpdir(), 'radarez-on-device-'))
  helper = join(data, 'helper.mjs')
  await writeFile(helper, helperSource)
  await mkdir(join(data, 'media'))
  for (const name of ['1.jpg', '2.jpg', 'voice.m4a', 'film.mp4'])
    await writeFile(join(data, 'media', name), 'x')
})
afterAll(() => rm(data, { recursive: true }))
beforeEach(async () => {
  await writeFile(join(data, 'calls'), '')
  await replyWith({})
  store = openDocumentStore({ file: ':memory:' })
  intel = createOnDeviceIntel({ binary: helper, platform: 'darwin', enabled: () => onDeviceEnabled(store) })
  service = await serveRoutes(
    createOnDeviceRoutes({ store, data, intel, now: () => '2026-03-01T12:00:00.000Z' }),
  )
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await service.stop()
  store.close()
})

const replyWith = (replies: object) =>
  writeFile(join(data, 'replies.json'), JSON.stringify({ probe, ...replies }))
const calls = async () =>
  (await readFile(join(data, 'calls'), 'utf8'))
    .trim()
    .split('\n')
    .map((call) => JSON.parse(call))

test('the switch holds for every feature, and the status still tells what there is', async () => {
  expect((await service.ask('/api/on-device')).body).toEqual({
    enabled: true,
    helper: true,
    ocr: true,
    classify: true,
    classifyReason: null,
    transcribe: true,
    transcribeLocales: ['de-DE'],
    language: true,
  })
  const off = await service.ask('/api/on-device/settings', { enabled: false })
  expect(off.body).toMatchObject({ enabled: false, ocr: true })
  const read = await service.ask('/api/on-device/slide-text', { media: ['/media/1.jpg'] })
  expect(read.body).toEqual({ available: false, slides: [] })
  expect((await service.ask('/api/on-device/settings', { enabled: 'no' })).body.enabled).toBe(true)
  expect(await calls()).toHaveLength(1)
})

test('another computer than a Mac says that it has no helper, and starts none', async () => {
  const elsewhere = createOnDeviceIntel({ binary: helper, platform: 'linux', enabled: () => true })
  expect(await elsewhere.status()).toMatchObject({
    helper: false,
    ocr: false,
    classifyReason: 'helper-missing',
  })
  expect(await elsewhere.ocr(['/media/1.jpg'])).toBeNull()
  expect(await readFile(join(data, 'calls'), 'utf8')).toBe('')
})

test('the words on slides are counted as a viewer sees them', async () => {
  const smallPrint = { ...line('on a label'), box: { x: 0, y: 0.9, w: 0.1, h: 0.01 } }
  await replyWith({
    ocr: { ok: true, ms: 5, slides: [slide(line('Three big words'), smallPrint), { ok: false }] },
  })
  const { body } = await service.ask('/api/on-device/slide-text', { media: ['/media/1.jpg', '/media/2.jpg'] })
  expect(body.slides).toMatchObject([
    { media: '/media/1.jpg', ok: true, overlayWords: 3, blocks: [{ zone: 'top', align: 'center' }, {}] },
    { media: '/media/2.jpg', ok: false, overlayWords: 0, text: '' },
  ])
  const images = [join(data, 'media/1.jpg'), join(data, 'media/2.jpg')]
  expect((await calls()).at(-1)).toMatchObject({ command: 'ocr', images, colors: false, timeoutMs: 12_000 })

  for (const media of [[], ['/media/1.jpg', '/media/gone.jpg'], ['/media/..'], ['/etc/hosts']]) {
    expect((await service.ask('/api/on-device/slide-text', { media })).status).toBe(400)
  }
})

describe('captured posts', () => {
  const label = (ids: string[]) => service.ask('/api/on-device/radar-labels', { ids })
  const post = (id: string, fields: object = {}) => ({
    id,
    workspaceId: 'main',
    caption: 'Small rooms',
    hashtags: ['home'],
    files: [{ index: 1, url: '/media/1.jpg' }],
    ...fields,
  })

  test('are labelled once, and again when their caption changes', async () => {
    store.put('post', post('p1'))
    store.put('post', post('foreign', { workspaceId: 'bakery' }))
    await replyWith({
      ocr: { ok: true, slides: [slide(line('POV: you'), line('moved', 0.26))] },
      classify: {
        ok: true,
        items: [
          { id: 'p1', labels: { hookType: 'relatable-scene', format: 'made up' }, language: { value: 'en' } },
        ],
      },
    })
    expect((await label(['p1', 'foreign', '../p1'])).body).toEqual({
      available: true,
      labelled: 1,
      skipped: 0,
      model: true,
    })
    expect(store.get('post', 'p1')?.onDeviceLabels).toMatchObject({
      hookType: 'pov',
      formatType: null,
      slideText: 'POV: you moved',
      language: 'en',
      engine: 'apple-foundation-models',
    })
    expect((await calls()).at(-1).items).toEqual([
      { id: 'p1', text: 'First slide: POV: you moved\nCaption: Small rooms #home' },
    ])
    expect((await label(['p1'])).body).toEqual({ available: true, labelled: 0, skipped: 1 })
    store.put('post', { ...post('p1'), ...store.get('post', 'p1'), id: 'p1', caption: 'Big rooms' })
    expect((await label(['p1'])).body.labelled).toBe(1)
  })

  test('keep at least what their first slide says when there is no language model', async () => {
    store.put('post', post('p1'))
    store.put('post', post('p2', { files: [] }))
    await replyWith({
      probe: { ...probe, classify: { available: false } },
      ocr: { ok: true, slides: [slide(line('Hello'))] },
    })
    expect((await label(['p1', 'p2'])).body).toMatchObject({ labelled: 1, model: false })
    expect(store.get('post', 'p1')?.onDeviceLabels).toMatchObject({ hookType: null, engine: 'apple-vision' })
    expect(store.get('post', 'p2')).not.toHaveProperty('onDeviceLabels')
  })
})

describe('captions of a voice', () => {
  const words = [
    { text: 'Dr.', start: 0, end: 0.3 },
    { text: 'Corner.', start: 0.35, end: 0.7 },
    { text: 'Look', start: 0.8, end: 3725.5 },
  ]
  const transcribe = (body: object) => service.ask('/api/on-device/transcribe', body)

  test('break at the end of a sentence and carry their times', async () => {
    await replyWith({ transcribe: { ok: true, engine: 'apple-speech', locale: 'en', words } })
    const { body } = await transcribe({ media: '/media/voice.m4a', locale: 'en' })
    expect(body.segments.map(({ text }: { text: string }) => text)).toEqual(['Dr. Corner.', 'Look'])
    expect(body.srt).toBe(
      '1\n00:00:00,000 --> 00:00:00,700\nDr. Corner.\n\n2\n00:00:00,800 --> 01:02:05,500\nLook\n',
    )
    expect((await calls()).at(-1)).toMatchObject({
      command: 'transcribe',
      locale: 'en',
      installAssets: false,
    })
  })

  const refusals = [
    { why: 'no such file', media: '/media/gone.m4a', status: 400, code: undefined },
    {
      why: 'a missing language',
      reply: { ok: false, code: 'assets-missing' },
      status: 409,
      code: 'assets-missing',
    },
    { why: 'garbage', reply: 'Segmentation fault', status: 422, code: 'protocol' },
  ]
  for (const { why, media = '/media/voice.m4a', reply, status, code } of refusals) {
    test(`are refused for ${why}`, async () => {
      await replyWith({ transcribe: reply })
      const refused = await transcribe({ media, locale: 'EN-us' })
      expect([refused.status, refused.body.code]).toEqual([status, code])
    })
  }

  test('of a video are made from its sound, which is taken out once and only when whole', async () => {
    const ffmpeg = join(data, 'ffmpeg')
    const convert = (ending: string) =>
      writeFile(ffmpeg, `#!/bin/sh\nfor target; do :; done\necho sound > "$target"\n${ending}\n`, {
        mode: 0o755,
      })
    vi.stubEnv('DIVIDARO_FFMPEG', undefined)
    await replyWith({ transcribe: { ok: true, words } })
    // Nobody has installed one: the Mac may read it as it is.
    expect((await transcribe({ media: '/media/film.mp4' })).body.source).toBe('film.mp4')
    await convert('exit 1')
    expect((await transcribe({ media: '/media/film.mp4' })).body.code).toBe('audio')
    expect(await readdir(join(data, 'ai/on-device-audio'))).toEqual([])
    await convert('exit 0')
    expect((await transcribe({ media: '/media/film.mp4' })).body.source).toBe('film.m4a')

    // As a power cut leaves it.
    const track = join(data, 'ai/on-device-audio/film.m4a')
    await writeFile(track, '')
    await transcribe({ media: '/media/film.mp4' })
    expect(await readFile(track, 'utf8')).toBe('sound\n')
    await convert('exit 1')
    expect((await transcribe({ media: '/media/film.mp4' })).status).toBe(200)
  })
})

test('a helper that hangs is ended', async () => {
  await replyWith({ ocr: 'hang' })
  const caller = new AbortController()
  const call = runHelper(helper, 'ocr', {}, { signal: caller.signal })
  const { pid } = await vi.waitFor(async () => (await calls()).at(-1), 10_000)
  caller.abort()
  await expect(call).rejects.toMatchObject({ code: 'cancelled' })
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'), 10_000)
})

test('a template that this computer can read is explained without sending its pictures', async () => {
  const requests: object[] = []
  const generate = withOnDeviceRoute(async (request) => {
    requests.push(request)
    return { breakdown: {} }
  }, intel)
  const slidePaths = [join(data, 'media/1.jpg'), join(data, 'media/2.jpg')]
  const request = { task: 'template-breakdown', kind: 'vision', images: ['data:'], slideCount: 2 } as const

  await replyWith({ ocr: { ok: true, slides: [slide(line('One')), slide()] } })
  expect(await generate({ ...request, slidePaths })).toEqual({
    breakdown: {},
    prefilledSlideTexts: ['One', ''],
  })
  await replyWith({ ocr: { ok: true, slides: [slide(line('One')), { ...slide(), rotated: true }] } })
  expect(await generate({ ...request, slidePaths })).toEqual({ breakdown: {} })
  expect(requests).toEqual([{ ...request, kind: 'text', images: [], slideTexts: ['One', ''] }, request])
})
