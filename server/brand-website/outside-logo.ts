import { extname, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { startProgram } from '../core/outside-program.ts'
import type { LogoImage } from './logo-image.ts'

const program = join(import.meta.dirname, `draw-logo${extname(import.meta.filename)}`)

/** Makes a logo of a stranger's picture, in a process that is ended when it takes too much time or memory. */
export async function drawOutsideLogo(
  bytes: Buffer,
  contentType: string,
  { timeoutMs = 5000 } = {},
): Promise<LogoImage> {
  // Nothing of ours is of use to it, keys least of all.
  const { PATH, ELECTRON_RUN_AS_NODE } = process.env
  const env = { PATH, ELECTRON_RUN_AS_NODE }
  const drawing = startProgram(process.execPath, [program, contentType], { env })
  const limit = setTimeout(drawing.stop, timeoutMs)
  drawing.process.stderr.resume()
  drawing.process.stdin.end(bytes)
  const [answer, { exitCode }] = await Promise.all([text(drawing.process.stdout), drawing.ended])
  clearTimeout(limit)
  if (exitCode !== 0) throw new Error('unreadable-logo')
  const logo = JSON.parse(answer)
  return { ...logo, png: Buffer.from(logo.png, 'base64') }
}
