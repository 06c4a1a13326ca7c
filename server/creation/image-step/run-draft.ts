import { AppError } from '../../../src/models/core/app-error.ts'
import type { CreationJob } from '../../../src/models/creation/creation-job.ts'
import { isFreeformIdea } from '../../../src/models/creator/creator-presentation.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import { pendingImageKey } from '../../../src/models/drafts/pending-images.ts'
import { placeInDraft } from '../../../src/models/remix/deck-texts.ts'
import type { Slide } from '../../../src/models/slide/slide-types.ts'
import type { CreationRecords, CreationRun } from '../creation-records.ts'
import type { CreationServices } from '../creation-services.ts'
import type { RemixServices, StickerLane } from '../remix-services.ts'
import { automationTag, composeSlides, draftFields, refuseOriginalImages } from './draft-composition.ts'
import type { LateImages } from './late-images.ts'
import type { RunPictures } from './run-pictures.ts'

/** The slideshow that a run saves once and fills from then on, while somebody may be editing it. */
export interface RunDraft {
  /** Null until it is saved. */
  readonly id: string | null
  /** The places whose pictures it needs. */
  readonly wanted: ReadonlySet<number>
  /** While it is edited, slides are taken out, come back, or get photos of their own. */
  awaits(place: number): boolean
  /** The slide that waits for this picture, as it is by now. */
  slideOf(place: number): Slide | undefined
  /** Null also for one in the trash. */
  read(): Draft | null
  save(pictures: RunPictures, options: { isEarly: boolean; startedAt: number }): Promise<void>
  /** Puts finished pictures into the slides that wait for them: all, or those that have just come. */
  fill(images: RunPictures['images'], places?: Iterable<number>): Promise<void>
  /** Adds the stickers that were finished after it was saved. */
  addStickers(): void
  /** Nothing is owed any more. */
  settle(): void
}

interface RunDraftOptions {
  services: CreationServices
  remix: RemixServices
  records: CreationRecords
  lateImages: LateImages
  job: CreationJob
  held: CreationRun
  stickers: StickerLane | null
}

export function createRunDraft(options: RunDraftOptions): RunDraft {
  const { services, remix, records, lateImages, job: claimed, held, stickers } = options
  const { store } = services.core
  const count = claimed.preparation?.slides.length ?? 0
  const places = Array.from({ length: count }, (_, place) => place)
  const darken = isFreeformIdea(claimed)

  // One that somebody may have opened is filled, never made a second time.
  const earlier = lateImages.draftOf(claimed)
  const wanted = new Set(earlier ? lateImages.markOwed(earlier, claimed) : places)
  let id = earlier?.id ?? null
  if (!earlier && claimed.draftId) records.touch(held, { draftId: null, earlyDraftAt: null })
  const read = () => lateImages.draftOf({ draftId: id })
  const finishedStickers = () => new Set(Object.keys(stickers?.state.items ?? {}))
  /** Whoever took one of these off its slide doesn't want it back. After an open decision all are there. */
  let laidStickers = earlier && claimed.imageLimit ? finishedStickers() : new Set<string>()
  /** Of one that was stopped, nobody knows which of them it has shown. */
  const knowsLaid = !earlier || Boolean(claimed.imageLimit)

  return {
    get id() {
      return id
    },
    wanted,
    awaits: (place) => id === null || lateImages.isAwaited(id, claimed, place),
    read,
    slideOf: (place) =>
      read()?.slides.find(({ imagePending }) => imagePending === pendingImageKey(claimed.id, place)),

    async save(pictures, { isEarly, startedAt }) {
      const job = records.find(held.id)
      if (!job || !records.owns(held)) {
        throw new AppError('Der native Auftrag wurde vor dem Entwurfsspeichern übernommen.')
      }
      const pending = new Set(isEarly ? places.filter(pictures.isOwed) : [])
      const { images } = pictures
      const { legible } = services
      const { applyRemixStickers } = remix
      // Others may be finished meanwhile, and are laid on afterwards.
      const finished = stickers && { plan: stickers.plan, state: { items: { ...stickers.state.items } } }
      laidStickers = finishedStickers()
      const composition = { job, images, pending, stickers: finished, legible, applyRemixStickers }
      const slides = await composeSlides(composition)
      refuseOriginalImages(slides, store.get('post', job.sourceId ?? ''))
      const fields = draftFields(job, services.workspaceFor(job.workspaceId))
      // Together: a crash in between would leave a slideshow that its creation makes a second time.
      id = store.transaction(() => {
        const plain = services.saveDraft({ ...fields, slides })
        const draft = job.automation ? store.put('draft', { ...plain, ...automationTag(job) }) : plain
        const imagesPending = draft.slides.filter(({ imagePending }) => imagePending).length
        const text = isEarly
          ? `Entwurf ist gespeichert; ${imagesPending} Bild(er) werden noch erstellt und erscheinen im Editor.`
          : 'Entwurf ist gespeichert; die bearbeitbare Version ist bereit.'
        const saved = records.writeOwned(held, text, {
          draftId: draft.id,
          phase: 'images',
          imagesPending,
          ...(isEarly && { earlyDraftAt: records.now() }),
        })
        if (!saved) throw new AppError('Der native Auftrag wurde nach dem Entwurfsspeichern übernommen.')
        return draft.id
      })
      const kind = isEarly ? 'early' : 'full'
      records.addTiming(held.id, { phase: 'draft', kind, ms: performance.now() - startedAt, exit: 'ok' })
    },

    async fill(images, chosen = places) {
      const draftId = id
      if (!draftId) return
      const isNew = chosen !== places
      const filling = Array.from(chosen, async (place) => {
        const url = images[place]?.assetURL
        const isOwed = isNew || (earlier !== null && wanted.has(place))
        if (url) await lateImages.fill({ draftId, job: claimed, place, url, darken, isOwed })
      })
      await Promise.all(filling)
    },

    addStickers() {
      if (!id || !stickers) return
      const { plan, state } = stickers
      const late = Object.entries(state.items).filter(([key]) => !laidStickers.has(key))
      if (late.length === 0) return
      const results = { items: Object.fromEntries(late) }
      lateImages.change(id, (saved) => {
        if (saved.length !== count) return saved
        const placements = plan?.placements.map((placement) => ({
          ...placement,
          slide: placeInDraft(saved, claimed, placement.slide),
        }))
        const decorated = remix.applyRemixStickers(saved, { plan: { ...plan, placements }, results })
        const hasSticker = ({ id: layer }: { id: string }) => layer.startsWith('remix-sticker-')
        return saved.map((slide, index) =>
          !knowsLaid && slide.layers.some(hasSticker) ? slide : (decorated[index] ?? slide),
        )
      })
    },

    settle() {
      if (id) lateImages.clear(id, held.id)
    },
  }
}
