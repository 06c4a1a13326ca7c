import { expect, test } from 'vitest'
import { aSlide } from '../../../tests/support/video-projects.ts'
import { projectFromSlides, reconcileWithSlides } from '../video/project-reconcile.ts'
import { createSlideKeys } from './slide-keys.ts'
import { recordSlideVersion, restoredSlide, slideVersionsFor } from './slide-versions.ts'

test('a time from the film makes no version, and stays with its scene when an earlier one is restored', () => {
  const keys = createSlideKeys()
  const [first, before] = [aSlide({ title: 'Licht aus' }), aSlide({ title: 'Handy weg' })]
  const timed = [first, before].map((slide) => ({ ...slide, videoDurationSeconds: 7 }))
  const now = { ...timed[1]!, title: 'Kalt duschen' }
  const versions = () => slideVersionsFor('draft', keys.follow([timed[0]!, now])[1]!, now)
  recordSlideVersion('draft', [first, before], keys)
  const [, key] = keys.follow(timed)
  expect(slideVersionsFor('draft', key!, timed[1]!)).toEqual([])

  const film = projectFromSlides([timed[0]!, now])
  const restored = [timed[0]!, restoredSlide(versions()[0]!, now)]
  expect(restored[1]?.title).toBe('Handy weg')
  expect(reconcileWithSlides(film, restored).shots).toMatchObject(film.shots.map(({ id }) => ({ id })))
})
