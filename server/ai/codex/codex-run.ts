import { isRecord, type JsonRecord } from '../../../src/models/core/json.ts'
import { type ProgramEnd, readLines, startProgram } from '../../core/outside-program.ts'
import { codexEvent } from './codex-errors.ts'
import { withoutFiles } from './codex-exec.ts'
import { isUnofferedTool } from './unoffered-tool.ts'

const maxOutput = 2_000_000

export interface CodexRunOptions {
  binary: string
  args: readonly string[]
  cwd: string
  env: NodeJS.ProcessEnv
  /** Goes to standard input, where nobody else can read it. */
  prompt: string
  /** The one tool that it may use makes pictures. */
  draws?: boolean
  onEvent?(event: JsonRecord): void
}

export interface CodexRunEnd extends ProgramEnd {
  /** Its events, one a line. */
  output: string
  /** It said more than any answer holds, and was stopped. */
  tooLong: boolean
  /** It began with a tool that it wasn't given, and was stopped. */
  usedTool: boolean
}

export interface CodexRun {
  ended: Promise<CodexRunEnd>
  stop(): void
}

/** Starts one `codex exec` and collects its events. The caller decides how long it may take. */
export function startCodexRun(options: CodexRunOptions): CodexRun {
  const { binary, args, cwd, env, prompt, onEvent } = options
  const program = startProgram(binary, args, { cwd, env: withoutFiles(env) })
  let output = ''
  let tooLong = false
  let usedTool = false
  program.process.stderr.resume()
  readLines(program.process.stdout, (line) => {
    const event = codexEvent(line)
    if (!event) return
    if (isUnofferedTool(event.item, options)) {
      usedTool = true
      program.stop()
    }
    onEvent?.(event)
  })
  program.process.stdout.on('data', (text: string) => {
    if (!tooLong) output += text
    if (output.length <= maxOutput) return
    tooLong = true
    program.stop()
  })
  program.process.stdin.end(prompt)
  return {
    ended: program.ended.then((end) => ({ ...end, output, tooLong, usedTool })),
    stop: program.stop,
  }
}

interface BoundedRunOptions extends CodexRunOptions {
  signal?: AbortSignal
  timeoutMs: number
}

export interface BoundedRunEnd extends CodexRunEnd {
  timedOut: boolean
}

/** Runs to the end, the time limit or the caller's cancellation, whichever comes first. */
export async function runCodex({ signal, timeoutMs, ...options }: BoundedRunOptions): Promise<BoundedRunEnd> {
  const run = startCodexRun(options)
  let timedOut = false
  const limit = setTimeout(() => {
    timedOut = true
    run.stop()
  }, timeoutMs)
  signal?.addEventListener('abort', run.stop)
  if (signal?.aborted) run.stop()
  const end = await run.ended
  clearTimeout(limit)
  signal?.removeEventListener('abort', run.stop)
  return { ...end, timedOut }
}

/** The last thing that the model said. */
export function lastMessage(events: readonly JsonRecord[]): string {
  const messages = events.flatMap(({ type, item }) =>
    type === 'item.completed' && isRecord(item) && item.type === 'agent_message' ? [item.text] : [],
  )
  return String(messages.at(-1) ?? '')
}
