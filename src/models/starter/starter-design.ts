/*
 * Works out the complete design of one slide of a starter template, with frames as fractions of
 * the slide. starterSlideDesign is the way in: a template with its own design goes through
 * merging, scaling and frame normalizing in premiumSlideDesign, and the others get a ready-made
 * design chosen by their look. Both paths build on object spreads in which the later one wins, so
 * the order of the spreads is part of the logic. The cover area comes last and replaces the title
 * frame of the first slide, whichever path was taken.
 */
import { isFiniteNumber, roundTo } from '../core/numbers.ts'
import type { SlideDesign, TextRole } from '../slide/slide-types.ts'
import { normalizedTextFrames } from '../slide/text-frames.ts'
import { type FileNames, starterStickersReady } from './starter-pictures.ts'
import type { StarterDesign, StarterTemplate } from './starter-types.ts'

const DEFAULT_TONE = '#1a1a1a'
const ROLES: readonly TextRole[] = ['title', 'body']

/** A frame as [x, y, width, height]. */
type FrameNumbers = [number, number, number, number]

function frames(title: FrameNumbers, body: FrameNumbers): SlideDesign {
  const [titleX, titleY, titleWidth, titleHeight] = title
  const [bodyX, bodyY, bodyWidth, bodyHeight] = body
  return { titleX, titleY, titleWidth, titleHeight, bodyX, bodyY, bodyWidth, bodyHeight }
}

/**
 * Has to be spread first, since the looks override parts of it, such as bodyVisible. An empty tone
 * falls back to the default just as a missing one does.
 */
function photoBase(tone: string | undefined): SlideDesign {
  return {
    background: tone || DEFAULT_TONE,
    ink: '#ffffff',
    accent: '#ffffff',
    layout: 'centered',
    imagePlacement: 'full',
    imageFocal: 'center',
    textZone: 'middle',
    brandPlacement: 'none',
    progressStyle: 'none',
    titleAlign: 'center',
    bodyAlign: 'center',
    titleVisible: true,
    bodyVisible: true,
  }
}

/*
 * Basic templates: the look is the design
 */

function notesDesign(isHook: boolean): SlideDesign {
  return {
    background: '#ffffff',
    ink: '#1c1c1e',
    accent: '#d9a400',
    layout: 'editorial',
    imagePlacement: 'none',
    textZone: 'top',
    brandPlacement: 'none',
    progressStyle: 'none',
    titleVisible: true,
    bodyVisible: true,
    titleFontStyle: 'inter',
    titleFontWeight: 700,
    titleColor: '#1c1c1e',
    titleAlign: 'left',
    titleFontSize: isHook ? 76 : 66,
    titleLineHeight: 1.12,
    bodyFontStyle: 'inter',
    bodyFontWeight: 400,
    bodyColor: '#3a3a3c',
    bodyAlign: 'left',
    bodyFontSize: 46,
    bodyLineHeight: 1.35,
    ...frames([0.08, 0.17, 0.84, isHook ? 0.22 : 0.16], [0.08, isHook ? 0.41 : 0.36, 0.84, 0.4]),
  }
}

function bigWordsDesign(isHook: boolean): SlideDesign {
  return {
    overlay: 'medium',
    titleFontStyle: 'oswald',
    titleFontWeight: 700,
    titleTextTransform: 'uppercase',
    titleColor: '#ffffff',
    titleFontSize: isHook ? 160 : 140,
    titleLineHeight: 1.02,
    titleShadow: true,
    titleX: 0.07,
    titleY: 0.2,
    titleWidth: 0.86,
    titleHeight: 0.58,
    bodyVisible: false,
  }
}

function quoteDesign(isHook: boolean): SlideDesign {
  return {
    overlay: 'light',
    titleFontStyle: 'dm-serif-display',
    titleFontWeight: 400,
    titleColor: '#ffffff',
    titleFontSize: isHook ? 80 : 74,
    titleLineHeight: 1.16,
    titleShadow: true,
    titleX: 0.09,
    titleY: 0.25,
    titleWidth: 0.82,
    titleHeight: 0.46,
    bodyVisible: false,
  }
}

/**
 * titleSize holds the first slide's size and then that of the other slides; captionDesign picks by
 * isHook.
 */
const SHADOWED = {
  overlay: 'light',
  color: '#ffffff',
  titleSize: [118, 80],
  titleLineHeight: 1.1,
  bodySize: 46,
  bodyLineHeight: 1.22,
} as const
const BOXED = {
  look: 'tiktok-box',
  overlay: 'none',
  titleSize: [104, 68],
  titleLineHeight: 1.3,
  bodySize: 42,
  bodyLineHeight: 1.3,
} as const
/**
 * Which keys an entry has matters: captionDesign writes look amounts only for entries with amount,
 * and box colors only for those with box.
 */
const CAPTION_STYLES = {
  classic: { ...SHADOWED, look: 'tiktok-plain', amount: 2 },
  plain: { ...SHADOWED, look: 'tiktok-plain', amount: 2 },
  box: { ...BOXED, box: '#ffffff', color: '#000000' },
  'box-dark': { ...BOXED, box: '#000000', color: '#ffffff' },
} as const

/** The photos leave their upper part to the texts. */
function captionFrames(isHook: boolean, top = 0.1): SlideDesign {
  // The title's frame ends at 0.45 wherever it starts, just above the fixed body at 0.46, so top
  // must stay below 0.45. The default of 0.1 gives a height of 0.35.
  if (isHook) return frames([0.06, top, 0.88, 0.45 - top], [0.1, 0.46, 0.8, 0.12])
  // Here the body moves along with the title, 0.01 below its frame: a top of 0.1 puts the title at
  // 0.1 to 0.3 and the body at 0.31 to 0.47.
  return frames([0.07, top, 0.86, 0.2], [0.1, top + 0.21, 0.8, 0.16])
}

function captionDesign(look: keyof typeof CAPTION_STYLES, isHook: boolean, top?: number): SlideDesign {
  const style = CAPTION_STYLES[look]
  return {
    overlay: style.overlay,
    titleTextLook: style.look,
    bodyTextLook: style.look,
    ...('amount' in style && { titleLookAmount: style.amount, bodyLookAmount: style.amount }),
    ...('box' in style && { titleBoxColor: style.box, bodyBoxColor: style.box }),
    titleFontStyle: 'inter',
    titleFontWeight: 700,
    titleColor: style.color,
    titleFontSize: style.titleSize[isHook ? 0 : 1],
    titleLineHeight: style.titleLineHeight,
    bodyFontStyle: 'inter',
    bodyFontWeight: 600,
    bodyColor: style.color,
    bodyFontSize: style.bodySize,
    bodyLineHeight: style.bodyLineHeight,
    ...captionFrames(isHook, top),
  }
}

/**
 * The notes look brings a full design and ignores the tone. textTop affects only the caption
 * looks, and a missing or unknown look is drawn as classic.
 */
function basicSlideDesign({ look, tone, textTop }: StarterTemplate, isHook: boolean): SlideDesign {
  switch (look) {
    case 'notes':
      return notesDesign(isHook)
    case 'big-words':
      return { ...photoBase(tone), ...bigWordsDesign(isHook) }
    case 'quote':
      return { ...photoBase(tone), ...quoteDesign(isHook) }
    case 'plain':
    case 'box':
    case 'box-dark':
      return { ...photoBase(tone), ...captionDesign(look, isHook, textTop) }
    default:
      return { ...photoBase(tone), ...captionDesign('classic', isHook, textTop) }
  }
}

/*
 * Templates with a design of their own
 */

function withoutCancelledLooks(design: StarterDesign): SlideDesign {
  // A later part of the merge can only override a look, not delete it, so 'none' stands for
  // cancelling one. The key is dropped here and the result carries no look at all.
  const { titleTextLook, bodyTextLook, ...rest } = design
  return {
    ...rest,
    ...(titleTextLook && titleTextLook !== 'none' && { titleTextLook }),
    ...(bodyTextLook && bodyTextLook !== 'none' && { bodyTextLook }),
  }
}

/** Enlarges the texts with their frames; a title that grows into the body pushes it down. */
function scaledDesign(design: SlideDesign, scale: number): SlideDesign {
  const scaled: SlideDesign = { ...design }
  for (const role of ROLES) {
    const [size, y, height] = [scaled[`${role}FontSize`], scaled[`${role}Y`], scaled[`${role}Height`]]
    if (isFiniteNumber(size)) scaled[`${role}FontSize`] = Math.round(size * scale)
    if (isFiniteNumber(height)) {
      // The frame grows downward from an unchanged top and stops at 0.95. At scale 1.6 a height of
      // 0.2 becomes 0.32, but with y at 0.7 only 0.25 is left.
      scaled[`${role}Height`] = Math.min(roundTo(height * scale, 3), 0.95 - (y ?? 0))
    }
  }
  const { titleY, titleHeight, bodyY, bodyHeight } = scaled
  const isStacked = isFiniteNumber(titleY) && isFiniteNumber(titleHeight) && isFiniteNumber(bodyY)
  // Only a body that starts below the title's top can be pushed; one placed above or level with it
  // stays where it is.
  if (!isStacked || bodyY <= titleY) return scaled
  const titleBottom = roundTo(titleY + titleHeight + 0.005, 3)
  if (bodyY >= titleBottom) return scaled
  // Stopping at 0.85 leaves the body its minimum height of 0.1 above the 0.95 limit.
  scaled.bodyY = Math.min(titleBottom, 0.85)
  if (isFiniteNumber(bodyHeight)) {
    scaled.bodyHeight = Math.max(0.1, Math.min(bodyHeight, 0.95 - scaled.bodyY))
  }
  return scaled
}

/** The frames that are drawn, so that the editor never shows other boxes than the preview. */
function withDrawnFrames(design: SlideDesign): SlideDesign {
  const drawn = normalizedTextFrames(design)
  const result: SlideDesign = { ...design }
  for (const role of ROLES) {
    // A role without an X has no frame of its own, and writing the normalized one would turn a
    // default into an explicit placement.
    if (design[`${role}X`] === undefined) continue
    result[`${role}X`] = roundTo(drawn[role].x, 4)
    result[`${role}Y`] = roundTo(drawn[role].y, 4)
    result[`${role}Width`] = roundTo(drawn[role].width, 4)
    result[`${role}Height`] = roundTo(drawn[role].height, 4)
  }
  return result
}

function premiumSlideDesign(
  template: StarterTemplate,
  slideIndex: number,
  stickersAvailable?: FileNames,
): SlideDesign {
  const { tone, slides, design = { all: {} }, stickerDesign, textScale = 1 } = template
  const slide = slides[slideIndex]
  const isLast = slideIndex === slides.length - 1
  // The first slide is the hook even when it is also the last. A last slide without a design.last
  // is treated like the ones in between.
  const role = slideIndex === 0 ? design.hook : isLast && design.last ? design.last : design.slide
  // From general to specific: overlay 'none' precedes design.all so that a template can set its
  // own, and a slide beats its role. The sticker designs come on top, but only when every sticker
  // file of the template is there.
  const merged: StarterDesign = {
    ...photoBase(tone),
    overlay: 'none',
    ...design.all,
    ...role,
    ...slide?.design,
    ...(starterStickersReady(template, stickersAvailable) && { ...stickerDesign, ...slide?.stickerDesign }),
  }
  const plain = withoutCancelledLooks(merged)
  // Normalizing follows scaling, so that the enlarged frames are the ones checked. At scale 1
  // scaledDesign is skipped, and with it the pushing down of the body.
  return withDrawnFrames(textScale === 1 ? plain : scaledDesign(plain, textScale))
}

export interface SlideDesignOptions {
  /** Sticker files to judge by instead of the ones that ship with the program. */
  stickersAvailable?: FileNames
}

const LARGEST_COVER_TITLE = 124

export function starterSlideDesign(
  template: StarterTemplate,
  slideIndex: number,
  { stickersAvailable }: SlideDesignOptions = {},
): SlideDesign {
  const design = template.design
    ? premiumSlideDesign(template, slideIndex, stickersAvailable)
    : basicSlideDesign(template, slideIndex === 0)
  // Applied after scaling, so coverArea is taken as written and textScale doesn't enlarge it. The
  // body keeps its frame.
  if (slideIndex > 0 || !template.coverArea) return design
  const [titleX, titleY, titleWidth, titleHeight] = template.coverArea
  // Works as a lower bound: a box title of 104 is raised to 124, while a big-words title keeps its
  // 160.
  const titleFontSize = Math.max(LARGEST_COVER_TITLE, design.titleFontSize ?? 0)
  return { ...design, titleX, titleY, titleWidth, titleHeight, titleFontSize }
}
