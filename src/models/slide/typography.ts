import { clamp, isFiniteNumber } from '../core/numbers.ts'
import { likeliestLanguage } from '../language/detect-language.ts'
import { fontFamilyForId, getFontInfo } from './fonts.ts'
import { spokenLanguage } from './hyphenation.ts'
import type { SlideDesign, TextRole, TextTransform } from './slide-types.ts'
import type { MeasureContext } from './text-measure.ts'

export interface Typography {
  id: string
  family: string
  weight: number
  /** A multiple of the font size. */
  lineHeight: number
  transform: TextTransform
  /** Address of the font file for this weight. */
  source: string | null
}

const DEFAULTS = {
  title: { weight: 650, lineHeight: 1.14 },
  body: { weight: 450, lineHeight: 1.42 },
}

function styleWeight(id: string, role: TextRole): number {
  switch (id) {
    case 'bold':
    case 'outline':
      return role === 'title' ? 750 : 700
    case 'social-outline':
      return role === 'title' ? 700 : 600
    default:
      return DEFAULTS[role].weight
  }
}

function nearestWeight(weights: readonly number[], wanted: number): number {
  return weights.reduce((best, offered) =>
    Math.abs(offered - wanted) < Math.abs(best - wanted) ? offered : best,
  )
}

/** What a font id means for a title or body; reads the role's weight, line height and transform. */
export function typography(
  style: string = 'classic',
  role: TextRole = 'title',
  design: Partial<SlideDesign> = {},
): Typography {
  const font = getFontInfo(style)
  const ownWeight = design[`${role}FontWeight`]
  const ownLineHeight = design[`${role}LineHeight`]
  const wanted = isFiniteNumber(ownWeight) ? clamp(ownWeight, 100, 900) : styleWeight(style, role)
  const weight = nearestWeight(font.weights, wanted)
  return {
    id: style,
    family: font.family,
    weight,
    lineHeight: isFiniteNumber(ownLineHeight) ? clamp(ownLineHeight, 0.8, 2) : DEFAULTS[role].lineHeight,
    transform: design[`${role}TextTransform`] === 'uppercase' ? 'uppercase' : 'none',
    source: font.sources?.[weight] ?? font.source ?? null,
  }
}

/** Upper case as German writes it: the sharp s becomes a double S. Turkish keeps the dot of its i. Colour markup survives. */
export function applyTextTransform(
  text: unknown,
  transform: TextTransform = 'none',
  ctx: Partial<MeasureContext> = {},
): string {
  const given = typeof text === 'string' || typeof text === 'number' ? String(text) : ''
  if (transform !== 'uppercase') return given
  // A template's texts are English until they are translated.
  const isTurkish = spokenLanguage(ctx) === 'tr' && likeliestLanguage(given) !== 'en'
  return given.toLocaleUpperCase(isTurkish ? 'tr' : 'de')
}

export function fontFamily(id?: string): string {
  return fontFamilyForId(id || 'classic')
}
