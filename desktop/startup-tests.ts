import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import { createServer } from 'node:net'
import { isAbsolute, normalize } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { app, dialog, type WebContentsView } from 'electron'
import { messageOf } from '../src/models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../src/models/core/json.ts'
import { bounded } from './bounded.ts'
import type { LaunchSettings } from './launch-settings.ts'
import type { MainWindow, Program } from './program.ts'
import { t } from './ui-locale.ts'

const SWITCH = '--release-startup-test'
export const SERVICE_PORT = 4328
export const SECONDARY_PORT = 4329
const MAX_EVENTS = 30

export interface ReleaseTest {
  dataDir: string
  port: number
  secondaryPort: number
  keepOpen: boolean
}

/** Undefined without `--release-startup-test`. */
export function parseReleaseStartupTestArgs(argv: readonly string[]): ReleaseTest | undefined {
  if (!argv.includes(SWITCH)) return undefined
  const readSwitch = (name: string) =>
    argv.find((argument) => argument.startsWith(`${SWITCH}-${name}=`))?.slice(`${SWITCH}-${name}=`.length) ??
    ''

  function portOf(name: string, usual: number): number {
    const text = readSwitch(name)
    if (text === '') return usual
    if (!/^\d{1,5}$/.test(text)) throw new Error(`${SWITCH}-${name} must be a TCP port.`)
    const port = Number(text)
    if (port < 1024 || port > 65_535 || port === SERVICE_PORT || port === SECONDARY_PORT) {
      throw new Error(`${SWITCH}-${name} must be a non-production loopback port.`)
    }
    return port
  }

  const dataDir = readSwitch('data-dir')
  if (!isAbsolute(dataDir)) throw new Error(`${SWITCH}-data-dir must be an absolute path.`)
  const port = portOf('port', 4340)
  const secondaryPort = portOf('secondary-port', 4341)
  if (port === secondaryPort) throw new Error('Startup test ports must be different.')
  return { dataDir: normalize(dataDir), port, secondaryPort, keepOpen: argv.includes(`${SWITCH}-keep-open`) }
}

export function assertEmptyDataDir(dataDir: string): void {
  let files: string[] = []
  try {
    files = readdirSync(dataDir)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
  }
  if (files.length > 0) throw new Error('The release startup test data directory must be empty.')
}

export async function assertPortAvailable(port: number): Promise<void> {
  const server = createServer().listen(port, '127.0.0.1')
  try {
    await once(server, 'listening')
  } catch (cause) {
    throw new Error(`Release startup test port ${port} is already in use.`, { cause })
  }
  server.close()
  await once(server, 'close')
}

/** What went wrong in the interface's page since it was made. */
export function collectPageEvents({ webContents }: WebContentsView): JsonRecord[] {
  const events: JsonRecord[] = []
  const note = (event: JsonRecord) => {
    if (events.length < MAX_EVENTS) events.push(event)
  }
  webContents.on('console-message', ({ level, message, lineNumber, sourceId }) =>
    note({
      type: 'console',
      level,
      message: message.slice(0, 300),
      line: lineNumber,
      sourceId: sourceId.slice(-120),
    }),
  )
  webContents.on('did-fail-load', (_event, code, description, url, isMainFrame) =>
    note({
      type: 'load',
      code,
      description: description.slice(0, 300),
      url: url.slice(0, 240),
      isMainFrame,
    }),
  )
  return events
}

/** How the page answers; a page that can't be read has nothing to show. */
async function readPage({ appView, pageEvents }: MainWindow): Promise<JsonRecord> {
  try {
    const page = await bounded(
      appView.webContents.executeJavaScript(`(${describePage})()`),
      2000,
      'Page check',
    )
    return recordOf(page)
  } catch (error) {
    const text = messageOf(error)
    if (pageEvents.length < MAX_EVENTS) pageEvents.push({ type: 'diagnostic', error: text.slice(0, 300) })
    return {}
  }
}

/** Runs inside the page. */
function describePage(): JsonRecord {
  // biome-ignore lint/performance/useDomNodeTextContent: only what a person can read tells that the page shows
  const text = document.body?.innerText ?? ''
  return {
    heading: document.querySelector('h1')?.textContent?.trim() ?? '',
    title: document.title,
    readyState: document.readyState,
    bodyText: text.slice(0, 700),
    hasNavigation:
      document.querySelector(
        'nav:is([aria-label="Hauptnavigation"], [aria-label="Main navigation"]) button',
      ) !== null,
    isFilled:
      document.readyState === 'complete' && document.body.childElementCount > 0 && text.trim().length > 20,
  }
}

function describeViews({ window, appView, stack }: MainWindow): JsonRecord {
  const nameOf = (view: unknown) =>
    view === appView ? 'app' : view === stack.lifecycle.researchView() ? 'research' : 'account'
  return {
    root: window.contentView.getBounds(),
    window: window.getContentBounds(),
    app: appView.getBounds(),
    visible: appView.getVisible(),
    children: window.contentView.children.map((view) => ({
      name: nameOf(view),
      bounds: view.getBounds(),
      visible: view.getVisible(),
    })),
  }
}

interface Outcome {
  startupError?: string
  /** Whether the service once failed to start. */
  serviceFailed?: boolean
}

/** One line of JSON for the build pipeline. */
async function createReport(
  program: Program,
  { startupError, serviceFailed = false }: Outcome,
): Promise<JsonRecord> {
  const { main } = program
  const { hasNavigation, isFilled, ...page } = main ? await readPage(main) : {}
  const { width = 0, height = 0 } = main?.appView.getBounds() ?? {}
  const release = await releaseFields(program, serviceFailed)
  const isReady = release
    ? isFilled === true && release.serviceHealthy && !serviceFailed
    : hasNavigation === true && Boolean(page.heading)
  return {
    ok: isReady && width > 0 && height > 0,
    nativeViews: main ? describeViews(main) : null,
    heading: '',
    title: '',
    readyState: '',
    bodyText: '',
    ...page,
    ...release,
    queueConsumed: false,
    externalNavigation: false,
    errors: main?.pageEvents ?? [],
    startupError: startupError?.slice(0, 400) ?? null,
  }
}

async function releaseFields({ settings, service, keychainHelper }: Program, serviceFailed: boolean) {
  if (!settings.releaseTest) return undefined
  const { port, secondaryPort, dataDir } = settings.releaseTest
  const serviceHealthy = await service.isHealthy()
  return {
    releaseStartupTest: true,
    port,
    secondaryPort,
    dataDir,
    keychainHelper,
    serviceHealthy,
    startupDialogShown: serviceFailed,
  }
}

/** After the start: checks what there is to see, prints the report and ends the program. */
export async function runStartupTest(program: Program, serviceFailed: boolean): Promise<void> {
  const { smokeTest, releaseTest } = program.settings
  if (releaseTest)
    await pollPage(program, ({ isFilled }) => isFilled === true, { everyMs: 250, limitMs: 30_000 })
  else if (smokeTest) {
    const showsNavigation = ({ hasNavigation, heading }: JsonRecord) =>
      hasNavigation === true && Boolean(heading)
    await pollPage(program, showsNavigation, { everyMs: 200, limitMs: 15_000 })
  } else return
  const report = await createReport(program, { serviceFailed })
  console.log(JSON.stringify(report))
  if (releaseTest?.keepOpen) return
  program.service.stop()
  app.exit(report.ok ? 0 : 1)
}

/** Says why there is nothing to see, in the form that whoever started the program expects. */
export async function reportFailedStart(program: Program, error: unknown): Promise<void> {
  const { smokeTest } = program.settings
  if (smokeTest) {
    const report = await createReport(program, { startupError: messageOf(error) })
    console.log(JSON.stringify({ ...report, ok: false }))
  }
  program.service.stop()
  if (!smokeTest) tellFailedStart(program.settings, error)
  app.exit(1)
}

export function tellFailedStart({ smokeTest, releaseTest }: LaunchSettings, error: unknown): void {
  const startupError = messageOf(error)
  if (releaseTest) {
    const { port, secondaryPort, dataDir } = releaseTest
    const report = { releaseStartupTest: true, ok: false, port, secondaryPort, dataDir, startupError }
    console.log(JSON.stringify(report))
    return
  }
  const details = error instanceof Error ? (error.stack ?? error.message) : startupError
  console.error(`[vazuved-desktop] startup failed: ${details}`)
  // Whoever clicked an icon sees no console.
  if (!smokeTest) dialog.showErrorBox(t('Start fehlgeschlagen'), startupError)
}

async function pollPage(
  { main }: Program,
  isReady: (page: JsonRecord) => boolean,
  { everyMs, limitMs }: { everyMs: number; limitMs: number },
): Promise<void> {
  const deadline = Date.now() + limitMs
  while (main && !isReady(await readPage(main)) && Date.now() < deadline) await wait(everyMs)
}
