import { expect, test } from 'vitest'
import type { CreationJob } from '../../src/models/creation/creation-job.ts'
import { type CoreStore, openDocumentStore } from '../core/document-store.ts'
import { createContinueCreation } from './continue-creation.ts'
import { createCreationRecords } from './creation-records.ts'
import { withItsDraft } from './public-creation.ts'

const savedAt = '2026-03-02T08:00:00.000Z'
const later = '2026-03-02T09:00:00.000Z'

const stopped = {
  id: 'job',
  workspaceId: 'main',
  sourceId: null,
  status: 'cancelled',
  createdAt: savedAt,
  updatedAt: savedAt,
  partialDraftId: 'interim-draft',
  partialDraftAt: savedAt,
} satisfies CreationJob

/** Goes on with a version that was stopped, of which something was saved. */
function goOn({ store, drawsFor }: { store: CoreStore; drawsFor?: string }): void {
  const continueCreation = createContinueCreation({
    store,
    records: createCreationRecords({ store, now: () => later }),
    storyboards: { markBuilding: () => null },
    readWithDraft: (job) => ({ job, draft: null, gaps: null }),
    enqueue: () => {},
    awaitRunAgain: () => {},
    isDrawingFor: (id) => id === drawsFor,
  })
  continueCreation(store.put<CreationJob>('adaptation-job', stopped))
}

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
    goOn({ store })
    expect(store.get('draft', 'interim-draft')?.trashedAt).toBe(isKept ? undefined : later)
  },
)

test('a picture that was ordered for what was saved of a stopped version is not paid for again with the missing ones', () => {
  const store = openDocumentStore({ file: ':memory:' })
  store.put('draft', { id: 'interim-draft', updatedAt: savedAt })
  expect(() => goOn({ store, drawsFor: 'interim-draft' })).toThrow('Ein Bild für diese Slideshow entsteht')
  expect(store.get('draft', 'interim-draft')?.trashedAt).toBeUndefined()
})

test('nobody is led to what was saved of a stopped version once that is deleted for good', () => {
  expect(withItsDraft(stopped, () => null).job).toEqual({ ...stopped, partialDraftId: null })
})
