import { isRecord, recordOf } from '../core/json.ts'
import { clamp, isFiniteNumber } from '../core/numbers.ts'
import { normalizeReferenceDesign } from '../slide/design-contract.ts'
import type { FontStyleId, LineLayer, SlideDesign, TextRole, TextTransform } from '../slide/slide-types.ts'
import {
  fitDesignToSafeArea,
  GENERATED_TEXT_AREA,
  placeGeneratedText,
  safeFrameColumn,
  type TextPosition,
} from '../slide/text-placement.ts'
import { textAlign } from '../slide/text-sizing.ts'
import type { GeneratedIconName, IconSpec } from './icon-layers.ts'

// How a generated slide looks when it is first made. Previews and the service build on the same rules.

export const PRESENTATION_TYPE = Object.freeze({ title: 64, body: 38 })
/** Largest sizes of one deck's typography; the hook is the title of slide 1. */
export const PRESENTATION_SIZE_CAPS = Object.freeze({ hook: 88, title: 76, body: 44 })

const visualFonts = [
  'editorial',
  'handwriting',
  'inter',
  'social-outline',
  'classic',
  'oswald',
] as const satisfies readonly FontStyleId[]
type VisualFont = (typeof visualFonts)[number]

/** What a generator decides about the picture of a slide and the place of its text. */
export interface SlideVisual {
  motif: string
  shot: string
  textPosition: TextPosition
  titleFontStyle?: VisualFont
  bodyFontStyle?: VisualFont
}

const positions: readonly TextPosition[] = ['center', 'upper', 'lower']
const readPosition = (value: unknown): TextPosition => positions.find((known) => known === value) ?? 'center'

export function creatorPresentationVisual(visual: unknown): SlideVisual {
  const given = recordOf(visual)
  const titleFontStyle = visualFonts.find((font) => font === given.titleFontStyle)
  const bodyFontStyle = visualFonts.find((font) => font === given.bodyFontStyle)
  return {
    motif: typeof given.motif === 'string' ? given.motif : 'object-detail',
    shot: typeof given.shot === 'string' ? given.shot : 'medium',
    textPosition: readPosition(given.textPosition),
    ...(titleFontStyle && { titleFontStyle }),
    ...(bodyFontStyle && { bodyFontStyle }),
  }
}

/** Slides can't be told the editorial font; it stands for this serif. */
const presentationFont = (font: FontStyleId): FontStyleId =>
  font === 'editorial' ? 'playfair-display' : font

const numberOr = (value: unknown, fallback: number) => {
  const number = value === null || value === undefined ? Number.NaN : Number(value)
  return Number.isFinite(number) ? number : fallback
}

const readSize = (value: unknown, fallback: number) => {
  const size = numberOr(value, fallback)
  return size > 0 ? size : fallback
}

interface TextBlock {
  titleY: number
  titleHeight: number
  bodyY: number
  bodyHeight: number
}

/** Frames for a slide whose words aren't known yet. */
function textBlock(position: TextPosition, base: Readonly<SlideDesign>): TextBlock {
  const { top, bottom } = GENERATED_TEXT_AREA
  const gap = 0.025
  const ownTitleHeight = position === 'center' ? 0.2 : 0.18
  const blockHeight = ownTitleHeight + gap + 0.2
  const blockTop = {
    upper: top + 0.04,
    center: 0.45 - blockHeight / 2,
    lower: bottom - 0.03 - blockHeight,
  }[position]
  const titleY = clamp(numberOr(base.titleY, blockTop), top, bottom - 0.3)
  const titleHeight = clamp(numberOr(base.titleHeight, ownTitleHeight), 0.1, 0.26)
  const titleBottom = titleY + titleHeight
  const bodyY = Math.max(titleBottom + 0.02, Math.min(bottom - 0.1, numberOr(base.bodyY, titleBottom + gap)))
  const bodyHeight = Math.max(0.1, Math.min(bottom - bodyY, numberOr(base.bodyHeight, 0.2)))
  return { titleY, titleHeight, bodyY, bodyHeight }
}

/** The complete design of a generated slide. Throws when the base design holds something that no slide may hold. */
export function creatorPresentationDesign(
  visual?: Partial<SlideVisual> | null,
  baseDesign?: Readonly<SlideDesign> | null,
): SlideDesign {
  const base = baseDesign ?? {}
  const inherit = <Key extends keyof SlideDesign>(key: Key, fallback: NonNullable<SlideDesign[Key]>) =>
    base[key] ?? fallback
  const { titleY, titleHeight, bodyY, bodyHeight } = textBlock(readPosition(visual?.textPosition), base)
  const titleAlign = inherit('titleAlign', 'center')
  const bodyAlign = inherit('bodyAlign', 'center')
  const title = safeFrameColumn({ titleX: base.titleX, titleWidth: base.titleWidth, titleAlign }, 'title')
  const body = safeFrameColumn({ bodyX: base.bodyX, bodyWidth: base.bodyWidth, bodyAlign }, 'body')
  const titleWeight = visual?.titleFontStyle === 'handwriting' ? 600 : Number(base.titleFontWeight) || 600

  const design: SlideDesign = {
    ...base,
    layout: inherit('layout', 'centered'),
    imagePlacement: inherit('imagePlacement', 'full'),
    imageFocal: inherit('imageFocal', 'center'),
    overlay: inherit('overlay', Object.keys(base).length === 0 ? 'medium' : 'none'),
    brandPlacement: inherit('brandPlacement', 'none'),
    progressStyle: inherit('progressStyle', 'none'),
    titleFontStyle: presentationFont(visual?.titleFontStyle ?? inherit('titleFontStyle', 'playfair-display')),
    bodyFontStyle: visual?.bodyFontStyle ?? inherit('bodyFontStyle', 'inter'),
    titleFontSize: clamp(readSize(base.titleFontSize, PRESENTATION_TYPE.title), 28, 140),
    bodyFontSize: clamp(readSize(base.bodyFontSize, PRESENTATION_TYPE.body), 20, 72),
    titleFontWeight: clamp(titleWeight, 500, 700),
    bodyFontWeight: clamp(Number(base.bodyFontWeight) || 500, 500, 700),
    titleColor: inherit('titleColor', '#ffffff'),
    bodyColor: inherit('bodyColor', '#ffffff'),
    titleAlign,
    bodyAlign,
    titleScale: 'compact',
    titleTextTransform: inherit('titleTextTransform', 'none'),
    bodyTextTransform: inherit('bodyTextTransform', 'none'),
    // Generated slides draw their underline as a layer of its own.
    titleUnderline: false,
    underlineColor: inherit('underlineColor', '#cbb8f4'),
    underlineWidth: inherit('underlineWidth', 0.32),
    titleVisible: inherit('titleVisible', true),
    bodyVisible: inherit('bodyVisible', true),
    titleOpacity: inherit('titleOpacity', 1),
    bodyOpacity: inherit('bodyOpacity', 1),
    titleX: title.x,
    titleWidth: title.width,
    titleY,
    titleHeight,
    bodyX: body.x,
    bodyWidth: body.width,
    bodyY,
    bodyHeight,
    textX: title.x,
    textY: titleY,
    textWidth: title.width,
    textHeight: clamp(bodyY + bodyHeight - titleY, 0.16, 0.78),
  }
  return normalizeReferenceDesign(design, 'creatorPresentation') as SlideDesign
}

/** The value met most often, the first one met on a tie. */
function mostCommon<Value>(values: readonly (Value | null | undefined)[]): Value | undefined {
  const counts = new Map<Value, number>()
  for (const value of values) {
    if (value !== null && value !== undefined && value !== '') counts.set(value, (counts.get(value) ?? 0) + 1)
  }
  return [...counts].sort((a, b) => b[1] - a[1])[0]?.[0]
}

/** The upper one of two middle values. */
function median(values: readonly unknown[]): number | undefined {
  const sizes = values.filter((value) => isFiniteNumber(value)).filter((value) => value > 0)
  return sizes.sort((a, b) => a - b)[Math.floor(sizes.length / 2)]
}

/** One typography for a whole deck. */
export interface DeckTypography {
  titleFontStyle: FontStyleId
  bodyFontStyle: FontStyleId
  titleFontWeight: number | null
  bodyFontWeight: number | null
  titleTextTransform: TextTransform
  bodyTextTransform: TextTransform
  hookSize: number
  titleSize: number
  bodySize: number
}

/** Decides fonts, weights, case and sizes once, by the majority of a template's analysed slides. */
export function presentationTypography(visuals: readonly unknown[] = []): DeckTypography {
  const given = visuals.map((visual): Readonly<SlideDesign> => recordOf(visual))
  const { hook, title, body } = PRESENTATION_SIZE_CAPS
  const weightOf = (role: TextRole) => {
    const weights = given
      .map((visual) => visual[`${role}FontWeight`])
      .filter((weight) => isFiniteNumber(weight))
      .map((weight) => Math.round(weight / 100) * 100)
    const weight = mostCommon(weights)
    return weight ? clamp(weight, 500, 700) : null
  }
  return {
    titleFontStyle: presentationFont(
      mostCommon(given.map((visual) => visual.titleFontStyle)) ?? 'playfair-display',
    ),
    bodyFontStyle: presentationFont(mostCommon(given.map((visual) => visual.bodyFontStyle)) ?? 'inter'),
    titleFontWeight: weightOf('title'),
    bodyFontWeight: weightOf('body'),
    titleTextTransform: mostCommon(given.map((visual) => visual.titleTextTransform)) ?? 'none',
    bodyTextTransform: mostCommon(given.map((visual) => visual.bodyTextTransform)) ?? 'none',
    hookSize: Math.min(hook, readSize(given[0]?.titleFontSize, 72)),
    titleSize: Math.min(
      title,
      median(given.slice(1).map((visual) => visual.titleFontSize)) ?? PRESENTATION_TYPE.title,
    ),
    bodySize: Math.min(body, median(given.map((visual) => visual.bodyFontSize)) ?? PRESENTATION_TYPE.body),
  }
}

/** The design keys that a deck's typography sets on one of its slides. */
export function presentationTypographyFor(
  profile: DeckTypography | null | undefined,
  index: number,
): SlideDesign {
  const deck = profile ?? presentationTypography()
  return {
    titleFontStyle: deck.titleFontStyle,
    bodyFontStyle: deck.bodyFontStyle,
    ...(deck.titleFontWeight && { titleFontWeight: deck.titleFontWeight }),
    ...(deck.bodyFontWeight && { bodyFontWeight: deck.bodyFontWeight }),
    titleTextTransform: deck.titleTextTransform,
    bodyTextTransform: deck.bodyTextTransform,
    titleFontSize: index === 0 ? deck.hookSize : deck.titleSize,
    bodyFontSize: deck.bodySize,
  }
}

/** The style that all slides of one own version share. */
export const DECK_STYLE_KEYS = Object.freeze([
  'titleFontStyle',
  'titleFontWeight',
  'titleTextLook',
  'titleTextTransform',
  'bodyFontStyle',
  'bodyFontWeight',
  'bodyTextLook',
  'bodyTextTransform',
] as const satisfies readonly (keyof SlideDesign)[])

/** Gives all slides of a deck one typography for each role; slide 1 keeps its larger title. */
export function unifyDeckTypography<Slides>(slides: Slides): Slides
export function unifyDeckTypography(slides: unknown): unknown {
  if (!Array.isArray(slides)) return slides
  const designOf = (slide: unknown) =>
    isRecord(slide) && isRecord(slide.design) ? (slide.design as SlideDesign) : null
  const designs = slides.map(designOf).filter((design) => design !== null)
  if (slides.length < 2 || designs.length < 2) return slides

  const shared = DECK_STYLE_KEYS.map(
    (key) => [key, mostCommon<unknown>(designs.map((design) => design[key]))] as const,
  )
  const deckTitle = median(designs.slice(1).map((design) => design.titleFontSize))
  const deckBody = median(designs.map((design) => design.bodyFontSize))
  const { hook, title, body } = PRESENTATION_SIZE_CAPS

  return slides.map((slide: unknown, index) => {
    const own = designOf(slide)
    if (!own) return slide
    const design: Record<string, unknown> = { ...own }
    for (const [key, value] of shared) {
      if (value === undefined) delete design[key]
      else design[key] = value
    }
    const ownTitle = isFiniteNumber(own.titleFontSize) ? own.titleFontSize : undefined
    const ownBody = isFiniteNumber(own.bodyFontSize) ? own.bodyFontSize : undefined
    if (ownTitle !== undefined || deckTitle !== undefined)
      design.titleFontSize =
        index === 0
          ? Math.min(hook, ownTitle ?? PRESENTATION_TYPE.title)
          : Math.min(title, deckTitle ?? ownTitle ?? PRESENTATION_TYPE.title)
    if (ownBody !== undefined || deckBody !== undefined)
      design.bodyFontSize = Math.min(body, deckBody ?? ownBody ?? PRESENTATION_TYPE.body)
    return { ...(slide as object), design }
  })
}

interface PresentedSlide {
  title?: string
  body?: string
  design?: SlideDesign | null
}

export interface PlacementOptions {
  textPosition?: unknown
  /** Keep the frames of the template as far as the safe area allows. */
  sourceFrames?: boolean
  /** Between title and body; the default leaves room for the underline. */
  gap?: number
  /** The lower edge of what stands above the text. */
  minTop?: number
}

/** The final frames, once the words of the slide are known. */
export function creatorPresentationPlacement<Slide extends PresentedSlide>(
  slide: Slide,
  { textPosition = 'center', sourceFrames = false, gap = 0.06, minTop = 0 }: PlacementOptions = {},
): Slide {
  if (!slide.design) return slide
  return sourceFrames
    ? fitDesignToSafeArea(slide, { hug: true })
    : placeGeneratedText(slide, { anchor: readPosition(textPosition), gap, minTop })
}

/** The underline between title and body; none where the design draws its own or hides the title. */
export function creatorPresentationLineLayer(design: Readonly<SlideDesign>, index: number): LineLayer | null {
  if (design.titleUnderline || design.titleVisible === false) return null
  const { titleX, titleY, titleWidth } = design
  const width = clamp(design.underlineWidth || 0.32, 0.08, 0.8)
  const indent = ((titleWidth ?? 0) - width) / 2
  // Longer than a short title, the line stands out on both sides of a centred one.
  const left = textAlign(design, 'title') === 'center' ? indent : Math.max(0, indent)
  return {
    id: `generated-underline-${index + 1}`,
    type: 'line',
    x: isFiniteNumber(titleX) ? clamp(titleX + left, 0, 1 - width) : 0.34,
    y: isFiniteNumber(titleY) ? Math.min(0.94, titleY + (design.titleHeight || 0.2) + 0.018) : 0.52,
    width,
    height: 0.02,
    visible: true,
    opacity: 1,
    rotation: 0,
    color: design.underlineColor || '#cbb8f4',
    strokeWidth: 8,
    cap: 'round',
    purpose: 'editorial-underline',
  }
}

// Parts of words count, too. The first row that fits names the icon.
const accentWords: readonly (readonly [words: RegExp, icon: GeneratedIconName])[] = [
  [/gebet|glaube|hoffnung|liebe|herz|pray|bibel|christ/, 'heart'],
  [/sicher|schutz|grenze|regel|fehler|problem|lösung|check/, 'shieldCheck'],
  [/morgen|licht|sonne|start|anfang/, 'sun'],
  [/ruhe|natur|erde|grün|wachstum|schritt/, 'leaf'],
  [/idee|gedanke|frage|wichtig|moment|inspiration/, 'sparkles'],
]

export interface AccentWords {
  title?: string
  body?: string
  role?: string
  icon?: unknown
}

/** The small icon that fits the words of a slide; every third slide goes without. */
export function creatorPresentationAccent(slide: AccentWords, index: number): IconSpec | null {
  if (isRecord(slide.icon)) return slide.icon as unknown as IconSpec
  if (index % 3 === 1) return null
  const words = [slide.title, slide.body, slide.role].join(' ').toLocaleLowerCase('de')
  const name = accentWords.find(([pattern]) => pattern.test(words))?.[1]
  return name
    ? { name, placement: index % 2 === 0 ? 'top-left' : 'top-right', purpose: 'editorial-accent' }
    : null
}

/** Whether a creation starts from an idea and not from a captured post. */
export function isFreeformIdea(job: { sourceId?: unknown; idea?: unknown } | null | undefined): boolean {
  return !!job && !job.sourceId && typeof job.idea === 'string' && job.idea.trim() !== ''
}
