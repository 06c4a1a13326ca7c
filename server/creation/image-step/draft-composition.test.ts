import { expect, test } from 'vitest'
import type { CreationJob } from '../../../src/models/creation/creation-job.ts'
import { isTextRoleVisible } from '../../../src/models/slide/text-frames.ts'
import { composeSlides, withTexts } from './draft-composition.ts'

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

test('short words stand in the middle, above the longer text that they belong to', async () => {
  const frames = { titleX: 0.35, titleWidth: 0.2, titleY: 0.3, bodyX: 0.15, bodyWidth: 0.6, bodyY: 0.4 }
  const words = { title: 'Tee', body: 'Eine warme Lampe genügt, jeden Abend.' }
  const job = {
    preparation: { slides: [{ layers: [], design: { align: 'center', ...frames } }] },
    textSlides: [words],
  }
  const [slide] = await composeSlides({
    job: job as unknown as CreationJob,
    images: [],
    pending: new Set(),
    stickers: null,
    legible: async (slides) => [...slides],
    applyRemixStickers: (slides) => [...slides],
  })
  const { titleX = 0, titleWidth = 0, bodyX = 0, bodyWidth = 0 } = slide?.design ?? {}
  expect([titleX + titleWidth / 2, bodyX + bodyWidth / 2]).toEqual([
    expect.closeTo(0.45, 2),
    expect.closeTo(0.45, 2),
  ])
})
