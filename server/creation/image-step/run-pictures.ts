import { basename, join } from 'node:path'
import { type ImageLimit, isImageLimitError } from '../../../src/models/ai/image-limit.ts'
import { AppError } from '../../../src/models/core/app-error.ts'
import type { CreationJob, PreparedSlide } from '../../../src/models/creation/creation-job.ts'
import { type NativeImage, normalizeNativeImages } from '../../../src/models/creation/native-images.ts'
import { creatorIdentityAnchor } from '../../../src/models/creator/art-direction.ts'
import { hasOwnIdea, pictureOrder, type ShownSlide } from '../../../src/models/creator/picture-scene.ts'
import type { CreationFields, CreationRecords, CreationRun } from '../creation-records.ts'
import type { CreationServices } from '../creation-services.ts'
import { drawPicture, shortReason, templateReference } from './draw-picture.ts'
import type { ImportPicture } from './import-picture.ts'
import type { Lane } from './lanes.ts'

/** What kept pictures from being made. */
interface Trouble {
  /** The allowance is used up. */
  limit: ImageLimit | null
  /** No picture can be made at all: a key that is wrong, a model that is gone, a full disk. */
  refusal: { error: unknown } | null
  /** Why one of the failed pictures will never be made. */
  declined: { error: unknown } | null
  failures: { index: number; error: string }[]
}

export interface RunPictures {
  /** By the place of the slide, with gaps where one is missing. */
  readonly images: readonly (NativeImage | undefined)[]
  readonly trouble: Readonly<Trouble>
  /** Resolves when nothing is drawn any more. What goes wrong is in `trouble`. */
  drawAll(): Promise<void>
  /** Whether the picture of a slide is still to come. */
  isOwed(index: number): boolean
}

interface RunPicturesOptions {
  services: CreationServices
  records: CreationRecords
  importPicture: ImportPicture
  job: CreationJob
  held: CreationRun
  lane: Lane
  /** Those that were finished before. */
  images: (NativeImage | undefined)[]
  /** The places whose pictures the slideshow needs. */
  wanted: ReadonlySet<number>
  /** Asked before each picture: its slide may be gone by now. */
  isAwaited: (index: number) => boolean
  /** Its slide as the slideshow shows it by now; undefined where there is none yet. */
  slideOf: (index: number) => ShownSlide | undefined
  signal: AbortSignal
  /** The next picture of the same worker waits for it. */
  onPicture: (index: number) => Promise<void>
}

/** So many failures with no picture in between, and no other is asked for: each may cost money. */
const MOST_IN_VAIN = 8

const taken = (message: string) => new AppError(message)

/** Draws the pictures and stickers that a prepared creation still lacks. */
export function createRunPictures(options: RunPicturesOptions): RunPictures {
  const { services, records, importPicture, job, held, lane, images, wanted } = options
  const { isAwaited, slideOf, signal, onPicture } = options
  const slides = job.preparation?.slides ?? []
  const count = slides.length
  const trouble: Trouble = { limit: null, refusal: null, declined: null, failures: [] }
  const mayGoOn = () => !signal.aborted && !trouble.limit && !trouble.refusal
  const drawing = new Set<number>()
  let inVain = 0
  /** Their pictures come even when no others are asked for any more. */
  const asked = new Set<number>()

  // Who appears again is drawn after their first picture. One that is neither there nor wanted can't be that.
  const cast = slides.map((slide, index) => (images[index] || wanted.has(index) ? slide : {}))
  let anchor = creatorIdentityAnchor(job, cast)

  const noteRunning = (index: number) => (change: 1 | -1) => {
    if (change === 1) drawing.add(index)
    else drawing.delete(index)
    records.touch(held, { imagesRunning: drawing.size })
  }

  /** Notes a picture on the creation, next to those that others have stored. */
  function keep(index: number, image: NativeImage): void {
    const stored = normalizeNativeImages(records.find(held.id)?.nativeImages, count)
    stored.forEach((other, place) => {
      images[place] ??= other
    })
    const nativeImages = images.with(index, image).filter(Boolean)
    const text = `Bild ${nativeImages.length} von ${count} ist fertig (Slide ${index + 1}).`
    const fields = { imageCount: nativeImages.length, imageTotal: count, imagesRunning: drawing.size }
    if (records.writeOwned(held, text, { ...fields, nativeImages })) return
    throw taken('Der native Auftrag wurde während des Imports übernommen.')
  }

  async function referenceFor(slide: PreparedSlide, index: number): Promise<string | undefined> {
    const showsCast = slide.visual?.motif === 'everyday-person'
    if (anchor >= 0 && index !== anchor && showsCast) {
      const first = images[anchor]
      if (!first) {
        throw new AppError('Das Referenzbild der Figuren fehlt. Gesicherte Bilder bleiben erhalten.')
      }
      return join(services.core.data, 'media', basename(first.assetURL))
    }
    const drawsAfter = job.preparation?.sourceReferenceImages === true
    return drawsAfter ? templateReference(services, job, slide) : undefined
  }

  async function draw(slide: PreparedSlide, index: number): Promise<void> {
    if (!records.owns(held)) throw taken('Der native Auftrag wurde vor der Bildgenerierung übernommen.')
    asked.add(index)
    const now = slideOf(index) ?? slide
    const referencePath = hasOwnIdea(slide, now) ? undefined : await referenceFor(slide, index)
    const picture = await drawPicture(services, {
      job,
      index,
      prompt: pictureOrder(slide, now),
      referencePath,
      limiter: lane.limiter,
      signal,
      isWanted: () => records.owns(held),
      onRunning: noteRunning(index),
      onRetry: (text) => records.writeOwned(held, text),
      records,
    })
    if (!records.owns(held)) throw taken('Der native Auftrag wurde vor dem Import übernommen.')
    const origin = { jobId: held.id, workspaceId: job.workspaceId, index, slide, referencePath }
    // Only now: where the disk refuses it, its file is gone, too.
    images[index] = await importPicture(picture, origin, (image) => keep(index, image))
    inVain = 0
  }

  const hasFailed = (index: number) => trouble.failures.some((failure) => failure.index === index)
  const isMissing = (index: number) =>
    Boolean(slides[index]?.imagePrompt) && !images[index] && wanted.has(index)

  /** Takes the picture that was begun while the texts were written. False when there is none. */
  async function adoptEarly(index: number): Promise<boolean> {
    const early = await lane.earlyImages.get(index)
    if (!early) return false
    images[index] ??= early
    inVain = 0
    await onPicture(index)
    return true
  }

  async function makeImage(index: number): Promise<void> {
    const slide = slides[index]
    if (!slide || !isMissing(index) || (await adoptEarly(index)) || !mayGoOn()) return
    await draw(slide, index)
    await onPicture(index)
  }

  /** What a failed picture means for the others. Those that were asked for are paid for, and still come. */
  function fail(index: number, error: unknown): void {
    const found = isImageLimitError(error)
    const { isDeclined, isRetryable } = services.imagePool
    if (found.limited) {
      trouble.limit ??= found
    } else if (records.owns(held) && (isDeclined(error) || isRetryable(error, signal))) {
      if (isDeclined(error)) trouble.declined ??= { error }
      trouble.failures.push({ index, error: shortReason(error) })
      const text = `Bild ${index + 1} konnte nicht erstellt werden; die anderen Bilder laufen weiter.`
      records.writeOwned(held, text)
      if (++inVain >= MOST_IN_VAIN) trouble.refusal ??= { error }
    } else {
      trouble.refusal ??= { error }
    }
    if (!mayGoOn()) lane.mayAsk = false
  }

  const stickerContext = {
    job,
    workspaceId: job.workspaceId,
    slides,
    signal,
    canWrite: () => records.owns(held),
    write: (text: string, fields: CreationFields) => void records.writeOwned(held, text, fields),
  }

  async function drawInTurn(places: Iterable<number>): Promise<void> {
    for (const index of places) {
      if (!mayGoOn()) return
      if (isAwaited(index) && !hasFailed(index)) await makeImage(index).catch((error) => fail(index, error))
    }
    while (mayGoOn()) {
      const sticker = lane.stickers?.claim()
      if (!sticker) return
      await lane.stickers?.run(sticker, stickerContext)
    }
  }

  async function drawDeck(): Promise<void> {
    const { limiter, stickers } = lane
    const shapes = stickers?.takeLocal() ?? []
    if (stickers) {
      const isOpen = stickers.remaining + stickers.inflight + shapes.length > 0
      const text = isOpen
        ? `${stickers.plan?.items.length ?? 0} Sticker aus der Vorlage werden neu gestaltet.`
        : 'Sticker aus der Vorlage sind bereits gespeichert.'
      records.writeOwned(held, text, { remixStickers: stickers.record() })
    }
    while (anchor >= 0 && isMissing(anchor)) {
      const first = anchor
      records.writeOwned(held, 'Das erste Figurenbild entsteht als gemeinsame Referenz.')
      await makeImage(first).catch((error) => {
        const found = isImageLimitError(error)
        if (found.limited) trouble.limit = found
        else if (services.imagePool.isDeclined(error)) fail(first, error)
        else trouble.refusal = { error }
      })
      // The others are drawn after it.
      if (!mayGoOn()) return
      if (!hasFailed(first)) break
      // The next one shows who they are.
      cast[first] = {}
      anchor = creatorIdentityAnchor(job, cast)
    }
    const places = slides.keys()
    const tasks = count + (stickers?.remaining ?? 0)
    const workers = Array.from({ length: Math.max(1, Math.min(limiter.limit, tasks)) }, () =>
      drawInTurn(places),
    )
    await Promise.all([...shapes.map((shape) => stickers?.run(shape, stickerContext)), ...workers])
    // Slides that were taken out and have come back.
    await drawInTurn([...slides.keys()].filter((index) => isMissing(index) && !hasFailed(index)))
    if (signal.aborted) return
    // When no more were asked for, some of these have not been looked for yet.
    for (const index of lane.earlyImages.keys()) {
      if (isMissing(index) && !hasFailed(index)) await adoptEarly(index).catch((error) => fail(index, error))
    }
    await stickers?.drain()
  }

  return {
    images,
    trouble,
    drawAll: () =>
      drawDeck().catch((error) => {
        trouble.refusal ??= { error }
      }),
    isOwed(index) {
      const isAsked = asked.has(index) || lane.earlyImages.has(index)
      return isMissing(index) && !hasFailed(index) && (mayGoOn() || isAsked)
    },
  }
}
