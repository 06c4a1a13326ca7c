import { expect, test } from 'vitest'
import type { CreationJob } from '../../../src/models/creation/creation-job.ts'
import { isTextRoleVisible } from '../../../src/models/slide/text-frames.ts'
import { withTexts } from './draft-composition.ts'

test('what is written for a slide shows, also where its template had a photo alone', () => {
  const photoAlone = { title: '', body: '', layers: [], design: { titleVisible: false, bodyVisible: false } }
  const texts = [
    { title: 'Kerzen gießen', body: '' },
    { title: 'Docht kürzen', body: 'Vor jedem Anzünden.' },
  ]
  // Whoever describes a photo without words may also call them transparent.
  const seenThrough = { ...photoAlone, design: { ...photoAlone.design, titleOpacity: 0, bodyOpacity: 0 } }
  const job = { preparation: { slides: [photoAlone, seenThrough] }, textSlides: texts }
  const shown = withTexts(job as unknown as CreationJob).map((slide) =>
    (['title', 'body'] as const).filter((role) => isTextRoleVisible(slide, role)),
  )
  expect(shown).toEqual([['title'], ['title', 'body']])
})
