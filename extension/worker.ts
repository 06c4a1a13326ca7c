import '../src/models/research/research-quality.ts'
import type { WorkerGlobals, WorkerHost } from '../src/models/research/worker-host.ts'
import { createBridgeClient } from './worker/bridge-client.ts'
import { completedStrongCount, qualityStopState } from './worker/detail-phase.ts'
import { createPageReader } from './worker/page-reader.ts'
import { createResearchRun } from './worker/research-run.ts'
import { createSchedule } from './worker/schedule.ts'
import { createTiming, createWorkerSession } from './worker/worker-session.ts'

/** The service on its own, and the one that the desktop program starts. */
const SERVICE_ADDRESSES = ['http://127.0.0.1:4318', 'http://127.0.0.1:4328']
/** The browser ends a worker that hasn't asked it for anything for half a minute. */
const SIGN_OF_LIFE_MS = 20_000

const surroundings = globalThis as typeof globalThis & WorkerGlobals
const host: WorkerHost = {
  serviceAddresses: SERVICE_ADDRESSES,
  workerId: crypto.randomUUID(),
  transport: 'chrome',
  pace: 1,
  patience: 1,
  prepareResearchSession: async () => {},
  ...surroundings.VAZUVED_RESEARCH_HOST,
}
surroundings.VAZUVED_RESEARCH_HOST = host
Object.assign(surroundings, { VazuvedResearchSearchQuality: { completedStrongCount, qualityStopState } })
const browser = surroundings.chrome
const session = createWorkerSession()
const timing = createTiming(host)
const bridge = createBridgeClient({ browser, host, session, timing })
const reader = createPageReader({ browser, bridge, session, timing })
const research = createResearchRun({ browser, host, bridge, reader, session, timing })

if (host.transport === 'desktop') {
  // The desktop program keeps the connection itself, and says when a search may begin.
  surroundings.runPending = async () => (await research.runPending()) ?? false
} else {
  const schedule = createSchedule({ browser: chrome, bridge, reader, research })
  chrome.alarms.onAlarm.addListener(({ name }) => void schedule.onAlarm(name))
  chrome.runtime.onMessage.addListener((message, _sender, answer) => {
    void schedule.onMessage(message).then(answer)
    return true
  })
  setInterval(() => {
    if (session.busy) void chrome.runtime.getPlatformInfo()
  }, SIGN_OF_LIFE_MS)
  schedule.restoreAlarms().catch(() => {})
}
