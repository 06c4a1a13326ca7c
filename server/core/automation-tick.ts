import { messageOf } from '../../src/models/core/app-error.ts'
export const AUTOMATION_TICK_MS = Number(process.env.RADAREZ_AUTOMATION_TICK_MS ?? 30_000)
export const FIRST_AUTOMATION_TICK_MS = 5000

interface AutomationTickOptions {
  maintenanceActive: () => boolean
  creationBusy: () => object | null
  /** Turns the posting slots that have passed into runs. */
  schedulePass: () => void
  /** At most one heavy run; refuses a second one beside it. */
  processPass: () => Promise<unknown>
  /** Imports the results that are due. */
  backgroundSnapshot: (workspaceIds: string[]) => Promise<unknown>
  workspaceIds: () => string[]
  log?: (line: string) => void
}

/** The service's heartbeat for planning and results. A failure is written down, and the next tick runs as usual. */
export function createAutomationTick({
  maintenanceActive,
  creationBusy,
  schedulePass,
  processPass,
  backgroundSnapshot,
  workspaceIds,
  log = console.error,
}: AutomationTickOptions): () => void {
  async function attempt(failure: string, work: () => unknown): Promise<void> {
    try {
      await work()
    } catch (error) {
      log(`${failure} ${messageOf(error)}`)
    }
  }

  return () => {
    if (maintenanceActive()) return
    attempt('Automation schedule failed:', schedulePass)
    // Slots are recorded either way; only the heavy work waits for the creation.
    attempt('Automation run failed:', () => creationBusy() ?? processPass())
    attempt('Results snapshot failed:', () => creationBusy() ?? backgroundSnapshot(workspaceIds()))
  }
}
