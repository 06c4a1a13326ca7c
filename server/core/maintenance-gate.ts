import { OPEN_CREATION_STATES } from '../../src/models/creation/creation-job.ts'

const windowMs = 120_000

interface Work {
  status?: unknown
}

interface RunningWork {
  publications?: readonly Work[]
  youtube?: readonly Work[]
  adaptations?: readonly Work[]
  research?: readonly Work[]
  stickers?: readonly Work[]
}

/** What must not be cut off by an update. */
const busyStatuses: Readonly<Record<keyof RunningWork, readonly string[]>> = {
  publications: ['publishing'],
  youtube: ['queued', 'rendering', 'uploading'],
  adaptations: OPEN_CREATION_STATES,
  research: ['running'],
  stickers: ['pending', 'running'],
}

export interface MaintenanceGate {
  /** While true, no new work starts. */
  active(): boolean
  /** Opens the window of two minutes in which the service may be replaced, unless something still runs. */
  enter(work: RunningWork): boolean
}

/** The default clock only runs forward: a computer whose time is set back must not stay closed. */
export function createMaintenanceGate(clock = () => performance.now()): MaintenanceGate {
  let until = 0
  return {
    active: () => clock() < until,
    enter(work) {
      const busy = Object.entries(busyStatuses).some(([kind, statuses]) =>
        work[kind as keyof RunningWork]?.some(({ status }) => statuses.includes(String(status))),
      )
      if (!busy) until = clock() + windowMs
      return !busy
    },
  }
}
