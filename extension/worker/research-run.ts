import { clamp } from '../../src/models/core/numbers.ts'
import type { ProgressReport } from '../../src/models/research/bridge-protocol.ts'
import type { ResearchJob } from '../../src/models/research/research-job.ts'
import type { WorkerBrowser, WorkerHost } from '../../src/models/research/worker-host.ts'
import { type BridgeClient, BridgeInterrupted } from './bridge-client.ts'
import {
  captureDetails,
  captureStrongest,
  endBatches,
  finish,
  qualityStopState,
  sawNoImages,
  selectDetails,
} from './detail-phase.ts'
import { failLoad, PageCapReached, type PageReader, TabGone } from './page-reader.ts'
import { visitProfiles } from './profile-phase.ts'
import {
  type JobKind,
  kindOf,
  newState,
  pageCapFor,
  persistState,
  type RunState,
  restoreState,
} from './run-state.ts'
import { search, searchAddress } from './search-phase.ts'
import { errorText, type Timing, type WorkerSession } from './worker-session.ts'

type Report = Omit<Partial<ProgressReport>, 'id' | 'status' | 'message' | 'pages' | 'pageCap'>

/** What the phases of a run are given. */
export interface Run {
  job: ResearchJob
  kind: JobKind
  state: RunState
  /** The research tab. */
  tab: number
  reader: PageReader
  bridge: BridgeClient
  browser: WorkerBrowser
  timing: Timing
  persist(): Promise<void>
  report(message: string, detail: Report, status?: ProgressReport['status']): Promise<void>
  /** Ends the run when a creation needs the browser or the search was cancelled. */
  checkpoint(options?: { cancellation: boolean }): Promise<void>
  /** Ends the run until a person has helped. */
  handOver(reason: string): Promise<never>
  /** Ends the run for good: nobody could read what it was for. */
  fail(reason: string): Promise<never>
  /** Ends the run for good, with a report. */
  complete(message: string, detail: Report, text?: string): Promise<never>
}

/** A run that has come to one of its ordinary ends. */
class RunEnded extends Error {}

const STOPPED = 'Recherche gestoppt.'

export function handoffKind(reason: string): 'captcha' | 'login' | 'check' {
  const text = reason.toLowerCase()
  if (/sicherheitsprüfung|captcha|verify|schieberegler|slider/.test(text)) return 'captcha'
  return /login|anmelden|registrierungsdialog/.test(text) ? 'login' : 'check'
}

interface ResearchRunOptions {
  browser: WorkerBrowser
  host: Pick<WorkerHost, 'prepareResearchSession'>
  bridge: BridgeClient
  reader: PageReader
  session: WorkerSession
  timing: Timing
}

export interface ResearchRun {
  /** Works one search. Resolves with what there is to say about its end. */
  run(): Promise<string>
  /** The same, when a person has started a search; null when there is none or one is being worked. */
  runPending(): Promise<string | null>
}

export function createResearchRun(options: ResearchRunOptions): ResearchRun {
  const { browser, host, bridge, session } = options

  async function run(): Promise<string> {
    if (session.busy) throw new Error('Recherche läuft bereits.')
    session.busy = true
    try {
      const { job } = await bridge.claim()
      if (!job) return 'Kein offener Auftrag. Starte eine Recherche in der lokalen App.'
      return await work(job)
    } finally {
      session.busy = false
      session.activeClaim = ''
      session.expectedPages.clear()
    }
  }

  async function work(job: ResearchJob): Promise<string> {
    session.activeClaim = job.id
    session.pageCap = pageCapFor(job)
    session.pageVisits = clamp(Number(job.pages) || 0, 0, session.pageCap)
    let state: RunState | undefined
    try {
      await host.prepareResearchSession(job)
      state = await restoreState(browser, job)
      const run = phaseTools(job, state, await researchTab(job, state))
      return await workThrough(run).catch(async (error) => {
        // Its page has crashed under its hands: the search goes on where it was, and loads it again.
        const { status } = await browser.tabs.get(run.tab).catch(() => ({ status: undefined }))
        if (error instanceof RunEnded || status !== 'unloaded') throw error
        return workThrough(run)
      })
    } catch (error) {
      if (error instanceof RunEnded) return error.message
      if (error instanceof TabGone && state) return pause(job, state, error.message)
      if (error instanceof PageCapReached && state && sawNoImages(job, state)) {
        await report(job, 'error', 'Die Originale konnten nicht erfasst werden.', {}).catch(() => {})
        return error.message
      }
      if (error instanceof PageCapReached) {
        const message = 'Seitenlimit erreicht. Gefundene Treffer sind gespeichert.'
        await report(job, 'done', message, { pageCapReached: true }).catch(() => {})
        return error.message
      }
      // What is still on its way when a person stops the search gets refused.
      if (await isCancelled(job).catch(() => false)) return STOPPED
      const isInterrupted = error instanceof BridgeInterrupted
      await report(job, 'error', errorText(error), {
        measured: 0,
        ...(isInterrupted ? { errorCode: error.code, resumeAllowed: true } : {}),
      }).catch(() => {})
      throw error
    }
  }

  async function report(
    job: ResearchJob,
    status: ProgressReport['status'],
    message: string,
    detail: Report,
  ): Promise<void> {
    const { pageVisits: pages, pageCap } = session
    await bridge.progress({ id: job.id, status, message, pages, pageCap, ...detail })
    await bridge.message(message)
  }

  const isCancelled = async ({ id }: ResearchJob) => (await bridge.job(id)).job?.status === 'cancelled'

  const positionOf = (state: RunState) => state.detailIndex || state.profileIndex || 0

  /** Until a person has helped. */
  async function pause(job: ResearchJob, state: RunState, reason: string): Promise<string> {
    await persistState(browser, state)
    await report(job, 'paused', reason, { measured: positionOf(state), pauseReason: handoffKind(reason) })
    return reason
  }

  /** The tab that the search used before, else a new one. */
  async function researchTab(job: ResearchJob, state: RunState): Promise<number> {
    if (state.tabId !== null) {
      const known = await browser.tabs.get(state.tabId).catch(() => undefined)
      if (known) return state.tabId
    }
    const address = searchAddress(job.keyword)
    const { id } = await browser.tabs.create({ url: address, active: true }).catch(failLoad)
    if (id === undefined) return failLoad()
    session.expectedPages.set(id, address)
    state.tabId = id
    await persistState(browser, state)
    return id
  }

  function phaseTools(job: ResearchJob, state: RunState, tab: number): Run {
    const { reader, timing } = options
    const persist = () => persistState(browser, state)
    /** What was found is with the service; should the search ever be wanted again, it begins anew. */
    async function close(text: string): Promise<never> {
      await persistState(browser, newState(job))
      await browser.storage.local.remove(['run'])
      throw new RunEnded(text)
    }
    return {
      job,
      kind: kindOf(job),
      state,
      tab,
      reader,
      bridge,
      browser,
      timing,
      persist,
      report: (message, detail, status = 'running') => report(job, status, message, detail),

      async checkpoint({ cancellation } = { cancellation: true }) {
        const { priorityWait, adaptationId, message } = await bridge.pending()
        if (priorityWait && adaptationId && adaptationId !== job.adaptationId) {
          await persist()
          const text =
            message ||
            'Die Recherche wartet auf die laufende Slideshow-Erstellung. Gesicherte Treffer und der aktuelle Cursor bleiben erhalten.'
          // The service knows the pages of a search that steps aside.
          await bridge.progress({
            id: job.id,
            status: 'priority-wait',
            message: text,
            measured: positionOf(state),
          })
          await bridge.message(text)
          throw new RunEnded('Recherche wartet auf die Slideshow-Erstellung.')
        }
        if (cancellation && (await isCancelled(job))) throw new RunEnded(STOPPED)
      },

      async handOver(reason) {
        throw new RunEnded(await pause(job, state, reason))
      },

      async fail(reason) {
        await report(job, 'error', reason, { measured: 0 })
        return close(reason)
      },

      async complete(message, detail, text = message) {
        await report(job, 'done', message, detail)
        return close(text)
      },
    }
  }

  return {
    run,
    async runPending() {
      if (session.busy) return null
      const { pending, userInitiated } = await bridge.pending()
      // Another call may have begun meanwhile.
      return pending === true && userInitiated === true && !session.busy ? run() : null
    },
  }
}

/** Search, then profiles and details in turn until enough strong posts are complete. */
async function workThrough(run: Run): Promise<never> {
  const { state, kind, job } = run
  if (state.phase === 'search') await search(run)
  for (;;) {
    if (state.phase === 'profiles') {
      await visitProfiles(run)
      const selection = await selectDetails(run)
      if (selection === 'next-batch') continue
      if (selection === 'over') break
    }
    await captureDetails(run)
    const { targetReached } = qualityStopState(state.detailResults, state.candidates, job)
    state.targetReached = targetReached
    if (state.profileIndex >= state.handles.length || targetReached) {
      endBatches(state)
      break
    }
    state.phase = 'profiles'
    await run.persist()
  }
  if (kind === 'research') await captureStrongest(run)
  return finish(run)
}
