import { AppError } from '../core/app-error.ts'
import { isRecord, type JsonRecord } from '../core/json.ts'
import { textForm } from '../core/text.ts'
import { isColor } from '../slide/colors.ts'
import { normalizeReferenceDesign } from '../slide/design-contract.ts'
import type { ObservedImageStyle, SlideDesign } from '../slide/slide-types.ts'
import {
  needsContentReanalysis,
  needsStyleReanalysis,
  normalizeImageStyle,
  normalizeSourceContent,
  type SourceContent,
} from '../slide/source-analysis.ts'
import { type Decoration, normalizeDecorations } from './decorations.ts'

/** The design of a captured slide as far as it was seen; `null` stands for what wasn't. */
export type ObservedDesign = { [Key in keyof SlideDesign]?: SlideDesign[Key] | null }

/**
 * What the analysis said about one slide. Kept as it was answered, so whoever uses a part of it reads it with the
 * validator of that part first.
 */
export interface BlueprintSlide {
  role: string
  purpose: string
  subject: string
  /** Asks for a new picture that keeps only the composition. */
  imageBrief: string
  visual?: ObservedDesign | null
  imageStyle?: ObservedImageStyle | null
  content?: SourceContent | null
  decorations?: Decoration[] | null
}

/** The template that a captured post becomes once its slides were read. */
export interface Blueprint {
  title: string
  theme: 'paper' | 'dark' | 'blue' | 'photo'
  background: string
  ink: string
  accent: string
  align: 'left' | 'center'
  layout: 'editorial' | 'glass' | 'centered'
  styleSummary: string
  /** Why the structure works, as a guess. */
  howWorks: string
  imageStyle?: ObservedImageStyle | null
  slides: BlueprintSlide[]
  evidence: string
  analyzedAt: string
  needsReanalysis: boolean
}

const themes: readonly unknown[] = ['paper', 'dark', 'blue', 'photo'] satisfies Blueprint['theme'][]
const slideTexts = ['role', 'purpose', 'subject', 'imageBrief'] as const
const slideFields: readonly string[] = [...slideTexts, 'visual', 'imageStyle', 'content', 'decorations']
const TEXT_LENGTH = 1400

/** The analysis as it is stored, for a post with this many slides. */
export function validateBlueprint(
  value: unknown,
  count: number,
  now: () => string = () => new Date().toISOString(),
): Blueprint {
  const slides = isRecord(value) ? value.slides : null
  if (!isRecord(value) || !Array.isArray(slides) || slides.length !== count) {
    throw new AppError('Die Analyse stimmt nicht mit den erfassten Slides überein.')
  }
  slides.forEach(checkBlueprintSlide)
  if (!themes.includes(value.theme)) throw new AppError('Ungültiger Vorlagenstil.')
  if (![value.background, value.ink, value.accent].every(isColor)) {
    throw new AppError('Ungültige Vorlagenfarbe.')
  }
  normalizeImageStyle(value.imageStyle)
  const saysContent = slides.some((slide: JsonRecord) => slide.content)
  return {
    // Checked above; title, alignment and layout are only ever shown.
    ...(value as unknown as Blueprint),
    styleSummary: textForm(value.styleSummary).slice(0, 1200),
    howWorks: textForm(value.howWorks).slice(0, 1600),
    evidence: 'Codex-Bildanalyse der lokal gesicherten Originale',
    analyzedAt: now(),
    needsReanalysis: needsStyleReanalysis(value) || (saysContent && needsContentReanalysis(value)),
  }
}

/** Refuses a slide that no analysis may hold. */
export function checkBlueprintSlide(slide: unknown, index: number): void {
  const isText = (text: unknown) =>
    typeof text === 'string' && text.trim() !== '' && text.length <= TEXT_LENGTH
  if (!isRecord(slide) || !slideTexts.every((field) => isText(slide[field]))) {
    throw new AppError('Unvollständige Slide-Analyse.')
  }
  normalizeReferenceDesign(slide.visual, `slides[${index}].visual`)
  normalizeImageStyle(slide.imageStyle)
  normalizeSourceContent(slide.content)
  normalizeDecorations(slide.decorations, `slides[${index}].decorations`)
  if (Object.keys(slide).some((key) => !slideFields.includes(key))) {
    throw new AppError('Unbekanntes Slide-Feld.')
  }
}
