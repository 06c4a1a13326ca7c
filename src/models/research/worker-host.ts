import type { JsonRecord } from '../core/json.ts'
import type { ResearchJob } from './research-job.ts'

// What the research worker needs of the place it runs in: a browser that it extends, or the desktop program.

export interface WorkerTab {
  id?: number
  url?: string
  /** Where the tab is on its way to. */
  pendingUrl?: string
  status?: string
}

/** The part of a browser's interface for extensions that the worker uses; the desktop program offers the same. */
export interface WorkerBrowser {
  storage: {
    local: {
      get(keys: string[]): Promise<JsonRecord>
      set(values: JsonRecord): Promise<void>
      remove(keys: string[]): Promise<void>
    }
  }
  tabs: {
    get(tabId: number): Promise<WorkerTab>
    update(tabId: number, properties: { url: string }): Promise<WorkerTab | undefined>
    create(properties: { url: string; active: boolean }): Promise<WorkerTab>
    query(filter: { active: boolean; currentWindow: boolean }): Promise<WorkerTab[]>
  }
  scripting: {
    /** Runs the function's source in the page: it sees nothing of the worker. */
    executeScript(injection: {
      target: { tabId: number }
      func: (...args: never[]) => unknown
      args: unknown[]
    }): Promise<{ result?: unknown }[]>
  }
  /** What the platform itself has answered to the page; only the desktop program can see it. */
  researchData?: { searchState(keyword: string): SearchDataState | null }
}

/** How far the platform's own answers for one search have come. */
export interface SearchDataState {
  /** Grows with every answer. */
  version: number
  hasMore: boolean
  /** Distinct posts so far. */
  count: number
}

/** A browser hands in nothing of this. */
export interface WorkerHost {
  /** Where the service may listen, the likeliest first. */
  serviceAddresses: readonly string[]
  /** The same across starts; otherwise every start of the worker draws a new one. */
  workerId: string
  transport: 'desktop' | 'chrome'
  /** The share of every wait that is really waited: 1 is a person's pace. */
  pace: number
  /** The share of the time after which a page that doesn't come is given up. */
  patience: number
  /** Signs in as the brand of the search before its first page. */
  prepareResearchSession(job: ResearchJob): Promise<unknown>
}

/** The globals through which the worker's script and the desktop program meet. */
export interface WorkerGlobals {
  chrome: WorkerBrowser
  VAZUVED_RESEARCH_HOST?: Partial<WorkerHost>
  /** Runs what the user has started: false when nothing waits, else how it ended. */
  runPending?: () => Promise<string | boolean>
}
