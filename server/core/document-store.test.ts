import { once } from 'node:events'
import { mkdtempSync, rmSync, truncateSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { Worker } from 'node:worker_threads'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createDocumentRows } from './document-rows.ts'
import { type CoreStore, openDocumentStore } from './document-store.ts'

let folder: string
let file: string
let store: CoreStore
let changes: [string, string[] | null][]
let logged: string[]

function open(): CoreStore {
  return openDocumentStore({
    file,
    recordChange: (kind, workspaces) => changes.push([kind, workspaces]),
    log: (line) => logged.push(line),
  })
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'radarez-store-'))
  file = join(folder, 'library.sqlite')
  changes = []
  logged = []
  store = open()
})

afterEach(() => {
  store.close()
  rmSync(folder, { recursive: true, force: true })
})

test('after years, the numbers of thousands of posts can be cleared away at once', () => {
  const ids = Array.from({ length: 200_000 }, (_, index) => String(index).padStart(6, '0'))
  const rows = createDocumentRows(() => ids.map((id) => ({ id, document: { id } })))
  rows.snapshot()
  // Nobody gets an answer meanwhile.
  const began = performance.now()
  for (const id of ids.slice(0, 150_000)) rows.remove(id)
  expect(rows.snapshot()).toHaveLength(50_000)
  expect(performance.now() - began).toBeLessThan(3000)
})

test('what earlier changes have left in the log holds up no write, however much that is', () => {
  store.transaction(() => store.put('publication', { id: 'sent' }))
  // More than Node reads at once.
  truncateSync(`${file}-wal`, 3 * 2 ** 30)
  store.put('draft', { id: 'next' })
  expect(store.get('draft', 'next')).toEqual({ id: 'next' })
})

test('a document reads back with its members in the order they were written', () => {
  const draft = { title: 'Ä', id: 'd1', slides: [{ z: 1, a: 2 }] }
  store.put('draft', { id: 'd1' })
  store.put('draft', draft)
  expect(JSON.stringify(store.get('draft', 'd1'))).toBe(JSON.stringify(draft))
  expect(store.list('draft')).toHaveLength(1)
  expect(store.kindRevision('draft')).toBe('0.2')
})

test('a write costs readers who poll one document, not the whole kind', () => {
  for (const id of ['a', 'b']) store.put('adaptation-job', { id })
  const [before] = store.cachedList('adaptation-job')
  store.put('adaptation-job', { id: 'b', status: 'running' })
  const [after, written] = store.cachedList('adaptation-job')
  expect(after).toBe(before)
  expect(written).toEqual({ id: 'b', status: 'running' })
})

test('only writes that show in a brand state raise its revision', () => {
  const revision = () => store.revisions()
  store.put('workspace-ai', { id: 'acme' })
  expect(revision()).toMatchObject({ stateRevision: 1, publicationRevision: 0 })
  store.put('publication', { id: 'p1', workspaceId: 'acme' })
  store.put('mobile-command', { id: 'm1' })
  expect(revision()).toMatchObject({ stateRevision: 1, publicationRevision: 1 })
  store.removeDoc('draft', 'never there')
  expect(revision()).toMatchObject({ stateRevision: 2, publicationRevision: 1 })
  expect(changes).toEqual([
    ['workspace-ai', null],
    ['publication', ['acme']],
    ['mobile-command', null],
    ['draft', null],
  ])
})

test('a failed transaction leaves nothing behind, not even in the shared lists', () => {
  store.put('post', { id: '2' })
  expect(store.rows('post')).toHaveLength(1)
  expect(() =>
    store.transaction(() => {
      store.put('post', { id: '1' })
      expect(store.cachedList('post')).toHaveLength(2)
      store.transaction(() => store.put('settings', { id: 'main' }), { durable: true })
      throw new Error('stop')
    }),
  ).toThrow('stop')
  expect(store.cachedList('post')).toEqual([{ id: '2' }])
  expect(store.rows('post')).toEqual([{ id: '2' }])
  expect(store.get('settings', 'main')).toBeNull()
  expect(store.get('posting-rhythm', 'main:tiktok')).toBeNull()
  store.transaction(() => store.put('publication', { id: 'p1' }))
  expect(store.get('publication', 'p1')).toEqual({ id: 'p1' })
})

test('captured posts stay sorted and apart from the objects of their writers', () => {
  store.put('post', { id: 'b' })
  store.rows('post')
  const post = { id: 'a', caption: 'first' }
  store.put('post', post)
  post.caption = 'changed by the writer'
  store.put('post', { id: 'c' })
  store.removeDoc('post', 'b')
  expect(store.rows('post')).toEqual([{ id: 'a', caption: 'first' }, { id: 'c' }])
})

test('a purged publication never comes back, also after a restart', () => {
  store.putRow('publication-purge-tombstone', { id: 'gone' })
  store.rememberPurgedPublication('gone')
  const write = () =>
    store.transaction(() => {
      store.put('draft', { id: 'd1' })
      store.put('publication', { id: 'gone' })
    })
  expect(write).toThrow('Diese Veröffentlichung wurde dauerhaft entfernt.')
  store.close()
  store = open()
  expect(write).toThrow(expect.objectContaining({ code: 'publication-purged' }))
  expect(store.list('draft')).toEqual([])
})

test('writes of another process are noticed once', () => {
  store.cachedList('draft')
  const other = new DatabaseSync(file)
  other.exec(`INSERT INTO docs VALUES ('draft', 'd1', '{"id":"d1"}')`)
  other.close()
  store.staleProjections.clear()
  expect(store.cachedList('draft')).toEqual([{ id: 'd1' }])
  expect(store.syncExternalWrites()).toBe(false)
  expect(store.revisions()).toMatchObject({ stateRevision: 1, publicationRevision: 1 })
  expect(store.staleProjections.size).toBe(6)
  expect(changes).toEqual([['external', null]])
})

test('one unreadable row is kept and named once, and the others are still listed', () => {
  store.put('draft', { id: 'good' })
  store.database.exec(`INSERT INTO docs VALUES ('draft', 'torn', '{"id":'), ('draft', 'void', 'null')`)
  expect(store.list('draft')).toEqual([{ id: 'good' }])
  expect(store.list('draft')).toEqual([{ id: 'good' }])
  expect(logged).toEqual([
    'Unreadable document skipped and kept: draft torn',
    'Unreadable document skipped and kept: draft void',
  ])
  expect(() => store.get('draft', 'torn')).toThrow('Dieser Eintrag ist beschädigt')
})

test('what can not belong in a record reads as the usual value, and the rest of it stays', () => {
  const damaged = {
    automation: { id: 'a', name: 'Daily', schedule: null, history: { topics: ['tea', null], seq: 3 } },
    'automation-run': { id: 'r', slotAt: 'soon', events: null },
    'posting-rhythm': { id: 'main:tiktok', times: ['noon', '18:00'], timezone: 'Nowhere/Land' },
    publication: { id: 'v', channels: [null], imagePaths: [null, '2.png'] },
    post: { id: 'p', caption: 'Tea', files: [null, { index: 2 }] },
  }
  for (const [kind, document] of Object.entries(damaged)) store.put(kind, document)
  expect(store.list('automation')).toMatchObject([
    {
      name: 'Daily',
      topics: { list: [] },
      schedule: { times: [], weekdays: [], timezone: 'UTC' },
      history: { topics: ['tea'], hooks: [], seq: 3 },
    },
  ])
  expect(store.list('automation-run')).toMatchObject([{ slotAt: '1970-01-01T00:00:00.000Z', events: [] }])
  expect(store.list('posting-rhythm')).toMatchObject([{ times: ['18:00'], timezone: 'UTC' }])
  expect(store.list('publication')).toMatchObject([{ channels: {}, imagePaths: [null, '2.png'] }])
  expect(store.rows('post')).toEqual([{ id: 'p', caption: 'Tea', files: [{ index: 2 }] }])
})

test('damaged settings make room for new ones at the next start, and are kept', () => {
  store.database.exec(`INSERT INTO docs VALUES ('settings', 'main', '{"brand":"Tee')`)
  store.database.exec(`INSERT INTO docs VALUES ('posting-rhythm', 'main:tiktok', '')`)
  store.database.exec(`INSERT INTO docs VALUES ('api-channel-connection', 'main:pinterest', '{"id":')`)
  store.close()
  store = open()
  expect(store.get('settings', 'main')).toBeNull()
  expect(store.get('api-channel-connection', 'main:pinterest')).toBeNull()
  const kept = store.database.prepare(`SELECT value FROM docs WHERE id LIKE 'main damaged %'`).all()
  expect(kept).toEqual([{ value: '{"brand":"Tee' }])
})

test('a change waits for another program that is writing', async () => {
  store.put('draft', { id: 'd1', saves: 1 })
  const writer = new Worker(
    `const { DatabaseSync } = require('node:sqlite')
    const { parentPort, workerData } = require('node:worker_threads')
    const database = new DatabaseSync(workerData)
    database.exec("BEGIN IMMEDIATE; INSERT INTO docs VALUES ('draft', 'd2', '{}')")
    parentPort.postMessage('writing')
    setTimeout(() => database.exec('COMMIT'), 100)`,
    { eval: true, workerData: file },
  )
  await once(writer, 'message')
  store.transaction(() => store.put('draft', { ...store.get('draft', 'd1'), id: 'd1', saves: 2 }))
  expect(store.get('draft', 'd1')).toEqual({ id: 'd1', saves: 2 })
  await once(writer, 'exit')
})

test('the publish copy of a draft survives a save that does not send it', () => {
  const seen: string[] = []
  store.attachPublishCopy({
    beforeDraftPut: (draft) => ({ ...draft, publishCopy: 'kept' }),
    afterPut: (kind) => seen.push(kind),
  })
  expect(store.put('draft', { id: 'd1' })).toEqual({ id: 'd1', publishCopy: 'kept' })
  store.put('asset', { id: 'a1' })
  expect(store.get('draft', 'd1')).toEqual({ id: 'd1', publishCopy: 'kept' })
  expect(seen).toEqual(['draft', 'asset'])
})
