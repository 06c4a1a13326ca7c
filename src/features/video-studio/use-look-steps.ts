import { useState } from 'react'
import { joinSlide } from '../../models/drafts/join-slide.ts'
import type { Slide, TextLook } from '../../models/slide/slide-types.ts'
import { slideTikTokLook } from '../../models/slide/text-looks.ts'
import type { ProjectSession, ProjectState } from './project-autosave.ts'

interface LookStep {
  /** How many steps the film had then. */
  filmSteps: number
  slideKey: string
  before: Slide
  after: Slide
}

/**
 * A slide with a look on all its texts, or without one. The editor knows what a look has replaced, wherever it was
 * chosen.
 */
export type WithLook = (slides: readonly Slide[], index: number, look: TextLook | null) => Slide

interface LookSteps {
  session: ProjectSession
  film: Pick<ProjectState, 'present' | 'steps' | 'canUndo' | 'canRedo'>
  slides: readonly Slide[]
  setSlides: (change: (slides: Slide[]) => Slide[]) => void
  withLook: WithLook
}

/**
 * The studio also changes how texts look on the slides themselves: its "Undo" takes back what was done last, and its
 * "Redo" brings it back in the same turn.
 */
export function useLookSteps({ session, film, slides, setSlides, withLook }: LookSteps) {
  const [looks, setLooks] = useState<readonly LookStep[]>([])
  const [undone, setUndone] = useState<readonly LookStep[]>([])
  const { shots } = film.present
  const last = looks.at(-1)
  const isLookLast = last !== undefined && (last.filmSteps >= film.steps || !film.canUndo)
  const next = undone.at(-1)
  const isLookNext = next !== undefined && (next.filmSteps <= film.steps || !film.canRedo)

  /** A look replaces font, colour and alignment: taking it off brings them back, as in the editor. */
  const withoutLook = (slideKey: string | undefined, slide: Slide): Slide | null => {
    const steps = looks.filter((step) => step.slideKey === slideKey)
    const [first, latest] = [steps[0], steps.at(-1)]
    if (!first || !latest || slideTikTokLook(first.before) !== null) return null
    return joinSlide({ base: latest.after, mine: first.before, theirs: slide }, 'undo') as Slide
  }

  const turn = ({ slideKey }: LookStep, base: Slide, mine: Slide) => {
    const index = shots.find((shot) => shot.slideKey === slideKey)?.slideIndex
    if (index === undefined) return
    setSlides((current) =>
      current.with(index, joinSlide({ base, mine, theirs: current[index] }, 'undo') as Slide),
    )
  }
  return {
    canUndo: isLookLast || film.canUndo,
    canRedo: isLookNext || film.canRedo,
    /** Whatever is changed anew leaves nothing to be done again. */
    change(film: Parameters<ProjectSession['change']>[0]): void {
      setUndone([])
      session.change(film)
    },
    setLook(index: number, look: TextLook | null): void {
      const slideKey = shots.find(({ slideIndex }) => slideIndex === index)?.slideKey
      const before = slides[index]
      if (!before) return
      const after = (look ? null : withoutLook(slideKey, before)) ?? withLook(slides, index, look)
      if (slideKey) setLooks([...looks, { filmSteps: film.steps, slideKey, before, after }])
      setUndone([])
      setSlides((current) => current.with(index, after))
    },
    undo(): void {
      if (!isLookLast) {
        session.undo()
        return
      }
      setLooks(looks.slice(0, -1))
      setUndone([...undone, last])
      turn(last, last.after, last.before)
    },
    redo(): void {
      if (!isLookNext) {
        session.redo()
        return
      }
      setUndone(undone.slice(0, -1))
      setLooks([...looks, next])
      turn(next, next.before, next.after)
    },
  }
}
