import { starterCoverSlide } from '../../models/starter/starter-gallery.ts'
import { starterImageUrl } from '../../models/starter/starter-pictures.ts'
import { releaseCanvas } from '../../render/canvas.ts'
import { drawSlide } from '../../render/slide-renderer.ts'
import { queueThumbnailRender } from '../../render/thumbnail-queue.ts'

export interface StarterCoverChoice {
  id: string
  language: string
  brand: string
}

/** 432 x 540 pixels: sharp at the width of a card. */
const SCALE = 0.4

const covers = new Map<string, Promise<string>>()
const addresses = new Map<string, string>()
let latest: Promise<unknown> = Promise.resolve()

export function coverKey({ id, language, brand }: StarterCoverChoice): string {
  return [id, language, brand].join('|')
}

/** For a page that opens again: what is drawn already shows at once. */
export function drawnCover(key: string): string | undefined {
  return addresses.get(key)
}

/** The address of a template's drawn first slide, drawn once; empty when that fails. */
export function starterCover(choice: StarterCoverChoice): Promise<string> {
  const key = coverKey(choice)
  const known = covers.get(key)
  if (known) return known
  // One after the other, so that the slideshows on the same page get their turn.
  const cover = latest
    .then(() => queueThumbnailRender(() => drawCover(choice)))
    .catch(() => '')
    .then((address) => {
      addresses.set(key, address)
      return address
    })
  latest = cover
  covers.set(key, cover)
  return cover
}

async function drawCover({ id, language, brand }: StarterCoverChoice): Promise<string> {
  const imageFor = (file: string) => starterImageUrl(file, { thumb: true })
  const slide = starterCoverSlide(id, language, { brand, imageFor })
  if (!slide) return ''
  const canvas = new OffscreenCanvas(1, 1)
  try {
    await drawSlide(canvas, slide, 0, 2, 'photo', '', '', 'en', { scale: SCALE })
    return URL.createObjectURL(await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.88 }))
  } finally {
    releaseCanvas(canvas)
  }
}
