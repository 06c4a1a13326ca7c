import { AppError } from '../core/app-error.ts'
import { clipText } from '../core/clip-text.ts'
import { isRecord, type JsonRecord, recordsOf } from '../core/json.ts'

export const MIN_SLIDES = 2
export const MAX_SLIDES = 35

/** Which original of a captured post a slide stands for: zero-based and, for display, one-based. */
export interface SlideLink {
  sourceIndex: number
  sourceSlide: number
}

export interface CurrentSlideText {
  title: string
  body: string
  /** What its template says beside them. */
  texts?: string[]
}

export type GenerationSource =
  | { source: JsonRecord | null }
  | { source: JsonRecord | null; rewrite: true; currentSlides: CurrentSlideText[] }

/** The checked link of a slide, or nothing for a slide that never had one. */
export function slideMapping(slide: JsonRecord, originals = MAX_SLIDES): SlideLink | Record<string, never> {
  const given = { index: slide.sourceIndex ?? null, slide: slide.sourceSlide ?? null }
  if (given.index === null && given.slide === null) return {}
  const position = given.index ?? (typeof given.slide === 'number' ? given.slide - 1 : null)
  const isKnown = isPosition(position) && position < originals
  if (!isKnown || (given.slide !== null && given.slide !== position + 1)) {
    throw new AppError('Die Zuordnung zur Original-Slide ist ungültig. Bitte die Vorlage erneut auswählen.')
  }
  return { sourceIndex: position, sourceSlide: position + 1 }
}

/** One original per slide, in order; the last slide always takes the last original. */
export function defaultSourceIndices(originals: number, slides: number): number[] {
  if (!isDeckSize(originals) || !isDeckSize(slides)) {
    throw new AppError(
      `Für die Zuordnung werden ${MIN_SLIDES} bis ${MAX_SLIDES} Originale und Slides benötigt.`,
    )
  }
  return Array.from({ length: slides }, (_, index) =>
    index === slides - 1 ? originals - 1 : Math.min(index, originals - 1),
  )
}

/** The reference reduced to the originals that the slides stand for. */
export function mapSlideSource<Reference extends JsonRecord | null | undefined>(
  reference: Reference,
  slideCount: number,
  indices?: unknown,
): Reference | JsonRecord {
  const blueprint = isRecord(reference?.blueprint) ? reference.blueprint : null
  const analysed = Array.isArray(blueprint?.slides) ? blueprint.slides : []
  if (!reference || !blueprint || analysed.length === 0) {
    if (indices === undefined || indices === null) return reference
    throw new AppError(
      'Die Analyse der zugeordneten Original-Slides fehlt. Bitte die Vorlage erneut analysieren.',
    )
  }
  const positions: unknown = indices ?? defaultSourceIndices(analysed.length, slideCount)
  if (!Array.isArray(positions) || positions.length !== slideCount || !positions.every(Number.isInteger)) {
    throw new AppError('Jede Slide braucht genau eine Original-Zuordnung.')
  }
  for (const sourceIndex of positions) slideMapping({ sourceIndex }, analysed.length)

  const files = recordsOf(reference.files)
  return {
    ...reference,
    sourceIndices: [...positions],
    blueprint: { ...blueprint, slides: positions.map((position) => analysed[position]) },
    files: positions
      .map((position) => files.find((file) => file.index === position + 1))
      .filter((file) => file !== undefined),
  }
}

/**
 * What a text generation works from: the originals, or a draft's own texts. An older draft without
 * positions is rewritten from its own meaning; unrelated originals are never guessed for it.
 */
export function generationSource(
  reference: JsonRecord | null,
  slideCount: number,
  indices?: unknown,
  currentSlides?: unknown,
): GenerationSource {
  if (currentSlides === undefined || currentSlides === null) {
    return { source: mapSlideSource(reference, slideCount, indices) }
  }
  if (
    !Array.isArray(currentSlides) ||
    currentSlides.length !== slideCount ||
    !currentSlides.every(isCurrentSlideText)
  ) {
    throw new AppError('Die vorhandenen Texte konnten nicht vollständig übernommen werden.')
  }
  const isMapped = indices !== undefined && indices !== null
  return {
    source: isMapped ? mapSlideSource(reference, slideCount, indices) : null,
    rewrite: true,
    currentSlides: currentSlides.map((slide) => ({
      title: clipText(slide.title, 150),
      body: clipText(slide.body, 600),
      ...(slide.texts && { texts: slide.texts.map((text) => clipText(text, 600)) }),
    })),
  }
}

function isPosition(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 0
}

function isDeckSize(count: number): boolean {
  return Number.isInteger(count) && count >= MIN_SLIDES && count <= MAX_SLIDES
}

function isCurrentSlideText(slide: unknown): slide is CurrentSlideText {
  if (!isRecord(slide) || typeof slide.title !== 'string' || typeof slide.body !== 'string') return false
  return slide.texts === undefined || isTextList(slide.texts)
}

export const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((text) => typeof text === 'string')
