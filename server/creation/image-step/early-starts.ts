import { AppError } from '../../../src/models/core/app-error.ts'
import {
  type CreationJob,
  isOpenCreation,
  type PreparedSlide,
} from '../../../src/models/creation/creation-job.ts'
import {
  earlyPicture,
  finishedPictures,
  type NativeImage,
  normalizeNativeImages,
} from '../../../src/models/creation/native-images.ts'
import { MAX_SLIDES, MIN_SLIDES } from '../../../src/models/drafts/slide-mapping.ts'
import type { StickerPlan } from '../../../src/models/remix/sticker-plan.ts'
import type { CreationFields, CreationRecords } from '../creation-records.ts'
import type { CreationServices } from '../creation-services.ts'
import type { RemixServices } from '../remix-services.ts'
import { drawPicture, templateReference } from './draw-picture.ts'
import type { ImportPicture } from './import-picture.ts'
import { isStale } from './job-claim.ts'
import type { Lane, Lanes } from './lanes.ts'

export type EarlySlide = Pick<
  PreparedSlide,
  'imagePrompt' | 'sourceIndex' | 'sourceSlide' | 'styleSourceIndex'
>

/** What an own version begins to draw while its texts are still being written. Nothing of it ever fails. */
export interface EarlyStarts {
  prefetchImages(request: { jobId: string; slides: readonly EarlySlide[] }): void
  prefetchStickers(request: {
    jobId: string
    plan: StickerPlan
    slides: readonly { sourceIndex?: number | null; design?: object | null }[]
  }): void
}

interface EarlyStartsOptions {
  services: CreationServices
  remix: RemixServices
  records: CreationRecords
  lanes: Lanes
  importPicture: ImportPicture
}

export function createEarlyStarts(options: EarlyStartsOptions): EarlyStarts {
  const { services, records, lanes, importPicture } = options

  /** Only the creation that comes next: two of them would share the provider's patience. */
  function findStartable(jobId: string): CreationJob | null {
    const job = records.find(jobId)
    const isFree = !records
      .list()
      .some((other) => other.status === 'running' && !isStale(other, records.now()))
    const isStartable = job && isFree && isOpenCreation(job) && !job.drawingCutOff
    // An AI that couldn't read the wishes mostly writes nothing either, and reads them in the next try.
    if (job?.remixInstructions?.source === 'fallback') return null
    return isStartable && !lanes.find(jobId)?.hasBegun ? job : null
  }

  const isWanted = (jobId: string, lane: Lane) =>
    lane.mayAsk && !lane.controller.signal.aborted && isOpenCreation(records.find(jobId))

  async function drawEarly(
    job: CreationJob,
    slides: readonly EarlySlide[],
    index: number,
    lane: Lane,
  ): Promise<NativeImage> {
    const { id: jobId, workspaceId } = job
    const { length: count } = slides
    const slide = slides[index]!
    const stored = finishedPictures(job, slides)[index]
    if (stored && (await services.media.has(stored.assetURL.slice('/media/'.length)))) return stored
    const { signal } = lane.controller
    const referencePath = await templateReference(services, job, slide)
    const picture = await drawPicture(services, {
      job,
      index,
      prompt: slide.imagePrompt ?? '',
      referencePath,
      limiter: lane.limiter,
      signal,
      isWanted: () => isWanted(jobId, lane),
      records,
    })
    const origin = { jobId, workspaceId, index, slide, referencePath }
    const made = await importPicture(picture, origin, (image) => {
      const current = records.find(jobId)
      if (!current || current.status === 'cancelled') throw new AppError('Der Auftrag wurde beendet.')
      const images = normalizeNativeImages(current.nativeImages, count)
      images[index] ??= earlyPicture(image, slide)
      const nativeImages = images.filter(Boolean)
      const text = `Bild ${nativeImages.length} von ${count} ist fertig (Slide ${index + 1}).`
      const fields = { nativeImages, imageCount: nativeImages.length, imageTotal: count }
      // Where the texts have failed meanwhile, the next try finds what was paid for.
      if (!records.write(jobId, text, fields)) records.note(jobId, fields)
    })
    return earlyPicture(made, slide)
  }

  return {
    prefetchImages({ jobId, slides }) {
      const job = findStartable(jobId)
      const count = slides.length
      if (!job || count < MIN_SLIDES || count > MAX_SLIDES) return
      const lane = lanes.open(jobId)
      slides.forEach((_slide, index) => {
        // Whoever tries again may have chosen another provider: only pictures count that are there, or on their way.
        const earlier = lane.earlyImages.get(index)?.catch(() => null)
        const draw = async () => (await earlier) ?? drawEarly(job, slides, index, lane)
        // The run makes what is missing. What was declined would be declined again, and may cost as much.
        const image = draw().catch((error) => {
          if (services.imagePool.isDeclined(error)) throw error
          return null
        })
        image.catch(() => {})
        lane.earlyImages.set(index, image)
      })
    },

    prefetchStickers({ jobId, plan, slides }) {
      const job = findStartable(jobId)
      if (!job) return
      const earlier = lanes.find(jobId)
      // What an earlier try has drawn is on the creation, and what is still being drawn comes.
      if (earlier?.earlyImages.size === 0 && !earlier.stickers?.inflight) lanes.drop(jobId)
      const lane = lanes.withStickers(job, plan)
      const { stickers, limiter, controller } = lane
      if (!stickers) return
      stickers.reopen()
      const { signal } = controller
      const context = {
        job,
        workspaceId: job.workspaceId,
        slides,
        signal,
        canWrite: () => isOpenCreation(records.find(jobId)),
        // Where the texts have failed meanwhile, the next try finds what was paid for.
        write(text: string, fields: CreationFields) {
          if (!records.write(jobId, text, fields)) records.note(jobId, fields)
        },
      }
      const shapes = stickers.takeLocal()
      const total = stickers.plan?.items.length ?? 0
      records.write(
        jobId,
        stickers.remaining + shapes.length > 0
          ? `${total} Sticker aus der Vorlage werden neu gestaltet.`
          : 'Sticker aus der Vorlage sind bereits gespeichert.',
        { stickerTotal: total, remixStickers: stickers.record() },
      )
      for (const shape of shapes) void stickers.run(shape, context)
      const drawInTurn = async () => {
        while (isWanted(jobId, lane)) {
          const sticker = stickers.claim({ prefetch: true })
          if (!sticker) return
          await stickers.run(sticker, context)
        }
      }
      const workers = Math.max(1, Math.min(limiter.limit, stickers.remaining))
      for (let count = 0; count < workers; count++) void drawInTurn()
    },
  }
}
