import { isColor } from '../slide/colors.ts'
import type { SlideDesign } from '../slide/slide-types.ts'

// The three colours of the style tab.

export const STYLE_DEFAULT_BACKGROUND = '#192922'

export type StyleColor = 'background' | 'text' | 'accent'

/** The colours as they are drawn. */
export function styleTabColors(design: SlideDesign | null = {}): Record<StyleColor, string> {
  const { background, ink, bodyColor, titleColor, accent } = design ?? {}
  const drawnInk = isColor(ink) ? ink : '#ffffff'
  return {
    background: isColor(background) ? background : STYLE_DEFAULT_BACKGROUND,
    text: isColor(bodyColor) ? bodyColor : drawnInk,
    accent: [titleColor, accent].find(isColor) ?? drawnInk,
  }
}

/** What a new colour changes, so that the slide follows the field that was used. */
export function styleColorPatch(
  which: string,
  color: unknown,
  design: SlideDesign | null = {},
): SlideDesign | null {
  if (!isColor(color)) return null
  switch (which) {
    case 'background':
      return { background: color }
    case 'text':
      return { ink: color, ...(isColor(design?.bodyColor) && { bodyColor: color }) }
    case 'accent':
      return { accent: color, ...(isColor(design?.titleColor) && { titleColor: color }) }
    default:
      return null
  }
}
