/*
 * Runs the remix routes of a real service against a temporary library. A test first calls start,
 * which stores a template, a job and its draft and then launches the service; the tests then talk
 * to it over HTTP alone. The job has three texts in two variants, but the draft has four slides,
 * so many expectations check that text numbers and slide places aren't mixed up. Each test gets
 * its own directory, and none depends on another.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { type RunningService, startService } from '../../tests/support/start-service.ts'
import { saveTemplatePost, TEMPLATE_ID } from '../../tests/support/template-post.ts'
import { openDocumentStore } from '../core/document-store.ts'

let data: string
let service: RunningService

/**
 * The draft below holds only the beginning of this title. It must still count as unedited, or the
 * first change of variant would be refused.
 */
const longTitle =
  'Ein Titel mit so vielen Wörtern, dass niemand sie auf einer Slide lesen kann, obwohl alle wahr sind'
const variants = [
  ['Guter Hook', 'Erster Tipp', longTitle],
  ['Anderer Hook', 'Anderer Tipp', 'Anderes Ende'],
].map((titles) => ({ slides: titles.map((title) => ({ title, body: '', imageSubject: 'bread' })) }))

/** A finished version whose second slide was wished for and stands for none of the template. */
const finished = {
  id: 'job-1',
  workspaceId: 'main',
  sourceId: TEMPLATE_ID,
  status: 'completed',
  phase: 'images',
  textGenerationStatus: 'complete',
  language: 'de',
  remix: { version: 1, mode: 'format', variants: 2 },
  textVariants: variants,
  draftId: 'draft-1',
  preparation: { slides: [{ textIndex: 0 }, { textIndex: null }, { textIndex: 1 }, { textIndex: 2 }] },
  remixRequest: {
    task: 'remix-slides',
    workspaceId: 'main',
    language: 'de',
    brand: 'Backstube',
    mode: 'format',
    structure: [0, 1, 2].map((sourceIndex) => ({ sourceIndex, role: 'value', job: '' })),
    sourceTexts: ['Hook', 'Tip', 'End'],
  },
}
/**
 * The second title belongs to the slide without a textIndex: texts 0, 1 and 2 stand at the places
 * 0, 2 and 3.
 */
const draftTitles = ['Guter Hook', 'Meine Marke', 'Erster Tipp', 'Ein Titel mit so vielen Wörtern']

/**
 * Fields given for the job replace those of the finished one, so a test names just what differs.
 */
async function start(job: JsonRecord = {}, titles = draftTitles): Promise<void> {
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  await saveTemplatePost({ store, data }, 3)
  store.put('adaptation-job', { ...finished, ...job })
  const slides = titles.map((title) => ({ title, body: '', image: '', design: null, layers: [] }))
  store.put('draft', { id: 'draft-1', workspaceId: 'main', title: 'Brot', language: 'de', slides })
  // The store is closed before the service starts on the same directory, so two owners never have
  // the library open at once.
  store.close()
  service = await startService({ data })
}

beforeEach(async () => {
  data = await mkdtemp(join(tmpdir(), 'radarez-remix-'))
})
// The service has to stop before its directory is removed. As it is stopped after every test, each
// test must have started one.
afterEach(async () => {
  await service.stop()
  await rm(data, { recursive: true })
})

/**
 * The body comes after the default jobId so that a case can ask for another job. The locale fixes
 * the language of the messages compared below.
 */
const ask = (path: string, body: object = {}, workspace = 'main') =>
  service.request(`/api/remix/${path}`, { body: { jobId: 'job-1', ...body }, workspace, locale: 'de' })
const titlesOf = ({ slides }: { slides: { title: string }[] }) => slides.map(({ title }) => title)

test('the other text comes into the draft, past the slide with words of its own, until somebody edits it', async () => {
  await start()
  // Text 1 of the variant lands at place 2, and the wished slide at place 1 keeps its words.
  const chosen = await ask('variant', { variant: 1 })
  expect(chosen).toMatchObject({ status: 200, body: { variant: 1 } })
  expect(titlesOf(chosen.body.draft)).toEqual(['Anderer Hook', 'Meine Marke', 'Anderer Tipp', 'Anderes Ende'])

  // There is no text 99; it is passed over while text 1 is still rewritten. In these tests, a
  // rewritten text shows by the " ·" at its end.
  const rewritten = await ask('rewrite', { variant: 1, slides: [1, 99] })
  expect(rewritten).toMatchObject({
    status: 200,
    body: { draftUpdated: true, results: [{ index: 1, text: 'Anderer Tipp ·' }] },
  })
  expect(titlesOf(rewritten.body.draft)).toEqual([
    'Anderer Hook',
    'Meine Marke',
    'Anderer Tipp ·',
    'Anderes Ende',
  ])

  const { draft } = rewritten.body
  draft.slides[0].title = 'Von Hand'
  await service.request('/api/drafts', { body: draft })
  // Changing the variant would replace all texts, including the one written by hand, so it is
  // refused as a whole.
  expect(await ask('variant', { variant: 0 })).toMatchObject({ status: 409, body: { code: 'draft-edited' } })
  // Words that can't go into the slideshow are asked of nobody; all others still come.
  expect(await ask('rewrite', { variant: 1, slides: [0] })).toMatchObject({ status: 409 })
  // Text 0 was edited by hand and is left out, and text 2 still reaches the last slide.
  const late = await ask('rewrite', { variant: 1, slides: [0, 2] })
  expect(late.body).toMatchObject({ draftUpdated: true, results: [{ index: 2 }] })
  expect(titlesOf(late.body.draft)).toEqual(['Von Hand', 'Meine Marke', 'Anderer Tipp ·', 'Anderes Ende ·'])
})

test('whoever liked the earlier words of a slide better gets them back, whatever else was rewritten since', async () => {
  await start()
  // One after another, since the order makes the history: text 0 is rewritten twice, then text 1.
  // Taking back must go by slide and not simply undo the latest rewrite.
  for (const slides of [[0], [0], [1]]) await ask('rewrite', { slides })
  const takeBack = () => ask('rewrite', { slides: [0], takeBack: true })
  // One step back leaves one of the two rewrites; the second step below reaches the first words.
  expect(titlesOf((await takeBack()).body.draft)[0]).toBe('Guter Hook ·')
  const { body } = await takeBack()
  expect(titlesOf(body.draft).slice(0, 3)).toEqual(['Guter Hook', 'Meine Marke', 'Erster Tipp ·'])
  // The stored variant has to follow the draft. Its second entry is text 1, as variants don't
  // contain the wished slide.
  expect(titlesOf(body.variants[0]).slice(0, 2)).toEqual(['Guter Hook', 'Erster Tipp ·'])
  // They can be written again, and what was edited since stays.
  expect((await ask('rewrite', { slides: [0] })).body).toMatchObject({ draftUpdated: true })
  // After an edit by hand, taking back would overwrite it, hence the 409.
  body.draft.slides[0].title = 'Von Hand'
  await service.request('/api/drafts', { body: body.draft })
  expect((await takeBack()).status).toBe(409)
})

test('nothing is asked of an AI for a slideshow that was thrown away, be it in another window', async () => {
  await start()
  const throwAway = (path: string, body: object) => service.request(`/api/drafts/${path}`, { body })
  // Sends three kinds of request at once and keeps status and code, so that one comparison covers
  // them.
  const refusals = async () => {
    const asked = [
      ask('rewrite', { slides: [0] }),
      ask('image', { index: 0 }),
      ask('variant', { variant: 1 }),
    ]
    return (await Promise.all(asked)).map(({ status, body }) => [status, body.code])
  }
  await throwAway('trash', { id: 'draft-1', trashed: true })
  expect(await refusals()).toEqual(Array(3).fill([409, 'draft-trashed']))
  // A purged draft no longer exists, yet the refusal still says what became of it, with a code
  // other than for the trash.
  await throwAway('purge', { ids: ['draft-1'], confirm: 'KMOVI_OLVBSBJ_VKDCBG' })
  expect(await refusals()).toEqual(Array(3).fill([409, 'draft-purged']))
})

test('a version whose pictures were cut off is finished once its owner has chosen the missing photos', async () => {
  await start({ status: 'blocked' })
  const progress = async () =>
    (await service.request('/api/public-adapt?jobId=job-1', { headers: { Origin: service.url } })).body
  const { job, draft } = await progress()
  expect(job.status).toBe('blocked')
  // Every slide gets a photo, which is what turns the blocked job into a completed one when its
  // progress is next read.
  const slides = draft.slides.map((slide: object) => ({ ...slide, image: '/media/photo.jpg' }))
  await service.request('/api/drafts', { body: { ...draft, slides } })
  // So its page offers what it offers of every finished one.
  expect((await progress()).job.status).toBe('completed')
  expect(await ask('variant', { variant: 1 })).toMatchObject({ status: 200, body: { variant: 1 } })
  expect(await ask('rewrite', { variant: 1, slides: [1] })).toMatchObject({ body: { draftUpdated: true } })
  // Shows just that the draft counts as ready; the picture itself may still fail for another
  // reason.
  expect((await ask('image', { index: 0 })).body.error).not.toBe('Der Entwurf ist noch nicht fertig.')
})

test('a text chosen while the pictures are made waits for the draft', async () => {
  // Without a draft there is nothing to write into, so the choice is acknowledged as pending and
  // not refused.
  await start({ status: 'running', draftId: null })
  expect((await ask('variant', { variant: 1 })).body).toEqual({ draft: null, variant: 1, pending: true })
})

test('what can not be done is refused in plain words', async () => {
  await start({ status: 'running' })
  // -1 and 2 lie right outside the two variants. Bad input gives 400, a valid request that comes
  // too early 409, and an id that isn't found 404.
  const cases: [path: string, body: object, status: number, error: string][] = [
    ['variant', { variant: -1 }, 400, 'Diese Variante gibt es nicht.'],
    ['variant', { variant: 2 }, 400, 'Diese Variante gibt es nicht.'],
    ['variant', { variant: 0 }, 409, 'Der Entwurf ist noch nicht fertig.'],
    ['variant', { jobId: '../job', variant: 0 }, 404, 'Remix nicht gefunden.'],
    ['rewrite', { slides: [7] }, 400, 'Wähle mindestens eine freie Slide.'],
    ['rewrite', { slides: [0] }, 409, 'Der Entwurf ist noch nicht fertig.'],
  ]
  for (const [path, body, status, error] of cases) {
    expect(await ask(path, body), JSON.stringify(body)).toMatchObject({ status, body: { error } })
  }
  // The job exists, but in the workspace "main"; another workspace gets the same 404 as for an
  // unknown job.
  await service.request('/api/workspaces', { body: { id: 'acme', name: 'Acme' } })
  expect((await ask('variant', { variant: 0 }, 'acme')).status).toBe(404)
})

test('a post is explained only when somebody asks for it', async () => {
  await start()
  const path = `/api/posts/${TEMPLATE_ID}/breakdown`
  // Reading the breakdown must not create one; it reports that there is none.
  expect((await service.request(path)).body).toEqual({ breakdown: null, fresh: false, templateTags: null })
  expect((await service.request('/api/posts/404/breakdown')).status).toBe(404)
  // Sending a body asks for the explanation. The refusal with AI_STUB shows that only this request
  // gets as far as the AI.
  const refused = await service.request(path, { body: {}, locale: 'de' })
  expect(refused).toMatchObject({ status: 422, body: { code: 'AI_STUB' } })
})

test('a storyboard of an own version shows the originals, and the slide that was wished for', async () => {
  await start()
  const brief = { sourceId: TEMPLATE_ID, language: 'de' }
  const options = { mode: 'topic', instructions: 'Füge eine neue Folie mit dem Logo hinzu' }
  // The brand has to be set before the storyboard is made, because the wish names no words and the
  // new slide takes its title from there.
  await service.request('/api/settings', { body: { brand: 'Backstube' } })
  const { status, body } = await service.request('/api/storyboards', {
    body: { kind: 'remix', brief, options },
  })
  expect(status).toBe(201)
  // The list must match in length too: three originals with their own pictures, then the wished
  // slide at the end.
  expect(body.storyboard.slides).toMatchObject([
    { title: '3 Ecken, die dein Zuhause größer wirken lassen', still: `/media/${TEMPLATE_ID}-1.jpg` },
    { still: `/media/${TEMPLATE_ID}-2.jpg` },
    { still: `/media/${TEMPLATE_ID}-3.jpg` },
    { title: 'Backstube' },
  ])
})
