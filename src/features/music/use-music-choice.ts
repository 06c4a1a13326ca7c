import { useEffect, useEffectEvent, useRef, useState } from 'react'
import {
  type MusicOccasion,
  type MusicTrack,
  musicRequest,
  recommendMusic,
} from '../../clients/music-client.ts'
import { useAnotherTry } from '../../clients/use-another-try.ts'
import { AppError, messageOf } from '../../models/core/app-error.ts'
import { normalizeMusicExcerpt } from '../../models/video/music-choice.ts'

const TYPING_PAUSE_MS = 180

export interface MusicPick {
  track: MusicTrack
  /** In seconds. */
  excerptStart: number
}

export interface MusicPickerProps {
  draftId: string
  /** The open slideshow; without it, the draft counts as it was saved. */
  draft?: MusicOccasion
  busy?: boolean
  initialSelection?: { trackId?: string | null; excerptStart?: number | null } | null
  /** After every load, and after every choice of the user. */
  onPick: (pick: MusicPick, isByUser: boolean) => void
  /** Loading, ready with a track, or without music: the message says why. */
  onState?: (state: 'loading' | 'ready' | 'failed', message?: string) => void
}

interface Chosen {
  trackId: string | null
  excerptStart: number
}

/**
 * The tracks that fit a slideshow, and the one chosen among them. It stays as it is while the slideshow is edited: a film
 * that was cut to its beats would miss them.
 */
export function useMusicChoice({
  draftId,
  draft,
  busy,
  initialSelection,
  onPick,
  onState,
}: MusicPickerProps) {
  const [tracks, setTracks] = useState<MusicTrack[]>([])
  const [isLoading, setIsLoading] = useState(true)
  const [error, setError] = useState('')
  const [pick, setPick] = useState<MusicPick | null>(null)
  const { attempt, missed } = useAnotherTry()
  const chosen = useRef<Chosen>({
    trackId: initialSelection?.trackId ?? null,
    excerptStart: initialSelection?.excerptStart ?? 0,
  })

  /** Where tracks began: whoever tries another one, or presses theirs again, still has that. */
  const [starts] = useState(() => new Map<string, number>())

  const take = (track: MusicTrack, start: number, isByUser: boolean) => {
    const next = { track, excerptStart: normalizeMusicExcerpt(start, track) }
    starts.set(track.id, next.excerptStart)
    chosen.current = { trackId: track.id, excerptStart: next.excerptStart }
    setPick(next)
    onPick(next, isByUser)
  }

  const request = musicRequest(draftId, draft)
  const load = useEffectEvent(async (signal: AbortSignal) => {
    setIsLoading(true)
    setError('')
    // Other slides may suit other music, but what is chosen stays: nobody has to wait for it again.
    if (!pick) onState?.('loading')
    try {
      if (request) await new Promise((resolve) => setTimeout(resolve, TYPING_PAUSE_MS))
      if (signal.aborted) return
      const offer = await recommendMusic(draftId, request, signal)
      if (signal.aborted) return
      const { trackId, excerptStart } = chosen.current
      const kept = offer.tracks.find(({ id }) => id === trackId)
      const track = kept ?? offer.tracks.find(({ id }) => id === offer.recommendedId) ?? offer.tracks[0]
      if (!track) throw new AppError('Keine Musik verfügbar.')
      setTracks(offer.tracks)
      setIsLoading(false)
      take(track, kept ? excerptStart : track.excerptStart, false)
      onState?.('ready')
    } catch (failure) {
      if (signal.aborted) return
      setIsLoading(false)
      if (pick) return
      missed()
      setError(messageOf(failure))
      onState?.('failed', messageOf(failure))
    }
  })
  const occasion = JSON.stringify(request)
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked again when the slideshow is another one, or the service is back
  useEffect(() => {
    const abort = new AbortController()
    void load(abort.signal)
    return () => abort.abort()
  }, [draftId, occasion, attempt])

  // Chosen in another window, or elsewhere in this one.
  const { trackId: wishedId = null, excerptStart: wishedStart } = initialSelection ?? {}
  const follow = useEffectEvent(() => {
    const { trackId, excerptStart } = chosen.current
    const wished = { trackId: wishedId, excerptStart: wishedStart ?? 0 }
    if (busy || !wishedId || (wishedId === trackId && wished.excerptStart === excerptStart)) return
    chosen.current = wished
    const track = tracks.find(({ id }) => id === wishedId)
    if (track) take(track, wished.excerptStart, false)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new choice counts
  useEffect(() => follow(), [wishedId, wishedStart])

  return {
    tracks,
    isLoading,
    error,
    pick,
    choose(track: MusicTrack, start: number = starts.get(track.id) ?? track.excerptStart) {
      if (!busy) take(track, start, true)
    },
  }
}
