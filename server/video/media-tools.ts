import { existsSync } from 'node:fs'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { FILM_PROBLEMS } from '../../src/models/video/film-problems.ts'
import { installedProgram } from '../../src/models/video/media-programs.ts'
import { type OutsideProgram, startProgram } from '../core/outside-program.ts'

export function ffmpegPath(): string {
  return process.env.DIVIDARO_FFMPEG || installedProgram('ffmpeg', existsSync)
}

export function ffprobePath(): string {
  return process.env.DIVIDARO_FFPROBE || installedProgram('ffprobe', existsSync)
}

export interface ToolOutput {
  stdout: Buffer
  stderr: string
}

interface ToolLimits {
  timeoutMs: number
  /** Of each of the two outputs. */
  maxBytes: number
  /** Ends the program, and everything that it started. */
  signal?: AbortSignal
}

/** Runs a media program; tests hand in their own. */
export type RunTool = (file: string, args: readonly string[]) => Promise<ToolOutput>

/** A media program that failed, with what it said about it. */
export class ToolError extends Error {
  readonly stderr: string

  constructor(message: string, stderr = '') {
    super(message)
    this.name = 'ToolError'
    this.stderr = stderr
  }
}

/** What a program says that lacks its own libraries, or was built without something that films need, or before it. */
const unfitWords =
  /^dyld|loading shared libraries|Unknown encoder|No such filter|Unrecognized option|unknown keyword/m

const unfitProgram = (cause: unknown) => new AppError(FILM_PROBLEMS.unfitProgram, { cause })

/** One for another processor is refused at once. */
function startTool(file: string, args: readonly string[]): OutsideProgram {
  try {
    return startProgram(file, args, { env: { PATH: process.env.PATH, TMPDIR: process.env.TMPDIR } })
  } catch (cause) {
    throw unfitProgram(cause)
  }
}

export async function runTool(
  file: string,
  args: readonly string[],
  { timeoutMs, maxBytes, signal }: ToolLimits,
): Promise<ToolOutput> {
  signal?.throwIfAborted()
  const program = startTool(file, args)
  const { stdout, stderr } = program.process
  let problem = ''
  function stopBecause(reason: string): void {
    problem ||= reason
    program.stop()
  }
  const cancel = () => stopBecause(messageOf(signal?.reason))
  // Timers go on while the computer sleeps, and the program doesn't. In parts, a sleep takes only one of them.
  let partsLeft = 20
  const timer = setInterval(() => {
    partsLeft -= 1
    if (partsLeft === 0) stopBecause(`${file} took longer than ${timeoutMs} ms.`)
  }, timeoutMs / partsLeft)
  signal?.addEventListener('abort', cancel, { once: true })
  const outputs = [stdout, stderr].map((stream) => {
    const chunks: Buffer[] = []
    let bytes = 0
    stream.on('data', (chunk: Buffer) => {
      bytes += chunk.length
      if (bytes > maxBytes) stopBecause(`${file} wrote more than ${maxBytes} bytes.`)
      else chunks.push(chunk)
    })
    return chunks
  })
  program.process.stdin.end()
  const { exitCode, startError } = await program.ended
  clearInterval(timer)
  signal?.removeEventListener('abort', cancel)
  signal?.throwIfAborted()

  const [output = Buffer.alloc(0), errors = Buffer.alloc(0)] = outputs.map((chunks) => Buffer.concat(chunks))
  const text = errors.toString('utf8')
  if (startError?.code === 'ENOENT') throw new AppError(FILM_PROBLEMS.noProgram)
  if (startError?.code === 'EACCES') throw unfitProgram(startError)
  if (exitCode !== 0 && unfitWords.test(text)) throw unfitProgram(text)
  if (startError) throw new ToolError(startError.message)
  // Some versions end well although the last bytes of a film found no room, and nobody can play the rest.
  if (/no space left on device/i.test(text)) throw storageProblem({ code: 'ENOSPC' })
  if (/read-only file system/i.test(text)) throw storageProblem({ code: 'EROFS' })
  if (!problem && program.process.signalCode === 'SIGKILL') throw new AppError(FILM_PROBLEMS.endedProgram)
  if (problem || exitCode !== 0)
    throw new ToolError(problem || text || `${file} ended with ${exitCode}.`, text)
  return { stdout: output, stderr: text }
}
