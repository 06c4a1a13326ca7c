import { useState } from 'react'
import { joinSlide } from '../../models/drafts/join-slide.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import type { VideoProject } from '../../models/video/video-project.ts'

interface LookStep {
  /** How many steps of the film could be undone then. */
  filmSteps: number
  slideKey: string
  before: Slide
  after: Slide
}

interface LookSteps {
  project: VideoProject
  slides: readonly Slide[]
  filmSteps: number
  setSlides: (change: (slides: Slide[]) => Slide[]) => void
  undoFilm: () => void
}

/** The studio also changes how texts look on the slides themselves: its "Undo" takes back what was done last. */
export function useLookSteps({ project, slides, filmSteps, setSlides, undoFilm }: LookSteps) {
  const [looks, setLooks] = useState<readonly LookStep[]>([])
  const last = looks.at(-1)
  const isNext = last !== undefined && last.filmSteps >= filmSteps
  return {
    canUndo: isNext || filmSteps > 0,
    setSlide(index: number, after: Slide): void {
      const slideKey = project.shots.find(({ slideIndex }) => slideIndex === index)?.slideKey
      const before = slides[index]
      if (slideKey && before) setLooks([...looks, { filmSteps, slideKey, before, after }])
      setSlides((current) => current.with(index, after))
    },
    undo(): void {
      if (!isNext) {
        undoFilm()
        return
      }
      setLooks(looks.slice(0, -1))
      const index = project.shots.find(({ slideKey }) => slideKey === last.slideKey)?.slideIndex
      if (index === undefined) return
      const { after: base, before: mine } = last
      setSlides((current) =>
        current.with(index, joinSlide({ base, mine, theirs: current[index] }, 'undo') as Slide),
      )
    },
  }
}
