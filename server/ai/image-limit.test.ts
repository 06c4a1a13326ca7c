import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { type ServedRoutes, serveRoutes } from '../../tests/support/serve-routes.ts'
import { type CoreStore, openDocumentStore } from '../core/document-store.ts'
import { createImageLimitRoutes } from './image-limit.ts'

let store: CoreStore
let service: ServedRoutes
let lookingForPhotos: () => void

beforeEach(async () => {
  lookingForPhotos = () => {}
  store = openDocumentStore({ file: ':memory:' })
  store.put('draft', {
    id: 'deck',
    workspaceId: 'bakery',
    language: 'de',
    starterTemplate: { id: 'snacks', version: 1 },
    imageLimit: { limited: true },
    slides: [
      { title: 'One', image: '/media/own.png' },
      { title: 'Two', image: '' },
      { title: 'Three', image: '' },
    ],
  })
  store.put('adaptation-job', {
    id: 'job',
    draftId: 'deck',
    status: 'needsReview',
    imageLimit: { kind: 'plan' },
  })
  service = await serveRoutes(
    createImageLimitRoutes({
      store,
      now: () => '2026-03-01T12:00:00.000Z',
      photos: {
        draw: () => [],
        async fallbackPhotos({ source, templateId, count }) {
          lookingForPhotos()
          if (source === 'own') return ['/media/a.jpg', '/media/b.jpg']
          return Array.from({ length: count }, (_, index) => `/media/${templateId}-${index}.jpg`)
        },
        legible: (slides) => slides.map((slide) => ({ ...slide, body: 'readable' })),
      },
    }),
  )
})
afterEach(async () => {
  await service.stop()
  store.close()
})

async function fill(body: object, workspace = 'bakery') {
  const reply = await service.ask(
    '/api/image-limit/fill',
    { draftId: 'deck', jobId: 'job', ...body },
    workspace,
  )
  return { status: reply.status, filled: reply.body.filled }
}

const stored = () => store.get<Draft>('draft', 'deck')
const images = () => stored()?.slides.map(({ image }) => image)

test('empty slides get photos of their template, and the creation is settled', async () => {
  const { filled } = await fill({ source: 'unheard of' })
  expect(filled).toEqual([1, 2])
  expect(images()).toEqual(['/media/own.png', '/media/snacks-0.jpg', '/media/snacks-1.jpg'])
  expect(stored()).toMatchObject({ slides: [{ body: 'readable' }, {}, {}] })
  expect(stored()).not.toHaveProperty('imageLimit')
  expect(store.get('adaptation-job', 'job')).toMatchObject({
    status: 'completed',
    imageLimit: { kind: 'plan', resolved: 'template' },
  })
  expect((await fill({})).filled).toEqual([])
})

test('what a person does meanwhile stays', async () => {
  lookingForPhotos = () => {
    const draft = stored()
    if (!draft) return
    const [one, two, three] = draft.slides
    store.put('draft', {
      ...draft,
      title: 'Renamed',
      slides: [one, { ...two, image: '/media/mine.png' }, { ...three, title: 'Edited' }],
    })
  }
  expect((await fill({ source: 'own', urls: ['/media/b.jpg', '/media/foreign.jpg'] })).filled).toEqual([2])
  expect(stored()).toMatchObject({ title: 'Renamed', slides: [{}, {}, { title: 'Edited' }] })
  expect(images()).toEqual(['/media/own.png', '/media/mine.png', '/media/b.jpg'])
})

describe('nothing changes', () => {
  const cases = [
    { why: 'for a draft of another brand', body: {}, workspace: 'main', status: 404 },
    { why: 'without a collection', body: { source: 'collection' }, status: 409 },
    {
      why: 'when none of the chosen photos is there',
      body: { source: 'own', urls: ['/media/x.jpg'] },
      status: 409,
    },
  ]
  for (const { why, body, workspace, status } of cases) {
    test(why, async () => {
      expect((await fill(body, workspace)).status).toBe(status)
      expect(images()).toEqual(['/media/own.png', '', ''])
      expect(store.get('adaptation-job', 'job')?.status).toBe('needsReview')
    })
  }
})
