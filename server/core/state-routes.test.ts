import { DatabaseSync } from 'node:sqlite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type RunningService, startService } from '../../tests/support/start-service.ts'

let service: RunningService
beforeAll(async () => {
  service = await startService()
  insert('workspace', { id: 'acme', name: 'Acme' })
})
afterAll(() => service.stop())

/** Writes as another program with the same library would. */
function insert(kind: string, document: { id: string; [field: string]: unknown }): void {
  const database = new DatabaseSync(`${service.data}/library.sqlite`)
  database
    .prepare('INSERT OR REPLACE INTO docs VALUES (?, ?, ?)')
    .run(kind, document.id, JSON.stringify(document))
  database.close()
}

test('a brand sees its own library, and only that', async () => {
  insert('draft', { id: 'd1', workspaceId: 'acme' })
  insert('draft', { id: 'broken', workspaceId: 'no such / brand' })
  insert('post', { id: '7000000001', workspaceIds: ['acme', 'main'], slides: ['a', 'b'] })
  const acme = await service.request('/api/state', { workspace: 'acme' })
  expect(acme.body).toMatchObject({
    drafts: [{ id: 'd1' }],
    posts: [{ id: '7000000001', slideCount: 2 }],
    postCount: 1,
    workspaceId: 'acme',
  })
  const main = await service.request('/api/state?includePosts=0')
  expect(main.body).toMatchObject({ drafts: [], posts: [], postsLoaded: false, postCount: 1 })
  const missing = await service.request('/api/state', { workspace: 'nobody', locale: 'en' })
  expect(missing).toMatchObject({ status: 400, body: { error: 'Brand not found.' } })
})

test('an unchanged state costs its reader nothing', async () => {
  const first = await service.request('/api/state')
  const etag = first.headers.get('ETag') ?? ''
  const again = () => service.request('/api/state', { headers: { 'If-None-Match': `W/${etag}` } })
  expect((await again()).status).toBe(304)
  insert('asset', { id: 'a1' })
  expect(await again()).toMatchObject({ status: 200, body: { vault: [{ id: 'a1' }] } })
})

test('a page hears of changes to its own brand', async () => {
  const response = await fetch(`${service.url}/api/events?workspaceId=acme`)
  const reader = response.body!.pipeThrough(new TextDecoderStream()).getReader()
  const hello = (await reader.read()).value
  expect(hello).toMatch(/^retry: 3000\nevent: hello\ndata: \{"workspaceId":"acme","bootId":"[0-9a-f]{12}"/)
  await service.request('/api/posts/7000000001', { workspace: 'acme', body: { notes: 'Guter Einstieg' } })
  expect((await reader.read()).value).toContain('event: change\ndata: {"kinds":["post"]')
  await reader.cancel()
})

test('a post without captured slides says how to get them', async () => {
  insert('post', { id: '7000000003', slides: [] })
  const refusal = await service.request('/api/posts/7000000003/download', { body: {}, locale: 'de' })
  expect(refusal.body.error).toContain('Keine Slide-URLs erfasst.')
})

test('the notes of another brand stay closed', async () => {
  insert('post', { id: '7000000002', workspaceId: 'acme' })
  expect(await service.request('/api/posts/7000000002')).toMatchObject({ status: 404 })
  expect(await service.request('/api/posts/7000000002', { body: { notes: 'x' } })).toMatchObject({
    status: 400,
  })
})
