import { isRecord, type JsonRecord, recordOf } from '../../../src/models/core/json.ts'
import { unlessAborted } from '../unless-aborted.ts'
import { AppServerError, type Connection, type Listener, openConnection } from './app-server-connection.ts'
import { fileFingerprint, overrides, withoutFiles } from './codex-exec.ts'
import type { CodexEffort, CodexModel } from './codex-models.ts'
import { isUnofferedTool, USED_TOOL } from './unoffered-tool.ts'

// A long-running Codex process answers many calls, so that none waits for a program to start. Every call is a
// thread and a turn of its own.

export interface AppServerTurn {
  binary: string
  /** Settings of the process, from `appServerArgs`. */
  args: readonly string[]
  env: NodeJS.ProcessEnv
  cwd: string
  /** Who the model is told to be, in place of the program's own long introduction. */
  baseInstructions: string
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

/** Reads what one turn is for out of its events, which are named as those of a run of its own. */
export interface TurnReader<T> {
  /** Throws to stop the turn. */
  onEvent(event: JsonRecord): void
  /** Asked after every event: whoever has what he wants doesn't wait for the turn's end. */
  early?(): T | undefined
  /** What the turn gave once it has ended well. */
  result(): T
}

export interface CodexAppServer {
  /** Runs one turn and gives the text of its answer, which may be empty. */
  generate(turn: AppServerTurn): Promise<string>
  /** Runs one turn for whatever the reader finds in it. */
  follow<T>(turn: AppServerTurn, reader: TurnReader<T>): Promise<T>
  stop(): void
  /** Lets the process finish what it has begun. The next turn starts another one. */
  retire(): void
  /** Whether a process runs. */
  readonly alive: boolean
}

interface AppServerOptions {
  /** How long the process is kept without a turn. */
  idleMs?: number
  startTimeoutMs?: number
  clientVersion?: string
  /** What several servers learn about the network that they share. */
  network?: { socketsFail: boolean }
  /** For pictures: when the answer is lost, the program itself would order the same one four times more. */
  draws?: boolean
}

/**
 * The program's own provider, in two ways. Some networks swallow WebSockets: left to itself, a thread waits for two
 * minutes before it takes HTTPS, and the next one waits again. Here it gives them three times 2.5 seconds, once.
 */
const socketsProvider = 'openai-sockets'
const httpsProvider = 'openai-https'
const providerSettings = overrides([
  ...[socketsProvider, httpsProvider].flatMap((provider) => [
    `model_providers.${provider}.name="OpenAI"`,
    `model_providers.${provider}.requires_openai_auth=true`,
    `model_providers.${provider}.supports_websockets=${provider === socketsProvider}`,
    `model_providers.${provider}.stream_max_retries=2`,
  ]),
  `model_providers.${socketsProvider}.websocket_connect_timeout_ms=2500`,
])

/** Each order may count. But a sticker, or a photo of the assistant, is ordered anew by nobody else. */
const repeatsOnce = overrides(
  [socketsProvider, httpsProvider].map((provider) => `model_providers.${provider}.request_max_retries=1`),
)

const perTurnSettings = ['model_reasoning_effort=', 'service_tier=', 'model=']

/** The settings among the arguments of a single run that hold for the whole process too. */
export function appServerArgs(execArgs: readonly string[]): string[] {
  return execArgs.flatMap((flag, index) => {
    const value = execArgs[index + 1]
    if (value === undefined || !['-c', '--enable', '--disable'].includes(flag)) return []
    return flag === '-c' && perTurnSettings.some((start) => value.startsWith(start)) ? [] : [flag, value]
  })
}

interface Server {
  key: string
  connection: Connection
  ready: Promise<void>
  runningTurns: number
}

export function createCodexAppServer({
  idleMs = 600_000,
  startTimeoutMs = 20_000,
  clientVersion = '2.5',
  network = { socketsFail: false },
  draws = false,
}: AppServerOptions = {}): CodexAppServer {
  let current: Server | undefined
  /** Each goes with its last turn. */
  const retired = new Set<Server>()
  let idleTimer: NodeJS.Timeout | undefined

  /** The running process when it fits the turn, else a new one in its place. */
  async function connect({ binary, args, env, cwd }: AppServerTurn): Promise<Server> {
    const key = JSON.stringify([binary, await fileFingerprint(binary), args, env.CODEX_HOME ?? '', cwd])
    if (current?.key !== key || !current.connection.isOpen()) {
      current?.connection.close()
      const settings = [...args, ...providerSettings, ...(draws ? repeatsOnce : [])]
      const connection = openConnection(binary, ['app-server', ...settings], { env: withoutFiles(env), cwd })
      current = { key, connection, ready: initialize(connection), runningTurns: 0 }
    }
    const server = current
    await server.ready
    return server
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
      if (current?.runningTurns === 0) stop()
    }, idleMs).unref()
  }

  function stop(): void {
    clearTimeout(idleTimer)
    for (const { connection } of retired) connection.close()
    retired.clear()
    current?.connection.close()
    current = undefined
  }

  function retire(): void {
    if (current?.runningTurns) retired.add(current)
    else current?.connection.close()
    current = undefined
  }

  async function follow<T>(turn: AppServerTurn, reader: TurnReader<T>): Promise<T> {
    const { signal } = turn
    if (signal?.aborted) throw cancelled()
    const server = await unlessAborted(connect(turn), signal, cancelled)
    const { connection } = server
    server.runningTurns += 1
    restartIdleTimer()
    const thread = startThread(connection, turn, network.socketsFail)
    const onSocketsFail = () => {
      network.socketsFail = true
    }
    try {
      const threadId = await unlessAborted(thread, signal, cancelled)
      return await runTurn(connection, threadId, { ...turn, onSocketsFail }, reader)
    } finally {
      server.runningTurns -= 1
      restartIdleTimer()
      if (server.runningTurns === 0 && retired.delete(server)) connection.close()
      else
        thread
          .then((threadId) => connection.request('thread/unsubscribe', { threadId }, 5000))
          .catch(() => {})
    }
  }

  return {
    follow,
    generate: (turn) => follow(turn, readAnswer()),
    stop,
    retire,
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
  { model, serviceTier, cwd, baseInstructions }: AppServerTurn,
  withoutSockets: boolean,
): Promise<string> {
  const result = await connection.request('thread/start', {
    model,
    serviceTier,
    approvalPolicy: 'never',
    sandbox: 'read-only',
    ephemeral: true,
    cwd,
    baseInstructions,
    modelProvider: withoutSockets ? httpsProvider : socketsProvider,
  })
  const id = isRecord(result.thread) && result.thread.id
  if (typeof id !== 'string' || !id) {
    throw new AppServerError('APP_SERVER_ERROR', 'Codex hat keinen Thread gestartet.')
  }
  return id
}

/** For turns that may only answer. */
function readAnswer(): TurnReader<string> {
  let answer = ''
  return {
    onEvent({ type, item }) {
      if (isUnofferedTool(item)) throw new AppServerError('APP_SERVER_TOOL', USED_TOOL)
      if (!isRecord(item)) return
      if (type === 'item.completed' && item.type === 'agentMessage') answer = String(item.text ?? '')
    },
    result: () => answer,
  }
}

async function runTurn<T>(
  connection: Connection,
  threadId: string,
  request: AppServerTurn & { onSocketsFail(): void },
  reader: TurnReader<T>,
): Promise<T> {
  const { prompt, images = [], schema, model, effort, signal, timeoutMs = 180_000 } = request
  const outcome = Promise.withResolvers<T>()

  const listener: Listener = {
    onClosed: outcome.reject,
    onNotification(method, params) {
      if (params.threadId !== threadId) return
      // Where one kind of connection is blocked, minutes go by until the program takes another. Long slideshows take as
      // long to write: cut off, they would be written once more, and cut off again.
      const isAtWork = ['warning', 'item/agentMessage/delta'].includes(method)
      if (isAtWork || params.willRetry === true) limit.refresh()
      if (method === 'warning' && /falling back from websockets/i.test(String(params.message))) {
        request.onSocketsFail()
      }
      let early: T | undefined
      try {
        reader.onEvent({ ...params, type: method.replace('/', '.') })
        early = reader.early?.()
      } catch (error) {
        interrupt(() => outcome.reject(error))
      }
      if (early !== undefined) interrupt(() => outcome.resolve(early))
      else if (method === 'error' && params.willRetry === false) {
        outcome.reject(turnFailure(params.error, 'Codex-Fehler.'))
      } else if (method === 'turn/completed') endTurn(recordOf(params.turn))
    },
  }

  function endTurn({ status, error }: JsonRecord): void {
    const failure = turnFailure(error, `Codex: ${status ?? 'failed'}`)
    if (status === 'completed') outcome.resolve(new Promise((resolve) => resolve(reader.result())))
    else outcome.reject(status === 'interrupted' ? cancelled(failure.message) : failure)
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
  function interrupt(settle: () => void): void {
    settle()
    connection.listeners.delete(listener)
    starting
      .then(({ turn }) => {
        const turnId = isRecord(turn) ? turn.id : undefined
        return connection.request('turn/interrupt', { threadId, turnId }, 5000)
      })
      .catch(() => {})
  }

  const cancel = () => interrupt(() => outcome.reject(cancelled()))
  const limit = setTimeout(() => {
    interrupt(() => outcome.reject(new AppServerError('APP_SERVER_TIMEOUT', 'Zeitlimit erreicht.')))
  }, timeoutMs)
  connection.listeners.add(listener)
  reader.onEvent({ type: 'thread.started', threadId })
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
