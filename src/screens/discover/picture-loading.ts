import { thumbnailSrcSet, thumbnailUrl } from '../../kit/thumbnail-url.ts'

/** How wide a card shows its slides. */
export const CARD_SIZES = '(max-width: 700px) 50vw, 320px'
/** The platform's pictures can take longer than a card may wait for them. */
const LOOKS_AFTER_MS = [4000, 12_000, 40_000]

/** Has the browser fetch a slide that may be next. */
export function preloadSlide(url: string): HTMLImageElement {
  const image = new Image()
  image.decoding = 'async'
  image.sizes = CARD_SIZES
  image.srcset = thumbnailSrcSet(url) ?? ''
  image.src = thumbnailUrl(url, 720)
  return image
}

/** Looks out of sight whether a missing slide has come; returns what ends that. */
export function watchForSlide(url: string, onCome: () => void): () => void {
  let timer = 0
  let ended = false
  function look([delay, ...later]: readonly number[]): void {
    if (ended || delay === undefined) return
    timer = window.setTimeout(() => {
      const image = preloadSlide(url)
      image.onload = () => ended || onCome()
      image.onerror = () => look(later)
    }, delay)
  }
  look(LOOKS_AFTER_MS)
  return () => {
    ended = true
    clearTimeout(timer)
  }
}
