import {
  creatorPresentationDesign,
  creatorPresentationPlacement,
  creatorPresentationVisual,
} from '../../models/creator/creator-presentation.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { applySourceTextLook, type SourceTextLook } from '../../models/slide/source-text-look.ts'

const POSITIONS: Readonly<Record<string, 'upper' | 'lower'>> = {
  top: 'upper',
  upper: 'upper',
  bottom: 'lower',
  lower: 'lower',
}

interface SampleOptions {
  /** Where the original has its text. */
  textZone?: unknown
  /** How the original writes. */
  look?: SourceTextLook | null
}

/** A text as a slide, before there is one. */
export function remixSampleSlide(
  { title, body, image }: Pick<Slide, 'title' | 'body' | 'image'>,
  index: number,
  { textZone, look }: SampleOptions = {},
): Slide {
  const textPosition = POSITIONS[String(textZone)] ?? 'center'
  const visual = creatorPresentationVisual({
    textPosition,
    titleFontStyle: 'editorial',
    bodyFontStyle: 'inter',
  })
  const plain = creatorPresentationDesign(visual, index === 0 ? { titleFontSize: 72 } : null)
  const { design } = creatorPresentationPlacement(
    { title, body, design: applySourceTextLook(plain, look) },
    { textPosition, ...(look && { gap: 0.03 }) },
  )
  return { title, body, image, imagePrompt: '', design, layers: [] }
}
