import { inkOnPhoto, isDarkInk, relativeLuminance } from '../design-check/contrast.ts'
import type { LuminanceSample } from '../slide/contrast-sampling.ts'
import type { Frame, Slide, SlideDesign } from '../slide/slide-types.ts'
import { isBoxedLook } from '../slide/text-looks.ts'
import { elementBox, isBaseId, layerOf, patchLayer } from './slide-elements.ts'

export const isWhite = (color: unknown) => typeof color === 'string' && /^#(fff|ffffff)$/i.test(color)

/** A text that loses its look may not stay white on white. */
export function readableColor(design: SlideDesign | null): string {
  const { ink, background } = design ?? {}
  if (ink && !isWhite(ink)) return ink
  const channels = /^#(..)(..)(..)$/
    .exec(background ?? '')
    ?.slice(1)
    .map((hex) => Number.parseInt(hex, 16))
  const [red = 0, green = 0, blue = 0] = channels ?? []
  return (299 * red + 587 * green + 114 * blue) / 1000 > 185 ? '#20214e' : '#ffffff'
}

/** Where no picture shows, a designed slide has a ground of its own, whatever the theme. */
export const isBare = ({ design, image }: Slide) =>
  design !== null && (image === '' || design.imagePlacement === 'none')

export interface SlideGround {
  theme: string
  /** How light the picture behind a place is, as far as that is known. */
  lightBehind: (place: Frame) => LuminanceSample | null
}

/** In which colour words can be read at a place of the slide, without a look that helps them. */
export function wordColor(slide: Slide, place: Frame, { theme, lightBehind }: SlideGround): string {
  if (isBare(slide)) return readableColor(slide.design)
  const light = slide.design && lightBehind(place)
  const themeInk = theme === 'dark' || theme === 'blue' ? '#ffffff' : '#20214e'
  return light ? inkOnPhoto(light, slide.design?.ink) : (slide.design?.ink ?? themeInk)
}

function letters(slide: Slide, id: string): { look?: unknown; color?: string } {
  const { design } = slide
  if (isBaseId(id)) return { look: design?.[`${id}TextLook`], color: design?.[`${id}Color`] }
  const layer = layerOf(slide, id)
  return layer?.type === 'text' ? layer : {}
}

/** The black letters of a box stay only where they can be read without it. */
export function withoutBox(before: Slide, after: Slide, id: string, ground: SlideGround): Slide {
  const [was, now] = [letters(before, id), letters(after, id)]
  const isOfBox = isBoxedLook(was.look) && !now.look && now.color === was.color
  const place = elementBox(after, id)
  const isDark = (color: unknown) => isDarkInk(relativeLuminance(color))
  if (!place || !isOfBox || !isDark(now.color)) return after
  const color = wordColor(after, place, ground)
  if (isDark(color)) return after
  if (!isBaseId(id)) return patchLayer(after, id, { color })
  return { ...after, design: { ...after.design, [`${id}Color`]: color } }
}
