import { isRecord, type JsonRecord } from '../../../src/models/core/json.ts'
import { isRetryNotice } from './codex-errors.ts'
import type { CodexEffort } from './codex-models.ts'
import { isPictureItem, reportedPaths } from './codex-picture.ts'

export type ImageTiming = {
  model: string
  /** Of the turn that calls the image tool. */
  effort: CodexEffort
  startedAt: string
  firstEventMs: number | null
  imageStartMs: number | null
  doneMs: number
  exit: 'ok' | 'stall' | 'timeout' | 'error'
  /** How often the program had lost its connection. */
  retryNotices: number
}

export interface ImageRunWatch {
  /** In milliseconds, as files are dated. */
  startedAt: number
  onEvent(event: JsonRecord): void
  /** Whether the program has said that it makes the picture now. Runs of their own never say so. */
  hasBegun(): boolean
  /** How long the program has been silent. */
  quietMs(): number
  /** Names the folder of the thread's pictures, so it must look like an id. */
  threadId(): string | null
  timing(exit: ImageTiming['exit']): ImageTiming
  /** What helps to find out why a run failed. Never the brief, nor what the model said. */
  record(): JsonRecord
}

const uuid = /^[\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i

/** Follows the events of one picture. */
export function watchImageRun(route: Pick<ImageTiming, 'model' | 'effort'>): ImageRunWatch {
  const startedAt = Date.now()
  const eventTypes: Record<string, number> = {}
  let threadId: string | null = null
  let firstEventMs: number | null = null
  let imageStartMs: number | null = null
  let retryNotices = 0
  let candidatePath: string | null = null
  let heardAt = startedAt

  return {
    startedAt,
    onEvent(event) {
      heardAt = Date.now()
      const elapsedMs = heardAt - startedAt
      const name = eventName(event)
      eventTypes[name] = (eventTypes[name] ?? 0) + 1
      firstEventMs ??= elapsedMs
      if (isPictureItem(event.item)) imageStartMs ??= elapsedMs
      if (isRetryNotice(event)) retryNotices += 1
      if (event.type === 'thread.started') threadId = threadIdOf(event)
      candidatePath ??= reportedPaths(event).find((path) => path.startsWith('/')) ?? null
    },
    hasBegun: () => imageStartMs !== null,
    quietMs: () => Date.now() - heardAt,
    threadId: () => (threadId && uuid.test(threadId) ? threadId : null),
    timing: (exit) => ({
      ...route,
      startedAt: new Date(startedAt).toISOString(),
      firstEventMs,
      imageStartMs,
      doneMs: Date.now() - startedAt,
      exit,
      retryNotices,
    }),
    record: () => ({ threadId, eventTypes, candidatePath }),
  }
}

function eventName({ type, item }: JsonRecord): string {
  const name = String(type ?? 'unknown').slice(0, 40)
  return isRecord(item) && item.type ? `${name}:${String(item.type).slice(0, 40)}` : name
}

function threadIdOf({ thread_id, threadId, thread }: JsonRecord): string | null {
  const id = thread_id ?? threadId ?? (isRecord(thread) ? thread.id : null)
  return typeof id === 'string' ? id : null
}
