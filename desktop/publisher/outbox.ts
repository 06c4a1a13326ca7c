import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import {
  NOTES_DAMAGED,
  type ProgressEvent,
  type ProgressStatus,
} from '../../src/models/publishing/desktop-run.ts'
import { readJson, saveJsonDurably, setAside } from '../files/saved-json.ts'
import { type AskService, RefusedRequest } from './run-requests.ts'

interface OutboxEvent {
  /** Of the publication. */
  id: string
  body: ProgressEvent
}

/** A list that the disk has before anybody relies on it. */
export interface DurableList<Item> {
  items: readonly Item[]
  replace(items: Item[]): Promise<void>
}

/**
 * Fails when the file is damaged: what it held must not be taken for nothing while a post may be on its way. The next
 * start does without it, since the service then calls unclear whatever may have been sent.
 */
export async function openDurableList<Item>(file: string, name: string): Promise<DurableList<Item>> {
  const stored = await readList(file, name).catch(async (error) => {
    if (!(error instanceof SyntaxError)) throw error
    await setAside(file)
    throw new AppError(error.message, { code: NOTES_DAMAGED, cause: error })
  })
  let lastSave: Promise<unknown> = Promise.resolve()
  const list = {
    items: stored as readonly Item[],
    async replace(items: Item[]): Promise<void> {
      list.items = items
      // One after another, each with what the list holds by then.
      const save = lastSave.then(() => saveJsonDurably(file, list.items))
      lastSave = save.catch(() => {})
      await save
    },
  }
  return list
}

async function readList(file: string, name: string): Promise<unknown[]> {
  const stored = (await readJson(file)) ?? []
  if (!Array.isArray(stored)) throw new SyntaxError(`Ungültiger gespeicherter ${name}.`)
  return stored
}

interface OutboxOptions {
  dataRoot: string
  ask: AskService
  /** Whether the run that the events belong to still goes on. */
  isRunning(): boolean
}

export interface Outbox {
  ready: Promise<void>
  isEmpty(): boolean
  /** Settles once the event is on the disk, with the id under which the service will know it. */
  add(publicationId: string, event: Omit<ProgressEvent, 'eventId'>): Promise<string>
  /** Delivers all events in their order. Fails with the first that has to wait. */
  flush(): Promise<void>
  /** As what the service took an event of this process; undefined when it knew better. */
  outcomeOf(eventId: string): ProgressStatus | undefined
}

/** Results on their way to the service. They survive the end of the program, and reach it in their order. */
export function createOutbox({ dataRoot, ask, isRunning }: OutboxOptions): Outbox {
  let list: DurableList<OutboxEvent> = { items: [], replace: async () => {} }
  const outcomes = new Map<string, ProgressStatus>()
  let flushing: Promise<void> | undefined
  const ready = openDurableList<OutboxEvent>(
    join(dataRoot, 'native-publication-outbox.json'),
    'Veröffentlichungsstatus',
  ).then((stored) => {
    list = stored
  })
  ready.catch(() => {})

  const withoutHead = () => list.items.slice(1)

  async function deliver({ id, body }: OutboxEvent): Promise<void> {
    try {
      await ask('desktop-progress', id, isRunning() ? body : { ...body, runEnded: true })
      outcomes.set(body.eventId, body.status)
    } catch (error) {
      if (!(error instanceof RefusedRequest) || !error.isFinal || error.code === 'result-later') throw error
      const believed = error.code === 'result-known' ? undefined : withoutProof(body, messageOf(error))
      if (believed) {
        outcomes.set(body.eventId, believed.status)
        await list.replace([{ id, body: believed }, ...withoutHead()])
        return deliver({ id, body: believed })
      }
    }
    await list.replace(withoutHead())
  }

  async function flushAll(): Promise<void> {
    await ready
    for (let [head] = list.items; head; [head] = list.items) await deliver(head)
  }

  return {
    ready,
    isEmpty: () => list.items.length === 0,
    outcomeOf: (eventId) => outcomes.get(eventId),
    async add(id, event) {
      await ready
      const eventId = randomUUID()
      await list.replace([...list.items, { id, body: { eventId, ...event } }])
      return eventId
    },
    flush() {
      flushing ??= flushAll().finally(() => {
        flushing = undefined
      })
      return flushing
    },
  }
}

/** A proof that the service does not believe leaves the post unclear. An unclear one can't become any less. */
function withoutProof(event: ProgressEvent, reason: string): ProgressEvent | undefined {
  if (event.status === 'uncertain') return undefined
  const { receipt, phase, ...rest } = event
  return {
    ...rest,
    eventId: randomUUID(),
    status: 'uncertain',
    error: reason,
    autoConfirm: true,
    acceptance: 'unconfirmed-after-submit',
  }
}
