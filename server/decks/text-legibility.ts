import {
  contrastRatio,
  LIGHT_INK,
  LINT_MIN_CONTRAST,
  overlayStepFor,
  readableInk,
  relativeLuminance,
  SHADOW_CONTRAST_BONUS,
} from '../../src/models/design-check/contrast.ts'
import { type BaseTextItem, slideTextItems } from '../../src/models/design-check/text-items.ts'
import { isColor } from '../../src/models/slide/colors.ts'
import { regionLuminance } from '../../src/models/slide/contrast-sampling.ts'
import { hasWholePhoto } from '../../src/models/slide/photo-crop.ts'
import { OVERLAY_STEPS, overlayAlpha, overlayStep } from '../../src/models/slide/photo-overlay.ts'
import type { Slide, SlideDesign } from '../../src/models/slide/slide-types.ts'
import { loadSharp } from '../core/load-sharp.ts'

// Makes generated texts readable on their photos, by the rule that the editor's design check measures with and by
// the gentlest of its own repairs that works.

/** The bytes of an image address, or nothing where there are none. */
export type PhotoBytes = (address: string) => Promise<Uint8Array | null>

interface LegibilityOptions {
  photoBytes: PhotoBytes
  /** Whether the photo may be darkened. */
  darken?: boolean
  /** The same slides before some got photos. On all others, a person may have chosen the colours. */
  before?: readonly Slide[]
}

/** A quarter of the canvas each way. */
const sample = { width: 270, height: 338 }
/** The editor measures slightly other pixels, and shall not find fault again. */
const margin = 0.25
const plainContrast = LINT_MIN_CONTRAST + margin
const shadowedContrast = plainContrast - SHADOW_CONTRAST_BONUS
const defaultTint = '#192922'
const lightText = 0.4

export async function legibleSlides(
  slides: readonly Slide[],
  { photoBytes, darken = true, before }: LegibilityOptions,
): Promise<Slide[]> {
  const photos = new Map<string, Promise<Uint8Array | null>>()
  const photoOf = (image: string, focal: SlideDesign['imageFocal'] = 'center') => {
    const key = `${focal} ${image}`
    let photo = photos.get(key)
    if (!photo) {
      photo = photoBytes(image).then((bytes) => bytes && photoPixels(bytes, focal))
      photos.set(key, photo)
    }
    return photo
  }
  const repaired: Slide[] = []
  for (const [index, slide] of slides.entries()) {
    const { design, image } = slide
    const isNew = image !== before?.[index]?.image
    // A photo that can't be read is no reason to lose the slide; the design check will speak up in the editor.
    const photo =
      isNew && hasWholePhoto(slide) ? await photoOf(image, design?.imageFocal).catch(() => null) : null
    repaired.push(photo ? repairContrast(slide, photo, { darken }) : slide)
  }
  return repaired
}

async function photoPixels(bytes: Uint8Array, focal: SlideDesign['imageFocal']): Promise<Uint8Array> {
  const position = focal === 'center' ? 'centre' : focal
  const sharp = await loadSharp()
  return sharp(bytes)
    .autoOrient()
    .resize({ ...sample, fit: 'cover', position })
    .toColourspace('srgb')
    .ensureAlpha()
    .raw({ depth: 'uchar' })
    .toBuffer()
}

interface WeakText {
  item: BaseTextItem
  text: number
  /** The luminance of the ground where the text is hardest to read. */
  worst: number
  ratio: number
}

/** The same slide when all its texts are readable. `photo` holds RGBA pixels of the sample's size. */
export function repairContrast(
  slide: Slide,
  photo: Uint8Array,
  { darken = true }: { darken?: boolean } = {},
): Slide {
  const weak = weakTexts(slide, photo)
  if (weak.length === 0) return slide
  const withDesign = (design: object): Slide => ({ ...slide, design: { ...slide.design, ...design } })
  const forWeak = (field: 'Shadow' | 'Highlight', value: (text: WeakText) => unknown) =>
    Object.fromEntries(weak.map((text) => [`${text.item.kind}${field}`, value(text)]))
  const shadows = forWeak('Shadow', () => true)

  // The shadow is dark: under dark letters it would only blur them.
  const gainsByShadow = ({ item, text, worst, ratio }: WeakText) =>
    !item.shadow && text > worst && ratio >= shadowedContrast
  if (weak.every(gainsByShadow)) return withDesign(shadows)

  const ink = readableInk(Math.max(...weak.map(({ worst }) => worst)))
  const inked = plainTexts(slide).flatMap(({ kind }) => [
    [`${kind}Color`, ink],
    [`${kind}Shadow`, ink === LIGHT_INK],
  ])
  const darkened = { overlay: darkerOverlay(slide.design ?? {}, weak), ...shadows }
  const isLight = weak.every(({ text }) => text >= lightText)
  const attempts = [Object.fromEntries(inked), ...(darken && isLight ? [darkened] : [])].map(withDesign)
  return (
    attempts.find((attempt) => weakTexts(attempt, photo).length === 0) ??
    withDesign(forWeak('Highlight', ({ text }) => (text >= lightText ? 'dark' : 'light')))
  )
}

/** Looks, outlines and text boxes bring a contrast of their own. */
function plainTexts(slide: Slide): BaseTextItem[] {
  return slideTextItems(slide).filter(
    (item) => item.base && item.box && !item.look && !item.outline && item.highlight === 'none',
  ) as BaseTextItem[]
}

function weakTexts(slide: Slide, photo: Uint8Array): WeakText[] {
  const ground = renderedGround(photo, slide.design ?? {})
  return plainTexts(slide).flatMap((item) => {
    const text = relativeLuminance(item.color)
    const under = item.box && regionLuminance(ground, sample.width, sample.height, item.box)
    if (text === null || !under) return []
    const worst = text >= under.mean ? under.high : under.low
    const ratio = contrastRatio(text, worst) ?? 0
    return ratio < (item.shadow ? shadowedContrast : plainContrast) ? [{ item, text, worst, ratio }] : []
  })
}

/** The photo with the design's colour over it. */
function renderedGround(photo: Uint8Array, design: SlideDesign): Uint8Array {
  const alpha = overlayAlpha(overlayStep(design.overlay), design.layout === 'glass')
  if (alpha === 0) return photo
  const tint = tintOf(design)
  const channels = [1, 3, 5].map((start) => Number.parseInt(tint.slice(start, start + 2), 16) * alpha)
  return photo.map((value, index) => (index % 4 === 3 ? value : value * (1 - alpha) + channels[index % 4]!))
}

const tintOf = ({ background }: SlideDesign) => (isColor(background) ? background : defaultTint)

function darkerOverlay(design: SlideDesign, weak: readonly WeakText[]): SlideDesign['overlay'] {
  const steps = weak.map(({ text, worst }) =>
    overlayStepFor({
      overlay: overlayStep(design.overlay),
      worst,
      textL: text,
      tint: relativeLuminance(tintOf(design)) ?? 0,
      glass: design.layout === 'glass',
    }),
  )
  return OVERLAY_STEPS.findLast((step) => steps.includes(step))
}
