import { repairNativeTypography } from './design-contract.ts'
import type { Slide, SlideDesign } from './slide-types.ts'

// A slide without a design takes its looks from the colour theme of its slideshow.

export interface ThemeColors {
  bg: string
  ink: string
  muted: string
  accent: string
}

const PAPER: ThemeColors = { bg: '#f3efe7', ink: '#202923', muted: '#6b756d', accent: '#b3c0a3' }
const BLUE: ThemeColors = { bg: '#365cf5', ink: '#ffffff', muted: '#dbe2ff', accent: '#a7baff' }
const DARK: ThemeColors = { bg: '#192922', ink: '#f2f0e9', muted: '#a9b9ae', accent: '#b6c9a8' }

export const themeColors = (theme: string): ThemeColors =>
  theme === 'blue' ? BLUE : theme === 'dark' ? DARK : PAPER

/** Of all words on a slide of the photo theme. */
export const PHOTO_INK = '#fffdf5'
const PHOTO_LOOK: SlideDesign = {
  ink: PHOTO_INK,
  titleColor: PHOTO_INK,
  bodyColor: PHOTO_INK,
  overlay: 'medium',
  brandPlacement: 'none',
  titleFontSize: 75,
}

interface ThemedDeck {
  slides: readonly Slide[]
  theme: string
  /** The background for all slides. */
  image: string
}

/** The slides with designs that look as their theme does, for slideshows that have another one. */
export function designedSlides({ slides, theme, image: background }: ThemedDeck): Slide[] {
  return slides.map((slide, index) => {
    if (slide.design) return slide
    const image = slide.image || background
    const { ink, muted } = themeColors(theme)
    // Photos lie under a dark ground, but for those of the light theme.
    const { bg } = themeColors(image && theme !== 'paper' ? 'dark' : theme)
    const design: SlideDesign = {
      background: bg,
      ink: muted,
      imagePlacement: image ? 'full' : 'none',
      overlay: 'strong',
      brandPlacement: 'top-left',
      titleFontStyle: 'classic',
      titleColor: ink,
      titleFontSize: index === 0 ? 92 : 79,
      titleX: 0.08,
      titleY: 0.23,
      titleWidth: 0.82,
      titleHeight: 0.16,
      bodyFontStyle: 'classic',
      bodyColor: muted,
      bodyFontSize: 35,
      bodyX: 0.08,
      bodyY: 0.42,
      bodyWidth: 0.82,
      bodyHeight: 0.3,
      ...(image && theme === 'photo' ? PHOTO_LOOK : {}),
      ...repairNativeTypography(slide.nativeTypography),
    }
    return { ...slide, image, design }
  })
}
