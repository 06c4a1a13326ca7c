import { useState, useSyncExternalStore } from 'react'
import { expect, test } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { aSlide } from '../../../tests/support/video-projects.ts'
import { setSlideLook } from '../../models/editor/slide-look.ts'
import { rippleResize } from '../../models/video/timeline-operations.ts'
import { openProjectSession } from './project-autosave.ts'
import { useLookSteps, type WithLook } from './use-look-steps.ts'

test('"Undo" takes back what was done last, also after a long evening', async () => {
  const design = { titleFontStyle: 'serif', titleColor: '#ffffff' } as const
  const first = [aSlide({ title: 'One', design }), aSlide({ title: 'Two', design })]
  const withLook: WithLook = (slides, index, look) => setSlideLook(slides[index]!, { look })
  const session = openProjectSession({ draftId: null, slides: () => first, notify: () => {} })
  const studio = await renderHook(() => {
    const [slides, setSlides] = useState(first)
    const film = useSyncExternalStore(session.subscribe, session.state)
    return { slides, film, steps: useLookSteps({ session, film, slides, setSlides, withLook }) }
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
})
