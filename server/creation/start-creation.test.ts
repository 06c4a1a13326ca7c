import { expect, test } from 'vitest'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import { openDocumentStore } from '../core/document-store.ts'
import { createCreationRecords } from './creation-records.ts'
import { createStarts } from './start-creation.ts'

const sourceId = '7301234567890123456'

function aMadeVersion(remix: object) {
  const store = openDocumentStore({ file: ':memory:' })
  const now = () => new Date().toISOString()
  const starts = createStarts({
    store,
    records: createCreationRecords({ store, now }),
    remix: {
      hasRemixOptions: () => true,
      normalizeRemixOptions: (input) => input as never,
      sameRemixOptions: () => true,
    },
    storyboards: { approvedFor: () => null as never, markBuilding: () => null },
    enqueue: () => {},
  })
  const url = `https://www.tiktok.com/@maker/photo/${sourceId}`
  store.put('post', { id: sourceId, workspaceId: 'main', type: 'photo', url })
  store.put('draft', { id: 'draft' })
  const ask = (wishes: object, language: 'de' | 'en' = 'de') =>
    starts.fromPost({ sourceId, ...wishes }, { workspace: { id: 'main' } as Workspace, language })
  const { job } = ask(remix)
  store.put('adaptation-job', {
    ...job,
    status: 'completed',
    draftId: 'draft',
    language: 'en',
    languageFixed: true,
  })
  return { store, ask }
}

const inItsLanguage = { sourceLanguage: true }

test('who asks for the same version again is shown the one that was just made', () => {
  const { ask } = aMadeVersion(inItsLanguage)
  expect(ask(inItsLanguage).isNew).toBe(false)
})

test('a version in the language of its template never answers for one in another', () => {
  const { ask } = aMadeVersion(inItsLanguage)
  expect(ask({}).isNew).toBe(true)
})

test('a version that was thrown away is made anew', () => {
  const { ask, store } = aMadeVersion(inItsLanguage)
  store.put('draft', { id: 'draft', trashedAt: new Date().toISOString() })
  expect(ask(inItsLanguage).isNew).toBe(true)
})
