import { afterEach, beforeEach, expect, test } from 'vitest'
import { type ServedRoutes, serveRoutes } from '../../tests/support/serve-routes.ts'
import { analysedSlide } from '../../tests/support/template-post.ts'
import { openDocumentStore } from '../core/document-store.ts'
import { createCreationRecords } from './creation-records.ts'
import { createLegacyWorkerRoutes } from './legacy-worker-routes.ts'

const minuteMs = 60_000
const ago = (minutes: number) => new Date(Date.now() - minutes * minuteMs).toISOString()

let store: ReturnType<typeof openDocumentStore>
let service: ServedRoutes

beforeEach(async () => {
  store = openDocumentStore({ file: ':memory:' })
  const brands = { workspaceFor: () => ({ id: 'main', brand: 'Ada' }), contentLanguageFor: () => 'de' }
  const records = createCreationRecords({ store, now: () => new Date().toISOString() })
  service = await serveRoutes(createLegacyWorkerRoutes({ store, records, brands: brands as never }))
  const { imageStyle } = analysedSlide(1)
  const slides = [0, 1].map((sourceIndex) => ({ sourceIndex, sourceSlide: sourceIndex + 1 }))
  store.put('adaptation-job', {
    id: 'older',
    workspaceId: 'main',
    sourceId: 'post',
    status: 'pendingNative',
    stylePolicyVersion: 2,
    preparation: { slides },
    createdAt: ago(300),
  })
  const finished = slides.map((slide, index) => ({
    ...slide,
    image: `/media/${index}.png`,
    design: { imageStyle },
  }))
  store.put('draft', { id: 'whole', source: { id: 'post' }, slides: finished })
  store.put('draft', {
    id: 'twice',
    source: { id: 'post' },
    slides: finished.map((slide) => ({ ...slide, image: '/media/0.png' })),
  })
})
afterEach(() => service.stop())

const claim = async () => (await service.ask('/api/adaptations/claim', {})).body

test('an older creation is worked off under its token, and only whole slideshows finish it', async () => {
  const { job, token, config } = await claim()
  expect([job.id, config]).toEqual(['older', { brand: 'Ada', language: 'de' }])
  expect((await claim()).job).toBeNull()

  const progress = (fields: object) => service.ask('/api/adaptations/older/progress', { token, ...fields })
  expect((await progress({ token: 'other' })).status).toBe(409)
  await progress({ imageCount: 5, phase: 'images', message: 'Fünf Bilder.' })
  expect((await progress({ imageCount: 3 })).body).toMatchObject({ imageCount: 5, phase: 'images' })

  const finish = (draftId: string) =>
    service.ask('/api/adaptations/older', { token, status: 'completed', draftId })
  expect((await finish('twice')).body.error).toContain('ein eigenes Bild')
  expect((await finish('whole')).body).toMatchObject({ status: 'completed', draftId: 'whole' })
})

test('a creation that nothing was heard of for two hours is given to the next worker', async () => {
  const { token } = await claim()
  const silentFor = (minutes: number) =>
    store.put('adaptation-job', {
      ...store.get('adaptation-job', 'older'),
      id: 'older',
      updatedAt: ago(minutes),
    })
  silentFor(90)
  expect((await claim()).job).toBeNull()
  silentFor(121)
  const next = await claim()
  expect(next.job.id).toBe('older')
  expect(next.token).not.toBe(token)
})
