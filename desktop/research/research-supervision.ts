import type { ResearchEngine } from '../parts.ts'

const HEARTBEAT_MS = 20_000
const QUEUE_MS = 12_000
const MAX_RECONNECTS = 3
/** The platform asks for a person. */
export const NEEDS_PERSON =
  /login|registrierungsdialog|captcha|sicherheitsprüfung|security|verify you are human|schieberegler/i

interface SupervisionOptions {
  engine: ResearchEngine
  /** An empty error clears the last one. */
  report(state: { connected?: boolean; error: string }): void
  showResearchView(): void
  parkResearchView(): void
  /** False where a connection is all that is wanted. */
  keepsRunning: boolean
}

/** Connects the research worker, keeps it connected and lets it run what the user has started. Returns its end. */
export function superviseResearch(options: SupervisionOptions): () => void {
  const { engine, report, showResearchView, parkResearchView } = options
  let timers: NodeJS.Timeout[] = []
  let reconnects = 0
  let ended = false

  async function connect(fallback: string): Promise<void> {
    try {
      await engine.connect()
      report({ connected: true, error: '' })
    } catch (error) {
      report({ connected: false, error: describe(error, fallback) })
    }
  }

  async function beat(): Promise<void> {
    if (await engine.heartbeat().catch(() => false)) {
      reconnects = 0
      report({ connected: true, error: '' })
      return
    }
    report({ connected: false, error: 'Desktop engine heartbeat failed.' })
    if (reconnects >= MAX_RECONNECTS) return
    reconnects++
    await connect('Desktop engine reconnect failed.')
  }

  async function runQueue(): Promise<void> {
    try {
      await engine.runUserInitiated()
    } catch (error) {
      const text = describe(error, 'Research engine failed.')
      if (NEEDS_PERSON.test(text)) showResearchView()
      report({ error: text })
    } finally {
      parkResearchView()
    }
  }

  connect('Desktop engine connection failed.').then(() => {
    if (!ended && options.keepsRunning)
      timers = [setInterval(beat, HEARTBEAT_MS), setInterval(runQueue, QUEUE_MS)]
  })
  return () => {
    ended = true
    timers.forEach(clearInterval)
  }
}

function describe(error: unknown, fallback: string): string {
  return (error instanceof Error && error.message.slice(0, 240)) || fallback
}
