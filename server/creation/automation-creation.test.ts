import { expect, test } from 'vitest'
import type { CreationJob } from '../../src/models/creation/creation-job.ts'
import type { Automation, AutomationRun } from '../../src/models/planning/automation.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import { openDocumentStore } from '../core/document-store.ts'
import { createAutomations } from '../planning/automations/index.ts'
import { createContinueCreation } from './continue-creation.ts'
import { createCreationRecords } from './creation-records.ts'
import { createStarts } from './start-creation.ts'

const at = '2026-03-02T08:00:00.000Z'

test.each(['a person goes on with the slideshow', 'the run is tried again'])(
  'an automation whose slideshow has stopped gets that very one when %s',
  async (way) => {
    const store = openDocumentStore({ file: ':memory:' })
    const begins = {
      store,
      records: createCreationRecords({ store, now: () => new Date().toISOString() }),
      storyboards: { approvedFor: () => null as never, markBuilding: () => null },
      readWithDraft: (job: CreationJob) => ({ job, draft: null, gaps: null }),
      enqueue: () => {},
    }
    const continueCreation = createContinueCreation({
      ...begins,
      awaitRunAgain: (id) => automations.awaitRunAgain(id),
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
      writePostTexts: async () => {},
    })
    const history = { topics: [], hooks: [], photos: {}, seq: 0, looks: 0 }
    const automation = {
      id: 'au',
      workspaceId: 'main',
      name: 'Tipps',
      images: 'ai',
      language: 'de',
      slideCount: 4,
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

    if (way === 'the run is tried again') automations.awaitRunAgain('run')
    else continueCreation(store.get<CreationJob>('adaptation-job', job!.id)!)
    await automations.processPass()
    store.put('draft', { id: 'draft', workspaceId: 'main', slides: [{ title: 'Kaffee' }] })
    const made = store.get<CreationJob>('adaptation-job', job!.id)!
    expect(made.status).toBe('pending')
    store.put('adaptation-job', { ...made, status: 'completed', draftId: 'draft' })
    await automations.processPass()

    expect(store.get('automation-run', 'run')).toMatchObject({ state: 'ready', draftId: 'draft' })
    expect(store.list('adaptation-job')).toHaveLength(1)
  },
)
