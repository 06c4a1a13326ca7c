import type { JsonRecord } from '../../src/models/core/json.ts'
import {
  type CreationEvent,
  type CreationJob,
  isOpenCreation,
} from '../../src/models/creation/creation-job.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { timingEntry, timingLine } from '../core/phase-timings.ts'

const keptEvents = 100
const keptTimings = 120

export type CreationFields = Partial<CreationJob>

/** The stored creations. Every step writes through here, so that nobody overwrites a cancellation or another run. */
export interface CreationRecords {
  find(id: string): CreationJob | null
  list(): readonly CreationJob[]
  /** Adds an event and stores the fields. Null, and nothing stored, when the creation has ended meanwhile. */
  write(id: string, text: string, fields?: CreationFields): CreationJob | null
  /** The same for a run of the image step, which must still hold the creation. */
  writeOwned(run: CreationRun, text: string, fields?: CreationFields): CreationJob | null
  /** Stores fields without an event. */
  touch(run: CreationRun, fields: CreationFields): void
  owns(run: CreationRun): boolean
  /** Stores fields that say nothing about how far the creation is, even when it has ended. */
  note(id: string, fields: CreationFields): void
  addTiming(id: string, entry: JsonRecord): void
  now: () => string
}

/** One run of the image step, by the token that it has put on the creation. */
export interface CreationRun {
  id: string
  token: string
}

export function withEvent(events: readonly CreationEvent[] | undefined, at: string, text: string) {
  return [...(events ?? []), { at, text }].slice(-keptEvents)
}

export function createCreationRecords({
  store,
  now,
  log = console.log,
}: {
  store: Pick<DocumentStore, 'get' | 'put' | 'cachedList'>
  now: () => string
  log?: (line: string) => void
}): CreationRecords {
  const find = (id: string) => store.get<CreationJob>('adaptation-job', id)

  function save(job: CreationJob, fields: CreationFields, text?: string): CreationJob {
    const updatedAt = now()
    return store.put('adaptation-job', {
      ...job,
      ...fields,
      updatedAt,
      ...(text && { events: withEvent(job.events, updatedAt, text) }),
    })
  }

  function owned({ id, token }: CreationRun): CreationJob | null {
    const job = find(id)
    return job?.token === token && job.status === 'running' ? job : null
  }

  return {
    now,
    find,
    list: () => store.cachedList<CreationJob>('adaptation-job'),
    write(id, text, fields = {}) {
      const job = find(id)
      return job && isOpenCreation(job) ? save(job, fields, text) : null
    },
    writeOwned(run, text, fields = {}) {
      const job = owned(run)
      return job && save(job, fields, text)
    },
    touch(run, fields) {
      const job = owned(run)
      if (job) save(job, fields)
    },
    owns: (run) => owned(run) !== null,
    note(id, fields) {
      const job = find(id)
      if (job) save(job, fields)
    },
    addTiming(id, entry) {
      log(timingLine('job', id, entry))
      try {
        const job = find(id)
        const timings = [...(job?.timings ?? []), timingEntry(entry)].slice(-keptTimings)
        if (job) store.put('adaptation-job', { ...job, timings })
      } catch {
        // No picture is lost for want of a note on how long it took.
      }
    },
  }
}
