import { isRecord, type JsonRecord } from '../core/json.ts'
import { roundTo } from '../core/numbers.ts'
import { normalizeReferenceDesign } from '../slide/design-contract.ts'
import { normalizeClientLayers } from '../slide/layers.ts'
import { storedSlideText } from '../slide/stored-slide.ts'

/** The fields of a draft that count as its content. */
export interface SignedDraft {
  title?: unknown
  idea?: unknown
  slides?: unknown
  format?: unknown
  theme?: unknown
  brand?: unknown
  language?: unknown
  image?: unknown
  caption?: unknown
  musicMood?: unknown
  carouselLexicon?: unknown
  source?: unknown
  sourceId?: unknown
  sourceImageRightsConfirmed?: unknown
  videoMusicSelection?: unknown
}

/**
 * A text that changes exactly when the service would store something else. It is made on every draw of the
 * editor, so the text of a slide that did not change is remembered.
 */
export function draftSignature(draft: SignedDraft): string {
  const { title, format, theme, brand } = draft
  const facts = [
    title,
    draft.idea || title || '',
    format,
    theme,
    brand,
    draft.language || 'de',
    draft.image || '',
    draft.caption || '',
    draft.musicMood || '',
    draft.carouselLexicon || null,
    (isRecord(draft.source) && draft.source.id) || draft.sourceId || null,
    Boolean(draft.sourceImageRightsConfirmed),
    draft.videoMusicSelection || null,
  ]
  return `${slidesText(draft.slides)}\0${sortedJson(facts)}`
}

const slideListTexts = new WeakMap<object, string>()
const slideTexts = new WeakMap<object, string>()

function slidesText(slides: unknown): string {
  if (!Array.isArray(slides)) return '[]'
  return remembered(slideListTexts, slides, () => `[${slides.map(slideText).join(',')}]`)
}

/** What `draftSignature` says of one slide. */
export function slideText(slide: unknown): string {
  return isRecord(slide) ? remembered(slideTexts, slide, () => sortedJson(storedForm(slide))) : 'null'
}

function remembered(texts: WeakMap<object, string>, key: object, make: () => string): string {
  const known = texts.get(key)
  if (known !== undefined) return known
  const text = make()
  texts.set(key, text)
  return text
}

/** Only what the service keeps of a slide. */
function storedForm(slide: JsonRecord): JsonRecord {
  const image = String(slide.image ?? '')
  const form: JsonRecord = {
    title: storedSlideText(slide.title, 'title'),
    body: storedSlideText(slide.body, 'body'),
    image: /^\/media\/[\w.-]+$/.test(image) ? image : '',
    imagePrompt: String(slide.imagePrompt ?? '').slice(0, 3000),
    design: storedDesign(slide.design),
    layers: normalizeClientLayers(slide.layers).map(withRoundedNumbers),
  }
  for (const key of ['nativeTypography', 'videoDurationSeconds', 'videoTransition']) {
    if (slide[key]) form[key] = slide[key]
  }
  if (Number.isInteger(slide.sourceIndex) || Number.isInteger(slide.sourceSlide)) {
    form.sourceIndex = slide.sourceIndex
    form.sourceSlide = slide.sourceSlide
  }
  return form
}

function storedDesign(design: unknown): unknown {
  if (!design) return null
  try {
    return normalizeReferenceDesign(design)
  } catch {
    return design
  }
}

function withRoundedNumbers(layer: object): JsonRecord {
  return Object.fromEntries(
    Object.entries(layer).map(([key, value]) => [key, typeof value === 'number' ? roundTo(value, 4) : value]),
  )
}

function sortedJson(value: unknown): string {
  return JSON.stringify(value, (_key, part: unknown) =>
    isRecord(part) ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1))) : part,
  )
}
