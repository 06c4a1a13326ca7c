import { useEffect, useState } from 'react'
import type { Playhead } from './playhead.ts'
import type { ChoicePreview } from './studio-context.ts'

const PAUSE_MS = 400

/** Shows a choice in the video while the pointer rests on it, and puts the playhead back afterwards. */
export function useChoicePreview(playhead: Playhead, stop: () => void) {
  const [shown, setShown] = useState<{ choice: ChoicePreview; startedAt: number } | null>(null)
  const choice = shown?.choice

  useEffect(() => {
    if (choice?.from === undefined) return
    const { from, lengthMs = 0 } = choice
    const resting = playhead.ms
    const began = performance.now()
    let frame = requestAnimationFrame(function tick(now) {
      frame = requestAnimationFrame(tick)
      playhead.set(Math.round(from + (Math.max(0, now - began) % (lengthMs + PAUSE_MS))))
    })
    return () => {
      cancelAnimationFrame(frame)
      playhead.set(resting)
    }
  }, [choice, playhead])

  return {
    choice: choice ?? null,
    /** Where the playhead rests while a choice plays; the panels stay with the slide there. */
    restingMs: shown?.startedAt ?? null,
    preview(next: ChoicePreview | null) {
      if (next?.from !== undefined) stop()
      setShown((before) => next && { choice: next, startedAt: before?.startedAt ?? playhead.ms })
    },
  }
}
