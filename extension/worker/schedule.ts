/*
 * Turns the browser's alarms and the messages of the extension's page into heartbeats, research
 * runs and captures. The pairing token and the choice of automatic research live in local storage,
 * where each heartbeat looks the choice up again. Research itself is left to the run object, which
 * decides whether there is anything to work. Results and errors of a message go both to the bridge
 * and back to the page.
 */
import { recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { WorkerBrowser } from '../../src/models/research/worker-host.ts'
import type { BridgeClient } from './bridge-client.ts'
import { type PageReader, TIKTOK_ORIGIN } from './page-reader.ts'
import type { ResearchRun } from './research-run.ts'
import { errorText } from './worker-session.ts'

const ALARMS = ['heartbeat', 'research-queue'] as const
type AlarmName = (typeof ALARMS)[number]
/**
 * Half a minute, which is the 30 seconds that the answer to `auto` promises.
 */
const PERIOD = { periodInMinutes: 0.5 }

/** What the extension's own page asks for. */
export type WorkerMessage =
  | { type: 'connect'; token: string }
  | { type: 'auto'; enabled: boolean }
  | { type: 'run' }
  | { type: 'capture' }

/** German. */
export type WorkerAnswer = { message: string } | { error: string }

interface ScheduleOptions {
  browser: WorkerBrowser & {
    alarms: {
      get(name: string): Promise<unknown>
      create(name: string, period: { periodInMinutes: number }): Promise<unknown>
    }
  }
  bridge: BridgeClient
  reader: PageReader
  research: ResearchRun
}

export interface Schedule {
  onAlarm(name: string): Promise<void>
  onMessage(message: unknown): Promise<WorkerAnswer>
  restoreAlarms(): Promise<void>
}

/** Keeps a browser's worker known to the service, and lets it begin what a person has started. */
export function createSchedule({ browser, bridge, reader, research }: ScheduleOptions): Schedule {
  const storage = browser.storage.local
  const stored = (key: string) => storage.get([key]).then((values) => values[key])
  const setAlarm = (name: AlarmName) => browser.alarms.create(name, PERIOD)
  // A choice that was never made is reported as off.
  const heartbeat = async () => bridge.heartbeat({ autoResearch: (await stored('autoResearch')) === true })
  const runQueue = () => research.runPending().catch((error) => bridge.message(errorText(error)))

  // The new token is tried by a heartbeat once it is stored. Alarms and the queue follow only when
  // that succeeds; otherwise the error goes on to the page.
  async function connect(token: string): Promise<string> {
    // Checked before storage is touched, so a malformed code leaves the earlier token in place.
    // Capital letters are refused.
    if (!/^[0-9a-f]{64}$/.test(token)) throw new Error('Der Pairing-Code benötigt 64 Zeichen.')
    const before = textForm(await stored('token'))
    await storage.set({ token })
    try {
      await heartbeat()
    } catch (error) {
      // A mistyped code would end the connection that there is, and the page would show one where there is none.
      await storage.set({ token: before })
      throw error
    }
    for (const name of ALARMS) await setAlarm(name)
    // Not awaited: it settles only when a whole search has ended, and the page would wait that
    // long for its answer.
    void runQueue()
    return 'Mit lokalem Dienst verbunden.'
  }

  async function chooseAutoResearch(enabled: boolean): Promise<string> {
    await storage.set({ autoResearch: enabled })
    await setAlarm('research-queue')
    // Has to follow the write above, since the heartbeat reads the choice from storage.
    await heartbeat()
    return enabled
      ? 'Automatische Recherche aktiv. Neue App-Aufträge starten spätestens nach 30 Sekunden.'
      : 'Automatische Recherche pausiert.'
  }

  /** Captures what the person is looking at. */
  async function captureOpenPage(): Promise<string> {
    const [tab] = await browser.tabs.query({ active: true, currentWindow: true })
    // The slash after the origin matters: without it, a longer host name that begins with the same
    // text would pass.
    if (tab?.id === undefined || !tab.url?.startsWith(`${TIKTOK_ORIGIN}/`)) {
      throw new Error('Öffne zuerst einen TikTok-Post oder ein Profil.')
    }
    await reader.waitForRenderedContent(tab.id, true)
    const capture = await reader.capture(tab.id)
    return capture.blocked
      ? capture.reason
      : `${capture.count} Einträge lokal gespeichert. Slide-Reihenfolge bitte prüfen.`
  }

  function work(message: Record<string, unknown>): Promise<string> {
    switch (message.type) {
      case 'connect':
        return connect(textForm(message.token))
      case 'auto':
        return chooseAutoResearch(message.enabled === true)
      case 'run':
        // Rejects while a search is being worked, whereas the queue's `runPending` quietly
        // resolves with null.
        return research.run()
      case 'capture':
        return captureOpenPage()
      default:
        return Promise.reject(new Error('Unbekannte Aktion.'))
    }
  }

  return {
    async onAlarm(name) {
      // A failed heartbeat is dropped here, as the next alarm tries again.
      if (name === 'heartbeat') await heartbeat().catch(() => {})
      if (name === 'research-queue') await runQueue()
    },

    async onMessage(message) {
      try {
        const text = await work(recordOf(message))
        await bridge.message(text)
        return { message: text }
      } catch (error) {
        const text = errorText(error)
        await bridge.message(text)
        return { error: text }
      }
    },

    /** The browser may forget its alarms when it starts. */
    async restoreAlarms() {
      if (!(await stored('token'))) return
      for (const name of ALARMS) {
        // Only a missing alarm is set; setting an existing one would start its period anew.
        if (!(await browser.alarms.get(name))) await setAlarm(name)
      }
      // Unlike in `onAlarm`, a failure reaches the caller, and the queue is then not asked.
      await heartbeat()
      await research.runPending()
    },
  }
}
