/*
 * Draws slides that have no design: a header line, a title with a body below it, and a footer,
 * either on a photo or on a theme's colours. Both drawing functions size the canvas, paint the
 * ground, and hand the texts to one shared routine that loads fonts, lets hyphenation load, then
 * fits and draws title before body, because the body starts where the title ends. Hit testing
 * repeats the same measuring without drawing, so sizes, places and fallbacks must stay in step
 * between the two. Positions are absolute pixels; the photo counts them from the top of the tall
 * picture, the theme from the top of the slide.
 */
import { clipText } from '../models/core/clip-text.ts'
import { isFiniteNumber } from '../models/core/numbers.ts'
import { hyphenationLoading } from '../models/slide/hyphenation.ts'
import { renderGeometry, SLIDE_HEIGHT, SLIDE_WIDTH } from '../models/slide/render-formats.ts'
import type { NativeTypography, Slide, SlideDesign, TextRole } from '../models/slide/slide-types.ts'
import { fittedText, fontDescription, type MeasureContext, wrapLines } from '../models/slide/text-measure.ts'
import { plainText } from '../models/slide/text-spans.ts'
import { PHOTO_INK, themeColors } from '../models/slide/theme-design.ts'
import { applyTextTransform, type Typography, typography } from '../models/slide/typography.ts'
import { type SlideCanvasElement, type SlideContext, sizedContext, writeIn } from './canvas.ts'
import type { DrawOptions } from './designed-slide.ts'
import { drawExtraLayers } from './extra-layers.ts'
import { loadTypographyFonts } from './page-fonts.ts'
import { drawCover, loadRenderImage, pictureError } from './render-images.ts'
import { clearShadow, readingDirection, setShadow, TEXT_SHADOW } from './text-lines.ts'

/*
 * Slides from before designs existed: fixed lines around a title and a body, on a theme's colours or
 * on a photo.
 */

/** What a draft adds to its slides. */
export interface DraftContext {
  /** Zero-based. */
  index: number
  /**
   * The slide at index total - 1 is the last one and gets the closing footer; with a total of 1
   * that is also the first.
   */
  total: number
  /**
   * The value 'photo' selects the photo's text sizes and places; other values are looked up as
   * theme colours.
   */
  theme: string
  brand: string
  /**
   * May be empty on a theme, which then shows its plain colour; the photo drawing loads it
   * unconditionally.
   */
  image: string
  /**
   * 'de' gives German fixed lines, anything else English ones.
   */
  language: string
  /** The same, but empty where nobody has said it. */
  spoken: string
}

/** The stored typography, and keys that only older drafts hold. */
type LegacyTypography = NativeTypography &
  Pick<
    SlideDesign,
    | 'titleLineHeight'
    | 'bodyLineHeight'
    | 'titleTextTransform'
    | 'bodyTextTransform'
    | 'titleShadow'
    | 'bodyShadow'
  >

/**
 * Fixed lines use a font that needs no loading, so they can be drawn before the slide's own fonts
 * are awaited.
 */
const SYSTEM_FONT = 'system-ui'

function drawFixedLine(
  ctx: SlideContext,
  text: string,
  x: number,
  y: number,
  { weight, size, align }: { weight: number; size: number; align: 'left' | 'right' },
): void {
  ctx.font = fontDescription(weight, size, SYSTEM_FONT)
  ctx.textAlign = align
  // Two lines share the width; only a long brand needs to be set narrower.
  ctx.fillText(text, x, y, 660)
}

/** The largest size of a legacy text. */
export function nativeTextSize(slide: Partial<Slide>, role: TextRole, index = 0, theme = 'paper'): number {
  // A stored size wins if it is finite and above zero. Otherwise a theme title gets 92 on the
  // first slide and 79 on later ones, while the body stays at 35 throughout.
  const own = slide.nativeTypography?.[`${role}FontSize`]
  if (isFiniteNumber(own) && own > 0) return own
  if (theme === 'photo') return role === 'title' ? 75 : 32
  if (role === 'body') return 35
  return index === 0 ? 92 : 79
}

/** Where a role stands and how it is sized. */
interface TextPlace {
  /**
   * The x for each alignment. Left and right lie one width apart, as in 88 + 890 = 978, so a line
   * that fits the width stays inside them.
   */
  anchors: { left: number; center: number; right: number }
  width: number
  height: number
  color: string
  /**
   * The lower limit handed to the fitting, which starts from the role's largest size.
   */
  smallest: number
  shadowColor: string
}

/** Answers the height of all lines. */
function fillLines(
  ctx: SlideContext,
  lines: readonly string[],
  x: number,
  top: number,
  lineHeight: number,
): number {
  // Saved and restored so that the reading direction of this text doesn't carry over to the next
  // one.
  ctx.save()
  ctx.direction = readingDirection(lines)
  for (const [index, line] of lines.entries()) ctx.fillText(line, x, top + index * lineHeight)
  ctx.restore()
  return lines.length * lineHeight
}

/** Draws a text with the fonts and colours stored for it; answers its height. */
function drawStyledText(
  ctx: SlideContext,
  slide: Slide,
  role: TextRole,
  place: TextPlace,
  top: number,
  { font, size }: { font: Typography; size: number },
): number {
  const style: LegacyTypography = slide.nativeTypography ?? {}
  // Transformed before fitting, since capitals are wider and would break lines elsewhere.
  const text = applyTextTransform(slide[role], font.transform, ctx)
  const { width, height, smallest } = place
  const leading = font.lineHeight - 1
  // The font is not set here: the lines are drawn in the one that fitting leaves on the context.
  // The leading is what a line height adds to the size, so 1.2 is passed as 0.2.
  const fit = fittedText(ctx, text, width, size, smallest, font.weight, font.family, height, leading)
  const align = style[`${role}Align`]
  // Anything but center or right becomes left, so the alignment can serve as a key into the
  // anchors below.
  ctx.textAlign = align === 'center' || align === 'right' ? align : 'left'
  ctx.fillStyle = place.color
  // The place's colour is set first because a canvas ignores a colour it can't parse and keeps the
  // one before.
  const color = style[`${role}Color`]
  if (color) ctx.fillStyle = color
  // Both lengths follow the fitted size, with floors: 50 gives 6 and 3, while 16 gives 3 and 1
  // instead of 1.92 and 0.96.
  if (style[`${role}Shadow`]) {
    setShadow(ctx, place.shadowColor, Math.max(3, fit.size * 0.12), Math.max(1, fit.size * 0.06))
  }
  const x = place.anchors[ctx.textAlign as 'left' | 'center' | 'right']
  const textHeight = fillLines(ctx, fit.lines, x, top, fit.size * font.lineHeight)
  // Otherwise the body and the footer would inherit the title's shadow.
  clearShadow(ctx)
  return textHeight
}

/** Below each other, in pixels of the picture. */
interface TextPlaces {
  title: TextPlace
  body: Omit<TextPlace, 'height'>
  top: number
  gap: number
  /**
   * Limits the body alone; the title has its own height.
   */
  bottom: number
}

async function drawTexts(
  ctx: SlideContext,
  slide: Slide,
  { index, theme }: DraftContext,
  { title, body, top, gap, bottom }: TextPlaces,
): Promise<void> {
  const style: LegacyTypography = slide.nativeTypography ?? {}
  const fonts = {
    title: typography(style.titleFontStyle || 'classic', 'title', style),
    body: typography(style.bodyFontStyle || 'classic', 'body', style),
  }
  // Fonts come first, as every measurement below depends on them.
  await loadTypographyFonts(fonts.title, fonts.body)
  const textOf = (role: TextRole) => ({ font: fonts[role], size: nativeTextSize(slide, role, index, theme) })
  // A trial run whose lines are thrown away. It wraps both texts before the wait below, so that
  // hyphenation requested by wrapping can arrive before the real fitting.
  for (const [role, { width }] of Object.entries({ title, body }) as [TextRole, { width: number }][]) {
    const { font, size } = textOf(role)
    ctx.font = fontDescription(font.weight, size, font.family)
    wrapLines(ctx, applyTextTransform(slide[role], font.transform, ctx), width)
  }
  await hyphenationLoading()
  const bodyTop = top + drawStyledText(ctx, slide, 'title', title, top, textOf('title')) + gap
  // The body gets what the title leaves. On a theme, a title 200 high puts it at 310 + 200 + 58 =
  // 568 with 1140 - 568 = 572 to fill; the floor of 40 keeps the height positive below a very tall
  // title.
  const bodyPlace = { ...body, height: Math.max(40, bottom - bodyTop) }
  drawStyledText(ctx, slide, 'body', bodyPlace, bodyTop, textOf('body'))
}

/** The title or body that a slide without a design shows at a point of it, in fractions of the slide. */
export function themeTextAt(
  ctx: MeasureContext | null,
  slide: Slide,
  { slideIndex, theme }: { slideIndex: number; theme: string },
  at: { x: number; y: number },
): TextRole | null {
  const { title, body, top, gap, bottom } = theme === 'photo' ? PHOTO_TEXTS : THEME_TEXTS
  // Photo places count from the top of the tall picture, so a point on the 4:5 slide is moved down
  // by the margin above it.
  const [x, y] = [at.x * SLIDE_WIDTH, at.y * SLIDE_HEIGHT + (theme === 'photo' ? PHOTO_MARGIN : 0)]
  const { left, right } = title.anchors
  // The title's left and right edges bound both roles, whatever the alignment.
  if (!ctx || x < left || x > right) return null
  // Must measure as the drawing does, or clicks miss the text. Nothing is awaited here, so the
  // answer relies on fonts and hyphenation that have already loaded.
  const heightOf = (role: TextRole, { width, height, smallest }: TextPlace) => {
    const style = slide.nativeTypography ?? {}
    const font = typography(style[`${role}FontStyle`] || 'classic', role, style)
    const text = applyTextTransform(slide[role], font.transform, ctx)
    const size = nativeTextSize(slide, role, slideIndex, theme)
    const leading = font.lineHeight - 1
    const fit = fittedText(ctx, text, width, size, smallest, font.weight, font.family, height, leading)
    // A blank text takes no height and so can't be hit.
    return text.trim() ? fit.lines.length * fit.size * font.lineHeight : 0
  }
  const bodyTop = top + heightOf('title', title) + gap
  const bodyBottom = bodyTop + heightOf('body', { ...body, height: Math.max(40, bottom - bodyTop) })
  // The gap belongs to neither role: with a theme title 200 high, 310 up to 510 is the title and
  // 510 up to 568 answers null.
  if (y >= top && y < bodyTop - gap) return 'title'
  return y >= bodyTop && y < bodyBottom ? 'body' : null
}

/*
 * On a photo
 */

const PHOTO_TITLE: TextPlace = {
  anchors: { left: 84, center: 540, right: 984 },
  width: 900,
  height: 275,
  color: PHOTO_INK,
  smallest: 18,
  shadowColor: 'rgba(0,0,0,.45)',
}

/**
 * The spread also copies the title's height of 275, which the type hides; users of this place
 * overwrite it with the room left.
 */
const PHOTO_BODY: Omit<TextPlace, 'height'> = {
  ...PHOTO_TITLE,
  anchors: { left: 86, center: 536, right: 986 },
}

const PHOTO_TEXTS: TextPlaces = { title: PHOTO_TITLE, body: PHOTO_BODY, top: 440, gap: 34, bottom: 880 }
/** Of the tall picture, above the 4:5 picture. */
const PHOTO_MARGIN = (renderGeometry('tiktok').height - SLIDE_HEIGHT) / 2

/** Draws the tall picture; the 4:5 picture is its middle. Extra layers are the caller's. */
export async function drawPhoto(
  canvas: SlideCanvasElement,
  slide: Slide,
  draft: DraftContext,
  scale?: number,
): Promise<void> {
  const { index, total, language } = draft
  // Loaded before the canvas is sized, so a failure leaves the canvas as it was.
  const image = await loadRenderImage(draft.image).catch((cause: unknown) => {
    throw pictureError('Das Slide-Motiv konnte nicht geladen werden.', cause)
  })
  const { width, height } = renderGeometry('tiktok')
  const ctx = sizedContext(canvas, width, height, scale)
  writeIn(ctx, draft.spoken)
  drawCover(ctx, image, { x: 0, y: 0, width, height })
  // Darkest behind the header and down to .7 at 720, then fading out at 1500. The footer lies
  // below that and therefore gets its own dark band.
  const shade = ctx.createLinearGradient(0, 0, 0, 1500)
  shade.addColorStop(0, 'rgba(14,23,18,.94)')
  shade.addColorStop(0.48, 'rgba(14,23,18,.7)')
  shade.addColorStop(1, 'rgba(14,23,18,0)')
  ctx.fillStyle = shade
  ctx.fillRect(0, 0, width, height)

  const german = language === 'de'
  const kicker = { weight: 600, size: 24 }
  ctx.fillStyle = '#e1eacb'
  drawFixedLine(ctx, german ? 'EIN MOMENT VOR DEM FEED' : 'A MOMENT BEFORE THE FEED', 86, 340, {
    ...kicker,
    align: 'left',
  })
  drawFixedLine(ctx, `${index + 1} / ${total}`, 990, 340, { ...kicker, align: 'right' })

  // Forces the photo's text sizes whatever theme the draft names.
  await drawTexts(ctx, slide, { ...draft, theme: 'photo' }, PHOTO_TEXTS)

  const last = index === total - 1
  const footer = { weight: 500, size: 24 }
  ctx.fillStyle = 'rgba(14,23,18,.75)'
  ctx.fillRect(65, 1554, 950, 63)
  ctx.fillStyle = PHOTO_INK
  const closing = german ? 'DEIN NÄCHSTER GEBETSMOMENT' : 'YOUR NEXT VAZUVED MOMENT'
  const motto = german ? 'KLEINE SCHRITTE. EHRLICHE WORTE.' : 'SMALL STEPS. NO PERFECT WORDS.'
  drawFixedLine(ctx, last ? closing : motto, 86, 1595, { ...footer, align: 'left' })
  drawFixedLine(ctx, last ? (german ? 'MERKEN' : 'SAVE') : swipe(german), 990, 1595, {
    ...footer,
    align: 'right',
  })
}

function swipe(german: boolean): string {
  return german ? 'WEITER →' : 'SWIPE →'
}

/*
 * On a theme
 */

const THEME_TEXT = { color: themeColors('paper').ink, smallest: 16, shadowColor: TEXT_SHADOW }
/**
 * The colours here are placeholders for drawing, which puts in those of the draft's theme;
 * measuring doesn't need them.
 */
const THEME_TEXTS: TextPlaces = {
  title: { ...THEME_TEXT, anchors: { left: 88, center: 533, right: 978 }, width: 890, height: 600 },
  body: { ...THEME_TEXT, anchors: { left: 90, center: 525, right: 960 }, width: 870 },
  top: 310,
  gap: 58,
  bottom: 1140,
}

function headerBrand(brand: string): string {
  return brand.toLowerCase() === 'brevantis' ? '' : clipText(brand.toUpperCase(), 40)
}

/** A last slide that names the brand itself doesn't repeat it. */
function footerBrand(slide: Slide, brand: string): string {
  // Compared without regard to case and without markup. The space keeps the end of the title from
  // joining the start of the body.
  const text = `${plainText(slide.title)} ${plainText(slide.body)}`.toLowerCase()
  return text.includes(brand.toLowerCase()) ? '' : brand
}

async function drawThemeGround(
  ctx: SlideContext,
  { theme, image }: DraftContext,
  { width, height }: { width: number; height: number },
): Promise<void> {
  // Painted even under a picture, so transparent parts show the theme's colour.
  ctx.fillStyle = themeColors(theme).bg
  ctx.fillRect(0, 0, width, height)
  if (!image) return
  try {
    drawCover(ctx, await loadRenderImage(image), { x: 0, y: 0, width, height })
  } catch (cause) {
    throw pictureError('Das ausgewählte Bild konnte nicht geladen werden.', cause)
  }
  // Compares colour objects, not names: a theme that shares paper's object gets the light veil
  // too. The veil leaves 14% of the picture showing, the dark one 22%.
  ctx.fillStyle = themeColors(theme) === themeColors('paper') ? 'rgba(243,239,231,.86)' : 'rgba(17,27,23,.78)'
  ctx.fillRect(0, 0, width, height)
}

export async function drawThemeSlide(
  canvas: SlideCanvasElement,
  slide: Slide,
  draft: DraftContext,
  { publish = false, hideLayers = false, scale }: Omit<DrawOptions, 'hideText'> = {},
): Promise<void> {
  const { index, total, brand, language } = draft
  const format = renderGeometry(publish ? 'tiktok' : 'draft')
  const ctx = sizedContext(canvas, format.width, format.height, scale)
  writeIn(ctx, draft.spoken)
  const { ink, muted, accent } = themeColors(draft.theme)
  // Before the shift below, so that the ground fills the whole format and not just the slide's
  // part.
  await drawThemeGround(ctx, draft, format)

  ctx.save()
  // From here on, y counts from the top of the slide in either format, which the fixed positions
  // and the extra layers rely on.
  ctx.translate(0, format.safe.y)
  const header = { weight: 500, size: 22 }
  // Index 0 of 12 reads "01 / 12"; numbers from 100 up keep their length.
  const twoDigits = (value: number) => String(value).padStart(2, '0')
  ctx.fillStyle = muted
  drawFixedLine(ctx, headerBrand(brand), 88, 108, { ...header, align: 'left' })
  drawFixedLine(ctx, `${twoDigits(index + 1)} / ${twoDigits(total)}`, 992, 108, { ...header, align: 'right' })

  const { title, body, ...places } = THEME_TEXTS
  await drawTexts(ctx, slide, draft, {
    ...places,
    title: { ...title, color: ink },
    body: { ...body, color: muted },
  })

  const german = language === 'de'
  const last = index === total - 1
  const footer = { weight: 500, size: 21 }
  ctx.fillStyle = accent
  ctx.fillRect(90, 1206, SLIDE_WIDTH - 180, 2)
  ctx.fillStyle = muted
  const closing = german ? 'FÜR SPÄTER MERKEN' : 'SAVE FOR LATER'
  const motto = german ? 'EIN BEWUSSTER MOMENT.' : 'A LITTLE MORE INTENTION.'
  drawFixedLine(ctx, last ? closing : motto, 90, 1264, { ...footer, align: 'left' })
  drawFixedLine(ctx, last ? footerBrand(slide, brand) : swipe(german), 990, 1264, {
    ...footer,
    align: 'right',
  })
  // Still inside the shift, as layers are placed in fractions of the slide; coming last, they
  // cover the texts and the footer.
  if (!hideLayers) await drawExtraLayers(ctx, slide.layers)
  ctx.restore()
}
