import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { type Workspace, workspaceMetadata } from '../../src/models/workspace/workspaces.ts'
import { serveRoutes } from '../../tests/support/serve-routes.ts'
import { type CoreStore, openDocumentStore } from '../core/document-store.ts'
import { createDraftLifecycleRoutes } from './draft-lifecycle-routes.ts'
import { createSaveDraft, type SaveDraft } from './draft-routes.ts'
import { draftTrashBlocker, estimateCreation, savePartialDrafts } from './draft-utilities.ts'

let folder: string
let store: CoreStore
let saveDraft: SaveDraft

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'radarez-drafts-'))
  store = openDocumentStore({ file: join(folder, 'library.sqlite') })
  const brand: Workspace = workspaceMetadata({ id: 'main' }, null, { create: true })
  const brands = { workspaceFor: () => brand, contentLanguageFor: () => 'de' as const }
  saveDraft = createSaveDraft({ store, brands, now: () => new Date().toISOString() })
})
afterEach(() => {
  store.close()
  rmSync(folder, { recursive: true, force: true })
})

describe('a draft stays out of the trash', () => {
  const cases = [
    { kind: 'adaptation-job', status: 'running', code: 'draft-active-job' },
    { kind: 'publication', status: 'uploading', code: 'draft-active-publication' },
    { kind: 'publication', status: 'published', code: undefined },
    { kind: 'publication', status: 'uploading', workspaceId: 'acme', code: undefined },
    { kind: 'publication', status: 'uploading', draftId: 'other', code: undefined },
  ]
  for (const { kind, code, ...record } of cases) {
    test(`${JSON.stringify({ kind, ...record })}: ${code ?? 'free'}`, () => {
      store.put(kind, { id: 'r', draftId: 'd', ...record })
      expect(draftTrashBlocker(store, { id: 'd' }, 'main')?.code).toBe(code)
    })
  }
})

test('a draft whose Short was stopped once it was made can go to the trash', async () => {
  const short = { publicationId: 'p', status: 'rendered-waiting-social', cancelled: false }
  const youtubeHistory = () => [short]
  const brands = { workspaceFor: () => workspaceMetadata({ id: 'main' }, null, { create: true }) }
  const now = () => new Date().toISOString()
  const { ask, stop } = await serveRoutes(createDraftLifecycleRoutes({ store, brands, youtubeHistory, now }))
  const { id } = saveDraft({ slides: [{ title: 'A' }] })
  store.put('publication', { id: 'p', draftId: id, status: 'blocked' })
  const trash = async () => (await ask('/api/drafts/trash', { id, trashed: true })).status
  expect(await trash()).toBe(409)
  short.cancelled = true
  expect(await trash()).toBe(200)
  await stop()
})

test('a creation takes as long as the middle of those before it', () => {
  const took = (...seconds: number[]) =>
    seconds.map((s) => ({
      status: 'completed',
      createdAt: '2026-10-25T10:00:00.000Z',
      updatedAt: new Date(Date.parse('2026-10-25T10:00:00.000Z') + s * 1000).toISOString(),
    }))
  expect(estimateCreation(took(40, 60, 5000))).toEqual({ estimate: null, samples: 2 })
  expect(estimateCreation(took(120, 60, 40, 90))).toEqual({ estimate: 90, samples: 4 })
})

describe('images that a creation still owes', () => {
  const waiting = { title: 'A', imagePending: 'job:0' }
  const markers = (draft: { slides: { imagePending?: string }[] }) =>
    draft.slides.map((slide) => slide.imagePending)

  test('keep their markers when the creation itself saves the draft first', () => {
    expect(markers(saveDraft({ slides: [waiting] }))).toEqual([undefined])
    store.put('adaptation-job', { id: 'job', status: 'running' })
    const early = saveDraft({ slides: [waiting] })
    expect(markers(early)).toEqual(['job:0'])

    store.put('adaptation-job', { id: 'job', status: 'running', draftId: early.id })
    expect(markers(saveDraft({ slides: early.slides }))).toEqual([undefined])
  })

  test('are filled in when the editor saves its older copy', () => {
    store.put('adaptation-job', { id: 'job', status: 'running' })
    const early = saveDraft({ slides: [waiting] })
    store.put('draft', {
      ...early,
      slides: [{ title: 'A', image: '/media/late.png' }],
      lateImages: { 'job:0': '/media/late.png' },
    })
    const saved = saveDraft({ ...early, title: 'Bearbeitet' })
    expect(saved).toMatchObject({ title: 'Bearbeitet', slides: [{ image: '/media/late.png' }] })
    expect(markers(saved)).toEqual([undefined])

    // Also one that could only be saved beside it.
    store.put('adaptation-job', { id: 'job', status: 'completed', draftId: early.id })
    expect(saveDraft({ slides: early.slides }).slides).toMatchObject([{ image: '/media/late.png' }])
  })
})

test('an ended remix leaves its draft once, also after a restart in the middle', () => {
  const since = Date.parse('2026-10-25T10:00:00.000Z')
  const ended = { status: 'cancelled', updatedAt: '2026-10-25T10:05:00.000Z' }
  store.put('adaptation-job', { id: 'ended', ...ended })
  store.put('adaptation-job', { id: 'cut off', ...ended, partialDraftId: 'saving' })
  store.put('adaptation-job', { id: 'long ago', ...ended, updatedAt: '2026-10-25T09:45:00.000Z' })
  store.put('adaptation-job', { id: 'broken', ...ended })
  const partialRemixDraft = (job: JsonRecord) =>
    job.partialDraftId ? null : { slides: job.id === 'broken' ? [] : [{ title: String(job.id) }] }
  const pass = () => savePartialDrafts({ store, saveDraft, partialRemixDraft, since })
  pass()
  pass()
  const drafts = store.list<{ id: string; slides: { title: string }[] }>('draft')
  expect(drafts.map((draft) => draft.slides[0]?.title).sort()).toEqual(['cut off', 'ended'])
  expect(store.get('adaptation-job', 'broken')).toMatchObject({
    partialDraftId: 'failed',
    partialDraftError: '1–35 Slides erforderlich.',
  })
  expect(store.get('adaptation-job', 'long ago')).not.toHaveProperty('partialDraftId')
})

test('pictures of a captured post need the post and the rights to them', () => {
  const image = '/media/7123456789-1.jpg'
  store.put('post', { id: '7123456789', files: [{ index: 1, url: image }], blueprint: { slides: [{}, {}] } })
  const draft = { slides: [{ title: 'A', image, sourceIndex: 1 }], sourceId: '7123456789' }
  expect(() => saveDraft(draft)).toThrow(AppError)
  const saved = saveDraft({ ...draft, id: 'd', sourceImageRightsConfirmed: true })
  expect(saved).toMatchObject({ source: { id: '7123456789' }, sourceImageRightsConfirmed: true })
  expect(() => saveDraft({ ...draft, slides: [{ title: 'A', sourceIndex: 2 }] })).toThrow('Zuordnung')
  const others = [{ title: 'A', image: '/media/71234567890-1.jpg' }]
  expect(() => saveDraft({ ...draft, slides: others })).toThrow('gehört nicht zur gewählten Vorlage')

  // Its creator has exchanged pictures since, and the new capture has none of them yet.
  store.put('post', { id: '7123456789', files: [], blueprint: null })
  const edited = { ...draft, id: 'd', title: 'Edited', sourceImageRightsConfirmed: true }
  expect(saveDraft(edited)).toMatchObject({ title: 'Edited', slides: [{ image }] })
  // A deletion that is taken back brings them back, too.
  saveDraft({ ...edited, slides: [{ title: 'A' }] })
  expect(saveDraft(edited)).toMatchObject({ slides: [{ image }] })

  const without = saveDraft({ id: 'd', slides: [{ title: 'A' }], sourceImageRightsConfirmed: true })
  expect(without).toMatchObject({ source: null, sourceImageRightsConfirmed: false })
  store.put('post', { id: '7123456789', workspaceIds: ['acme'] })
  expect(() => saveDraft(draft)).toThrow('Diese Vorlage gehört zu einer anderen Marke.')
})
