import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { MusicTrack } from '../../clients/music-client.ts'
import { AppError, messageOf } from '../../models/core/app-error.ts'

const METADATA_MS = 20_000

/** Knows its length, and so where to begin. */
function metadataOf(audio: HTMLAudioElement): Promise<void> {
  if (audio.readyState >= HTMLMediaElement.HAVE_METADATA) return Promise.resolve()
  return new Promise((resolve, reject) => {
    const fail = () => reject(new AppError('Musik konnte nicht geladen werden.'))
    const timer = setTimeout(fail, METADATA_MS)
    const known = () => {
      clearTimeout(timer)
      resolve()
    }
    audio.addEventListener('loadedmetadata', known, { once: true })
    audio.addEventListener('error', fail, { once: true })
  })
}

/** Plays a short piece of one track at a time. */
export function useTrackPreview({ busy = false, maxSeconds }: { busy?: boolean; maxSeconds: number }) {
  const [playingId, setPlayingId] = useState<string | null>(null)
  const [error, setError] = useState('')
  const playing = useRef<{ audio: HTMLAudioElement; timer?: ReturnType<typeof setTimeout> } | null>(null)

  const stop = () => {
    const now = playing.current
    playing.current = null
    now?.audio.pause()
    clearTimeout(now?.timer)
    setPlayingId(null)
  }
  const play = async (track: MusicTrack, startSeconds: number) => {
    stop()
    setError('')
    const audio = new Audio(track.previewUrl)
    const now: NonNullable<typeof playing.current> = { audio }
    playing.current = now
    setPlayingId(track.id)
    try {
      await metadataOf(audio)
      if (playing.current !== now) return
      audio.currentTime = startSeconds
      await audio.play()
      if (playing.current !== now) return audio.pause()
      const seconds = Math.min(maxSeconds, track.duration - startSeconds)
      now.timer = setTimeout(stop, seconds * 1000)
      audio.addEventListener('ended', () => playing.current === now && stop())
    } catch (failure) {
      if (playing.current !== now) return
      stop()
      setError(messageOf(failure) || 'Musik konnte nicht abgespielt werden.')
    }
  }

  const left = useEffectEvent(stop)
  useEffect(() => {
    if (busy) left()
  }, [busy])
  useEffect(() => () => left(), [])

  return {
    playingId,
    error,
    stop,
    toggle: (track: MusicTrack, startSeconds: number) =>
      track.id === playingId ? stop() : void play(track, startSeconds),
  }
}
