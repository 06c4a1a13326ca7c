import { isRecord, type JsonRecord } from '../core/json.ts'
import { roundTo } from '../core/numbers.ts'
import { sha256Hex } from '../core/sha256.ts'
import { sortedJson } from '../core/sorted-json.ts'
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
  pendingTranslation?: unknown
  musicMood?: unknown
  carouselLexicon?: unknown
  source?: unknown
  sourceId?: unknown
  sourceImageRightsConfirmed?: unknown
  videoMusicSelection?: unknown
}

/**
 * A text that changes exactly when the service would store something else. It is made several times for every key in
 * the editor, so the texts of what did not change are remembered.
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
    ...(draft.pendingTranslation ? [draft.pendingTranslation] : []),
  ]
  return `${slideHashes(draft.slides)}\0${sortedJson(facts)}`
}

const slideListHashes = new WeakMap<object, string>()
const knownHashes = new WeakMap<object, string>()
const slideTexts = new WeakMap<object, string>()
/** Of designs and lists of layers: typing leaves most of a slide as it is. */
const partTexts = new WeakMap<object, string>()

/** Their texts themselves would be some hundred kilobytes, put together and compared with every key. */
function slideHashes(slides: unknown): string {
  if (!Array.isArray(slides)) return ''
  return remembered(slideListHashes, slides, () => slides.map(slideHash).join())
}

/** The same exactly when the service would store the same slide. */
export function slideHash(slide: unknown): string {
  return isRecord(slide) ? remembered(knownHashes, slide, () => sha256Hex(asShown(slideText(slide)))) : 'null'
}

/** The service copies photos that come with the program when it saves them. */
const asShown = (text: string) =>
  text.replace(/\/media\/starter-([\w-]+)-[0-9a-f]{16}\.jpg/, '/ui/starter/$1.jpg')

/** What `draftSignature` says of one slide. */
export function slideText(slide: unknown): string {
  return isRecord(slide) ? remembered(slideTexts, slide, () => storedText(slide)) : 'null'
}

/** What `slideText` says without the times that the film gives its slides: nobody wrote those. */
export function writtenText(slide: object): string {
  const { videoDurationSeconds, videoTransition, ...written } = slide as JsonRecord
  return asShown(slideText(written))
}

function remembered(texts: WeakMap<object, string>, key: object, make: () => string): string {
  const known = texts.get(key)
  if (known !== undefined) return known
  const text = make()
  texts.set(key, text)
  return text
}

/** Only what the service keeps of a slide. */
function storedText(slide: JsonRecord): string {
  const image = String(slide.image ?? '')
  const form: JsonRecord = {
    title: storedSlideText(slide.title, 'title'),
    body: storedSlideText(slide.body, 'body'),
    image: /^\/(?:media|ui\/starter)\/[\w.-]+$/.test(image) ? image : '',
    imagePrompt: String(slide.imagePrompt ?? '').slice(0, 3000),
  }
  for (const key of ['nativeTypography', 'videoDurationSeconds', 'videoTransition']) {
    if (slide[key]) form[key] = slide[key]
  }
  if (Number.isInteger(slide.sourceIndex) || Number.isInteger(slide.sourceSlide)) {
    form.sourceIndex = slide.sourceIndex
    form.sourceSlide = slide.sourceSlide
  }
  const { design, layers } = slide
  const parts = [
    isRecord(design) ? remembered(partTexts, design, () => sortedJson(storedPart(design))) : design,
    Array.isArray(layers) ? remembered(partTexts, layers, () => sortedJson(storedPart(layers))) : '[]',
  ]
  return `${sortedJson(form)}${parts.join('')}`
}

/** A design or the layers of a slide in the one form that is stored; all else as it is. */
export function storedPart(part: unknown): unknown {
  if (Array.isArray(part)) return normalizeClientLayers(part).map(withRoundedNumbers)
  try {
    return isRecord(part) ? normalizeReferenceDesign(part) : part
  } catch {
    return part
  }
}

function withRoundedNumbers(layer: object): JsonRecord {
  return Object.fromEntries(
    Object.entries(layer).map(([key, value]) => [key, typeof value === 'number' ? roundTo(value, 4) : value]),
  )
}
