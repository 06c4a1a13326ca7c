import { normalizeContentLanguage } from '../language/content-language.ts'
import { inLanguage } from '../slide/hyphenation.ts'
import { notesHeader } from '../slide/notes-header.ts'
import type { IconLayer, SlideDesign, SlideLayer } from '../slide/slide-types.ts'
import { harmonizeTypography } from '../slide/text-frames.ts'
import { applyTikTokLookToDesign } from '../slide/text-looks.ts'
import {
  anchorTextPosition,
  generatedTextAnchor,
  placeGeneratedText,
  type TextAnchor,
} from '../slide/text-placement.ts'
import { creatorFormatTextAnchor } from './creator-formats.ts'
import {
  CREATOR_STYLES,
  type CreatorOptions,
  type CreatorStyle,
  creatorStyle,
  creatorTypeScale,
  normalizeCreatorOptions,
} from './creator-looks.ts'
import {
  creatorPresentationDesign,
  creatorPresentationLineLayer,
  creatorPresentationVisual,
  type SlideVisual,
} from './creator-presentation.ts'
import { iconLayerFromSpec } from './icon-layers.ts'

// The design of every slide of a new idea. Previews and creations call the same function, so what the user sees
// before is what comes out.

/** Text of a notes page starts under its header. */
export const NOTES_TOP = 0.14

const TEXT_GAP = 0.022
const UNDERLINE_GAP = 0.06

/** The one accent colour that all icons and underlines of a deck share. */
export function creatorDeckAccent(creatorOptions?: unknown, topic = ''): string {
  const { mood } = normalizeCreatorOptions(creatorOptions)
  if (mood === 'mystic') return '#d4c28d'
  if (mood === 'warm') return '#e6be8a'
  return /natur|ruhe|wachstum|achtsam/.test(topic.toLowerCase()) ? '#a7c9b1' : '#b8d5e6'
}

/** A slide as the generator plans it. */
export interface PlannedSlide {
  title?: string
  body?: string
  visual?: unknown
  /** The accent icon that the generator proposes. */
  icon?: unknown
}

export interface DeckContext {
  creatorOptions?: unknown
  topic?: string
  /** Of the whole deck, from `creatorDeckAccent`. */
  accent?: string
  /** Slides of the deck; 0 while that is open. */
  total?: number
  format?: string
  language?: string
}

export interface SlideLook {
  visual: SlideVisual
  design: SlideDesign
  layers: SlideLayer[]
  /** The place in the deck that the text stands for. */
  anchor: TextAnchor
}

export function creatorSlideLook(slide: PlannedSlide = {}, index = 0, deck: DeckContext = {}): SlideLook {
  return inLanguage(deck.language, () => lookIn(deck, slide, index))
}

function lookIn(deck: DeckContext, slide: PlannedSlide, index: number): SlideLook {
  const options = normalizeCreatorOptions(deck.creatorOptions)
  const style = creatorStyle(options.style) ?? (CREATOR_STYLES[0] as CreatorStyle)
  if (style.page === 'notes') return notesSlideLook(slide, index, style, deck.language)

  const { topic = '', total = 0, format } = deck
  const accent = deck.accent ?? creatorDeckAccent(options, topic)
  const planned = creatorPresentationVisual(slide.visual)
  const anchor = generatedTextAnchor({
    index,
    total: total || Number.POSITIVE_INFINITY,
    // A plan that leaves the position open reads as "center", which asks for nothing.
    textPosition: planned.textPosition,
    body: creatorFormatTextAnchor(format),
  })
  const visual = creatorPresentationVisual({
    ...planned,
    motif: options.people === 'none' && planned.motif === 'everyday-person' ? 'object-detail' : planned.motif,
    textPosition: anchorTextPosition(anchor),
    titleFontStyle: style.titleFont,
    bodyFontStyle: style.bodyFont,
  })
  const icon = accentIcon(slide, index, { options, topic, accent })
  const isUnderlined =
    options.accents === 'topic' && (style.id === 'editorial' || style.id === 'journal') && index % 3 === 0
  const { title, body } = slide
  const { design } = placeGeneratedText(
    { title, body, design: styledDesign(visual, style, index, accent) },
    {
      anchor,
      gap: isUnderlined ? UNDERLINE_GAP : TEXT_GAP,
      minTop: icon && icon.y < 0.5 ? icon.y + icon.height + 0.02 : 0,
    },
  )
  const underline = isUnderlined ? creatorPresentationLineLayer(design, index) : null
  return { visual, design, layers: [icon, underline].filter((layer) => layer !== null), anchor }
}

/** The design that a slide has among the others: a finished slideshow evens out the sizes of its titles. */
export function designInDeck(
  design: SlideDesign,
  index: number,
  { creatorOptions, total = 0 }: Pick<DeckContext, 'creatorOptions' | 'total'>,
): SlideDesign {
  const { style } = normalizeCreatorOptions(creatorOptions)
  const slides = Array.from({ length: Math.max(total, index + 1) }, (_, at) => {
    const titleFontSize = at === index ? design.titleFontSize : creatorTypeScale(style, at).title
    return { title: 'Title', design: { ...design, titleFontSize } }
  })
  return harmonizeTypography(slides)[index]?.design ?? design
}

function styledDesign(visual: SlideVisual, style: CreatorStyle, index: number, accent: string): SlideDesign {
  const { weights, titleTextTransform, shadow, overlay, look, boxColor } = style
  const size = creatorTypeScale(style.id, index)
  const design = creatorPresentationDesign(visual, {
    underlineColor: accent,
    titleFontWeight: weights?.title ?? 600,
    bodyFontWeight: weights?.body ?? 500,
    titleFontSize: size.title,
    bodyFontSize: size.body,
    ...(titleTextTransform && { titleTextTransform }),
    ...(shadow && { titleShadow: true, bodyShadow: true }),
    ...(overlay && { overlay }),
  })
  return look ? applyTikTokLookToDesign(design, look, { boxColor }) : design
}

const heartWords = /liebe|herz|beziehung|love|heart|relationship/

interface AccentContext {
  options: CreatorOptions
  topic: string
  accent: string
}

function accentIcon(
  { title, body, icon }: PlannedSlide,
  index: number,
  { options, topic, accent }: AccentContext,
): IconLayer | null {
  if (options.accents !== 'topic' || index % 2 !== 0) return null
  const layer = iconLayerFromSpec(icon, index, { color: accent })
  const words = [topic, title, body].join(' ').toLowerCase()
  return layer?.name === 'heart' && !heartWords.test(words) ? null : layer
}

function notesSlideLook(
  { title, body, visual: planned }: PlannedSlide,
  index: number,
  { id, weights }: CreatorStyle,
  language = 'de',
): SlideLook {
  const visual = creatorPresentationVisual({
    ...creatorPresentationVisual(planned),
    textPosition: 'upper',
    titleFontStyle: 'inter',
    bodyFontStyle: 'inter',
  })
  const size = creatorTypeScale(id, index)
  const page = creatorPresentationDesign(visual, {
    background: '#ffffff',
    ink: '#1c1c1e',
    accent: '#a36f00',
    imagePlacement: 'none',
    overlay: 'none',
    titleFontWeight: weights?.title,
    bodyFontWeight: weights?.body,
    titleFontSize: size.title,
    bodyFontSize: size.body,
    titleColor: '#1c1c1e',
    bodyColor: '#3a3a3c',
    titleAlign: 'left',
    bodyAlign: 'left',
    titleShadow: false,
    bodyShadow: false,
  })
  const header = notesHeader({
    maker: 'creator',
    number: index + 1,
    language: normalizeContentLanguage(language.slice(0, 2)) ?? 'en',
    color: '#a36f00',
  })
  const { design } = placeGeneratedText(
    { title, body, layers: header, design: { ...page, titleLineHeight: 1.12, bodyLineHeight: 1.35 } },
    { anchor: 'upper', minTop: NOTES_TOP },
  )
  return { visual, design, layers: header, anchor: 'upper' }
}
