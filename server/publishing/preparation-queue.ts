import { AppError } from '../../src/models/core/app-error.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { PublicationStore } from './publication-store.ts'

const prepareWaitMs = 120_000
const prepareStepMs = 150_000

export interface PreparationLimits {
  /** How long a preparation waits for its turn. */
  waitMs?: number
  /** How long it may take then. */
  stepMs?: number
}

/** Stores what was prepared, unless nobody waits for it any more. */
export type CommitPrepared = (publication: StoredPublication) => StoredPublication

export type PreparationQueue = <T>(task: (commit: CommitPrepared) => Promise<T>) => Promise<T>

/** New publications are made one at a time, in the order in which they were asked for. */
export function createPreparationQueue(
  publications: Pick<PublicationStore, 'save'>,
  { waitMs = prepareWaitMs, stepMs = prepareStepMs }: PreparationLimits = {},
): PreparationQueue {
  let last: Promise<unknown> = Promise.resolve()
  return async (task) => {
    const before = last
    const turn = Promise.withResolvers<void>()
    last = turn.promise
    const wasReached = await settlesWithin(before, waitMs)
    if (!wasReached) {
      before.finally(turn.resolve)
      throw new AppError('Die Veröffentlichung wird noch vorbereitet. Bitte einen Moment warten.', {
        code: 'prepare-busy',
        status: 409,
      })
    }
    let isAbandoned = false
    const work = task((publication) => {
      if (!isAbandoned) return publications.save(publication)
      throw new AppError('Die Vorbereitung wurde abgebrochen. Es wurde nichts gespeichert.', {
        code: 'prepare-timeout',
      })
    })
    try {
      if (await settlesWithin(work, stepMs)) return await work
      isAbandoned = true
      throw new AppError(
        'Die Vorbereitung hat zu lange gedauert. Es wurde nichts gesendet. Bitte erneut versuchen.',
        { code: 'prepare-timeout', status: 504 },
      )
    } finally {
      turn.resolve()
    }
  }
}

/** False when the time is up first. A failure counts as settled. */
function settlesWithin(work: Promise<unknown>, ms: number): Promise<boolean> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(false), ms)
    timer.unref()
    const settle = () => {
      clearTimeout(timer)
      resolve(true)
    }
    work.then(settle, settle)
  })
}
