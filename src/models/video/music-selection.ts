import { AppError } from '../core/app-error.ts'
import { recordOf } from '../core/json.ts'

export type VideoMusicSelection = {
  trackId: string | null
  /** Seconds into the track, in half seconds. */
  excerptStart: number | null
}

const longestStartSeconds = 3600

export function normalizeVideoMusicSelection(selection?: unknown): VideoMusicSelection {
  const { trackId, excerptStart } = recordOf(selection)
  return { trackId: readTrackId(trackId), excerptStart: readExcerptStart(excerptStart) }
}

function readTrackId(value: unknown): string | null {
  if (value === undefined || value === null || value === '') return null
  const id = typeof value === 'string' ? value.trim() : ''
  if (!/^[a-z0-9][a-z0-9-]{0,79}$/.test(id)) throw new AppError('Die Musik-ID ist ungültig.')
  return id
}

function readExcerptStart(value: unknown): number | null {
  if (value === undefined || value === null || value === '') return null
  const start = typeof value === 'string' || typeof value === 'number' ? Number(value) : Number.NaN
  if (!(start >= 0 && start <= longestStartSeconds) || !Number.isInteger(start * 2)) {
    throw new AppError('Der Musik-Ausschnitt muss bei 0 oder in halben Sekunden beginnen.')
  }
  return start
}
