import { randomUUID } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { afterEach, expect, test } from 'vitest'
import type { CreationProgress } from '../../src/models/creation/creation-progress.ts'
import { imageIdea } from '../../src/models/drafts/source-snapshot.ts'
import { type CreationWorld, startCreationWorld } from '../../tests/support/creation-world.ts'
import { type RunningService, restarted, startService } from '../../tests/support/start-service.ts'
import { saveTemplatePost, TEMPLATE_ID } from '../../tests/support/template-post.ts'
import { openDocumentStore } from '../core/document-store.ts'

let data: string
let service: RunningService
let world: CreationWorld | undefined
afterEach(async () => {
  await (world ? world.end() : service.stop())
  world = undefined
  await rm(data, { recursive: true, force: true })
})

async function savePost(): Promise<void> {
  data = await mkdtemp(join(tmpdir(), 'radarez-version-'))
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  await saveTemplatePost({ store, data }, 3)
  store.close()
}

const quickCutout = {
  DIVIDARO_STICKER_CUTOUT: fileURLToPath(new URL('../../tests/support/quick-cutout', import.meta.url)),
}

async function startWithPost(env: Record<string, string> = quickCutout): Promise<void> {
  await savePost()
  service = await startService({ data, env })
}

async function make(body: object, isEnd: (status: string) => boolean = (status) => status === 'completed') {
  const headers = { Origin: service.url }
  const started = await service.request('/api/public-adapt', {
    body: { intent: 'remix', sourceId: TEMPLATE_ID, language: 'de', ...body },
    headers,
  })
  expect(started.status, JSON.stringify(started.body)).toBe(201)
  const path = `/api/public-adapt?jobId=${started.body.job.id}`
  let progress: CreationProgress | undefined
  const look = async () => {
    progress = (await service.request(path, { headers })).body
    return isEnd(progress!.job.status) || JSON.stringify([progress!.job.status, progress!.job.events])
  }
  await expect.poll(look, { timeout: 90_000, interval: 100 }).toBe(true)
  return progress!
}

test('a captured post becomes an own version with its stickers, and one of its pictures is made anew', async () => {
  // With the real program, which finds each sticker in its picture.
  await startWithPost({})
  const { job, draft, remix, originals } = await make({ mode: 'format', photos: 'source' })
  expect(draft?.slides).toHaveLength(3)
  expect(draft?.slides.map(({ sourceSlide }) => sourceSlide)).toEqual([1, 2, 3])
  expect(draft?.slides.every(({ title, image }) => title && image)).toBe(true)
  expect(job.stickerCount).toBeGreaterThan(0)
  const stickers = draft?.slides.flatMap(({ layers }) => layers.filter(({ type }) => type === 'image'))
  expect(stickers?.length).toBeGreaterThan(0)
  expect([remix?.textStatus, remix?.images.length, originals.length]).toEqual(['complete', 3, 3])
  // The editor's own new picture is made without the original.
  const [first] = draft?.slides ?? []
  expect(first?.imagePrompt).toContain('attached reference')
  expect(imageIdea({ ...first }, 0, 'Nook')).toContain(`Visual subject: ${first?.title}`)

  // In the slideshow as it is by now, the first slide has become the last. Of its picture, a detail showed before it
  // became one of text alone, in grey letters.
  const letters = { titleColor: '#6c7078', titleShadow: false }
  const hidden = { ...letters, imageCrop: { x: 0.2, y: 0.2, zoom: 3 }, imagePlacement: 'none' }
  const textAlone = { ...first, design: { ...first?.design, ...hidden } }
  const moved = { ...draft, basedOn: undefined, slides: [...draft!.slides.slice(1).toReversed(), textAlone] }
  expect((await service.request('/api/drafts', { body: moved })).status).toBe(200)
  const wish = { body: { jobId: job.id, index: 0, hint: '' }, headers: { 'X-Radarez-Request': randomUUID() } }
  const { body } = await service.request('/api/remix/image', wish)
  expect(body.draftUpdated).toBe(true)
  expect(body.draft.slides[2].image).toBe(body.url)
  const { design } = body.draft.slides[2]
  expect([design.imageCrop, design.imagePlacement]).toEqual([undefined, 'full'])
  // They can be read on the new one, too.
  expect(design).not.toMatchObject(letters)
  expect(body.url).not.toBe(draft?.slides[0]?.image)
  // Whoever lost the answer asks again, and pays for no other.
  expect((await service.request('/api/remix/image', wish)).body.url).toBe(body.url)
})

test('a storyboard is built as it was approved, and each text knows its original', async () => {
  await startWithPost()
  const brief = { sourceId: TEMPLATE_ID, language: 'de' }
  const options = { mode: 'faithful', variants: 2 }
  const { body } = await service.request('/api/storyboards', { body: { kind: 'remix', brief, options } })
  const { id, slides } = body.storyboard
  expect(slides[0].other.title).toBeTruthy()
  const long =
    'Diese Ecke hinter der Tür hat mich drei Jahre lang geärgert, bis ich eines Abends eine einzige Lampe hineingestellt habe'
  const edited = [{ id: slides[2].id, title: long }, slides[0]]
  await service.request(`/api/storyboards/${id}`, { body: { slides: edited } })
  await service.request(`/api/storyboards/${id}/approve`, { body: {} })
  const { draft, remix } = await make({ ...options, storyboardId: id })
  expect(draft?.slides.map(({ title }) => title)).toEqual([long, slides[0].title])
  expect(remix).toMatchObject({ variantCount: 1, sources: [2, 0] })
})

/** The service dies while a version of a post is written. */
async function cutOffVersion() {
  await savePost()
  service = await startService({ data, env: { RADAREZ_REMIX_STUB_DELAY_MS: '20000' } })
  const isUnderWay = (status: string) => status === 'running'
  const { job } = await make({ mode: 'format', photos: 'source', stickers: false }, isUnderWay)
  service = await restarted(service)
  const headers = { Origin: service.url }
  const progressOf = async (): Promise<CreationProgress> =>
    (await service.request(`/api/public-adapt?jobId=${job.id}`, { headers })).body
  async function goOn(): Promise<void> {
    await service.request('/api/public-adapt', { body: { jobId: job.id }, headers })
    await expect.poll(async () => (await progressOf()).job.status, { timeout: 60_000 }).toBe('completed')
  }
  return { progressOf, goOn }
}

test('pictures begun ahead of the texts may be paid for when the service dies: their owner goes on', async () => {
  const { progressOf, goOn } = await cutOffVersion()
  expect((await progressOf()).job).toMatchObject({ status: 'blocked', errorCode: 'native-process-unknown' })
  // The activity list goes on with one press, too.
  const { items } = (await service.request('/api/activity')).body
  expect(items[0].unified.detail).toContain('vielleicht noch einmal berechnet')
  await goOn()
})

test('what its person wrote on a version that was cut off stays in the finished one', async () => {
  const { progressOf, goOn } = await cutOffVersion()
  await expect.poll(async () => (await progressOf()).job.partialDraftId, { timeout: 20_000 }).toBeTruthy()
  const id = (await progressOf()).job.partialDraftId
  const cutOff = (await service.request(`/api/drafts/${id}`)).body
  // Whoever opens it is led on from there.
  const maker = await service.request(`/api/public-adapt?draftId=${id}`, { headers: { Origin: service.url } })
  expect(maker.body.job).toMatchObject({ status: 'blocked', partialDraftId: id })
  const [first, ...others] = cutOff.slides
  const slides = [{ ...first, title: 'Mein eigener Anfang' }, ...others]
  expect((await service.request('/api/drafts', { body: { ...cutOff, slides } })).status).toBe(200)

  await goOn()
  const { draft } = await progressOf()
  expect(draft).toMatchObject({ id, title: 'Eigene Version' })
  expect(draft?.slides[0]?.title).toBe('Mein eigener Anfang')
  expect(draft?.slides.every(({ image }) => image)).toBe(true)
})

test('wishes can add a slide of its own', async () => {
  await startWithPost()
  const { draft } = await make({
    mode: 'topic',
    photos: 'mood',
    instructions: 'Ergänze am Ende eine Folie mit unserem Logo.',
  })
  expect(draft?.slides).toHaveLength(4)
})

test('a version without choices is written while its pictures are made, in a second try if need be', async () => {
  await savePost()
  const slides = [1, 2, 3].map((place) => ({ title: `Eigener Titel ${place}`, body: 'Eigene Worte.' }))
  world = await startCreationWorld({
    data,
    env: { ...quickCutout, RADAREZ_REMIX_STUB: '1' },
    answer: JSON.stringify({ slides }),
  })
  world.behave = () => ({ status: 401 })
  const id = await world.start({ idea: '', sourceId: TEMPLATE_ID })
  await world.reaches(id, ({ job }) => job.status === 'blocked')
  world.behave = () => 'good'
  const headers = { Origin: world.service.url }
  await world.service.request('/api/public-adapt', { body: { jobId: id }, headers })
  const { draft } = await world.reaches(id, ({ job }) => job.status === 'completed')
  expect(draft?.slides.map(({ title }) => title)).toEqual(slides.map(({ title }) => title))
  expect(draft?.slides.every(({ image }) => image)).toBe(true)
})

/** What an AI writes for an own version. */
const ownSlides = [1, 2, 3].map((place) => ({
  title: `Eigener Titel ${place}`,
  body: 'Dazu noch ein paar eigene Worte für den Morgen.',
  imageSubject: 'a window',
}))

test('wishes that no AI could read are read when their owner goes on, and nothing is drawn without them', async () => {
  await startWithPost()
  // From now on, the template is known.
  await make({ mode: 'format', photos: 'mood', stickers: false })
  await service.stop()
  const insert = [{ after: 3, title: 'Noch ein Kaffee?', sticker: 'a red coffee cup' }]
  world = await startCreationWorld({
    data,
    env: quickCutout,
    answer: JSON.stringify({ order: [2, 1, 3], insert, variants: [{ slides: ownSlides }] }),
  })
  const pictures = () => world!.requests.filter(({ path }) => path.includes('/images/'))
  const refused = () => ({ status: 401, until: wait(500) })
  world.behave = () => (world!.requests.at(-1)?.path.includes('/images/') ? 'good' : refused())
  const instructions = 'Tausche Slide 1 und 2. Ans Ende eine neue Slide mit einer Tasse als Sticker.'
  const wishes = { mode: 'format', instructions }
  const id = await world.start({ idea: '', intent: 'remix', sourceId: TEMPLATE_ID, ...wishes })
  await world.reaches(id, ({ job }) => job.status === 'blocked')
  expect(pictures()).toHaveLength(0)

  world.behave = () => 'good'
  const headers = { Origin: world.service.url }
  await world.service.request('/api/public-adapt', { body: { jobId: id }, headers })
  const { draft } = await world.reaches(id, ({ job }) => job.status === 'completed')
  expect(draft?.slides.map(({ sourceSlide }) => sourceSlide)).toEqual([2, 1, 3, undefined])
  expect(draft?.slides[3]?.layers).toContainEqual(expect.objectContaining({ type: 'image' }))
})

test('a version whose texts have failed gets all of its stickers in the next try, and pays for each once', async () => {
  await startWithPost()
  // From now on, the template is known.
  await make({ mode: 'format', photos: 'mood', stickers: false })
  await service.stop()
  world = await startCreationWorld({
    data,
    env: { ...quickCutout, RADAREZ_EARLY_DRAFT_MS: '1' },
    answer: JSON.stringify({ variants: [{ slides: ownSlides }] }),
  })
  const pictures = () => world!.requests.filter(({ path }) => path.includes('/images/'))
  const isPicture = () => world!.requests.at(-1)!.path.includes('/images/')
  const isArcher = () => isPicture() && String(world!.requests.at(-1)!.body).includes('archer')
  const failed = Promise.withResolvers<void>()
  const refusal = () => ({ status: 401, until: wait(500) })
  world.behave = () => (isPicture() ? { status: isArcher() ? 500 : 200, until: failed.promise } : refusal())
  const version = { idea: '', intent: 'remix', sourceId: TEMPLATE_ID, mode: 'format', photos: 'source' }
  const id = await world.start(version)
  await world.reaches(id, ({ job }) => job.status === 'blocked')
  expect(pictures()).toHaveLength(6)
  failed.resolve()
  await world.reaches(id, ({ job }) => job.imageCount === 3)
  await wait(1000)

  // One of them comes once the slideshow can be edited, to a slide that has another one already.
  const saved = Promise.withResolvers<void>()
  world.behave = () => (isArcher() ? { status: 200, until: saved.promise } : 'good')
  const headers = { Origin: world.service.url }
  await world.service.request('/api/public-adapt', { body: { jobId: id }, headers })
  await world.reaches(id, ({ draft }) => draft !== null)
  saved.resolve()
  const { draft } = await world.reaches(id, ({ job }) => job.status === 'completed')
  const stickers = draft?.slides.map(({ layers }) => layers.filter(({ type }) => type === 'image').length)
  expect([stickers, pictures().length]).toEqual([[2, 2, 2], 7])
})
