/*
 * Drives the storyboard routes and the slideshow review over requests to a running service. The
 * tests share one service with its data, and the first one restarts it, so their order matters:
 * storyboards left by one test are still stored in the next. The workspace "acme" is set up
 * beforehand and serves both as a brand to rename and as a stranger to the storyboards of "main".
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type RunningService, restarted, startService } from '../../tests/support/start-service.ts'

/**
 * Replaced when the first test restarts the service. ask and afterAll read it only when they run,
 * so they reach the current one.
 */
let service: RunningService
beforeAll(async () => {
  service = await startService()
  await service.request('/api/workspaces', { body: { id: 'acme', name: 'Acme' } })
})
afterAll(() => service.stop())

/**
 * approve and discard pass an empty object because they need a body even with nothing to say. The
 * locale is fixed since the error texts are compared in German.
 */
const ask = (path: string, body?: object, workspace = 'main') =>
  service.request(`/api/storyboards${path}`, { body, workspace, locale: 'de' })

test('a plan is written, reworded, approved and discarded, and outlives a power cut', async () => {
  const brief = { topic: 'Abendroutine', slideCount: 4, language: 'de' }
  const planned = await ask('', { kind: 'create', brief, options: { format: 'Tipp-Liste' } })
  const { storyboard } = planned.body
  expect(planned.status).toBe(201)
  expect(storyboard).toMatchObject({ status: 'draft', brief: { slideCount: 4 }, engine: 'qa-stub' })
  // Four slides make one hook, two bodies and one cta.
  expect(storyboard.slides).toMatchObject([
    { role: 'hook', title: 'Abendroutine', textPosition: 'center' },
    { role: 'body' },
    { role: 'body' },
    { role: 'cta' },
  ])
  // The planner's inner state and the workspace stay out of the reply. "raw" is matched with its
  // quotes, so the word inside a text does no harm.
  expect(JSON.stringify(storyboard)).not.toMatch(/plannerState|workspaceId|"raw"/)

  // The index counts from 0, so this rewrites the second slide. The stub marks a German title with
  // "Neu: ", which makes the result predictable.
  const card = await ask(`/${storyboard.id}/card`, { index: 1 })
  expect(card.body.storyboard.slides[1].title).toBe(`Neu: ${storyboard.slides[1].title}`)
  const { body: approved } = await ask(`/${storyboard.id}/approve`, {})
  expect(approved.storyboard.status).toBe('approved')

  // The whole approved reply has to come back after the restart, so it must have been stored and
  // not just held in memory.
  service = await restarted(service)
  expect((await ask('/latest?kind=create')).body).toEqual(approved)
  expect((await ask(`/${storyboard.id}/discard`, {})).body.storyboard.status).toBe('discarded')
  // Null is right only because no other storyboard has been planned in "main" so far; later tests
  // leave theirs there.
  expect((await ask('/latest')).body).toEqual({ storyboard: null })
})

test('what is written anew in a storyboard names its brand as it is called by now', async () => {
  await ask('', { brief: { topic: 'Kaffee', brand: 'Acme' } }, 'acme')
  const rename = (name: string) => service.request('/api/workspaces', { body: { id: 'acme', name } })
  await rename('Loma')
  expect((await ask('/latest', undefined, 'acme')).body.storyboard.brief.brand).toBe('Loma')
  // The old name is put back because the service is shared with the tests that follow.
  await rename('Acme')
})

test('the longest plan can be reworded throughout', async () => {
  const { storyboard } = (await ask('', { brief: { topic: 'Kaffee', slideCount: 35 } })).body
  // "ü" takes two bytes in UTF-8, so a slide has 1,350 characters or 2,700 bytes. 35 slides make
  // 94,500 bytes, and as they are sent twice, as slides and as base, the request exceeds 189,000
  // bytes and must still be accepted.
  const words = { title: 'ü'.repeat(150), body: 'ü'.repeat(600), imageIdea: 'ü'.repeat(600) }
  const slides = storyboard.slides.map(({ id }: { id: string }) => ({ id, ...words }))
  const saved = await ask(`/${storyboard.id}`, { slides, base: slides })
  expect([saved.status, saved.body.storyboard?.slides.length]).toEqual([200, 35])
})

test('what a request gets wrong is said in plain words', async () => {
  const brief = { topic: 'Kaffee' }
  const { storyboard } = (await ask('', { brief })).body
  // The brief of 20,000 characters fails for its size, with 400 and not the 422 of a wrong
  // content. A storyboard of "main" asked for from "acme" is reported as not found.
  const cases = [
    { path: '', body: { brief: { topic: 'K' } }, status: 422, says: 'Schreib zuerst, worum es gehen soll.' },
    { path: '', body: { kind: 'video', brief }, status: 422, says: 'Unbekannte Art von Storyboard.' },
    { path: '', body: { brief: 'x'.repeat(20_000) }, status: 400, says: 'Die Anfrage ist zu groß.' },
    {
      path: `/${storyboard.id}/card`,
      body: { index: 9 },
      status: 422,
      says: 'Diese Slide gibt es im Storyboard nicht.',
    },
    {
      path: `/${storyboard.id}`,
      body: {},
      workspace: 'acme',
      status: 404,
      says: 'Storyboard nicht gefunden.',
    },
    { path: '', body: { brief }, workspace: 'nobody', status: 400, says: 'Marke nicht gefunden.' },
  ]
  for (const { path, body, workspace, status, says } of cases) {
    expect(await ask(path, body, workspace)).toMatchObject({ status, body: { error: says } })
  }
  // None of the refused requests may have changed the storyboard.
  expect((await ask(`/${storyboard.id}`)).body).toEqual({ storyboard })
})

test('a finished slideshow is judged slide by slide', async () => {
  const review = (slides: object[]) =>
    service.request('/api/critic/review', { body: { slides, language: 'de' }, locale: 'de' })
  const slides = Array.from({ length: 40 }, (_, index) => ({ title: `Slide ${index}` }))
  // Slide numbers in the review count from 1. Although 40 slides are sent, the brand is judged on
  // slide 35, the length of the longest plan above.
  expect((await review(slides)).body).toMatchObject({ hook: { score: 7, slide: 1 }, brand: { slide: 35 } })
  expect(await review([])).toMatchObject({ status: 400, body: { error: 'Keine Slides zum Bewerten.' } })
})
