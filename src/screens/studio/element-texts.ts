import { tellCutOff } from '../../kit/cut-off.ts'
import { deepEqual } from '../../models/core/deep-values.ts'
import { roundTo } from '../../models/core/numbers.ts'
import { inOwnLines } from '../../models/core/text.ts'
import { withShownText } from '../../models/decks/text-styles.ts'
import {
  fittedBaseFrameHeight,
  fittedLayerHeight,
  keepFrameInside,
} from '../../models/editor/frame-fitting.ts'
import { elementBounds, elementBox, isBaseId, layerOf, textOf } from '../../models/editor/slide-elements.ts'
import { createSlideKeys } from '../../models/editor/slide-keys.ts'
import { keepUnderlined } from '../../models/slide/editorial-underline.ts'
import { layerTextSizing } from '../../models/slide/layer-sizing.ts'
import { SLIDE_HEIGHT } from '../../models/slide/render-formats.ts'
import { carryColors } from '../../models/slide/rich-text.ts'
import type { Slide, SlideDesign, TextRole } from '../../models/slide/slide-types.ts'
import { shownText } from '../../models/slide/slide-words.ts'
import { SLIDE_TEXT_LENGTH } from '../../models/slide/stored-slide.ts'
import { fitNewWords } from '../../models/slide/text-auto-fit.ts'
import { isTextRoleVisible, repairTextFrames } from '../../models/slide/text-frames.ts'
import { drawnTextSizing, requestedTextSize } from '../../models/slide/text-sizing.ts'
import { plainText } from '../../models/slide/text-spans.ts'
import { measureContext } from '../../render/page-fonts.ts'
import {
  removeElements,
  storable,
  withDesign,
  withLayer,
  withNewWords,
  withTexts,
} from './deck-operations.ts'
import type { OpenDeck } from './open-deck.ts'

const LAYER_TEXT_LENGTH = 500
/** What can be written on the slide; what is stored may be longer. */
export const textLength = (id: string): number =>
  id === 'title' ? SLIDE_TEXT_LENGTH.title : LAYER_TEXT_LENGTH

/** Smaller differences are rounding. */
const SMALLEST_CHANGE = 0.001
/** Between a heading that grows and the text below it. */
const WIDEST_GAP = 0.025

/** Lets a frame follow its text; it moves up where it would leave the slide. */
export function fitElementFrame(slide: Slide, id: string, frame = elementBox(slide, id)): Slide {
  const ctx = measureContext()
  if (!frame) return slide
  const wanted = isBaseId(id)
    ? fittedBaseFrameHeight(ctx, slide, id)
    : fittedLayerHeight(ctx, layerOf(slide, id))
  // Writing the text may have fitted it by another rule: left at that, it would change with every letter.
  const heights = [frame.height, elementBox(slide, id)?.height ?? frame.height]
  if (wanted === null || heights.every((height) => Math.abs(wanted - height) < SMALLEST_CHANGE)) return slide
  const { top, bottom } = elementBounds(id)
  const { y, height } = keepFrameInside(frame, wanted, { yMin: top, yMax: bottom })
  if (!isBaseId(id)) return withLayer(slide, id, { y, height })
  return storable(slide, { ...slide, design: { ...slide.design, [`${id}Y`]: y, [`${id}Height`]: height } })
}

/** What was typed on the slide. A text that its design hides is shown. */
export function writeElementText(slide: Slide, id: string, text: string): Slide {
  const frame = elementBox(slide, id)
  if (!isBaseId(id)) return fitElementFrame(withLayer(slide, id, { text }), id, frame)
  const written = withTexts(slide, { [id]: text }, measureContext())
  if (!text.trim() || slide.design?.[`${id}Visible`] !== false) return fitElementFrame(written, id, frame)
  const styled = { ...written, design: withShownText(written.design ?? slide.design, id) }
  const shown = withDesign(styled, { [`${id}Visible`]: true }, measureContext())
  return storable(shown, { ...shown, design: repairTextFrames(shown).design })
}

const ROLES = ['title', 'body'] as const
type NewTexts = Partial<Record<TextRole, string>>

/** New words that nobody typed here: hidden ones are shown. What ends empty is hidden, as if it was deleted. */
export function rewritten(slide: Slide, texts: NewTexts): Slide {
  const patch: Partial<Slide> = {}
  let shown = slide
  for (const role of ROLES) {
    const text = texts[role]
    if (text === undefined) continue
    const words = inOwnLines(text)
    if (words.length > SLIDE_TEXT_LENGTH[role]) tellCutOff(SLIDE_TEXT_LENGTH[role])
    patch[role] = carryColors(slide[role], words)
    if (plainText(patch[role]).trim() === '') shown = removeElements(shown, [role])
    else if (shown.design) shown = { ...shown, design: withShownText(shown.design, role) }
  }
  return withNewWords(shown, patch, measureContext())
}

interface Reworded {
  before: Slide
  texts: NewTexts
  after: Slide
}

/** The newest first. */
let reworded: readonly Reworded[] = []
/** Some slideshows full of them. */
const KEPT = 200

const beforeIn = (slide: Slide) => reworded.find(({ after }) => deepEqual(after, slide))

function remember({ before, texts, after }: Reworded): Slide {
  // As the editor keeps it: with longer numbers it wouldn't be found again.
  const kept = storable(before, after)
  reworded = [{ before, texts, after: kept }, ...reworded].slice(0, KEPT)
  return kept
}

/**
 * Whoever has AI write a slide anew, and anew, gets each text as if it were the first: a long one moves the text below
 * it. With its first words it is as it was, so its planned posts go out. Anything else that has changed it since stays.
 */
export function reword(slide: Slide, given: NewTexts): Slide {
  const earlier = beforeIn(slide)
  const before = earlier?.before ?? slide
  const texts = { ...earlier?.texts, ...given }
  const isBack = ROLES.every(
    (role) => texts[role] === undefined || inOwnLines(texts[role]) === inOwnLines(shownText(before, role)),
  )
  return remember({ before, texts, after: earlier && isBack ? { ...before } : rewritten(before, texts) })
}

/** Fields of a design: where its heading and text lie. */
export const FRAME = /^(?:title|body)(?:X|Y|Width|Height)$/

/** As `reword`, for a slide of which everything was written anew, also what was added. What is hidden stays so. */
export function rewordWhole(slide: Slide, written: Slide): Slide {
  const first = beforeIn(slide)?.before ?? slide
  const shown = ROLES.filter((role) => isTextRoleVisible(written, role))
  const textsOf = (from: Slide): NewTexts => Object.fromEntries(shown.map((role) => [role, from[role]]))
  const own = Object.entries(written.design ?? {}).filter(([name]) => !FRAME.test(name))
  const frames = Object.entries(first.design ?? {}).filter(([name]) => FRAME.test(name))
  const design = written.design && (Object.fromEntries([...own, ...frames]) as SlideDesign)
  const before = keepUnderlined(written, { ...written, ...textsOf(first), design })
  const after = fitNewWords(before, { ...before, ...textsOf(written) }, { context: measureContext() })
  const texts = Object.fromEntries(shown.map((role) => [role, plainText(written[role])]))
  return remember({ before, texts, after })
}

/** Where the last line of a heading ends. */
function endOfHeading(slide: Slide): number {
  const { box, fit, textTypography } = drawnTextSizing(measureContext()!, slide, 'title')
  return box.y + (fit.lines.length * fit.size * textTypography.lineHeight) / SLIDE_HEIGHT
}

/** Where a text would stand on the open slide, had no heading moved it to where it is. */
interface Homes {
  of(y: number): number
  keep(y: number, home: number): void
}

function createHomes(deck: OpenDeck): Homes {
  const keys = createSlideKeys()
  deck.follow(keys.follow)
  const homes = new Map<string, number>()
  const placeOf = (y: number) => `${keys.follow(deck.slides())[deck.index()]} ${y}`
  return {
    of: (y) => homes.get(placeOf(y)) ?? y,
    keep: (y, home) => void homes.set(placeOf(y), home),
  }
}

/**
 * A heading that has grown moves the text below it, also one that is still to be written, as far as there is room. A
 * text that was moved so, and not by hand since, goes back as the heading gets smaller.
 */
function withTextBelow(before: Slide, slide: Slide, homes: Homes): Slide {
  const { design } = slide
  const body = elementBox(slide, 'body')
  if (!design || !body || body.locked || design.bodyVisible === false || !measureContext()) return slide
  const ends = { before: endOfHeading(before), now: endOfHeading(slide) }
  const gap = body.y - ends.before
  if (gap < 0) return slide
  const home = homes.of(body.y)
  const isBack = ends.now < ends.before
  const wanted = ends.now + (isBack ? gap : Math.min(gap, WIDEST_GAP))
  const place = roundTo(Math.min(wanted, elementBounds('body').bottom - body.height), 4)
  const nearest = isBack ? home : body.y
  const y = place - nearest < SMALLEST_CHANGE ? nearest : place
  if (y === body.y) return slide
  if (y !== home) homes.keep(y, home)
  return { ...slide, design: { ...design, bodyY: y } }
}

type TextChange<Value> = (id: string, value: Value) => void

/**
 * A text that gets one value after the other is changed each time as if for the first. Whoever takes it back has the slide
 * as it was, frames that were never fitted included: its planned posts go out.
 */
function createChange<Value>(
  deck: OpenDeck,
  homes: Homes,
  change: (slide: Slide, id: string, value: Value) => Slide,
): TextChange<Value> {
  const begun = new WeakMap<Slide, { id: string; before: Slide }>()
  return (id, value) => {
    const slide = deck.slide()
    if (!slide) return
    // Anything else that has changed the slide since stays.
    const last = begun.get(slide)
    const before = last?.id === id ? last.before : slide
    const changed = change(before, id, value)
    const placed = id === 'title' && changed !== before ? withTextBelow(before, changed, homes) : changed
    deck.changeSlides((slides) => slides.with(deck.index(), placed))
    const after = deck.slide()
    if (after && after !== before) begun.set(after, { id, before })
  }
}

export function createTextChanges(deck: OpenDeck): {
  typeText: TextChange<string>
  sizeText: TextChange<number>
} {
  const homes = createHomes(deck)
  return {
    typeText: createChange(deck, homes, (slide, id, text) =>
      text === textOf(slide, id) ? slide : writeElementText(slide, id, text),
    ),
    sizeText: createChange(deck, homes, (slide, id, size) =>
      size === Math.round(drawnElementSize(slide, id)) ? slide : resizeText(slide, id, size),
    ),
  }
}

/** The size that a text is drawn at, which its frame may limit. */
export function drawnElementSize(slide: Slide, id: string): number {
  const ctx = measureContext()
  if (isBaseId(id)) {
    const design = slide.design ?? {}
    return ctx ? drawnTextSizing(ctx, slide, id).fit.size : requestedTextSize(design, id)
  }
  const layer = layerOf(slide, id)
  if (layer?.type !== 'text') return 0
  return ctx ? layerTextSizing(ctx, layer).size : layer.size
}

/** Another font size; the frame gets the height that the text then needs. */
function resizeText(slide: Slide, id: string, size: number): Slide {
  const frame = elementBox(slide, id)
  const resized = isBaseId(id)
    ? storable(slide, { ...slide, design: { ...slide.design, [`${id}FontSize`]: size } })
    : withLayer(slide, id, { size })
  return fitElementFrame(resized, id, frame)
}
