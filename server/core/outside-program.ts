import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import type { Readable } from 'node:stream'

/** How long a program may take to end after it was asked to. */
const STOP_GRACE_MS = 3000

interface ProgramOptions {
  cwd?: string
  env: NodeJS.ProcessEnv
}

export interface ProgramEnd {
  /** Null when a signal ended the program, or when it never started. */
  exitCode: number | null
  /** Why it could not be started. */
  startError?: NodeJS.ErrnoException
}

/** A program that isn't ours, with everything that it starts itself. */
export interface OutsideProgram {
  process: ChildProcessWithoutNullStreams
  /** Settles once the program has ended and its output has been read. Never rejects. */
  ended: Promise<ProgramEnd>
  /** Asks the program and its children to end, and ends them three seconds later. */
  stop(): void
}

/**
 * Starts a program as the leader of a process group of its own. When the program ends, is stopped, or when this
 * service itself dies in whatever way, nothing of the group stays behind.
 */
export function startProgram(file: string, args: readonly string[], options: ProgramOptions): OutsideProgram {
  const child = spawn(file, args, { ...options, detached: true })
  const dismissGuard = child.pid === undefined ? () => {} : guardGroup(child.pid)
  let ending: NodeJS.Timeout | undefined

  function stop(): void {
    if (ending) return
    killTree(child)
    ending = setTimeout(() => {
      killTree(child, 'SIGKILL')
      dismissGuard()
      // A process that left the group may still hold them open.
      child.stdout.destroy()
      child.stderr.destroy()
    }, STOP_GRACE_MS)
  }

  const ended = new Promise<ProgramEnd>((resolve) => {
    child.on('error', (startError) => {
      if (child.pid === undefined) resolve({ exitCode: null, startError })
    })
    child.once('exit', stop)
    child.once('close', (exitCode) => {
      if (!killTree(child, 0)) {
        clearTimeout(ending)
        dismissGuard()
      }
      resolve({ exitCode })
    })
  })
  // It may refuse its input and still say why.
  child.stdin.on('error', () => {})
  return { process: child, ended, stop }
}

/** Signals the whole group that the program leads; 0 only looks. False when nothing is left of it. */
function killTree({ pid }: { pid?: number }, signal: NodeJS.Signals | 0 = 'SIGTERM'): boolean {
  try {
    return pid !== undefined && process.kill(-pid, signal)
  } catch {
    return false
  }
}

/** Waits for a word from us. Hearing the pipe close instead, it ends the group whose leader it was given. */
const guardScript = `
trap '' HUP INT TERM
read -r word && exit
kill -s TERM -- "-$1" && sleep ${STOP_GRACE_MS / 1000} && kill -s KILL -- "-$1"
`

/** A tiny shell that outlives this service just long enough to clear up behind it. */
function guardGroup(leader: number): () => void {
  const guard = spawn('/bin/sh', ['-c', guardScript, 'radarez-guard', String(leader)], {
    detached: true,
    env: { PATH: process.env.PATH },
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  guard.on('error', () => {})
  guard.stdin.on('error', () => {})
  guard.unref()
  return () => guard.stdin.end('done\n')
}

/** Hands on each line that isn't empty. Only line breaks end one, not the separators that text itself may hold. */
export function readLines(stream: Readable, onLine: (line: string) => void): void {
  let rest = ''
  stream.setEncoding('utf8').on('data', (text: string) => {
    // A line may hold a whole picture: only what is new is searched for its end.
    const [first = '', ...others] = text.split(/[\r\n]+/)
    const lines = [rest + first, ...others]
    rest = lines.pop() ?? ''
    lines.filter(Boolean).forEach(onLine)
  })
  stream.once('end', () => {
    if (rest) onLine(rest)
  })
}

export interface ProgramOutput extends ProgramEnd {
  /** Standard output followed by standard error. */
  text: string
  timedOut: boolean
}

/** Runs a program that only answers a question. One that says too much is stopped. */
export async function readProgramOutput(
  file: string,
  args: readonly string[],
  { timeoutMs, maxLength, ...options }: ProgramOptions & { timeoutMs: number; maxLength: number },
): Promise<ProgramOutput> {
  const program = startProgram(file, args, options)
  const texts = ['', '']
  let timedOut = false
  const timer = setTimeout(() => {
    timedOut = true
    program.stop()
  }, timeoutMs)
  for (const [index, stream] of [program.process.stdout, program.process.stderr].entries()) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      texts[index] += text
      if (texts.join('').length > maxLength) program.stop()
    })
  }
  program.process.stdin.end()
  const end = await program.ended
  clearTimeout(timer)
  return { ...end, text: texts.join('').slice(0, maxLength), timedOut }
}
