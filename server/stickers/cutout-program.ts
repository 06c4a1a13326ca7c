/*
 * Produces a transparent PNG from a photo by running a local helper program as a child process.
 * The photo is first read and checked, then the helper is located, and a fresh target path in the
 * data folder is passed to it along with the source path. Exit code, output length and the abort
 * signal together decide whether the call resolves with both paths or throws.
 */
import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { imageTypeOf } from '../core/image-type.ts'
import { loadSharp } from '../core/load-sharp.ts'
import { startProgram } from '../core/outside-program.ts'

/** A photo in which everything but its subject is transparent. */
export interface Cutout {
  path: string
  /** The photo. */
  sourcePath: string
}

export type CutoutSticker = (photo: string, options?: { signal?: AbortSignal }) => Promise<Cutout>

interface CutoutProgramOptions {
  root: string
  data: string
  env?: NodeJS.ProcessEnv
}

/**
 * Counted in decoded characters, separately for each output stream.
 */
const maxOutputLength = 1024 * 1024

/** Cuts the subject out of a photo with the program that ships beside this one, without any network. */
export function createCutoutProgram({ root, data, env = process.env }: CutoutProgramOptions): CutoutSticker {
  return async (photo, { signal } = {}) => {
    const sourcePath = resolve(photo)
    await checkPhoto(sourcePath)
    const program = findProgram(root, env)
    const folder = join(data, 'sticker-cutouts')
    // Six random bytes, written as 12 hex digits, keep two cutouts started in the same millisecond
    // from sharing a file.
    const path = join(folder, `${Date.now()}-${randomBytes(6).toString('hex')}.png`)
    await mkdir(dirname(path), { recursive: true })
    await runProgram(program, [sourcePath, path], env, signal)
    return { path, sourcePath }
  }
}

/** The program knows no limits of its own, and opens a drawing that is named like a photo, too. */
async function checkPhoto(path: string): Promise<void> {
  const bytes = await readFile(path).catch((cause) => {
    throw new AppError('Das native Sticker-Bild ist nicht verfügbar.', { cause })
  })
  const sharp = await loadSharp()
  // Bytes of no recognised image type never reach sharp. Those that sharp cannot read give null,
  // so both cases end in the same error.
  const size =
    imageTypeOf(bytes) &&
    (await sharp(bytes)
      .metadata()
      .catch(() => null))
  if (!size) throw new AppError('Ungültige Bilddatei.')
}

/** The program that a setting names, else the one beside the sources. */
function findProgram(root: string, env: NodeJS.ProcessEnv): string {
  const tools = join(root, 'desktop/tools')
  // A set variable replaces the usual places entirely: if its file is missing, there is no
  // fallback. Otherwise the program without an extension is preferred to the script.
  const places = env.DIVIDARO_STICKER_CUTOUT
    ? [env.DIVIDARO_STICKER_CUTOUT]
    : [join(tools, 'StickerCutout'), join(tools, 'sticker-cutout.ts')]
  const found = places.find((path) => existsSync(path))
  if (found) return found
  throw new AppError(
    'Vision-Helfer fehlt; der portablen App liegt keine kompilierbare StickerCutout-Quelle bei.',
  )
}

async function runProgram(
  file: string,
  args: string[],
  env: NodeJS.ProcessEnv,
  signal: AbortSignal | undefined,
): Promise<void> {
  const cancelled = () => new AppError('Lokales Sticker-Freistellen abgebrochen.')
  // A signal that was aborted earlier fires no further event, so the listener below would miss it.
  if (signal?.aborted) throw cancelled()
  // A script is run by the current runtime with its own path as first argument; anything else is
  // started directly.
  const isScript = /\.[cm]?[jt]s$/.test(file)
  const program = startProgram(isScript ? process.execPath : file, isScript ? [file, ...args] : args, { env })
  signal?.addEventListener('abort', program.stop, { once: true })
  program.process.stdin.end()

  let complaint = ''
  let isTooLoud = false
  for (const stream of [program.process.stdout, program.process.stderr]) {
    let length = 0
    // Standard output is counted but not kept; it still has to be read, since a full pipe would
    // block the program. The chunk that crosses the limit is not added to the complaint.
    stream.setEncoding('utf8').on('data', (text: string) => {
      length += text.length
      if (stream === program.process.stderr && length <= maxOutputLength) complaint += text
      if (length > maxOutputLength) {
        isTooLoud = true
        program.stop()
      }
    })
  }
  const { exitCode, startError } = await program.ended
  signal?.removeEventListener('abort', program.stop)
  // Comes before the exit code, so that a program stopped by the caller is reported as cancelled
  // and not as failed.
  if (signal?.aborted) throw cancelled()
  if (exitCode === 0 && !isTooLoud) return
  // The message is the program's own error text if there is any, then the start error, then the
  // bare exit code.
  throw new AppError(complaint.trim() || startError?.message || `StickerCutout: ${exitCode}`, {
    cause: startError,
  })
}
