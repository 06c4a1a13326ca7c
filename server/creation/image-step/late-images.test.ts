import { expect, test } from 'vitest'
import type { CreationJob } from '../../../src/models/creation/creation-job.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import type { Slide } from '../../../src/models/slide/slide-types.ts'
import { openDocumentStore } from '../../core/document-store.ts'
import type { CreationRecords } from '../creation-records.ts'
import type { CreationServices } from '../creation-services.ts'
import type { RemixServices, StickerLane } from '../remix-services.ts'
import { createLateImages } from './late-images.ts'
import { createRunDraft } from './run-draft.ts'

test.each([
  { of: 'an idea', scenes: ['a window', 'a cup', 'a door'] },
  // Each is drawn after its own original, with the same words.
  { of: 'an own version', scenes: Array<string>(3).fill('the attached photo'), originals: [0, 1, 2] },
])(
  'a late picture of $of reaches its slide, though an editor that knew nothing of it has saved the slideshow',
  async ({ scenes, originals = [] }) => {
    const store = openDocumentStore({ file: ':memory:' })
    const now = () => '2026-03-02T08:00:00.000Z'
    const { draftOf, markOwed, fill } = createLateImages({
      core: { store, now } as CreationServices['core'],
      legible: async (slides) => [...slides],
    })
    const slides = scenes.map((imagePrompt, place) => ({
      title: `Schritt ${place}`,
      imagePrompt,
      image: place === 0 ? '/media/window.png' : '',
      sourceIndex: originals[place],
    }))
    const job = { id: 'job', draftId: 'draft', preparation: { slides } } as unknown as CreationJob
    const read = () => draftOf(job) as Draft
    const save = (changed: object[]) => store.put('draft', { id: 'draft', slides: changed as Slide[] })
    save(slides)
    expect(markOwed(read(), job)).toEqual([1, 2])

    // Its person has taken the first picture away, and moved the others.
    save([{ ...slides[2], title: 'Von mir' }, { ...slides[0], image: '' }, slides[1]!])
    await fill({ draftId: 'draft', job, place: 2, url: '/media/door.png', darken: false, isOwed: true })
    await fill({ draftId: 'draft', job, place: 0, url: '/media/window.png', darken: false, isOwed: false })

    expect(read().slides.map(({ title, image }) => [title, image])).toEqual([
      ['Von mir', '/media/door.png'],
      ['Schritt 0', ''],
      ['Schritt 1', ''],
    ])
  },
)

test('a late sticker reaches its slide, wherever that was moved meanwhile', () => {
  const store = openDocumentStore({ file: ':memory:' })
  const core = { store, now: () => '2026-03-02T08:00:00.000Z' }
  const services = { core } as CreationServices
  const slides = [0, 1].map((sourceIndex) => ({ sourceIndex, image: '/media/cup.png', layers: [] }))
  const job = { id: 'job', draftId: 'draft', preparation: { slides } } as unknown as CreationJob
  store.put('draft', { id: 'draft', slides: slides.toReversed() })
  const plan = { placements: [{ key: 'cup', slide: 0 }] }
  const applyRemixStickers = (shown: readonly Slide[], { plan: { placements } }: { plan: typeof plan }) =>
    shown.map((slide, index) =>
      placements.some((each) => each.slide === index)
        ? { ...slide, layers: [{ id: 'remix-sticker-1' }] }
        : slide,
    )
  const draft = createRunDraft({
    ...{ services, job, lateImages: createLateImages(services), held: { id: 'job', token: 'run' } },
    records: {} as CreationRecords,
    remix: { applyRemixStickers } as unknown as RemixServices,
    stickers: { plan, state: { items: { cup: { status: 'done' } } } } as unknown as StickerLane,
  })

  draft.addStickers()

  expect(draft.read()?.slides.map(({ sourceIndex, layers }) => [sourceIndex, layers.length])).toEqual([
    [1, 0],
    [0, 1],
  ])
})
