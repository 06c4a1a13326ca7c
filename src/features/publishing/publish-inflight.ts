import { AppError } from '../../models/core/app-error.ts'

// A preparation goes on when its dialog closes. Whoever opens the dialog again finds it here, and nobody starts a
// second one for the same draft meanwhile.

export interface InflightPrepare<Value> {
  key: string
  /** Slides, texts and accounts that it was asked for with. */
  wish: string
  settled: boolean
  value?: Value
  error?: unknown
  promise: Promise<Value>
}

const prepares = new Map<string, InflightPrepare<unknown>>()

export function inflightKey(
  workspaceId: string | null | undefined,
  draftId: string | null | undefined,
): string {
  return `${workspaceId || 'main'}:${draftId ?? ''}`
}

export function trackPrepare<Value>(
  key: string,
  wish: string,
  start: () => Promise<Value>,
): { entry: InflightPrepare<Value>; joined: boolean } {
  const pending = pendingPrepare<Value>(key)
  if (pending) return { entry: pending, joined: true }
  const entry: InflightPrepare<Value> = {
    key,
    wish,
    settled: false,
    promise: Promise.resolve()
      .then(start)
      .then(
        (value) => {
          Object.assign(entry, { settled: true, value })
          return value
        },
        (error: unknown) => {
          Object.assign(entry, { settled: true, error })
          throw error
        },
      ),
  }
  entry.promise.catch(() => {})
  prepares.set(key, entry)
  return { entry, joined: false }
}

export function pendingPrepare<Value>(key: string): InflightPrepare<Value> | null {
  const entry = prepares.get(key) as InflightPrepare<Value> | undefined
  return entry && !entry.settled ? entry : null
}

/** Hands out a result that nobody was there to see, once. */
export function takeSettledPrepare<Value>(key: string): InflightPrepare<Value> | null {
  const entry = prepares.get(key) as InflightPrepare<Value> | undefined
  if (!entry?.settled) return null
  prepares.delete(key)
  return entry
}

export function forgetPrepare(entry: InflightPrepare<unknown>): void {
  if (prepares.get(entry.key) === entry) prepares.delete(entry.key)
}

/** The service still works on an earlier preparation: no failure. */
export function isPrepareBusy(error: unknown): boolean {
  return error instanceof AppError && error.code === 'prepare-busy'
}
