import { useEffect, useEffectEvent, useState } from 'react'
import { detectBeats } from '../../clients/video-studio-client.ts'
import { commit, projectDurationMs, type VideoProject } from '../../models/video/video-project.ts'
import type { ProjectSession } from './project-autosave.ts'
import type { Waveform } from './TimelineTracks.tsx'

/** The start of the music is dragged past many others, and the service does nothing else while it measures one. */
const RESTING_MS = 400

/** Measures the music, or the recording, whenever it is another one. */
export function useAudioAnalysis(project: VideoProject, session: ProjectSession): Waveform | null {
  const [waveform, setWaveform] = useState<Waveform | null>(null)
  const { music, voiceOver } = project.audio
  const source = music ?? (voiceOver && { voiceOverId: voiceOver.fileId })
  const key = source ? `${music?.trackId ?? voiceOver?.fileId}:${music?.excerptStartMs ?? 0}` : ''

  const analyse = useEffectEvent(async (isOutdated: () => boolean) => {
    if (!source) return
    const found = await detectBeats(source)
    if (isOutdated()) return
    const { bpm, sourceKey, peaks, peaksPerSecond } = found
    setWaveform(Array.isArray(peaks) ? { peaks, perSecond: peaksPerSecond || 50 } : null)
    if (!Array.isArray(found.markersMs)) return
    const markersMs = found.markersMs.filter((beat) => beat <= projectDurationMs(project) + 30_000)
    session.silent((now) => {
      const known = now.audio.beats
      if (known?.sourceKey === sourceKey && known.markersMs.length > 0) return now
      return commit(now, { audio: { ...now.audio, beats: { bpm, sourceKey, markersMs } } })
    })
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: measured again for other audio
  useEffect(() => {
    let isOutdated = false
    setWaveform(null)
    const timer = setTimeout(() => {
      analyse(() => isOutdated).catch(() => {
        // The video is as good without.
      })
    }, RESTING_MS)
    return () => {
      isOutdated = true
      clearTimeout(timer)
    }
  }, [key])
  return waveform
}
