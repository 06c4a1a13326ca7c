import { expect, test, vi } from 'vitest'
import { scopedStorage } from '../../clients/workspace-scope.ts'
import {
  type DraftPayload,
  dropUnsaved,
  hasUnsavedDrafts,
  retryUnsavedDrafts,
  stashUnsavedDraft,
  unsavedDrafts,
  unsavedFor,
} from './unsaved-drafts.ts'

function browserStorage() {
  const entries = new Map<string, string>()
  return {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, value: string) => void entries.set(key, value),
    removeItem: (key: string) => void entries.delete(key),
  }
}
const payload = (id: string, title = id): DraftPayload => ({ id, title, slides: [{ title }] })
const saved = async (draft: DraftPayload) => draft as never

test('the newest edit of each draft is kept, of the newest twenty drafts', () => {
  const storage = browserStorage()
  for (let draft = 0; draft < 21; draft++) stashUnsavedDraft(storage, payload(`d${draft}`), draft)
  stashUnsavedDraft(storage, payload('d5', 'changed again'), 30)
  expect(unsavedDrafts(storage)).toHaveLength(20)
  expect(unsavedFor(storage, 'd5')?.title).toBe('changed again')
  expect(unsavedFor(storage, 'd0')).toBeNull()
  expect(stashUnsavedDraft(storage, { id: 'empty', slides: [] })).toBe(false)
})

test('edits that wait in another brand count, too, until they are saved', () => {
  const device: Record<string, string> = {}
  const storage = scopedStorage(
    {
      getItem: (key) => device[key] ?? null,
      setItem: (key, value) => Object.assign(device, { [key]: value }),
      removeItem: (key) => delete device[key],
    },
    'another',
  )
  stashUnsavedDraft(storage, payload('a'))
  expect(hasUnsavedDrafts(device)).toBe(true)
  dropUnsaved(storage, 'a')
  expect(hasUnsavedDrafts(device)).toBe(false)
})

test('kept edits are saved oldest first; what fails stays', async () => {
  const storage = browserStorage()
  for (const [at, id] of ['a', 'refused', 'b'].entries()) stashUnsavedDraft(storage, payload(id), at)
  const order: unknown[] = []
  await retryUnsavedDrafts(storage, async (draft) => {
    order.push(draft.id)
    if (draft.id === 'refused') throw new Error('in the trash')
    return saved(draft)
  })
  expect(order).toEqual(['a', 'refused', 'b'])
  expect(unsavedDrafts(storage).map(({ payload: { id } }) => id)).toEqual(['refused'])
})

test('an older copy never overwrites newer work', async () => {
  const storage = browserStorage()
  stashUnsavedDraft(storage, payload('a', 'old'), 1)
  stashUnsavedDraft(storage, payload('b', 'old'), 2)
  const sent: unknown[] = []
  await retryUnsavedDrafts(storage, async (draft) => {
    sent.push(draft.title)
    // While the first is on its way, both are edited and kept again.
    stashUnsavedDraft(storage, payload('a', 'new a'), 3)
    stashUnsavedDraft(storage, payload('b', 'new b'), 4)
    return saved(draft)
  })
  expect(sent).toEqual(['old'])
  expect(unsavedDrafts(storage).map(({ payload: { title } }) => title)).toEqual(['new b', 'new a'])
})

test('two windows that edit one draft keep both versions; each drops only its own', async () => {
  const storage = browserStorage()
  vi.resetModules()
  const other = await import('./unsaved-drafts.ts')
  other.stashUnsavedDraft(storage, payload('a', 'theirs'), 1)
  dropUnsaved(storage, 'a', 2)
  stashUnsavedDraft(storage, payload('a', 'mine'), 3)
  stashUnsavedDraft(storage, payload('a', 'mine, later'), 4)
  const titles = () => unsavedDrafts(storage).map(({ payload: { title } }) => title)
  expect(titles()).toEqual(['mine, later', 'theirs'])
  const sent: unknown[] = []
  await other.retryUnsavedDrafts(storage, async ({ title }) => {
    sent.push(title)
    throw new Error('away')
  })
  expect(sent).toEqual(['theirs'])

  // Whoever opens the draft anew goes on with what was kept: by that window, else by the last one.
  expect(other.unsavedFor(storage, 'a')?.title).toBe('theirs')
  vi.resetModules()
  const third = await import('./unsaved-drafts.ts')
  expect(third.unsavedFor(storage, 'a')?.title).toBe('mine, later')
  third.adoptUnsaved(storage, 'a')
  third.stashUnsavedDraft(storage, payload('a', 'from there'), 5)
  expect(titles()).toEqual(['from there', 'theirs'])
})

test('a browser without storage keeps nothing and says so', () => {
  expect(stashUnsavedDraft(null, payload('a'))).toBe(false)
  expect(unsavedDrafts({ ...browserStorage(), getItem: () => 'not json' })).toEqual([])
})
