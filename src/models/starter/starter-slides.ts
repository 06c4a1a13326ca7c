import { deepEqual } from '../core/deep-values.ts'
import { roundTo } from '../core/numbers.ts'
import { slideTextItems } from '../design-check/text-items.ts'
import { inLanguage } from '../slide/hyphenation.ts'
import { notesHeader } from '../slide/notes-header.ts'
import type { Slide, SlideDesign, SlideLayer } from '../slide/slide-types.ts'
import { countWords, READABLE_SLIDE_WORDS } from '../slide/text-budget.ts'
import { isTextRoleVisible, normalizedTextFrames, validateTextFrames } from '../slide/text-frames.ts'
import { fitDesignToSafeArea, withWholeColumns } from '../slide/text-placement.ts'
import { withBalancedLines } from './balanced-lines.ts'
import { withBodyUnderTitle } from './body-under-title.ts'
import { withCoverTitle } from './cover-title.ts'
import { type SlideDesignOptions, starterSlideDesign } from './starter-design.ts'
import { STARTER_FORMATS } from './starter-formats.ts'
import {
  photoAt,
  starterImageFile,
  starterImageUrl,
  starterPhotos,
  starterStickersReady,
  starterStickerUrl,
} from './starter-pictures.ts'
import { fillBrand, starterBrandName, starterLanguage } from './starter-texts.ts'
import type { StarterLanguage, StarterLayerItem, StarterTemplate } from './starter-types.ts'

/** The address that slides show for a picture; empty when it is not to be had. */
export type PictureAddress = (name: string, slideIndex: number) => string

export interface SlideLayersOptions extends Pick<SlideDesignOptions, 'stickersAvailable'> {
  imageFor?: PictureAddress
  stickerFor?: PictureAddress
}

/** The extra elements of one slide. An element whose picture is not to be had is left out. */
export function starterSlideLayers(
  template: StarterTemplate,
  slideIndex: number,
  language: unknown,
  brandName: string,
  {
    imageFor = (file) => starterImageUrl(file),
    stickerFor = starterStickerUrl,
    stickersAvailable,
  }: SlideLayersOptions = {},
): SlideLayer[] {
  const textLanguage = starterLanguage(language)
  const items = template.slides[slideIndex]?.layers
  if (!items) {
    return template.look === 'notes'
      ? notesHeader({ maker: 'starter', number: slideIndex + 1, language: textLanguage, color: '#7d5d00' })
      : []
  }
  const { textScale = 1 } = template
  const showsStickers = starterStickersReady(template, stickersAvailable)

  const build = (item: StarterLayerItem, id: string): SlideLayer | null => {
    const { withStickers, withoutStickers, ...rest } = item
    if (showsStickers ? withoutStickers : withStickers) return null
    if ('sticker' in rest) {
      const { sticker, ...frame } = rest
      const src = showsStickers ? stickerFor(sticker, slideIndex) : ''
      return src ? { id, ...frame, src } : null
    }
    if ('photo' in rest) {
      const { photo, ...frame } = rest
      const file = photoAt(starterPhotos(template), photo)
      const src = file ? imageFor(file, slideIndex) : ''
      return src ? { id, ...frame, src } : null
    }
    if (rest.type !== 'text') return { id, ...rest }
    const { text, fixedSize, ...style } = rest
    const scale = fixedSize ? 1 : textScale
    return {
      id,
      ...style,
      text: fillBrand(typeof text === 'string' ? text : text[textLanguage], brandName),
      ...(scale !== 1 && {
        size: Math.round(style.size * scale),
        height: Math.min(roundTo(style.height * scale, 3), 1 - style.y),
      }),
    }
  }
  return items
    .map((item, index) => build(item, `starter-${template.id}-${slideIndex + 1}-${index + 1}`))
    .filter((layer) => layer !== null)
}

export interface StarterSlidesOptions extends SlideLayersOptions {
  brand?: string
  /** Off when the frames will carry other texts later. */
  fitText?: boolean
}

/** A recipe or a letter is meant to be that long: the slide's own words are what it is measured by. */
function withOwnLength(slide: Slide): Slide {
  const words = slideTextItems(slide).reduce((sum, { text }) => sum + countWords(text), 0)
  return words > READABLE_SLIDE_WORDS ? { ...slide, sourceWords: words } : slide
}

/** The slides of a template as the editor opens them. */
export function starterSlides(
  template: StarterTemplate,
  language: unknown,
  { brand, fitText = true, ...pictures }: StarterSlidesOptions = {},
): Slide[] {
  const textLanguage = starterLanguage(language)
  const brandName = starterBrandName(brand, language)
  const { imageFor = (file: string) => starterImageUrl(file), stickersAvailable } = pictures
  return template.slides.map((texts, index) => {
    const [title, body] = texts[textLanguage].map((text) => fillBrand(text, brandName)) as [string, string]
    const file = starterImageFile(template, index)
    const slide = withOwnLength({
      title,
      body,
      image: file ? imageFor(file, index) : '',
      imagePrompt: '',
      design: starterSlideDesign(template, index, { stickersAvailable }),
      layers: starterSlideLayers(template, index, language, brandName, pictures),
    })
    return fitText ? inLanguage(textLanguage, () => withFittedTexts(slide, index === 0, template)) : slide
  })
}

/** Fits the frames of a template to the words that stand in them, its own or their translation. */
export function withFittedTexts(slide: Slide, isCover: boolean, template: StarterTemplate | null): Slide {
  if (!slide.design) return slide
  if (isCover && isTextRoleVisible(slide, 'title')) return withBalancedLines(withCoverTitle(slide))
  const roomy = { ...slide, design: withWholeColumns(slide.design) }
  const fitted = withBalancedLines(fitDesignToSafeArea(roomy, { hug: true }))
  return withBodyUnderTitle(fitted, !template || template.design !== undefined)
}

/** Whether a first slide is still laid out as its template's cover, and isn't another one that took its place. */
export function isLaidOutAsCover({ design }: Slide, template: StarterTemplate | null): boolean {
  if (!template || !design) return true
  const frames = [design, starterSlideDesign(template, 0)].map((each) => normalizedTextFrames(each).title)
  return deepEqual(frames[0], frames[1])
}

const TEXT_PLACES = ['titleX', 'titleY', 'titleWidth', 'bodyX', 'bodyY', 'bodyWidth'] as const

/** Whether a person has placed the texts of a slide elsewhere than any slide of its template has them, clear of each other. */
export function isLaidOutByHand(slide: Slide, template: StarterTemplate | null): boolean {
  const { design } = slide
  if (!template || !design || validateTextFrames(slide).issues.includes('title-body-overlap')) return false
  const isAsIn = (other: SlideDesign) =>
    TEXT_PLACES.every((key) => Math.abs((design[key] ?? 0) - (other[key] ?? 0)) < 0.005)
  return !template.slides.some((_, index) => isAsIn(starterSlideDesign(template, index)))
}

/** A slideshow as the editor knows it, for previews only: it is never stored. */
export interface StarterPreviewDraft {
  id: string
  title: string
  language: StarterLanguage
  theme: 'photo'
  brand: string
  image: string
  format: string
  slides: Slide[]
}

export function starterPreviewDraft(
  template: StarterTemplate,
  language: unknown,
  { brand }: { brand?: string } = {},
): StarterPreviewDraft {
  const textLanguage = starterLanguage(language)
  return {
    id: `starter-preview-${template.id}`,
    title: template.title[textLanguage],
    language: textLanguage,
    theme: 'photo',
    brand: '',
    image: '',
    format: starterCreatorFormat(template),
    slides: starterSlides(template, language, { brand }),
  }
}

export function starterCreatorFormat({ format }: Pick<StarterTemplate, 'format'>): string {
  return STARTER_FORMATS[format]?.creator ?? 'Tipp-Liste'
}
