import { AppError } from '../../../src/models/core/app-error.ts'
import { deepEqual } from '../../../src/models/core/deep-values.ts'
import { oneLine } from '../../../src/models/core/text.ts'
import { isOpenCreation } from '../../../src/models/creation/creation-job.ts'
import { normalizeNativeImages } from '../../../src/models/creation/native-images.ts'
import { isFreeformIdea } from '../../../src/models/creator/creator-presentation.ts'
import { hasOwnIdea, pictureOrder } from '../../../src/models/creator/picture-scene.ts'
import { changeTime } from '../../../src/models/drafts/change-time.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import { pendingImageKey } from '../../../src/models/drafts/pending-images.ts'
import { placeInDraft } from '../../../src/models/remix/deck-texts.ts'
import { showPhoto } from '../../../src/models/slide/photo-crop.ts'
import type { Slide } from '../../../src/models/slide/slide-types.ts'
import { mainWords } from '../../../src/models/slide/slide-words.ts'
import type { CreationRecords } from '../creation-records.ts'
import type { CreationServices } from '../creation-services.ts'
import { drawPicture, templateReference } from './draw-picture.ts'
import type { ImportPicture } from './import-picture.ts'

export type RegenerateImage = (request: {
  jobId: string
  /** The place of the slide, from 0. */
  index: number
  hint: string
  signal?: AbortSignal
}) => Promise<{ url: string; draft: Draft | null; draftUpdated: boolean }>

interface RegenerationOptions {
  services: CreationServices
  records: CreationRecords
  importPicture: ImportPicture
}

const atOnce = 2

export interface Regeneration {
  regenerateImage: RegenerateImage
  /** Whether the picture of this slide of a slideshow is being made anew, or any. */
  isRegenerating: (draftId: string, slide?: number) => boolean
  /** Its person goes on without them: they come among the brand's pictures alone. */
  leavePictures: (draftId: string) => void
}

/** Makes the picture of one slide anew, once its creation has ended. */
export function createRegeneration({ services, records, importPicture }: RegenerationOptions): Regeneration {
  const { store } = services.core
  const limiter = services.imagePool.createLimiter(atOnce)
  /** The slides whose pictures are on their way. */
  const drawing = new Map<string, { draftId: string; place: number; isLeft: boolean }>()

  const regenerateImage: RegenerateImage = async ({ jobId, index, hint, signal }) => {
    const job = records.find(jobId)
    if (!job?.draftId || isOpenCreation(job)) {
      throw new AppError('Der Entwurf ist noch nicht fertig.', { status: 409 })
    }
    const slides = job.preparation?.slides ?? []
    const slide = slides[index]
    const { draftId } = job
    /** The slide as the slideshow shows it by now. */
    const findShown = () => {
      const draft = store.get<Draft>('draft', draftId)
      const place = draft && !draft.trashedAt ? placeInDraft(draft.slides, job, index) : -1
      return draft && place >= 0 ? { draft, place, image: draft.slides[place]?.image } : null
    }
    const before = findShown()
    if (!slide || !before) throw new AppError('Diese Slide gibt es nicht.', { status: 400 })
    const key = pendingImageKey(jobId, index)
    const { place } = before
    if (drawing.has(key) || services.isDrawingFor(draftId, place)) {
      throw new AppError('Dieses Bild wird schon neu erzeugt.', { status: 409 })
    }
    const order = { draftId, place, isLeft: false }
    drawing.set(key, order)
    try {
      const drawsAfter = job.preparation?.sourceReferenceImages === true
      const direction = oneLine(hint).slice(0, 300)
      const { slides: deck } = before.draft
      const { imagePrompt } = deck[before.place] ?? slide
      const now = { ...mainWords(deck[before.place] ?? slide, deck), imagePrompt }
      const referencePath =
        drawsAfter && !hasOwnIdea(slide, now) ? await templateReference(services, job, slide) : undefined
      const prompt = [
        pictureOrder(slide, now),
        'A new take: clearly different from the previous image (other moment, angle or light).',
        direction && `Direction from the user: ${direction}.`,
      ]
      const picture = await drawPicture(services, {
        job,
        index,
        prompt: prompt.filter(Boolean).join(' '),
        referencePath,
        limiter,
        signal,
        isWanted: () => true,
      })
      const origin = { jobId, workspaceId: job.workspaceId, index, slide, referencePath }
      const { assetURL: url } = await importPicture(picture, origin, (image) => {
        const current = records.find(jobId)
        if (!current) throw new AppError('Remix nicht gefunden.', { status: 404 })
        const images = normalizeNativeImages(current.nativeImages, slides.length)
        images[index] = { ...image, regeneratedAt: records.now() }
        const nativeImages = images.filter(Boolean)
        store.put('adaptation-job', { ...current, nativeImages, updatedAt: records.now() })
      })
      const withPicture = (old: Slide) => showPhoto({ ...old, image: url })
      const asked = before.draft.slides[before.place]!
      // Dark letters that suited the bright picture before would vanish on a dark one.
      const darken = isFreeformIdea(job)
      const [readable] = await services.legible([withPicture(asked)], { darken }).catch(() => [])
      const shown = findShown()
      // Whoever chose another picture meanwhile, or none, keeps that.
      if (!shown || order.isLeft || (shown.image || '') !== (before.image || '')) {
        return { url, draft: store.get<Draft>('draft', draftId), draftUpdated: false }
      }
      const { draft, place } = shown
      const current = draft.slides[place]!
      const pictured = readable && deepEqual(current, asked) ? readable : withPicture(current)
      const saved = store.put('draft', {
        ...draft,
        slides: draft.slides.with(place, pictured),
        updatedAt: changeTime(records.now(), draft.updatedAt),
      })
      return { url, draft: saved, draftUpdated: true }
    } finally {
      drawing.delete(key)
    }
  }

  return {
    regenerateImage,
    isRegenerating: (draftId, slide) =>
      [...drawing.values()].some(
        (made) => made.draftId === draftId && (slide === undefined || made.place === slide),
      ),
    leavePictures(draftId) {
      for (const order of drawing.values()) if (order.draftId === draftId) order.isLeft = true
    },
  }
}
