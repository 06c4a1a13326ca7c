import { useSyncExternalStore } from 'react'
import { expect, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { aSlide } from '../../../tests/support/video-projects.ts'
import { rippleResize } from '../../models/video/timeline-operations.ts'
import { commit, projectDurationMs } from '../../models/video/video-project.ts'
import { openProjectSession } from './project-autosave.ts'
import { useAudioAnalysis } from './use-audio-analysis.ts'

test('the music is drawn to the end of a film that gets longer, and measured once where its start is dragged to', async () => {
  // As the service does: it hears no further than it is asked to.
  const asked = vi.spyOn(window, 'fetch').mockImplementation(async (_path, options) => {
    const { trackId, durationMs } = JSON.parse(String(options?.body))
    const everyMs = (gapMs: number) => Array.from({ length: durationMs / gapMs }, (_, index) => index * gapMs)
    const markersMs = everyMs(500)
    return Response.json({
      bpm: 120,
      markersMs,
      peaks: everyMs(20),
      peaksPerSecond: 50,
      sourceKey: `${trackId}:0`,
    })
  })
  const slides = [aSlide({ title: 'One' }), aSlide({ title: 'Two' })]
  const session = openProjectSession({ draftId: null, slides: () => slides, notify: () => {} })
  const startAt = (excerptStartMs: number) =>
    session.change((film) =>
      commit(film, { audio: { ...film.audio, music: { trackId: 'calm', excerptStartMs } } }),
    )
  startAt(0)
  const studio = await renderHook(() => {
    const { present } = useSyncExternalStore(session.subscribe, session.state)
    return { film: present, waveform: useAudioAnalysis(present, session) }
  })
  await expect.poll(() => studio.result.current.waveform).toBeTruthy()
  await studio.act(() =>
    session.change((film) => film.shots.reduce((longer, { id }) => rippleResize(longer, id, 15_000), film)),
  )
  const { film, waveform } = studio.result.current
  const filmMs = projectDurationMs(film)
  expect(filmMs).toBeGreaterThan(20_000)
  expect(waveform!.peaks.length * 20).toBeGreaterThanOrEqual(filmMs)
  expect(film.audio.beats?.markersMs.at(-1)).toBeGreaterThan(filmMs - 1000)

  asked.mockClear()
  for (const ms of [500, 1000, 1500]) await studio.act(() => startAt(ms))
  await expect.poll(() => studio.result.current.waveform).toBeTruthy()
  expect(asked).toHaveBeenCalledOnce()
})
