import { basename, join } from 'node:path'
import { type ImageLimit, isImageLimitError } from '../../../src/models/ai/image-limit.ts'
import { AppError, messageOf } from '../../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../../src/models/core/json.ts'
import type { CreationJob, PreparedSlide } from '../../../src/models/creation/creation-job.ts'
import { type NativeImage, normalizeNativeImages } from '../../../src/models/creation/native-images.ts'
import { creatorIdentityAnchor } from '../../../src/models/creator/art-direction.ts'
import { isFreeformIdea } from '../../../src/models/creator/creator-presentation.ts'
import { missingImageIndexes, pendingImageKey } from '../../../src/models/drafts/pending-images.ts'
import { MAX_SLIDES, MIN_SLIDES } from '../../../src/models/drafts/slide-mapping.ts'
import type { CreationFields, CreationRecords, CreationRun } from '../creation-records.ts'
import type { CreationServices } from '../creation-services.ts'
import type { RemixServices } from '../remix-services.ts'
import { composeSlides, draftFields, refuseOriginalImages } from './draft-composition.ts'
import { drawPicture, shortReason, templateReference } from './draw-picture.ts'
import type { ImportPicture } from './import-picture.ts'
import type { Lanes } from './lanes.ts'
import type { LateImages } from './late-images.ts'
import { startPostCopy } from './run-copy.ts'
import { finishTexts } from './run-texts.ts'

/** What kept pictures from being made. */
interface Trouble {
  /** The allowance is used up. */
  limit: ImageLimit | null
  /** The provider takes no pictures at all: a key that is wrong, a model that is gone. */
  refusal: { error: unknown } | null
  failures: { index: number; error: string }[]
}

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

const taken = (message: string) => new AppError(message)
const cancelled = () => new AppError('Der native Bildschritt wurde abgebrochen.')

/** Makes the pictures of one prepared creation, and saves its slideshow as soon as that makes sense. */
export function createImageRun(options: ImageRunOptions) {
  const { services, remix, records, lanes, lateImages, importPicture, earlyDraftMs } = options
  const { core, media, workspaceFor } = services
  const { store } = core

  return async function run(claimed: CreationJob & { token: string }, signal: AbortSignal): Promise<void> {
    const { id, token, workspaceId } = claimed
    const held: CreationRun = { id, token }
    const slides = claimed.preparation?.slides ?? []
    const count = slides.length
    if (count < MIN_SLIDES || count > MAX_SLIDES) {
      throw new AppError(
        `Vorbereitung enthält nicht ${MAX_SLIDES} oder weniger, sondern eine ungültige Slide-Anzahl.`,
      )
    }
    const darken = isFreeformIdea(claimed)
    const images = await usableImages(claimed)
    const plan = claimed.preparation?.stickers
    const lane = lanes.withStickers(claimed, plan)
    lane.hasBegun = true
    lane.stickers?.closePrefetch()

    // Ends with a cancellation or a text that fails.
    const work = new AbortController()
    const stopWork = () => work.abort()
    signal.addEventListener('abort', stopWork, { once: true })
    work.signal.addEventListener('abort', () => lane.controller.abort(), { once: true })

    const trouble: Trouble = { limit: null, refusal: null, failures: [] }
    const mayGoOn = () => !work.signal.aborted && !trouble.limit && !trouble.refusal
    const drawing = new Set<number>()
    /** Their pictures come even when no others are asked for any more. */
    const asked = new Set<number>()
    /** The slideshow that pictures go into from now on. */
    let draftId: string | null = null

    // One that somebody may have opened is filled, never made a second time.
    const earlier = lateImages.draftOf(claimed)
    let wanted = new Set(slides.keys())
    if (earlier) {
      wanted = new Set(lateImages.markOwed(earlier, claimed))
      draftId = earlier.id
    } else if (claimed.draftId) {
      records.touch(held, { draftId: null, earlyDraftAt: null })
    }

    const counted = () => images.filter(Boolean).length
    const progress = (): CreationFields => ({
      imageCount: counted(),
      imageTotal: count,
      imagesRunning: drawing.size,
    })
    const noteRunning = (index: number) => (change: 1 | -1) => {
      if (change === 1) drawing.add(index)
      else drawing.delete(index)
      records.touch(held, { imagesRunning: drawing.size })
    }

    async function fillLate(index: number): Promise<void> {
      const image = images[index]
      if (!draftId || !image) return
      await lateImages.fill({ draftId, key: pendingImageKey(id, index), url: image.assetURL, darken })
    }

    /** Notes a picture on the creation, next to those that others have stored. */
    function keep(index: number, image: NativeImage): void {
      const job = records.find(id)
      const stored = normalizeNativeImages(job?.nativeImages, count)
      stored.forEach((other, place) => {
        images[place] ??= other
      })
      images[index] = image
      const text = `Bild ${counted()} von ${count} ist fertig (Slide ${index + 1}).`
      const fields = { ...progress(), nativeImages: images.filter(Boolean) }
      if (records.writeOwned(held, text, fields)) return
      images[index] = undefined
      throw taken('Der native Auftrag wurde während des Imports übernommen.')
    }

    const anchor = creatorIdentityAnchor(claimed, slides)

    async function referenceFor(slide: PreparedSlide, index: number): Promise<string | undefined> {
      const showsCast = slide.visual?.motif === 'everyday-person'
      if (anchor >= 0 && index !== anchor && showsCast) {
        const cast = images[anchor]
        if (!cast) {
          throw new AppError('Das Referenzbild der Figuren fehlt. Gesicherte Bilder bleiben erhalten.')
        }
        return join(core.data, 'media', basename(cast.assetURL))
      }
      const drawsAfter = claimed.preparation?.sourceReferenceImages === true
      return drawsAfter ? templateReference(services, claimed, slide) : undefined
    }

    async function makeImage(index: number): Promise<void> {
      const slide = slides[index]
      if (!slide?.imagePrompt || images[index] || !wanted.has(index)) return
      const early = await lane.earlyImages.get(index)
      if (early && !images[index]) images[index] = early
      if (!images[index]) {
        if (!records.owns(held)) throw taken('Der native Auftrag wurde vor der Bildgenerierung übernommen.')
        asked.add(index)
        const referencePath = await referenceFor(slide, index)
        const picture = await drawPicture(services, {
          job: claimed,
          index,
          prompt: slide.imagePrompt,
          referencePath,
          limiter: lane.limiter,
          signal: work.signal,
          isWanted: () => records.owns(held),
          onRunning: noteRunning(index),
          onRetry: (text) => records.writeOwned(held, text),
          records,
        })
        if (!records.owns(held)) throw taken('Der native Auftrag wurde vor dem Import übernommen.')
        const origin = { jobId: id, workspaceId, index, slide, referencePath }
        await importPicture(picture, origin, (image) => keep(index, image))
      }
      imageDone()
      await fillLate(index)
    }

    /** What a failed picture means for the others. */
    function failImage(index: number, error: unknown): void {
      const found = isImageLimitError(error)
      if (found.limited) {
        trouble.limit ??= found
        lane.controller.abort()
      } else if (records.owns(held) && services.imagePool.isRetryable(error, work.signal)) {
        trouble.failures.push({ index, error: shortReason(error) })
        records.writeOwned(
          held,
          `Bild ${index + 1} konnte nicht erstellt werden; die anderen Bilder laufen weiter.`,
        )
      } else {
        // What was asked for already is paid for, and still comes.
        trouble.refusal ??= { error }
      }
    }

    const stickerContext = {
      job: claimed,
      workspaceId,
      slides,
      signal: work.signal,
      canWrite: () => records.owns(held),
      write: (text: string, fields: CreationFields) => void records.writeOwned(held, text, fields),
    }

    async function drawAll(): Promise<void> {
      const { limiter, stickers } = lane
      const shapes = stickers?.takeLocal() ?? []
      if (stickers) {
        const isOpen = stickers.remaining + stickers.inflight + shapes.length > 0
        records.writeOwned(
          held,
          isOpen
            ? `${stickers.plan?.items.length ?? 0} Sticker aus der Vorlage werden neu gestaltet.`
            : 'Sticker aus der Vorlage sind bereits gespeichert.',
          { remixStickers: stickers.record() },
        )
      }
      if (anchor >= 0 && wanted.has(anchor) && !images[anchor]) {
        records.writeOwned(held, 'Das erste Figurenbild entsteht als gemeinsame Referenz.')
        await makeImage(anchor).catch((error) => {
          const found = isImageLimitError(error)
          if (found.limited) trouble.limit = found
          else trouble.refusal = { error }
        })
        // The others are drawn after it.
        if (trouble.limit || trouble.refusal) return
      }
      const open = slides.keys()
      async function drawInTurn(): Promise<void> {
        for (const index of open) {
          if (!mayGoOn()) return
          await makeImage(index).catch((error) => failImage(index, error))
        }
        while (mayGoOn()) {
          const sticker = stickers?.claim()
          if (!sticker) return
          await stickers?.run(sticker, stickerContext)
        }
      }
      const tasks = count + (stickers?.remaining ?? 0)
      const workers = Array.from({ length: Math.max(1, Math.min(limiter.limit, tasks)) }, drawInTurn)
      await Promise.all([...shapes.map((shape) => stickers?.run(shape, stickerContext)), ...workers])
      if (!work.signal.aborted) await stickers?.drain()
    }

    // Called with every finished picture.
    let imageDone = () => {}

    /** Resolves when the first pictures have had their time, and at least one is there. */
    function firstPictures(): { reached: Promise<void>; end: () => void } {
      const { promise, resolve } = Promise.withResolvers<void>()
      const until = performance.now() + earlyDraftMs
      let timer: NodeJS.Timeout | undefined
      const look = () => {
        clearTimeout(timer)
        const left = until - performance.now()
        if (left > 0) timer = setTimeout(look, left + 1).unref()
        else if (counted() > 0) resolve()
      }
      imageDone = look
      look()
      return {
        reached: promise,
        end() {
          clearTimeout(timer)
          imageDone = () => {}
        },
      }
    }

    async function saveDraft(isEarly: boolean): Promise<void> {
      const start = performance.now()
      const job = records.find(id)
      if (!job || !records.owns(held))
        throw taken('Der native Auftrag wurde vor dem Entwurfsspeichern übernommen.')
      const failed = new Set(trouble.failures.map(({ index }) => index))
      const isOwed = (index: number) =>
        !images[index] && !failed.has(index) && (mayGoOn() || asked.has(index))
      const pending = new Set(isEarly ? [...slides.keys()].filter(isOwed) : [])
      const { legible } = services
      const { applyRemixStickers } = remix
      const { stickers } = lane
      const composed = await composeSlides({ job, images, pending, stickers, legible, applyRemixStickers })
      refuseOriginalImages(composed, store.get('post', job.sourceId ?? ''))
      const fields = draftFields(job, workspaceFor(workspaceId))
      // Together: a crash in between would leave a slideshow that its creation makes a second time.
      draftId = store.transaction(() => {
        const draft = services.saveDraft({ ...fields, slides: composed })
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
        if (!saved) throw taken('Der native Auftrag wurde nach dem Entwurfsspeichern übernommen.')
        return draft.id
      })
      const kind = isEarly ? 'early' : 'full'
      records.addTiming(id, { phase: 'draft', kind, ms: performance.now() - start, exit: 'ok' })
    }

    function finish(): void {
      const draft = lateImages.draftOf({ draftId })
      const { limit, refusal, failures } = trouble
      const hasGaps = limit !== null || refusal !== null || failures.length > 0
      const missing = hasGaps ? missingImageIndexes(draft?.slides) : []
      const shared: CreationFields = {
        phase: 'images',
        imageTotal: count,
        imagesRunning: 0,
        imagesPending: 0,
        draftId,
        token: null,
        error: null,
        nativeImages: images.filter(Boolean),
        ...(records.find(id)?.textGuard?.status === 'pending' && {
          textGuard: { status: 'skipped' },
          textGenerationStatus: 'complete',
        }),
      }
      if (missing.length === 0) {
        records.writeOwned(held, `${count} native Bilder und der Entwurf sind gespeichert.`, {
          ...shared,
          status: 'completed',
          nativeImageStatus: 'complete',
          imageCount: count,
          errorDetail: null,
          imageLimit: null,
        })
        return
      }
      const total = draft?.slides.length ?? count
      const there = total - missing.length
      const text = limit
        ? `Bild-Limit erreicht: Text und ${there} von ${total} Bildern sind gespeichert. Wähle Fotos für ${missing.length} Slide(s).`
        : `Text und ${there} von ${total} Bildern sind gespeichert. ${missing.length} Bild(er) konnten nicht erstellt werden: neu erzeugen oder Fotos wählen.`
      const reason: JsonRecord = limit ? { ...limit } : { reason: 'failed', failures }
      records.writeOwned(held, text, {
        ...shared,
        status: 'needsReview',
        nativeImageStatus: limit ? 'limit' : 'partial',
        imageCount: there,
        errorDetail: refusal && messageOf(refusal.error).slice(0, 500),
        imageLimit: { ...reason, missing, total, at: records.now() },
      })
    }

    /** A refused picture costs only the pictures. Whoever lost the creation or stopped it stops here. */
    function throwIfOver(): void {
      if (signal.aborted) throw cancelled()
      if (!records.owns(held)) throw taken('Der native Auftrag wurde von einer anderen Sitzung übernommen.')
    }

    const settleDraft = () => draftId && lateImages.clear(draftId, id)

    const { generate } = services
    const texts = finishTexts({ job: claimed, held, records, remix, generate, signal })
    // A text that fails needs no more pictures; those that are there stay.
    texts.catch(stopWork)
    let areDrawn = false
    const pictures = drawAll()
      .catch((error) => {
        trouble.refusal ??= { error }
      })
      .finally(() => {
        areDrawn = true
      })
    try {
      if (draftId) await Promise.all([...slides.keys()].map(fillLate))
      const gate = firstPictures()
      let postCopy: ReturnType<typeof startPostCopy> | undefined
      try {
        await texts
        if (!draftId) postCopy = startPostCopy(services, { records, held })
        if (!draftId) await Promise.race([pictures, gate.reached])
      } finally {
        gate.end()
      }
      if (!draftId) {
        throwIfOver()
        await saveDraft(!areDrawn)
        if (draftId) postCopy?.saveFor(draftId)
        // Those that came while it was being saved.
        await Promise.all([...slides.keys()].map(fillLate))
      }
      await pictures
      throwIfOver()
      if (draftId && lane.stickers) {
        const { plan: stickerPlan, state } = lane.stickers
        lateImages.change(draftId, (saved) => {
          if (saved.length !== count) return saved
          const decorated = remix.applyRemixStickers(saved, { plan: stickerPlan, results: state })
          const hasSticker = ({ id: layer }: { id: string }) => layer.startsWith('remix-sticker-')
          return saved.map((slide, index) =>
            slide.layers.some(hasSticker) ? slide : (decorated[index] ?? slide),
          )
        })
      }
      settleDraft()
      finish()
    } catch (error) {
      work.abort()
      await pictures
      settleDraft()
      throw error
    } finally {
      signal.removeEventListener('abort', stopWork)
      lanes.drop(id)
    }
  }

  /** The finished pictures whose files are still there. */
  async function usableImages({ nativeImages, preparation }: CreationJob) {
    const images = normalizeNativeImages(nativeImages, preparation?.slides.length ?? 0)
    return Promise.all(
      images.map(async (image) => {
        const isThere = /^\/media\/[\w.-]+$/.test(image?.assetURL ?? '')
        return image && isThere && (await media.has(basename(image.assetURL))) ? image : undefined
      }),
    )
  }
}
