export const AUTOMATION_TICK_MS = 30_000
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
  const report = (prefix: string) => (error: unknown) =>
    log(`${prefix} ${error instanceof Error ? error.message : String(error)}`)
  return () => {
    if (maintenanceActive()) return
    try {
      schedulePass()
    } catch (error) {
      report('Automation schedule failed:')(error)
    }
    // Slots are recorded either way; only the heavy work waits for the creation.
    if (creationBusy()) return
    processPass().catch(report('Automation run failed:'))
    backgroundSnapshot(workspaceIds()).catch(report('Results snapshot failed:'))
  }
}
