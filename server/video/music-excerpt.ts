import { rename, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { writeFileAtomically } from '../core/atomic-file.ts'
import { makeFolder } from '../core/library-place.ts'
import { soundInput } from '../core/outside-sound.ts'
import { fileDigest } from './export-renderer.ts'
import { ffmpegPath, type RunTool } from './media-tools.ts'
import { QUIETLY } from './picture-pass.ts'
import { createSharedWork, EXCERPTS, readNotes, signatureOf } from './render-cache.ts'

const version = 'dividaro-music-excerpt-v1'

/** The licensed track of a publication, with where it begins in seconds. */
export type ReviewedMusic = JsonRecord & {
  id: unknown
  sha256: string
  assetPath: string
  excerptStart: number
}

/** Everything that decides how an excerpt sounds. */
export interface ExcerptInputs {
  sourceSha256: string
  /** Before the source. */
  inputArgs: string[]
  filter: string
  /** Seconds. */
  duration: number
  sampleRate: 48_000
  channels: 2
  codec: 'flac-24'
}

export interface MusicExcerpt {
  path: string
  signature: string
  reused: boolean
}

export const musicExcerptSignature = (inputs: ExcerptInputs): string => signatureOf({ version, ...inputs })

const sharedWork = createSharedWork<MusicExcerpt>()

interface ExcerptRequest {
  outputRoot: string
  source: string
  inputs: Pick<ExcerptInputs, 'sourceSha256' | 'inputArgs' | 'filter' | 'duration'>
  run: RunTool
}

/** The music of a slideshow, cut and brought to its loudness. Made once for each set of inputs. */
export function normalizedMusic({ outputRoot, source, inputs, run }: ExcerptRequest): Promise<MusicExcerpt> {
  const { sourceSha256, inputArgs, filter, duration } = inputs
  const all: ExcerptInputs = {
    sourceSha256,
    inputArgs,
    filter,
    duration,
    sampleRate: 48_000,
    channels: 2,
    codec: 'flac-24',
  }
  const signature = musicExcerptSignature(all)
  const folder = join(outputRoot, EXCERPTS)
  const path = join(folder, `${signature}.flac`)
  const record = join(folder, `${signature}.json`)

  return sharedWork(path, async () => {
    const known = await readNotes(record)
    if (known.version === version && known.signature === signature) {
      if ((await fileDigest(path).catch(() => '')) === known.sha256) return { path, signature, reused: true }
    }
    await makeFolder(folder)
    const pending = join(folder, `${signature}.${process.pid}.${Date.now()}.pending.flac`)
    try {
      await run(ffmpegPath(), [
        ...QUIETLY,
        ...inputArgs,
        ...[
          ...soundInput(source),
          '-vn',
          '-af',
          filter,
          '-ar',
          '48000',
          '-ac',
          '2',
          '-c:a',
          'flac',
          '-sample_fmt',
          's32',
        ],
        ...['-t', String(duration), '-f', 'flac', pending],
      ])
      if ((await stat(pending)).size === 0) throw new AppError('Der normalisierte Musik-Ausschnitt ist leer.')
      await rename(pending, path)
    } finally {
      await rm(pending, { force: true })
    }
    const described = {
      version,
      signature,
      sha256: await fileDigest(path),
      inputs: all,
      createdAt: new Date(),
    }
    await writeFileAtomically(record, JSON.stringify(described))
    return { path, signature, reused: false }
  })
}
