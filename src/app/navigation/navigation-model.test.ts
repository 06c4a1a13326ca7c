/*
 * Checks the decisions behind moving between pages, without drawing any: where "back" leads, which
 * slide a draft reopens on, and what the studio shows. The draft tests use a small in-memory
 * storage that counts its writes and can start with damaged text. The studio tests walk through a
 * table of states, and the last one checks which creation jobs still count as open.
 */
import { describe, expect, test } from 'vitest'
import { isOpenCreation } from '../../models/creation/creation-job.ts'
import { createDraftPositions, nextReturnPage, returnTarget, studioScreen } from './navigation-model.ts'

// Only a move into the studio from a listed page changes the target. Settings and the studio
// itself are not listed, so the previous `plan` stays, and a move to the library keeps it too.
test('"back" leads to the list that the editor was opened from', () => {
  expect(nextReturnPage('discover', 'studio', 'plan')).toBe('discover')
  expect(nextReturnPage('settings', 'studio', 'plan')).toBe('plan')
  expect(nextReturnPage('studio', 'studio', 'plan')).toBe('plan')
  expect(nextReturnPage('studio', 'library', 'plan')).toBe('plan')
  expect(['settings', 'studio', 'plan'].map((page) => returnTarget(page))).toEqual([
    'workspace',
    'workspace',
    'plan',
  ])
})

describe('the slide a draft reopens on', () => {
  const KEY = 'radarez:draft-slide:v1'
  function aStorage(stored = '') {
    const values = new Map([[KEY, stored]])
    let writes = 0
    return {
      writes: () => writes,
      getItem: (key: string) => values.get(key) || null,
      setItem(key: string, value: string) {
        writes += 1
        values.set(key, value)
      },
    }
  }

  // Index 6 is cut to 3 when four slides are left and to 0 when none are. An unknown draft gives
  // 0.
  test('is the remembered one, or the last that is left', () => {
    const storage = aStorage()
    const positions = createDraftPositions(storage)
    positions.set('a', 6)
    positions.set('a', 6)
    expect([positions.get('a'), positions.get('a', 4), positions.get('a', 0), positions.get('b')]).toEqual([
      6, 3, 0, 0,
    ])
    // Setting the same index again returns before writing, so it does not renew the draft's time
    // either.
    expect(storage.writes()).toBe(1)
  })

  // Each text fails at some stage: it does not parse, is no usable record, or holds an index that
  // is missing, fractional or negative. None of them may throw.
  test('is the first one when nothing sensible is stored', () => {
    const stored = ['[1]', 'kaputt', '7', '{"a":{"index":2.5}}', '{"a":{"index":-1}}', '{"a":null}']
    expect(stored.map((text) => createDraftPositions(aStorage(text)).get('a'))).toEqual(stored.map(() => 0))
  })

  // The loop stores 61 drafts with times 1 to 61, one more than the limit of 60. Sorted newest
  // first, `draft-0` with time 1 falls off the end and `draft-1` is the oldest one kept.
  test('is forgotten for the draft that was left alone longest', () => {
    let time = 0
    const positions = createDraftPositions(aStorage(), KEY, () => ++time)
    for (let draft = 0; draft <= 60; draft += 1) positions.set(`draft-${draft}`, 5)
    expect([positions.get('draft-0'), positions.get('draft-1'), positions.get('draft-60')]).toEqual([0, 5, 5])
  })
})

// A remix is compared only while nothing has stopped it. A job with a `draftId` and
// `missingPhotos` of null counts as thrown away, whereas a running job without these fields does
// not. Without the progress view the editor shows, even when a job is running.
describe('the studio', () => {
  const states = [
    { state: { studioView: 'progress', remix: true, job: { status: 'running' } }, shows: 'compare' },
    { state: { studioView: 'progress', remix: true, job: { status: 'blocked' } }, shows: 'progress' },
    {
      state: {
        studioView: 'progress',
        remix: true,
        job: { status: 'completed', draftId: 'in the trash', missingPhotos: null },
      },
      shows: 'progress',
    },
    { state: { studioView: 'progress', remix: true, creating: true }, shows: 'compare' },
    { state: { studioView: 'progress', remix: true, creating: true, error: 'x' }, shows: 'progress' },
    { state: { studioView: 'progress', creating: true }, shows: 'progress' },
    { state: { studioView: 'progress' }, shows: 'editor' },
    { state: { creating: true, job: { status: 'running' } }, shows: 'editor' },
  ]
  for (const { state, shows } of states) {
    test(`shows ${shows} for ${JSON.stringify(state)}`, () => expect(studioScreen(state)).toBe(shows))
  }

  test('follows a creation until it ends or needs the user', () => {
    const jobs = [{ status: 'pendingNative' }, { status: 'needsReview' }, null]
    expect(jobs.map(isOpenCreation)).toEqual([true, false, false])
  })
})
