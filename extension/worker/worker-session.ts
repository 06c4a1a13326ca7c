import type { WorkerHost } from '../../src/models/research/worker-host.ts'

/** What one worker is doing. Bridge, page reader and run share it. */
export interface WorkerSession {
  busy: boolean
  /** The claimed search; everything captured belongs to it. */
  activeClaim: string
  /** Pages visited for the claimed search, by earlier workers too, and how many it may visit. */
  pageVisits: number
  pageCap: number
  /** The address that each tab was last sent to. */
  expectedPages: Map<number, string>
}

export function createWorkerSession(): WorkerSession {
  return {
    busy: false,
    activeClaim: '',
    pageVisits: 0,
    pageCap: Number.POSITIVE_INFINITY,
    expectedPages: new Map(),
  }
}

export interface Timing {
  sleep(ms: number): Promise<void>
  /** How many looks, with a sleep between them, something is worth before it is given up. */
  looks(count: number): number
}

export const createTiming = (host: Pick<WorkerHost, 'pace' | 'patience'>): Timing => ({
  sleep: (ms) => new Promise((resolve) => setTimeout(resolve, ms * host.pace)),
  looks: (count) => Math.ceil((count * host.patience) / host.pace),
})

const SHORTEST_PAUSE_MS = 800

/** A pause as a person makes it, never twice the same: 0.9 to 1.5 times what was asked for. */
export function humanPause(ms = 0, random: () => number = Math.random): number {
  return Math.round(Math.max(SHORTEST_PAUSE_MS, ms) * (0.9 + random() * 0.6))
}

/** Errors cross the desktop program's sandbox, where they are no `Error` of ours. */
export function errorText(error: unknown): string {
  return (error as { message?: string } | null)?.message || String(error)
}
