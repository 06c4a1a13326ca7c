import { AppError } from '../core/app-error.ts'
import { isRecord, type JsonRecord } from '../core/json.ts'
import { MAX_SLIDES } from '../drafts/slide-mapping.ts'

/** A finished picture of a creation. */
export interface NativeImage extends JsonRecord {
  /** The place of its slide, from 0. */
  index: number
  assetURL: string
  /** Of one that was drawn before its slide was written. */
  drawnFrom?: string
}

/** A picture of an earlier plan of the same slideshow, for the slide that asks for the same again. */
export interface SparePicture {
  drawnFrom: string
  image: NativeImage
}

interface Drawn {
  imagePrompt?: string
  sourceIndex?: number | null
  styleSourceIndex?: number
}

const drawnFrom = ({ imagePrompt, sourceIndex, styleSourceIndex }: Drawn) =>
  JSON.stringify([imagePrompt, sourceIndex ?? null, styleSourceIndex ?? null])

/** One that doesn't wait for its slide. The creation may stop before there is any. */
export const earlyPicture = (image: NativeImage, slide: Drawn): NativeImage => ({
  ...image,
  drawnFrom: drawnFrom(slide),
})

/** What was paid for, once the plan has changed. */
export function sparePictures(
  { nativeImages, sparePictures: earlier = [] }: { nativeImages?: unknown; sparePictures?: SparePicture[] },
  slides: readonly Drawn[],
): SparePicture[] {
  const made = normalizeNativeImages(nativeImages, MAX_SLIDES).flatMap((image, index) => {
    const slide = slides[index]
    // Its slide may say more of it than was known early, which is what the next early start asks for.
    const wishes = new Set([slide && drawnFrom(slide), image?.drawnFrom])
    return image ? [...wishes].flatMap((wish) => (wish ? [{ drawnFrom: wish, image }] : [])) : []
  })
  return [...made, ...earlier]
}

/** The finished pictures of these slides, those that an earlier plan had left included. */
export function finishedPictures(
  { nativeImages, sparePictures: spares = [] }: { nativeImages?: unknown; sparePictures?: SparePicture[] },
  slides: readonly Drawn[],
): (NativeImage | undefined)[] {
  const images = normalizeNativeImages(nativeImages, slides.length)
  const taken = new Set(images.map((image) => image?.assetURL))
  return images.map((image, index) => {
    if (image) return image
    const wanted = drawnFrom(slides[index]!)
    const spare = spares.find((each) => each.drawnFrom === wanted && !taken.has(each.image.assetURL))
    taken.add(spare?.image.assetURL)
    return spare && { ...spare.image, index }
  })
}

/** The finished pictures by the place of their slide, with gaps where one is missing. */
export function normalizeNativeImages(stored: unknown, slideCount: number): (NativeImage | undefined)[] {
  const images: (NativeImage | undefined)[] = Array.from({ length: slideCount })
  if (!Array.isArray(stored)) return images
  stored.forEach((entry: unknown, position) => {
    if (!isRecord(entry)) return
    // Earlier versions went by the position in the list.
    const index = Number.isInteger(entry.index) ? Number(entry.index) : position
    if (index < 0 || index >= slideCount || images[index]) {
      throw new AppError('Gespeicherte native Bilder enthalten doppelte oder ungültige Slide-Indizes.')
    }
    images[index] = { ...entry, index, assetURL: String(entry.assetURL ?? '') }
  })
  return images
}
