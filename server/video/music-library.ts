/*
 * Keeps the catalog of licensed music, ranks it for a draft and hands out audio files whose
 * SHA-256 matches the catalog. The catalog is read on first need and then held as a promise;
 * entries that fail the filter do not get into it. A list needs the catalog alone, while
 * selection, playback and prefetch go on to the file: first the copy in the data folder, then the
 * shipped MP3 or a download. Callers that need the same missing file at the same time share one
 * fetch.
 */
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import type { LicensedMusic } from '../../src/models/publishing/publication-record.ts'
import { recommendMusicExcerpt } from '../../src/models/video/music-choice.ts'
import { slideshowTiming, totalSlideshowDuration } from '../../src/models/video/slide-timing.ts'
import { writeFileAtomically } from '../core/atomic-file.ts'
import {
  DEFAULT_SOURCE,
  downloadMusic,
  isShipped,
  musicExtension,
  musicSourceAllows,
  musicUnavailable,
} from './music-download.ts'
import { rankMusic } from './music-mood.ts'

/**
 * Compared letter for letter: a track marked "CC-BY 4.0" would drop out of the catalog.
 */
export const MUSIC_LICENSES = ['CC0 1.0', 'Public Domain', 'CC BY 3.0', 'CC BY 4.0']

interface CatalogTrack {
  id: string
  title: string
  artist: string
  source?: string
  sourceUrl: string
  downloadUrl?: string
  moods: string[]
  /** German, for people. */
  mood: string
  excerptStart: number
  license: string
  licenseUrl: string
  attribution: string
  licenseVerifiedAt: string
  licenseEvidence: string
  duration: number
  sha256: string
  /** No longer offered; older posts still have it. */
  retired?: boolean
  contentIdBlocked?: boolean
  energy?: unknown
  genre?: unknown
}

/** Only what is licensed, pinned by its digest and comes from a known place. */
export function usableCatalogTracks(tracks: unknown): CatalogTrack[] {
  // The id becomes part of a file name and of the preview path, so it is held to 1–80 lower-case
  // letters, digits and hyphens. The digest must be in lower case, as digestOf writes it, or no
  // file would ever match. A bad entry is dropped without an error, and the others stay.
  const usable = recordsOf(tracks).filter(
    (track) =>
      /^[a-z0-9][a-z0-9-]{0,79}$/.test(String(track.id)) &&
      MUSIC_LICENSES.includes(String(track.license)) &&
      /^[0-9a-f]{64}$/.test(String(track.sha256)) &&
      Number(track.duration) > 0 &&
      musicSourceAllows(track),
  )
  return usable as unknown as CatalogTrack[]
}

/** A track as it is offered. */
export interface OfferedTrack extends JsonRecord {
  id: string
  excerptStart: number
  duration: number
  previewUrl: string
}

function publicTrack(track: CatalogTrack, videoSeconds: number): OfferedTrack {
  const start = recommendMusicExcerpt(track.excerptStart, track.duration, videoSeconds)
  // A 120-second track fits a 45-second film. A length of 0 means that no film length is known,
  // and counts as not fitting.
  const fits = videoSeconds > 0 && track.duration >= videoSeconds
  const startText = start.toLocaleString('de-DE', { minimumFractionDigits: 1, maximumFractionDigits: 1 })
  const reason = fits
    ? `Start bei ${startText} Sekunden; der Short passt vollständig in den Titel.`
    : 'Der kuratierte Katalogstart bleibt erhalten; für die Videolänge ist ein Loop nötig.'
  // The digest and the license evidence are left out here; resolveSelection adds them for the
  // stored record.
  return {
    id: track.id,
    title: track.title,
    artist: track.artist,
    moods: track.moods,
    mood: track.mood,
    excerptStart: start,
    recommendedExcerptStart: start,
    excerptReason: reason,
    recommendedExcerptReason: reason,
    reason,
    duration: track.duration,
    license: track.license,
    licenseUrl: track.licenseUrl,
    attribution: track.attribution,
    sourceUrl: track.sourceUrl,
    source: track.source ?? DEFAULT_SOURCE,
    energy: track.energy ?? null,
    genre: track.genre ?? null,
    previewUrl: `/api/youtube-music/${track.id}/audio`,
  }
}

export interface MusicFile {
  bytes: Buffer
  assetPath: string
}

export interface MusicLibrary {
  /** All tracks on offer, the best for a draft first. */
  list(occasion: { draft?: JsonRecord; history?: readonly object[] }): Promise<{
    tracks: OfferedTrack[]
    recommendedId: string | null
  }>
  /** A track as a publication stores it, with its checked file. */
  resolveSelection(selection: { trackId: string; excerptStart?: number }): Promise<LicensedMusic>
  audio(id: string): Promise<MusicFile>
  prefetch(id: string): Promise<{ id: string; ready: true }>
}

interface MusicLibraryOptions {
  data: string
  catalogPath: string
  fetchImpl?: typeof fetch
  downloadTimeoutMs?: number
}

/** The licensed music that comes with Radarez. A track is fetched when it is first needed, and checked always. */
export function createMusicLibrary({
  data,
  catalogPath,
  fetchImpl,
  downloadTimeoutMs = 150_000,
}: MusicLibraryOptions): MusicLibrary {
  let catalog: Promise<CatalogTrack[]> | undefined
  const downloads = new Map<string, Promise<MusicFile>>()

  function tracks(): Promise<CatalogTrack[]> {
    // The promise is stored before the read has ended, so requests that come together share one
    // read. Once it succeeds, it stays for the life of this library, and a changed catalog file
    // goes unnoticed until a new library is created.
    catalog ??= readFile(catalogPath, 'utf8')
      .then((text) => usableCatalogTracks(recordOf(JSON.parse(text)).tracks))
      .catch((error) => {
        // Such as during an update of the program: the next request reads it again.
        catalog = undefined
        throw error
      })
    return catalog
  }

  // Retired tracks are found too, so posts that use them still resolve. File paths are built from
  // the id of the track found here, not from the text of the request.
  async function find(id: string): Promise<CatalogTrack> {
    const track = (await tracks()).find((known) => known.id === id)
    if (!track) throw new AppError('Dieses Musikstück ist nicht in der geprüften Bibliothek.')
    return track
  }

  // The digest is compared before anything is written, so bytes that do not match never reach the
  // data folder.
  async function fetchTrack(track: CatalogTrack, assetPath: string): Promise<MusicFile> {
    const bytes = isShipped(track)
      ? await readFile(join(dirname(catalogPath), `${track.id}.mp3`)).catch((cause) => {
          throw musicUnavailable(cause)
        })
      : await downloadMusic(track.downloadUrl ?? '', { fetchImpl, timeoutMs: downloadTimeoutMs })
    if (digestOf(bytes) !== track.sha256) {
      throw new AppError('Die Musikquelle hat sich geändert. Die Freigabe muss neu geprüft werden.')
    }
    // One that a power cut has damaged is refused for good.
    await writeFileAtomically(assetPath, bytes, { flush: true })
    return { bytes, assetPath }
  }

  async function audioOf(track: CatalogTrack): Promise<MusicFile> {
    const assetPath = join(data, 'music-library', track.id + musicExtension(track))
    // Only a missing file means "not fetched yet". Another failure, such as denied access, goes up
    // to the caller instead of starting a download.
    const bytes = await readFile(assetPath).catch((error) => {
      if (error.code === 'ENOENT') return null
      throw error
    })
    if (bytes && digestOf(bytes) === track.sha256) return { bytes, assetPath }
    // What ships with the program is at hand, and its owner could do nothing about a damaged copy.
    if (bytes && !isShipped(track)) {
      throw new AppError('Die gespeicherte Musikdatei wurde verändert. Bitte die Musikbibliothek prüfen.')
    }
    // There is no await between this look and the set below, so two callers cannot both start a
    // fetch. The entry goes away on success and on failure alike: later calls then find the stored
    // file, or try again.
    const running = downloads.get(track.id)
    if (running) return running
    const download = fetchTrack(track, assetPath).finally(() => downloads.delete(track.id))
    downloads.set(track.id, download)
    return download
  }

  return {
    async list({ draft = {}, history }) {
      const offered = (await tracks()).filter(({ retired }) => !retired)
      const seconds = videoSeconds(draft.slides)
      const ranked = rankMusic(offered, { draft, history }).map((track) => publicTrack(track, seconds))
      return { tracks: ranked, recommendedId: ranked[0]?.id ?? null }
    },

    async resolveSelection({ trackId, excerptStart }) {
      const track = await find(trackId)
      // Refused before the file is looked for, so a blocked track costs no download.
      if (track.contentIdBlocked) {
        throw new AppError(
          'Dieses Musikstück wird auf YouTube von Rechteinhabern gesperrt. Bitte wähle eine andere Musik.',
        )
      }
      const { assetPath } = await audioOf(track)
      // A start of 0 is a real choice and stays; only a missing one falls back to the catalog. For
      // a track of 120 seconds, 0 and 119.9 pass, while 120, -1 and NaN are refused.
      const start = excerptStart ?? track.excerptStart
      if (!(Number.isFinite(start) && start >= 0 && start < track.duration)) {
        throw new AppError('Der Musik-Ausschnitt liegt außerhalb des geprüften Titels.')
      }
      const { sha256, licenseVerifiedAt, licenseEvidence } = track
      // The order counts: the chosen start must overwrite the one that publicTrack worked out for
      // a length of 0.
      return {
        ...publicTrack(track, 0),
        excerptStart: start,
        sha256,
        assetPath,
        licenseVerifiedAt,
        licenseEvidence,
      } as unknown as LicensedMusic
    },

    audio: async (id) => audioOf(await find(id)),

    async prefetch(id) {
      await audioOf(await find(id))
      return { id, ready: true }
    },
  }
}

const digestOf = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')

/** 0 where the slides make no film. */
function videoSeconds(slides: unknown): number {
  try {
    return totalSlideshowDuration(slideshowTiming(slides))
  } catch {
    return 0
  }
}
