import { afterAll, beforeAll, expect, test } from 'vitest'
import { workspaceMetadata } from '../../src/models/workspace/workspaces.ts'
import { type ServedRoutes, serveRoutes } from '../../tests/support/serve-routes.ts'
import { type CoreStore, openDocumentStore } from '../core/document-store.ts'
import { createWaitingIdeasRoute } from './waiting-ideas.ts'

let store: CoreStore
let routes: ServedRoutes

beforeAll(async () => {
  store = openDocumentStore({ file: ':memory:' })
  const workspaceFor = (id: unknown) => workspaceMetadata({ id: String(id) }, null, { create: true })
  routes = await serveRoutes(createWaitingIdeasRoute({ store, brands: { workspaceFor }, now: () => 'now' }))
})
afterAll(async () => {
  await routes.stop()
  store.close()
})

const ask = (body?: object, brand?: string) => routes.ask('/api/waiting-ideas', body, brand)
const topics = async (brand?: string) =>
  (await ask(undefined, brand)).body.ideas.map(({ topic }: { topic: string }) => topic)

test('an idea waits once for its brand, however often it is sent, until somebody goes on with it', async () => {
  const idea = { id: 'a', topic: 'Five bird calls', slideCount: 99, format: 'Tipp-Liste', language: 'en' }
  await ask({ idea })
  await ask({ idea: { ...idea, id: 'b' } })
  expect((await ask()).body.ideas).toMatchObject([
    { topic: 'Five bird calls', slideCount: 35, language: 'en' },
  ])
  expect(await topics('sea')).toEqual([])
  await ask({ taken: 'b' }, 'sea')
  expect(await topics()).toEqual(['Five bird calls'])
  await ask({ taken: 'b' })
  expect(await topics()).toEqual([])
})

test('without an idea there is nothing to wait', async () => {
  expect(await ask({ idea: { id: 'c', topic: ' ' } })).toMatchObject({ status: 400 })
  expect(await topics()).toEqual([])
})
