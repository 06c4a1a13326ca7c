import { AppError, isRefused } from '../models/core/app-error.ts'

export const AUTOSAVE_DELAY_MS = 800
const AUTOSAVE_RETRY_MS = [3000, 6000, 12_000, 30_000]

/** What failed is tried again; what the service refused waits for its person. */
export type AutosaveStatus = 'off' | 'saving' | 'failed' | 'refused' | 'pending' | 'saved'

export function autosaveRetryDelay(attempt: number): number {
  return AUTOSAVE_RETRY_MS[Math.min(Math.max(1, attempt), AUTOSAVE_RETRY_MS.length) - 1]!
}

export function autosaveStatus(now: {
  enabled: boolean
  dirty: boolean
  saving: boolean
  failed: boolean
  refused?: boolean
}): AutosaveStatus {
  if (!now.enabled) return 'off'
  if (now.saving) return 'saving'
  if (!now.dirty) return 'saved'
  if (!now.failed) return 'pending'
  return now.refused ? 'refused' : 'failed'
}

/** What the autosaver knows of the open draft. */
export interface AutosaveInput {
  enabled: boolean
  dirty: boolean
  /** Something else is changing the draft as a whole; only `flush` saves meanwhile. */
  blocked: boolean
  /** Changes with every edit. */
  revision: unknown
}

export type SaveResult = { saved: boolean; error?: unknown }

export interface Autosaver {
  update(next: Partial<AutosaveInput>): void
  /** Saves now what there is to save. */
  flush(): Promise<SaveResult>
  readonly state: { saving: boolean; failed: boolean; attempt: number }
  dispose(): void
}

/** What an editor shows of the saving, and how it saves at once. */
export interface AutosaveControl {
  status: AutosaveStatus
  saveNow: () => Promise<SaveResult>
  flush: () => Promise<SaveResult>
}

interface AutosaverParts {
  save: () => Promise<unknown>
  delay?: number
  onState?: (state: { saving: boolean; failed: boolean; refused: boolean }) => void
  setTimer?: (run: () => void, delayMs: number) => unknown
  clearTimer?: (timer: unknown) => void
}

/** Saves a draft shortly after the user pauses, and again and again while that fails. */
export function createAutosaver({
  save,
  delay = AUTOSAVE_DELAY_MS,
  onState,
  setTimer = (run, delayMs) => setTimeout(run, delayMs),
  clearTimer = (timer) => clearTimeout(timer as ReturnType<typeof setTimeout>),
}: AutosaverParts): Autosaver {
  let input: AutosaveInput = { enabled: false, dirty: false, blocked: false, revision: undefined }
  let timer: unknown = null
  let running: Promise<unknown> | null = null
  let failed = false
  let refused = false
  let attempt = 0
  let disposed = false

  const report = () => onState?.({ saving: running !== null, failed, refused })

  function cancelTimer(): void {
    if (timer !== null) clearTimer(timer)
    timer = null
  }

  function startTimer(delayMs: number): void {
    cancelTimer()
    if (disposed) return
    timer = setTimer(() => {
      timer = null
      void run()
    }, delayMs)
  }

  async function run(): Promise<SaveResult> {
    // Several callers may wait for one save: whoever comes first starts the next.
    while (running) await running.catch(() => {})
    if (disposed || !input.enabled || !input.dirty) return { saved: false }
    const saving = (async () => save())()
    running = saving
    report()
    let result: SaveResult
    try {
      await saving
      failed = false
      refused = false
      attempt = 0
      result = { saved: true }
    } catch (error) {
      failed = true
      refused = isRefused(error)
      attempt += 1
      startTimer(autosaveRetryDelay(attempt))
      result = { saved: false, error }
    }
    if (running === saving) running = null
    report()
    return result
  }

  return {
    update(next) {
      const edited = 'revision' in next && next.revision !== input.revision
      input = { ...input, ...next }
      if (!input.enabled || !input.dirty || input.blocked) cancelTimer()
      else if (edited) startTimer(delay)
      else if (timer === null && !running) startTimer(failed ? autosaveRetryDelay(attempt) : delay)
    },
    async flush() {
      cancelTimer()
      return run()
    },
    get state() {
      return { saving: running !== null, failed, attempt }
    },
    dispose() {
      disposed = true
      cancelTimer()
    },
  }
}

/** Somebody deleted the draft for good. */
export const isPurged = (error: unknown): boolean =>
  error instanceof AppError && error.code === 'draft-purged'
