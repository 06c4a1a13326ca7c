import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import { clamp } from '../../models/core/numbers.ts'
import type { AudioMix, ProjectVoiceOver } from '../../models/video/video-project.ts'
import type { Playhead } from './playhead.ts'

interface Sound {
  music: { url: string; excerptStart: number; duration: number } | null
  voiceOver: ProjectVoiceOver | null
  mix: AudioMix
}

export interface Playback {
  /** 0 stands still, 1 plays; other speeds are silent. */
  rate: number
  setRate: (rate: number) => void
  seek: (ms: number) => void
  toggle: () => void
  musicPlayer: RefObject<HTMLAudioElement | null>
  voicePlayer: RefObject<HTMLAudioElement | null>
}

const gain = (db: number) => 10 ** (db / 20)
/** The exported video is a little quieter than the track. */
const MUSIC_LEVEL = 0.8
const UNDER_VOICE_DB = 10

async function play(player: HTMLAudioElement | null, seconds: number): Promise<void> {
  if (!player) return
  try {
    player.currentTime = seconds
    await player.play()
  } catch {
    // The picture plays on.
  }
}

/** Moves the playhead with the clock, and the sound with it. */
export function usePlayback(playhead: Playhead, totalMs: number, sound: Sound): Playback {
  const [rate, setRate] = useState(0)
  const musicPlayer = useRef<HTMLAudioElement>(null)
  const voicePlayer = useRef<HTMLAudioElement>(null)
  const { music, voiceOver, mix } = sound
  const musicVolume = MUSIC_LEVEL * gain(mix.musicDb - (voiceOver ? UNDER_VOICE_DB : 0))
  const voiceVolume = gain(mix.voiceDb)

  // While it plays, too: whoever moves a volume listens.
  useEffect(() => {
    if (musicPlayer.current) musicPlayer.current.volume = Math.min(1, musicVolume)
    if (voicePlayer.current) voicePlayer.current.volume = Math.min(1, voiceVolume)
  }, [musicVolume, voiceVolume])

  const playVoice = () => {
    const offsetMs = playhead.ms - (voiceOver?.offsetMs ?? 0)
    if (voiceOver && offsetMs >= 0 && offsetMs < voiceOver.durationMs) {
      void play(voicePlayer.current, offsetMs / 1000)
    }
  }
  const playMusic = () => {
    if (!music) return musicPlayer.current?.pause()
    const position = music.excerptStart + playhead.ms / 1000
    const seconds = music.duration > 0 ? position % music.duration : position
    void play(musicPlayer.current, seconds)
  }
  const started = useEffectEvent(() => {
    if (playhead.ms >= totalMs - 1) playhead.set(0)
    playMusic()
    playVoice()
  })
  const musicChanged = useEffectEvent(() => {
    if (rate === 1) playMusic()
  })
  const advance = useEffectEvent((elapsedMs: number) => {
    const next = clamp(playhead.ms + elapsedMs * rate, 0, totalMs)
    playhead.set(next)
    if (next === (rate > 0 ? totalMs : 0)) setRate(0)
    else if (rate === 1 && voicePlayer.current?.paused) playVoice()
  })

  useEffect(() => {
    if (rate === 0) return
    if (rate === 1) started()
    const players = [musicPlayer.current, voicePlayer.current]
    let last = performance.now()
    let frame = requestAnimationFrame(function tick(now) {
      frame = requestAnimationFrame(tick)
      advance(Math.max(0, now - last))
      last = now
    })
    return () => {
      cancelAnimationFrame(frame)
      for (const player of players) player?.pause()
    }
  }, [rate])

  // Whoever tries another track, or another part of it, hears it with the film.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only other music counts
  useEffect(() => musicChanged(), [music?.url, music?.excerptStart])

  useEffect(() => {
    if (playhead.ms > totalMs) playhead.set(totalMs)
  }, [playhead, totalMs])

  return {
    rate,
    setRate,
    seek(ms) {
      setRate(0)
      playhead.set(clamp(Math.round(ms), 0, totalMs))
    },
    toggle: () => setRate(rate === 0 ? 1 : 0),
    musicPlayer,
    voicePlayer,
  }
}
