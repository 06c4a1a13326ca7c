import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { autosaveStatus, createAutosaver } from './draft-autosave.ts'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

/** An open draft whose service can go away; every save notes when it was made. */
function openDraft() {
  const savedAt: number[] = []
  const service = { away: false }
  const start = Date.now()
  const autosaver = createAutosaver({
    save: async () => {
      savedAt.push(Date.now() - start)
      if (service.away) throw new Error('offline')
    },
  })
  const edit = (revision: number) =>
    autosaver.update({ enabled: true, dirty: true, blocked: false, revision })
  return { autosaver, edit, savedAt, service }
}

test('edits in quick succession lead to one save after the pause', async () => {
  const { autosaver, edit, savedAt } = openDraft()
  for (const revision of [1, 2, 3]) {
    edit(revision)
    await vi.advanceTimersByTimeAsync(300)
    // Drawing again without an edit changes nothing.
    edit(revision)
  }
  await vi.advanceTimersByTimeAsync(500)
  autosaver.update({ dirty: false })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(savedAt).toEqual([1400])
})

test('a failing save is tried again ever less often, an edit at once, and a success starts afresh', async () => {
  const { edit, savedAt, service } = openDraft()
  service.away = true
  edit(1)
  await vi.advanceTimersByTimeAsync(90_000)
  expect(savedAt).toEqual([800, 3800, 9800, 21_800, 51_800, 81_800])
  edit(2)
  await vi.advanceTimersByTimeAsync(799)
  service.away = false
  await vi.advanceTimersByTimeAsync(1)
  service.away = true
  edit(3)
  await vi.advanceTimersByTimeAsync(3800)
  expect(savedAt.slice(6)).toEqual([90_800, 91_600, 94_600])
})

test('a failed save is tried again, too, when an export came in between', async () => {
  const { autosaver, edit, savedAt, service } = openDraft()
  service.away = true
  edit(1)
  await vi.advanceTimersByTimeAsync(800)
  autosaver.update({ blocked: true })
  await vi.advanceTimersByTimeAsync(10_000)
  autosaver.update({ blocked: false })
  await vi.advanceTimersByTimeAsync(3000)
  expect(savedAt).toEqual([800, 13_800])
})

test('leaving saves at once, never twice at a time, and not at all after the end', async () => {
  let running = 0
  let most = 0
  const saves: (() => void)[] = []
  const autosaver = createAutosaver({
    save: () => {
      running += 1
      most = Math.max(most, running)
      return new Promise<void>((done) =>
        saves.push(() => {
          running -= 1
          done()
        }),
      )
    },
  })
  autosaver.update({ enabled: true, dirty: true, blocked: true, revision: 1 })
  const flushes = [autosaver.flush(), autosaver.flush(), autosaver.flush()]
  for (let save = 0; save < 3; save++) {
    await vi.advanceTimersByTimeAsync(0)
    saves[save]?.()
  }
  expect(await Promise.all(flushes)).toEqual([{ saved: true }, { saved: true }, { saved: true }])
  expect(most).toBe(1)
  autosaver.dispose()
  expect(await autosaver.flush()).toEqual({ saved: false })
})

const statuses = [
  { enabled: false, dirty: true, saving: true, failed: true, gives: 'off' },
  { enabled: true, dirty: true, saving: true, failed: true, gives: 'saving' },
  { enabled: true, dirty: true, saving: false, failed: true, gives: 'failed' },
  { enabled: true, dirty: false, saving: false, failed: true, gives: 'saved' },
]
for (const { gives, ...now } of statuses) {
  test(`the status is "${gives}" for ${JSON.stringify(now)}`, () => expect(autosaveStatus(now)).toBe(gives))
}
