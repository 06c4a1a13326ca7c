import { AppError } from '../../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, recordOf } from '../../../src/models/core/json.ts'
import { readLines, startProgram } from '../../core/outside-program.ts'
import { unlessAborted } from '../unless-aborted.ts'
import { codexEvent } from './codex-errors.ts'
import { fileFingerprint } from './codex-exec.ts'
import type { CodexEffort, CodexModel } from './codex-models.ts'

// One long-running Codex process answers every text call, so that none waits for a program to start. It speaks
// JSON-RPC, one message a line. Every call is a thread and a turn of its own and may only answer.

type AppServerCode =
  | 'APP_SERVER_DOWN'
  | 'APP_SERVER_TIMEOUT'
  | 'APP_SERVER_ERROR'
  | 'APP_SERVER_TOOL'
  | 'APP_SERVER_TURN_FAILED'
  | 'CHATGPT_CANCELLED'

export class AppServerError extends AppError {
  declare readonly code: AppServerCode
  /** What the program said about it. */
  readonly detail: unknown

  constructor(code: AppServerCode, message: string, detail?: unknown) {
    super(message, { code })
    this.detail = detail
  }
}

export interface AppServerTurn {
  binary: string
  /** Settings of the process, from `appServerArgs`. */
  args: readonly string[]
  env: NodeJS.ProcessEnv
  cwd: string
  prompt: string
  /** Absolute paths. */
  images?: readonly string[]
  /** The JSON schema of the answer. */
  schema?: JsonRecord
  model: CodexModel
  effort: CodexEffort
  serviceTier: string
  signal?: AbortSignal
  timeoutMs?: number
}

export interface CodexAppServer {
  /** Runs one turn and gives the text of its answer, which may be empty. */
  generate(turn: AppServerTurn): Promise<string>
  stop(): void
  /** Whether a process runs. */
  readonly alive: boolean
}

interface AppServerOptions {
  /** How long the process is kept without a turn. */
  idleMs?: number
  startTimeoutMs?: number
  clientVersion?: string
}

const perTurnSettings = ['model_reasoning_effort=', 'service_tier=', 'model=']

/** The settings among the arguments of a single run that hold for the whole process too. */
export function appServerArgs(execArgs: readonly string[]): string[] {
  return execArgs.flatMap((flag, index) => {
    const value = execArgs[index + 1]
    if (value === undefined || !['-c', '--enable', '--disable'].includes(flag)) return []
    return flag === '-c' && perTurnSettings.some((start) => value.startsWith(start)) ? [] : [flag, value]
  })
}

export function createCodexAppServer({
  idleMs = 600_000,
  startTimeoutMs = 20_000,
  clientVersion = '2.5',
}: AppServerOptions = {}): CodexAppServer {
  let current: { key: string; connection: Connection; ready: Promise<void> } | undefined
  let runningTurns = 0
  let idleTimer: NodeJS.Timeout | undefined

  /** The running process when it fits the turn, else a new one in its place. */
  async function connect({ binary, args, env, cwd }: AppServerTurn): Promise<Connection> {
    const key = JSON.stringify([binary, await fileFingerprint(binary), args, env.CODEX_HOME ?? '', cwd])
    if (current?.key !== key || !current.connection.isOpen()) {
      stop()
      const connection = openConnection(binary, ['app-server', ...args], { env, cwd })
      current = { key, connection, ready: initialize(connection) }
    }
    const { connection, ready } = current
    await ready
    return connection
  }

  async function initialize(connection: Connection): Promise<void> {
    const clientInfo = { name: 'radarez', title: 'Radarez', version: clientVersion }
    try {
      await connection.request('initialize', { clientInfo, capabilities: null }, startTimeoutMs)
      connection.notify('initialized')
    } catch (error) {
      connection.close()
      throw error
    }
  }

  function restartIdleTimer(): void {
    clearTimeout(idleTimer)
    idleTimer = setTimeout(() => {
      if (runningTurns === 0) stop()
    }, idleMs).unref()
  }

  function stop(): void {
    clearTimeout(idleTimer)
    current?.connection.close()
    current = undefined
  }

  return {
    async generate(turn) {
      const { signal } = turn
      if (signal?.aborted) throw cancelled()
      const connection = await unlessAborted(connect(turn), signal, cancelled)
      runningTurns += 1
      restartIdleTimer()
      const thread = startThread(connection, turn)
      try {
        return await runTurn(connection, await unlessAborted(thread, signal, cancelled), turn)
      } finally {
        runningTurns -= 1
        restartIdleTimer()
        thread
          .then((threadId) => connection.request('thread/unsubscribe', { threadId }, 5000))
          .catch(() => {})
      }
    },
    stop,
    get alive() {
      return current?.connection.isOpen() === true
    },
  }
}

function cancelled(message = 'Abgebrochen.'): AppServerError {
  return new AppServerError('CHATGPT_CANCELLED', message)
}

async function startThread(
  connection: Connection,
  { model, serviceTier, cwd }: AppServerTurn,
): Promise<string> {
  const result = await connection.request('thread/start', {
    model,
    serviceTier,
    approvalPolicy: 'never',
    sandbox: 'read-only',
    ephemeral: true,
    cwd,
  })
  const id = isRecord(result.thread) && result.thread.id
  if (typeof id !== 'string' || !id) {
    throw new AppServerError('APP_SERVER_ERROR', 'Codex hat keinen Thread gestartet.')
  }
  return id
}

const toolItems = new Set<unknown>([
  'commandExecution',
  'fileChange',
  'mcpToolCall',
  'webSearch',
  'dynamicToolCall',
  'collabAgentToolCall',
  'imageGeneration',
])

async function runTurn(connection: Connection, threadId: string, request: AppServerTurn): Promise<string> {
  const { prompt, images = [], schema, model, effort, signal, timeoutMs = 180_000 } = request
  const outcome = Promise.withResolvers<string>()
  let answer = ''

  const listener: Listener = {
    onClosed: outcome.reject,
    onNotification(method, params) {
      if (params.threadId !== threadId) return
      const item = recordOf(params.item)
      if (method === 'item/started' && toolItems.has(item.type)) {
        interrupt(new AppServerError('APP_SERVER_TOOL', 'Codex wollte ein Werkzeug nutzen.'))
      } else if (method === 'item/completed' && item.type === 'agentMessage') {
        answer = String(item.text ?? '')
      } else if (method === 'error' && params.willRetry === false) {
        outcome.reject(turnFailure(params.error, 'Codex-Fehler.'))
      } else if (method === 'turn/completed') {
        const turn = recordOf(params.turn)
        if (turn.status === 'completed') return outcome.resolve(answer)
        const failure = turnFailure(turn.error, `Codex: ${turn.status ?? 'failed'}`)
        outcome.reject(turn.status === 'interrupted' ? cancelled(failure.message) : failure)
      }
    },
  }
  const starting = connection.request('turn/start', {
    threadId,
    input: [
      { type: 'text', text: prompt, text_elements: [] },
      ...images.filter((path) => path.startsWith('/')).map((path) => ({ type: 'localImage', path })),
    ],
    model,
    effort,
    outputSchema: schema ?? null,
  })
  starting.catch(outcome.reject)

  /** The caller hears at once; the program as soon as the turn has a name. */
  function interrupt(reason: AppServerError): void {
    outcome.reject(reason)
    starting
      .then(({ turn }) => {
        const turnId = isRecord(turn) ? turn.id : undefined
        return connection.request('turn/interrupt', { threadId, turnId }, 5000)
      })
      .catch(() => {})
  }

  const cancel = () => interrupt(cancelled())
  const limit = setTimeout(
    () => interrupt(new AppServerError('APP_SERVER_TIMEOUT', 'Zeitlimit erreicht.')),
    timeoutMs,
  )
  connection.listeners.add(listener)
  signal?.addEventListener('abort', cancel)
  if (signal?.aborted) cancel()
  try {
    return await outcome.promise
  } finally {
    clearTimeout(limit)
    connection.listeners.delete(listener)
    signal?.removeEventListener('abort', cancel)
  }
}

function turnFailure(error: unknown, fallback: string): AppServerError {
  const message = isRecord(error) && typeof error.message === 'string' && error.message
  return new AppServerError('APP_SERVER_TURN_FAILED', message || fallback, error)
}

interface Listener {
  onNotification(method: string, params: JsonRecord): void
  onClosed(error: AppServerError): void
}

interface Connection {
  request(method: string, params: JsonRecord, limitMs?: number): Promise<JsonRecord>
  notify(method: string): void
  listeners: Set<Listener>
  isOpen(): boolean
  /** Ends the process and everything that waits for it. */
  close(): void
}

function openConnection(
  binary: string,
  args: readonly string[],
  options: { env: NodeJS.ProcessEnv; cwd: string },
): Connection {
  const program = startProgram(binary, args, options)
  const pending = new Map<unknown, PromiseWithResolvers<JsonRecord>>()
  const listeners = new Set<Listener>()
  let lastId = 0
  let open = true
  let linesHeard = 0

  const send = (message: JsonRecord) => program.process.stdin.write(`${JSON.stringify(message)}\n`)

  function close(): void {
    if (!open) return
    open = false
    const down = new AppServerError('APP_SERVER_DOWN', 'Codex wurde beendet.')
    for (const { reject } of pending.values()) reject(down)
    for (const { onClosed } of [...listeners]) onClosed(down)
    program.process.stdin.end()
    program.stop()
  }

  program.process.once('exit', close)
  program.process.once('error', close)
  program.process.stderr.resume()
  readLines(program.process.stdout, (line) => {
    linesHeard += 1
    const { id, method, params, result, error } = codexEvent(line) ?? {}
    if (typeof method !== 'string') {
      const request = pending.get(id)
      if (!error) return request?.resolve(recordOf(result))
      const message = isRecord(error) && typeof error.message === 'string' && error.message
      request?.reject(new AppServerError('APP_SERVER_ERROR', message || 'codex app-server error', error))
    } else if (id === undefined) {
      for (const { onNotification } of [...listeners]) onNotification(method, recordOf(params))
    } else {
      // It asks to run a command, to change a file or for a tool. Nothing is ever granted.
      send({ id, error: { code: -32601, message: 'Not available in Radarez.' } })
    }
  })

  return {
    async request(method, params, limitMs = 30_000) {
      if (!open) throw new AppServerError('APP_SERVER_DOWN', 'Codex läuft nicht.')
      lastId += 1
      const id = lastId
      const reply = Promise.withResolvers<JsonRecord>()
      const heardBefore = linesHeard
      const limit = setTimeout(() => {
        reply.reject(new AppServerError('APP_SERVER_TIMEOUT', `codex app-server ${method}: timeout`))
        // It hangs, and would keep every later turn waiting too.
        if (linesHeard === heardBefore) close()
      }, limitMs).unref()
      pending.set(id, reply)
      send({ id, method, params })
      try {
        return await reply.promise
      } finally {
        clearTimeout(limit)
        pending.delete(id)
      }
    },
    notify: (method) => void send({ method }),
    listeners,
    isOpen: () => open,
    close,
  }
}
