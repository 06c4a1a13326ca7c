import { expect, test } from 'vitest'
import type { CreationJob } from '../../src/models/creation/creation-job.ts'
import { openDocumentStore } from '../core/document-store.ts'
import { createContinueCreation } from './continue-creation.ts'
import { createCreationRecords } from './creation-records.ts'

const savedAt = '2026-03-02T08:00:00.000Z'
const later = '2026-03-02T09:00:00.000Z'

test.each([
  { what: 'goes where nobody touched it', updatedAt: savedAt, isPosted: false, isKept: false },
  { what: 'stays where a person went on with it', updatedAt: later, isPosted: false, isKept: true },
  { what: 'stays where it was posted', updatedAt: savedAt, isPosted: true, isKept: true },
])(
  'what was saved of a stopped version $what, once the version goes on',
  ({ updatedAt, isPosted, isKept }) => {
    const store = openDocumentStore({ file: ':memory:' })
    store.put('draft', { id: 'interim-draft', updatedAt })
    if (isPosted) store.put('publication', { id: 'post', draftId: 'interim-draft' })
    const partial = { partialDraftId: 'interim-draft', partialDraftAt: savedAt }
    const job = {
      id: 'job',
      workspaceId: 'main',
      sourceId: null,
      status: 'cancelled',
      createdAt: savedAt,
      updatedAt: savedAt,
    }
    const continueCreation = createContinueCreation({
      store,
      records: createCreationRecords({ store, now: () => later }),
      storyboards: { markBuilding: () => null },
      readWithDraft: (stored) => ({ job: stored, draft: null, gaps: null }),
      enqueue: () => {},
      awaitRunAgain: () => {},
      isDrawingFor: () => false,
    })
    continueCreation(store.put<CreationJob>('adaptation-job', { ...job, status: 'cancelled', ...partial }))
    expect(store.get('draft', 'interim-draft')?.trashedAt).toBe(isKept ? undefined : later)
  },
)
