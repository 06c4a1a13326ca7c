import { type JsonRecord, recordsOf } from '../models/core/json.ts'
import { isFiniteNumber } from '../models/core/numbers.ts'
import type { Slide } from '../models/slide/slide-types.ts'
import { apiRequest } from './json-request.ts'

/** A licensed track as the catalog offers it for a video. */
export interface MusicTrack {
  id: string
  title: string
  artist: string
  moods: string[]
  /** German, for people. */
  mood: string
  /** Where its best part begins, in seconds. */
  excerptStart: number
  duration: number
  license: string
  previewUrl: string
}

/** What the music is to go with. */
export interface MusicOccasion {
  title: string
  musicMood: string
  slides: readonly Slide[]
}

export interface MusicOffer {
  tracks: MusicTrack[]
  recommendedId: string | null
}

const isPlayable = (track: JsonRecord) =>
  Boolean(track.id) && Boolean(track.previewUrl) && isFiniteNumber(track.duration) && track.duration > 0

/** What the service needs to know of an occasion; the same text means the same answer. */
export function musicRequest(draftId: string, occasion: MusicOccasion | undefined): JsonRecord | null {
  if (!occasion) return null
  const { title, musicMood, slides } = occasion
  return {
    id: draftId,
    title,
    musicMood,
    slides: slides.map((slide) => ({
      title: slide.title,
      body: slide.body,
      ...('videoDurationSeconds' in slide && { videoDurationSeconds: slide.videoDurationSeconds }),
    })),
  }
}

/** The tracks that fit best, first. Without a request, for the draft as it was saved. */
export async function recommendMusic(
  draftId: string,
  request: JsonRecord | null,
  signal: AbortSignal,
): Promise<MusicOffer> {
  const path = request ? 'youtube-music/recommend' : `youtube-music?draftId=${encodeURIComponent(draftId)}`
  const failure = 'Musik konnte nicht geladen werden.'
  const { tracks, recommendedId } = await apiRequest(path, request, { signal, failure })
  return {
    tracks: recordsOf(tracks).filter(isPlayable) as unknown as MusicTrack[],
    recommendedId: typeof recommendedId === 'string' ? recommendedId : null,
  }
}
