import { useState, useSyncExternalStore } from 'react'
import { expect, test } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { aSlide } from '../../../tests/support/video-projects.ts'
import { rippleResize } from '../../models/video/timeline-operations.ts'
import { openProjectSession } from './project-autosave.ts'
import { useLookSteps } from './use-look-steps.ts'

test('"Undo" takes back what was done last, also after a long evening', async () => {
  const design = { titleFontStyle: 'serif', titleColor: '#ffffff' } as const
  const boxed = { titleTextLook: 'tiktok-box', titleColor: '#000000' } as const
  const yellow = { ...boxed, titleBoxColor: '#ffd84d', titleLookAmount: 0.4 }
  const first = [
    aSlide({ title: 'One', design }),
    aSlide({ title: 'Two', design: boxed }),
    aSlide({ title: 'Three', design: yellow }),
  ]
  const groundAt = () => ({ theme: 'photo', lightBehind: () => null })
  const session = openProjectSession({ draftId: null, slides: () => first, notify: () => {} })
  const studio = await renderHook(() => {
    const [slides, setSlides] = useState(first)
    const film = useSyncExternalStore(session.subscribe, session.state)
    return { slides, film, steps: useLookSteps({ session, film, slides, setSlides, groundAt }) }
  })
  const now = () => studio.result.current
  const lengthen = () =>
    studio.act(() =>
      now().steps.change((film) => rippleResize(film, film.shots[0]!.id, film.shots[0]!.durationMs + 10)),
    )
  const seen = () => [now().film.present.shots[0]?.durationMs, now().slides[0]?.design]

  for (let step = 0; step < 100; step++) await lengthen()
  const before = seen()
  await studio.act(() => now().steps.setLook(0, 'tiktok-box'))
  const changed = seen()
  // Back to a text without a look: in its own colour, not in the black letters of the box.
  await studio.act(() => now().steps.setLook(0, null))
  expect(seen()).toEqual(before)
  await studio.act(() => now().steps.undo())
  expect(seen()).toEqual(changed)
  await lengthen()
  await studio.act(() => now().steps.undo())
  expect(seen()).toEqual(changed)
  await studio.act(() => now().steps.undo())
  expect(seen()).toEqual(before)
  // A box that came with the slideshow leaves no black letters on a dark ground, either.
  await studio.act(() => now().steps.setLook(1, null))
  expect(now().slides[1]?.design).toEqual({ titleColor: '#ffffff' })
  // A bar has the colour of the box, and its own strength, as in the editor.
  await studio.act(() => now().steps.setLook(2, 'tiktok-bar'))
  const { titleBoxColor, titleLookAmount = 1 } = now().slides[2]?.design ?? {}
  expect([titleBoxColor, titleLookAmount]).toEqual(['#ffd84d', 1])
})
