import { deepEqual } from '../../models/core/deep-values.ts'
import { roundTo } from '../../models/core/numbers.ts'
import { withShownText } from '../../models/decks/text-styles.ts'
import { isBaseId, layerOf, patchLayer, textOf } from '../../models/editor/slide-elements.ts'
import { withOwnStrengths } from '../../models/editor/slide-look.ts'
import {
  isBare,
  isWhite,
  readableColor,
  type SlideGround,
  wordColor,
} from '../../models/editor/word-color.ts'
import { repairDesign } from '../../models/slide/design-contract.ts'
import { keepUnderlined, withoutUnderline } from '../../models/slide/editorial-underline.ts'
import { createLayerId, MAX_LAYERS, normalizeClientLayers } from '../../models/slide/layers.ts'
import { referenceTextGeometry } from '../../models/slide/readability.ts'
import type {
  FontStyleId,
  Frame,
  ImageLayer,
  Slide,
  SlideDesign,
  SlideLayer,
  TextLook,
  TextRole,
} from '../../models/slide/slide-types.ts'
import { isNewText } from '../../models/slide/slide-words.ts'
import {
  insertBelowText,
  placeSticker,
  type StickerPayload,
  stickerSize,
} from '../../models/slide/stickers.ts'
import { storedSlideText } from '../../models/slide/stored-slide.ts'
import { autoFitTextFrames, fitNewWords } from '../../models/slide/text-auto-fit.ts'
import { validateTextFrames } from '../../models/slide/text-frames.ts'
import { applyTikTokLookToLayer, tiktokDesignChanges } from '../../models/slide/text-looks.ts'
import type { MeasureContext } from '../../models/slide/text-measure.ts'
import { placeTextLayer } from '../../models/slide/text-placement.ts'

/*
 * What the editor does to a slide. Every result can be stored: a single value out of range would make the service
 * refuse the whole slideshow.
 */

/** `null` or `undefined` takes a key away. */
export type DesignPatch = { [Key in keyof SlideDesign]?: SlideDesign[Key] | null }

/** Layers that did not change stay the same objects, so that only the others are drawn again. */
function storableLayers(layers: SlideLayer[]): SlideLayer[] {
  return normalizeClientLayers(layers).map((layer) => {
    const given = layers.find(({ id }) => id === layer.id)
    return given && deepEqual(layer, given) ? given : layer
  })
}

/** Brings what has changed within the limits of stored slides. */
export function storable(before: Slide, changed: Slide): Slide {
  if (changed === before) return before
  const after = keepUnderlined(before, changed)
  return {
    ...after,
    title: after.title === before.title ? before.title : storedSlideText(after.title, 'title'),
    body: after.body === before.body ? before.body : storedSlideText(after.body, 'body'),
    design: after.design === before.design ? before.design : repairDesign(after.design),
    layers: after.layers === before.layers ? before.layers : storableLayers(after.layers),
  }
}

export function withTexts(slide: Slide, patch: Partial<Slide>, context: MeasureContext | null): Slide {
  const changed = storable(slide, { ...slide, ...patch })
  return keepUnderlined(changed, autoFitTextFrames(changed, { textKeys: Object.keys(patch) }, { context }))
}

/** As `withTexts`, for words that nobody typed here. */
export function withNewWords(slide: Slide, patch: Partial<Slide>, context: MeasureContext | null): Slide {
  const written = withTexts(slide, patch, context)
  return storable(written, fitNewWords(slide, written, { context }))
}

export function withDesign(slide: Slide, patch: DesignPatch, context: MeasureContext | null): Slide {
  const design = { ...slide.design, ...patch } as SlideDesign
  const changed = storable(slide, { ...slide, design })
  // The frame is fitted to its text where it stands now, and the line under it follows once more.
  return keepUnderlined(changed, autoFitTextFrames(changed, { designKeys: Object.keys(patch) }, { context }))
}

/**
 * Another look or font. The frame follows it, unless it would cover the other text: then the letters keep to it, and
 * whoever tries several finds both texts where they were.
 */
export function withTextStyle(slide: Slide, patch: DesignPatch, context: MeasureContext | null): Slide {
  const fitted = withDesign(slide, patch, context)
  const isCovering = validateTextFrames(fitted).issues.length > validateTextFrames(slide).issues.length
  return isCovering ? withDesign(slide, patch, null) : fitted
}

/** Shows or hides a title or body. Where it is still to be written, its letters suit what they will stand on. */
export function setTextVisible(
  slide: Slide,
  role: TextRole,
  visible: boolean,
  context: MeasureContext | null,
): Slide {
  const { design } = slide
  const isNew = visible && design && slide[role].trim() === ''
  const styled = isNew ? { ...slide, design: withShownText(design, role) } : slide
  return withDesign(styled, { [`${role}Visible`]: visible }, context)
}

export function withLayer(slide: Slide, id: string, patch: object): Slide {
  return storable(slide, patchLayer(slide, id, patch))
}

/*
 * New elements
 */

/** Whether words that are typed or pasted now are meant for this text: it is new, or the empty heading of a new slide. */
export function awaitsWords(slide: Slide | undefined, id: string): boolean {
  const text = textOf(slide, id)
  return isNewText(text) || (isBaseId(id) && text === '')
}

const VISIBLE = { visible: true, opacity: 1, rotation: 0 }

/** Templates have one ink for all slides: white for their photos, it couldn't be seen on a light card. */
const inkOn = (slide: Slide) =>
  slide.design?.ink && isBare(slide) ? readableColor(slide.design) : slide.design?.ink

/** At a point, or where the slide has room. */
export function newTextLayer(
  slide: Slide,
  { text, at, ...ground }: { text: string; at?: { x: number; y: number } } & SlideGround,
): SlideLayer {
  const size = at ? { width: 0.62, height: 0.09 } : { width: 0.36, height: 0.07 }
  const onSlide = (value: number, length: number) =>
    roundTo(Math.min(Math.max(0, value - length / 2), 1 - length), 4)
  const place = at
    ? { x: onSlide(at.x, size.width), y: onSlide(at.y, size.height) }
    : placeTextLayer(slide.layers, referenceTextGeometry({ ...slide, layers: [] }), size)
  return {
    id: createLayerId(),
    type: 'text',
    ...VISIBLE,
    ...place,
    ...size,
    text,
    font: 'classic',
    weight: 400,
    size: 36,
    color: wordColor(slide, { ...place, ...size }, ground),
    align: 'left',
    shadow: false,
  }
}

export function newLineLayer(): SlideLayer {
  return {
    id: createLayerId(),
    type: 'line',
    ...VISIBLE,
    ...{ x: 0.12, y: 0.58, width: 0.76, height: 0.02 },
    color: '#cbb8f4',
    strokeWidth: 8,
    cap: 'round',
  }
}

export function addLayer(slide: Slide, layer: SlideLayer): Slide {
  if (slide.layers.length >= MAX_LAYERS) return slide
  return storable(slide, { ...slide, layers: [...slide.layers, layer] })
}

export interface StickerPlace {
  /** Width by height. */
  aspect: number
  width?: number
  drop?: { x: number; y: number } | null
  /** Controls of the platform that the sticker keeps clear of. */
  zones: readonly Frame[]
}

export function addSticker(
  slide: Slide,
  item: StickerPayload,
  { aspect, width, drop, zones }: StickerPlace,
): { slide: Slide; id: string } | null {
  if (slide.layers.length >= MAX_LAYERS) return null
  const id = createLayerId()
  const frame = placeSticker({
    aspect,
    width,
    drop,
    zones,
    text: referenceTextGeometry(slide),
    layers: slide.layers.filter((layer) => layer.type !== 'text' && layer.visible && layer.opacity > 0),
  })
  const layer =
    item.kind === 'icon'
      ? { id, type: 'icon', ...VISIBLE, ...frame, name: item.name, color: inkOn(slide) ?? '#6c48ff' }
      : { id, type: 'image', ...VISIBLE, ...frame, src: item.url, behindText: true }
  const layers = insertBelowText(slide.layers, layer as unknown as SlideLayer)
  return { slide: storable(slide, { ...slide, layers }), id }
}

/** Another picture at the same place. */
export function replaceSticker(slide: Slide, id: string, src: string, aspect: number): Slide {
  const layer = layerOf(slide, id)
  if (layer?.type !== 'image') return slide
  const { width, height } = stickerSize(aspect, layer.width)
  const changed: Partial<ImageLayer> = {
    src,
    width,
    height,
    x: Math.max(0, layer.x + (layer.width - width) / 2),
    y: Math.max(0, layer.y + (layer.height - height) / 2),
  }
  return withLayer(slide, id, changed)
}

/** A title or body can't be deleted: it is emptied and hidden. The line under a title goes with it. */
export function removeElements(slide: Slide, ids: readonly string[]): Slide {
  const roles = ids.filter(isBaseId)
  const texts = Object.fromEntries(roles.map((role) => [role, '']))
  const hidden = Object.fromEntries(roles.map((role) => [`${role}Visible`, false]))
  const kept = roles.includes('title') ? withoutUnderline(slide) : slide.layers
  const layers = kept.filter((layer) => !ids.includes(layer.id))
  return {
    ...slide,
    ...texts,
    design: roles.length > 0 && slide.design ? { ...slide.design, ...hidden } : slide.design,
    layers: layers.length < slide.layers.length ? layers : slide.layers,
  }
}

/*
 * Fonts and looks
 */

/** One font for all texts of the slide. */
export function changeFont(
  slide: Slide,
  font: FontStyleId,
  weight: number,
  context: MeasureContext | null,
): Slide {
  const { design } = slide
  const color = readableColor(design)
  const fonts = { titleFontStyle: font, bodyFontStyle: font, titleFontWeight: weight, bodyFontWeight: weight }
  const layers = slide.layers.map((layer): SlideLayer => {
    if (layer.type !== 'text') return layer
    const { look, boxColor, ...rest } = layer
    return { ...rest, font, weight, color: look && isWhite(layer.color) ? color : layer.color }
  })
  const lettered = storable(slide, { ...slide, layers })
  if (!design) return { ...lettered, nativeTypography: { ...slide.nativeTypography, ...fonts } }
  const patch: DesignPatch = {
    ...fonts,
    ...{ titleTextLook: null, titleBoxColor: null, bodyTextLook: null, bodyBoxColor: null },
    ...(design.titleTextLook && isWhite(design.titleColor) && { titleColor: color }),
    ...(design.bodyTextLook && isWhite(design.bodyColor) && { bodyColor: color }),
  }
  return withTextStyle(lettered, patch, context)
}

export interface ElementLook {
  look: TextLook | null
  boxColor?: string
  lookAmount?: number
}

export function elementLook(slide: Slide, id: string): ElementLook | null {
  const { design } = slide
  const layer = layerOf(slide, id)
  const source = isBaseId(id)
    ? design && {
        look: design[`${id}TextLook`],
        boxColor: design[`${id}BoxColor`],
        lookAmount: design[`${id}LookAmount`],
      }
    : layer?.type === 'text'
      ? layer
      : null
  return source && { look: source.look ?? null, boxColor: source.boxColor, lookAmount: source.lookAmount }
}

export function setElementLook(
  slide: Slide,
  id: string,
  { look, boxColor, lookAmount }: ElementLook,
  context: MeasureContext | null,
): Slide {
  if (isBaseId(id)) {
    if (!slide.design) return slide
    const looked = withTextStyle(slide, tiktokDesignChanges(id, look, { boxColor }), context)
    const reset = withOwnStrengths(slide, looked)
    return look && lookAmount !== undefined
      ? withTextStyle(reset, { [`${id}LookAmount`]: lookAmount }, context)
      : reset
  }
  const layers = slide.layers.map((layer) =>
    layer.id === id ? applyTikTokLookToLayer(layer, look, { boxColor }) : layer,
  )
  const looked = withOwnStrengths(slide, storable(slide, { ...slide, layers }))
  return look && lookAmount ? withLayer(looked, id, { lookAmount }) : looked
}

/** The same look for the same text of every slide; a layer's look for all text layers. */
export function setLookOnAll(
  slides: Slide[],
  id: string,
  look: ElementLook,
  context: MeasureContext | null,
): Slide[] {
  return slides.map((slide) => {
    if (isBaseId(id)) {
      return slide.design && slide[id].trim() ? setElementLook(slide, id, look, context) : slide
    }
    const texts = slide.layers.filter((layer) => layer.type === 'text')
    return texts.reduce((changed, layer) => setElementLook(changed, layer.id, look, context), slide)
  })
}

/** Without its frames, a slide's texts stand where its layout puts them. */
export const TEXT_BOX_KEYS = [
  'textX',
  'textY',
  'textWidth',
  'textHeight',
  'titleX',
  'titleY',
  'titleWidth',
  'titleHeight',
  'bodyX',
  'bodyY',
  'bodyWidth',
  'bodyHeight',
] as const satisfies readonly (keyof SlideDesign)[]
