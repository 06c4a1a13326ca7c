import { expect, test } from 'vitest'
import type { CreationJob } from '../../src/models/creation/creation-job.ts'
import { openDocumentStore } from '../core/document-store.ts'
import { createWorkPriority } from '../core/work-priority.ts'
import { createCreationRecords } from './creation-records.ts'
import { recoverCreations } from './recover-creations.ts'

test('a creation that an earlier version left for another program holds up nobody', () => {
  const store = openDocumentStore({ file: ':memory:' })
  const createdAt = '2025-01-01T10:00:00.000Z'
  const older = { id: 'older', workspaceId: 'main', sourceId: 'post', status: 'pendingNative', createdAt }
  store.put('adaptation-job', older as unknown as CreationJob)
  const { creationBusy } = createWorkPriority(store)
  expect(creationBusy()).not.toBeNull()
  recoverCreations(createCreationRecords({ store, now: () => new Date().toISOString() }), () => {})
  expect(creationBusy()).toBeNull()
  // It can be continued by whoever still wants it.
  expect(store.get('adaptation-job', 'older')).toMatchObject({ status: 'blocked' })
})
