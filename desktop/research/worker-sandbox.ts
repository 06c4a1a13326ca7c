import { readFile } from 'node:fs/promises'
import { createContext, Script } from 'node:vm'
import type { WorkerBrowser, WorkerGlobals, WorkerHost } from '../../src/models/research/worker-host.ts'

interface SandboxOptions {
  /** The worker's script, the same that a browser runs. */
  file: string
  browser: WorkerBrowser
  host: Partial<WorkerHost>
  /** Reaches the worker's own routes of the service. */
  localFetch: typeof fetch
}

const silent = () => {}

/** Runs the research worker where it reaches nothing but what it is handed. Returns how it begins a search. */
export async function loadWorker({
  file,
  browser,
  host,
  localFetch,
}: SandboxOptions): Promise<NonNullable<WorkerGlobals['runPending']>> {
  const script = new Script(await readFile(file, 'utf8'), { filename: file })
  const surroundings: WorkerGlobals & Record<string, unknown> = {
    chrome: browser,
    VAZUVED_RESEARCH_HOST: host,
    fetch: localFetch,
    navigator: { userAgent: 'VazuvedResearchDesktop' },
    console: { log: silent, info: silent, warn: silent, error: silent, debug: silent },
    crypto,
    URL,
    URLSearchParams,
    AbortController,
    AbortSignal,
    TextEncoder,
    TextDecoder,
    setTimeout,
    clearTimeout,
    setInterval,
    clearInterval,
  }
  script.runInContext(createContext(surroundings))
  if (!surroundings.runPending) throw new Error('Research engine did not load.')
  return surroundings.runPending
}
