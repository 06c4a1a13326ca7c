import type { JsonRecord } from '../../../src/models/core/json.ts'
import { type ProgramEnd, readLines, startProgram } from '../../core/outside-program.ts'
import { codexEvent } from './codex-errors.ts'

const maxOutput = 2_000_000

interface CodexRunOptions {
  binary: string
  args: readonly string[]
  cwd: string
  env: NodeJS.ProcessEnv
  /** Goes to standard input, where nobody else can read it. */
  prompt: string
  onEvent?(event: JsonRecord): void
}

export interface CodexRunEnd extends ProgramEnd {
  /** Its events, one a line. */
  output: string
  /** It said more than any answer holds, and was stopped. */
  tooLong: boolean
}

export interface CodexRun {
  ended: Promise<CodexRunEnd>
  stop(): void
}

/** Starts one `codex exec` and collects its events. The caller decides how long it may take. */
export function startCodexRun({ binary, args, cwd, env, prompt, onEvent }: CodexRunOptions): CodexRun {
  const program = startProgram(binary, args, { cwd, env })
  let output = ''
  let tooLong = false
  program.process.stderr.resume()
  readLines(program.process.stdout, (line) => {
    const event = codexEvent(line)
    if (event) onEvent?.(event)
  })
  program.process.stdout.on('data', (text: string) => {
    if (!tooLong) output += text
    if (output.length <= maxOutput) return
    tooLong = true
    program.stop()
  })
  program.process.stdin.end(prompt)
  return { ended: program.ended.then((end) => ({ ...end, output, tooLong })), stop: program.stop }
}
