import { expect, test } from 'vitest'
import type { JsonRecord } from '../../models/core/json.ts'
import { progressState } from './progress-state.ts'

type Task = Parameters<typeof progressState>[0]

const of = (job: JsonRecord | null, task: Partial<Task> = {}) =>
  progressState(
    { job, result: job && { job }, error: '', submitting: false, active: true, ...task } as Task,
    null,
  )

test.each([
  [
    'a lost connection',
    of({ status: 'running', phase: 'images' }, { error: 'HTTP 502' }),
    'Verbindung wird geprüft',
  ],
  ['a start that was refused', of(null, { error: 'Kein Platz.', active: false }), 'Erstellung unterbrochen'],
  [
    'a rejected key',
    of({ status: 'error', phase: 'text', recovery: 'key' }, { active: false }),
    'KI-Anmeldung nötig',
  ],
  [
    'an open image limit',
    of(
      { status: 'needsReview', phase: 'images', missingPhotos: 1, imageLimit: { missing: [2] } },
      { active: false },
    ),
    'Bild-Limit erreicht',
  ],
  [
    'a picture that failed',
    of(
      {
        status: 'needsReview',
        phase: 'images',
        missingPhotos: 1,
        imageLimit: { missing: [2], reason: 'failed' },
      },
      { active: false },
    ),
    'Bilder fehlen',
  ],
  [
    'a limit that was answered',
    of({ status: 'needsReview', missingPhotos: 0, imageLimit: { missing: [] } }, { active: false }),
    'Dein Entwurf ist bereit',
  ],
])('%s has its own heading', (_case, state, title) => {
  expect(state.title).toBe(title)
})
