import { AppError } from '../core/app-error.ts'
import { MAX_SLIDES } from '../drafts/slide-mapping.ts'
import type { Slide } from '../slide/slide-types.ts'

export interface GeneratedSlide {
  title: string
  body: string
  [field: string]: unknown
}

function isComplete(generated: unknown, expected: number): generated is GeneratedSlide[] {
  return (
    Array.isArray(generated) &&
    generated.length > 0 &&
    generated.length <= MAX_SLIDES &&
    (expected === 0 || generated.length === expected) &&
    generated.every((slide) => typeof slide?.title === 'string' && typeof slide.body === 'string')
  )
}

/**
 * Puts new texts into the deck. `before` is the deck that was sent away: what has been edited since then
 * stays.
 */
export function mergeRewrittenSlides(before: Slide[], now: Slide[], generated: unknown): Slide[] {
  if (!isComplete(generated, before.length)) {
    throw new AppError('Die neuen Texte sind unvollständig. Dein Entwurf bleibt erhalten.')
  }
  if (before.length === 0) return now.length > 0 ? now : (generated as unknown as Slide[])
  // A slide came or went meanwhile: the texts can't be matched any more.
  if (now.length !== before.length) return now
  return now.map((slide, index) => {
    const [sent, written] = [before[index]!, generated[index]!]
    return {
      ...written,
      ...slide,
      title: slide.title === sent.title ? written.title : slide.title,
      body: slide.body === sent.body ? written.body : slide.body,
    }
  })
}
