import { isFiniteNumber } from '../core/numbers.ts'
import { STARTER_PHOTOS_AVAILABLE, STARTER_STICKERS_AVAILABLE } from './available-pictures.ts'
import type { StarterLanguage, StarterTemplate } from './starter-types.ts'

/** In the interface's static files; thumbnails lie in `thumbs` beside the photos. */
export const STARTER_IMAGE_DIR = 'ui/starter'
export const STARTER_STICKER_DIR = `${STARTER_IMAGE_DIR}/stickers`

/** File names, as a list or a set. */
export type FileNames = Iterable<string>

const photosAvailable: ReadonlySet<string> = new Set(STARTER_PHOTOS_AVAILABLE)
const stickersAvailable: ReadonlySet<string> = new Set(STARTER_STICKERS_AVAILABLE)

function hasAll(wanted: readonly string[], available: FileNames): boolean {
  const names = new Set(available)
  return wanted.every((name) => names.has(name))
}

/** The photos that a template shows now: its newer ones as soon as every one of them is there. */
export function starterPhotos(
  { photos, next }: Pick<StarterTemplate, 'photos' | 'next'>,
  available: FileNames = photosAvailable,
): readonly string[] {
  if (next?.length && hasAll(next, available)) return next
  return Array.isArray(photos) ? photos : []
}

/** Positions beyond the list's ends go round. */
export function photoAt(photos: readonly string[], position: number): string | null {
  const count = photos.length
  return count > 0 ? photos[((position % count) + count) % count]! : null
}

export function starterImageFile(template: StarterTemplate, slideIndex = 0): string | null {
  const photo = template.slides[slideIndex]?.photo
  const position = isFiniteNumber(photo) && Number.isInteger(photo) ? photo : slideIndex
  return photoAt(starterPhotos(template), position)
}

export function starterImageUrl(file?: string | null, { thumb = false }: { thumb?: boolean } = {}): string {
  return file ? `/${STARTER_IMAGE_DIR}/${thumb ? 'thumbs/' : ''}${file}` : ''
}

/** The finished picture of a template's first slide, which scripts/draw-starter-covers.ts draws. */
export function starterCoverUrl(id: string, language: StarterLanguage): string {
  return `/${STARTER_IMAGE_DIR}/covers/${id}-${language}.webp`
}

export function stickerFile(name: string): string {
  return `${name}.png`
}

export function starterStickerUrl(name?: string | null): string {
  return name ? `/${STARTER_STICKER_DIR}/${stickerFile(name)}` : ''
}

export function starterStickerNames({ slides }: Pick<StarterTemplate, 'slides'>): string[] {
  const items = slides.flatMap(({ layers }) => layers ?? [])
  return [...new Set(items.flatMap((item) => ('sticker' in item ? [item.sticker] : [])))].sort()
}

/** Whether the template shows its stickers. It never shows only some of them. */
export function starterStickersReady(
  template: Pick<StarterTemplate, 'slides'>,
  available: FileNames = stickersAvailable,
): boolean {
  const names = starterStickerNames(template)
  return names.length > 0 && hasAll(names.map(stickerFile), available)
}
