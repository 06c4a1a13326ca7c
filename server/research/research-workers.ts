import type { JsonRecord } from '../../src/models/core/json.ts'
import { isFiniteNumber } from '../../src/models/core/numbers.ts'
import { textForm } from '../../src/models/core/text.ts'
import { WORKER_PROTOCOL } from '../../src/models/research/bridge-protocol.ts'
import type { ResearchJob } from '../../src/models/research/research-job.ts'
import type { BridgeStatus } from '../core/state-routes.ts'

/** A worker that said nothing for so long is gone. */
const freshnessMs = 70_000
const idLength = 80
/** A worker that doesn't name itself. */
const unnamed = 'legacy'

interface ResearchWorker {
  id: string
  /** The desktop program's own research view, or a browser with the extension. */
  transport: 'desktop' | 'chrome'
  lastSeen: number
  workerProtocol: number
  autoResearch: boolean
}

export interface ResearchWorkers {
  /** Notes that a worker is there; every request of one says so. */
  noteContact(): void
  /** Notes what a worker says about itself. */
  seen(request: JsonRecord): ResearchWorker
  heartbeat(request: JsonRecord): void
  /** What a person asked for goes to the desktop program while that is there. */
  mayClaim(worker: ResearchWorker, job: ResearchJob): boolean
  status(): BridgeStatus
  /** Whether any worker was heard of lately. */
  heardLately(): boolean
}

export function workerIdOf(request: JsonRecord): string {
  return textForm(request.workerId).slice(0, idLength) || unnamed
}

/** Knows who could read pages right now. Nothing is stored: after a restart, workers report again. */
export function createResearchWorkers({ clock = Date.now } = {}): ResearchWorkers {
  const workers = new Map<string, ResearchWorker>()
  let lastContact: number | null = null
  let autoResearch = false
  let workerProtocol: number | null = null

  const isFresh = (seenAt: number | null) => seenAt !== null && Math.abs(clock() - seenAt) < freshnessMs

  function preferred(): ResearchWorker | null {
    const fresh = [...workers.values()].filter(({ lastSeen }) => isFresh(lastSeen))
    fresh.sort((a, b) => rank(a) - rank(b) || b.lastSeen - a.lastSeen)
    return fresh[0] ?? null
  }

  function seen(request: JsonRecord): ResearchWorker {
    for (const { id, lastSeen } of workers.values()) if (!isFresh(lastSeen)) workers.delete(id)
    const worker: ResearchWorker = {
      id: workerIdOf(request),
      transport: request.transport === 'desktop' ? 'desktop' : 'chrome',
      lastSeen: clock(),
      workerProtocol: isFiniteNumber(request.workerProtocol) ? request.workerProtocol : 0,
      autoResearch: request.autoResearch === true,
    }
    workers.set(worker.id, worker)
    return worker
  }

  return {
    seen,
    noteContact() {
      lastContact = clock()
    },
    heartbeat(request) {
      const worker = seen(request)
      autoResearch = worker.autoResearch
      workerProtocol = worker.workerProtocol
    },
    mayClaim(worker, job) {
      const isOwn = job.status === 'running' && job.workerId === worker.id
      return (
        isOwn ||
        job.userInitiated !== true ||
        worker.transport === 'desktop' ||
        preferred()?.transport !== 'desktop'
      )
    },
    status() {
      const worker = preferred()
      return {
        connected: worker !== null,
        lastSeen: worker?.lastSeen ?? lastContact,
        autoResearch: worker?.autoResearch ?? autoResearch,
        workerProtocol: worker?.workerProtocol ?? workerProtocol,
        transport: worker?.transport ?? null,
        updateRequired: worker !== null && worker.workerProtocol < WORKER_PROTOCOL,
      }
    },
    heardLately: () => isFresh(lastContact),
  }
}

function rank({ transport }: ResearchWorker): number {
  return transport === 'desktop' ? 0 : 1
}
