import { basename } from 'node:path'
import { AppError } from '../../../src/models/core/app-error.ts'
import type { CreationJob } from '../../../src/models/creation/creation-job.ts'
import {
  finishedPictures,
  type NativeImage,
  normalizeNativeImages,
} from '../../../src/models/creation/native-images.ts'
import { MAX_SLIDES, MIN_SLIDES } from '../../../src/models/drafts/slide-mapping.ts'
import type { CreationRecords, CreationRun } from '../creation-records.ts'
import type { CreationServices } from '../creation-services.ts'
import type { RemixServices } from '../remix-services.ts'
import { createFirstPictures } from './first-pictures.ts'
import type { ImportPicture } from './import-picture.ts'
import type { Lanes } from './lanes.ts'
import type { LateImages } from './late-images.ts'
import { startPostCopy } from './run-copy.ts'
import { createRunDraft } from './run-draft.ts'
import { endOfRun } from './run-ending.ts'
import { createRunPictures } from './run-pictures.ts'
import { finishTexts } from './run-texts.ts'

export interface ImageRunOptions {
  services: CreationServices
  remix: RemixServices
  records: CreationRecords
  lanes: Lanes
  lateImages: LateImages
  importPicture: ImportPicture
  /** So long the first pictures may take until the slideshow is saved without the others. */
  earlyDraftMs: number
}

/** Makes the pictures of one prepared creation, and saves its slideshow as soon as that makes sense. */
export function createImageRun(options: ImageRunOptions) {
  const { services, remix, records, lanes, lateImages, importPicture, earlyDraftMs } = options

  return async function run(claimed: CreationJob & { token: string }, signal: AbortSignal): Promise<void> {
    const startedAt = performance.now()
    const { id, token, preparation } = claimed
    const held: CreationRun = { id, token }
    const count = preparation?.slides.length ?? 0
    if (count < MIN_SLIDES || count > MAX_SLIDES) {
      throw new AppError(
        `Vorbereitung enthält nicht ${MAX_SLIDES} oder weniger, sondern eine ungültige Slide-Anzahl.`,
      )
    }
    const images = await usableImages(claimed, services.media)
    // Those of an earlier plan show from now on, and stay when this run is stopped.
    const stored = normalizeNativeImages(records.find(id)?.nativeImages, count)
    const nativeImages = stored.map((image, place) => image ?? images[place]).filter(Boolean)
    records.touch(held, { nativeImages, imageCount: nativeImages.length })
    const lane = lanes.withStickers(claimed, preparation?.stickers)
    lane.hasBegun = true
    lane.stickers?.closePrefetch()

    // Ends with a cancellation or a text that fails.
    const failing = new AbortController()
    const working = AbortSignal.any([signal, failing.signal])
    working.addEventListener('abort', () => lane.controller.abort(), { once: true })

    const shared = { services, records, job: claimed, held }
    const draft = createRunDraft({ ...shared, remix, lateImages, stickers: lane.stickers })
    const pictures = createRunPictures({
      ...shared,
      importPicture,
      lane,
      images,
      wanted: draft.wanted,
      isAwaited: draft.awaits,
      slideOf: draft.slideOf,
      signal: working,
      async onPicture(index) {
        first.look()
        await draft.fill(images, [index])
      },
    })
    const first = createFirstPictures(earlyDraftMs, () => images.filter(Boolean).length)

    /** A refused picture costs only the pictures. Whoever lost the creation or stopped it stops here. */
    function throwIfOver(): void {
      if (signal.aborted) throw new AppError('Der native Bildschritt wurde abgebrochen.')
      if (!records.owns(held)) {
        throw new AppError('Der native Auftrag wurde von einer anderen Sitzung übernommen.')
      }
    }

    const { generate } = services
    const texts = finishTexts({ job: claimed, held, records, remix, generate, signal })
    // A text that fails needs no more pictures; those that are there stay.
    texts.catch(() => failing.abort())
    let areDrawn = false
    const drawn = pictures.drawAll().then(() => {
      areDrawn = true
    })
    try {
      await draft.fill(images)
      await texts
      if (!draft.id) {
        const postCopy = startPostCopy(services, { records, held })
        await Promise.race([drawn, first.reached])
        throwIfOver()
        await draft.save(pictures, { isEarly: !areDrawn, startedAt })
        if (draft.id) postCopy.saveFor(draft.id)
        // Those that came while it was being saved.
        await draft.fill(images)
      }
      await drawn
      throwIfOver()
      draft.addStickers()
      draft.settle()
      const job = records.find(id) ?? claimed
      const end = endOfRun({ job, pictures, draft: draft.read(), draftId: draft.id, at: records.now() })
      records.writeOwned(held, end.text, end.fields)
    } catch (error) {
      failing.abort()
      await drawn
      draft.settle()
      throw error
    } finally {
      first.end()
      lanes.drop(id)
    }
  }
}

/** The finished pictures whose files are still there. */
async function usableImages(
  job: CreationJob,
  media: CreationServices['media'],
): Promise<(NativeImage | undefined)[]> {
  const images = finishedPictures(job, job.preparation?.slides ?? [])
  return Promise.all(
    images.map(async (image) => {
      const isThere = /^\/media\/[\w.-]+$/.test(image?.assetURL ?? '')
      return image && isThere && (await media.has(basename(image.assetURL))) ? image : undefined
    }),
  )
}
