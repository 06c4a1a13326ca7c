import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type CreationJob, DRAWING_CUT_OFF } from '../../src/models/creation/creation-job.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import type { Automation, AutomationRun } from '../../src/models/planning/automation.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import { startCreationWorld } from '../../tests/support/creation-world.ts'
import { openDocumentStore } from '../core/document-store.ts'
import { createAutomations } from '../planning/automations/index.ts'
import { createContinueCreation } from './continue-creation.ts'
import { createCreationRecords } from './creation-records.ts'
import { withItsDraft } from './public-creation.ts'
import { createStarts } from './start-creation.ts'

const at = '2026-03-02T08:00:00.000Z'

/** An automation whose first slideshow has stopped. */
async function startStopped() {
  const store = openDocumentStore({ file: ':memory:' })
  const readWithDraft = (job: CreationJob) => withItsDraft(job, (id) => store.get<Draft>('draft', id))
  const begins = {
    store,
    records: createCreationRecords({ store, now: () => new Date().toISOString() }),
    storyboards: { approvedFor: () => null as never, markBuilding: () => null },
    readWithDraft,
    enqueue: () => {},
  }
  const continueCreation = createContinueCreation({
    ...begins,
    awaitRunAgain: (...run) => automations.awaitRunAgain(...run),
    isDrawingFor: () => false,
  })
  const starts = createStarts({ ...begins, continueCreation, remix: {} as never })
  const automations = createAutomations({
    store,
    workspaceFor: () => ({ id: 'main', brand: 'Marke' }) as Workspace,
    rhythmsOf: () => [],
    fallbackPhotos: async () => [],
    generate: async () => ({}),
    compose: async () => Promise.reject(new Error('Not asked for')),
    legible: async (slides) => [...slides],
    startIdeaCreation: starts.forAutomation,
    collection: () => ({ items: [] }),
    writePostTexts: () => null,
    prepared: { isStillReviewed: () => true, withdraw: () => {} },
  })
  const history = { topics: [], hooks: [], photos: {}, seq: 0, looks: 0 }
  const automation = {
    id: 'au',
    workspaceId: 'main',
    name: 'Tipps',
    topics: { mode: 'list', list: ['Kaffee'], theme: '' },
    images: 'ai',
    language: 'de',
    slideCount: 4,
    channels: ['tiktok'],
    schedule: { times: ['08:00'], weekdays: [0, 1, 2, 3, 4, 5, 6], timezone: 'UTC' },
  }
  store.put('automation', { ...automation, status: 'active', history } as unknown as Automation)
  const queued = { id: 'run', automationId: 'au', workspaceId: 'main', topic: 'Kaffee', slotAt: at }
  const run = {
    ...queued,
    trigger: 'manual',
    state: 'queued',
    attempts: 0,
    events: [],
    createdAt: at,
    updatedAt: at,
  }
  store.put('automation-run', run as unknown as AutomationRun)

  await automations.processPass()
  const [job] = store.list<CreationJob>('adaptation-job')
  store.put('adaptation-job', { ...job!, status: 'blocked', errorDetail: 'Nicht angemeldet.' })
  await automations.processPass()
  expect(store.get('automation-run', 'run')).toMatchObject({ state: 'failed' })
  const creation = () => store.get<CreationJob>('adaptation-job', job!.id)!
  return { store, automations, continueCreation, creation }
}

test.each(['a person goes on with the slideshow', 'the run is tried again'])(
  'an automation whose slideshow has stopped gets that very one when %s',
  async (way) => {
    const { store, automations, continueCreation, creation } = await startStopped()
    if (way === 'the run is tried again')
      store.put('automation-run', { ...store.get<AutomationRun>('automation-run', 'run')!, state: 'queued' })
    else continueCreation(creation())
    await automations.processPass()
    store.put('draft', { id: 'draft', workspaceId: 'main', slides: [{ title: 'Kaffee' }] })
    const made = creation()
    expect(made.status).toBe('pending')
    store.put('adaptation-job', { ...made, status: 'completed', draftId: 'draft' })
    await automations.processPass()

    expect(store.get('automation-run', 'run')).toMatchObject({ state: 'ready', draftId: 'draft' })
    expect(store.list('adaptation-job')).toHaveLength(1)
  },
)

test('an automation posts the subject that took the place of a struck one, though its owner goes on with that, too', async () => {
  const { store, automations, continueCreation, creation } = await startStopped()
  const automation = store.get<Automation>('automation', 'au')!
  store.put('automation', { ...automation, topics: { ...automation.topics, list: ['Tee'] } })
  const failed = store.get<AutomationRun>('automation-run', 'run')!
  const slotAt = '2999-03-02T08:00:00.000Z'
  store.put('automation-run', { ...failed, topic: 'Tee', trigger: 'schedule', slotAt })
  continueCreation(creation())
  expect(creation().status).toBe('pending')
  await automations.processPass()
  const tea = store.list<CreationJob>('adaptation-job').find(({ idea }) => idea === 'Tee')
  expect(store.get('automation-run', 'run')).toMatchObject({ state: 'generating', pendingJobId: tea?.id })
})

test.each(['cancelled', 'blocked'] as const)(
  'a slideshow that a person went on with, and that is %s again, is left alone by its automation',
  async (status) => {
    const { store, automations, continueCreation, creation } = await startStopped()
    continueCreation(creation())
    store.put('adaptation-job', { ...creation(), status })
    await automations.processPass()
    await automations.processPass()
    expect(creation().status).toBe(status)
    expect(store.get('automation-run', 'run')).toMatchObject({ state: 'failed' })
  },
)

test('whoever goes on with one slideshow of an automation pays for no other that was cut off or thrown away', async () => {
  const { store, automations, continueCreation, creation } = await startStopped()
  const failed = store.get<AutomationRun>('automation-run', 'run')!
  const missed = { ...failed, trigger: 'schedule' as const, slotAt: '2999-03-02T08:00:00.000Z' }
  const addOther = (id: string, fields: Partial<CreationJob>) => {
    store.put<AutomationRun>('automation-run', { ...missed, id })
    const automation = { ...creation().automation!, runId: id }
    store.put<CreationJob>('adaptation-job', { ...creation(), id: `${id}-creation`, automation, ...fields })
  }
  store.put('draft', { id: 'trashed', workspaceId: 'main', slides: [], trashedAt: at })
  addOther('cut-off', { error: DRAWING_CUT_OFF })
  addOther('thrown-away', { draftId: 'trashed' })
  addOther('signed-out', {})
  continueCreation(creation())
  await automations.processPass()
  expect(store.get('automation-run', 'cut-off')).toMatchObject({ state: 'failed' })
  expect(store.get('automation-run', 'thrown-away')).toMatchObject({ state: 'failed' })
  expect(store.get('automation-run', 'signed-out')).toMatchObject({ state: 'queued' })
})

test('a slideshow that its owner stops while its automation waits to try again stays stopped', async () => {
  const { store, automations, creation } = await startStopped()
  const failed = store.get<AutomationRun>('automation-run', 'run')!
  store.put('automation-run', { ...failed, trigger: 'schedule', state: 'queued' })
  store.put('adaptation-job', { ...creation(), status: 'cancelled' })
  await automations.processPass()
  expect(creation().status).toBe('cancelled')
  expect(store.get('automation-run', 'run')).toMatchObject({ state: 'cancelled' })
})

test.each([
  { made: 'nothing', nativeImages: [], language: 'en' },
  { made: 'a picture', nativeImages: [{ index: 0, assetURL: '/media/1.png' }], language: 'de' },
])(
  'a slideshow that stopped with $made is tried again in "$language" once its automation speaks English',
  async ({ nativeImages, language }) => {
    const { store, automations, creation } = await startStopped()
    store.put('adaptation-job', { ...creation(), nativeImages })
    store.put('automation', { ...store.get<Automation>('automation', 'au')!, language: 'en' })
    store.put('automation-run', { ...store.get<AutomationRun>('automation-run', 'run')!, state: 'queued' })
    await automations.processPass()
    expect(store.list('adaptation-job')).toMatchObject([{ id: creation().id, status: 'pending', language }])
  },
)

test('a discarded slideshow of an automation that its owner goes on with is not posted by itself', async () => {
  const { store, automations, continueCreation, creation } = await startStopped()
  const automation = store.get<Automation>('automation', 'au')!
  const autopilot = { consentAt: at, consentVersion: 1, channels: ['tiktok' as const] }
  store.put('automation', { ...automation, delivery: 'autopilot', autopilot } as Automation)
  const run = store.get<AutomationRun>('automation-run', 'run')!
  const slotAt = new Date().toISOString()
  store.put('automation-run', { ...run, trigger: 'schedule', state: 'ready', draftId: 'draft', slotAt })
  store.put('draft', { id: 'draft', workspaceId: 'main', slides: [{ title: 'Kaffee' }] })
  store.put('adaptation-job', { ...creation(), status: 'completed', draftId: 'draft' })
  expect(automations.automaticPosts('main')).toHaveLength(1)
  store.put('draft', { ...store.get<Draft>('draft', 'draft')!, trashedAt: at })
  continueCreation(creation())
  expect(store.get('draft', 'draft')?.trashedAt).toBeNull()
  expect(automations.automaticPosts('main')).toEqual([])
})

test('a run whose subject was taken meanwhile makes a slideshow about its new one', async () => {
  const { store, automations, creation } = await startStopped()
  const automation = store.get<Automation>('automation', 'au')!
  const topics = { mode: 'list' as const, list: ['Kaffee', 'Tee'], theme: '' }
  const history = { ...automation.history, topics: ['Kaffee'] }
  store.put('automation', { ...automation, topics, history })
  store.put('automation-run', { ...store.get<AutomationRun>('automation-run', 'run')!, state: 'queued' })
  await automations.processPass()
  expect(creation().status).toBe('blocked')
  const open = store.list<CreationJob>('adaptation-job').filter(({ status }) => status === 'pending')
  expect(open).toMatchObject([{ idea: 'Tee' }])
})

test('an automation takes a stopped slideshow whose last photos its owner gave by hand', async () => {
  const { store, automations, creation } = await startStopped()
  const slides = [{ title: 'Kaffee', image: '/media/own.jpg' }]
  store.put('draft', { id: 'draft', workspaceId: 'main', slides })
  store.put('adaptation-job', { ...creation(), draftId: 'draft' })
  store.put('automation-run', { ...store.get<AutomationRun>('automation-run', 'run')!, state: 'queued' })
  await automations.processPass()
  await automations.processPass()
  expect(store.get('automation-run', 'run')).toMatchObject({ state: 'ready', draftId: 'draft' })
})

test('the post texts of an automation with AI pictures are written without the account and code of a stranger', async () => {
  const world = await startCreationWorld()
  const store = openDocumentStore({ file: join(world.service.data, 'library.sqlite') })
  const ownTags = { hashtags: ['growfast', 'grow50'], viewsMetricKind: 'profile-grid', viewsObservedAt: at }
  store.put('post', {
    id: '7300000000000000001',
    workspaceId: 'main',
    url: 'https://www.tiktok.com/@growfast/photo/7300000000000000001',
    type: 'photo',
    views: 90_000,
    raw: { ...ownTags, relevance: { status: 'match' } },
  })
  store.close()
  const automation = {
    name: 'Morgen',
    topics: { mode: 'list', list: ['Ruhige Morgenroutine'] },
    look: { templateIds: ['slow-mornings'] },
    images: 'ai',
    slideCount: 4,
    language: 'de',
    channels: ['tiktok'],
    schedule: { times: ['09:00'], weekdays: [1], timezone: 'UTC' },
  }
  const { body } = await world.service.request('/api/automations', { body: automation })
  await world.service.request(`/api/automations/${body.id}/run`, { body: {} })
  const isWritten = async () => {
    const [draft] = await world.drafts()
    const { publishCopy } = draft ? (await world.service.request(`/api/drafts/${draft.id}`)).body : {}
    return Boolean(publishCopy)
  }
  await expect.poll(isWritten, { timeout: 60_000 }).toBe(true)
  const asked = world.requests.map((request) => JSON.stringify(request.body))
  expect(asked.filter((text) => text.includes('Write original social captions'))).not.toEqual([])
  expect(asked.filter((text) => /growfast|grow50/.test(text))).toEqual([])
  await world.end()
}, 90_000)
