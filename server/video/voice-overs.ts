import { randomUUID } from 'node:crypto'
import { readdir, rm, stat } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { textForm } from '../../src/models/core/text.ts'
import { VOICE_OVER_MAX_BYTES } from '../../src/models/video/video-project.ts'
import { writeFileAtomically } from '../core/atomic-file.ts'
import { soundInput } from '../core/outside-sound.ts'
import { fileBytes } from '../core/reply.ts'
import { ffprobePath, type RunTool, runTool } from './media-tools.ts'

/** Kinds of recordings by their extension. */
export const VOICE_OVER_TYPES: Readonly<Record<string, string>> = {
  '.mp3': 'audio/mpeg',
  '.m4a': 'audio/mp4',
  '.aac': 'audio/aac',
  '.wav': 'audio/wav',
  '.aiff': 'audio/aiff',
  '.aif': 'audio/aiff',
  '.caf': 'audio/x-caf',
  '.flac': 'audio/flac',
  '.ogg': 'audio/ogg',
}

export interface VoiceOver {
  fileId: string
  name: string
  durationMs: number
  media: string
}

export interface VoiceOvers {
  save(name: unknown, data: unknown): Promise<VoiceOver>
  /** Null when there is no such recording, or nothing left of it. */
  find(fileId: string): Promise<string | null>
}

interface VoiceOversOptions {
  mediaDir: string
  ffprobe?: string
}

/** Recordings lie among the media files, where speech recognition finds them, too. */
export function createVoiceOvers({ mediaDir, ffprobe }: VoiceOversOptions): VoiceOvers {
  return {
    async save(sentName, data) {
      const name = textForm(sentName) || 'voiceover.m4a'
      const extension = extname(name).toLowerCase()
      if (!Object.hasOwn(VOICE_OVER_TYPES, extension)) throw new AppError('Bitte eine Audiodatei wählen.')
      const bytes = fileBytes(data)
      if (bytes.length === 0 || bytes.length > VOICE_OVER_MAX_BYTES)
        throw new AppError('Datei zu groß (max. 80 MB).')
      const fileId = randomUUID()
      const file = `vo-${fileId}${extension}`
      await writeFileAtomically(join(mediaDir, file), bytes, { flush: true })
      try {
        const durationMs = await probeDuration(join(mediaDir, file), { ffprobe })
        return { fileId, name: clipText(name, 120), durationMs, media: `/media/${file}` }
      } catch (error) {
        await rm(join(mediaDir, file), { force: true })
        throw error
      }
    },

    async find(fileId) {
      if (!/^[0-9a-f-]{36}$/.test(fileId)) return null
      const names = await readdir(mediaDir).catch(() => [])
      const name = names.find((known) => known.startsWith(`vo-${fileId}.`))
      if (!name) return null
      const path = join(mediaDir, name)
      return (await stat(path)).size > 0 ? path : null
    },
  }
}

const probe: RunTool = (file, args) => runTool(file, args, { timeoutMs: 30_000, maxBytes: 1_000_000 })

/** Milliseconds. */
export async function probeDuration(
  file: string,
  { ffprobe = ffprobePath(), run = probe }: { ffprobe?: string; run?: RunTool } = {},
): Promise<number> {
  const question = [
    '-v',
    'error',
    // A film or a cover alone has nothing to be heard.
    '-select_streams',
    'a:0',
    '-show_entries',
    'stream=codec_type:format=duration',
    '-of',
    'default=nw=1:nk=1',
    ...soundInput(file),
  ]
  const unreadable = 'Die Audiodatei konnte nicht gelesen werden.'
  const { stdout } = await run(ffprobe, question).catch((cause) => {
    throw new AppError(unreadable, { cause })
  })
  const [, length] = stdout.toString('utf8').trim().split(/\s+/)
  const seconds = Number(length)
  if (!(Number.isFinite(seconds) && seconds > 0)) throw new AppError(unreadable)
  return Math.round(seconds * 1000)
}
