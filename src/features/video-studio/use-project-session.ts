import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react'
import { showToast } from '../../kit/toast-stack.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { openProjectSession, type ProjectSession, type ProjectState } from './project-autosave.ts'

/** The draft's video project while its studio is open. */
export function useProjectSession({
  draftId,
  slides,
  setSlides,
  saveDraft,
}: {
  draftId: string | null
  slides: readonly Slide[]
  setSlides: (slides: Slide[]) => void
  saveDraft: () => void
}): { session: ProjectSession; state: ProjectState } {
  const latest = useRef({ slides, setSlides, saveDraft })
  useLayoutEffect(() => {
    latest.current = { slides, setSlides, saveDraft }
  })
  const [session] = useState(() =>
    openProjectSession({
      draftId,
      slides: () => latest.current.slides,
      setSlides: (next) => latest.current.setSlides(next),
      saveDraft: () => latest.current.saveDraft(),
      notify: (message, tone) => showToast({ message, tone }),
    }),
  )
  useEffect(() => session.open(), [session])
  useEffect(() => session.setDraftId(draftId), [session, draftId])
  const state = useSyncExternalStore(session.subscribe, session.state)
  // Whoever edits the slides, here or in another window: the film never shows one that is gone.
  const present = session.onSlides(state.present, slides)
  return { session, state: { ...state, present } }
}
