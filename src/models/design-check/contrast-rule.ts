import { isRecord } from '../core/json.ts'
import { isFiniteNumber, roundTo } from '../core/numbers.ts'
import { overlayStep } from '../slide/photo-overlay.ts'
import type { SlideDesign } from '../slide/slide-types.ts'
import {
  contrastRatio,
  DARK_INK,
  LIGHT_INK,
  LINT_MIN_CONTRAST,
  overlayStepFor,
  readableInk,
  relativeLuminance,
  SHADOW_CONTRAST_BONUS,
} from './contrast.ts'
import { type LintIssue, makeIssue, type SlideUnderCheck } from './issues.ts'
import type { LintFix, SlidePatch } from './repairs.ts'
import type { TextItem } from './text-items.ts'

const HIGHLIGHT_COLORS = { dark: '#0c1119', light: '#ffffff' }
const DEFAULT_BACKGROUND = '#192922'

/** A text that is too close to its background, with what the repairs need to know. */
interface LowContrast {
  item: TextItem
  text: number
  /** Luminance of the background where the text is hardest to read. */
  worst: number
  ratio: number
  threshold: number
  showsImage: boolean
}

function showsImage({ image, slide }: SlideUnderCheck): boolean {
  return image !== '' && slide.design?.imagePlacement !== 'none'
}

/** `null` where the background isn't known: pixels that were not measured are never guessed. */
function worstBackground(check: SlideUnderCheck, item: TextItem, text: number): number | null {
  if (item.highlight === 'dark' || item.highlight === 'light') {
    return relativeLuminance(HIGHLIGHT_COLORS[item.highlight])
  }
  if (!showsImage(check)) return relativeLuminance(check.slide.design?.background ?? DEFAULT_BACKGROUND)
  const sample = item.box && check.options.luminance?.(check.slideIndex, item.box, item.id)
  if (!sample || !isFiniteNumber(sample.mean)) return null
  const worst = text >= sample.mean ? sample.high : sample.low
  return isFiniteNumber(worst) ? worst : sample.mean
}

function measureContrast(check: SlideUnderCheck, item: TextItem): LowContrast | null {
  // Looks and outlines bring their own contrast.
  if (!item.box || item.look || item.outline) return null
  const text = relativeLuminance(item.color)
  const worst = text === null ? null : worstBackground(check, item, text)
  const ratio = contrastRatio(text, worst)
  const threshold = LINT_MIN_CONTRAST - (item.shadow ? SHADOW_CONTRAST_BONUS : 0)
  if (text === null || worst === null || ratio === null || ratio >= threshold) return null
  return { item, text, worst, ratio, threshold, showsImage: showsImage(check) }
}

function contrastFix(
  { item, text, worst, threshold, showsImage }: LowContrast,
  design: SlideDesign,
): LintFix {
  const isLight = text >= 0.4
  if (!item.base) {
    const changes = { strokeWidth: 0.08, strokeColor: isLight ? DARK_INK : LIGHT_INK }
    return { label: 'Kontur hinzufügen', patch: { layer: { id: item.id, changes } } }
  }
  const tint = relativeLuminance(design.background ?? DEFAULT_BACKGROUND) ?? 0
  const overlay = overlayStep(design.overlay)
  if (showsImage && isLight && tint < 0.2 && overlay !== 'strong') {
    const glass = design.layout === 'glass'
    const darker = overlayStepFor({ overlay, worst, textL: text, threshold, tint, glass })
    return { label: 'Bild abdunkeln', patch: { design: { overlay: darker } } }
  }
  const highlight = isLight ? 'dark' : 'light'
  return { label: 'Textbox hinzufügen', patch: { design: { [`${item.kind}Highlight`]: highlight } } }
}

function contrastAlternatives({ item, worst, threshold, showsImage }: LowContrast): LintFix[] {
  const alternatives: LintFix[] = []
  const patch = (field: 'Color' | 'Shadow', value: string | boolean): SlidePatch =>
    item.base
      ? { design: { [`${item.kind}${field}`]: value } }
      : { layer: { id: item.id, changes: { [field.toLowerCase()]: value } } }
  const ink = readableInk(worst)
  const inkRatio = contrastRatio(relativeLuminance(ink), worst) ?? 0
  if (ink !== item.color?.toLowerCase() && inkRatio >= threshold) {
    alternatives.push({ label: 'Farbe umkehren', patch: patch('Color', ink) })
  }
  if (showsImage && !item.shadow) {
    alternatives.push({ label: 'Schatten hinzufügen', patch: patch('Shadow', true) })
  }
  return alternatives
}

/** A slide without a design draws a theme whose colours are chosen for it. */
export function contrastIssues(check: SlideUnderCheck): LintIssue[] {
  const { design } = check.slide
  if (!isRecord(design)) return []
  return check.items.flatMap((item) => {
    const low = measureContrast(check, item)
    if (!low) return []
    return [
      makeIssue(check, 'contrast', item, {
        values: { ratio: roundTo(low.ratio, 1) },
        fix: contrastFix(low, design),
        alternatives: contrastAlternatives(low),
      }),
    ]
  })
}
