import type { Slide, SlideLayer, TextLook } from '../slide/slide-types.ts'
import { applyTikTokLookToSlide } from '../slide/text-looks.ts'
import { layerOf } from './slide-elements.ts'

/** The same look for all texts of a slide. */
export function setSlideLook(
  slide: Slide,
  { look, boxColor }: { look: TextLook | null; boxColor?: string },
): Slide {
  return withOwnStrengths(slide, applyTikTokLookToSlide(slide, look, { boxColor }))
}

/** A strength means something else for every look: another look begins with its usual one. */
export function withOwnStrengths(before: Slide, after: Slide): Slide {
  const changed = (['title', 'body'] as const).filter(
    (role) => before.design?.[`${role}TextLook`] !== after.design?.[`${role}TextLook`],
  )
  const design = after.design && { ...after.design }
  for (const role of changed) delete design?.[`${role}LookAmount`]
  const layers = after.layers.map((layer): SlideLayer => {
    const earlier = layerOf(before, layer.id)
    if (layer.type !== 'text' || earlier?.type !== 'text' || earlier.look === layer.look) return layer
    const { lookAmount: _, ...rest } = layer
    return rest
  })
  return { ...after, design: changed.length > 0 ? design : after.design, layers }
}
